/*
 * Moves certificates and keys between files, the system keychain and the certificate store. A
 * PKCS#12 import may bring several keys: each is stored or restored separately, and the answer
 * describes the first that was. The other imports look for the fingerprint first and report an
 * existing row instead of adding a second one. Export writes one certificate to a path that the
 * user picks, with its chain and private key if that was asked for.
 */
import { encryptForStorage } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { defuseDeviceName } from '#main/foundation/fileNames.ts'
import { writeOwnerOnlyFile } from '#main/foundation/ownerOnlyFile.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { onDecryptionKeyAdded } from '#main/openpgp/decryptionKeys.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { dialogs } from '#platform/dialogs.ts'
import * as certificates from '../certificates/SMIMECertificateDAO.ts'
import { type ImportedKeyMaterial, importKeyFile } from '../certificates/SmimeKeyFile.ts'
import { analyzeCertificate, normalizeFingerprint } from '../certificates/SmimeX509.ts'
import type { KeyImport } from '../channels.ts'
import { listSystemIdentities, systemStore } from '../roots/systemStores.ts'
import { fileOf, idOf, trustOf, withCertificate } from './payloads.ts'

/** Of a whole backup, each goes to the account that it names, and only the first becomes the primary one. */
function optionsFor({ cert }: ImportedKeyMaterial, index: number, request: KeyImport): KeyImport {
  // The account named by the addresses in the certificate wins over the one in the request, which
  // is just the fallback. Of three keys, index 0 keeps the primary flags of the request, and 1 and
  // 2 get false.
  const { mail_account_id, makePrimarySigning, makePrimaryEncryption } = request
  return {
    ...request,
    mail_account_id:
      certificates.accountNamedIn(cert.emails_json ?? [], mail_account_id ?? null) ?? mail_account_id,
    makePrimarySigning: index === 0 && makePrimarySigning,
    makePrimaryEncryption: index === 0 && makePrimaryEncryption,
  }
}

/** Undefined for one that is stored already and opens. */
function storeOwn(
  { cert, privateKeyPem, intermediates }: ImportedKeyMaterial,
  request: KeyImport,
  password: string,
) {
  // The password is kept only if the request asks for it and it is not empty; passphrase_stored
  // records the outcome as 1 or 0.
  const keepsPassword = Boolean(request.storePassphrase && password)
  const material = {
    intermediates_json: intermediates.length > 0 ? intermediates : undefined,
    encrypted_private_key: encryptForStorage(privateKeyPem),
    encrypted_passphrase: keepsPassword ? encryptForStorage(password) : null,
    passphrase_stored: Number(keepsPassword),
    passphrase_hint: request.passphraseHint || undefined,
  }

  const stored = certificates.getByFingerprint(cert.fingerprint, true)
  if (stored) {
    // Undefined tells the caller to skip this key, since the stored copy can still be read.
    if (certificates.privateKeyOf(stored).value) return undefined
    // The row came with a backup from another device.
    certificates.update(stored.id, { ...material, cert_pem: cert.cert_pem })
    return { ...withWarnings(stored.id), restored: true as const }
  }

  const accountId = typeof request.mail_account_id === 'number' ? request.mail_account_id : null
  const id = certificates.insert({
    ...cert,
    ...material,
    mail_account_id: accountId,
    is_private: 1,
    source: 'pkcs12',
    label: request.label,
  })
  // A primary mark belongs to an account, so without one both flags are ignored without an error.
  if (accountId && request.makePrimarySigning) certificates.setPrimary('is_primary_signing', id, accountId)
  if (accountId && request.makePrimaryEncryption)
    certificates.setPrimary('is_primary_encryption', id, accountId)
  return withWarnings(id)
}

function withWarnings(id: number) {
  const answer = withCertificate(id)
  return { ...answer, warnings: answer.cert.validation_warnings }
}

export const fileRequests = {
  'smime:import-pkcs12': async (_event, request) => {
    const file = await fileOf(request, 'No PKCS#12 file data provided.')
    const password = typeof request.password === 'string' ? request.password : ''
    // Sorted by expiry, latest first, because index 0 receives the primary marks: of keys that end
    // in 2026 and 2028, the one from 2028 gets them.
    const latestFirst = (await importKeyFile(file, password)).sort(
      (a, b) => b.cert.not_after - a.cert.not_after,
    )
    const stored = latestFirst.flatMap((own, index) => {
      // A single key goes to the account in the request, even if its addresses name another.
      const options = latestFirst.length > 1 ? optionsFor(own, index, request) : request
      return storeOwn(own, options, password) ?? []
    })
    // This is reached when no key was new or restored. One new key among several known ones is a
    // success.
    if (!stored[0]) throw new Error(t('reading.keys.known'))
    // Announced once, after the whole file is stored, and not for each key.
    onDecryptionKeyAdded()
    return stored[0]
  },

  'smime:import-certificate-file': async (_event, request) => {
    const cert = analyzeCertificate(await fileOf(request))
    const stored = certificates.getByFingerprint(cert.fingerprint, false)
    // An existing certificate is returned as it stands; the trust and label of the request are not
    // applied to it.
    if (stored) return { ...withCertificate(stored.id), alreadyExisted: true }
    const trust_status = trustOf(request.trust || 'pending')
    const id = certificates.insert({ ...cert, trust_status, source: 'manual-import', label: request.label })
    return withWarnings(id)
  },

  'smime:list-keychain-identities': async () => {
    const store = systemStore()
    if (!store)
      return {
        ok: true,
        identities: [],
        note: 'System keychain import is supported on macOS and Windows only.',
      }
    try {
      return { ok: true, identities: await listSystemIdentities(store) }
    } catch (error) {
      // A store that cannot be read gives an empty list with the error text instead of a rejected
      // request.
      return { ok: false, identities: [], error: errorMessage(error) }
    }
  },

  'smime:import-from-keychain': async (_event, request) => {
    if (!request?.fingerprint) throw new Error('Invalid payload')
    const store = systemStore()
    const identities = store ? await listSystemIdentities(store) : []
    // The requested fingerprint is normalized before the comparison, so its notation may differ
    // from the stored form.
    const identity = identities.find(
      ({ fingerprint }) => fingerprint === normalizeFingerprint(request.fingerprint),
    )
    if (!identity) return { ok: false, error: 'Identity not found in system keychain.' }
    const stored = certificates.getByFingerprint(identity.fingerprint, false)
    if (stored) return { ok: true, alreadyExisted: true, id: stored.id }
    // Only the certificate is handed to the store here, without a private key. Trust defaults to
    // 'trusted', unlike the 'pending' of a file import.
    const id = certificates.insert({
      ...analyzeCertificate(identity.cert_pem),
      mail_account_id: request.mail_account_id ?? null,
      trust_status: trustOf(request.trust || 'trusted'),
      source: 'keychain',
    })
    return { ok: true, id }
  },

  'smime:export-to-file': async (_event, request) => {
    const row = certificates.getById(idOf(request))
    if (!row) return { ok: false, error: t('mainProcess.smime.certificateNotFound') }
    // The key is included only for an explicit true, not for other truthy values, and only for an
    // own certificate.
    const withKey = request.includePrivate === true && row.is_private === 1
    let body = row.cert_pem
    if (withKey) {
      // Read before the dialog opens, so that a missing or unreadable key is reported before the
      // user picks a path.
      const { value: key, unreadable } = certificates.privateKeyOf(row)
      if (!key)
        return {
          ok: false,
          error: t(
            unreadable ? 'mainProcess.smime.privateKeyUnreadable' : 'mainProcess.smime.privateKeyNotStored',
          ),
        }
      // The certificate comes first, then its intermediates, then the key. Each block ends in
      // exactly one line break, so that the PEM markers do not run together.
      body = [row.cert_pem, ...certificates.intermediatesOf(row), key]
        .filter(Boolean)
        .map(pem => `${pem.trim()}\n`)
        .join('')
    }
    // Each run of characters other than ASCII letters, digits, underscore, dot and hyphen becomes
    // one underscore: "Work mail (2)" turns into "Work_mail_2_".
    const name = (row.label?.trim() || row.email || row.fingerprint).replace(/[^\w.-]+/g, '_')
    const filePath = await dialogs.showSave({
      title: t(
        withKey
          ? 'mainProcess.fileDialog.saveCertificateWithPrivateKey'
          : 'mainProcess.fileDialog.saveCertificate',
      ),
      defaultPath: `${defuseDeviceName(name)}.${withKey ? 'pem' : 'cer'}`,
      filters: [{ name: t('mainProcess.fileDialog.certificateFilter'), extensions: ['cer', 'pem', 'crt'] }],
    })
    if (!filePath) return { ok: false, canceled: true }
    // Readable by the owner alone, because the body may contain a private key.
    await writeOwnerOnlyFile(filePath, body)
    return { ok: true, path: filePath }
  },
} satisfies Handlers

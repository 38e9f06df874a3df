import { isObject } from '#main/connections/errorFields.ts'
import { encryptForStorage } from '#main/database/encryption/SecureStorage.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { answering } from '../answering.ts'
import { onDecryptionKeyAdded, onDecryptionKeyRemoved } from '../decryptionKeys.ts'
import { importKeysFromAttachment } from './attachedKeys.ts'
import { exportAllKeys, exportKeyToFile } from './keyExport.ts'
import { generateKey, importKey } from './keyImport.ts'
import { keyForPage, keysForPage } from './keyRecords.ts'
import { refreshKeyFromKeyserver, searchKeyserver } from './keyserver.ts'
import * as keys from './PGPKeyDAO.ts'
import { analyzeArmoredKey, unlockPrivateKey } from './PGPManager.ts'
import { describeRecipientKeys } from './PgpRecipientKeyLookup.ts'
import { openPrivateKey } from './sealedSecrets.ts'

const TRUST_SET_BY_HAND = ['trusted', 'pending', 'rejected']

export const keyRequests = {
  'pgp:list-keys': (_event, filter) => {
    const accountId = positiveInt(filter?.mail_account_id)
    if (accountId && filter?.from) return keysForPage(keys.listPrivateKeysForAccount(accountId, filter.from))
    const is_private = { private: 1, public: 0, all: null }[filter?.scope ?? 'all']
    return keysForPage(keys.list({ mail_account_id: accountId, is_private }))
  },

  'pgp:get-public-keys': (_event, request) =>
    keysForPage(keys.listPublicKeysByEmails(listOf(request?.emails))),

  'pgp:recipient-keys': (_event, request) =>
    describeRecipientKeys(positiveInt(request?.mail_account_id), listOf(request?.emails)),

  'pgp:own-encryption-key': (_event, request) => {
    const { status, record } = keys.ownPgpEncryptionKey(
      positiveInt(request?.mail_account_id) ?? 0,
      request?.from,
    )
    return { status, keyId: record?.id ?? null }
  },

  'pgp:generate-key': (_event, request) => generateKey(payload(request)),

  'pgp:import-key': (_event, request) => importKey(payload(request)),

  'pgp:import-key-from-attachment': ({ page }, request) =>
    importKeysFromAttachment(idOf(request?.attachmentId), hint =>
      sendTo(page, 'pgp-auto-imported-key', hint),
    ),

  'pgp:delete-key': (_event, request) => {
    keys.deleteKey(idOf(request?.id))
    onDecryptionKeyRemoved('PGP key deleted')
    return { ok: true }
  },

  'pgp:set-primary': (_event, request) => {
    const { id, mail_account_id, is_private } = storedKey(request?.id)
    if (!mail_account_id) throw new Error('Key is not associated with a mail account.')
    if (!is_private) throw new Error('Only private keys can be set as primary.')
    keys.setPrimary(id, mail_account_id)
    return { ok: true, key: keyForPage(id) }
  },

  'pgp:store-passphrase': async (_event, request) => {
    const { id, passphrase, passphraseHint } = payload(request)
    if (!positiveInt(id) || typeof passphrase !== 'string' || !passphrase)
      throw new Error('Key ID and passphrase are required.')
    const key = keys.getById(id)
    if (!key?.is_private || !key.is_passphrase_protected)
      throw new Error('Key not found or not a passphrase-protected private key.')
    const secret = openPrivateKey(key)
    if (secret.unreadable) throw new Error(t('mainProcess.pgp.privateKeyUnreadable'))
    if (!secret.value) throw new Error('No private key material stored.')
    await unlockPrivateKey(secret.value, passphrase).catch(cause => {
      throw new Error(t('reading.crypto.passphraseWrong'), { cause })
    })
    keys.update(id, {
      encrypted_passphrase: encryptForStorage(passphrase),
      passphrase_stored: 1,
      passphrase_hint: passphraseHint ?? key.passphrase_hint,
      updated_at: key.updated_at,
    })
    onDecryptionKeyAdded()
    return { ok: true, key: keyForPage(id) }
  },

  'pgp:keep-confirmed-key': (_event, request) => {
    const id = idOf(request?.id)
    return keys.keepConfirmed(id)
      ? { ok: true, key: keyForPage(id) }
      : { ok: false, error: t('mainProcess.pgp.keyNotFound') }
  },

  'pgp:set-trust-status': async (_event, request) => {
    const key = keys.getById(idOf(request?.id))
    const trust_status = textOf(request.status).toLowerCase()
    if (!TRUST_SET_BY_HAND.includes(trust_status)) throw new Error('Unsupported trust status')
    if (!key) return { ok: false, error: t('mainProcess.pgp.keyNotFound') }
    if (!key.is_private && keys.hasPrivateKey(key.fingerprint))
      throw new Error('The trust of an own key is not set by hand.')
    const email = normalizeAddress(request.email)
    if (
      request.email !== undefined &&
      email !== normalizeAddress(key.email) &&
      !(await namesAddress(key, email))
    )
      return { ok: false, error: t('mainProcess.pgp.keyAddressChanged') }
    keys.setTrust(key.id, trust_status, email)
    return { ok: true, key: keyForPage(key.id) }
  },

  'pgp:revalidate-key': async (_event, request) => {
    const key = storedKey(request?.id)
    await revalidate(key)
    return { ok: true, key: keyForPage(key.id) }
  },

  'pgp:export-to-file': (_event, request) =>
    exportKeyToFile(idOf(request?.id), request.includePrivate === true),

  'pgp:export-all': exportAllKeys,

  'pgp:search-keyserver': (_event, request) =>
    answering('pgp:search-keyserver', () => searchKeyserver(textOf(request?.query), textOf(request?.server))),

  'pgp:refresh-key-from-keyserver': (_event, request) =>
    answering('pgp:refresh-key-from-keyserver', () =>
      refreshKeyFromKeyserver(textOf(request?.fingerprint), textOf(request?.server)),
    ),
} satisfies Handlers

const textOf = (value: unknown) => String(value ?? '').trim()
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function payload<Request>(request: Request): Request {
  if (!isObject(request)) throw new Error('Invalid payload')
  return request
}

function idOf(value: unknown): number {
  const id = positiveInt(value)
  if (!id) throw new Error('Invalid payload')
  return id
}

function storedKey(id: unknown): keys.KeyRow {
  const key = keys.getById(idOf(id))
  if (!key) throw new Error(t('mainProcess.pgp.keyNotFound'))
  return key
}

async function namesAddress({ armored_key }: keys.KeyRow, address: string | null): Promise<boolean> {
  if (!armored_key || !address) return false
  return (await analyzeArmoredKey(armored_key)).addresses.includes(address)
}

async function revalidate({ id, armored_key, is_private, updated_at }: keys.KeyRow): Promise<void> {
  if (!armored_key) throw new Error(t('mainProcess.pgp.noKeyMaterialForValidation'))
  const { validation, addresses } = await analyzeArmoredKey(armored_key)
  const more = is_private && { more_emails_json: JSON.stringify(addresses) }
  keys.update(id, { ...validation, ...more, updated_at })
}

/** Judges the stored keys that were never judged. */
export async function backfillKeyValidation(): Promise<void> {
  const unjudged = keys.list().filter(key => key.armored_key && key.algorithm === null)
  if (unjudged.length === 0) return
  console.info(`[PGP] Backfilling validation for ${unjudged.length} keys...`)
  for (const key of unjudged)
    await guarded(`[PGP] Backfill failed for key ${key.fingerprint}:`, () => revalidate(key))
  console.info('[PGP] Key validation backfill complete')
}

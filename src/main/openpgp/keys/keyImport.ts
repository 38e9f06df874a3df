import { encryptForStorage } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { pgpKeyServes } from '../CryptoIdentity.ts'
import type { ImportedKey, KeyToGenerate, KeyToImport } from '../channels.ts'
import { onDecryptionKeyAdded } from '../decryptionKeys.ts'
import { trustOf } from '../shared/keyState.ts'
import { mergeKeyMaterialIntoRow } from './arrivingKeys.ts'
import { keyForPage } from './keyRecords.ts'
import * as keys from './PGPKeyDAO.ts'
import {
  addressOfKey,
  analyzeArmoredKey,
  generateKeyPair,
  type KeyAnalysis,
  separateKeys,
  uniteKeys,
  WRONG_PASSPHRASE,
} from './PGPManager.ts'
import { openPrivateKey, storedPassphrase } from './sealedSecrets.ts'

// Keys that the user makes or brings. There is no wait between the look for a stored row and the writes, so two
// requests for one key never both insert it.

type Options = Omit<KeyToImport, 'armored'>

export async function generateKey(request: KeyToGenerate) {
  const key = await generateKeyPair(request)
  const { id, twinId } = addOwnKey(key, { ...request, makePrimary: request.makePrimary ?? true })
  return { ok: true as const, privateKey: keyForPage(id), publicKey: keyForPage(twinId) }
}

class KnownKey extends Error {}

/** The answer is about the own key among several, or else the first. Throws when none is taken. */
export async function importKey(request: KeyToImport): Promise<ImportedKey> {
  const taken: ImportedKey[] = []
  const failures: unknown[] = []
  for (const armored of await separateKeys(request.armored ?? ''))
    await importOne({ ...request, armored }).then(
      answer => taken.push(answer),
      error => failures.push(error),
    )
  const answer = taken.find(({ key }) => key.is_private) ?? taken[0]
  if (!answer) throw failures.find(error => !(error instanceof KnownKey)) ?? failures[0]
  const problems = failures.flatMap(error => (error instanceof KnownKey ? [] : errorMessage(error)))
  return { ...answer, warnings: [...taken.flatMap(({ warnings }) => warnings), ...problems] }
}

async function importOne(request: KeyToImport): Promise<ImportedKey> {
  const key = await analyzeArmoredKey(request.armored, request.passphrase).catch(error => {
    throw errorMessage(error) === WRONG_PASSPHRASE ? new Error(t('reading.crypto.passphraseWrong')) : error
  })
  return key.privateKeyArmored ? importPrivateKey(key, request) : importPublicKey(key, request)
}

async function importPrivateKey(key: KeyAnalysis, options: Options): Promise<ImportedKey> {
  const stored = keys.getByFingerprint(key.fingerprint, true)
  if (!stored) return imported(addOwnKey(key, options).id, ...passphraseWarning(key, options))
  const { value, unreadable } = openPrivateKey(stored)
  if (!unreadable) {
    const warnings = value && (await renewOwnKey(stored, value, key, options))
    if (warnings) return { ...imported(stored.id, ...warnings), merged: true }
    throw new KnownKey(t('reading.keys.known'))
  }
  keys.update(stored.id, {
    armored_key: key.publicKeyArmored,
    more_emails_json: JSON.stringify(key.addresses),
    ...key.validation,
    ...secretColumns(key, options),
  })
  onDecryptionKeyAdded()
  return { ...imported(stored.id), restored: true }
}

/**
 * What the user did to the key in another program, such as a later expiry or a revocation. Its passphrase stays, unless
 * the copy has new parts. Returns the warnings, or null when the copy brings nothing.
 */
async function renewOwnKey(
  stored: keys.KeyRow,
  armored: string,
  key: KeyAnalysis,
  options: Options,
): Promise<string[] | null> {
  const renewed = await uniteKeys(armored, key.privateKeyArmored!)
  if (!renewed) return null
  const secrets = renewed.hasSecretsOfCopy ? await withKnownPassphrase(stored, key, options) : null
  keys.update(stored.id, {
    ...(secrets && secretColumns(key, secrets)),
    armored_key: renewed.publicArmored,
    encrypted_private_key: encryptForStorage(renewed.armored),
    more_emails_json: JSON.stringify(renewed.addresses),
    ...renewed.validation,
  })
  onDecryptionKeyAdded()
  return secrets ? passphraseWarning(key, secrets) : []
}

/** The remembered passphrase goes on if it opens the copy too. */
async function withKnownPassphrase(
  stored: keys.KeyRow,
  key: KeyAnalysis,
  options: Options,
): Promise<Options> {
  const passphrase = storedPassphrase(stored)
  if (options.passphrase || !passphrase) return options
  const isSame = await analyzeArmoredKey(key.privateKeyArmored, passphrase).catch(() => null)
  return isSame ? { ...options, passphrase, rememberPassphrase: true } : options
}

async function importPublicKey(key: KeyAnalysis, options: Options): Promise<ImportedKey> {
  const email = normalizeAddress(options.address)
  const lookedUpFor = email && key.addresses.includes(email) ? { email } : undefined
  const stored = keys.getByFingerprint(key.fingerprint, false)
  if (stored) {
    const isMerged = await mergeKeyMaterialIntoRow(stored.id, key.publicKeyArmored)
    const known = keys.getById(stored.id) ?? stored
    const isNews = lookedUpFor && trustOf(known) !== 'rejected' && !pgpKeyServes(known, email)
    if (isNews && trustOf(known) === 'pending') keys.update(known.id, lookedUpFor)
    else if (isNews) return { ...imported(known.id), merged: true, unconfirmedFor: email! }
    if (isMerged || isNews) return { ...imported(known.id), merged: true }
    throw new KnownKey(t('reading.keys.known'))
  }
  const own = keys.getByFingerprint(key.fingerprint, true)
  if (own) return imported(keys.ensureOwnPublicTwin(own))
  const columns = publicColumns(key, options, options.trust === 'pending' ? 'pending' : 'trusted')
  return imported(keys.insert({ ...columns, ...lookedUpFor }))
}

function imported(id: number, ...moreWarnings: string[]): ImportedKey {
  const key = keyForPage(id)
  return { ok: true, key, warnings: [...key.validation_warnings, ...moreWarnings] }
}

function addOwnKey(key: KeyAnalysis, options: Options): { id: number; twinId: number } {
  const accountId = positiveInt(options.mail_account_id)
  const id = keys.insert({
    ...publicColumns(key, options, 'trusted'),
    ...secretColumns(key, options),
    more_emails_json: JSON.stringify(key.addresses),
    is_private: 1,
    is_primary: options.makePrimary ? 1 : 0,
  })
  if (options.makePrimary && accountId) keys.setPrimary(id, accountId)
  const twinId = keys.ensureOwnPublicTwin({ id, fingerprint: key.fingerprint })
  onDecryptionKeyAdded()
  return { id, twinId }
}

function publicColumns(key: KeyAnalysis, options: Options, trust: string): keys.NewKey {
  return {
    mail_account_id: positiveInt(options.mail_account_id),
    email: normalizeAddress(addressOfKey(key)),
    fingerprint: key.fingerprint,
    key_id: key.keyID,
    label: options.label || key.primaryUserId || key.fingerprint,
    armored_key: key.publicKeyArmored,
    trust_status: key.validation.is_revoked ? 'rejected' : trust,
    ...key.validation,
  }
}

function secretColumns(
  key: KeyAnalysis,
  { passphrase, rememberPassphrase, passphraseHint }: Options,
): keys.KeyColumns {
  const remembered = (rememberPassphrase && key.isPassphraseProtected && passphrase) || null
  return {
    is_passphrase_protected: Number(key.isPassphraseProtected),
    encrypted_private_key: encryptForStorage(key.privateKeyArmored ?? null),
    encrypted_passphrase: encryptForStorage(remembered),
    passphrase_stored: remembered ? 1 : 0,
    ...(passphraseHint !== undefined && { passphrase_hint: passphraseHint || null }),
  }
}

function passphraseWarning(key: KeyAnalysis, { passphrase, rememberPassphrase }: Options): string[] {
  const isStored = passphrase && rememberPassphrase
  return key.isPassphraseProtected && !isStored ? [t('pgpSettings.passphraseNotStored')] : []
}

import { createHmac } from 'node:crypto'
import { keyOfDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { store } from '#main/runtime/Store.ts'
import {
  generateSalt,
  hashMasterPassword,
  MASTER_PASSWORD_KDF_ITERATIONS,
  resolveIterations,
  verifyMasterPasswordHash,
} from './MasterPasswordHash.ts'
import { openMasterPasswordRecord } from './MasterPasswordRecord.ts'

/** `error`: the entry could not be tested, which says nothing about it. */
type EntryTest = { valid: boolean; error?: undefined } | { valid: false; error: string }

/** Replaces the record in one write: half a record would lock the user out. */
export async function persistMasterPassword(password: string): Promise<void> {
  const salt = generateSalt()
  const hash = await hashMasterPassword(password, salt)
  const record = { masterPasswordHash: encryptToBase64(hash), masterPasswordSalt: encryptToBase64(salt) }
  store.replace({
    ...store.snapshot(),
    ...record,
    masterPasswordProof: proofOf(record),
    masterPasswordKdfIterations: MASTER_PASSWORD_KDF_ITERATIONS,
  })
}

/** Only who holds the database key can make it; none for a plain database. */
function proofOf({ masterPasswordHash, masterPasswordSalt }: Record<string, unknown>): string | undefined {
  const key = keyOfDatabaseFile()
  return key
    ? createHmac('sha256', key)
        .update(`master password ${masterPasswordHash} ${masterPasswordSalt}`)
        .digest('hex')
    : undefined
}

/** Whether this app wrote the stored record, sealed or not, and nobody put another in its place. */
export function isRecordVouchedFor(): boolean {
  const content = store.snapshot()
  return content.masterPasswordProof !== undefined && content.masterPasswordProof === proofOf(content)
}

/** Why the app starts without its lock. */
let missing: 'lost' | 'keyring-away' | null = null
/** The record that only the keyring opens, in a run without it. */
let hashToComeBack: unknown

/** Whether the app can be locked, and unlocked again. */
export function isMasterPasswordInUse(): boolean {
  const hash = store.get('masterPasswordHash')
  return Boolean(hash) && hash !== hashToComeBack
}

/** Whether there is a master password that no entry could unlock the app with now. */
export function isMasterPasswordUncheckable(): boolean {
  const hash = store.get('masterPasswordHash')
  return Boolean(hash) && !openMasterPasswordRecord(hash, store.get('masterPasswordSalt'))
}

/**
 * To be called only where the password protects nothing any more, or the user has proved to be the owner.
 * `untilNextStart`: the keyring may be back by then, and the password with it.
 */
export function dropUncheckableMasterPassword({ untilNextStart }: { untilNextStart: boolean }): void {
  if (!isMasterPasswordUncheckable()) return
  if (untilNextStart) hashToComeBack = store.get('masterPasswordHash')
  else forgetMasterPassword()
  missing = untilNextStart ? 'keyring-away' : 'lost'
}

export const missingMasterPassword = () => missing

export function forgetMasterPassword(): void {
  const {
    masterPasswordHash,
    masterPasswordSalt,
    masterPasswordKdfIterations,
    masterPasswordHint,
    masterPasswordProof,
    ...others
  } = store.snapshot()
  store.replace(others)
}

/** Tests an entry; a correct one brings an old record up to date. Counts nothing. */
export async function verifyMasterPasswordInternal(password: unknown): Promise<EntryTest> {
  const storedHash = store.get('masterPasswordHash')
  const storedSalt = store.get('masterPasswordSalt')
  if (!storedHash || !storedSalt) return { valid: false, error: 'No master password set' }
  if (typeof password !== 'string') return { valid: false, error: 'Verification failed' }
  try {
    const record = openMasterPasswordRecord(storedHash, storedSalt)
    if (!record) {
      console.error('[Security] Stored master password record could not be opened')
      return { valid: false, error: 'Verification failed' }
    }
    const iterations = resolveIterations(store.get('masterPasswordKdfIterations'))
    const { valid, needsRehash } = await verifyMasterPasswordHash(
      password,
      record.salt,
      record.hash,
      iterations,
    )
    if (valid && (needsRehash || record.needsRewrite)) await renewRecord(password)
    return { valid }
  } catch (error) {
    console.error('[Security] Password verification error:', error)
    return { valid: false, error: errorMessage(error, 'Verification failed') }
  }
}

async function renewRecord(password: string): Promise<void> {
  try {
    await persistMasterPassword(password)
  } catch (error) {
    console.error('[Security] Master password rehash failed:', errorMessage(error))
  }
}

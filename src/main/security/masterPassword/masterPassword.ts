import { encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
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
export type EntryTest = { valid: boolean; error?: undefined } | { valid: false; error: string }

/** Replaces the record in one write: half a record would lock the user out. */
export async function persistMasterPassword(password: string): Promise<void> {
  const salt = generateSalt()
  const hash = await hashMasterPassword(password, salt)
  store.replace({
    ...store.snapshot(),
    masterPasswordHash: encryptToBase64(hash),
    masterPasswordSalt: encryptToBase64(salt),
    masterPasswordKdfIterations: MASTER_PASSWORD_KDF_ITERATIONS,
  })
}

export function forgetMasterPassword(): void {
  const {
    masterPasswordHash,
    masterPasswordSalt,
    masterPasswordKdfIterations,
    masterPasswordHint,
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
    return { valid: false, error: (error as Error).message || 'Verification failed' }
  }
}

async function renewRecord(password: string): Promise<void> {
  try {
    await persistMasterPassword(password)
  } catch (error) {
    console.error('[Security] Master password rehash failed:', (error as Error).message)
  }
}

import { randomBytes } from 'node:crypto'
import { codeOf, errorMessage } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { type Connection, isSqlCipherHexKey, openConnection } from '../connection.ts'
import { getDatabasePath, isPlaintextSqliteFile, removeCompanionFiles, removeFile } from '../databaseFile.ts'
import { isEmpty, tableExists } from '../schemaProbes.ts'
import { noteLocalDataReset } from './localDataReset.ts'
import { decryptFromBase64, encryptToBase64, isSecureStorageAvailable } from './SecureStorage.ts'

/**
 * One random key for each installation, sealed in the settings store. A database
 * file keeps the mode it was created in:
 * - `encryptedDbKey`: the sealed key, present exactly when the file is encrypted
 * - `dbEncryptionActive`: that mode; absent until the first-run set-up settled it
 */
const KEY = 'encryptedDbKey'
const ACTIVE = 'dbEncryptionActive'

/** The opened key, so that the secure storage is asked once. */
let heldKey: string | null = null
/** Shown by the first-run set-up as the recovery key before any file is encrypted with it. */
let setupKey: string | null = null

function newKey(): string {
  return randomBytes(32).toString('hex')
}

/** The sealed key as stored. */
export function storedDatabaseKey(): string | null {
  return (settings().get(KEY) as string | undefined) || null
}

export function isDatabaseEncryptionEnabled(): boolean {
  try {
    return settings().get('appSettings.security.databaseEncryption') !== false
  } catch {
    return true
  }
}

export function isFirstRunPending(): boolean {
  try {
    return settings().get('appSettings.hasCompletedFirstRun') !== true
  } catch {
    return false
  }
}

/** The state of the keyring decides only over a new file: an existing one opens in no other mode than its own. */
function shouldEncryptDatabase(): boolean {
  if (storedDatabaseKey()) return true
  const active = settings().get(ACTIVE)
  if (typeof active === 'boolean') return active
  return !isFirstRunPending() && isDatabaseEncryptionEnabled() && isSecureStorageAvailable()
}

/** Seals the key and makes it the one that the next open uses. */
export function storeDatabaseKey(key: string): void {
  settings().set(KEY, encryptToBase64(key))
  settings().set(ACTIVE, true)
  heldKey = key
}

/** Opens the database with this key for one run, and leaves what is stored as it is. */
export function holdDatabaseKey(key: string): void {
  heldKey = key
}

/** Whether the file was created plain, or converted to it. */
export const isPlainModeStored = (): boolean => settings().get(ACTIVE) === false

/** Forgets the key: the database file is plain. */
export function storePlainMode(): void {
  settings().delete(KEY)
  settings().set(ACTIVE, false)
  heldKey = null
}

/** Forgets the key and the mode: the next open creates a file under the mode rule. */
export function forgetDatabaseKey(): void {
  settings().delete(KEY)
  settings().delete(ACTIVE)
  heldKey = null
}

function openStoredKey(sealed: string): string {
  try {
    const key = decryptFromBase64(sealed)
    if (!key) throw new Error('Stored database key could not be decoded.')
    return key
  } catch (error) {
    console.error('[DB] Failed to decrypt database key:', error)
    throw error
  }
}

/**
 * The key to open the database with, or null for a plain one. Creates and stores a
 * key when a new database is to be encrypted. Throws when the stored key does not
 * open; nothing may open the file then.
 */
export function getOrCreateDatabaseKey(): string | null {
  if (heldKey) return heldKey
  const sealed = storedDatabaseKey()
  if (sealed) {
    try {
      heldKey = openStoredKey(sealed)
    } catch (error) {
      throw new Error(
        'Failed to decrypt database encryption key. The database cannot be opened. This may happen if the system keychain was reset. Original error: ' +
          errorMessage(error),
        { cause: error },
      )
    }
    return heldKey
  }
  if (!shouldEncryptDatabase() || keepsPlainFile()) {
    if (!isFirstRunPending()) settings().set(ACTIVE, false)
    return null
  }
  storeDatabaseKey(newKey())
  return heldKey
}

/**
 * The very first start creates a plain file, before the user was asked. When the
 * app ended between the answer and its application, that file is still there: it
 * makes way for an encrypted one unless something was stored in it.
 */
function keepsPlainFile(): boolean {
  const path = getDatabasePath()
  if (!isPlaintextSqliteFile(path)) return false
  const conn = openConnection(path, null, { fileMustExist: true, timeout: 2000 })
  try {
    if (isForeign(conn) || holdsUserData(conn)) return true
  } finally {
    conn.close()
  }
  if (!removeFile(path)) return true
  removeCompanionFiles(path)
  noteLocalDataReset()
  return false
}

/** Another program's file; ours has its tables since the very first start. */
function isForeign(conn: Connection): boolean {
  const tables = conn.prepare(`SELECT name FROM sqlite_master WHERE type = 'table'`).pluck().all()
  return tables.length > 0 && !tables.includes('mails')
}

export function holdsUserData(conn: Connection): boolean {
  return ['mails', 'mail_accounts', 'contacts'].some(
    table => tableExists(conn, table) && !isEmpty(conn, table),
  )
}

/** The current key without creating one; null for a plain database and for a key that does not open. */
export function getDatabaseEncryptionKey(): string | null {
  if (heldKey) return heldKey
  const sealed = storedDatabaseKey()
  if (!sealed) {
    if (isDatabaseEncryptionEnabled()) {
      console.warn(
        '[DB] getDatabaseEncryptionKey: No encryption key in cache or store. Was initDB() called first?',
      )
    }
    return null
  }
  try {
    heldKey = openStoredKey(sealed)
  } catch {
    return null
  }
  return heldKey
}

/** What one more connection to the open database needs; null for a plain file. */
export function keyOfDatabaseFile(): string | null {
  return heldKey || storedDatabaseKey() ? getDatabaseEncryptionKey() : null
}

/**
 * The recovery key that the first-run set-up shows: stable while the user moves
 * back and forth, and the key of the database when they choose to encrypt it.
 */
export function getSetupEncryptionKeyForDisplay(): string | null {
  if (heldKey || storedDatabaseKey()) return getDatabaseEncryptionKey()
  if (!isFirstRunPending()) return null
  setupKey ??= newKey()
  return setupKey
}

/** The key that the set-up showed, for the database that it now encrypts. */
export function takeSetupKey(): string {
  const key = setupKey ?? newKey()
  forgetSetupKey()
  return key
}

export function forgetSetupKey(): void {
  setupKey = null
}

/** A recovery key as people paste it: grouped, with blanks and line breaks, in capitals. Or type it, from a printed page. */
export function normalizeCandidateKey(text: string): string | null {
  const key = text
    .replace(/[\s\u00AD\u200B-\u200D\u2060]+/g, '')
    .toLowerCase()
    .replaceAll('o', '0')
    .replace(/[il]/g, '1')
    .replace(/^0x/, '')
  return isSqlCipherHexKey(key) ? key : null
}

/** Whether the key opens that encrypted file; a plain file opens with none. Damage shows only once the key has fitted. */
export function opensWithSqlCipherKey(path: string, key: string): boolean {
  const error = probeDatabaseFile(path, key)
  if (error) console.warn('[DB] Key probe failed:', error.message)
  return error === null || codeOf(error).startsWith('SQLITE_CORRUPT')
}

/** Reads from a database file that nothing has open; returns what went wrong, or null. */
export function probeDatabaseFile(path: string, key: string | null): Error | null {
  let conn: Connection | undefined
  try {
    conn = openConnection(path, key, { fileMustExist: true, timeout: 2000 })
    conn.prepare('SELECT count(*) FROM sqlite_master').get()
    return null
  } catch (error) {
    return error as Error
  } finally {
    conn?.close()
  }
}

interface DatabaseKeyState {
  storedKey: unknown
  activeFlag: unknown
  cachedKey: string | null
}

export function snapshotDatabaseKeyState(): DatabaseKeyState {
  return { storedKey: settings().get(KEY), activeFlag: settings().get(ACTIVE), cachedKey: heldKey }
}

/** A snapshot whose `cachedKey` is null makes the next open read the stored key again. */
export function restoreDatabaseKeyState(snapshot: DatabaseKeyState): void {
  for (const [key, value] of [
    [KEY, snapshot.storedKey],
    [ACTIVE, snapshot.activeFlag],
  ] as const) {
    if (value === undefined) settings().delete(key)
    else settings().set(key, value)
  }
  heldKey = snapshot.cachedKey
}

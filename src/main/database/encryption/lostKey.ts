import { existsSync, statSync } from 'node:fs'
import { errorMessage } from '#main/foundation/failures.ts'
import { isSqlCipherHexKey } from '../connection.ts'
import {
  damagedFileOf,
  getDatabasePath,
  isPlaintextSqliteFile,
  removeCompanionFiles,
  removeFile,
} from '../databaseFile.ts'
import { wipeFileStores } from '../storeFolders.ts'
import { isConvertedFile } from './conversionToPlain.ts'
import {
  forgetDatabaseKey,
  holdDatabaseKey,
  isPlainModeStored,
  normalizeCandidateKey,
  opensWithSqlCipherKey,
  probeDatabaseFile,
  storeDatabaseKey,
  storedDatabaseKey,
} from './databaseKey.ts'
import { isNewKeyNoticePending, noteLocalDataReset } from './localDataReset.ts'
import { decryptFromBase64, isSecureStorageAvailable } from './SecureStorage.ts'

/**
 * Whether the database file is encrypted and no stored key opens it, so that
 * `initDB` would fail. Asked while nothing has the file open. Any other trouble,
 * such as a held file, returns false.
 */
export function isOrphanedEncryptedDatabase(): boolean {
  try {
    const path = getDatabasePath()
    if (!existsSync(path) || statSync(path).size === 0) return false

    const sealed = storedDatabaseKey()
    if (!sealed) return !isPlaintextSqliteFile(path)

    const key = openedOrNull(sealed)
    if (!isSqlCipherHexKey(key)) return true
    const error = probeDatabaseFile(path, key)
    if (!error || !/not a database|file is encrypted|malformed/i.test(error.message)) return false
    return !isConvertedFile(path)
  } catch {
    return false
  }
}

/**
 * Why the database file does not open. "damage" when its key is at hand, unless the file is another
 * installation's; such a file opens with the recovery key.
 */
export function whatKeepsDatabaseClosed(): 'no key' | 'no keyring' | 'damage' {
  const sealed = storedDatabaseKey()
  if (sealed ? isSqlCipherHexKey(openedOrNull(sealed)) : isPlainModeStored()) return 'damage'
  return sealed && !isSecureStorageAvailable() ? 'no keyring' : 'no key'
}

function openedOrNull(sealed: string): string | null {
  try {
    return decryptFromBase64(sealed)
  } catch {
    return null
  }
}

/**
 * Takes a recovery key that opens the database file; false leaves everything as it was. Without
 * secure storage the key serves this run only, and the sealed one stays for the keyring's return.
 */
export function tryRestoreDatabaseKey(text: string): boolean {
  const key = normalizeCandidateKey(text)
  if (!key || !opensWithSqlCipherKey(getDatabasePath(), key)) return false
  if (isSecureStorageAvailable()) storeDatabaseKey(key)
  else holdDatabaseKey(key)
  return true
}

/**
 * Gives up a database that does not open; the next `initDB` creates an empty one. The messages of Local Folders stay:
 * beside a damaged file they are whole, and their key serves the new one. If it is lost, they are readable again should
 * it be found.
 */
export function resetOrphanedDatabase(): void {
  const isKeyAtHand = whatKeepsDatabaseClosed() === 'damage'
  const path = getDatabasePath()
  for (const file of [path, damagedFileOf(path)]) removeFile(file)
  removeCompanionFiles(path)
  try {
    if (!isKeyAtHand) forgetDatabaseKey()
  } catch {
    // The next open finds the stale key and asks again.
  }
  wipeFileStores('database reset')
  try {
    noteLocalDataReset(Date.now(), !isKeyAtHand || isNewKeyNoticePending())
  } catch (error) {
    console.warn('[DB] Could not record the reset:', errorMessage(error))
  }
}

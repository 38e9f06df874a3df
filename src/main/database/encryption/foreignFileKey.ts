import { isPlaintextSqliteFile } from '../databaseFile.ts'
import {
  normalizeCandidateKey,
  opensWithSqlCipherKey,
  storeDatabaseKey,
  storePlainMode,
} from './databaseKey.ts'

/** How a database file opens that came from elsewhere, such as out of a backup. */
export type DatabaseFileKey = { encrypted: false } | { encrypted: true; key: string }

/** Tries the candidates in their order; null when the user must be asked for the key of the installation that wrote the file. */
export function findDatabaseFileKey(path: string, candidates: (string | null)[]): DatabaseFileKey | null {
  if (isPlaintextSqliteFile(path)) return { encrypted: false }
  const keys = new Set(candidates.map(candidate => normalizeCandidateKey(candidate ?? '')))
  for (const key of keys) {
    if (key && opensWithSqlCipherKey(path, key)) return { encrypted: true, key }
  }
  return null
}

/** Makes the next `initDB` open the restored file as it is. Only while the database is closed. */
export function adoptDatabaseFileKey(fileKey: DatabaseFileKey): void {
  if (fileKey.encrypted) storeDatabaseKey(fileKey.key)
  else storePlainMode()
}

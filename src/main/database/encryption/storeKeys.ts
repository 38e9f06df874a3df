import { isDatabaseOpenedEncrypted } from '../sqliteDatabase.ts'
import { getDatabaseEncryptionKey } from './databaseKey.ts'

// The stores follow the open database: sealed beside an encrypted one, plain beside a plain one.

export function storeReadKey(): string | null {
  return isDatabaseOpenedEncrypted() ? getDatabaseEncryptionKey() : null
}

/** Null beside a plain database. Throws rather than let a plain file be written beside an encrypted one. */
export function storeWriteKey(): string | null {
  const key = storeReadKey()
  if (!key && isDatabaseOpenedEncrypted())
    throw new Error('The database is encrypted but its key is not available')
  return key
}

import { hash } from 'node:crypto'
import Database from 'better-sqlite3-multiple-ciphers'
import { foldCase, foldedSpellings } from '#main/foundation/foldCase.ts'
import { picturesOf, withoutPictures, withPictures } from '#main/foundation/mails/picturesApart.ts'

export type Connection = Database.Database
export type PreparedStatement = Database.Statement<unknown[]>

const encrypted = new WeakSet<Connection>()

/** The database key as text: 32 bytes as 64 hexadecimal digits. */
export function isSqlCipherHexKey(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value)
}

/**
 * Opens a database file: with a key as SQLCipher 4, without one as plain SQLite.
 * A key that does not fit shows only at the first read, as "file is not a database".
 */
export function openConnection(path: string, key: string | null, options?: Database.Options): Connection {
  if (key !== null && !isSqlCipherHexKey(key)) throw new Error('Invalid database key format')
  const conn = new Database(path, options)
  if (key !== null) {
    conn.pragma(`cipher = 'sqlcipher'`)
    conn.pragma('legacy = 4')
    conn.pragma('kdf_iter = 256000')
    conn.pragma('legacy_page_size = 4096')
    conn.pragma(`key = "x'${key}'"`)
    encrypted.add(conn)
  }
  return conn
}

/** The settings that every lasting connection of the app shares, on whatever thread it lives. */
export function configureConnection(conn: Connection, cacheKiB = 65536): void {
  conn.pragma('busy_timeout = 15000')
  conn.pragma('journal_mode = WAL')
  conn.pragma('synchronous = NORMAL')
  conn.pragma(`cache_size = -${cacheKiB}`)
  conn.pragma('temp_store = MEMORY')
  // Encrypted pages are copied to be decrypted anyway: a map of them would only add to the resident memory.
  if (!encrypted.has(conn)) conn.pragma('mmap_size = 268435456')
  conn.pragma('foreign_keys = ON')
  registerSqliteFunctions(conn)
}

/**
 * `zv_lower(text)` folds case beyond ASCII; NULL stays NULL. `zv_spellings(text)` has the same text without accents behind
 * it. `zv_digest(text)` is short, and another for any other text.
 */
export function registerSqliteFunctions(conn: Connection): void {
  conn.function('zv_lower', { deterministic: true }, foldCase)
  conn.function('zv_spellings', { deterministic: true }, foldedSpellings)
  conn.function('zv_digest', { deterministic: true }, text =>
    hash('sha256', String(text), 'base64').slice(0, 16),
  )
  conn.function('zv_pictures', { deterministic: true }, picturesOf)
  conn.function('zv_without_pictures', { deterministic: true }, withoutPictures)
  conn.function('zv_with_pictures', { deterministic: true }, withPictures)
}

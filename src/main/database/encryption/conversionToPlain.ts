import { constants, existsSync, statSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { renameDurably } from '#main/foundation/moveFile.ts'
import { app } from '#platform/app.ts'
import { type Connection, openConnection } from '../connection.ts'
import { getDatabasePath, isPlaintextSqliteFile, removeFile, temporaryCopyPath } from '../databaseFile.ts'
import { tableExists } from '../schemaProbes.ts'
import { ATTACHMENT_CACHE_DIR_NAME, hasStoredFiles, LOCAL_MAIL_DIR_NAME } from '../storeFolders.ts'
import {
  isDatabaseEncryptionEnabled,
  probeDatabaseFile,
  storedDatabaseKey,
  storePlainMode,
} from './databaseKey.ts'
import { decryptFromBase64 } from './SecureStorage.ts'

interface Keys {
  readKey: string
  /** Null: the files become plain. */
  writeKey: null
}

/**
 * What the file stores do for the conversion. Each writes plain copies beside the
 * sealed files, points the rows at them in one transaction, and removes nothing.
 * `failed` counts copies that could not be written, `unreadable` files that were
 * lost before.
 */
interface FileStoreRewrites {
  rewriteStoreToPlain(
    dir: string,
    key: string,
  ): Promise<{ renames: { from: string; to: string }[]; failed: number; unreadable: number }>
  removeStoreFiles(dir: string, names: string[]): unknown
  rewriteCacheEntries(
    conn: Connection,
    dir: string,
    keys: Keys,
  ): Promise<{ replaced: string[]; failed: number; unreadable: number }>
  removeCacheFile(dir: string, path: string): unknown
  rewriteOutgoingStores(
    conn: Connection,
    userData: string,
    keys: Keys,
  ): Promise<{ replaced: string[]; failed: number }>
  rewriteProfileImages(
    conn: Connection,
    userData: string,
    keys: Keys,
  ): Promise<{ failed: number; unreadable: number }>
}

let rewrites: FileStoreRewrites | null = null

export function provideFileStores(stores: FileStoreRewrites): void {
  rewrites = stores
}

/**
 * Whether the user switched encryption off while the stored key still opens an
 * encrypted database. Asked while nothing has the file open; never throws.
 */
export function needsDecryptToPlaintextMigration(): boolean {
  try {
    if (isDatabaseEncryptionEnabled()) return false
    const path = getDatabasePath()
    const key = decryptFromBase64(storedDatabaseKey())
    if (!key || !existsSync(path) || statSync(path).size === 0) return false
    return probeDatabaseFile(path, key) === null || isConvertedFile(path)
  } catch {
    return false
  }
}

/** Whether a conversion put the plain file in place and ended before it forgot the key. */
export function isConvertedFile(path: string): boolean {
  return (
    !isDatabaseEncryptionEnabled() && isPlaintextSqliteFile(path) && probeDatabaseFile(path, null) === null
  )
}

/**
 * Turns the encrypted database into a plain one, the files of its stores first, while
 * their key still exists. Runs before `initDB`. False when there is no key, so nothing
 * to do. When it throws, or the process ends meanwhile, the file still opens with its
 * key, or the next run finds it converted and only settles that.
 */
export async function migrateEncryptedDatabaseToPlaintext(): Promise<boolean> {
  const sealed = storedDatabaseKey()
  if (!sealed) return false
  const key = decryptFromBase64(sealed)
  if (!key) throw new Error('Cannot decode stored database key for plaintext migration.')

  const path = getDatabasePath()
  try {
    const removeReplaced =
      probeDatabaseFile(path, key) !== null && isConvertedFile(path)
        ? () => {}
        : await replaceWithPlainFile(path, key)
    storePlainMode()
    removeReplaced()
    console.info(`[DB] Decrypted database to plaintext (${countTables(path, null)} tables) per user setting.`)
    return true
  } catch (error) {
    console.error('[DB] Plaintext migration failed, leaving DB encrypted:', error)
    throw error
  }
}

/** Returns what removes the sealed files that are no longer needed. */
async function replaceWithPlainFile(path: string, key: string): Promise<() => void> {
  const conn = openConnection(path, key, { fileMustExist: true })
  let removeReplaced: () => void
  try {
    removeReplaced = await rewriteFileStores(conn, key)
    // Folds the log into the file, which then is the whole database.
    const mode = conn.pragma('journal_mode = DELETE', { simple: true })
    if (mode !== 'delete') throw new Error('Another connection holds the database file')
  } finally {
    conn.close()
  }

  // Decrypted in place, a file that was interrupted half-way would open with no key at all.
  const copy = temporaryCopyPath()
  try {
    await copyFile(path, copy, constants.COPYFILE_FICLONE)
    decryptFile(copy, key)
    if (!isPlaintextSqliteFile(copy)) throw new Error('Post-rekey file does not have a plain SQLite header.')
    const [before, after] = [countTables(path, key), countTables(copy, null)]
    if (before !== after) throw new Error(`Table count changed during migration (${before} → ${after}).`)
    renameDurably(copy, path)
  } finally {
    removeFile(copy)
  }
  return removeReplaced
}

/** Without a journal: the file is lost when this fails. */
function decryptFile(path: string, key: string): void {
  const conn = openConnection(path, key, { fileMustExist: true })
  try {
    conn.unsafeMode()
    conn.pragma('journal_mode = OFF')
    conn.pragma('synchronous = OFF')
    conn.pragma(`rekey = ''`)
  } finally {
    conn.close()
  }
}

function countTables(path: string, key: string | null): number {
  const conn = openConnection(path, key, { fileMustExist: true })
  try {
    return conn.prepare(`SELECT count(*) FROM sqlite_master WHERE type = 'table'`).pluck().get() as number
  } finally {
    conn.close()
  }
}

/** A plain copy that cannot be written stops the conversion: the sealed file is lost with its key. */
async function rewriteFileStores(conn: Connection, key: string): Promise<() => void> {
  if (!rewrites) {
    if (hasStoredFiles()) throw new Error('The file stores cannot be rewritten as plain files.')
    return () => {}
  }
  const { removeStoreFiles, removeCacheFile } = rewrites
  const userData = app.getPath('userData')
  const keys: Keys = { readKey: key, writeKey: null }

  const localMailDir = join(userData, LOCAL_MAIL_DIR_NAME)
  const local = await rewrites.rewriteStoreToPlain(localMailDir, key)
  refuseFailed(local.failed, 'Local Folders files could not be rewritten as plain files.')
  warnUnreadable(local.unreadable, 'Local Folders files')
  pointLocalMailAt(conn, local.renames)

  const cacheDir = join(userData, ATTACHMENT_CACHE_DIR_NAME)
  const cache = await rewrites.rewriteCacheEntries(conn, cacheDir, keys)
  refuseFailed(cache.failed, 'cached attachments could not be rewritten as plain files.')
  warnUnreadable(cache.unreadable, 'cached attachments')

  const outgoing = await rewrites.rewriteOutgoingStores(conn, userData, keys)
  refuseFailed(outgoing.failed, 'stored files of outgoing mail could not be rewritten as plain files.')

  const photos = await rewrites.rewriteProfileImages(conn, userData, keys)
  refuseFailed(photos.failed, 'contact photos could not be rewritten as plain files.')
  warnUnreadable(photos.unreadable, 'contact photos')

  return () => {
    removeStoreFiles(
      localMailDir,
      local.renames.map(({ from }) => from),
    )
    for (const path of cache.replaced) removeCacheFile(cacheDir, path)
    for (const path of outgoing.replaced) removeFile(path)
  }
}

function refuseFailed(count: number, what: string): void {
  if (count > 0) throw new Error(`${count} ${what}`)
}

function warnUnreadable(count: number, files: string): void {
  if (count > 0) console.warn(`[DB] ${count} ${files} were already unreadable and stay as they are.`)
}

function pointLocalMailAt(conn: Connection, renames: { from: string; to: string }[]): void {
  if (!tableExists(conn, 'local_mail_sources')) return
  const update = conn.prepare('UPDATE local_mail_sources SET file = @to WHERE file = @from')
  conn
    .transaction(() => {
      for (const rename of renames) update.run(rename)
    })
    .immediate()
}

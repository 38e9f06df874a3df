import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Connection } from '#main/database/connection.ts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { MAY_BE_CLOSED } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { inThreadIf, inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import { CACHE_HKDF_INFO, openBufferSync } from '#main/security/LocalMailCrypto.ts'
import { isLong } from './longFiles.ts'
import {
  commitRewrite,
  forEachWithProgress,
  isInsideDir,
  type OnProgress,
  openSealed,
  type RewriteKeys,
  removeDirIfEmpty,
  removeQuietly,
  startsWithMagic,
  uuidNameExtension,
  writeAtomically,
  writeSealed,
} from './storeFiles.ts'

// The files of the attachment cache: `<attachment id>/<uuid>.zvcache` when sealed, `.bin` when plain. Older
// versions used the attachment's name. Folder and connection are arguments, since the conversion of the database
// works on the cache before the database is open.

/**
 * For a row `a` of `attachments`: no server has this file, so its cached copy must stay. Nor may one have it that the user
 * has left, such as that of a university.
 */
export const ONLY_COPY_SQL = `(ifnull(a.part_id, '') GLOB 'TNEF:*' OR EXISTS (
  SELECT 1 FROM mails m JOIN mail_accounts ma ON ma.id = m.mail_account_id
  WHERE m.pid = a.mail_pid
    AND (ma.account_type = 'local' OR ${MAY_BE_CLOSED})))`

export const FORGET_COPY_SQL =
  'UPDATE attachments SET cached_path = NULL, cached_at = NULL, cache_size = NULL WHERE id = @id'

/** For the rows of a backup, which carries the only copies alone. */
export const FORGET_OTHER_COPIES_SQL = `
  UPDATE attachments AS a SET cached_path = NULL, cached_at = NULL, cache_size = NULL
  WHERE a.cached_path IS NOT NULL AND NOT ${ONLY_COPY_SQL}`

type CacheRead = { kind: 'bytes'; buf: Buffer } | { kind: 'missing' } | { kind: 'unreadable'; reason: string }

function isSealedCacheFile(file: string): boolean {
  return uuidNameExtension(file) === 'zvcache'
}

function isPlainCacheFile(file: string): boolean {
  return uuidNameExtension(file) === 'bin'
}

function looksSealed(dir: string, file: string): boolean {
  return (
    isSealedCacheFile(file) || (!isPlainCacheFile(file) && isInsideDir(dir, file) && startsWithMagic(file))
  )
}

/** Always a new file; `size` is what it takes on disk. */
export function writeCacheFile(
  dir: string,
  key: string | null,
  attachmentId: number,
  bytes: Uint8Array,
): { path: string; size: number } {
  if (!Number.isSafeInteger(attachmentId) || attachmentId <= 0) throw new Error('Invalid attachment id')
  const folder = path.join(dir, String(attachmentId))
  const file = key
    ? writeSealed(folder, 'zvcache', key, CACHE_HKDF_INFO, bytes)
    : path.join(folder, `${randomUUID()}.bin`)
  if (!key) writeAtomically(file, bytes, true)
  return { path: file, size: fs.statSync(file).size }
}

export const writeCacheFileInThread = inThreadWhenLong(
  'writeCacheFileInThread',
  (bytes: Uint8Array, dir: string, key: string | null, attachmentId: number) =>
    writeCacheFile(dir, key, attachmentId, bytes),
)

/** Never throws. */
function readCacheFile(dir: string, file: string, key: string | null): CacheRead {
  if (!isInsideDir(dir, file)) return { kind: 'missing' }
  let buf: Buffer
  try {
    buf = fs.readFileSync(file)
  } catch (error) {
    const { code = 'read failed' } = error as NodeJS.ErrnoException
    return code === 'ENOENT' || code === 'ENOTDIR'
      ? { kind: 'missing' }
      : { kind: 'unreadable', reason: code }
  }
  const isSealed = isSealedCacheFile(file)
  if (!key) return isSealed ? { kind: 'unreadable', reason: 'no database key' } : { kind: 'bytes', buf }
  try {
    if (isSealed) buf = openSealed(file, buf, key, CACHE_HKDF_INFO)
    else if (looksSealed(dir, file)) buf = openBufferSync(key, buf, { info: CACHE_HKDF_INFO })
  } catch {
    // Under an older name, a file that does not open merely begins like a sealed one.
    if (isSealed) return { kind: 'unreadable', reason: 'does not decrypt' }
  }
  return { kind: 'bytes', buf }
}

export const readCacheFileInThread = inThreadIf(
  (file: string) => isLong([file]),
  'readCacheFileInThread',
  (file: string, dir: string, key: string | null) => readCacheFile(dir, file, key),
)

export function cacheFileExists(dir: string, file: string): boolean {
  return isInsideDir(dir, file) && fs.existsSync(file)
}

export function removeCacheFile(dir: string, file: string): void {
  if (!isInsideDir(dir, file)) return
  removeQuietly(file)
  if (isInsideDir(dir, path.dirname(file))) removeDirIfEmpty(path.dirname(file))
}

/**
 * Brings the cache into the form of `writeKey`: only copies are written again, the others dropped.
 * The caller removes the `replaced` files once its own step has succeeded.
 */
export async function rewriteCacheEntries(
  conn: Connection,
  dir: string,
  { readKey, writeKey }: RewriteKeys,
  onProgress?: OnProgress,
) {
  const result = { rewritten: 0, dropped: 0, unreadable: 0, failed: 0, replaced: [] as string[] }
  if (!hasColumn(conn, 'attachments', 'cached_path')) return result
  // The database may be one of an earlier version.
  const onlyCopySql = hasColumn(conn, 'mail_accounts', 'synced_at') ? ONLY_COPY_SQL : '1'
  const rows = conn
    .prepare(
      `SELECT id, cached_path AS file, ${onlyCopySql} AS isOnlyCopy FROM attachments a WHERE cached_path IS NOT NULL`,
    )
    .all() as { id: number; file: string; isOnlyCopy: number }[]
  const due = rows.filter(({ file }) => (writeKey ? !isSealedCacheFile(file) : looksSealed(dir, file)))

  const dropped: number[] = []
  const written: { id: number; path: string; size: number }[] = []
  await forEachWithProgress(due, onProgress, ({ id, file, isOnlyCopy }) => {
    const read = isOnlyCopy ? readCacheFile(dir, file, readKey) : null
    if (read?.kind === 'unreadable') {
      result.unreadable++
      return
    }
    try {
      if (read?.kind === 'bytes') written.push({ id, ...writeCacheFile(dir, writeKey, id, read.buf) })
      else dropped.push(id)
      if (read?.kind !== 'missing') result.replaced.push(file)
    } catch (error) {
      console.error(`[AttachmentCache] could not rewrite the only copy of attachment ${id}:`, error)
      result.failed++
    }
  })

  commitRewrite(
    conn,
    written.map(copy => copy.path),
    () => {
      const forget = conn.prepare(FORGET_COPY_SQL)
      const point = conn.prepare(
        'UPDATE attachments SET cached_path = @path, cache_size = @size WHERE id = @id',
      )
      for (const id of dropped) forget.run({ id })
      for (const copy of written) point.run(copy)
    },
  )
  return { ...result, rewritten: written.length, dropped: dropped.length }
}

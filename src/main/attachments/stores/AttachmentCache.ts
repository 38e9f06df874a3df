import path from 'node:path'
import { storeReadKey, storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ATTACHMENT_CACHE_DIR_NAME } from '#main/database/storeFolders.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { app } from '#platform/app.ts'
import type { CacheStats } from '../channels.ts'
import {
  cacheFileExists,
  FORGET_COPY_SQL,
  ONLY_COPY_SQL,
  readCacheFileInThread,
  removeCacheFile,
  writeCacheFileInThread,
} from './AttachmentCacheFiles.ts'
import { entriesOf, removeUnnamed } from './storeFiles.ts'

// Downloaded attachments, kept so that the next read needs no server. Callers get bytes, never a path.
// Nothing here throws: a cache that fails is a cache that misses.

/** A longer mail stays on its server until somebody asks for its files. In a shorter one, as encoded, none is over 10 MB. */
export const MAX_UNASKED_MAIL_BYTES = 15 * 1024 * 1024
const DEFAULT_MAX_CACHE_SIZE = 500 * 1024 * 1024
/** An eviction frees more than it must, so that the next write does not start another. */
const EVICTION_TARGET = 0.8
const EVICTION_DELAY_MS = 10_000

interface CachedCopy {
  id: number
  file: string
  size: number | null
  charset: string | null
  isOnlyCopy: number
}

let evictionTimer: NodeJS.Timeout | undefined

export function cacheDir(): string {
  return path.join(app.getPath('userData'), ATTACHMENT_CACHE_DIR_NAME)
}

/** `clauses` go on from a condition over the row `a`. */
export function cachedCopies(clauses = '', params = {}): CachedCopy[] {
  const sql = `SELECT a.id, a.cached_path AS file, a.cache_size AS size, a.charset,
      ${ONLY_COPY_SQL} AS isOnlyCopy
    FROM attachments a WHERE a.cached_path IS NOT NULL ${clauses}`
  return prepared<CachedCopy>(db, sql).all(params)
}

function copyOf(id: number): CachedCopy | undefined {
  return cachedCopies('AND a.id = @id', { id })[0]
}

export function dropCopy({ id, file }: CachedCopy): void {
  removeCacheFile(cacheDir(), file)
  prepared(db, FORGET_COPY_SQL).run({ id })
}

/**
 * Takes complete files only, and records their exact size. Files from inside an encryption never reach the disk. A long one is
 * sealed and written in a thread.
 */
export function cacheFile(id: number, bytes: Uint8Array, charset: string | null): Promise<void> {
  return guarded(`[AttachmentCache] Failed to cache attachment ${id}:`, async () => {
    if (!mayCache(id)) return
    const copy = await writeCacheFileInThread(bytes, cacheDir(), storeWriteKey(), id)
    // The mail may have been deleted meanwhile.
    if (mayCache(id)) noteCopy(id, bytes, copy, charset)
    else removeCacheFile(cacheDir(), copy.path)
  })
}

const FILE_INSIDE = `SELECT id FROM attachments WHERE mail_pid = ? AND part_id GLOB '${ENCRYPTED_PART_PREFIX}*'
  ORDER BY id LIMIT 1`
const fileInside = (mailPid: number) => prepared<{ id: number }>(db, FILE_INSIDE).get(mailPid)?.id

/** An encrypted mail is kept as it came, in place of the files inside it, for one of which the copy stands. */
export function cacheEncryptedMail(mailPid: number, message: Uint8Array): Promise<void> {
  return guarded(`[AttachmentCache] Failed to cache encrypted mail ${mailPid}:`, async () => {
    const id = fileInside(mailPid)
    if (id === undefined || message.length > MAX_UNASKED_MAIL_BYTES) return
    const copy = await writeCacheFileInThread(message, cacheDir(), storeWriteKey(), id)
    if (fileInside(mailPid) === id) noteCopy(id, null, copy)
    else removeCacheFile(cacheDir(), copy.path)
  })
}

export async function getCachedEncryptedMail(mailPid: number): Promise<Buffer | null> {
  const id = fileInside(mailPid)
  return id === undefined ? null : ((await readCachedFile(id))?.buf ?? null)
}

function mayCache(id: number): boolean {
  const row = db
    .prepare<[number], { part_id: string | null }>('SELECT part_id FROM attachments WHERE id = ?')
    .get(id)
  return row !== undefined && !row.part_id?.startsWith(ENCRYPTED_PART_PREFIX)
}

function noteCopy(
  id: number,
  bytes: Uint8Array | null,
  written: { path: string; size: number },
  charset: string | null = null,
): void {
  const earlier = copyOf(id)
  db.prepare(
    `UPDATE attachments SET size = ifnull(@length, size), cached_path = @path, cached_at = @now, cache_size = @size,
    charset = ifnull(@charset, charset) WHERE id = @id`,
  ).run({ ...written, id, length: bytes?.length ?? null, now: Date.now(), charset: charset || null })
  if (earlier) removeCacheFile(cacheDir(), earlier.file)
  scheduleEviction()
}

function scheduleEviction(): void {
  if (evictionTimer) return
  evictionTimer = setTimeout(() => {
    evictionTimer = undefined
    void evictIfNeeded()
  }, EVICTION_DELAY_MS).unref()
}

export function hasCachedCopy(id: number): boolean {
  const copy = copyOf(id)
  const isThere = copy !== undefined && cacheFileExists(cacheDir(), copy.file)
  if (copy && !isThere) dropCopy(copy)
  return isThere
}

/** As it was sent, or in the charset that it was told to have. */
export interface FileContent {
  buf: Buffer
  charset: string | null
}

export function readCachedFile(id: number): Promise<FileContent | null> {
  return guarded(`[AttachmentCache] Failed to read cached file for ${id}:`, () => readCopy(id), null)
}

async function readCopy(id: number): Promise<FileContent | null> {
  const copy = copyOf(id)
  if (!copy) return null
  const read = await readCacheFileInThread(copy.file, cacheDir(), storeReadKey())
  if (read.kind === 'bytes') {
    const touch = prepared(db, 'UPDATE attachments SET cached_at = @now WHERE id = @id')
    guarded(`[AttachmentCache] could not note the read of ${id}:`, () => touch.run({ id, now: Date.now() }))
    return { buf: read.buf, charset: copy.charset }
  }
  // Another may have taken its place meanwhile.
  if (copyOf(id)?.file !== copy.file) return null
  if (read.kind === 'unreadable' && copy.isOnlyCopy) {
    console.error(
      `[AttachmentCache] the only copy of attachment ${id} does not read (${read.reason}); it stays`,
    )
    return null
  }
  if (read.kind === 'unreadable') {
    console.warn(`[AttachmentCache] cached copy of attachment ${id} does not read (${read.reason}); dropped`)
  }
  dropCopy(copy)
  return null
}

export function getCacheStats(): CacheStats {
  const sql = `SELECT ifnull(sum(cache_size), 0) AS totalSize, count(*) AS itemCount
    FROM attachments WHERE cached_path IS NOT NULL`
  return { ...(db.prepare(sql).get() as Omit<CacheStats, 'maxSize'>), maxSize: DEFAULT_MAX_CACHE_SIZE }
}

/**
 * Above the limit the least recently read copies go, but never an only copy. Those do not count: the files of a closed account
 * alone may be more, and no other one would ever stay. */
export function evictIfNeeded(limit = DEFAULT_MAX_CACHE_SIZE): Promise<void> {
  return guarded('[AttachmentCache] evictIfNeeded failed:', async () => {
    if (getCacheStats().totalSize <= limit) return
    const oldest = cachedCopies(`AND NOT ${ONLY_COPY_SQL} ORDER BY a.cached_at`)
    const totalSize = oldest.reduce((sum, { size }) => sum + (size ?? 0), 0)
    if (totalSize <= limit) return
    let left = totalSize
    const end = oldest.findIndex(({ size }) => {
      if (left <= limit * EVICTION_TARGET) return true
      left -= size ?? 0
      return false
    })
    const evicted = await dropCopies(end < 0 ? oldest : oldest.slice(0, end))
    console.log(
      `[AttachmentCache] Evicted ${evicted} items, freed ${((totalSize - left) / 2 ** 20).toFixed(1)} MB`,
    )
  })
}

/** There may be thousands, and the windows get their turn in between. Meanwhile, one may have become an only copy. */
async function dropCopies(copies: readonly CachedCopy[]): Promise<number> {
  const dropped = await writeInPortions(copies, portion => {
    const ids = JSON.stringify(portion.map(({ id }) => id))
    const due = cachedCopies(`AND NOT ${ONLY_COPY_SQL} AND a.id IN (SELECT value FROM json_each(@ids))`, {
      ids,
    })
    db.transaction(() => due.forEach(dropCopy))()
    return due.length
  })
  return dropped.reduce((sum, count) => sum + count, 0)
}

/** Drops every copy that a server can give again. */
export async function clearCache(): Promise<void> {
  const cleared = await dropCopies(cachedCopies(`AND NOT ${ONLY_COPY_SQL}`))
  await cleanupOrphanedCacheDirectories()
  console.log(`[AttachmentCache] Cleared ${cleared} cached items`)
}

/** Removes from the attachments' folders what no row names: copies of deleted mails, interrupted writes. */
export function cleanupOrphanedCacheDirectories(): Promise<void> {
  return guarded('[AttachmentCache] Orphan cleanup failed:', async () => {
    const ids = entriesOf(cacheDir())
      .filter(entry => entry.isDirectory() && /^\d+$/.test(entry.name))
      .map(({ name }) => Number(name))
    const removed = (await inPortions(ids, removeOrphans)).reduce((sum, count) => sum + count, 0)
    if (removed > 0) console.log(`[AttachmentCache] Cleaned up ${removed} orphaned cache entries`)
  })
}

/** Asks for the rows anew: there may have been a download since the portion before. */
function removeOrphans(ids: readonly number[]): number {
  const copies = cachedCopies('AND a.id IN (SELECT value FROM json_each(@ids))', { ids: JSON.stringify(ids) })
  const named = new Map(copies.map(({ id, file }) => [id, path.basename(file)]))
  const orphans = ids.flatMap(id => {
    const folder = path.join(cacheDir(), String(id))
    if (!named.has(id)) return [folder]
    return entriesOf(folder).flatMap(({ name }) => (name === named.get(id) ? [] : [path.join(folder, name)]))
  })
  return orphans.filter(removeUnnamed).length
}

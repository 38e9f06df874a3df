import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Connection } from '#main/database/connection.ts'
import { localDataResetAt } from '#main/database/encryption/localDataReset.ts'
import { storeReadKey, storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { tableExists } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { LOCAL_MAIL_DIR_NAME } from '#main/database/storeFolders.ts'
import { codeOf, guarded } from '#main/foundation/failures.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { awakeMsSince } from '#main/runtime/SystemWake.ts'
import { app } from '#platform/app.ts'
import type { RawMessage, StoredMessage } from './LocalMailFiles.ts'
import {
  listStoreEntries,
  readRawFile,
  removeStoreFiles,
  resolveRawPath,
  storeFolders,
  tryUnlink,
  writeRawFile,
} from './LocalMailFiles.ts'
import { areMailsMissing } from './unfinishedRebuild.ts'

// Ties the message files to their mails. Every writer stores the file first, then writes the mail's row and the link in
// one transaction, and discards the file when that fails. Several mails may name one file.

/** How long a file stays that no mail names. */
const ORPHAN_GRACE_MS = 72 * 3_600_000
const TMP_GRACE_MS = 3_600_000

const NAMED_FILES = 'SELECT DISTINCT file FROM local_mail_sources ORDER BY file'

export function localMailStoreDir(): string {
  return join(app.getPath('userData'), LOCAL_MAIL_DIR_NAME)
}

/** Resolves once the file is durable. */
export async function storeRawMessage(message: RawMessage): Promise<StoredMessage> {
  return writeRawFile(localMailStoreDir(), storeWriteKey(), message)
}

/** Call it in the transaction that writes the mail's row. */
export function linkRawToPid(pid: number, { file, size, sha256 }: StoredMessage): void {
  db.prepare(
    'INSERT OR REPLACE INTO local_mail_sources (pid, file, size, sha256, created_at) VALUES (?, ?, ?, ?, ?)',
  ).run(pid, file, size, sha256, Date.now())
}

export function rawSourceForPid(pid: number): StoredMessage | null {
  const source = db.prepare<[number], StoredMessage>(
    "SELECT file, size, ifnull(sha256, '') AS sha256 FROM local_mail_sources WHERE pid = ?",
  )
  return source.get(pid) ?? null
}

/** Null for a mail without a stored message; rejects when the file does not read. */
export async function readRawForPid(pid: number): Promise<Buffer | null> {
  const source = rawSourceForPid(pid)
  return (
    source && readRawFile(localMailStoreDir(), storeReadKey(), source.file, { expectedSize: source.size })
  )
}

/** Only for a mail that has no file, or whose file is no longer on disk. */
export async function replaceLostRaw(pid: number, message: RawMessage): Promise<void> {
  if (isRawLost(pid)) linkRawToPid(pid, await storeRawMessage(message))
}

/** The same with the file of another mail that has these very bytes, before that mail or its file goes. */
export function relinkLostRaw(pid: number, stored: StoredMessage): void {
  if (isRawLost(pid)) linkRawToPid(pid, stored)
}

function isRawLost(pid: number): boolean {
  const source = rawSourceForPid(pid)
  return !source || !existsSync(resolveRawPath(localMailStoreDir(), source.file))
}

/** Removes a file unless a mail names it, or that cannot be told. True when it went. */
export function discardUnreferencedRaw(file: string): boolean {
  const discard = () =>
    !db.prepare('SELECT 1 FROM local_mail_sources WHERE file = ?').get(file) &&
    removeStoreFiles(localMailStoreDir(), [file]) === 1
  return guarded('[LocalMailStore] could not discard a file:', discard, false)
}

/** For a backup, which passes the connection of its snapshot. `missing` counts the files that are not on disk. */
export function listReferencedRawFiles(conn: Connection = db) {
  const named = tableExists(conn, 'local_mail_sources')
    ? conn.prepare<[], string>(NAMED_FILES).pluck().all()
    : []
  const sizeOf = new Map(listStoreEntries(localMailStoreDir()).files.map(({ rel, size }) => [rel, size]))
  const present = named.filter(file => sizeOf.has(file))
  const missing = named.length - present.length
  if (missing > 0)
    console.warn(`[LocalMailStore] ${missing} Local Folders files named by a mail are not on disk`)
  return { files: present.map(file => ({ file, size: sizeOf.get(file)! })), missing }
}

/** Backups that are copying files, whose mails may be deleted meanwhile. */
let backups = 0

export async function keepingRawFiles<T>(work: () => Promise<T>): Promise<T> {
  backups++
  try {
    return await work()
  } finally {
    backups--
  }
}

const NEWER_FILES = 'local_mails_newer_than'
const FILES_TO_TRY_AGAIN = 'local_mails_to_try_again'
/** A copy of the folder comes sooner than this to a file that some mail names. */
const COPY_MS = 60_000

/** For an old database among newer files: what was stored after this moment may be mails that it does not know. */
export function expectNewerFiles(moment: number, conn: Connection = db): void {
  const noted = Number(readNote(NEWER_FILES, conn) ?? moment)
  writeNote(NEWER_FILES, String(Math.min(noted, moment)), conn)
}

function newerFilesSince(): number | null {
  const moment = readNote(NEWER_FILES)
  return moment === undefined ? null : Number(moment)
}

function filesToTryAgain(): string[] {
  return JSON.parse(readNote(FILES_TO_TRY_AGAIN) ?? '[]')
}

/** Without a stored message, the mail gets a file of its own. */
type Take = (message: Buffer, stored?: StoredMessage) => Promise<'imported' | 'duplicate' | 'failed'>

/** Hands the messages of such files over, one by one, and returns how many are new. Only then may the clean-up take the files. */
export async function takeNewerFiles(take: Take): Promise<number> {
  const since = newerFilesSince()
  const files = since === null ? filesToTryAgain() : await listNewerFiles(since)
  if (since === null && files.length === 0) return 0
  const toTryAgain: string[] = []
  let imported = 0
  for (const file of files) {
    const outcome = isLeaving() ? 'failed' : await takeFile(file, take)
    if (outcome === 'failed') toTryAgain.push(file)
    if (outcome === 'imported') imported++
  }
  // The disk may be full. Not all of them again: the user may delete those that came.
  db.transaction(() => {
    writeNote(NEWER_FILES, null)
    writeNote(FILES_TO_TRY_AGAIN, toTryAgain.length > 0 ? JSON.stringify(toTryAgain) : null)
  })()
  return imported
}

/** "failed" where another try may help. */
async function takeFile(file: string, take: Take): Promise<'imported' | 'duplicate' | 'failed' | 'closed'> {
  if (db.prepare('SELECT 1 FROM local_mail_sources JOIN mails USING (pid) WHERE file = ?').get(file))
    return 'duplicate'
  const key = storeReadKey()
  let message: Buffer
  try {
    message = await readRawFile(localMailStoreDir(), key, file)
  } catch (error) {
    console.error('[LocalMailStore] a message that no mail names does not read:', error)
    // Else it is damaged, or its key is lost.
    const isHeld = /^E[A-Z]+$/.test(codeOf(error)) && codeOf(error) !== 'ENOENT'
    return isHeld ? 'failed' : 'closed'
  }
  // Beside an encrypted database nothing may lie in the clear.
  const mayStay = !key || !file.endsWith('.eml')
  const stored = { file, size: message.length, sha256: hash('sha256', message) }
  return guarded(
    '[LocalMailStore] a message that no mail names is left out:',
    () => take(message, mayStay ? stored : undefined),
    'failed' as const,
  )
}

async function listNewerFiles(since: number): Promise<string[]> {
  const dir = localMailStoreDir()
  const linkedAt = db
    .prepare<[string], number | null>('SELECT min(created_at) FROM local_mail_sources WHERE file = ?')
    .pluck()
  // A copy that did not keep the times makes every file look newer, also those of mails that were deleted before.
  let copiedAt = Number.POSITIVE_INFINITY
  const newer = await inPortions(storeFolders(dir), folders => {
    const { files: all } = listStoreEntries(dir, folders)
    const files = all.filter(({ mtimeMs, size }) => mtimeMs > since && size > 0)
    for (const { rel, mtimeMs } of files)
      if ((linkedAt.get(rel) ?? since) < since) copiedAt = Math.min(copiedAt, mtimeMs)
    return files
  })
  return newer
    .flat()
    .filter(({ mtimeMs }) => mtimeMs <= copiedAt - COPY_MS)
    .map(({ rel }) => rel)
}

/** Each portion runs without a pause, so no write can come in between; the grace periods protect those that have begun. */
export async function cleanupOrphanedLocalMailFiles({ now = Date.now() } = {}) {
  const result = { removed: 0, tmpRemoved: 0, mappingsPurged: 0 }
  if (backups > 0) return result
  await guarded('[LocalMailStore] cleanup ended early, mapping not readable:', async () => {
    if (areMailsMissing() || newerFilesSince() !== null) return
    result.mappingsPurged = db
      .prepare('DELETE FROM local_mail_sources WHERE pid NOT IN (SELECT pid FROM mails)')
      .run().changes
    const clean = (folders: string[]) => {
      if (backups > 0) return
      const { orphans, debris } = findLeftovers(folders, now)
      result.removed += orphans.filter(({ absPath }) => tryUnlink(absPath)).length
      result.tmpRemoved += debris.filter(({ absPath }) => tryUnlink(absPath)).length
    }
    await inPortions(storeFolders(localMailStoreDir()), clean)
  })

  const { removed, tmpRemoved, mappingsPurged } = result
  if (removed + tmpRemoved + mappingsPurged > 0) {
    console.info(
      `[LocalMailStore] cleanup: ${removed} orphaned files, ${tmpRemoved} temp files, ${mappingsPurged} stale rows`,
    )
  }
  return result
}

/** Throws when the database does not tell: a store must never be wiped because its files only look unnamed. */
function findLeftovers(folders: string[], now: number) {
  const forDevelopment = Number(process.env.ZV_LOCAL_MAIL_GC_GRACE_MS || Number.NaN)
  const grace = (usual: number) => (forDevelopment >= 0 ? forDevelopment : usual)
  // After a reset the new database names none of the files, which the lost one's recovery key still opens.
  const resetAt = localDataResetAt() ?? 0
  // In time awake: what was begun before a sleep, or before the clock jumped, goes on afterwards.
  const ageSince = (moment: number) => (moment > now ? 0 : awakeMsSince(moment, now))
  const { files, tmp } = listStoreEntries(localMailStoreDir(), folders)
  const named = new Set([
    ...filesToTryAgain(),
    ...db
      .prepare<[string], string>(
        'SELECT file FROM local_mail_sources WHERE file IN (SELECT value FROM json_each(?))',
      )
      .pluck()
      .all(JSON.stringify(files.map(({ rel }) => rel))),
  ])
  return {
    orphans: files.filter(
      ({ rel, mtimeMs }) => !named.has(rel) && ageSince(Math.max(mtimeMs, resetAt)) >= grace(ORPHAN_GRACE_MS),
    ),
    debris: tmp.filter(({ mtimeMs }) => ageSince(mtimeMs) >= grace(TMP_GRACE_MS)),
  }
}

import type { Connection } from '../connection.ts'
import { db } from '../sqliteDatabase.ts'

export type ReportProgress = (done: number, total: number) => void

export interface FtsIndexStats {
  leafPages: number
  pageSize: number
  segments: number
  tokens: number
}

/** The full-text index of `mails` and the search text that it holds, as the search keeps them. */
export interface MailsIndex {
  /** Empties the index and fills it again in batches; it is incomplete until the last one. */
  rebuild(conn: Connection, onProgress: ReportProgress): Promise<unknown>
  createTriggers(conn: Connection): void
  dropTriggers(conn: Connection): void
  /** Whether the mails still have to get the search text of this version. */
  needsSearchText(conn: Connection): boolean
  /** Computes it for every mail. */
  fillSearchText(conn: Connection, onProgress: ReportProgress): Promise<unknown>
  /** Fills single rows that were stored without it; answers how many. */
  healSearchText(conn: Connection): number
  /** Null when there is no index or its records cannot be read. */
  readStats(conn: Connection): FtsIndexStats | null
}

let provided: MailsIndex | null = null

export function provideMailsIndex(index: MailsIndex): void {
  provided = index
}

export function mailsIndex(): MailsIndex {
  if (!provided) throw new Error('The full-text index of the mails has not been provided')
  return provided
}

/**
 * The row of `fts_meta` that stands while a rebuild is owed. It outlives the
 * process, so a rebuild that was interrupted starts again with the next one.
 */
export const MAILS_FTS_REBUILD_MARKER = 'mails_fts_rebuild_pending'

let rebuildPending = false

/** The rebuild is owed from now on, also when the process ends before it ran. */
export function requestMailsFtsRebuild(conn: Connection): void {
  conn
    .prepare('INSERT OR REPLACE INTO fts_meta (key, value) VALUES (?, ?)')
    .run(MAILS_FTS_REBUILD_MARKER, new Date().toISOString())
  rebuildPending = true
}

/** With each open: whether the index needs a rebuild, now found or owed from before. Answers that. */
export function noteMailsFtsRebuild(conn: Connection, isDue: boolean): boolean {
  rebuildPending =
    isDue || conn.prepare('SELECT 1 FROM fts_meta WHERE key = ?').get(MAILS_FTS_REBUILD_MARKER) !== undefined
  return rebuildPending
}

export function isMailsFtsRebuildPending(): boolean {
  return rebuildPending
}

export function clearMailsFtsRebuildMarker(): void {
  try {
    db.prepare('DELETE FROM fts_meta WHERE key = ?').run(MAILS_FTS_REBUILD_MARKER)
  } catch {
    // The next start rebuilds once more.
  }
  rebuildPending = false
}

/** Before any window opens: searches find nothing in an index that is being filled. */
export async function runPendingMailsFtsRebuild(onProgress: ReportProgress): Promise<void> {
  requestMailsFtsRebuild(db)
  await mailsIndex().rebuild(db, onProgress)
  clearMailsFtsRebuildMarker()
  console.log('[DB] Deferred mails_fts rebuild completed')
}

export function needsMailSearchTextFill(): boolean {
  try {
    return mailsIndex().needsSearchText(db)
  } catch (error) {
    console.error('[DB] mail search text check failed:', error)
    return false
  }
}

/**
 * Gives every mail its search text. Leaves the rebuild of the index owed: it works
 * without the triggers, which would write each change into the index that is about
 * to be emptied.
 */
export async function runMailSearchTextFill(onProgress: ReportProgress): Promise<void> {
  requestMailsFtsRebuild(db)
  const index = mailsIndex()
  index.dropTriggers(db)
  try {
    await index.fillSearchText(db, onProgress)
  } finally {
    index.createTriggers(db)
  }
}

/** For mails that were stored with a body but without search text; answers how many were filled. */
export function healMissingMailSearchText(): number {
  try {
    return mailsIndex().healSearchText(db)
  } catch (error) {
    console.error('[DB] filling missing mail search text failed:', error)
    return 0
  }
}

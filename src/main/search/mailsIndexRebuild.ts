import type { Connection } from '#main/database/connection.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { clearIndex, createTriggers, dropTriggers, fillSql, reportIfStillNeedsRebuild } from './FTSService.ts'
import { mailsFTSConfig } from './ftsIndexes.ts'

// Work on all mails for the search. It runs before any window opens, since searches find nothing in an index that is
// being filled, and while nothing else writes mails. What is owed stands in `fts_meta` and so outlives the process.

type ReportProgress = (done: number, total: number) => void

const REBUILD_MARKER = 'mails_fts_rebuild_pending'
const TEXT_VERSION_KEY = 'mail_search_text_version'
/** To be raised when `mailBodySearchText` gives other texts. */
const TEXT_VERSION = '2'

const INDEXED_AT_ONCE = 2000
const READ_AT_ONCE = 500
const HEAL_SIZE = 200
const WITHOUT_TEXT = 'body_search_text IS NULL'

export function requestMailsFtsRebuild(db: Connection): void {
  setMeta(db, REBUILD_MARKER, new Date().toISOString())
}

export function isMailsFtsRebuildPending(db: Connection): boolean {
  return metaOf(db, REBUILD_MARKER) !== undefined
}

/** Where it fails, as on a full disk, the triggers stay away until the next time. */
export async function runPendingMailsFtsRebuild(db: Connection, onProgress: ReportProgress): Promise<void> {
  requestMailsFtsRebuild(db)
  dropTriggers(db, mailsFTSConfig)
  clearIndex(db, mailsFTSConfig)
  const fill = db.prepare(`${fillSql(mailsFTSConfig)} WHERE pid > ? AND pid <= ?`)
  await goThroughMails(db, INDEXED_AT_ONCE, onProgress, (after, last) => fill.run(after, last).changes)
  createTriggers(db, mailsFTSConfig)
  reportIfStillNeedsRebuild(db, mailsFTSConfig)
  db.prepare('DELETE FROM fts_meta WHERE key = ?').run(REBUILD_MARKER)
  console.info('[DB] Deferred mails_fts rebuild completed')
}

export function needsMailSearchTextFill(db: Connection): boolean {
  return metaOf(db, TEXT_VERSION_KEY) !== TEXT_VERSION
}

/** Every mail has the search text of this version, or will be stored with it. */
export function noteMailSearchTextFilled(db: Connection): void {
  setMeta(db, TEXT_VERSION_KEY, TEXT_VERSION)
}

/** Gives every mail its search text. The index hears nothing of it until its rebuild, which is owed afterwards. */
export async function runMailSearchTextFill(db: Connection, onProgress: ReportProgress): Promise<void> {
  requestMailsFtsRebuild(db)
  dropTriggers(db, mailsFTSConfig)
  await goThroughMails(db, READ_AT_ONCE, onProgress, (after, last) =>
    fillSearchText(db, `pid > ${after} AND pid <= ${last}`),
  )
  noteMailSearchTextFilled(db)
}

/** The event loop turns between the portions, of which `work` returns how many mails they had. */
async function goThroughMails(
  db: Connection,
  pidsAtOnce: number,
  onProgress: ReportProgress,
  work: (after: number, last: number) => number,
): Promise<void> {
  const sql = 'SELECT count(*) AS total, ifnull(max(pid), 0) AS highest FROM mails'
  const { total, highest } = db.prepare(sql).get() as { total: number; highest: number }
  let done = 0
  for (let after = 0; after < highest; after += pidsAtOnce) {
    done += work(after, after + pidsAtOnce)
    onProgress(done, total)
    await new Promise(resolve => setTimeout(resolve))
  }
}

/** Fills mails that were stored without their text, as long as the index hears of it. */
export function healMissingMailSearchText(db: Connection): void {
  let healed = 0
  for (let filled = HEAL_SIZE; filled === HEAL_SIZE; healed += filled) {
    filled = fillSearchText(db, `${WITHOUT_TEXT} LIMIT ${HEAL_SIZE}`)
  }
  if (healed > 0) {
    console.warn(
      `[DB Migration] ${healed} mail(s) had no search text; filled (a write path stored a body without it)`,
    )
  }
}

function fillSearchText(db: Connection, condition: string): number {
  const mails = db
    .prepare(`SELECT pid, CAST(mail_body AS TEXT) AS body FROM mails WHERE ${condition}`)
    .all() as { pid: number; body: string | null }[]
  const store = db.prepare('UPDATE mails SET body_search_text = ? WHERE pid = ?')
  db.transaction(() => {
    for (const { pid, body } of mails) store.run(mailBodySearchText(body), pid)
  })()
  return mails.length
}

function metaOf(db: Connection, key: string): string | undefined {
  return db.prepare('SELECT value FROM fts_meta WHERE key = ?').pluck().get(key) as string | undefined
}

function setMeta(db: Connection, key: string, value: string): void {
  db.prepare('INSERT OR REPLACE INTO fts_meta (key, value) VALUES (?, ?)').run(key, value)
}

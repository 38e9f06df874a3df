import type { Connection } from '#main/database/connection.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { dropTriggers, rebuildIndexInBatches } from './FTSService.ts'
import { mailsFTSConfig } from './ftsIndexes.ts'

// Work on all mails for the search. It runs before any window opens, since searches find nothing in an index that is
// being filled, and while nothing else writes mails. What is owed stands in `fts_meta` and so outlives the process.

type ReportProgress = (done: number, total: number) => void

const REBUILD_MARKER = 'mails_fts_rebuild_pending'
const TEXT_VERSION_KEY = 'mail_search_text_version'
/** To be raised when `mailBodySearchText` gives other texts. */
const TEXT_VERSION = '2'

const WINDOW_SIZE = 500
const HEAL_SIZE = 200
const WITHOUT_TEXT = 'body_search_text IS NULL'

export function requestMailsFtsRebuild(db: Connection): void {
  setMeta(db, REBUILD_MARKER, new Date().toISOString())
}

export function isMailsFtsRebuildPending(db: Connection): boolean {
  return metaOf(db, REBUILD_MARKER) !== undefined
}

export async function runPendingMailsFtsRebuild(db: Connection, onProgress: ReportProgress): Promise<void> {
  requestMailsFtsRebuild(db)
  await rebuildIndexInBatches(db, mailsFTSConfig, onProgress)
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
  const read = (expression: string) => db.prepare(`SELECT ${expression} FROM mails`).pluck().get() as number
  const total = read('COUNT(*)')
  const highest = read('ifnull(MAX(pid), 0)')
  let done = 0
  for (let low = 0; low < highest; low += WINDOW_SIZE) {
    done += fillSearchText(db, `pid > ${low} AND pid <= ${low + WINDOW_SIZE}`)
    onProgress(done, total)
    await new Promise(resolve => setTimeout(resolve))
  }
  noteMailSearchTextFilled(db)
}

/** Fills mails that were stored without their text, as long as the index hears of it. Returns how many there were. */
export function healMissingMailSearchText(db: Connection): number {
  let healed = 0
  for (let filled = HEAL_SIZE; filled === HEAL_SIZE; healed += filled) {
    filled = fillSearchText(db, `${WITHOUT_TEXT} LIMIT ${HEAL_SIZE}`)
  }
  if (healed > 0) {
    console.warn(
      `[DB Migration] ${healed} mail(s) had no search text; filled (a write path stored a body without it)`,
    )
  }
  return healed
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

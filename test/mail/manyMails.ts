/*
 * Fills the mails table with large numbers of rows whose values are computed from the mail's
 * number, which makes runs comparable. The insert statement and the value list share one column
 * order. The bulk load takes the indexes and search triggers away, inserts in batches, and then
 * puts them back around one rebuild of the search index; thread rows are derived from the mails at
 * the end.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { createTriggers, dropTriggers, rebuildIndex } from '#main/search/FTSService.ts'
import { mailsFTSConfig } from '#main/search/ftsIndexes.ts'

const FOLDERS = 20
const MINUTE_MS = 60_000
const NEWEST = Date.UTC(2026, 0, 1)
/** Most mails are short, a few newsletters make most of the weight. */
const BODY_KB = [0.5, 1, 2, 4, 8, 15, 25, 40, 80]

const WORDS = 'Re: Fwd: Rechnung Übersicht meeting Projekt Änderung weekly Status order Zürich report'.split(
  ' ',
)
const PROSE = Array.from({ length: 20_000 }, (_, index) => `<p>${WORDS[(index * 7) % 12]} ${index}</p>`).join(
  '\n',
)

const COLUMNS =
  'uid id message_id mailbox_id mail_account_id thread_id subject date mail_from mail_to sender_email flags mail_preview size body_search_text mail_body'.split(
    ' ',
  )

/**
 * Arrays in a template join with commas, which gives both lists. A new column also needs its value
 * at the same position in `mailValues`.
 */
export const INSERT_MAIL = `INSERT INTO mails (${COLUMNS}) VALUES (${COLUMNS.map(() => '?')})`

/** The values of `INSERT_MAIL` for the mail with that number; the same ones each time. */
export function mailValues(number: number): unknown[] {
  // The shifts make the words change at different speeds: the first with each mail, the second
  // after 8, the third after 64.
  const words = [number, number >> 3, number >> 6].map(index => WORDS[index % WORDS.length])
  const sender = `person${(number * 31) % 2000}@example.org`
  // Mail 1 takes entry 5, which is 15 KB or 15,360 characters.
  const length = 1024 * BODY_KB[(number * 5) % BODY_KB.length]!
  // Stays far enough from the end of `PROSE` that the slice has its full length.
  const start = (number * 97) % (PROSE.length - length)
  const from = JSON.stringify([{ name: `Person ${number % 2000}`, address: sender }])
  const to = JSON.stringify([{ name: 'Me', address: 'me@example.com' }])
  const flags = number % 4 ? '["seen"]' : '[]'
  const body = PROSE.slice(start, start + length)
  return [
    number,
    `${number}`,
    `<${number}@example.org>`,
    folderOf(number),
    1,
    `thread-${number >> 1}`,
    `${words.join(' ')} ${number % 997}`,
    NEWEST - ((number * 7919) % 3_000_000) * MINUTE_MS,
    from,
    to,
    sender,
    flags,
    body.slice(0, 200),
    length,
    body.slice(0, 200),
    body,
  ]
}

/** Half of the mails are in the first folder. */
function folderOf(number: number): string {
  return String(number % 2 ? 1 : 1 + (number % FOLDERS))
}

/** Fills the open database with the mails 1 to `count`, as an account that was used for years. */
export function storeManyMails(count: number): void {
  // The statements must be read before the drop, as they are needed to create the indexes again.
  // Automatic indexes have a null `sql`, fail the comparison and stay.
  const indexes = db
    .prepare(`SELECT name, sql FROM sqlite_master WHERE type = 'index' AND tbl_name = 'mails' AND sql <> ''`)
    .all() as { name: string; sql: string }[]
  db.pragma('journal_mode = MEMORY')
  for (const { name } of indexes) db.exec(`DROP INDEX ${name}`)
  dropTriggers(db, mailsFTSConfig)
  const insert = db.prepare(INSERT_MAIL)
  // One transaction for each batch spares a commit per row; 4,500 mails go in as 1–2000, 2001–4000
  // and 4001–4500.
  const insertUpTo = db.transaction((first: number, last: number) => {
    for (let number = first; number <= last; number++) insert.run(mailValues(number))
  })
  for (let done = 0; done < count; done += 2000) {
    insertUpTo(done + 1, Math.min(done + 2000, count))
  }
  for (const { sql } of indexes) db.exec(sql)
  rebuildIndex(db, mailsFTSConfig)
  createTriggers(db, mailsFTSConfig)
  db.exec(`
    INSERT OR IGNORE INTO threads (thread_id, mail_account_id, number_of_mails, created_at)
    SELECT thread_id, mail_account_id, COUNT(*), MAX(date) FROM mails GROUP BY thread_id
  `)
  db.pragma('journal_mode = WAL')
}

import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { parseRow } from '#main/foundation/rowShaping.ts'
import { STORED_MAIL_COLUMNS } from '#main/schema/tables/mails.ts'
import { FOLLOW_UP_STATUS_SQL } from '../columns/FollowUpSql.ts'
import { TAGS_SELECT_SQL } from '../columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '../columns/NoteSql.ts'
import { PINNED_AT_SELECT_SQL } from '../columns/PinSql.ts'

const MAIL_PID_CHUNK_SIZE = 500

const selectMails = (columns: string) => `
  SELECT ${columns}, ${NOTE_SELECT_SQL}, ${PINNED_AT_SELECT_SQL}, ${TAGS_SELECT_SQL}, ${FOLLOW_UP_STATUS_SQL} AS follow_up_status
  FROM mails m ${NOTE_JOIN_SQL}`

const COLUMNS_WITHOUT_TEXT = ['pid', ...STORED_MAIL_COLUMNS]
  .filter(name => !['mail_body', 'body_search_text'].includes(name))
  .map(name => `m.${name}`)
  .join()

/**
 * The mail with its note, pin, tags and follow-up, but nothing of its folder or thread row, and without its text: that
 * can be long, and every window waits for this.
 */
export function getMailForMailPid(pid: number): Mail | undefined {
  const row = prepared<object>(db, `${selectMails(COLUMNS_WITHOUT_TEXT)} WHERE m.pid = ?`).get(pid)
  return row ? new Mail(row) : undefined
}

/**
 * For windows, with the bodies. These may be long, so they are read beside the main thread. Match the answer by pid: it
 * has no particular order, and a mail that is gone is left out.
 */
export async function getMailsForPidsFull(pids: readonly unknown[]): Promise<Mail[]> {
  if (!Array.isArray(pids)) return []
  const wanted = [...new Set(pids.map(Number).filter(Number.isFinite))]
  const sql = `${selectMails(`m.*, ${wholeBodySql('m')} AS mail_body`)} WHERE m.pid IN (SELECT value FROM json_each(?))`
  const chunks = await Promise.all(
    chunkArray(wanted, MAIL_PID_CHUNK_SIZE).map(chunk =>
      dbAsync.all(sql, [JSON.stringify(chunk)], { lane: 'ui' }),
    ),
  )
  return chunks.flat().map(row => new Mail(parseRow(row)))
}

/** For views, since no event tells them of a mail that the sync found gone from the server. */
export function missingMailPids(pids: readonly number[]): number[] {
  if (!Array.isArray(pids)) return []
  const wanted = [...new Set(pids.filter(pid => Number.isInteger(pid) && pid > 0))]
  const missing = db
    .prepare('SELECT value AS pid FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM mails WHERE pid = value)')
    .all(JSON.stringify(wanted)) as { pid: number }[]
  return missing.map(({ pid }) => pid)
}

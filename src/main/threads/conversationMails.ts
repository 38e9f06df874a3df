import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { LIST_BODY_STATE_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { hasWholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'
import { parseRows } from '#main/foundation/rowShaping.ts'
import { FOLLOW_UP_STATUS_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import type { StoredConversation } from './channels.ts'
import { groupHistoryEvents, MARKED_BY_MOVE_SQL } from './MoveHistory.ts'
import { CONVERSATION_COLUMNS } from './shared/ConversationMail.ts'
import { LONGEST_TEXT_BYTES, MAIL_COLUMNS, pidsOfConversationSql } from './ThreadDAO.ts'

// A conversation may have thousands of mails, of which the reading pane shows a handful: so it gets a line for each
// of them, made beside the main thread, and the whole mail only for those that are open.

const UI = { lane: 'ui' } as const

const COMPUTED_COLUMNS: Record<string, string> = {
  time: 'm.date AS time',
  senders: 'm.mail_from AS senders',
  reply_to: 'nullif(m.mail_replyto, m.mail_from) AS reply_to',
  mb_special_use: 'mb.special_use AS mb_special_use',
  note: NOTE_SELECT_SQL,
  pinned_at: PINNED_AT_SELECT_SQL,
  tag_list: `(SELECT ${TAGS_SELECT_SQL}) AS tag_list`,
  marked_read: `${MARKED_BY_MOVE_SQL} AS marked_read`,
}

/**
 * The mails that `pidsSql` selects, newest first, as one JSON text: the main thread only passes it on. Of the many that
 * a page has already, a change that reaches one of them sends that one alone.
 */
export async function readConversationMails(
  pidsSql: string,
  params: object,
  known: readonly string[] = [],
): Promise<string> {
  const sql = `
    WITH known AS MATERIALIZED (SELECT value AS digest, key AS place FROM json_each(@known)),
    stored AS MATERIALIZED (
      SELECT *, zv_digest(json_array(${CONVERSATION_COLUMNS})) AS digest FROM (
        SELECT ${CONVERSATION_COLUMNS.map(column => COMPUTED_COLUMNS[column] ?? `m.${column}`)}
        FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id ${NOTE_JOIN_SQL}
        WHERE m.pid IN (${pidsSql})))
    SELECT json_group_array(
      CASE WHEN place IS NULL THEN json_array(${CONVERSATION_COLUMNS}, digest) ELSE place END ORDER BY time DESC, pid
    ) AS mails
    FROM stored LEFT JOIN known USING (digest)`
  return (await dbAsync.get<{ mails: string }>(sql, [{ ...params, known: JSON.stringify(known) }], UI))!.mails
}

/** The conversation of a mail, which may be all there is of it. A reaction may have left from another account. */
export async function readConversation(pid: number, known?: readonly string[]): Promise<StoredConversation> {
  const row = prepared<{ thread_id: string | null }>(db, 'SELECT thread_id FROM mails WHERE pid = ?').get(pid)
  const threadId = row?.thread_id ?? ''
  const [mails, events] = await Promise.all([
    readConversationMails(
      `SELECT @pid UNION ${pidsOfConversationSql('SELECT id FROM mail_accounts')}`,
      { pid, threadId },
      known,
    ),
    dbAsync.all('SELECT * FROM thread_events WHERE thread_id = ? ORDER BY occurred_at, id', [threadId], UI),
  ])
  return { mails, events: groupHistoryEvents(events.map(ThreadEvent.fromDB)) }
}

/** In no particular order. A long text is left out, which `listBodyState` tells. */
export async function readOpenMails(pids: readonly number[]): Promise<Mail[]> {
  const sql = `
    SELECT ${MAIL_COLUMNS}, ${LIST_BODY_STATE_SQL},
      CASE WHEN octet_length(m.mail_body) <= ${LONGEST_TEXT_BYTES} AND ${hasWholeBodySql('m')} THEN m.mail_body END AS mail_body,
      ${NOTE_SELECT_SQL}, ${PINNED_AT_SELECT_SQL}, ${TAGS_SELECT_SQL},
      ${FOLLOW_UP_STATUS_SQL} AS follow_up_status, mb.special_use AS mb_special_use
    FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id ${NOTE_JOIN_SQL}
    WHERE m.pid IN (SELECT value FROM json_each(?))`
  return parseRows(await dbAsync.all<object>(sql, [JSON.stringify(pids)], UI)).map(row => new Mail(row))
}

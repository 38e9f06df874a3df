import { dbAsync, type ReadOptions } from '#main/database/dbWorkerPool.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { LIST_BODY_STATE_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { parseRow, type Row } from '#main/foundation/rowShaping.ts'
import { FOLLOW_UP_STATUS_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import type { ListMail } from '../channels.ts'

const LIST_COLUMNS = `
  pid uid message_id mailbox_id mail_account_id subject date size flags flag_color amount_attachments mail_preview
  pgp_status smime_status is_bounce bounce_type original_recipient is_reaction has_read_receipt`

/** More names than a row has room for. */
const MOST_PEOPLE = 20
const LONG_LETTERS = 100 * MOST_PEOPLE

const PEOPLE_SQL = ['mail_from', 'mail_to', 'mail_cc', 'mail_bcc'].map(
  name => `
  CASE WHEN length(m.${name}) > ${LONG_LETTERS} AND json_valid(m.${name}) THEN (
    SELECT json_group_array(json(value))
    FROM (SELECT value FROM json_each(m.${name}) WHERE type = 'object' LIMIT ${MOST_PEOPLE})
  ) ELSE m.${name} END AS ${name}`,
)

const FOLDER_COLUMNS = `
  id path name delimiter flags permanent_flags special_use is_exists mail_account_id
  amount_messages amount_unseen parent_path parents order_number uid_validity`

const PATH_OF_MAILBOX_ID = mailboxPathSql('m.mailbox_id')

const namesOf = (list: string) => list.trim().split(/\s+/)

/** The columns of the folder `mb` as `mb_…`. */
export function folderColumnsSql(): string {
  return namesOf(FOLDER_COLUMNS)
    .map(name => `mb.${name} AS mb_${name}`)
    .join(', ')
}

/** Counts each message once, although it may lie in several folders. */
const ATTACHMENTS_OF_THREAD = `
  SELECT ifnull(sum(most), 0) AS c FROM (
    SELECT max(copy.amount_attachments) AS most FROM mails copy
    WHERE copy.thread_id = t.thread_id AND copy.amount_attachments > 0 GROUP BY ifnull(copy.message_id, copy.pid)
  )`

/** A select-list item; it needs the mail as `m` and its joined thread as `t`. */
const THREAD_ATTACHMENTS_COUNT_SQL = `
  CASE WHEN t.thread_id IS NULL THEN ifnull(m.amount_attachments, 0)
    ELSE (${ATTACHMENTS_OF_THREAD}) END AS thread_attachments_count`

const FOLDERS_OF_TRASH = `SELECT id FROM mailboxes WHERE special_use = 'trash'`
/** So many are counted of the mails that were deleted from one conversation. */
const MOST_DELETED = 100

/**
 * The messages that the reading pane shows of the thread: no reactions, and what was deleted only to whoever opens it
 * from the trash. Needs the thread as `t` and the mail's folder as `mb`.
 */
const SHOWN_MESSAGES_SQL = `
  t.number_of_mails - iif(t.number_of_mails < 2, 0, (
    SELECT count(DISTINCT hidden.mail_identity) FROM (
      SELECT mail_identity FROM mails WHERE thread_id = t.thread_id AND is_reaction = 1
      UNION ALL
      SELECT deleted.mail_identity FROM (
        SELECT mail_identity, mail_account_id FROM mails
        WHERE mailbox_id IN (${FOLDERS_OF_TRASH}) AND thread_id = t.thread_id AND mb.special_use IS NOT 'trash'
        LIMIT ${MOST_DELETED}
      ) deleted WHERE NOT EXISTS (
        SELECT 1 FROM mails kept
        WHERE kept.mail_account_id = deleted.mail_account_id AND kept.mail_identity = deleted.mail_identity
          AND kept.mailbox_id NOT IN (${FOLDERS_OF_TRASH})
      )
    ) hidden
  )) AS number_of_mails`

/** The statement for list rows up to its WHERE. A folder's own list holds only mails whose folder row exists. */
export function selectListRows(kind: 'folder' | 'combined', furtherColumn?: string): string {
  return `
    SELECT ${namesOf(LIST_COLUMNS).map(name => `m.${name}`)}, ${PEOPLE_SQL}, ${LIST_BODY_STATE_SQL},
      ${NOTE_SELECT_SQL}, ${TAGS_SELECT_SQL}, ${FOLLOW_UP_STATUS_SQL} AS follow_up_status,
      t.thread_id, ${SHOWN_MESSAGES_SQL}, ${THREAD_ATTACHMENTS_COUNT_SQL},
      ifnull(mb.name, ${PATH_OF_MAILBOX_ID}) AS mb_name, ifnull(mb.special_use, '') AS mb_special_use
      ${furtherColumn ? `, ${furtherColumn}` : ''}
    FROM mails m
    ${kind === 'combined' ? 'LEFT' : 'CROSS'} JOIN mailboxes mb ON mb.id = m.mailbox_id
    LEFT JOIN threads t ON t.thread_id = m.thread_id
    ${NOTE_JOIN_SQL}`
}

/** The list rows of the mails in the order of their pids; a mail that is gone is left out. */
export async function readListRows(pids: number[], options: ReadOptions): Promise<Row[]> {
  if (pids.length === 0) return []
  const sql = `${selectListRows('combined', PINNED_AT_SELECT_SQL)} WHERE m.pid IN (SELECT value FROM json_each(?))`
  const rows = new Map((await dbAsync.all(sql, [JSON.stringify(pids)], options)).map(row => [row.pid, row]))
  return pids.map(pid => rows.get(pid)).filter(row => row !== undefined)
}

export function toListMail(stored: Row): ListMail {
  const row = parseRow(stored)
  const mail = new Mail(row)
  return {
    pid: mail.pid,
    uid: mail.uid,
    message_id: mail.message_id,
    mailbox_id: mail.mailbox_id,
    mail_account_id: mail.mail_account_id,
    thread_id: mail.thread_id,
    thread: { number_of_mails: mail.thread.number_of_mails },
    date: mail.date,
    size: mail.size,
    subject: mail.subject,
    mail_from: mail.mail_from,
    mail_to: mail.mail_to,
    mail_cc: mail.mail_cc,
    mail_bcc: mail.mail_bcc,
    mail_preview: mail.mail_preview,
    body_snippet: mail.body_snippet,
    listBodyState: mail.listBodyState,
    note: mail.note,
    tags: mail.tags,
    flags: mail.flags,
    flag_color: mail.flag_color,
    pinned_at: mail.pinned_at,
    follow_up_status: mail.follow_up_status,
    amount_attachments: mail.amount_attachments,
    thread_attachments_count: mail.thread_attachments_count,
    pgp_status: mail.pgp_status,
    smime_status: mail.smime_status,
    is_bounce: mail.is_bounce,
    bounce_type: mail.bounce_type,
    original_recipient: mail.original_recipient,
    is_reaction: mail.is_reaction,
    has_read_receipt: mail.has_read_receipt,
    mb_name: row.mb_name as string,
    mb_special_use: mail.mb_special_use,
  }
}

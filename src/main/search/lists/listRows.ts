import { dbAsync, type ReadOptions } from '#main/database/dbWorkerPool.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { LIST_BODY_STATE_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { parseRow, type Row } from '#main/foundation/rowShaping.ts'
import { FOLLOW_UP_STATUS_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import type { ListMail } from '../channels.ts'

const LIST_COLUMNS = `
  pid id uid message_id mailbox_id mail_account_id uid_validity
  subject date mail_from mail_to mail_cc mail_bcc mail_replyto mail_sender mail_references in_reply_to priority
  flags flag_color is_contact_synced size amount_attachments mail_preview
  pgp_status pgp_signed_by pgp_signature_valid pgp_error pgp_signature_state
  smime_status smime_signed_by smime_signature_valid smime_error
  is_bounce bounce_type is_read_receipt original_recipient bounce_reason dsn_code dsn_status
  has_read_receipt read_receipt_date read_receipt_by mdn_requested mdn_response_sent is_redirected
  is_reaction reaction_emoji reaction_parent_message_id reaction_source is_from_blocked_sender
  auth_spf_result auth_spf_domain auth_dkim_result auth_dkim_domain auth_dkim_selector auth_dkim_count
  auth_dmarc_result auth_dmarc_domain auth_dmarc_policy auth_checked
  dkim_client_result dkim_client_domain dkim_client_selector dkim_client_detail dkim_client_checked
  dkim_client_checked_at`

const FOLDER_COLUMNS = `
  id path name delimiter flags permanent_flags special_use is_exists mail_account_id
  amount_messages amount_unseen parent_path parents order_number uid_validity`

const PATH_OF_MAILBOX_ID = mailboxPathSql('m.mailbox_id')

/** What a combined view says of a folder whose row is missing. */
const FOLDER_FALLBACKS: Record<string, string> = {
  path: PATH_OF_MAILBOX_ID,
  name: PATH_OF_MAILBOX_ID,
  delimiter: `'/'`,
  special_use: `''`,
  is_exists: '1',
  mail_account_id: '0',
  parent_path: `''`,
}

const namesOf = (list: string) => list.trim().split(/\s+/)

/** The columns of the folder `mb` as `mb_…`. */
export function folderColumnsSql(fallbacks: Record<string, string> = {}): string {
  return namesOf(FOLDER_COLUMNS)
    .map(
      name => `${name in fallbacks ? `ifnull(mb.${name}, ${fallbacks[name]})` : `mb.${name}`} AS mb_${name}`,
    )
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

/** The statement for list rows up to its WHERE. A folder's own list holds only mails whose folder row exists. */
export function selectListRows(kind: 'folder' | 'combined', furtherColumns: string[] = []): string {
  const isCombined = kind === 'combined'
  return `
    SELECT ${namesOf(LIST_COLUMNS).map(name => `m.${name}`)}, ${LIST_BODY_STATE_SQL},
      ${NOTE_SELECT_SQL}, ${TAGS_SELECT_SQL}, ${FOLLOW_UP_STATUS_SQL} AS follow_up_status,
      t.thread_id, t.root_uid AS thread_root_uid, t.number_of_mails, t.created_at AS thread_created_at,
      ${THREAD_ATTACHMENTS_COUNT_SQL}, ${folderColumnsSql(isCombined ? FOLDER_FALLBACKS : {})}
      ${isCombined ? ', ma.id AS ma_id, ma.name AS ma_name, ma.email_address AS ma_email' : ''}
      ${furtherColumns.map(column => `, ${column}`).join('')}
    FROM mails m
    ${isCombined ? 'LEFT' : 'CROSS'} JOIN mailboxes mb ON mb.id = m.mailbox_id
    ${isCombined ? 'LEFT JOIN mail_accounts ma ON ma.id = m.mail_account_id' : ''}
    LEFT JOIN threads t ON t.thread_id = m.thread_id
    ${NOTE_JOIN_SQL}`
}

/** The list rows of the mails in the order of their pids; a mail that is gone is left out. */
export async function readListRows(
  pids: number[],
  furtherColumns: string[],
  options?: ReadOptions,
): Promise<Row[]> {
  if (pids.length === 0) return []
  const sql = `${selectListRows('combined', furtherColumns)} WHERE m.pid IN (SELECT value FROM json_each(?))`
  const rows = new Map((await dbAsync.all(sql, [JSON.stringify(pids)], options)).map(row => [row.pid, row]))
  return pids.map(pid => rows.get(pid)).filter(row => row !== undefined)
}

/** A row as stored becomes a record that keeps the columns of its folder and account. */
export function toMail(stored: Row): ListMail {
  const row = parseRow(stored)
  const joined = Object.entries(row).filter(([name]) => name.startsWith('mb_') || name.startsWith('ma_'))
  return Object.assign(new Mail(row), Object.fromEntries(joined))
}

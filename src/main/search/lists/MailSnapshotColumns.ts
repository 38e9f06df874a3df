import type { SerializedMailField } from '#main/actions/channels.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { MAIL_WRITABLE_COLUMNS } from '#main/localCopy/mails/MailWriteSql.ts'

/** What an event takes from a mail as it is. */
export const PLAIN_FIELDS = [
  'pid',
  'uid',
  'id',
  'subject',
  'flag_color',
  'mail_from',
  'mail_sender',
  'mail_to',
  'mail_cc',
  'mail_bcc',
  'mail_replyto',
  'message_id',
  'mail_preview',
  'note',
  'mail_references',
  'in_reply_to',
  'thread_id',
  'thread',
  'mailbox_id',
  'mail_account_id',
  'uid_validity',
  'is_contact_synced',
  'tags',
  'size',
  'amount_attachments',
  'attachments',
  'pgp_status',
  'pgp_signed_by',
  'pgp_signature_valid',
  'pgp_error',
  'pgp_signature_state',
  'smime_status',
  'smime_signed_by',
  'smime_signature_valid',
  'smime_error',
  'crypto_content_status',
  'metadataPending',
  'isSeen',
] as const satisfies SerializedMailField[]

/** The columns that events carry. In place of the body, the placeholder still tells a window that it is to be fetched. */
function mailSnapshotColumnsSql(): string {
  const carried = new Set(['date', 'flags', ...PLAIN_FIELDS])
  const columns = ['pid', ...carried.intersection(MAIL_WRITABLE_COLUMNS)]
  const placeholder = `'${METADATA_BODY_PLACEHOLDER}'`
  const isPending = `octet_length(m.mail_body) = ${METADATA_BODY_PLACEHOLDER.length} AND m.mail_body = ${placeholder}`
  return `${columns.map(name => `m.${name}`)}, iif(${isPending}, ${placeholder}, '') AS mail_body`
}

/** The mails as events carry them in numbers: with their tags and without their bodies. */
export function readMailSnapshots(pids: readonly number[]): Map<number, Mail> {
  const sql = `SELECT ${mailSnapshotColumnsSql()}, ${TAGS_SELECT_SQL} FROM mails m WHERE m.pid IN (SELECT value FROM json_each(?))`
  const rows = prepared<{ pid: number }>(db, sql).all(JSON.stringify(pids))
  return new Map(rows.map(row => [row.pid, new Mail(row)]))
}

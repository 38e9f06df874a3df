import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { MAIL_WRITABLE_COLUMNS } from '#main/intake/rows/MailWriteSql.ts'
import { TAGS_SELECT_SQL } from '#main/tags/MailTagSql.ts'

/** Every column but the body and its search text. The placeholder still tells a window that the body is to be fetched. */
function mailSnapshotColumnsSql(): string {
  const columns = ['pid', ...MAIL_WRITABLE_COLUMNS].filter(
    name => name !== 'mail_body' && name !== 'body_search_text',
  )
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

import { copyAttachmentRows } from '#main/attachments/rows/attachmentRows.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { COLUMNS_WITHOUT_LONG_BODY } from '#main/localCopy/mails/longBodies.ts'
import { MAIL_WRITABLE_COLUMNS } from '#main/localCopy/mails/MailWriteSql.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'

/** What a copy does not take over from the row that it copies. */
interface CopyColumns {
  id: string
  uid: number | null
  uid_validity: number | null
  message_id: string | null
  thread_id: string | null
  mailbox_id: string
  mail_account_id: number
  server_id: string | null
  server_id_kind: string | null
  /** JSON text; without it the original's. */
  flags?: string
}

/**
 * Inserts a copy of a row and of its attachment rows, and returns its pid. Run it in a transaction. With `bodyFollows`,
 * the message itself can be had again, and the caller brings a long body by `copyLongBody`.
 */
export function insertCopyOfRow(original: MailPlace, own: CopyColumns, bodyFollows: boolean): number {
  const columns = [...MAIL_WRITABLE_COLUMNS]
  const bodies: Record<string, string> = bodyFollows
    ? COLUMNS_WITHOUT_LONG_BODY
    : { mail_body: wholeBodySql('mails') }
  const values = columns.map(name => (name in own ? `@${name}` : (bodies[name] ?? name)))
  const inserted = db
    .prepare(`INSERT INTO mails (${columns}) SELECT ${values} FROM mails WHERE pid = @pid`)
    .run({ ...own, pid: original.pid })
  if (inserted.changes === 0) throw new Error('The copy was not inserted')
  const copyPid = Number(inserted.lastInsertRowid)
  copyAttachmentRows(original.pid, copyPid, { keepsPaths: isLocalMailAccount(original.accountId) })
  return copyPid
}

const ROWS = `SELECT ${TRAIT_COLUMNS}, m.pid, m.body_search_text AS text FROM mails AS m`
const ROWS_NAMED = `${ROWS}
  WHERE @id <> '' AND m.mail_account_id = @accountId AND m.mail_identity BETWEEN @id AND @id || '__namesake~'
    AND +m.mailbox_id = @mailboxId AND m.uid > 0`

export type TargetRow = TraitRow & {
  pid: number
  uid: number
  /** Empty until the body is there. */
  text: string | null
}

/** The row by which the folder has the mail already: its own, or one that is not `taken` by another mail like it. */
export function holderIn(
  folder: Folder,
  { pid, messageId }: MailPlace,
  taken: ReadonlySet<number>,
): TargetRow | undefined {
  const mail = prepared<TargetRow>(db, `${ROWS} WHERE m.pid = ?`).get(pid)
  if (!mail) return undefined
  // A server gives each copy an id of its own.
  const traits = (row: TargetRow) => ({ ...traitsOf(row), serverId: undefined })
  // Devices send reports that differ by their text alone.
  const mayHaveText = ({ text }: TargetRow) => !text || !mail.text || text === mail.text
  const isCopy = (row: TargetRow) =>
    !taken.has(row.pid) && mayHaveText(row) && compareMails(traits(mail), traits(row)) === 'same'
  const named = { accountId: folder.accountId, id: plainMessageId(messageId), mailboxId: mailboxIdOf(folder) }
  return prepared<TargetRow>(db, ROWS_NAMED)
    .all(named)
    .find(row => row.pid === pid || isCopy(row))
}

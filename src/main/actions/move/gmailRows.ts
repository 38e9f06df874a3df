import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { specialUseOf } from '#main/search/lists/mailEvents.ts'
import { gmailMessageKeys, groupGmailCopies } from '#main/tags/gmail/GmailMessageCopies.ts'

// On Gmail a message has a row in each folder whose label it carries, and a move out of a folder takes that label off.

interface GmailRow {
  pid: number
  mail_account_id: number
  mailbox_id: string
  server_id: string | null
  message_id: string
  special_use: string | null
  path: string
}

const ROWS = `
  SELECT m.pid, m.mail_account_id, m.mailbox_id, m.server_id, m.message_id, folder.special_use,
    ${mailboxPathSql('m.mailbox_id')} AS path
  FROM mails AS m LEFT JOIN mailboxes AS folder ON folder.id = m.mailbox_id`

const ROWS_BY_PID = `${ROWS} WHERE m.pid IN (SELECT value FROM json_each(?))`

const TWINS_IN_FOLDER = `${ROWS}
  WHERE m.mailbox_id = @mailboxId AND (
    m.server_id IN (SELECT value FROM json_each(@serverIds)) OR m.message_id IN (SELECT value FROM json_each(@messageIds))
  )`

function readGmailRows(mails: readonly MailPlace[]): GmailRow[] {
  const onGmail = mails.filter(mail => mail.uid > 0 && isGmailAccount(mail.accountId))
  return onGmail.length === 0
    ? []
    : db.prepare<[string], GmailRow>(ROWS_BY_PID).all(JSON.stringify(pidsOf(onGmail)))
}

/**
 * The rows that stay when mails move within a Gmail account: all rows of a message that is in the target already, and
 * all but one of any other. Trash and Spam take the whole message, so nothing stays for them.
 */
export function gmailRowsKeptInPlace(mails: readonly MailPlace[], target: Folder): Set<number> {
  if (!isGmailAccount(target.accountId)) return new Set()
  const mailboxId = mailboxIdOf(target)
  if (['trash', 'junk', 'spam'].includes(folderRoleOf(specialUseOf(mailboxId)))) return new Set()
  const rows = readGmailRows(mails.filter(mail => mail.accountId === target.accountId))
  const twins = db.prepare<object, GmailRow>(TWINS_IN_FOLDER).all({
    mailboxId,
    serverIds: JSON.stringify(rows.map(row => row.server_id)),
    messageIds: JSON.stringify(rows.map(row => row.message_id)),
  })
  const keysInTarget = new Set(twins.flatMap(row => gmailMessageKeys(row)))
  const isInTarget = (row: GmailRow) =>
    row.mailbox_id === mailboxId || gmailMessageKeys(row).some(key => keysInTarget.has(key))
  const kept = groupGmailCopies(rows).flatMap(({ keep, copies }) =>
    [keep, ...copies].some(isInTarget) ? [keep, ...copies] : copies,
  )
  return new Set(pidsOf(kept.filter(row => row.mailbox_id !== mailboxId)))
}

/** For each row that stands for a Gmail message, the selection's other rows of that message. */
export function gmailCopiesInMove(mails: readonly MailPlace[]): Map<number, MailPlace[]> {
  const mailOf = new Map(mails.map(mail => [mail.pid, mail]))
  const groups = groupGmailCopies(readGmailRows(mails))
  return new Map(groups.map(({ keep, copies }) => [keep.pid, copies.map(copy => mailOf.get(copy.pid)!)]))
}

/** All rows but one of each Gmail message, which a copy must not bring along again. */
export function repeatedGmailRows(mails: readonly MailPlace[]): Set<MailPlace> {
  return new Set([...gmailCopiesInMove(mails).values()].flat())
}

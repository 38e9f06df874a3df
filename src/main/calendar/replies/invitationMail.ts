/*
 * Finds the stored mail that an answer belongs to and turns its address columns into lists of
 * names and addresses. The lookup stays within one account and may end in null.
 */
import { textOf } from '#main/connections/errorFields.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'

/** The mail that carried an invitation. An answer can go without it, but then vouches for nothing. */
export interface InvitationMail {
  pid: number
  thread_id: string | null
  message_id: string | null
  /**
   * The address columns come as stored; addressEntries reads them.
   */
  mail_to: unknown
  mail_cc: unknown
  mail_replyto: unknown
  mail_from: unknown
  mail_sender: unknown
  mail_references: unknown
  auth_dmarc_result: string | null
}

const MAILS_OF_ACCOUNT = `
  SELECT pid, thread_id, message_id, mail_to, mail_cc, mail_replyto, mail_from, mail_sender, mail_references,
    auth_dmarc_result
  FROM mails WHERE mail_account_id = ?`

export function loadCalendarOriginalMailContext(
  accountId: number,
  pid: number | null | undefined,
  messageId: string | null | undefined,
): InvitationMail | null {
  const find = (column: 'pid' | 'message_id', value: unknown) =>
    db.prepare<unknown[], InvitationMail>(`${MAILS_OF_ACCOUNT} AND ${column} = ?`).get(accountId, value) ??
    null
  // The pid goes first. The Message-ID helps when the pid is absent or finds no row, but not when
  // it is ambiguous, since the answer could then be tied to the wrong mail.
  const id = getSanitizedMessageId(messageId)
  return (
    find('pid', positiveInt(pid)) ??
    (id && !referenceIsAmbiguous(accountId, id) ? find('message_id', id) : null)
  )
}

export function addressEntries(column: unknown): { name: string; address: string }[] {
  return parseRowJsonArray(column).flatMap(entry => {
    // An entry may be an object or a bare string: a string has no address property, so it becomes
    // the address itself, without a name. Blank addresses are dropped.
    const { name, address = entry } = Object(entry)
    return textOf(address).trim() ? [{ name: textOf(name), address: textOf(address).trim() }] : []
  })
}

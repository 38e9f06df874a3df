import { db } from '#main/database/sqliteDatabase.ts'
import { referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import { stripDupUidSuffix } from '#main/identity/storedId.ts'
import type { ClickedMail } from '#main/runtime/SystemNotifications.ts'

/** Of a mail that the user has sent to themselves, another copy lies in Sent, and stays there. */
const RECEIVED_COPY = `
  SELECT m.pid FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.mail_account_id = ? AND m.mail_identity = ? AND mb.special_use IS NOT 'sent' ORDER BY m.pid DESC`

/** Another device may have filed the mail since, which gave it a new row. */
export function presentPidOf({ pid, accountId, messageId }: Omit<ClickedMail, 'subject'>): number {
  const isThere = db.prepare<[number], unknown>('SELECT 1 FROM mails WHERE pid = ?').get(pid)
  if (isThere || referenceIsAmbiguous(accountId, messageId)) return pid
  const find = db.prepare<[number, string | null], { pid: number }>(RECEIVED_COPY)
  return find.get(accountId, stripDupUidSuffix(messageId))?.pid ?? pid
}

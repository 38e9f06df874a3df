import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import { stripDupUidSuffix } from '#main/identity/storedId.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import type { ClickedMail } from '#main/runtime/SystemNotifications.ts'

/** Of a mail that the user has sent to themselves, another copy lies in Sent, and stays there. */
const RECEIVED_COPY = `
  SELECT m.pid FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.mail_account_id = ? AND m.mail_identity = ? AND mb.special_use IS NOT 'sent' ORDER BY m.pid DESC`

type AnnouncedMail = Omit<ClickedMail, 'subject'>

/** Another device may have filed the mail since, which gave it a new row. */
export function presentPidOf({ pid, accountId, messageId }: AnnouncedMail): number {
  const isThere = db.prepare<[number], unknown>('SELECT 1 FROM mails WHERE pid = ?').get(pid)
  if (isThere || referenceIsAmbiguous(accountId, messageId)) return pid
  const find = db.prepare<[number, string | null], { pid: number }>(RECEIVED_COPY)
  return find.get(accountId, stripDupUidSuffix(messageId))?.pid ?? pid
}

/**
 * Undefined when the mail is gone. When another device has just filed it, the old row goes at once and the new one comes
 * with a sync, so that is waited for. Throws when the sync fails, as nobody can tell then.
 */
export async function findPresentMail(announced: AnnouncedMail): Promise<Mail | undefined> {
  const find = () => getMailForMailPid(presentPidOf(announced))
  const mail = find()
  if (mail) return mail
  // The mail may lie in a folder that is new.
  const isSynced = await syncWhenFree([announced.accountId], { forceFreshList: true }, { immediate: true })
  const found = find()
  if (!found && !isSynced) throw new Error('The mail has left its folder, and the others could not be read')
  return found
}

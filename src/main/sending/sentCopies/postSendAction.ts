import { setFlagColor } from '#main/actions/flags/flagColor.ts'
import { moveMessagesToArchiveMailbox } from '#main/actions/move/roleMoves.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSnoozedFolder } from '#main/folders/shared/isSnoozedFolder.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { referenceIsAmbiguous } from '#main/identity/MailIdentityDAO.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import type { MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { THREAD_OF_MESSAGE_ID_SQL } from '#main/threads/ThreadDAO.ts'
import type { PostSendAction } from '../channels.ts'

/** What the user wrote, threw away or put off stays where it is. */
const KEEPING_ROLES = ['sent', 'drafts', 'draft', 'trash', 'junk', 'spam']

interface ThreadMail {
  pid: number
  uid: number
  message_id: string | null
  mail_account_id: number
  flag_color: string | null
  date: number
  is_seen: number
  path: string
  name: string | null
  special_use: string | null
  is_of_others: number
}

const MAILS_OF_THREAD = `
  SELECT m.pid, COALESCE(m.uid, 0) AS uid, m.message_id, m.mail_account_id, m.flag_color, m.date, m.is_seen,
    mb.path, mb.name, mb.special_use, mb.is_of_others
  FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id WHERE m.thread_id = ?`

/** Acts on the conversation of the referenced mail, whose id may have changed while the job waited. False is worth a retry. */
export async function runPostSendAction(
  action: PostSendAction,
  accountId: number,
  reference: string,
): Promise<boolean> {
  if (referenceIsAmbiguous(accountId, reference)) return true
  const messageId = getSanitizedMessageId(reference)
  const thread = db
    .prepare<[number, string], { thread_id: string }>(THREAD_OF_MESSAGE_ID_SQL)
    .get(accountId, messageId)
  if (!thread) return true
  const everywhere = db.prepare<[string], ThreadMail>(MAILS_OF_THREAD).all(thread.thread_id)
  const answered = everywhere.filter(mail => mail.message_id === messageId)
  // What happens in another user's folder happens to everybody, so only who answers a mail from there means it, too.
  const otherPaths = answered.every(mail => mail.is_of_others) ? answered.map(({ path }) => path) : []
  const mails = everywhere.filter(mail => !mail.is_of_others || otherPaths.includes(mail.path))
  if (action !== 'archive') return removeFlags(mails)
  const referenced = Math.max(...answered.map(({ date }) => date))
  // Another answer may have come since the user pressed "Send".
  return archive(
    mails.filter(mail => mail.is_seen || mail.date <= referenced),
    accountId,
  )
}

const moveItemOf = (mail: ThreadMail): MoveItem => ({
  mailPid: mail.pid,
  mailUid: mail.uid,
  mail_account_id: mail.mail_account_id,
  current_mailbox_path: mail.path,
})

async function archive(thread: ThreadMail[], accountId: number): Promise<boolean> {
  const mails = thread.filter(
    mail => mail.mail_account_id === accountId && mail.message_id && !archiveLeavesFolder(mail),
  )
  if (mails.length === 0) return true
  return (await moveMessagesToArchiveMailbox(mails.map(moveItemOf), { announce: {} })).ok
}

async function removeFlags(thread: ThreadMail[]): Promise<boolean> {
  const mails = thread.filter(mail => mail.flag_color?.trim())
  if (mails.length === 0) return true
  return setFlagColor(mails.map(moveItemOf), null)
}

const archiveLeavesFolder = (folder: ThreadMail): boolean =>
  KEEPING_ROLES.includes(folderRoleOf(folder.special_use)) || isSnoozedFolder(folder)

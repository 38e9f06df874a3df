/*
 * Carries out the archive, delete or junk button of a notification. moveFromNotification stops at
 * once while the app is locked; otherwise move looks up the mail's present row and hands it to the
 * mover for the chosen role. move answers true when the mail was moved or nothing is left to do,
 * while false and a throw both end in the same error report.
 */
import {
  moveMessagesToArchiveMailbox,
  moveMessagesToJunkMailbox,
  moveMessagesToTrashMailbox,
} from '#main/actions/move/roleMoves.ts'
import { actionSettings } from '#main/actions/settings.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findFolder, folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { findPresentMail } from '../presentPid.ts'
import type { Notice } from './noticeBursts.ts'
import { reportToUser } from './reportToUser.ts'

type Move = 'archive' | 'delete' | 'junk'

/** Takes the mail from where it is now. Never deletes for good: a notification can neither ask nor offer an undo. */
export async function moveFromNotification(action: Move, notice: Notice): Promise<void> {
  if (refuseWhileLocked()) return
  const isDone = await guarded(`[notification-action] ${action} failed:`, () => move(action, notice), false)
  // This runs after a failure too, because guarded turns a throw into false, so windows reread the
  // data whatever the move managed to change.
  broadcast('refresh-all-mail-data-from-db')
  if (!isDone)
    reportToUser(
      'error',
      t(`notifications.actions.${action}FailedTitle`),
      t(`notifications.actions.${action}FailedMessage`),
    )
}

async function move(action: Move, notice: Notice): Promise<boolean> {
  const { accountId } = notice
  const mail = await findPresentMail(notice)
  // A mail that is gone gives undefined here, which also differs from accountId, so the press ends
  // as done and reports no error.
  if (mail?.mail_account_id !== accountId) return true
  const { pid } = mail
  const path = parseMailboxId(mail.mailbox_id)?.path
  if (!path) throw new Error(`Mail ${pid} names no folder: ${mail.mailbox_id}`)
  // A mail already in the trash counts as done and never reaches the mover.
  if (action === 'delete' && folderRoleOf(findFolder(mail.mailbox_id)?.special_use) === 'trash') return true
  const run = {
    archive: moveMessagesToArchiveMailbox,
    delete: moveMessagesToTrashMailbox,
    junk: moveMessagesToJunkMailbox,
  }[action]
  const item = {
    mailPid: pid,
    mailUid: mail.uid,
    mailUidValidity: mail.uid_validity,
    mail_account_id: accountId,
    current_mailbox_path: path,
  }
  const { ok } = await run([item], {
    announce: {},
    markAsReadFirst: action === 'delete' && readSetting(actionSettings.markAsReadWhenMovingToTrash),
  })
  return ok
}

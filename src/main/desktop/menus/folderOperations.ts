/*
 * Runs folder commands from the menu: export, full resync, purging flagged mails and emptying
 * trash or junk. The work runs inside wrappers that turn an exception into a value, and that value
 * picks the toast. All but the export ask first. Purging and emptying look up the mails before the
 * question and pass that same finding on to the work, so that consent and deletion concern the
 * same mails.
 */
import type { ImapFlow } from 'imapflow'
import type { EmptyFolderRole } from '#main/actions/channels.ts'
import { emptySpecialFolders, pidsInSpecialFolders } from '#main/actions/delete/emptyFolders.ts'
import { purgeFlaggedFolder, surveyFlaggedFolder } from '#main/actions/delete/FlaggedDeletionPurge.ts'
import { actionSettings } from '#main/actions/settings.ts'
import { emptyFolderNotice } from '#main/actions/shared/emptySpecialFolder.ts'
import { exportMailboxAsMbox } from '#main/backup/mailFiles/mailboxExport.ts'
import { allowSignInRetry } from '#main/connections/AccountSignInGate.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { resetMailboxForResync } from '#main/folders/MailboxResyncReset.ts'
import { folderNameKey } from '#main/folders/shared/folderNameKey.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { type MessageKey, type MessageParams, t } from '#main/i18n/mainI18n.ts'
import { collectHeldMails } from '#main/intake/uidCollection.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { FolderMenuRequest } from '../channels.ts'
import { confirm } from './contextMenu.ts'

// What the user sees of a folder operation: the question before it and the toasts. The work is done elsewhere.

export function tell(
  type: Toast['type'],
  title: MessageKey,
  message: MessageKey,
  params?: MessageParams,
): void {
  broadcast('show-toast', { type, title: t(title), message: t(message, params) })
}

/** As the sidebar names it. */
function folderMenuLabel({ mailboxId, mailboxPath, specialUse }: FolderMenuRequest): string {
  const name = findFolder(mailboxId)?.name ?? ''
  const key = folderNameKey({ path: mailboxPath, name }, specialUse)
  // A translated name comes first, then the stored name, the path and a general phrase. `||` also
  // skips empty strings, which `??` would let through.
  return key ? t(key) : name || mailboxPath || t('mainProcess.confirm.thisMailbox')
}

export async function exportMailboxFromMenu(folder: FolderMenuRequest): Promise<void> {
  const { mailboxId: mailbox_id, mail_account_id, mailboxPath: mailbox_path } = folder
  const request = { mailbox_id, mail_account_id, mailbox_path, mailbox_name: folderMenuLabel(folder) }
  const result = await answerOrFailure('export mailbox error:', () => exportMailboxAsMbox(request))
  // A result that is no success and has no `error` field ends without a toast.
  if (result.success) {
    const sentence = (what: 'MboxDone' | 'Errors', count: number) =>
      t(`mainProcess.toast.export${what}${count === 1 ? 'One' : 'Many'}`, { count })
    // Does two jobs: it is appended to the message, and when not empty it turns the toast into a
    // warning. With 200 mails and 1 error, the texts are 'exportMboxDoneMany' and
    // 'exportErrorsOne'.
    const errors = result.errorCount > 0 ? ` ${sentence('Errors', result.errorCount)}` : ''
    broadcast('show-toast', {
      type: errors ? 'warning' : 'success',
      title: t('mainProcess.toast.exportCompletedTitle'),
      message: sentence('MboxDone', result.mailCount) + errors,
    })
  } else if ('error' in result) {
    broadcast('show-toast', {
      type: 'error',
      title: t('mainProcess.toast.exportFailedTitle'),
      message: result.error || t('mainProcess.toast.exportUnknownError'),
    })
  }
}

export async function resyncMailboxFromMenu(folder: FolderMenuRequest): Promise<void> {
  const named = { mailbox: folderMenuLabel(folder) }
  const isWanted = await confirm({
    type: 'question',
    title: t('mainProcess.confirm.forceResyncTitle'),
    message: t('mainProcess.confirm.forceResyncMessage', named),
    detail: t('mainProcess.confirm.forceResyncDetail'),
    verb: t('mainProcess.confirm.forceResyncButton'),
  })
  if (!isWanted) return
  tell('info', 'mainProcess.toast.resyncStartedTitle', 'mainProcess.toast.resyncStartedMessage', named)
  // Three outcomes: an object is a caught exception with its text, false means that the resync did
  // not run through, and true is success. The object must be tested first, since it is truthy and
  // would pass for success.
  const synced = await answerOrFailure('Force resync error:', () => forceFullResyncMailbox(folder))
  if (typeof synced === 'object')
    return tell('error', 'mainProcess.toast.resyncFailedTitle', 'mainProcess.toast.genericError', {
      error: synced.error,
    })
  if (!synced)
    return tell(
      'error',
      'mainProcess.toast.resyncFailedTitle',
      'mainProcess.toast.resyncFailedMessage',
      named,
    )
  tell('success', 'mainProcess.toast.resyncCompletedTitle', 'mainProcess.toast.resyncCompletedMessage', named)
  broadcast('refresh-all-mail-data-from-db')
}

/** True when the sync of the account, which fetches the folder again, has run through. */
export async function forceFullResyncMailbox({
  mail_account_id: accountId,
  mailboxId,
  mailboxPath,
}: Pick<FolderMenuRequest, 'mail_account_id' | 'mailboxId' | 'mailboxPath'>): Promise<boolean> {
  // Comes before the first connection, which the sign-in gate could otherwise still hold back; the
  // user has asked for this attempt.
  allowSignInRetry([accountId])
  // Without the server, the texts would be gone until it answers again.
  const look = (client: ImapFlow) =>
    withMailboxLock(client, mailboxPath, () => collectHeldMails(client, mailboxPath))
  const held = await guarded('[forceFullResyncMailbox] the server does not tell what the folder holds:', () =>
    withImapClient(accountId, look, () => null),
  )
  // Empty both when there is no client and when the look at the folder threw. Either way the
  // function ends before the reset, and the local copy stays as it was.
  if (!held) return false
  const { bodiesReset } = await resetMailboxForResync(accountId, mailboxId, held)
  console.info(`[forceFullResyncMailbox] ${bodiesReset} mails of ${maskName(mailboxId)} are fetched again`)
  // False from here differs from false above: the reset has been done by now, but the sync that
  // refills the folder has not run through.
  return syncWhenFree([accountId], { forceFreshList: true, userRequested: true }, { immediate: true })
}

/** On a server that cannot expunge single mails, this also takes those that other programs have marked. */
export async function purgeFlaggedDeletionsWithConsent(folder: FolderMenuRequest): Promise<void> {
  const named = { mailbox: folderMenuLabel(folder) }
  const outcome = await guarded(
    'purge flagged deletions error:',
    () => purge(folder, named),
    'failed' as const,
  )
  // Having nothing to purge is told as information, with the same message as success. A cancel
  // gets no toast, 'changed' has a message of its own, and other reasons share the general failure
  // text.
  if (outcome === 'nothing')
    tell(
      'info',
      'mainProcess.toast.purgeFlaggedNothingTitle',
      'mainProcess.toast.purgeFlaggedDoneMessage',
      named,
    )
  else if (outcome === 'done')
    tell(
      'success',
      'mainProcess.toast.purgeFlaggedDoneTitle',
      'mainProcess.toast.purgeFlaggedDoneMessage',
      named,
    )
  else if (outcome !== 'canceled')
    tell(
      'error',
      'mainProcess.toast.purgeFlaggedFailedTitle',
      `mainProcess.toast.purgeFlagged${outcome === 'changed' ? 'Changed' : 'Failed'}Message`,
      named,
    )
}

/**
 * Answers with a word and leaves the toasts to the caller. The survey comes before the question,
 * to supply its numbers.
 */
async function purge(
  { mail_account_id: accountId, mailboxPath }: FolderMenuRequest,
  named: { mailbox: string },
) {
  const survey = await surveyFlaggedFolder(accountId, mailboxPath)
  if (!survey.ok) return 'failed'
  // `own` is a number, `foreign` a list. With 3 own and 2 foreign mails the question uses the
  // 'Foreign' detail, with 3 and 0 the plain one; with 0 and 0 no question is asked.
  const counts = { own: survey.own, foreign: survey.foreign.length }
  if (counts.own + counts.foreign === 0) return 'nothing'
  const isWanted = await confirm({
    title: t('mainProcess.confirm.purgeFlaggedTitle'),
    message: t('mainProcess.confirm.purgeFlaggedMessage', named),
    detail: t(`mainProcess.confirm.purgeFlaggedDetail${counts.foreign > 0 ? 'Foreign' : ''}`, counts),
    verb: t('mainProcess.confirm.purgeFlaggedButton'),
  })
  if (!isWanted) return 'canceled'
  // The survey goes along, since it is what the user agreed to.
  const answer = await purgeFlaggedFolder(accountId, mailboxPath, survey)
  return answer.ok ? 'done' : answer.reason
}

export async function emptyFolderFromMenu(role: EmptyFolderRole, mailboxId: string): Promise<void> {
  const question = role === 'trash' ? 'emptyTrash' : 'deleteAllJunk'
  // Without its id, the folders of all accounts would be emptied.
  if (!mailboxId) return
  const failure = `Exception while emptying ${role}:`
  // Read before the question, and handed on unchanged below: mail that arrives while the question
  // is open is not in this list. A failed read gives an empty list, and the question then speaks
  // of 0 mails.
  const agreedPids = await guarded(failure, () => pidsInSpecialFolders(role, mailboxId), [])
  const count = agreedPids.length
  // With its setting switched off, `confirm` says yes at once, so the list above must be ready by
  // then. A count of 1 takes the 'One' text; 0 and 12 both take 'Many'.
  const isWanted = await confirm({
    askSetting: role === 'trash' ? actionSettings.confirmEmptyTrash : actionSettings.confirmDeleteAllJunk,
    title: t(`mainProcess.confirm.${question}Title`),
    message: t(`mailCommands.deleteQuestion${count === 1 ? 'One' : 'Many'}`, { count }),
    detail: t('mainProcess.confirm.cannotBeUndone'),
    verb: t(`mainProcess.confirm.${question}Button`),
  })
  if (!isWanted) return
  // No fallback is given, so an exception leaves `answer` undefined and leads to the error toast.
  const answer = await guarded(failure, () => emptySpecialFolders(role, mailboxId, agreedPids))
  // The empty title is a default that the notice can override, because it is spread after it.
  if (answer) broadcast('show-toast', { title: '', ...emptyFolderNotice(role, false, answer, t) })
  else tell('error', 'mainProcess.toast.errorTitle', 'mailList.emptyFolder.error')
  // Sent after a failure too, since some of the mails may be gone already.
  broadcast('refresh-all-mail-data-from-db')
}

/*
 * Carries out the deletion of a server folder and of a local folder from the menu. Both refuse a
 * folder that is busy, describe what would be lost, ask, and hand the deletion the pids that the
 * question was about. The result ends in a toast; the local path also reports what used the folder
 * and has the windows reload.
 */
import type { FolderOpResult } from '#main/folders/channels.ts'
import { deleteLocalMailbox } from '#main/folders/local/deleteLocalMailbox.ts'
import {
  deleteMailboxFolder,
  describeFolderDeletion,
  folderDeletionBlocker,
  hasFurtherMails,
} from '#main/folders/operations/deleteFolder.ts'
import { folderContext, isInUse } from '#main/folders/operations/folderContext.ts'
import { announceRemovedMailboxReferences } from '#main/folders/operations/MailboxReferenceReport.ts'
import { moveMailsOfRenamedFolders } from '#main/folders/operations/renamedMails.ts'
import { folderOpMessageKey } from '#main/folders/shared/folderOpMessages.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { announceThreadCounts } from '#main/localCopy/mails/ThreadSettle.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { FolderMenuRequest } from '../channels.ts'
import { confirm } from './contextMenu.ts'
import { tell } from './folderOperations.ts'

/** A folder that cannot be deleted now is refused before the question. */
export async function deleteFolderFromMenu(mailboxId: string): Promise<void> {
  const blocker = folderDeletionBlocker(mailboxId)
  if (blocker) return tellRefusal({ ok: false, code: blocker })
  const summary = describeFolderDeletion(mailboxId)
  // Without a summary there is nothing to ask about, and the command ends silently.
  if (!summary) return
  const named = { mailbox: summary.name }
  const isWanted = await confirm({
    title: t('mainProcess.confirm.deleteServerFolderTitle'),
    message: t('mainProcess.confirm.deleteServerFolderMessage', named),
    detail: folderDeletionDetail(summary),
    verb: t('mainProcess.confirm.deleteServerFolderButton'),
  })
  if (!isWanted) return
  // An exception becomes the code 'failed', so it reaches the user as a refusal like the others.
  const result = await guarded(
    'Exception while deleting a folder:',
    () => deleteMailboxFolder(mailboxId, summary.pids),
    { ok: false, code: 'failed' } as const,
  )
  if (result.ok)
    tell(
      'success',
      'mainProcess.toast.serverFolderDeletedTitle',
      'mainProcess.toast.serverFolderDeletedMessage',
      named,
    )
  else tellRefusal(result)
}

export async function deleteLocalFolderFromMenu({
  mailboxId,
  mail_account_id: accountId,
  mailboxPath,
}: FolderMenuRequest): Promise<void> {
  // Awaited before anything is read, so that the check and the summary below see the folder after
  // these moves.
  await moveMailsOfRenamedFolders()
  const context = folderContext(mailboxId)
  // A missing context is no refusal here; the summary below then decides whether to go on.
  if (context && isInUse(context)) return tellRefusal({ ok: false, code: 'queued-actions' })
  const summary = describeFolderDeletion(mailboxId)
  if (!summary) return
  const named = { mailbox: mailboxPath || t('mainProcess.confirm.thisFolder') }
  const isWanted = await confirm({
    title: t('mainProcess.confirm.deleteLocalFolderTitle'),
    message: t('mainProcess.confirm.deleteLocalFolderMessage', named),
    detail: folderDeletionDetail(summary),
  })
  if (!isWanted) return
  // The context is read afresh, as the question may have stood open for long. If it spoke of 12
  // mails and a 13th has come in since, the deletion is refused: the user agreed to 12.
  const asked = folderContext(mailboxId)
  if (asked && hasFurtherMails(asked, summary.pids)) return tellRefusal({ ok: false, code: 'sync-busy' })
  let removed: string[] | null
  try {
    removed = await deleteLocalMailbox(mailboxId, accountId, announceThreadCounts, summary.pids)
  } catch (error) {
    // Caught here and not by `guarded`, because the toast shows the text of the error.
    console.error('Exception while deleting local folder:', error)
    const reason = { error: errorMessage(error) }
    return tell('error', 'mainProcess.toast.errorTitle', 'mainProcess.toast.localFolderDeleteError', reason)
  }
  // Null means that nothing was deleted. An empty array is truthy and counts as success.
  if (!removed)
    return tell('error', 'mainProcess.toast.errorTitle', 'mainProcess.toast.localFolderDeleteFailed')
  // The folder is gone by now, so a failure in this report is logged and must not hold back the
  // broadcasts and the toast below.
  guarded('Reporting what used the deleted local folder failed:', () =>
    announceRemovedMailboxReferences(accountId, removed),
  )
  broadcast('mailbox-folders-changed', { accountId, renamed: [], removed })
  tell(
    'success',
    'mainProcess.toast.localFolderDeletedTitle',
    'mainProcess.toast.localFolderDeletedMessage',
    named,
  )
  broadcast('refresh-all-mail-data-from-db')
}

/**
 * Two subfolders and one mail give the 'SubfoldersMany' sentence, the 'MailsOne' sentence and the
 * warning that there is no undo. A count of 0 drops its sentence, so an empty folder leaves just
 * the warning. Local folders use these texts too, despite the key names.
 */
function folderDeletionDetail({ subfolders, mails }: { subfolders: number; mails: number }): string {
  const sentence = (what: 'Subfolders' | 'Mails', count: number) =>
    count > 0
      ? [t(`mainProcess.confirm.deleteServerFolder${what}${count === 1 ? 'One' : 'Many'}`, { count })]
      : []
  return [
    ...sentence('Subfolders', subfolders),
    ...sentence('Mails', mails),
    t('mainProcess.confirm.deleteServerFolderNoUndo'),
  ].join(' ')
}

/**
 * Serves results of the deletion as well as refusals made up before it. What the server said
 * follows the message when there is a `detail`.
 */
function tellRefusal({ code, detail }: Extract<FolderOpResult, { ok: false }>): void {
  const serverSays = detail ? ` ${t('mailboxFolderOps.errors.serverSays', { detail })}` : ''
  const title = t('mainProcess.toast.serverFolderDeleteFailedTitle')
  broadcast('show-toast', {
    type: 'error',
    title,
    message: t(`mailboxFolderOps.errors.${folderOpMessageKey(code)}`) + serverSays,
  })
}

import type { FolderRecord } from '#main/accounts/channels.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import type { ListTab } from '#main/search/channels.ts'
import type { BulkAction, BulkScope } from '#main/triage/channels.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { folderLabel } from '#pages/folders/folderTree.ts'
import { counted, formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { settleLeaving } from './leavingMails.ts'
import { confirmDeletion, isLocal, marksAsReadFirst } from './moveMails.ts'
import type { WholeView } from './target.ts'
import { forgetUndoSteps } from './undoSteps.ts'

/** With more of them hidden, the list would read on for long before it has a row to show. */
const MAX_HIDDEN = 5000

const CONFIRM_LABELS = {
  inbox: 'messageContextMenu.moveToInbox',
  trash: 'outboxPanel.changes.trash',
  archive: 'messageContextMenu.moveToArchive',
  junk: 'messageContextMenu.moveToJunk',
  seen: 'messageContextMenu.markAsRead',
  unseen: 'messageContextMenu.markAsUnread',
} as const

const putsAway = (action: BulkAction) => action === 'trash' || action === 'archive' || action === 'junk'

/** Acts on everything in a view as one job of the main process, with a notice that shows its progress. */
export async function runOnWholeView(
  view: WholeView,
  action: BulkAction,
  folder?: FolderRecord,
): Promise<void> {
  const { emailAPI } = window
  const { filterTab, grouping } = view
  const scope = view.scope()
  const { newestPid } = await view.counted
  const inTrash = action === 'trash' ? await emailAPI.bulkScopePidsInTrash(scope, filterTab, grouping) : []
  // As with rows that are selected one by one: what lies there among others stays.
  const deletablePids = (await liesInTrash(scope, filterTab, inTrash)) ? inTrash : []
  const isWanted =
    deletablePids.length > 0
      ? confirmDeletion(inTrash.length)
      : confirmJob(action, await emailAPI.bulkScopeCount(scope, filterTab), folder)
  if (!(await isWanted)) return
  const rememberSteps = forgetUndoSteps()

  const toast = useToast()
  const jobId = crypto.randomUUID()
  const noticeId = toast.add({
    type: 'info',
    message: t('mailList.scopeSelection.starting'),
    timeoutMs: 0,
    action: {
      label: t('common.cancel'),
      callback: () => void emailAPI.bulkScopeCancel(jobId),
      keepOpen: true,
    },
  })
  let deletedPids: number[] = []
  const stopFollowing = emailAPI.onBulkScopeProgress(({ jobId: id, done, total }) => {
    const counts = { done: formatCount(done), total: formatCount(total) }
    if (id === jobId) toast.update(noticeId, { message: t('mailList.scopeSelection.progress', counts) })
  })
  try {
    const result = await emailAPI.bulkScopeRun({
      jobId,
      scope,
      action,
      filterTab,
      grouping,
      newestPid,
      target: folder && { toMailAccountId: folder.mail_account_id, toMailboxPath: folder.path },
      deletablePids,
      markAsReadFirst: putsAway(action) && marksAsReadFirst(action),
    })
    if ('error' in result) {
      rememberSteps()
      return void toast.error(t(`mailList.scopeSelection.refused.${result.error}`))
    }
    if (action === 'trash') view.deselect()
    const { done, total, failed, queued, passedOver = 0, skipped = [], localLeftOut, stoppedOffline } = result
    // The first of these sentences gives the number.
    const localReasons = localTransferMessages(
      { skipped: localLeftOut?.skipped ?? [], keptPids: [] },
      t,
    ).slice(1)
    const counts = t('mailList.scopeSelection.finished', {
      done: formatCount(done),
      total: formatCount(total + passedOver),
    })
    const problems = [
      ...bulkSkipSentences(skipped, t),
      ...localReasons,
      stoppedOffline && t('mailList.scopeSelection.refused.offline'),
      passedOver > 0 && t('mailList.scopeSelection.refused.busy'),
      queued && counted('mailActions.toasts.retryLater', queued),
      failed > 0 && skipped.length + localReasons.length === 0 && t('mailCommands.moveFailedAdvice'),
    ].filter(Boolean)
    if (problems.length > 0) toast.warning(problems.join(' '), counts)
    else toast.success(doneText(action, done, folder) ?? counts)
    if (action === 'trash' && view.showsDeleted()) deletedPids = await newInTrash(view, scope, inTrash)
  } finally {
    stopFollowing()
    toast.remove(noticeId)
    settleLeaving(deletedPids)
  }
}

function doneText(action: BulkAction, count: number, folder?: FolderRecord): string | undefined {
  if (action === 'unseen') return
  if (action === 'seen') return counted('mailList.markedRead', count)
  if (putsAway(action)) return counted(`mailCommands.moved.${action}`, count)
  return counted('mailCommands.moved.folder', count, {
    folder: folder ? folderLabel(folder) : t('sidebar.inbox'),
  })
}

/** What the list is to hide. */
async function newInTrash(
  { filterTab, grouping }: WholeView,
  scope: BulkScope,
  before: readonly number[],
): Promise<number[]> {
  const now = await window.emailAPI.bulkScopePidsInTrash(scope, filterTab, grouping)
  const deleted = new Set(now).difference(new Set(before))
  return deleted.size > MAX_HIDDEN ? [] : [...deleted]
}

/** Nothing in the view lies elsewhere. */
async function liesInTrash(
  scope: BulkScope,
  filterTab: ListTab,
  inTrash: readonly number[],
): Promise<boolean> {
  if (inTrash.length === 0) return false
  const { bulkScopeCount, bulkScopePidsInTrash } = window.emailAPI
  const ofAllTabs = filterTab === 'all' ? inTrash : await bulkScopePidsInTrash(scope)
  return ofAllTabs.length === (await bulkScopeCount(scope))
}

function confirmJob(action: BulkAction, count: number, folder: FolderRecord | undefined): Promise<boolean> {
  const command = t('messageContextMenu.moveToInbox')
  const wayBack = putsAway(action)
    ? t('mailList.scopeSelection.wayBack', { command })
    : folder && isLocal(folder.mail_account_id)
      ? t('mailCommands.leaveServerText')
      : t('mailList.scopeSelection.noUndo')
  const question = action === 'inbox' ? 'move' : action
  return useConfirm().confirm({
    title: t(`mailList.scopeSelection.question.${question}`, { count: formatCount(count) }),
    message: `${t('mailList.scopeSelection.questionText')} ${wayBack}`,
    confirmLabel:
      action === 'move'
        ? t('outboxPanel.changes.move', { folder: folderLabel(folder!) })
        : t(CONFIRM_LABELS[action]),
    variant: 'final',
  })
}

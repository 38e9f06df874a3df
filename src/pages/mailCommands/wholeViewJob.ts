/*
 * Carries out one action on all the mails of a view by handing the main process a scope instead of
 * a list of mails. runOnWholeView gathers what the question and the job need, asks the user,
 * forgets the earlier undo steps and passes the request to runJob, which shows the progress and
 * sums up the result. When the mails left the only folder in view, the undo step keeps the job's
 * id, and bringBack starts a second job on what the first one moved. Whatever happens after the
 * user has agreed, settleLeaving is called last.
 */
import type { FolderRecord } from '#main/accounts/channels.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import type { ListTab } from '#main/search/channels.ts'
import type { AccountCount, BulkAction, BulkScope, BulkScopeRequest } from '#main/triage/channels.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { findFolder, folderLabel } from '#pages/folders/folderTree.ts'
import { counted, formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { settleLeaving } from './leavingMails.ts'
import { confirmDeletion, isLocal, leaveServerText, marksAsReadFirst } from './moveMails.ts'
import type { WholeView } from './target.ts'
import { followRenames, whereNow } from './undoMove.ts'
import { addQuietUndoStep, addUndoStep, forgetUndoSteps } from './undoSteps.ts'
import { accountIdsIn, accountsInView, withAccounts } from './whoseMails.ts'

/** With more of them hidden, the list would read on for long before it has a row to show. */
const MAX_HIDDEN = 5000

/**
 * There is no entry for a move to a chosen folder: confirmJob words that label itself, as it names
 * the folder.
 */
const CONFIRM_LABELS = {
  inbox: 'messageContextMenu.moveToInbox',
  trash: 'outboxPanel.changes.trash',
  archive: 'messageContextMenu.moveToArchive',
  junk: 'messageContextMenu.moveToJunk',
  seen: 'messageContextMenu.markAsRead',
  unseen: 'messageContextMenu.markAsUnread',
} as const

/**
 * Only these three can have an undo that leads home, and only they may mark as read first.
 */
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
  // Read before the job, as this list has three uses: the number in the deletion question, the
  // mails to delete, and what newInTrash later subtracts.
  const inTrash = action === 'trash' ? await emailAPI.bulkScopePidsInTrash(scope, filterTab, grouping) : []
  // As with rows that are selected one by one: what lies there among others stays.
  const deletablePids = (await liesInTrash(scope, filterTab, inTrash)) ? inTrash : []
  // What is deleted out of Trash has no folder to go back to, so no undo is promised in the
  // question or offered afterwards.
  const home = deletablePids.length > 0 ? undefined : homeOf(view, action)
  const accounts =
    folder || deletablePids.length > 0 ? await accountsInView(scope, view.folders, filterTab) : []
  // Taken before the question and the job, so that a rename during either is followed too. If
  // folder A becomes B meanwhile, the undo looks for B.
  const idNow = followRenames()
  const isWanted =
    deletablePids.length > 0
      ? confirmDeletion(inTrash.length, accounts)
      : confirmJob(
          view,
          action,
          await emailAPI.bulkScopeCount(scope, filterTab),
          folder,
          home !== undefined,
          accounts,
        )
  if (!(await isWanted)) return
  // Forgotten before the job starts, so that the undo key can't reach back past it while it runs.
  // A refusal puts the steps back.
  const rememberSteps = forgetUndoSteps()

  // One id for three purposes: to cancel the job, to tell its progress from that of others, and to
  // name what it moved when bringBack wants it again.
  const jobId = crypto.randomUUID()
  let newInTrashPids: number[] = []
  try {
    const ended = await runJob({
      jobId,
      scope,
      action,
      filterTab,
      grouping,
      newestPid,
      target: folder && targetOf(folder),
      deletablePids,
      markAsReadFirst: putsAway(action) && marksAsReadFirst(action),
    })
    // Nothing has moved, so the older steps are still valid. The finally block runs here as well,
    // with nothing to hide.
    if (!ended) return rememberSteps()
    if (action === 'trash') view.deselect()
    // For 'unseen' there is no sentence of its own, so the counts of the job stand in.
    const text = doneText(action, ended.done, folder) ?? ended.counts
    // The undo is offered even after problems, for the part that did move. A plain success notice
    // would contradict the warning that runJob has shown by then.
    if (home && ended.done > 0) addUndoStep(text, () => bringBack(jobId, () => idNow(home.id), text))
    else if (!ended.hadProblems) useToast().success(text)
    if (action === 'trash' && view.showsDeleted()) newInTrashPids = await newInTrash(view, scope, inTrash)
  } finally {
    settleLeaving(newInTrashPids)
  }
}

/** Shows the progress, and tells of problems. Null when the job was refused. */
async function runJob(request: BulkScopeRequest) {
  const { emailAPI } = window
  const toast = useToast()
  const noticeId = toast.add({
    type: 'info',
    message: t('mailList.scopeSelection.starting'),
    timeoutMs: 0,
    action: {
      label: t('common.cancel'),
      callback: () => void emailAPI.bulkScopeCancel(request.jobId),
      keepOpen: true,
    },
  })
  // Listened to before the job is started, so that its first progress isn't missed.
  const stopFollowing = emailAPI.onBulkScopeProgress(({ jobId, done, total }) => {
    const counts = { done: formatCount(done), total: formatCount(total) }
    if (jobId === request.jobId)
      toast.update(noticeId, { message: t('mailList.scopeSelection.progress', counts) })
  })
  try {
    const result = await emailAPI.bulkScopeRun(request)
    // A refusal comes as a value and not as an exception; its error is part of the key of the
    // sentence.
    if ('error' in result) {
      toast.error(t(`mailList.scopeSelection.refused.${result.error}`))
      return null
    }
    const { done, total, failed, queued, passedOver = 0, skipped = [], localLeftOut, stoppedOffline } = result
    // The first of these sentences gives the number.
    const localReasons = localTransferMessages(
      { skipped: localLeftOut?.skipped ?? [], keptPids: [] },
      t,
    ).slice(1)
    // Mails passed over are added to the total here: done 90, total 95 and passedOver 5 are told
    // as 90 and 100.
    const counts = t('mailList.scopeSelection.finished', {
      done: formatCount(done),
      total: formatCount(total + passedOver),
    })
    // Falsy entries drop out at the end, a queued of 0 among them. The general advice appears only
    // if no skipped or local reason explains the failures.
    const problems = [
      ...bulkSkipSentences(skipped, t),
      ...localReasons,
      stoppedOffline && t('mailList.scopeSelection.refused.offline'),
      passedOver > 0 && t('mailList.scopeSelection.refused.busy'),
      queued && counted('mailActions.toasts.retryLater', queued),
      failed > 0 && skipped.length + localReasons.length === 0 && t('mailCommands.moveFailedAdvice'),
    ].filter(Boolean)
    const hadProblems = problems.length > 0
    if (hadProblems) toast.warning(problems.join(' '), counts)
    return { done, counts, hadProblems, isWhole: done === total }
  } finally {
    stopFollowing()
    toast.remove(noticeId)
  }
}

/** The folder that was in view, if all the mails go back there with one undo. */
function homeOf({ folders }: WholeView, action: BulkAction): FolderRecord | undefined {
  // With no folder or several in view, one target can't restore where each mail was.
  return putsAway(action) && folders.length === 1 ? folders[0] : undefined
}

/** What is not back, as the line broke or the user stopped it, comes back with the next undo. */
async function bringBack(jobId: string, homeId: () => string, text: string): Promise<string | false> {
  // Looked up when the undo runs, not when it is offered. If the folder is gone, the throw reaches
  // undo in undoSteps.ts, which tells the user.
  const home = findFolder(homeId())
  if (!home) throw new Error('The folder is gone')
  const ended = await runJob({
    jobId: crypto.randomUUID(),
    scope: { kind: 'moved', jobId },
    action: 'move',
    target: targetOf(home),
  })
  if (ended?.isWhole) return whereNow([home.id])
  // The step that led here has already been dropped, so a refused or partial return needs a new
  // one. It still names the first job.
  addQuietUndoStep(() => bringBack(jobId, homeId, text), text)
  // False keeps undo silent, as runJob has already told of the refusal or the problems.
  return ended !== null && !ended.hadProblems && ended.counts
}

const targetOf = (folder: FolderRecord) => ({
  toMailAccountId: folder.mail_account_id,
  toMailboxPath: folder.path,
})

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
  // With 1 and 2 there before and 1, 2 and 3 now, only 3 is to be hidden.
  const deleted = new Set(now).difference(new Set(before))
  return deleted.size > MAX_HIDDEN ? [] : [...deleted]
}

/** Nothing in the view lies elsewhere. */
async function liesInTrash(
  scope: BulkScope,
  filterTab: ListTab,
  inTrash: readonly number[],
): Promise<boolean> {
  // Without this, an empty view would pass the comparison below, as 0 equals 0.
  if (inTrash.length === 0) return false
  const { bulkScopeCount, bulkScopePidsInTrash } = window.emailAPI
  // The whole scope decides, not the tab: 3 unread mails in a view of 10 count as lying in Trash
  // only if all 10 do.
  const ofAllTabs = filterTab === 'all' ? inTrash : await bulkScopePidsInTrash(scope)
  return ofAllTabs.length === (await bulkScopeCount(scope))
}

function confirmJob(
  view: WholeView,
  action: BulkAction,
  count: number,
  folder: FolderRecord | undefined,
  hasUndo: boolean,
  accounts: readonly AccountCount[],
): Promise<boolean> {
  const toInbox = { command: t('messageContextMenu.moveToInbox') }
  // The first case that fits wins, so the hint about the Inbox appears only where no undo can be
  // offered.
  const wayBack = hasUndo
    ? t('mailList.scopeSelection.wayBack', { command: t('mailCommands.undo') })
    : putsAway(action)
      ? t('mailList.scopeSelection.wayBackToInbox', toInbox)
      : folder && isLocal(folder.mail_account_id)
        ? leaveServerText(accountIdsIn(view.folders))
        : t('mailList.scopeSelection.noUndo')
  const question = action === 'inbox' ? 'move' : action
  return useConfirm().confirm({
    title: t(`mailList.scopeSelection.question.${question}`, { count: formatCount(count) }),
    message: withAccounts(`${t('mailList.scopeSelection.questionText')} ${wayBack}`, accounts),
    confirmLabel:
      action === 'move'
        ? t('outboxPanel.changes.move', { folder: folderLabel(folder!) })
        : t(CONFIRM_LABELS[action]),
    variant: 'final',
  })
}

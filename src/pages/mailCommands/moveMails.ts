import type { FolderRecord } from '#main/accounts/channels.ts'
import type { MoveOutcome, PageHistory } from '#main/actions/channels.ts'
import { actionSettings } from '#main/actions/settings.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { STAYING_ROLES } from '#main/actions/shared/stayingRoles.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import type { AccountCount } from '#main/triage/channels.ts'
import { confirmDanger, useConfirm } from '#pages/composables/useConfirm.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { findAccount, folderLabel, folderRole } from '#pages/folders/folderTree.ts'
import { counted, formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import {
  answeredPids,
  filed,
  leavingPids,
  markLeaving,
  returningPids,
  settleLeaving,
} from './leavingMails.ts'
import { joinReports, type MoveReport, reportOf, tellOfStayedMails } from './moveReports.ts'
import { findMoved, noteMovesInSight } from './movesInSight.ts'
import { readAgain } from './readAgain.ts'
import {
  allMailsOf,
  type CommandTarget,
  columnsOf,
  haveAccount,
  liesWithOthers,
  pathOf,
  requestMove,
  roleOf,
  selectionItemOf,
} from './target.ts'
import { handOverUndo, offerUndo, type RunningMove, snoozedAmong, whenBack } from './undoMove.ts'
import { awaitStep, forgetUndoSteps } from './undoSteps.ts'
import { accountsOf, withAccounts } from './whoseMails.ts'

export type MoveRole = 'archive' | 'junk' | 'trash'

export function marksAsReadFirst(role: MoveRole): boolean {
  const { markAsReadWhenMovingToArchive, markAsReadWhenMovingToJunk, markAsReadWhenMovingToTrash } =
    actionSettings
  const declared = {
    archive: markAsReadWhenMovingToArchive,
    junk: markAsReadWhenMovingToJunk,
    trash: markAsReadWhenMovingToTrash,
  }
  return useSetting(declared[role]).value
}

export function moveToRole(target: CommandTarget, role: MoveRole): Promise<void> {
  const { moveMessagesToArchiveMailbox, moveMessagesToJunkMailbox, moveMessagesToTrashMailbox } =
    window.emailAPI
  const request = {
    archive: moveMessagesToArchiveMailbox,
    junk: moveMessagesToJunkMailbox,
    trash: moveMessagesToTrashMailbox,
  }[role]
  const history = newHistory()
  if (role === 'trash') playDeleteSound()
  return takeOut(target, {
    takes: mail => roleOf(mail) !== role,
    batchOf: mail => mail.mail_account_id,
    run(mails) {
      const { pids, uids, messageIds, accountIds, paths } = columnsOf(mails)
      return request(pids, uids, messageIds, accountIds[0]!, paths, marksAsReadFirst(role), history)
    },
    undoText: haveAccount(target) ? count => counted(`mailCommands.moved.${role}`, count) : undefined,
    isDeletion: role === 'trash',
    keptText: t('mailCommands.onlyFromInbox'),
  })
}

export function moveToInbox(target: CommandTarget): Promise<void> {
  return takeOut(target, {
    takes: mail => roleOf(mail) !== 'inbox',
    batchOf: mail => mail.mail_account_id,
    run(mails) {
      const { pids, uids, messageIds, accountIds, paths } = columnsOf(mails)
      const channel = 'move-messages-to-inbox-mailbox'
      return window.channelAPI.invoke(channel, pids, uids, messageIds, accountIds[0]!, paths)
    },
    undoText: count => counted('mailCommands.moved.folder', count, { folder: t('sidebar.inbox') }),
  })
}

export const isLocal = (accountId: number) => findAccount(accountId)?.account_type === 'local'

/** Mail of Local Folders cannot go to a server, and nothing would wake a mail that was only moved to Snoozed. */
export function canMoveTo({ leads }: CommandTarget, folder: FolderRecord): boolean {
  if (folderRole(folder) === 'snoozed') return false
  const isLocalFolder = isLocal(folder.mail_account_id)
  return leads.some(
    mail => mail.mailbox_id !== folder.id && (isLocalFolder || !isLocal(mail.mail_account_id)),
  )
}

export async function moveToFolder(selected: CommandTarget, folder: FolderRecord): Promise<void> {
  const { id, mail_account_id: accountId, path } = folder
  const history = newHistory()
  const target = await agreedTarget(selected)
  if (!(await mayMix(target, folder))) return
  const hasWayBack = !isLocal(accountId) || target.mails.every(mail => isLocal(mail.mail_account_id))
  const accountIds = target.mails.map(mail => mail.mail_account_id)
  if (!hasWayBack && !(await confirmLeavingServer(folder, accountIds))) return
  const text = (count: number) =>
    counted('mailCommands.moved.folder', count, { folder: nameFor(target, folder) })
  return takeOut(target, {
    takes: mail => mail.mailbox_id !== id,
    batchOf: () => id,
    run: mails => requestMove(mails, accountId, path, history),
    undoText: hasWayBack ? text : undefined,
  })
}

/** A search also finds what others must not see in a shared mailbox. Who files only the mail of other accounts means it. */
async function mayMix(target: CommandTarget, folder: FolderRecord): Promise<boolean> {
  const accountId = folder.mail_account_id
  const staysBehind = stayingMails(target)
  const accountsAmong = (mails: readonly MailSummary[]) =>
    accountsOf(mails.filter(mail => !staysBehind(mail)))
  const found = accountsAmong(target.mails)
  if (isLocal(accountId) || found.length < 2 || !found.some(one => one.accountId === accountId)) return true
  return useConfirm().confirm({
    title: t('mailCommands.mixedQuestion', { folder: nameFor(target, folder) }),
    message: withAccounts('', accountsAmong(await allMailsOf(target))),
    confirmLabel: t('mailCommands.moveVerb'),
    variant: 'final',
  })
}

/** Each account may have a folder of that name. */
function nameFor({ mails }: CommandTarget, folder: FolderRecord): string {
  const account = findAccount(folder.mail_account_id)
  return !account || mails.every(mail => mail.mail_account_id === account.id)
    ? folderLabel(folder)
    : `${folderLabel(folder)} (${accountDisplayName(account)})`
}

/** Only ever takes mails that lie in the trash. */
export async function deleteForGood(target: CommandTarget): Promise<void> {
  const mails = (await allMailsOf(target)).filter(mail => roleOf(mail) === 'trash')
  if (mails.length === 0 || !(await confirmDeletion(mails.length, accountsOf(mails)))) return
  forgetUndoSteps()
  playDeleteSound()
  await takeOut(
    { leads: mails, mails },
    {
      takes: mail => roleOf(mail) === 'trash',
      batchOf: mail => mail.mailbox_id,
      async run(batch) {
        const { pids, uids, accountIds } = columnsOf(batch)
        if (await window.emailAPI.deleteMessagesFromMailbox(pids, uids, accountIds[0]!, pathOf(batch[0]!)))
          return true
        // Also the answer when just one of them was gone or elsewhere by then.
        const now = await readAgain(batch)
        const left = batch.filter(mail => now.get(mail.pid)?.mailbox_id === mail.mailbox_id)
        return { ok: left.length < batch.length, failedPids: left.map(mail => mail.pid) }
      },
      tell: ({ failedPids }) =>
        failedPids.length > 0 && useToast().error(counted('mailCommands.notDeleted', failedPids.length)),
    },
  )
}

export async function copyToFolder(target: CommandTarget, folder: FolderRecord): Promise<void> {
  const staysBehind = stayingMails(target)
  const mails = (await allMailsOf(target)).filter(mail => liesWithOthers(mail) || !staysBehind(mail))
  if (mails.length === 0) return
  forgetUndoSteps()
  if (isLocal(folder.mail_account_id)) return copyToLocalFolder(mails, folder)
  const selection = mails.map(selectionItemOf)
  const copy = { selection, targetAccountId: folder.mail_account_id, targetMailboxPath: folder.path }
  await window.channelAPI.invoke('message-context-copy-selection', copy)
}

async function copyToLocalFolder(mails: MailSummary[], folder: FolderRecord): Promise<void> {
  const result = await window.localAccountAPI.copyMailsToLocalFolder(columnsOf(mails).pids, folder.id)
  const { copiedCount, keptPids } = result
  const toast = useToast()
  const title = t('mainProcess.toast.copyToFolderTitle')
  // The first of these sentences speaks of a move.
  const reasons = localTransferMessages(result, t).slice(1).join(' ')
  if (copiedCount === 0) toast.error(reasons || t('mainProcess.toast.copyFailed'), title)
  else if (keptPids.length > 0) toast.warning(`${t('mainProcess.toast.copyPartlyFailed')} ${reasons}`, title)
  else toast.success(counted('mainProcess.toast.copySuccess', copiedCount), title)
}

export function confirmDeletion(
  count: number,
  accounts: readonly AccountCount[],
  verb?: string,
): Promise<boolean> {
  const title = counted('mailCommands.deleteQuestion', count)
  return confirmDanger(title, withAccounts(t('mainProcess.confirm.cannotBeUndone'), accounts), verb)
}

/** What is said of mails of these accounts that go into Local Folders. */
export function leaveServerText(accountIds: readonly number[]): string {
  const isOnGmail = accountIds.some(id => findAccount(id)?.provider === 'gmail')
  return [t('mailCommands.leaveServerText'), isOnGmail && t('mailCommands.gmailTrashText')]
    .filter(Boolean)
    .join(' ')
}

async function confirmLeavingServer(folder: FolderRecord, accountIds: readonly number[]): Promise<boolean> {
  const isWanted = await useConfirm().confirm({
    title: t('mailCommands.leaveServerQuestion', { folder: folderLabel(folder) }),
    message: leaveServerText(accountIds),
    confirmLabel: t('mailCommands.moveVerb'),
    variant: 'final',
  })
  if (isWanted) forgetUndoSteps()
  return isWanted
}

const playDeleteSound = () => void window.channelAPI.invoke('sound:preview', 'delete')

const newHistory = (): PageHistory => ({ actionId: crypto.randomUUID() })

interface Departure {
  /** False for a mail that is there already. */
  takes(mail: MailSummary): boolean
  /** Mails with the same value go in one request. */
  batchOf(mail: MailSummary): unknown
  run(mails: MailSummary[]): Promise<boolean | MoveOutcome>
  /** Takes the rows also out of a list that keeps moved mails. */
  isDeletion?: boolean
  /** Without it there is no way back. */
  undoText?: (count: number) => string
  tell?: (report: MoveReport) => unknown
  /** Why the provider left all of them in place, if not because they are in the target already. */
  keptText?: string
}

/**
 * The target with all its mails, once the user has agreed to those that the list has not loaded. Until then they stay
 * selected, or the next key would hit their neighbour.
 */
export async function agreedTarget(target: CommandTarget): Promise<CommandTarget> {
  if (!target.mayAsk) return target
  return { ...target, mails: await allMailsOf(target), loadRest: undefined, mayAsk: false }
}

/** The rows leave the list before the server is asked; its answer brings back those that stayed. */
async function takeOut(selected: CommandTarget, departure: Departure): Promise<void> {
  const target = await agreedTarget(selected)
  const { takes, undoText, isDeletion, tell = tellOfStayedMails } = departure
  // A key that is pressed twice, or a window of its own, may name mails that are on their way already.
  const leaving = leavingPids.value.difference(returningPids.value)
  const staysBehind = stayingMails(target)
  const goes = (mail: MailSummary) => takes(mail) && !leaving.has(mail.pid) && !staysBehind(mail)
  for (const mail of target.mails) filed[staysBehind(mail) ? 'left' : 'gone'].add(mail.pid)
  const leavesList = isDeletion || !target.keepsMovedMails
  const hiddenPids = leavesList ? target.mails.filter(goes).map(mail => mail.pid) : []
  markLeaving(hiddenPids)
  const unsettled = new Set(hiddenPids)
  let stayedPids = hiddenPids
  try {
    const toMove = async () => (await findMoved((await allMailsOf(target)).filter(goes))).filter(takes)
    const mails = await awaitStep(toMove())
    if (mails.length === 0) return
    const snoozed = snoozedAmong(mails)
    const moves = runInBatches(mails, departure, new Set(hiddenPids))
    if (!leavesList) noteMovesInSight(moves)
    let isUndone = () => false
    if (!target.isOwnWindow) {
      for (const move of moves) void settleWhenEnded(move, unsettled)
      if (undoText) isUndone = offerUndo(moves, undoText, snoozed)
    }
    const finish = async () => {
      const report = joinReports(await Promise.all(moves.map(({ ended }) => ended)))
      if (undoText && target.isOwnWindow) await handOverUndo(mails, report, undoText, snoozed)
      return report
    }
    const report = await (target.isOwnWindow ? awaitStep(finish()) : finish())
    stayedPids = report.stayedPids
    // What the user has taken back meanwhile has no next try.
    tell(isUndone() ? { ...report, queuedPids: [] } : report)
    if (report.keptPids.length === mails.length && report.fromInbox.length === 0) {
      const count = formatCount(mails.length)
      const message = departure.keptText ?? t('backup.mailImport.skippedCount', { count })
      useToast().add({ type: 'info', message })
    }
  } finally {
    settleLeaving([...unsettled], stayedPids)
  }
}

/** Tells which mails stay in their folders when the others move. */
export function stayingMails({ leads, mails, cameUnread }: CommandTarget): (mail: MailSummary) => boolean {
  const placeOf = (mail: MailSummary) => (liesWithOthers(mail) ? 'others' : roleOf(mail))
  const answered = mails.filter(mail => answeredPids.has(mail.pid) && !STAYING_ROLES.has(placeOf(mail)))
  const leadsByThread = Map.groupBy(leads, lead => lead.thread_id)
  for (const mail of answered) leadsByThread.set(mail.thread_id, [mail])
  return mail => {
    const place = placeOf(mail)
    // The row of a sender stands for several conversations.
    const shown = leadsByThread.get(mail.thread_id) ?? leads
    return cameUnread?.(mail) || (STAYING_ROLES.has(place) && !shown.some(lead => placeOf(lead) === place))
  }
}

/** Each account's mails by themselves: one whose server is slow holds up nobody else's. */
async function settleWhenEnded({ mails, ended }: RunningMove, unsettled: Set<number>): Promise<void> {
  const pids = mails.map(mail => mail.pid).filter(pid => unsettled.delete(pid))
  settleLeaving(pids, (await ended).stayedPids)
}

function runInBatches(
  mails: MailSummary[],
  { batchOf, run }: Departure,
  hiddenPids: ReadonlySet<number>,
): RunningMove[] {
  const batches = [...Map.groupBy(mails, batchOf).values()]
  return batches.map(mails => {
    const runOnceBack = () => {
      // The move that was undone has ended meanwhile, and with it the wait that hid them.
      markLeaving(mails.map(mail => mail.pid).filter(pid => hiddenPids.has(pid)))
      return run(mails)
    }
    const answer = whenBack(mails)?.then(runOnceBack) ?? run(mails)
    return { mails, ended: reportOf([{ mails, answer }]) }
  })
}

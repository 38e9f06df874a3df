/*
 * Moves or copies the selected mails of a page into a folder. Both requests pass through
 * `transfer`, which checks the input, fills gaps from the stored rows and runs the chosen action;
 * an error thrown on the way becomes false. A move answers as soon as it has started and reports
 * through `reportMove` later, while a copy is awaited and its counts decide the answer.
 */
import type { MoveOutcome } from '#main/actions/channels.ts'
import { copyMessagesToMailboxOnce } from '#main/actions/copy/copyMail.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import {
  MOVE_REFUSAL_MESSAGE_KEYS,
  moveLeftOutSentences,
  retryLaterKey,
} from '#main/queue/shared/moveRefusal.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, sendTo } from '#main/runtime/windowEvents.ts'
import type { Page } from '#platform/types.ts'
import type { SelectionItem, SelectionTransfer } from '../channels.ts'
import { inOwnFolders, isMovable, moveItemOf, pidsOf, readSelection, sendToast } from './selectionItems.ts'

/**
 * The shape shared by move and copy, so that `transfer` can run either. The boolean is what the
 * page gets as its answer.
 */
type Transfer = (selection: SelectionItem[], accountId: number, path: string, page: Page) => Promise<boolean>

export const selectionMoveRequests = {
  'message-context-move-selection': ({ page }, request) =>
    guarded(
      'message-context-move-selection failed',
      () => transfer(moveSelectionToMailbox, request, page),
      false,
    ),
  'message-context-copy-selection': ({ page }, request) =>
    guarded(
      'message-context-copy-selection failed',
      () => transfer(copySelectionToMailbox, request, page),
      false,
    ),
} satisfies Handlers

async function transfer(
  run: Transfer,
  { selection, targetAccountId, targetMailboxPath: path }: SelectionTransfer,
  page: Page,
): Promise<boolean> {
  const items = readSelection(selection)
  const accountId = Number(targetAccountId)
  // An empty selection, an account id that is no number or a missing path ends here, without a
  // toast.
  if (items.length === 0 || !Number.isFinite(accountId) || typeof path !== 'string' || !path) return false
  // Gaps are filled before the filter, since an item may become movable only through its row. If
  // nothing remains, the action still runs with an empty list and tells the page so.
  return run(items.map(completed).filter(isMovable), accountId, path, page)
}

/** Takes from the row what the page left out. */
function completed(item: SelectionItem): SelectionItem {
  // The row is read only if the path, the message id or the uid is missing.
  const mail = isMovable(item) && item.uid > 0 ? undefined : getMailForMailPid(item.pid)
  if (!mail) return item
  const mailboxPath = item.mailboxPath || (parseMailboxId(mail.mailbox_id)?.path ?? '')
  // What the page sent wins and the row fills only empty values: a uid of 0 becomes the row's 41,
  // while a uid of 7 stays.
  return { ...item, mailboxPath, uid: item.uid || mail.uid, messageId: item.messageId || mail.message_id }
}

/** Returns once the move has started; the page hears later of the rows that stayed. */
async function moveSelectionToMailbox(
  selection: SelectionItem[],
  accountId: number,
  path: string,
  page: Page,
): Promise<boolean> {
  // Leaves out mails that are already in the target. Account and path must both match, as two
  // accounts can each have a folder of the same name.
  const elsewhere = selection.filter(item => item.mailAccountId !== accountId || item.mailboxPath !== path)
  const items = inOwnFolders('moveSelectionToMailbox', elsewhere)
  // Two reasons lead here. If all mails were in the target already, `elsewhere` is empty and the
  // toast says none was selected; if they have left the folder that the page named, it says the
  // move failed.
  if (items.length === 0) {
    sendToast(
      page,
      'error',
      'mainProcess.toast.moveToFolderTitle',
      `mainProcess.toast.move${elsewhere.length > 0 ? 'Failed' : 'NoneSelected'}`,
    )
    return false
  }
  // Sent before the move starts, so the rows vanish at once; `reportMove` later names those that
  // stayed.
  takeOutOfList(items, page)
  // The asking page is left out of the announcement, as it has just been told to remove the rows.
  const move = () =>
    moveMessagesToMailbox(items.map(moveItemOf), accountId, path, {
      announce: { exceptWebContentsId: page.id },
    })
  // Deliberately not awaited, so the request can answer now. An error becomes `{ ok: false }`, so
  // `reportMove` still runs and names all the mails as having stayed.
  void guarded('moveSelectionToMailbox failed', move, { ok: false }).then(outcome =>
    reportMove(outcome, pidsOf(items), page),
  )
  return true
}

function reportMove(outcome: MoveOutcome, pids: number[], page: Page): void {
  const { ok, refusal, skipped, failedPids = [], queuedPids = [], keptInPlacePids = [] } = outcome
  // After a failure every mail stayed. After a success only the listed ones did: kept [1], failed
  // [2] and queued [3] give [1, 2, 3].
  const stayed = ok ? [...keptInPlacePids, ...failedPids, ...queuedPids] : pids
  if (stayed.length > 0) sendTo(page, 'mail-move-failed', { pids: stayed })

  const title = t('mainProcess.toast.moveToMailboxTitle')
  const leftOut = failedPids.length > 0 ? moveLeftOutSentences(failedPids.length, skipped, t) : []
  if (!ok) {
    // The most exact reason comes first: the refusal, then the sentences about skipped mails. An
    // empty or missing list gives a falsy value, and the general failure text takes over.
    const message = refusal
      ? t(MOVE_REFUSAL_MESSAGE_KEYS[refusal.reason], { account: refusal.accountName })
      : skipped?.length && leftOut.join(' ')
    return sendTo(page, 'show-toast', {
      type: 'error',
      title,
      message: message || t('mainProcess.toast.moveFailed'),
    })
  }
  const count = queuedPids.length
  // Mails that failed and mails queued for a later try share one toast. Those kept in place add no
  // text, so they alone raise no toast.
  const message = [...leftOut, ...(count > 0 ? [t(retryLaterKey(count), { count })] : [])].join(' ')
  if (message) sendTo(page, 'show-toast', { type: 'warning', title, message })
  broadcast('refresh-all-mail-data-from-db')
}

/** True when anything was copied, or may have been. */
async function copySelectionToMailbox(
  selection: SelectionItem[],
  accountId: number,
  path: string,
  page: Page,
): Promise<boolean> {
  const title = 'mainProcess.toast.copyToFolderTitle'
  // Unlike a move, a copy doesn't leave out mails that already lie in the target folder.
  const items = inOwnFolders('copySelectionToMailbox', selection)
  if (items.length === 0) {
    sendToast(
      page,
      'error',
      title,
      `mainProcess.toast.copy${selection.length > 0 ? 'Failed' : 'NoneSelected'}`,
    )
    return false
  }
  const { copied, serverOnly, uncertain, failed, skipped } = await copyMessagesToMailboxOnce(
    items.map(moveItemOf),
    accountId,
    path,
  )
  // Copies that exist only on the server, or are uncertain, cause no refresh by themselves.
  if (copied > 0) broadcast('refresh-all-mail-data-from-db')
  // Each outcome with a count gets its own toast: 3 copied and 1 uncertain give `copySuccessMany`
  // and `copyUncertainOne`.
  for (const [type, outcome, count] of [
    ['success', 'Success', copied],
    ['info', 'ServerOnly', serverOnly],
    ['warning', 'Uncertain', uncertain],
  ] as const) {
    if (count > 0)
      sendToast(page, type, title, `mainProcess.toast.copy${outcome}${count === 1 ? 'One' : 'Many'}`, {
        count,
      })
  }
  // Uncertain copies count as well, so that the answer is false only if nothing can have been
  // copied.
  const isAnyCopied = copied + serverOnly + uncertain > 0
  // Reasons for skipped mails and the failure text are joined into one toast, which is a warning
  // if something was copied and an error if not.
  const problems = bulkSkipSentences(skipped, t)
  if (failed > 0)
    problems.push(t(isAnyCopied ? 'mainProcess.toast.copyPartlyFailed' : 'mainProcess.toast.copyFailed'))
  if (problems.length > 0)
    sendTo(page, 'show-toast', {
      type: isAnyCopied ? 'warning' : 'error',
      title: t(title),
      message: problems.join(' '),
    })
  return isAnyCopied
}

function takeOutOfList(items: SelectionItem[], page: Page): void {
  sendTo(page, 'message-items-removing', { pids: pidsOf(items), force: true, removeFromList: true })
}

/*
 * Answers the pages' requests to flag, read, move, copy, delete and empty mail. Requests that name
 * mails by pid, uid, account and path first pass through admit, which splits them into items to
 * act on and pids to refuse. The action then runs on the admitted items, and the refused pids flow
 * back into the answer, either as failed pids or as a plain false. Moves also widen their items to
 * whole messages and announce themselves with the requesting page's event at hand. Role moves
 * share one path, with the single-mail requests wrapping the list version.
 */
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { moveItemsOf } from '#main/localCopy/mails/mailPlaces.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { historyFromRenderer } from '#main/threads/MoveHistory.ts'
import type { RequestEvent } from '#platform/types.ts'
import type { ActionRequests, RoleMoveAnswer } from './channels.ts'
import { copyMailsToLocalFolder } from './copy/localTransfer.ts'
import { clearDeletedMark } from './delete/DeletedMarkDAO.ts'
import { deleteMails } from './delete/deleteMails.ts'
import { emptySpecialFolders, pidsInSpecialFolders } from './delete/emptyFolders.ts'
import { setFlagColor } from './flags/flagColor.ts'
import {
  getUnreadPids,
  markAllAsReadInAllInboxes,
  markAllAsReadInMailbox,
  markAsUnreadAgain,
} from './flags/markAllRead.ts'
import { writeReadState } from './flags/readState.ts'
import { moveMessagesToInboxMailbox } from './move/inboxMove.ts'
import { announceExceptSender } from './move/MoveAnnouncement.ts'
import { noteRead } from './move/readBeforeMove.ts'
import type { RoleMove } from './move/roleMoves.ts'
import {
  moveMessagesToArchiveMailbox,
  moveMessagesToJunkMailbox,
  moveMessagesToTrashMailbox,
} from './move/roleMoves.ts'
import { moveMessagesToMailbox } from './move/selectionMove.ts'
import { asWholeMessages } from './move/wholeMessages.ts'
import { inOwnFolders } from './ownFolderGuard.ts'

// The one door through which pages change mail. A page has changed what it shows already; the answer only tells it
// which mails to bring back.

type Uids = readonly (number | null)[]

/** The mails of a request that are where the page says, under the uids that their rows hold. Null when there are none. */
function admit(
  label: string,
  pids: readonly number[],
  uids: Uids,
  accounts: number | readonly number[],
  paths: string | readonly string[],
) {
  // Refused pids are worked out by difference: of pids 1, 2 and 3 with items left for 1 and 3, the
  // answer carries 2. Number() lets a pid that arrives as text match the numeric mailPid, while
  // the refused list keeps the form that the page sent.
  const items = inOwnFolders(label, moveItemsOf(pids, uids, accounts, paths))
  const kept = new Set(items.map(item => item.mailPid))
  return items.length > 0 ? { items, refusedPids: pids.filter(pid => !kept.has(Number(pid))) } : null
}

/**
 * Shared by the trash, archive, junk and inbox moves, which differ only in the label and the
 * `move` function passed in. The rest parameters take their order from the trash request, so a
 * request routed here has to list its arguments in that same order.
 */
async function moveToRole(
  label: string,
  move: RoleMove,
  event: RequestEvent,
  ...[pids, uids, _messageIds, accountId, paths, markAsReadFirst, history]: Parameters<
    ActionRequests['move-messages-to-trash-mailbox']
  >
): Promise<RoleMoveAnswer> {
  const mails = admit(label, pids, uids, accountId, paths)
  if (!mails) return false
  const options = {
    markAsReadFirst,
    history: historyFromRenderer(history),
    announce: announceExceptSender(event),
  }
  // The move gets the widened items, but refusedPids still speaks of what the page asked for.
  // readMovedAlong is called only once the move has ended.
  const { items, readMovedAlong } = asWholeMessages(mails.items)
  const { ok, refusal, failedPids = [], ...others } = await move(items, options)
  // A refusal makes up the whole answer; no pid lists go with it.
  if (refusal) return { ok: false, refusal }
  // Mails turned away by admit and mails that the move failed on share one list, since the page
  // has to bring back both.
  const lists = { failedPids: [...mails.refusedPids, ...failedPids], ...others, ...readMovedAlong() }
  // Empty and absent lists are dropped. If nothing remains, the answer is a bare boolean; with one
  // of three mails refused and the others moved, it is `{ ok: false, failedPids: [that pid] }`.
  const named = Object.entries(lists).filter(([, list]) => list?.length)
  const isMoved = ok && mails.refusedPids.length === 0
  return named.length === 0 ? isMoved : { ok: isMoved, ...Object.fromEntries(named) }
}

/**
 * Wraps the single mail in lists of one and cuts the detailed answer down to its `ok`. It passes
 * neither markAsReadFirst nor a history, so both are undefined in moveToRole.
 */
async function moveOneToRole(
  label: string,
  move: RoleMove,
  event: RequestEvent,
  ...[pid, uid, messageId, accountId, path]: Parameters<ActionRequests['move-message-to-trash-mailbox']>
): Promise<boolean> {
  return isOk(await moveToRole(label, move, event, [pid], [uid], [messageId], accountId, [path]))
}

function isOk(answer: RoleMoveAnswer): boolean {
  return typeof answer === 'boolean' ? answer : answer.ok
}

export const actionsSubsystem: Subsystem<ActionRequests> = {
  requests: {
    'set-flag-color-for-mails': (_event, color, uids, pids, accountIds, paths, operation) => {
      // When nothing is admitted, `mails?.` gives undefined, which differs from 0 as well. The one
      // check below thus turns away both an empty and a partial admission, and `mails` is known to
      // be set after it.
      const mails = admit('setFlagColorForMails', pids, uids, accountIds, paths)
      // All or nothing: the page tells the user that the flag was not changed.
      if (mails?.refusedPids.length !== 0) return false
      return setFlagColor(mails.items, operation === 'remove' ? null : normalizeFlagColor(color))
    },
    'set-mails-as-seen-or-unseen': async (_event, state, uids, accountIds, paths, pids) => {
      const mails = admit('setMailsAsSeenOrUnseen', pids, uids, accountIds, paths)
      if (!mails) return false
      // From here on the pids come from the admitted items, as numbers.
      const kept = mails.items.map(item => item.mailPid)
      // Noted before the write is awaited, and only for 'seen'; any other state is written as
      // unread.
      if (state === 'seen') noteRead(kept)
      // The write comes first in the condition, so admitted mails are changed even when others
      // were refused. The answer is then still false.
      return (await writeReadState(kept, state === 'seen')) && mails.refusedPids.length === 0
    },
    'mark-all-as-read-in-mailbox': (_event, accountId, path) => markAllAsReadInMailbox(accountId, path),
    'mark-all-as-read-in-all-inboxes': () => markAllAsReadInAllInboxes(),
    'get-unread-pids': (_event, mailboxIds) => mailboxIds.flatMap(id => getUnreadPids(String(id))),
    'mark-as-unread-again': (_event, pids) => markAsUnreadAgain(pids.map(Number)),

    'move-message-to-trash-mailbox': (...args) =>
      moveOneToRole('moveMessageToTrashMailbox', moveMessagesToTrashMailbox, ...args),
    'move-messages-to-trash-mailbox': (...args) =>
      moveToRole('moveMessagesToTrashMailbox', moveMessagesToTrashMailbox, ...args),
    'move-message-to-archive-mailbox': (...args) =>
      moveOneToRole('moveMessageToArchiveMailbox', moveMessagesToArchiveMailbox, ...args),
    'move-messages-to-archive-mailbox': (...args) =>
      moveToRole('moveMessagesToArchiveMailbox', moveMessagesToArchiveMailbox, ...args),
    'move-message-to-junk-mailbox': (...args) =>
      moveOneToRole('moveMessageToJunkMailbox', moveMessagesToJunkMailbox, ...args),
    'move-messages-to-junk-mailbox': (...args) =>
      moveToRole('moveMessagesToJunkMailbox', moveMessagesToJunkMailbox, ...args),
    'move-messages-to-inbox-mailbox': (...args) =>
      moveToRole('moveMessagesToInboxMailbox', moveMessagesToInboxMailbox, ...args),

    'move-messages-to-mailbox': async (
      event,
      pids,
      uids,
      _messageIds,
      accountIds,
      paths,
      toAccountId,
      toPath,
      history,
    ) => {
      const mails = admit('moveMessagesToMailbox', pids, uids, accountIds, paths)
      if (!mails) return false
      const options = { history: historyFromRenderer(history), announce: announceExceptSender(event) }
      const { items, readMovedAlong } = asWholeMessages(mails.items)
      // Unlike the role moves, this outcome object is added to in place and may itself become the
      // answer.
      const outcome = await moveMessagesToMailbox(items, toAccountId, toPath, options)
      Object.assign(outcome, readMovedAlong())
      // From the trash, a message comes back to all of its folders.
      if (history?.reason === 'undo' && isGmailAccount(toAccountId)) requestAccountSync(toAccountId)
      // Appends to the failures of the move itself. The list is created only when something was
      // refused, because even an empty one would count as named below.
      if (mails.refusedPids.length > 0)
        outcome.failedPids = [...(outcome.failedPids ?? []), ...mails.refusedPids]
      // `ok` alone goes back as a boolean. As soon as one of these fields is set, the page gets
      // the full object, for example when a move succeeded but left some pids queued.
      const { refusal, partial, failedPids, queuedPids, keptInPlacePids, mergedPids, fromInbox } = outcome
      const isNamed =
        refusal || partial || failedPids || queuedPids || keptInPlacePids || mergedPids || fromInbox
      return isNamed ? outcome : outcome.ok
    },
    'copy-mails-to-local-folder': (_event, pids, target, deleteFromSource) =>
      copyMailsToLocalFolder(pids, target, Boolean(deleteFromSource)).catch(error => {
        // A rejected copy is answered as one that copied nothing: all requested pids are returned
        // as kept, so the page can treat it like an ordinary result.
        console.error('copy-mails-to-local-folder failed:', error)
        return { success: false, copiedCount: 0, keptPids: pids, skipped: [], error: errorMessage(error) }
      }),

    'delete-messages-from-mailbox': async (_event, pids, uids, accountId, path) => {
      // True needs three things: some mails were admitted, deleteMails answered 'deleted' for
      // them, and none was refused. With null, deleteMails is not called at all.
      const mails = admit('deleteMessagesFromMailbox', pids, uids, accountId, path)
      return (
        mails !== null && (await deleteMails(mails.items)) === 'deleted' && mails.refusedPids.length === 0
      )
    },
    'pids-in-special-folders': (_event, role, mailboxId) => pidsInSpecialFolders(role, mailboxId),
    'empty-special-folders': (_event, role, mailboxId, agreedPids) =>
      emptySpecialFolders(role, mailboxId, agreedPids),
    'mail:clear-deleted-mark': (_event, pid) =>
      guarded('mail:clear-deleted-mark failed:', () => clearDeletedMark(pid), 'failed' as const),
  },
}

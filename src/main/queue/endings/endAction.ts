import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { endSnooze } from '#main/localCopy/mails/snoozeRows.ts'
import {
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  type QueuedAction,
  SNOOZE_RECONCILIATION_ACTION,
} from '#main/localCopy/queue/actionTypes.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { invalidateQueuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { narrowedTo } from '#main/localCopy/queue/payloads.ts'
import {
  deleteAction,
  failAction,
  findSnoozeLinkedToAction,
  readChainBehind,
} from '#main/localCopy/queue/queueRows.ts'
import {
  clearReplayUidOverridesForAction,
  clearReplayUidOverridesOfMails,
  extractUidReplayTargets,
  forgetUids,
  handoversOf,
} from '#main/localCopy/queue/uidHandover.ts'
import { type EndedMove, type RollbackMode, rollBackEndedMoves, usualRollbackMode } from './moveRollback.ts'
import { announceRowChanges, noRowChanges, type RowChanges } from './rowChanges.ts'

// An action can end for good without reaching the server. What was queued behind it for the same mails counted on
// it and ends too, and every move among them takes its rows back. An action that only ran out of attempts has not
// ended: it holds its mails until the user retries or discards it.

export const PREDECESSOR_DISCARDED = 'dependency: predecessor discarded'
export const PREDECESSOR_RESOLVED = 'dependency: predecessor resolved externally'

interface Ending {
  /** The `last_error` of the actions behind it. */
  reason: string
  /** With it the action stays in the queue as failed, for the user to see; without it, it is deleted. */
  lastError?: string
  /** What becomes of the rows of its own move; null leaves them where they are. */
  mode?: RollbackMode | null
  /** More work for the same transaction. */
  andThen?(changes: RowChanges): void
}

/** All in one transaction, at once: when that throws, nothing has changed. The promise is the announcement. */
export function endAction(action: QueuedAction, ending: Ending): Promise<void> {
  const { reason, lastError, mode = usualRollbackMode(action), andThen } = ending
  const changes = noRowChanges()
  db.transaction(() => {
    const handovers = handoversOf(db, action.id)
    clearReplayUidOverridesForAction(db, action.id)
    if (lastError) failAction(db, action.id, lastError)
    else deleteAction(db, action.id)
    // One that could never run has taken its dependants along already; later ones counted on the present state.
    // Nothing counts on a mark that the user takes back, or on what only takes back a discarded move.
    const isTakenBack =
      action.action_type === 'undelete' ||
      (reason === PREDECESSOR_DISCARDED && isOneOf(FLAG_WRITING_ACTION_TYPES, action.action_type))
    if (!isTakenBack && !isNonRetryableError(action.last_error)) {
      const dragged = cascadeDependencyFailure(action, actionMailPids(action.payload), reason, changes)
      rollBackEndedMoves(
        [...(mode ? [{ action, mode }] : []), ...dragged.moves],
        [...handovers, ...dragged.handovers],
        changes,
      )
    }
    andThen?.(changes)
  })()
  invalidateQueuedMovePidsForSync()
  broadcastQueueStatus()
  return announceRowChanges(changes)
}

/**
 * Ends the actions behind `action` that name one of the mails, and those behind them for any of theirs. They stay as
 * failed, unless another device has deleted or moved their mails: that leaves nothing for the user to do. Returns
 * what `rollBackEndedMoves` needs. An open check of a snooze stays: it needs no uid. So do marks and tags of mails that
 * another device has moved: they follow them.
 */
export function cascadeDependencyFailure(
  action: QueuedAction,
  pids: readonly number[],
  reason: string,
  changes: RowChanges,
) {
  const affected = new Set(pids)
  const ended: number[] = []
  const moves: EndedMove[] = []
  for (const later of readChainBehind(db, action, pids)) {
    const isOpenCheck = later.action_type === SNOOZE_RECONCILIATION_ACTION && later.status === 'failed'
    if (later.status === 'processing' || isOpenCheck || isNonRetryableError(later.last_error)) continue
    const named = actionMailPids(later.payload)
    if (!named.some(pid => affected.has(pid))) continue
    const isMark = isOneOf(FLAG_WRITING_ACTION_TYPES, later.action_type)
    if (reason === PREDECESSOR_RESOLVED && isMark && later.mail_account_id === action.mail_account_id) {
      forgetUids(db, later, affected)
      continue
    }
    // Another device has these mails elsewhere; the others have their way to go.
    const part = reason === PREDECESSOR_RESOLVED && takeOut(later, affected)
    if (part) {
      moves.push({ action: part, mode: usualRollbackMode(later) })
      continue
    }
    for (const pid of named) affected.add(pid)
    failAction(db, later.id, reason)
    ended.push(later.id)
    // Its mail is put back below, and waits for nothing there.
    const snoozeId = findSnoozeLinkedToAction(db, later.id)
    if (snoozeId && endSnooze(snoozeId)) changes.isSnoozeChanged = true
    moves.push({ action: later, mode: usualRollbackMode(later) })
  }
  const handovers = moves.flatMap(({ action }) => {
    const pids = new Set(actionMailPids(action.payload))
    return handoversOf(db, action.id).filter(({ mailPid }) => pids.has(mailPid))
  })
  for (const { action } of moves)
    clearReplayUidOverridesOfMails(db, action.id, actionMailPids(action.payload))
  if (reason === PREDECESSOR_RESOLVED) for (const id of ended) deleteAction(db, id)
  return { moves, handovers }
}

/** What an action was to do with these mails, which it no longer names. Undefined when it names no others. */
export function takeOut(action: QueuedAction, pids: ReadonlySet<number>): QueuedAction | undefined {
  const mails = extractUidReplayTargets(action)
  const indexesOf = (isOut: boolean) =>
    mails.filter(mail => pids.has(mail.mailPid) === isOut).map(mail => mail.index)
  const [out, left] = [indexesOf(true), indexesOf(false)]
  if (out.length === 0 || left.length === 0) return undefined
  const rest = JSON.stringify(narrowedTo(action.payload, left))
  prepared(db, 'UPDATE pending_actions SET payload = ?, revision = revision + 1 WHERE id = ?').run(
    rest,
    action.id,
  )
  return { ...action, payload: narrowedTo(action.payload, out) }
}

import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { deleteMailsByPids } from '#main/intake/rows/MailWriteDAO.ts'
import { MailboxSwitchedError } from '#main/live/UidGenerationGuard.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { requestAccountSync } from '#main/sync/AccountSyncSoon.ts'
import { BackoffManager } from '#main/sync/BackoffManager.ts'
import { networkMonitor } from '#main/sync/NetworkMonitor.ts'
import {
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  type QueuedAction,
  SEEN_AND_FLAG_ACTION_TYPES,
  SNOOZE_RECONCILIATION_ACTION,
} from '../actionTypes.ts'
import { namesOldMailboxUids } from '../endings/moveRollback.ts'
import { announceRowChanges, mailboxIdOf, noRowChanges, type RowChanges } from '../endings/rowChanges.ts'
import { quarantineInvalidAction } from '../endings/sweeps.ts'
import { broadcastQueueStatus, hasUnfinishedLabelAction } from '../OfflineQueueDAO.ts'
import { actionMailPids } from '../PendingFlagActions.ts'
import { crossAccountTargetOf, sourcePathAt } from '../payloads.ts'
import { readAction, readActions } from '../queueRows.ts'
import { replayAction } from '../replay/replayAction.ts'
import type { ReplayResult } from '../replay/replayResult.ts'
import { onlineMoveTouches, requestQueueRunAfterUserWrite, userFlagWriteTouches } from '../UserFlagWrites.ts'
import { bulkPayloadFault } from '../uidHandover.ts'
import { actionsInProgress } from '../WorkInProgress.ts'
import { completeActionWithUidHandover } from './completeAction.ts'
import { handleConflict, MOVE_RESOLVED_EXTERNALLY } from './failedReplay.ts'
import {
  convertMoveToReconciliation,
  markReconciliationUnresolved,
  resolveSnoozeReconciliation,
} from './snoozeReconciliation.ts'

export const REPLAY_TIMEOUT_MS = 60_000
const REPLAYS_IN_RUN = 50

type Outcome = 'done' | 'not-done' | 'network-failure'

let isRunning = false
let needsRerun = false
const accountsToSyncAfterReplay = new Set<number>()
/** Actions whose replay the run has given up on, and that is still going. A second one would copy the mails again. */
const overdue = new Set<number>()

/**
 * Sends the waiting actions to their servers in order, and returns how many are done. Ends at the first network
 * failure. A call during a run returns 0 and causes one more run afterwards.
 */
export async function processQueue(): Promise<number> {
  if (isRunning) {
    needsRerun = true
    return 0
  }
  if (!networkMonitor.isOnline || isLeaving()) return 0
  isRunning = true
  needsRerun = false
  try {
    resetInterruptedActions()
    return await runActions()
  } finally {
    isRunning = false
    for (const accountId of accountsToSyncAfterReplay) requestAccountSync(accountId)
    accountsToSyncAfterReplay.clear()
    if (needsRerun) void guarded('[OfflineQueue] rerun failed:', processQueue)
  }
}

export function isReplayOverdue(actionId: number): boolean {
  return overdue.has(actionId)
}

/** What a crash left claimed keeps its attempt: it may have reached the server. */
export function resetInterruptedActions(): void {
  const atWork = JSON.stringify([...actionsInProgress])
  const interrupted = readActions(
    db,
    `status = 'processing' AND id NOT IN (SELECT value FROM json_each(?))`,
    atWork,
  )
  // An update waits for the write lock even when it finds nothing.
  if (interrupted.length === 0) return
  const changes = noRowChanges()
  db.transaction(() => {
    for (const action of interrupted) {
      prepared(db, `UPDATE pending_actions SET status = 'pending' WHERE id = ?`).run(action.id)
      if (action.action_type === 'delete') dropRowsOfDelete(action, changes)
    }
  })()
  console.info(`[OfflineQueue] Reset ${interrupted.length} interrupted action(s) to pending`)
  void announceRowChanges(changes)
}

/** Online the rows go once the server has answered. Left in the list, a mail could be moved away from its delete. */
function dropRowsOfDelete({ mail_account_id: accountId, payload }: QueuedAction, changes: RowChanges): void {
  const from = { accountId, path: sourcePathAt(payload, 0) }
  const pids = prepared<{ pid: number }>(
    db,
    'SELECT pid FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id = ?',
  )
    .all(JSON.stringify(actionMailPids(payload)), mailboxIdOf(from))
    .map(row => row.pid)
  deleteMailsByPids(pids)
  for (const pid of pids) changes.deleted.push({ pid, from })
}

async function runActions(): Promise<number> {
  const actions = readActions(db)
  if (!actions.some(action => action.status === 'pending')) return 0
  // An action never overtakes an unfinished one of the same mail.
  const heldPids = new Set<number>()
  let replays = 0
  let done = 0
  for (const { id } of actions) {
    // Read again: the user, or the end of an earlier action, may have changed it during a replay.
    const action = readAction(db, id)
    if (!action || isNonRetryableError(action.last_error)) continue
    const pids = actionMailPids(action.payload)
    const fault = action.status === 'pending' && bulkPayloadFault(action)
    if (fault) {
      quarantineInvalidAction(action, fault)
      continue
    }
    let outcome: Outcome = 'not-done'
    if (action.status === 'pending' && !pids.some(pid => heldPids.has(pid)) && !mustWait(action, pids)) {
      replays++
      outcome = await runAction(action)
    }
    if (isLeaving()) return done
    if (outcome === 'done') done++
    else for (const pid of pids) heldPids.add(pid)
    if (outcome === 'network-failure' || replays === REPLAYS_IN_RUN) break
  }
  broadcastQueueStatus()
  return done
}

function mustWait(
  { id, action_type: type, mail_account_id: accountId, payload }: QueuedAction,
  pids: number[],
): boolean {
  if (
    (isOneOf(SEEN_AND_FLAG_ACTION_TYPES, type) && userFlagWriteTouches(pids)) ||
    (isOneOf(FLAG_WRITING_ACTION_TYPES, type) && onlineMoveTouches(pids))
  ) {
    requestQueueRunAfterUserWrite()
    return true
  }
  const accountIds = [accountId, crossAccountTargetOf(payload, accountId) ?? accountId]
  return (
    overdue.has(id) ||
    BackoffManager.isInBackoff(accountId) ||
    accountIds.some(other => isSignInPaused(other)) ||
    (isOneOf(LABEL_ACTION_TYPES, type) && hasUnfinishedLabelAction(accountId, id))
  )
}

/** Call it in the same turn in which the action was read: whoever withdraws or narrows one leaves a claimed one alone. */
async function runAction(action: QueuedAction): Promise<Outcome> {
  const { id, mail_account_id: accountId } = action
  const isCheck = action.action_type === SNOOZE_RECONCILIATION_ACTION
  const claim = `UPDATE pending_actions SET status = 'processing', attempts = attempts + ? WHERE id = ?`
  prepared(db, claim).run(isCheck ? 0 : 1, id)
  if (isCheck) return runLocationCheck(action)

  try {
    return await replayAndComplete(action)
  } catch (error) {
    // The connections were closed under it; the next start goes on.
    if (isLeaving()) return 'not-done'
    if (isNetworkError(error)) {
      giveAttemptBack(id)
      BackoffManager.recordFailure(accountId, errorMessage(error))
      return 'network-failure'
    }
    const claimed = readAction(db, id)
    if (claimed)
      await guarded(`[OfflineQueue] could not end action ${id}:`, () => handleConflict(claimed, error))
    return 'not-done'
  }
}

async function replayAndComplete(action: QueuedAction): Promise<Outcome> {
  const { id, mail_account_id: accountId } = action
  if (namesOldMailboxUids(action)) throw new MailboxSwitchedError(sourcePathAt(action.payload, 0))
  const result = await withReplayTimeout(action)
  if (result.lostPids.length > 0 && convertMoveToReconciliation(action, MOVE_RESOLVED_EXTERNALLY))
    return 'not-done'
  for (const stale of await completeActionWithUidHandover(action, result))
    accountsToSyncAfterReplay.add(stale)
  if (result.leftInSource.length > 0) needsRerun = true
  if (result.rest?.error) throw result.rest.error

  // The first success after the line was down: the account's sync has missed that time too.
  const backoff = BackoffManager.getState(accountId)
  if (backoff && backoff.consecutiveFailures > 0 && backoff.consecutiveSuccesses === 0)
    accountsToSyncAfterReplay.add(accountId)
  BackoffManager.recordSuccess(accountId)
  if (!result.rest) return 'done'
  giveAttemptBack(id)
  needsRerun = true
  return 'not-done'
}

/** What a late replay delivers is dropped; the next try finds on the server what it did. */
function withReplayTimeout(action: QueuedAction): Promise<ReplayResult> {
  const replay = replayAction(action)
  return withTimeout(replay, REPLAY_TIMEOUT_MS, () => {
    overdue.add(action.id)
    void Promise.allSettled([replay]).then(() => overdue.delete(action.id))
    throw new Error('replay timeout')
  })
}

function giveAttemptBack(id: number): void {
  prepared(
    db,
    `UPDATE pending_actions SET status = 'pending', attempts = max(attempts - 1, 0) WHERE id = ?`,
  ).run(id)
}

async function runLocationCheck(action: QueuedAction): Promise<Outcome> {
  const verdict = await guarded(`[OfflineQueue] snooze reconciliation ${action.id} failed:`, () =>
    resolveSnoozeReconciliation(action),
  )
  if (!verdict) markReconciliationUnresolved(action.id, 'reconciliation handler threw')
  if (verdict === 'moves-again') needsRerun = true
  return verdict === 'settled' ? 'done' : 'not-done'
}

import { setImmediate as nextTurn } from 'node:timers/promises'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { ImapConnectUnavailableError } from '#main/connections/leaseErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { certificateProblemOf } from '#main/connections/trust/TlsVerificationError.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { MailboxSwitchedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { partition } from '#main/localCopy/mails/mailPlaces.ts'
import {
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  type QueuedAction,
  SEEN_AND_FLAG_ACTION_TYPES,
  SNOOZE_RECONCILIATION_ACTION,
  TAG_ACTION_TYPES,
} from '#main/localCopy/queue/actionTypes.ts'
import { broadcastQueueStatus, hasUnfinishedLabelAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { crossAccountTargetOf, sourcePathAt } from '#main/localCopy/queue/payloads.ts'
import { failAction, readAction, readActions } from '#main/localCopy/queue/queueRows.ts'
import {
  noteFlagsWritten,
  onlineMoveTouches,
  requestQueueRunAfterUserWrite,
  userFlagWriteTouches,
} from '#main/localCopy/queue/UserFlagWrites.ts'
import { bulkPayloadFault } from '#main/localCopy/queue/uidHandover.ts'
import { finishBeforeExit, isLeaving } from '#main/runtime/exitState.ts'
import { namesOldMailboxUids } from '../endings/moveRollback.ts'
import { replayAction, replayTagActions } from '../replay/replayAction.ts'
import { isOutOfReach, withReplayClient } from '../replay/replayConnection.ts'
import { MOVE_RESOLVED_EXTERNALLY } from '../snoozeLocation.ts'
import { actionsInProgress, endClaimed } from '../WorkInProgress.ts'
import { isAwaitingSync } from './awaitedSyncs.ts'
import { completeActionWithUidHandover } from './completeAction.ts'
import { giveAttemptBack, handleConflict } from './failedReplay.ts'
import { finishRows } from './interruptedRows.ts'
import { letsMoveGoFirst } from './marksBehindMoves.ts'
import {
  convertMoveToReconciliation,
  endSnoozesOfMailsElsewhere,
  markReconciliationUnresolved,
  resolveSnoozeReconciliation,
} from './snoozeReconciliation.ts'

/** How many actions are read before the windows get a turn. */
const ACTIONS_IN_TURN = 100
const QUEUE_HEAD_START_MS = 10_000

/**
 * The actions of one account, or of its moves into one other account. Each lane goes at its own pace: a server that
 * is slow or does not answer holds up what needs it, and nothing else.
 */
interface Lane {
  key: string
  accountIds: number[]
  actionIds: number[]
}

const busyLanes = new Map<string, LaneRun>()
/** Lanes that wait for an action of another one that names the same mail. */
const lanesBehindOthers = new Set<string>()

/**
 * Sends the waiting actions to their servers, those of each account in order, and returns how many are done. A lane
 * that is running already is not waited for, and runs once more afterwards.
 */
export function processQueue(): Promise<number> {
  return runLanes(() => true)
}

/** For a sync that had better find the server up to date. It does not wait long for one that is slow or gone. */
export async function letQueueGoFirst(): Promise<void> {
  await withTimeout(processQueue(), QUEUE_HEAD_START_MS, () => {})
}

async function runLanes(isWanted: (lane: Lane) => boolean): Promise<number> {
  if (!networkMonitor.isOnline || isLeaving()) return 0
  resetInterruptedActions()
  await guarded('[OfflineQueue] could not end snoozes of mails that are elsewhere:', () =>
    endSnoozesOfMailsElsewhere(processQueue),
  )
  const { lanes, actionsOfMail } = await readQueue()
  const counts = await Promise.all(lanes.filter(isWanted).map(lane => runLane(lane, actionsOfMail)))
  return counts.reduce((sum, count) => sum + count, 0)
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
  db.transaction(() => {
    for (const { id } of interrupted)
      prepared(db, `UPDATE pending_actions SET status = 'pending' WHERE id = ?`).run(id)
  })()
  console.info(`[OfflineQueue] Reset ${interrupted.length} interrupted action(s) to pending`)
  // The next start no longer finds them interrupted.
  rowsFinished = finishBeforeExit(finishRows(interrupted))
}

let rowsFinished: Promise<unknown> = Promise.resolve()

/** For what would otherwise move the same rows at the same time. */
export const interruptedRowsFinished = () => rowsFinished

/** By mail: the actions that name it, in order. An action never overtakes an unfinished one of the same mail. */
type ActionsOfMail = Map<number, number[]>

async function readQueue(): Promise<{ lanes: Lane[]; actionsOfMail: ActionsOfMail }> {
  const lanes = new Map<string, Lane>()
  const actionsOfMail: ActionsOfMail = new Map()
  const ids = prepared<{ id: number }>(db, 'SELECT id FROM pending_actions ORDER BY created_at, id').all()
  for (const [index, { id }] of ids.entries()) {
    if (index % ACTIONS_IN_TURN === ACTIONS_IN_TURN - 1) await nextTurn()
    const action = readAction(db, id)
    if (!action || isNonRetryableError(action.last_error)) continue
    const fault = action.status === 'pending' && bulkPayloadFault(action)
    if (fault) {
      // Unlike an ending it drags nothing along, and it costs no attempt: nothing was tried.
      failAction(db, id, fault)
      console.warn(`[OfflineQueue] Action ${id} (${action.action_type}) quarantined: ${fault}`)
      broadcastQueueStatus()
      continue
    }
    for (const pid of actionMailPids(action.payload)) {
      const others = actionsOfMail.get(pid)
      if (others) others.push(id)
      else actionsOfMail.set(pid, [id])
    }
    if (action.status !== 'pending') continue
    const accountIds = accountsOf(action)
    const key = accountIds.join('>')
    if (!lanes.has(key)) lanes.set(key, { key, accountIds, actionIds: [] })
    lanes.get(key)!.actionIds.push(id)
  }
  return { lanes: [...lanes.values()], actionsOfMail }
}

function accountsOf({ mail_account_id: accountId, payload }: QueuedAction): number[] {
  const target = crossAccountTargetOf(payload, accountId)
  return target ? [accountId, target] : [accountId]
}

async function runLane(lane: Lane, actionsOfMail: ActionsOfMail): Promise<number> {
  const earlier = busyLanes.get(lane.key)
  if (earlier) {
    // There may be work that it does not know of.
    earlier.isToRepeat = true
    return 0
  }
  const run: LaneRun = { isToRepeat: false, staleAccounts: new Set() }
  busyLanes.set(lane.key, run)
  let done = 0
  let isConnected = false
  const tried = new Set<number>()
  try {
    for (const [index, id] of lane.actionIds.entries()) {
      if (index % ACTIONS_IN_TURN === ACTIONS_IN_TURN - 1) await nextTurn()
      if (isLeaving() || lane.accountIds.some(isPaused)) break
      if (tried.has(id)) continue
      let action = readyAction(id, lane, actionsOfMail)
      if (action && !isConnected) {
        isConnected = await connectsTo(lane)
        if (!isConnected) break
        action = readyAction(id, lane, actionsOfMail)
      }
      if (!action) continue
      const others = lane.actionIds.slice(index + 1, index + ACTIONS_IN_TURN)
      const actions = [
        action,
        ...alikeAmong(others, action, other => readyAction(other, lane, actionsOfMail)),
      ]
      for (const { id } of actions) tried.add(id)
      done += await runActions(actions, run)
    }
  } finally {
    busyLanes.delete(lane.key)
    broadcastQueueStatus()
    for (const accountId of run.staleAccounts) requestAccountSync(accountId)
    // What a move into another account has left behind is deleted in its own.
    const next = new Set(run.isToRepeat ? [lane.key, String(lane.accountIds[0])] : [])
    if (done > 0) {
      for (const key of lanesBehindOthers) next.add(key)
      lanesBehindOthers.clear()
    }
    if (next.size > 0)
      void guarded('[OfflineQueue] rerun failed:', () => runLanes(({ key }) => next.has(key)))
  }
  return done
}

/** Reads it again: the user, or the end of an earlier action, may have changed it meanwhile. */
function readyAction(id: number, lane: Lane, actionsOfMail: ActionsOfMail): QueuedAction | undefined {
  const action = readAction(db, id)
  if (action?.status !== 'pending' || isNonRetryableError(action.last_error)) return undefined
  return isAwaitingSync(id) ||
    letsMoveGoFirst(action) ||
    mustWait(action) ||
    isBehindAnother(action, lane, actionsOfMail)
    ? undefined
    : action
}

/**
 * Nothing is claimed before: what waits for a server that does not answer can still be taken back. What else may be wrong
 * with an account, its actions find out.
 */
async function connectsTo({ accountIds }: Lane): Promise<boolean> {
  for (const accountId of accountIds) {
    try {
      await withReplayClient(accountId, async () => {})
    } catch (error) {
      if (!(error instanceof ImapConnectUnavailableError)) continue
      // The account's sync tells the user of a refused certificate, and in a back-off there is none.
      if (!isLeaving() && !certificateProblemOf(error))
        BackoffManager.recordFailure(accountId, errorMessage(error))
      return false
    }
  }
  return true
}

function isPaused(accountId: number): boolean {
  return BackoffManager.isInBackoff(accountId) || isSignInPaused(accountId)
}

function mustWait({ id, action_type: type, mail_account_id: accountId, payload }: QueuedAction): boolean {
  const pids = actionMailPids(payload)
  if (
    (isOneOf(SEEN_AND_FLAG_ACTION_TYPES, type) && userFlagWriteTouches(pids)) ||
    (isOneOf(FLAG_WRITING_ACTION_TYPES, type) && onlineMoveTouches(pids))
  ) {
    requestQueueRunAfterUserWrite()
    return true
  }
  return isOneOf(LABEL_ACTION_TYPES, type) && hasUnfinishedLabelAction(accountId, id)
}

function isBehindAnother(action: QueuedAction, lane: Lane, actionsOfMail: ActionsOfMail): boolean {
  const pids = new Set(actionMailPids(action.payload))
  const earlier = new Set<number>()
  for (const pid of pids) {
    const ids = actionsOfMail.get(pid) ?? []
    for (const id of ids.slice(0, ids.indexOf(action.id))) earlier.add(id)
  }
  for (const id of earlier) {
    const other = readAction(db, id)
    if (!other || isNonRetryableError(other.last_error)) continue
    if (!actionMailPids(other.payload).some(pid => pids.has(pid))) continue
    if (letsMoveGoFirst(other)) {
      // Its turn comes as soon as the move is done.
      lanesBehindOthers.add(lane.key)
      continue
    }
    if (accountsOf(other).join('>') !== lane.key) lanesBehindOthers.add(lane.key)
    // One that the user's own write sends ends without the queue.
    if (other.status === 'processing' && userFlagWriteTouches(pids)) requestQueueRunAfterUserWrite()
    return true
  }
  return false
}

/** What a run of a lane leaves to do. */
interface LaneRun {
  isToRepeat: boolean
  /** Accounts to sync. */
  staleAccounts: Set<number>
}

/** The server takes a tag for many mails at once, and each has an action of its own. */
function alikeAmong(
  ids: readonly number[],
  first: QueuedAction,
  readyAction: (id: number) => QueuedAction | undefined,
): QueuedAction[] {
  if (!isOneOf(TAG_ACTION_TYPES, first.action_type)) return []
  const tagOf = ({ action_type, payload: { tag_id, keywords } }: QueuedAction) =>
    JSON.stringify([action_type, tag_id, keywords])
  return ids
    .flatMap(id => readyAction(id) ?? [])
    .filter(action => tagOf(action) === tagOf(first) && !namesOldMailboxUids(action))
}

/**
 * One action, or those of one tag. Call it in the same turn in which they were read: whoever withdraws or narrows one
 * leaves a claimed one alone. Returns how many are done.
 */
async function runActions(actions: readonly QueuedAction[], run: LaneRun): Promise<number> {
  const [action] = actions as [QueuedAction]
  const isCheck = action.action_type === SNOOZE_RECONCILIATION_ACTION
  const claim = `UPDATE pending_actions SET status = 'processing', attempts = attempts + ? WHERE id = ?`
  db.transaction(() => {
    for (const { id } of actions) prepared(db, claim).run(isCheck ? 0 : 1, id)
  })()
  for (const { id } of actions) actionsInProgress.add(id)
  try {
    if (isCheck) return Number(await runLocationCheck(action, run))
    if (namesOldMailboxUids(action)) throw new MailboxSwitchedError(sourcePathAt(action.payload, 0))
    return await (isOneOf(TAG_ACTION_TYPES, action.action_type)
      ? sendTags(actions, run)
      : replayAndComplete(action, run))
  } catch (error) {
    await endFailed(actions, error)
    return 0
  } finally {
    for (const { id } of actions) actionsInProgress.delete(id)
  }
}

async function endFailed(actions: readonly QueuedAction[], error: unknown): Promise<void> {
  // The connections were closed under it; the next start goes on.
  if (isLeaving()) return
  for (const [index, { id }] of actions.entries()) {
    const claimed = readAction(db, id)
    if (!claimed) continue
    // The account gets one pause, not one for each.
    if (index > 0 && isOutOfReach(error)) giveAttemptBack(id)
    else
      await guarded(`[OfflineQueue] could not end action ${id}:`, () =>
        handleConflict(claimed, error, processQueue),
      )
  }
}

async function sendTags(actions: readonly QueuedAction[], run: LaneRun): Promise<number> {
  const accountId = actions[0]!.mail_account_id
  const { failures, hasMoved } = await replayTagActions(actions)
  if (hasMoved) run.staleAccounts.add(accountId)
  const [failed, sent] = partition(actions, action => failures.has(action.id))
  await endClaimed(sent.map(action => action.id))
  noteFlagsWritten(sent.flatMap(action => actionMailPids(action.payload)))
  for (const [error, ofError] of Map.groupBy(failed, action => failures.get(action.id)))
    await endFailed(ofError, error)
  if (sent.length > 0) noteAnswer(accountId, run)
  return sent.length
}

async function replayAndComplete(action: QueuedAction, run: LaneRun): Promise<number> {
  const result = await replayAction(action)
  if (result.lostPids.length > 0 && convertMoveToReconciliation(action, MOVE_RESOLVED_EXTERNALLY)) return 0
  for (const stale of await completeActionWithUidHandover(action, result)) run.staleAccounts.add(stale)
  if (result.leftInSource.length > 0) run.isToRepeat = true
  if (result.rest?.error) throw result.rest.error
  noteAnswer(action.mail_account_id, run)
  if (!result.rest) return 1
  giveAttemptBack(action.id)
  run.isToRepeat = true
  return 0
}

function noteAnswer(accountId: number, run: LaneRun): void {
  // The first success after the line was down: the account's sync has missed that time too.
  const backoff = BackoffManager.getState(accountId)
  if (backoff && backoff.consecutiveFailures > 0 && backoff.consecutiveSuccesses === 0)
    run.staleAccounts.add(accountId)
  BackoffManager.recordSuccess(accountId)
}

async function runLocationCheck(action: QueuedAction, run: LaneRun): Promise<boolean> {
  const verdict = await guarded(`[OfflineQueue] snooze reconciliation ${action.id} failed:`, () =>
    resolveSnoozeReconciliation(action),
  )
  if (!verdict) markReconciliationUnresolved(action.id, 'reconciliation handler threw')
  if (verdict === 'moves-again') run.isToRepeat = true
  return verdict === 'settled'
}

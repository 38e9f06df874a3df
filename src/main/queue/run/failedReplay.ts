import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { describeImapRefusal, isMissingMessageError, isPassingRefusal } from '#main/connections/imapErrors.ts'
import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { ImapAccountUnusableError, isPermanentLeaseFailure } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import {
  MAILBOX_SWITCH_DEPENDENCY,
  mailboxSwitchFailure,
  UID_GENERATION_DEPENDENCY,
  uidGenerationFailure,
} from '#main/localCopy/folders/UidGenerationFailure.ts'
import {
  MailboxSwitchedError,
  UidGenerationChangedError,
} from '#main/localCopy/folders/UidGenerationGuard.ts'
import { markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { FLAG_WRITING_ACTION_TYPES, isOneOf, type QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { crossAccountTargetOf } from '#main/localCopy/queue/payloads.ts'
import { deleteAction, failAction, findSnoozeLinkedToAction } from '#main/localCopy/queue/queueRows.ts'
import { extractUidReplayTargets } from '#main/localCopy/queue/uidHandover.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { endAction, PREDECESSOR_RESOLVED } from '../endings/endAction.ts'
import { settleIfTargetUnavailable } from '../endings/sweeps.ts'
import { explainRefusal } from '../refusalNotice.ts'
import { accountBehindFailure, ReplayLockBusyError } from '../replay/replayConnection.ts'
import { MailsNotFoundError } from '../replay/replayResult.ts'
import { MOVE_RESOLVED_EXTERNALLY } from '../snoozeLocation.ts'
import { syncSince } from './awaitedSyncs.ts'
import { letMoveGoFirst } from './marksBehindMoves.ts'
import { convertMoveToReconciliation } from './snoozeReconciliation.ts'

const LONGEST_PUT_OFF_MS = 24 * 60 * 60_000

/**
 * Decides what becomes of a claimed action whose replay failed. Only what the server says about the change itself
 * costs an attempt: an account that can't be reached or is too busy, for however long, has refused nothing.
 */
export async function handleConflict(
  action: QueuedAction,
  error: unknown,
  runQueue: () => unknown,
): Promise<void> {
  if (isAboutPlaces(action, error)) {
    if (error instanceof UidGenerationChangedError)
      markUidRemapPending([formatMailboxId(error.path, action.mail_account_id)])
    // The wait costs no attempt: the app may be closed before a long sync ends, time and again.
    const sync = syncSince(action, runQueue)
    if (sync === 'awaited') return giveAttemptBack(action.id)
    if (error instanceof MailsNotFoundError) {
      if (letMoveGoFirst(action)) return giveAttemptBack(action.id)
      return sync === 'synced' ? endForDeletedMails(action) : giveUp(action, errorMessage(error))
    }
  }
  if (error instanceof UidGenerationChangedError) return endOnUidGenerationChange(action, error)
  if (error instanceof ImapAccountUnusableError && (await settleIfTargetUnavailable(action))) return
  if (error instanceof ReplayLockBusyError) return giveAttemptBack(action.id)
  const unreachable = accountBehindFailure(error) ?? (isNetworkError(error) ? action.mail_account_id : null)
  if (unreachable) {
    giveAttemptBack(action.id)
    // A refused sign-in has a pause of its own, and the outgoing server may still let the user in.
    if (!isPermanentLeaseFailure(String(fieldsOf(error).reason)))
      BackoffManager.recordFailure(unreachable, errorMessage(error))
    return
  }

  // Only the server's own words count, and only for a single mail: of several, the others are still owed.
  const refusal = describeImapRefusal(error)
  if (isMissingMessageError({ responseText: refusal }) && extractUidReplayTargets(action).length === 1)
    return endForMissingMail(action)
  const message = refusal || errorMessage(error)
  const isPassing = isPassingRefusal(error) && !isPutOffForGood(action)
  if (isPassing) giveAttemptBack(action.id)
  if (isPassing || action.attempts < action.max_attempts) return leaveForNextRun(action, message)
  giveUp(action, message)
  // Between two accounts the source refuses the delete, and the target the rest.
  const isDelete = error instanceof ImapCommandRejectedError && error.operation === 'delete'
  const target = isDelete ? null : crossAccountTargetOf(action.payload, action.mail_account_id)
  explainRefusal(target ?? action.mail_account_id, error)
}

/** A sync finds the mails of a mark or tag again, unless they are gone. */
function isAboutPlaces({ action_type: type }: QueuedAction, error: unknown): boolean {
  if (error instanceof MailsNotFoundError) return true
  const isRenumbered = error instanceof UidGenerationChangedError && !(error instanceof MailboxSwitchedError)
  return isRenumbered && isOneOf(FLAG_WRITING_ACTION_TYPES, type)
}

/** Nothing is left to mark, and what waits behind it finds that out by itself. */
function endForDeletedMails({ id, action_type }: QueuedAction): void {
  console.info(`[OfflineQueue] Action ${id} (${action_type}): another device has deleted its mails`)
  deleteAction(db, id)
}

/** Its numbers could name other mails now, so it is never sent (RFC 4549). */
async function endOnUidGenerationChange(
  action: QueuedAction,
  error: UidGenerationChangedError,
): Promise<void> {
  console.warn(
    `[OfflineQueue] Action ${action.id} (${action.action_type}) refused, nothing sent: ${error.message}`,
  )
  const isSwitch = error instanceof MailboxSwitchedError
  if (!convertMoveToReconciliation(action, 'folder renumbered on the server'))
    await endAction(action, {
      reason: isSwitch ? MAILBOX_SWITCH_DEPENDENCY : UID_GENERATION_DEPENDENCY,
      lastError: isSwitch ? mailboxSwitchFailure(error.path) : uidGenerationFailure(error.path),
    })
  // Only now: the rows are back under their old numbers, which a sync that is under way may have given to other mails.
  if (!isSwitch) requestUidRemapSync(action.mail_account_id, error.path, { notify: false })
}

async function endForMissingMail(action: QueuedAction): Promise<void> {
  if (convertMoveToReconciliation(action, MOVE_RESOLVED_EXTERNALLY)) return
  console.info(
    `[OfflineQueue] Action ${action.id} (${action.action_type}) resolved: mail no longer on server`,
  )
  const otherAccount = crossAccountTargetOf(action.payload, action.mail_account_id)
  await endAction(action, { reason: PREDECESSOR_RESOLVED, mode: otherAccount ? null : 'restore' })
  requestAccountSync(otherAccount ?? action.mail_account_id)
}

export function giveAttemptBack(id: number): void {
  prepared(
    db,
    `UPDATE pending_actions SET status = 'pending', attempts = max(attempts - 1, 0) WHERE id = ?`,
  ).run(id)
}

/** A server that has said "later" for so long means never. */
const isPutOffForGood = ({ processed_at: since }: QueuedAction) =>
  since !== null && wallAgeMs(since) > LONGEST_PUT_OFF_MS

function leaveForNextRun({ id }: QueuedAction, message: string): void {
  const sql = `UPDATE pending_actions SET status = 'pending', last_error = ?, processed_at = ifnull(processed_at, ?)
    WHERE id = ?`
  prepared(db, sql).run(message, Date.now(), id)
}

function giveUp({ id, action_type, attempts }: QueuedAction, message: string): void {
  failAction(db, id, message)
  console.warn(`[OfflineQueue] Action ${id} (${action_type}) failed after ${attempts} attempts: ${message}`)
  if (findSnoozeLinkedToAction(db, id)) broadcast('snooze-state-changed')
}

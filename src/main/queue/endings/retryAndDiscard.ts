import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import {
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  QUEUED_MOVE_TYPES,
  type QueuedAction,
  SNOOZE_RECONCILIATION_ACTION,
  UID_REWRITING_ACTION_TYPES,
} from '#main/localCopy/queue/actionTypes.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import {
  broadcastQueueStatus,
  enqueueAction,
  setNewestPidOfAction,
} from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { crossAccountTargetOf } from '#main/localCopy/queue/payloads.ts'
import {
  findSnoozeLinkedToAction,
  readAction,
  readActions,
  rewriteAction,
} from '#main/localCopy/queue/queueRows.ts'
import { type ReplayTarget, resolveReplayUids } from '#main/localCopy/queue/uidHandover.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import type { QueueAnswer } from '../channels.ts'
import { identityOfPid } from '../IdentityMetadataCarry.ts'
import { hasPendingAppend } from '../PendingAppends.ts'
import { processQueue } from '../run/processQueue.ts'
import { asLocationCheck, deleteSnooze } from '../run/snoozeReconciliation.ts'
import { endAction, PREDECESSOR_DISCARDED } from './endAction.ts'
import { targetOfMove } from './moveRollback.ts'

const BUSY: QueueAnswer = { ok: false, busy: true }

export function retryAction(id: number): QueueAnswer {
  const action = readAction(db, id)
  if (action?.action_type === SNOOZE_RECONCILIATION_ACTION && action.status === 'processing') return BUSY
  if (action?.status !== 'failed') return runAgain()
  return isNonRetryableError(action.last_error) ? { ok: false } : runAgain(action)
}

export function retryAllActions(): QueueAnswer {
  const failed = readActions(db, `status = 'failed'`).filter(
    action => !isNonRetryableError(action.last_error),
  )
  db.transaction(() => {
    for (const action of failed) rewriteAction(db, action)
  })()
  if (failed.some(action => findSnoozeLinkedToAction(db, action.id))) broadcast('snooze-state-changed')
  return runAgain()
}

/** "wake": the mail of a snooze that is over now shows where it never left, as if it were back. */
export async function discardAction(
  id: number,
  intent: 'discard' | 'wake' = 'discard',
): Promise<QueueAnswer> {
  const action = readAction(db, id)
  if (!action) return { ok: true }
  const type = action.action_type
  const isRunning = action.status === 'processing'
  if (isRunning && isOneOf([...UID_REWRITING_ACTION_TYPES, ...LABEL_ACTION_TYPES], type)) return BUSY

  // Whether the move of a snooze that may have reached the server can be taken back, only the server knows.
  const snoozeId = findSnoozeLinkedToAction(db, id)
  const isCheck = type === SNOOZE_RECONCILIATION_ACTION
  if (isCheck && action.status === 'pending') return BUSY
  if (isCheck || (snoozeId && (action.attempts > 0 || action.status === 'failed'))) {
    const check = isCheck ? action : asLocationCheck(action)
    return runAgain({ ...check, payload: { ...check.payload, intent } })
  }

  const mails = isOneOf(['delete', ...QUEUED_MOVE_TYPES], type) ? resolveReplayUids(db, action) : []
  let hasQueued = false
  const discard = async () => {
    await endAction(action, {
      reason: PREDECESSOR_DISCARDED,
      andThen(changes) {
        deleteSnooze(snoozeId, changes)
        hasQueued = takeBackOnServer(action, mails)
      },
    })
    return true
  }
  if (!(await guarded('[OfflineQueue] could not roll back a discarded move:', discard, false))) return BUSY
  void guarded('[OfflineQueue] could not follow the server after a discard:', async () => {
    if (hasQueued) await processQueue()
    followServerAgain(action)
  })
  return { ok: true }
}

/**
 * A try that lost its answer may have marked them, and another program's EXPUNGE would take them. On a server without
 * MOVE, or on its way to another one, a move marks them too, after it has put copies into its target.
 */
export function takeBackOnServer(action: QueuedAction, mails: readonly ReplayTarget[]): boolean {
  // Behind an earlier move it was never tried. Without a pid it is the copy that a move left behind, and the mail itself lies elsewhere.
  const stillMoving = pidsWithUnfinishedMoves(
    db,
    mails.map(mail => mail.mailPid),
  )
  const saved = mails.filter(mail => mail.mailPid > 0 && !stillMoving.has(mail.mailPid))
  for (const [mailboxPath, group] of Map.groupBy(saved, mail => mail.mailboxPath)) {
    const payloadOf = (part: readonly ReplayTarget[]) => ({
      mailUids: part.map(mail => mail.uid),
      mailPids: part.map(mail => mail.mailPid),
      mailbox_path: mailboxPath,
      mailUidValidities: part.map(mail => mail.uidValidity),
    })
    enqueueAction('undelete', action.mail_account_id, payloadOf(group))
    const copied = group.filter(mail => mayHaveLeftCopy(action, mail))
    if (copied.length === 0) continue
    const { target_mailbox_path, to_mail_account_id } = action.payload
    const payload = { ...payloadOf(copied), target_mailbox_path, to_mail_account_id }
    const id = enqueueAction('undelete', action.mail_account_id, payload)
    // A copy is younger than the move, not than this action.
    setNewestPidOfAction(id, action.newest_mail_pid)
  }
  return saved.length > 0
}

/** Between accounts each APPEND leaves a note until the move is done. */
function mayHaveLeftCopy(action: QueuedAction, { mailPid }: ReplayTarget): boolean {
  const target = targetOfMove(action)
  if (!target || target.accountId === action.mail_account_id) return target !== null
  return hasPendingAppend(db, target.accountId, target.path, identityOfPid(db, mailPid))
}

function runAgain(action?: QueuedAction): QueueAnswer {
  if (action) rewriteAction(db, action)
  broadcastQueueStatus()
  if (action && findSnoozeLinkedToAction(db, action.id)) broadcast('snooze-state-changed')
  void guarded('[OfflineQueue] Retry processing failed:', processQueue)
  return { ok: true }
}

/**
 * The rows still show what the action wrote locally, and a try that lost its answer may have reached the server.
 * While it waited, the sync passed over the flags of its mails and does not ask for them again by itself.
 */
function followServerAgain({ action_type, mail_account_id, payload }: QueuedAction): void {
  const accountIds = new Set([
    mail_account_id,
    crossAccountTargetOf(payload, mail_account_id) ?? mail_account_id,
  ])
  if (isOneOf(FLAG_WRITING_ACTION_TYPES, action_type)) {
    const copies = prepared<{ pid: number; accountId: number; mailboxId: string }>(
      db,
      `
      SELECT pid, mail_account_id AS accountId, mailbox_id AS mailboxId FROM mails
      WHERE pid IN (SELECT value FROM json_each(?)) AND +uid > 0
    `,
    ).all(JSON.stringify(actionMailPids(payload)))
    for (const { pid, ...copy } of copies) {
      requestRefetch(pid, copy)
      accountIds.add(copy.accountId)
    }
  }
  for (const accountId of accountIds) requestAccountSync(accountId)
}

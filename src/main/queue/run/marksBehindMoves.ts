import { db } from '#main/database/sqliteDatabase.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { isOneOf, QUEUED_MOVE_TYPES, type QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { crossAccountTargetOf } from '#main/localCopy/queue/payloads.ts'
import { readActionsBehindFor } from '#main/localCopy/queue/queueRows.ts'

// Another device may have moved a mail to where a queued move is to take it. No row tells of that: the mail's own one
// lies there already. The move finds the mail, so a mark that did not find it lets the move go first.

/** By action. After a restart a mark looks for its mails once more. */
const givingWay = new Set<number>()

/** False when no queued move can find its mails. */
export function letMoveGoFirst(mark: QueuedAction): boolean {
  if (!isBeforeMove(mark)) return false
  givingWay.add(mark.id)
  return true
}

/** Until the move has ended. Meanwhile the mark holds up nothing. */
export function letsMoveGoFirst(action: QueuedAction): boolean {
  return givingWay.has(action.id) && isBeforeMove(action)
}

function isBeforeMove(action: QueuedAction): boolean {
  const move = readActionsBehindFor(db, action, actionMailPids(action.payload)).find(
    other => isOneOf(QUEUED_MOVE_TYPES, other.action_type) && !isNonRetryableError(other.last_error),
  )
  // In another account the mark would not reach its mail.
  return (
    move?.mail_account_id === action.mail_account_id &&
    !crossAccountTargetOf(move.payload, move.mail_account_id)
  )
}

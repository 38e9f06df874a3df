import { setTimeout as sleep } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { mailboxIdOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { QUEUED_MOVE_TYPES, sqlListOf } from '#main/localCopy/queue/actionTypes.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { invalidateQueuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { deleteAction, readActionsFor } from '#main/localCopy/queue/queueRows.ts'
import { resolveReplayUids } from '#main/localCopy/queue/uidHandover.ts'
import { processQueue } from '../run/processQueue.ts'
import { takeOut } from './endAction.ts'
import { targetOfMove } from './moveRollback.ts'
import { takeBackOnServer } from './retryAndDiscard.ts'

const LONGEST_TRY_MS = 60_000
const LOOK_AGAIN_MS = 200

/**
 * Takes the last move of each mail out of the queue, unless the mail's row is in its target. What waits behind it holds.
 * One that is being sent right now has to end first: the server may refuse it again, and the next try would come. Returns
 * the mails for which that takes too long.
 */
export async function withdrawMoves(pids: readonly number[]): Promise<number[]> {
  const giveUpAt = performance.now() + LONGEST_TRY_MS
  let sending = withdrawWaitingMoves(pids)
  while (sending.length > 0 && performance.now() < giveUpAt) {
    await sleep(LOOK_AGAIN_MS)
    sending = withdrawWaitingMoves(sending)
  }
  return sending
}

/** Returns the mails whose move is being sent. */
function withdrawWaitingMoves(pids: readonly number[]): number[] {
  const places = new Map(readPlaces(pids).map(mail => [mail.pid, mail.mailboxId]))
  const sending: number[] = []
  let hasQueued = false
  db.transaction(() => {
    const isMove = `action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)})`
    for (const move of readActionsFor(db, pids, isMove).reverse()) {
      const target = targetOfMove(move)
      const named = actionMailPids(move.payload).filter(pid => places.has(pid))
      const leaving = new Set(named.filter(pid => target && places.get(pid) !== mailboxIdOf(target)))
      for (const pid of named) places.delete(pid)
      if (leaving.size === 0) continue
      if (move.status === 'processing') {
        sending.push(...leaving)
        continue
      }
      const withdrawn = takeOut(move, leaving) ?? move
      const mails = resolveReplayUids(db, withdrawn)
      if (withdrawn === move) deleteAction(db, move.id)
      if (takeBackOnServer(withdrawn, mails)) hasQueued = true
    }
  })()
  invalidateQueuedMovePidsForSync()
  broadcastQueueStatus()
  if (hasQueued) void guarded('[OfflineQueue] processing after an undo failed:', processQueue)
  return sending
}

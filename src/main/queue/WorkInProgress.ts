import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { broadcastQueueStatus } from './OfflineQueueDAO.ts'
import { invalidateQueuedMovePidsForSync } from './PendingMoveActions.ts'
import { deleteAction } from './queueRows.ts'

const SET_STATUS = 'UPDATE pending_actions SET status = ? WHERE id = ?'

/** Claimed, but not interrupted: their callers are at work on them. */
export const actionsInProgress = new Set<number>()

/**
 * A move in two steps leaves the mail in both folders when the app ends between them. So the queue gets the work
 * beforehand, as an action that the caller has claimed: the next start finds it interrupted and finishes it.
 */
export class WorkInProgress {
  readonly #actionId: number

  constructor(enqueue: () => number) {
    this.#actionId = db.transaction(() => {
      const actionId = enqueue()
      prepared(db, SET_STATUS).run('processing', actionId)
      return actionId
    })()
    actionsInProgress.add(this.#actionId)
  }

  /** The work is done, or nothing of it happened. */
  end(): void {
    actionsInProgress.delete(this.#actionId)
    deleteAction(db, this.#actionId)
    invalidateQueuedMovePidsForSync()
  }

  /** The queue is to finish it. */
  leaveToQueue(): void {
    actionsInProgress.delete(this.#actionId)
    prepared(db, SET_STATUS).run('pending', this.#actionId)
    broadcastQueueStatus()
  }
}

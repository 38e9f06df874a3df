import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { RunResult, Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { invalidateQueuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { narrowedTo } from '#main/localCopy/queue/payloads.ts'
import { deleteAction, readAction } from '#main/localCopy/queue/queueRows.ts'
import { extractUidReplayTargets } from '#main/localCopy/queue/uidHandover.ts'

const SET_STATUS = 'UPDATE pending_actions SET status = ? WHERE id = ?'
const SET_PAYLOAD = 'UPDATE pending_actions SET payload = ?, revision = revision + 1 WHERE id = ?'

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
    WorkInProgress.leaveToQueue([this])
  }

  /**
   * The queue is to finish them, but for the mails that their caller has given up. Never throws: what cannot be written
   * now counts as interrupted, and the next run of the queue takes it up.
   */
  static leaveToQueue(works: readonly WorkInProgress[], without?: ReadonlySet<number>): void {
    for (const work of works) actionsInProgress.delete(work.#actionId)
    const leave = db.transaction(() => {
      for (const work of works) {
        if (without?.size && !work.#narrow(without)) work.end()
        else prepared(db, SET_STATUS).run('pending', work.#actionId)
      }
    })
    guarded('[OfflineQueue] could not take up begun work:', () => leave())
    broadcastQueueStatus()
  }

  /** False when it would name no mail any more. */
  #narrow(without: ReadonlySet<number>): boolean {
    const action = readAction(db, this.#actionId)
    if (!action) return false
    const mails = extractUidReplayTargets(action)
    const left = mails.filter(mail => !without.has(mail.mailPid)).map(mail => mail.index)
    if (left.length > 0 && left.length < mails.length)
      prepared(db, SET_PAYLOAD).run(JSON.stringify(narrowedTo(action.payload, left)), this.#actionId)
    return left.length > 0
  }
}

/**
 * The same for changes that the rows get first: one transaction, off the main thread, writes the rows and what their
 * server is owed. Without it a crash before the server's answer would leave the two apart for good, since nothing
 * changes on the server that a sync could see. Returns how to end the work, once it is done or queued anew.
 */
export async function beginWithRows(
  actions: readonly Statement[],
  writeRows: readonly Statement[],
): Promise<() => Promise<void>> {
  const results = await dbAsync.batch<RunResult[]>([...writeRows, ...actions])
  const ids = results.slice(writeRows.length).map(({ lastInsertRowid }) => Number(lastInsertRowid))
  for (const id of ids) actionsInProgress.add(id)
  return () => endClaimed(ids)
}

/** For actions that `insertClaimedAction` wrote, and whose caller is at work on them. */
export async function endClaimed(ids: readonly number[]): Promise<void> {
  if (ids.length === 0) return
  const params = [JSON.stringify(ids)]
  const end = () =>
    dbAsync.batch(
      ['replay_uid_overrides WHERE action_id', 'pending_actions WHERE id'].map(place => ({
        sql: `DELETE FROM ${place} IN (SELECT value FROM json_each(?))`,
        params,
      })),
    )
  // One that stays is sent once more after the next start, which changes nothing.
  await guarded('[OfflineQueue] could not end a change of flags or tags:', end)
  for (const id of ids) actionsInProgress.delete(id)
}

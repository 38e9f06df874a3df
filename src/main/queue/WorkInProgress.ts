import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { RunResult, Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { invalidateQueuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { narrowedTo } from '#main/localCopy/queue/payloads.ts'
import { deleteAction, readAction, readActionsFor } from '#main/localCopy/queue/queueRows.ts'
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
        const action = without?.size ? readAction(db, work.#actionId) : undefined
        if (action && !leaveOnly(action, pid => !without!.has(pid))) work.end()
        else prepared(db, SET_STATUS).run('pending', work.#actionId)
      }
    })
    guarded('[OfflineQueue] could not take up begun work:', () => leave())
    broadcastQueueStatus()
  }
}

/** Takes the other mails out of the action. False when it would name none any more. */
function leaveOnly(action: QueuedAction, isLeft: (pid: number) => boolean): boolean {
  const mails = extractUidReplayTargets(action)
  const left = mails.filter(mail => isLeft(mail.mailPid)).map(mail => mail.index)
  if (left.length > 0 && left.length < mails.length)
    prepared(db, SET_PAYLOAD).run(JSON.stringify(narrowedTo(action.payload, left)), action.id)
  return left.length > 0
}

/** Ends begun work. The queue goes on with those of its mails that the server did not have where they were. */
export type EndWork = (missed?: ReadonlySet<number>) => Promise<void>

/**
 * The same for changes that the rows get first: one transaction, off the main thread, writes the rows and what their
 * server is owed. Without it a crash before the server's answer would leave the two apart for good, since nothing
 * changes on the server that a sync could see. Returns how to end the work, once it is done or queued anew.
 */
export async function beginWithRows(
  actions: readonly Statement[],
  writeRows: readonly Statement[],
): Promise<EndWork> {
  const results = await dbAsync.batch<RunResult[]>([...writeRows, ...actions])
  const ids = results.slice(writeRows.length).map(({ lastInsertRowid }) => Number(lastInsertRowid))
  for (const id of ids) actionsInProgress.add(id)
  return missed => endClaimed(ids, missed)
}

/** For actions that `insertClaimedAction` wrote, and whose caller is at work on them. */
export async function endClaimed(
  ids: readonly number[],
  missed: ReadonlySet<number> = new Set(),
): Promise<void> {
  if (ids.length === 0) return
  const done = new Set(ids)
  if (missed.size > 0) for (const id of leaveMissed(done, missed)) done.delete(id)
  const params = [JSON.stringify([...done])]
  const end = () =>
    dbAsync.batch(
      ['replay_uid_overrides WHERE action_id', 'pending_actions WHERE id'].map(place => ({
        sql: `DELETE FROM ${place} IN (SELECT value FROM json_each(?))`,
        params,
      })),
    )
  // One that stays is sent once more after the next start, which changes nothing.
  await guarded('[OfflineQueue] could not end a change of flags or tags:', end)
  for (const id of done) actionsInProgress.delete(id)
}

/** They keep the moment at which the user made the change: a row that the mail has got since is its new place. */
function leaveMissed(ids: ReadonlySet<number>, missed: ReadonlySet<number>): number[] {
  const leave = db.transaction(() => {
    const actions = readActionsFor(db, missed).filter(action => ids.has(action.id))
    for (const action of actions) {
      leaveOnly(action, pid => missed.has(pid))
      prepared(db, SET_STATUS).run('pending', action.id)
    }
    return actions.map(action => action.id)
  })
  // What stays claimed is sent once more as a whole, which changes nothing.
  const failure = '[OfflineQueue] could not take up changes that missed their mails:'
  const left = guarded(failure, () => leave(), [...ids])
  for (const id of left) actionsInProgress.delete(id)
  broadcastQueueStatus()
  return left
}

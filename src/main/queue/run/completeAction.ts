import { enqueueDeleteLeftBehind, enqueueSourceDelete } from '#main/actions/move/queuedHalves.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { confirmQueuedSnooze } from '#main/localCopy/mails/snoozeRows.ts'
import { FLAG_WRITING_ACTION_TYPES, isOneOf, type QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { invalidateQueuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { narrowedTo } from '#main/localCopy/queue/payloads.ts'
import { deleteAction } from '#main/localCopy/queue/queueRows.ts'
import { noteFlagsWritten } from '#main/localCopy/queue/UserFlagWrites.ts'
import { clearReplayUidOverridesOfMails, handOver } from '#main/localCopy/queue/uidHandover.ts'
import { cascadeDependencyFailure, PREDECESSOR_RESOLVED } from '../endings/endAction.ts'
import { rollBackEndedMoves, targetOfMove } from '../endings/moveRollback.ts'
import { announceRowChanges, noRowChanges, type RowChanges } from '../endings/rowChanges.ts'
import { dropMovedGhostRows } from '../MovedRowPlacement.ts'
import type { ReplayResult } from '../replay/replayResult.ts'
import { type Placing, placeReplayedRows, recordArrivedHistory, releaseUid } from './placeReplayedRows.ts'

/**
 * Records what a replay did, in one transaction: an action that was gone before its uids were handed over would
 * leave the next one with numbers of another folder. Throws when that fails, and then nothing has changed. An action
 * that is done only in part keeps the rest of its mails. Resolves with the accounts to sync.
 */
export async function completeActionWithUidHandover(
  action: QueuedAction,
  result: ReplayResult,
): Promise<Set<number>> {
  const changes = noRowChanges()
  const placing: Placing = { changes, arrivals: [], staleAccounts: new Set(result.staleAccounts) }
  db.transaction(() => {
    handOver(
      db,
      action,
      result.moved.filter(mail => mail.mailPid > 0),
    )
    if (result.rest) {
      keepRest(action, result, result.rest.indexes)
    } else {
      changes.isSnoozeChanged = confirmQueuedSnooze(action.id)
      deleteAction(db, action.id)
    }
    placeReplayedRows(result.moved, placing)
    giveUpLostMails(action, result.lostPids, changes)
    for (const [path, copies] of Map.groupBy(result.leftInSource, mail => mail.mailboxPath)) {
      const source = { accountId: action.mail_account_id, path }
      if (!action.payload.to_trash) enqueueSourceDelete(source, copies)
      else
        enqueueDeleteLeftBehind(
          source,
          copies.map(copy => ({ ...copy, carrierPid: copy.mailPid })),
        )
    }
  })()
  invalidateQueuedMovePidsForSync()
  if (isOneOf(FLAG_WRITING_ACTION_TYPES, action.action_type)) noteFlagsWritten(actionMailPids(action.payload))

  await guarded('[OfflineQueue] could not announce rows a replayed move took along:', async () => {
    // It settles the threads of rows that changed account first, so the history finds them in their new ones.
    const announced = announceRowChanges(changes)
    recordArrivedHistory(action, placing.arrivals)
    await announced
  })
  return placing.staleAccounts
}

function keepRest({ id, payload }: QueuedAction, { moved, lostPids }: ReplayResult, indexes: number[]): void {
  const rest = JSON.stringify(narrowedTo(payload, indexes))
  prepared(db, 'UPDATE pending_actions SET payload = ?, revision = revision + 1 WHERE id = ?').run(rest, id)
  clearReplayUidOverridesOfMails(db, id, [...moved.map(mail => mail.mailPid), ...lostPids])
}

/**
 * Without a uid in the target, the row and the actions behind this one would go on with the number that the mail
 * had in the source, and hit another mail. They end; the sync brings the mail back from wherever it is.
 */
function giveUpLostMails(action: QueuedAction, pids: number[], changes: RowChanges): void {
  const target = targetOfMove(action)
  if (!target || pids.length === 0) return
  const dragged = cascadeDependencyFailure(action, pids, PREDECESSOR_RESOLVED, changes)
  rollBackEndedMoves(dragged.moves, dragged.handovers, changes)
  const ghosts = prepared<{ pid: number; mailboxId: string; uid: number }>(
    db,
    `
    SELECT pid, mailbox_id AS mailboxId, uid FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id = ?
  `,
  ).all(JSON.stringify(pids), mailboxIdOf(target))
  const dropped = dropMovedGhostRows(db, target.accountId, ghosts).map(({ pid }) => pid)
  changes.deleted.push(...dropped.map(pid => ({ pid, from: target })))
  // A draft with a newer text than the server's stays, and goes up from here.
  const moving = pidsWithUnfinishedMoves(db, pids)
  for (const { pid } of ghosts)
    if (!dropped.includes(pid) && !moving.has(pid)) releaseUid(pid, mailboxIdOf(target))
}

import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { deleteManyMails } from '#main/localCopy/mails/MailWriteDAO.ts'
import { mailboxIdOf, partition } from '#main/localCopy/mails/mailPlaces.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { sourcePathAt } from '#main/localCopy/queue/payloads.ts'
import { extractUidReplayTargets } from '#main/localCopy/queue/uidHandover.ts'
import { targetOfMove } from '../endings/moveRollback.ts'
import { announceRowChanges, noRowChanges } from '../endings/rowChanges.ts'
import { placeMovedRow } from '../MovedRowPlacement.ts'

/**
 * The app may have ended between a move or delete that the user had asked for and the last of its rows. They go ahead of
 * the server now, as the others did. Never rejects.
 */
export async function finishRows(interrupted: readonly QueuedAction[]): Promise<void> {
  const [deletes, others] = partition(interrupted, action => action.action_type === 'delete')
  for (const action of deletes) await dropRowsOfDelete(action)
  await letRowsFollow(others)
}

/** Left in the list, a mail could be moved away from its delete. */
async function dropRowsOfDelete({ mail_account_id: accountId, payload }: QueuedAction): Promise<void> {
  const from = { accountId, path: sourcePathAt(payload, 0) }
  const pids = prepared<{ pid: number }>(
    db,
    'SELECT pid FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id = ?',
  )
    .all(JSON.stringify(actionMailPids(payload)), mailboxIdOf(from))
    .map(row => row.pid)
  const changes = noRowChanges()
  for (const pid of pids) changes.deleted.push({ pid, from })
  await guarded('[OfflineQueue] rows of an interrupted delete are left to the sync:', () =>
    deleteManyMails(pids),
  )
  await announceRowChanges(changes)
}

async function letRowsFollow(moves: readonly QueuedAction[]): Promise<void> {
  const mails = moves.flatMap(move => {
    const target = targetOfMove(move)
    // What hangs off a mail changes its account together with the row, once the server has it there.
    if (target?.accountId !== move.mail_account_id) return []
    return extractUidReplayTargets(move).map(mail => ({ ...mail, target, actionId: move.id }))
  })
  const together = new Set(mails.map(mail => mail.mailPid))
  const changes = noRowChanges()
  const isWaiting = prepared(db, `SELECT 1 FROM pending_actions WHERE id = ? AND status = 'pending'`)
  const isInSource = prepared(db, 'SELECT 1 FROM mails WHERE pid = ? AND mailbox_id = ? AND uid = ?')
  const follow = db.transaction((portion: typeof mails) => {
    for (const { actionId, target, mailPid: pid, uid, mailboxPath, accountId } of portion) {
      const from = { accountId, path: mailboxPath }
      if (!isWaiting.get(actionId) || !isInSource.get(pid, mailboxIdOf(from), uid)) continue
      const place = { pid, mailboxId: mailboxIdOf(target), mailboxPath: target.path }
      if (placeMovedRow(db, place, together).ok) changes.moved.push({ pid, from, to: target })
    }
  })
  await guarded('[OfflineQueue] rows of an interrupted move wait for its replay:', () =>
    writeInPortions(mails, portion => follow(portion)),
  )
  await announceRowChanges(changes)
}

import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { crossAccountTargetOf } from '#main/localCopy/queue/payloads.ts'
import { readAction, readActions } from '#main/localCopy/queue/queueRows.ts'
import { endAction } from './endAction.ts'

// Actions that can never be sent.

/** Removing an account deletes its actions, but not the uids that were handed to them. */
export function pruneOrphanedReplayUidOverrides(): void {
  const orphaned = 'FROM replay_uid_overrides WHERE action_id NOT IN (SELECT id FROM pending_actions)'
  if (!db.prepare(`SELECT 1 ${orphaned}`).get()) return
  const { changes } = db.prepare(`DELETE ${orphaned}`).run()
  console.info(`[OfflineQueue] Pruned ${changes} orphaned replay uid override(s)`)
}

/** Ends a move into an account that is gone or has no server. False for any other action, and when that fails. */
export async function settleIfTargetUnavailable(action: QueuedAction): Promise<boolean> {
  const target = crossAccountTargetOf(action.payload, action.mail_account_id)
  if (!target || findAccount(target)?.isLocal === false) return false
  const settle = async () => {
    await endAction(action, { reason: 'dependency: move target account unavailable' })
    return true
  }
  return guarded('[OfflineQueue] could not settle a move into a missing or local account:', settle, false)
}

/** Rows that were on their way into the account go back; those that came from it go with it. */
export async function settleQueuedMovesForAccountRemoval(accountId: number): Promise<void> {
  for (const { id } of readActions(db, `action_type = 'move_to_mailbox'`)) {
    // Again: the end of an earlier one may have taken it along.
    const move = readAction(db, id)
    const target = move && crossAccountTargetOf(move.payload, move.mail_account_id)
    if (!target || move.status === 'processing') continue
    if (target !== accountId && move.mail_account_id !== accountId) continue
    await guarded('[OfflineQueue] could not settle a queued move before removing an account:', () =>
      endAction(move, {
        reason: 'dependency: account removed',
        mode: target === accountId ? 'restore' : 'drop',
      }),
    )
  }
}

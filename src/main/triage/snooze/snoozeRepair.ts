import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { retryAction } from '#main/queue/endings/retryAndDiscard.ts'
import { broadcastQueueStatus } from '#main/queue/OfflineQueueDAO.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import type { Snooze } from '../channels.ts'
import { copiesOfMessage, readSnoozedMail } from './SnoozeDAO.ts'
import { snoozedFolderPaths } from './snoozedFolder.ts'
import { RECONCILIATION_INTERRUPTED } from './snoozeLocation.ts'

const RETRY_AFTER_START_MS = 60_000

const PULL_FORWARD = `
  UPDATE snoozed_mails SET wake_at = @now + ${RETRY_AFTER_START_MS}
  WHERE status = 'pending' AND unsnooze_attempts > 0 AND wake_at > @now`

const INTERRUPTED = `
  SELECT * FROM snoozed_mails s
  WHERE status = 'pending' AND (move_state = 'initializing' OR (move_state = 'queued'
    AND NOT EXISTS (SELECT 1 FROM pending_actions q WHERE q.id = s.queued_move_action_id)))`

// It stands ahead of every row that was queued for the mail since the snooze.
const INSERT_RECONCILIATION = `
  INSERT INTO pending_actions (action_type, mail_account_id, payload, status, attempts, last_error, created_at, processed_at)
  VALUES ('snooze_reconciliation', @mail_account_id, @payload, 'failed', 0, @lastError, max(@created_at - 1, 0), @now)`

const DUE_AND_UNCHECKED = `
  SELECT q.id FROM snoozed_mails s JOIN pending_actions q ON q.id = s.queued_move_action_id
  WHERE s.status = 'pending' AND s.wake_at <= ? AND q.status = 'failed' AND q.last_error = ?`

const LINK = `UPDATE snoozed_mails SET move_state = 'queued', queued_move_action_id = ?, mail_pid = ? WHERE id = ?`

/**
 * At the start, before the first run of the queue: hands every snooze whose move never settled to the queue, as a row
 * that looks on the server where the mail is once the user retries or discards it, or the snooze falls due. No snooze
 * is ever dropped here.
 */
export function repairInterruptedSnoozes(): { repaired: number; quarantined: number } {
  guarded('pulling stranded wake-ups forward failed:', () => {
    const { changes } = db.prepare(PULL_FORWARD).run({ now: Date.now() })
    if (changes > 0) console.log(`[Snooze] ${changes} stranded wake-up(s) pulled forward after restart`)
  })

  const counts = { repaired: 0, quarantined: 0 }
  for (const snooze of db.prepare<[], Snooze>(INTERRUPTED).all()) {
    const outcome = guarded('repairInterruptedSnoozes failed:', () => repair(snooze))
    if (outcome) counts[outcome]++
  }
  if (counts.repaired + counts.quarantined > 0) {
    broadcast('snooze-state-changed')
    broadcastQueueStatus()
  }
  return counts
}

/**
 * The mail is expected back whether or not the user noticed the waiting row. Each row gets one such look: one that
 * decides nothing changes its last error, and is the user's from then on.
 */
export function checkDueInterruptedSnoozes(): void {
  const actionIds = db
    .prepare<[number, string], number>(DUE_AND_UNCHECKED)
    .pluck()
    .all(Date.now(), RECONCILIATION_INTERRUPTED)
  for (const id of actionIds) retryAction(id)
}

function repair(snooze: Snooze): 'repaired' | 'quarantined' {
  const { id, mail_account_id, created_at, original_mailbox_path, identity } = snooze
  const mail = readSnoozedMail(snooze.mail_pid) ?? copiesOfMessage(mail_account_id, identity)[0]
  const messageId = (identity ?? mail?.message_id)?.trim()
  const [target_mailbox_path] = snoozedFolderPaths(mail_account_id)
  if (!mail || !messageId || !original_mailbox_path.trim() || !target_mailbox_path) {
    db.prepare(`UPDATE snoozed_mails SET status = 'repair_failed' WHERE id = ?`).run(id)
    console.error(
      `[Snooze] repair impossible, ${target_mailbox_path ? 'row quarantined' : 'no snoozed mailbox for account'}`,
      { id },
    )
    return 'quarantined'
  }

  const payload = JSON.stringify({
    mailPids: [mail.pid],
    original_mailbox_path,
    target_mailbox_path,
    message_ids: [messageId],
  })
  db.transaction(() => {
    const action = {
      mail_account_id,
      payload,
      lastError: RECONCILIATION_INTERRUPTED,
      created_at,
      now: Date.now(),
    }
    db.prepare(LINK).run(db.prepare(INSERT_RECONCILIATION).run(action).lastInsertRowid, mail.pid, id)
  })()
  console.log('[Snooze] interrupted snooze handed to reconciliation', {
    id,
    pid: mail.pid,
    was: snooze.move_state,
  })
  return 'repaired'
}

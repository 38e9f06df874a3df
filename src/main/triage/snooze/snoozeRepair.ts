import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  giveSnoozeUp,
  pointSnoozeAt,
  pullWakeUpsForward,
  settleMoveIn,
} from '#main/localCopy/mails/snoozeRows.ts'
import { SNOOZE_RECONCILIATION_ACTION } from '#main/localCopy/queue/actionTypes.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { discardAction, retryAction } from '#main/queue/endings/retryAndDiscard.ts'
import {
  LOOKED,
  NOT_LOOKED,
  RECONCILIATION_INTERRUPTED,
  RECONCILIATION_UNRESOLVED,
} from '#main/queue/snoozeLocation.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { Snooze } from '../channels.ts'
import { copiesForSnooze, readSnoozedMail } from './SnoozeDAO.ts'
import { snoozedPathOf } from './snoozedFolder.ts'

const RETRY_AFTER_START_MS = 60_000

/** How long a due check waits after one that could not look into the folders. */
const LOOK_AGAIN_MS = 5 * 60_000

const INTERRUPTED = `
  SELECT * FROM snoozed_mails s
  WHERE status = 'pending' AND (move_state = 'initializing' OR (move_state = 'queued'
    AND NOT EXISTS (SELECT 1 FROM pending_actions q WHERE q.id = s.queued_move_action_id)))`

// It stands ahead of every row that was queued for the mail since the snooze.
const INSERT_RECONCILIATION = `
  INSERT INTO pending_actions (action_type, mail_account_id, payload, status, attempts, last_error, created_at, processed_at)
  VALUES ('snooze_reconciliation', @mail_account_id, @payload, 'failed', 0, @lastError, max(@created_at - 1, 0), @now)`

const DUE_AND_UNCHECKED = `
  SELECT q.id, q.action_type = '${SNOOZE_RECONCILIATION_ACTION}' AS isCheck
  FROM snoozed_mails s JOIN pending_actions q ON q.id = s.queued_move_action_id
  WHERE s.status = 'pending' AND s.wake_at <= @now AND q.status = 'failed'
    AND ifnull(q.last_error, '') NOT IN (SELECT value FROM json_each(@looked))
    AND (ifnull(q.last_error, '') NOT IN (SELECT value FROM json_each(@notLooked)) OR q.processed_at <= @now - ${LOOK_AGAIN_MS})`

/**
 * At the start, before the first run of the queue: hands every snooze whose move never settled to the queue, as a row
 * that looks on the server where the mail is once the user retries or discards it, or the snooze falls due. No snooze
 * is ever dropped here.
 */
export function repairInterruptedSnoozes(): { repaired: number; quarantined: number } {
  guarded('pulling stranded wake-ups forward failed:', () => {
    const count = pullWakeUpsForward(RETRY_AFTER_START_MS)
    if (count > 0) console.log(`[Snooze] ${count} stranded wake-up(s) pulled forward after restart`)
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
 * The mail is expected back whether or not the user noticed the waiting row. One look is enough, if the server can be
 * asked; when it decides nothing, the row is the user's. A move that the server refused is given up: the mail wakes
 * where it never left.
 */
export async function checkDueInterruptedSnoozes(): Promise<void> {
  const waiting = db.prepare<object, { id: number; isCheck: number }>(DUE_AND_UNCHECKED).all({
    now: Date.now(),
    looked: errorsOf(LOOKED),
    notLooked: errorsOf(NOT_LOOKED),
  })
  for (const { id, isCheck } of waiting) {
    if (isCheck) retryAction(id)
    else await discardAction(id, 'wake')
  }
}

function errorsOf(reasons: readonly string[]): string {
  return JSON.stringify(reasons.map(reason => `${RECONCILIATION_UNRESOLVED}: ${reason}`))
}

function repair(snooze: Snooze): 'repaired' | 'quarantined' {
  const { id, mail_account_id, created_at, original_mailbox_path, identity } = snooze
  const mail = readSnoozedMail(snooze.mail_pid) ?? copiesForSnooze(snooze)[0]
  const messageId = (identity ?? mail?.message_id)?.trim()
  if (!mail || !messageId || !original_mailbox_path.trim()) {
    giveSnoozeUp(id, 'repair_failed')
    console.error('[Snooze] repair impossible, row quarantined', { id })
    return 'quarantined'
  }

  const payload = JSON.stringify({
    mailPids: [mail.pid],
    original_mailbox_path,
    target_mailbox_path: snoozedPathOf(mail_account_id),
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
    settleMoveIn(id, Number(db.prepare(INSERT_RECONCILIATION).run(action).lastInsertRowid))
    pointSnoozeAt(id, mail.pid)
  })()
  console.log('[Snooze] interrupted snooze handed to reconciliation', {
    id,
    pid: mail.pid,
    was: snooze.move_state,
  })
  return 'repaired'
}

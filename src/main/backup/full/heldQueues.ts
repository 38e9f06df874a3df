import { BEGIN_NEW_FIRST_READINGS } from '#main/arrivals/appearance.ts'
import type { Connection } from '#main/database/connection.ts'
import type { HeldWork } from '../channels.ts'

const RESTORED_MARKER = 'backup:restored'

/**
 * What waited when the backup was made has most likely gone out since. So it goes out only when
 * the user sends it again, and a copy for the Sent folder first looks whether it is there.
 */
export function holdRestoredQueues(conn: Connection): HeldWork {
  const change = (sql: string, ...values: string[]) => conn.prepare(sql).run(...values).changes
  change('UPDATE pending_sent_copies SET probe_first = 1')
  // Rules and blocks have dealt with the mail since then, too.
  for (const sql of BEGIN_NEW_FIRST_READINGS) change(sql)
  return {
    outboxHeld: change(
      `UPDATE outbox SET status = 'failed', attempts = 0, last_error = ? WHERE status IN ('pending', 'sending', 'editing')`,
      RESTORED_MARKER,
    ),
    queueHeld: change(
      `UPDATE pending_actions SET status = 'failed', last_error = ?
       WHERE status IN ('pending', 'processing') AND action_type NOT IN ('snooze_reconciliation', 'append_draft')`,
      RESTORED_MARKER,
    ),
    calendarHeld: change('UPDATE caldav_pending_writes SET held = 1 WHERE held = 0'),
  }
}

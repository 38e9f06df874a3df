import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

/**
 * At most one open snooze for each mail row. False when that could not be ensured, for instance because two
 * open snoozes of one row are left; the next start tries again.
 */
export function createPendingSnoozeUniqueIndex(db: Connection, log: MigrationLog = {}): boolean {
  try {
    db.exec(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_snoozed_mails_pending_pid
        ON snoozed_mails (mail_pid) WHERE status = 'pending';
      CREATE INDEX IF NOT EXISTS idx_snoozed_mails_queued_action
        ON snoozed_mails (queued_move_action_id);
    `)
    return true
  } catch (error) {
    log.error?.('Failed to create partial unique index on snoozed_mails', error)
    return false
  }
}

/** The count of failed moves back out of the Snoozed folder. */
export function addSnoozeUnsnoozeAttemptsColumn(db: Connection, log?: MigrationLog): void {
  addColumnsIfMissing(
    db,
    'snoozed_mails',
    [{ name: 'unsnooze_attempts', def: 'INTEGER NOT NULL DEFAULT 0' }],
    log,
  )
}

/** When this device began moving the mail back; rows from before read as not begun. */
export function addSnoozeWakeStartedColumn(db: Connection, log?: MigrationLog): void {
  addColumnsIfMissing(db, 'snoozed_mails', [{ name: 'wake_started_at', def: 'INTEGER' }], log)
}

import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import {
  addFollowUpIdentityColumns,
  createFollowUpIdentityIndex,
} from '#main/schema/migrations/followUpIdentity.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

/**
 * Reminders to look for a reply. Deleting the row of the tracked mail only releases `mail_pid`: the
 * reminder finds its mail again by the identity.
 */
export function createFollowUpReminders(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS follow_up_reminders (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_pid INTEGER REFERENCES mails (pid) ON DELETE SET NULL,
      mail_account_id INTEGER NOT NULL,
      thread_id TEXT NOT NULL,
      tracked_message_id TEXT NOT NULL,
      tracked_recipients TEXT NOT NULL, -- JSON array of addresses
      remind_at INTEGER NOT NULL,
      created_at INTEGER NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', -- or 'reminded', 'replied', 'canceled', 'dismissed'
      replied_mail_pid INTEGER,
      note TEXT,
      notify INTEGER NOT NULL DEFAULT 1,
      identity TEXT,
      identity_kind TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_followup_status_time ON follow_up_reminders (status, remind_at);
    CREATE INDEX IF NOT EXISTS idx_followup_thread ON follow_up_reminders (thread_id);
    CREATE INDEX IF NOT EXISTS idx_followup_message_id ON follow_up_reminders (tracked_message_id);
    CREATE INDEX IF NOT EXISTS idx_followup_mail_pid ON follow_up_reminders (mail_pid);
  `)
}

/** Brings a table of an earlier version to the shape above. Never throws. */
export function updateFollowUpReminders(db: Connection, log?: MigrationLog): void {
  addFollowUpIdentityColumns(db, log)
  makeFollowUpMailPidSetNull(db, log)
}

/** Earlier versions had a `mail_pid` that was never NULL (0 without a row) and took the reminder along. */
function makeFollowUpMailPidSetNull(db: Connection, log: MigrationLog = {}): void {
  const sql = storedSql(db, 'follow_up_reminders')
  if (!sql.includes('mail_pid INTEGER NOT NULL') && !/ON\s+DELETE\s+CASCADE/i.test(sql)) return

  log.info?.('Switching follow_up_reminders.mail_pid to ON DELETE SET NULL...')
  try {
    rebuildTable(db, () => {
      db.exec('ALTER TABLE follow_up_reminders RENAME TO follow_up_reminders_cascade')
      createFollowUpReminders(db)
      const columns = sharedColumns(db, 'follow_up_reminders', 'follow_up_reminders_cascade')
      db.exec(`
        INSERT INTO follow_up_reminders (${columns}) SELECT ${columns} FROM follow_up_reminders_cascade;
        UPDATE follow_up_reminders SET mail_pid = NULL WHERE mail_pid = 0;
        DROP TABLE follow_up_reminders_cascade;
      `)
    })
    // The old table held the indexes until it was dropped.
    createFollowUpReminders(db)
    createFollowUpIdentityIndex(db)
    log.info?.('follow_up_reminders.mail_pid now releases instead of cascading')
  } catch (error) {
    log.error?.('Failed to switch follow_up_reminders.mail_pid to ON DELETE SET NULL', error)
  }
}

/*
 * Creates the table of follow-up reminders and brings older ones to its present form. Missing
 * columns are added first, then identities are filled in, and only then is the table rebuilt if
 * its mail_pid still has the old rules, so the rebuild carries the identities over. The indexes
 * come last.
 */
import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

const IDENTITY_COLUMNS: readonly ColumnSpec[] = [
  { name: 'identity', def: 'TEXT' },
  { name: 'identity_kind', def: 'TEXT' },
]

/**
 * Reminders to look for a reply. Deleting the row of the tracked mail only releases `mail_pid`: the
 * reminder finds its mail again by the identity.
 */
export function setupFollowUpReminders(db: Connection): void {
  createFollowUpReminders(db)
  addColumnsIfMissing(db, 'follow_up_reminders', IDENTITY_COLUMNS)
  tryStep('Failed to backfill follow_up_reminders identity', () => fillIdentities(db))
  tryStep('Failed to switch follow_up_reminders.mail_pid to ON DELETE SET NULL', () => releaseMailPid(db))
  // Must come after the rebuild: renaming a table leaves its indexes on it, and dropping it
  // removes them, so indexes made earlier would be lost.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_followup_status_time ON follow_up_reminders (status, remind_at);
    CREATE INDEX IF NOT EXISTS idx_followup_thread ON follow_up_reminders (thread_id);
    CREATE INDEX IF NOT EXISTS idx_followup_message_id ON follow_up_reminders (tracked_message_id);
    CREATE INDEX IF NOT EXISTS idx_followup_mail_pid ON follow_up_reminders (mail_pid);
    CREATE INDEX IF NOT EXISTS idx_followup_identity ON follow_up_reminders (mail_account_id, identity);
  `)
}

/**
 * Also called by releaseMailPid, after the old table has been renamed and its name is free.
 */
function createFollowUpReminders(db: Connection): void {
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
      ${columnsSql(IDENTITY_COLUMNS)}
    )
  `)
}

function fillIdentities(db: Connection): void {
  // The alias gives each row the message_id field that resolveMailIdentity is handed. Rows that
  // already have an identity are not touched.
  const rows = db
    .prepare<[], { id: number; message_id: string }>(
      'SELECT id, tracked_message_id AS message_id FROM follow_up_reminders WHERE identity IS NULL',
    )
    .all()
  const found = rows.filter(resolveMailIdentity)
  const fill = db.prepare(
    'UPDATE follow_up_reminders SET identity = @value, identity_kind = @kind WHERE id = @id',
  )
  // The spread supplies value and kind for the statement's named parameters. Rows that resolve to
  // nothing keep NULL, so the next run tries them again and repeats the warning below.
  for (const row of found) fill.run({ id: row.id, ...resolveMailIdentity(row) })
  if (found.length > 0)
    migrationLog.info(`Backfilled identity for ${found.length} follow_up_reminders row(s)`)
  const without = rows.length - found.length
  if (without > 0)
    migrationLog.warn(`${without} follow_up_reminders row(s) have no usable identity; they stay pid-keyed`)
}

/** Earlier versions had a `mail_pid` that was never NULL (0 without a row) and took the reminder along. */
function releaseMailPid(db: Connection): void {
  const sql = storedSql(db, 'follow_up_reminders')
  // Either trace of the old definition is enough for a rebuild. The present CREATE contains
  // neither, so a rebuilt table returns here next time.
  if (!sql.includes('mail_pid INTEGER NOT NULL') && !/ON\s+DELETE\s+CASCADE/i.test(sql)) return
  rebuildTable(db, () => {
    db.exec('ALTER TABLE follow_up_reminders RENAME TO follow_up_reminders_cascade')
    createFollowUpReminders(db)
    // Only columns that both tables have can be copied; the rest take their defaults.
    const columns = sharedColumns(db, 'follow_up_reminders', 'follow_up_reminders_cascade')
    // Ids are copied, so each reminder keeps its own. A mail_pid of 42 stays 42, while 0, the old
    // sign for no row, becomes NULL.
    db.exec(`
      INSERT INTO follow_up_reminders (${columns}) SELECT ${columns} FROM follow_up_reminders_cascade;
      UPDATE follow_up_reminders SET mail_pid = NULL WHERE mail_pid = 0;
      DROP TABLE follow_up_reminders_cascade;
    `)
  })
  migrationLog.info('follow_up_reminders.mail_pid now releases instead of cascading')
}

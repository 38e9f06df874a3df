import type { Connection } from '#main/database/connection.ts'
import { changesOf, rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import {
  addSnoozeIdentityColumns,
  createSnoozeIdentityIndexes,
} from '#main/schema/migrations/snoozeIdentity.ts'
import {
  addSnoozeUnsnoozeAttemptsColumn,
  addSnoozeWakeStartedColumn,
  createPendingSnoozeUniqueIndex,
} from '#main/schema/migrations/snoozeMoveState.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

// A snooze lies in the server's "Snoozed" folder until it wakes. `mail_pid` locates its row of `mails`; the
// identity finds the mail again when that row was replaced. Whoever deletes rows of `mails` sets the
// locator of snoozes with an identity to NULL first, or they go with the row.

const STATUS_INDEX =
  'CREATE INDEX IF NOT EXISTS idx_snoozed_mails_status_time ON snoozed_mails (status, wake_at)'

export function setupSnoozedMails(db: Connection, log?: MigrationLog): void {
  createSnoozedMails(db)
  db.exec(STATUS_INDEX)
  addSnoozeMoveStateColumns(db, log)
  consolidateDuplicatePendingSnoozes(db, log)
  createPendingSnoozeUniqueIndex(db, log)
}

/** The later half, which needs `mails.mail_identity`. Never throws. */
export function updateSnoozedMails(db: Connection, log?: MigrationLog): void {
  addSnoozeIdentityColumns(db, log)
  makeSnoozeMailPidNullable(db, log)
  addSnoozeUnsnoozeAttemptsColumn(db, log)
  addSnoozeWakeStartedColumn(db, log)
}

function createSnoozedMails(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS snoozed_mails (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_pid INTEGER REFERENCES mails (pid) ON DELETE CASCADE,
      mail_account_id INTEGER NOT NULL,
      original_mailbox_path TEXT NOT NULL,
      original_flags TEXT,
      wake_at INTEGER NOT NULL,
      created_at INTEGER NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', -- or 'repair_failed', 'unsnooze_failed'
      note TEXT,
      notify INTEGER NOT NULL DEFAULT 1,
      move_state TEXT NOT NULL DEFAULT 'confirmed', -- of the move into "Snoozed": or 'initializing', 'queued'
      queued_move_action_id INTEGER,
      identity TEXT,
      identity_kind TEXT,
      unsnooze_attempts INTEGER NOT NULL DEFAULT 0,
      wake_started_at INTEGER
    )
  `)
}

/** Older rows read 'confirmed': only completed moves left a row then. */
function addSnoozeMoveStateColumns(db: Connection, log?: MigrationLog): void {
  const columns = [
    { name: 'move_state', def: "TEXT NOT NULL DEFAULT 'confirmed'" },
    { name: 'queued_move_action_id', def: 'INTEGER' },
  ]
  addColumnsIfMissing(db, 'snoozed_mails', columns, log)
}

/** Keeps the newest open snooze of a mail row: it has the time the user chose last. */
function consolidateDuplicatePendingSnoozes(db: Connection, log: MigrationLog = {}): void {
  try {
    const duplicates = db
      .prepare(`
        SELECT mail_pid AS pid, count(*) AS count, max(id) AS newest FROM snoozed_mails
        WHERE status = 'pending' AND mail_pid IS NOT NULL
        GROUP BY mail_pid HAVING count(*) > 1
      `)
      .all() as { pid: number; count: number; newest: number }[]
    if (duplicates.length === 0) return

    const remove = db.prepare(`
      DELETE FROM snoozed_mails WHERE status = 'pending' AND mail_pid = @pid AND id <> @newest
    `)
    let removed = 0
    for (const { pid, count, newest } of duplicates) {
      removed += changesOf(remove.run({ pid, newest }))
      log.warn?.(`pid ${pid} had ${count} pending snooze rows, kept the newest`)
    }
    log.info?.(`Removed ${removed} duplicate pending snooze row(s)`)
  } catch (error) {
    log.error?.('snoozed_mails duplicate consolidation failed', error)
  }
}

function makeSnoozeMailPidNullable(db: Connection, log: MigrationLog = {}): void {
  if (!storedSql(db, 'snoozed_mails').includes('mail_pid INTEGER NOT NULL')) return

  log.info?.('Making snoozed_mails.mail_pid nullable...')
  try {
    rebuildTable(db, () => {
      db.exec('ALTER TABLE snoozed_mails RENAME TO snoozed_mails_notnull')
      createSnoozedMails(db)
      const columns = sharedColumns(db, 'snoozed_mails', 'snoozed_mails_notnull')
      db.exec(`
        INSERT INTO snoozed_mails (${columns}) SELECT ${columns} FROM snoozed_mails_notnull;
        DROP TABLE snoozed_mails_notnull;
      `)
    })
    db.exec(STATUS_INDEX)
    createPendingSnoozeUniqueIndex(db, log)
    createSnoozeIdentityIndexes(db)
    log.info?.('snoozed_mails.mail_pid is now nullable')
  } catch (error) {
    log.error?.('Failed to make snoozed_mails.mail_pid nullable', error)
  }
}

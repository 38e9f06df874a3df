import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { countRepaired } from '../countRepaired.ts'

const IDENTITY_COLUMNS = [
  { name: 'identity', def: 'TEXT' },
  { name: 'identity_kind', def: 'TEXT' },
]

/**
 * Lets snoozes find their mail by its identity. Rows whose mail has none usable keep working through
 * `mail_pid`. Never throws; a part that failed is done at the next start.
 */
export function addSnoozeIdentityColumns(db: Connection, log: MigrationLog = {}): void {
  addColumnsIfMissing(db, 'snoozed_mails', IDENTITY_COLUMNS, log)
  countRepaired(log, 'snoozed_mails identity backfill failed', () => fillIdentities(db, log))
  countRepaired(log, 'snoozed_mails identity duplicate consolidation failed', () =>
    consolidateByIdentity(db, log),
  )
  try {
    createSnoozeIdentityIndexes(db)
  } catch (error) {
    log.error?.('Failed to create identity indexes on snoozed_mails', error)
  }
}

/** A second open snooze of one message, made while it had no identity, keeps working through its row. */
function fillIdentities(db: Connection, log: MigrationLog): number {
  const filled = changesOf(
    db
      .prepare(`
      UPDATE OR IGNORE snoozed_mails SET identity = mails.mail_identity, identity_kind = 'message-id'
      FROM mails
      WHERE snoozed_mails.identity IS NULL AND mails.pid = snoozed_mails.mail_pid
        AND instr(mails.mail_identity, '@') > 0
    `)
      .run(),
  )
  if (filled > 0) log.info?.(`Backfilled identity on ${filled} snoozed_mails row(s)`)
  return filled
}

/**
 * Keeps the newest of several open snoozes of one message from one folder. From two folders they are two
 * snoozes: each copy returns to its own.
 */
function consolidateByIdentity(db: Connection, log: MigrationLog): number {
  const duplicates = db
    .prepare(`
      SELECT mail_account_id AS accountId, identity, original_mailbox_path AS path,
        count(*) AS count, max(id) AS newest
      FROM snoozed_mails
      WHERE status = 'pending' AND identity IS NOT NULL
      GROUP BY mail_account_id, identity, original_mailbox_path HAVING count(*) > 1
    `)
    .all() as { accountId: number; identity: string; path: string; count: number; newest: number }[]
  if (duplicates.length === 0) return 0

  const remove = db.prepare(`
    DELETE FROM snoozed_mails
    WHERE status = 'pending' AND mail_account_id = @accountId AND identity = @identity
      AND original_mailbox_path = @path AND id <> @newest
  `)
  let removed = 0
  for (const { count, ...group } of duplicates) {
    removed += changesOf(remove.run(group))
    log.warn?.(
      `identity ${group.identity} had ${count} pending snoozes from "${group.path}", kept the newest`,
    )
  }
  log.info?.(`Removed ${removed} duplicate pending snooze row(s) by identity`)
  return removed
}

export function createSnoozeIdentityIndexes(db: Connection): void {
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS idx_snoozed_mails_pending_identity
      ON snoozed_mails (mail_account_id, identity, original_mailbox_path)
      WHERE status = 'pending' AND identity IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_snoozed_mails_identity ON snoozed_mails (mail_account_id, identity);
  `)
}

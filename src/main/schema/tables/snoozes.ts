import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog, repairRows, tryStep } from '#main/schema/migrationLog.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

// A snooze lies in the server's "Snoozed" folder until it wakes. `mail_pid` locates its row of `mails`; the
// identity finds the mail again when that row was replaced. Whoever deletes rows of `mails` sets the
// locator of snoozes with an identity to NULL first, or they go with the row.

const LATER_COLUMNS: readonly ColumnSpec[] = [
  { name: 'move_state', def: "TEXT NOT NULL DEFAULT 'confirmed'" }, // of the move into "Snoozed": or 'initializing', 'queued'
  { name: 'queued_move_action_id', def: 'INTEGER' },
  { name: 'identity', def: 'TEXT' },
  { name: 'identity_kind', def: 'TEXT' },
  { name: 'unsnooze_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'wake_started_at', def: 'INTEGER' },
]

/** Needs `mails.mail_identity` and the queue. */
export function setupSnoozedMails(db: Connection): void {
  createSnoozedMails(db)
  addColumnsIfMissing(db, 'snoozed_mails', LATER_COLUMNS)
  makeMailPidNullable(db)
  keepNewest(db, ['mail_pid'], `'pid ' || mail_pid || ' had ' || count(*) || ' pending snooze rows'`)
  repairRows(
    'snoozed_mails queue linking failed',
    () => linkToQueuedMoves(db),
    count => `Linked ${count} snoozed_mails row(s) to a queued move action`,
  )
  // A second open snooze of one message, made while it had no identity, keeps working through its row.
  repairRows(
    'snoozed_mails identity backfill failed',
    () =>
      db
        .prepare(`
          UPDATE OR IGNORE snoozed_mails SET identity = mails.mail_identity, identity_kind = 'message-id'
          FROM mails
          WHERE snoozed_mails.identity IS NULL AND mails.pid = snoozed_mails.mail_pid
            AND instr(mails.mail_identity, '@') > 0
        `)
        .run().changes,
    count => `Backfilled identity on ${count} snoozed_mails row(s)`,
  )
  // From two folders they are two snoozes: each copy returns to its own.
  keepNewest(
    db,
    ['identity', 'mail_account_id', 'original_mailbox_path'],
    `'identity ' || identity || ' had ' || count(*) || ' pending snoozes from "' || original_mailbox_path || '"'`,
  )
  tryStep('Failed to create the indexes of snoozed_mails', () =>
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_snoozed_mails_status_time ON snoozed_mails (status, wake_at);
      CREATE UNIQUE INDEX IF NOT EXISTS idx_snoozed_mails_pending_pid
        ON snoozed_mails (mail_pid) WHERE status = 'pending';
      CREATE INDEX IF NOT EXISTS idx_snoozed_mails_queued_action ON snoozed_mails (queued_move_action_id);
      CREATE UNIQUE INDEX IF NOT EXISTS idx_snoozed_mails_pending_identity
        ON snoozed_mails (mail_account_id, identity, original_mailbox_path)
        WHERE status = 'pending' AND identity IS NOT NULL;
      CREATE INDEX IF NOT EXISTS idx_snoozed_mails_identity ON snoozed_mails (mail_account_id, identity);
    `),
  )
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
      ${columnsSql(LATER_COLUMNS)}
    )
  `)
}

function makeMailPidNullable(db: Connection): void {
  if (!storedSql(db, 'snoozed_mails').includes('mail_pid INTEGER NOT NULL')) return
  tryStep('Failed to make snoozed_mails.mail_pid nullable', () => {
    rebuildTable(db, () => {
      db.exec('ALTER TABLE snoozed_mails RENAME TO snoozed_mails_notnull')
      createSnoozedMails(db)
      const columns = sharedColumns(db, 'snoozed_mails', 'snoozed_mails_notnull')
      db.exec(`
        INSERT INTO snoozed_mails (${columns}) SELECT ${columns} FROM snoozed_mails_notnull;
        DROP TABLE snoozed_mails_notnull;
      `)
    })
    migrationLog.info('snoozed_mails.mail_pid is now nullable')
  })
}

/** Of several open snoozes that agree in these columns: the newest has the time that the user chose last. */
function keepNewest(db: Connection, columns: string[], warning: string): void {
  const duplicates = `
    SELECT json_group_array(id) AS ids, max(id) AS newest, ${warning} AS warning FROM snoozed_mails
    WHERE status = 'pending' AND ${columns[0]} IS NOT NULL GROUP BY ${columns.join()} HAVING count(*) > 1`
  repairRows(
    'snoozed_mails duplicate consolidation failed',
    () => {
      const remove = db.prepare(
        'DELETE FROM snoozed_mails WHERE id <> @newest AND id IN (SELECT value FROM json_each(@ids))',
      )
      let removed = 0
      for (const group of db
        .prepare<[], { ids: string; newest: number; warning: string }>(duplicates)
        .all()) {
        removed += remove.run(group).changes
        migrationLog.warn(`${group.warning}, kept the newest`)
      }
      return removed
    },
    count => `Removed ${count} duplicate pending snooze row(s)`,
  )
}

interface Candidates {
  id: number
  pid: number
  count: number
  actionId: number
  payload: unknown
}

/**
 * Links open snoozes from before `queued_move_action_id` to the queued move that takes their mail to the
 * server's "Snoozed" folder. An ambiguous match stays as it is: linked to the wrong move, the mail would
 * leave "Snoozed" without its wake-up.
 */
function linkToQueuedMoves(db: Connection): number {
  const snoozes = db
    .prepare<[], Candidates>(`
      SELECT s.id, s.mail_pid AS pid, count(a.id) AS count, min(a.id) AS actionId, a.payload
      FROM snoozed_mails AS s JOIN pending_actions AS a
        ON a.mail_account_id = s.mail_account_id AND a.action_type = 'move_to_mailbox'
        AND a.status IN ('pending', 'processing', 'failed') AND instr(a.payload, s.mail_pid) > 0
      WHERE s.status = 'pending' AND s.queued_move_action_id IS NULL
      GROUP BY s.id
    `)
    .all()
  const link = db.prepare(`
    UPDATE snoozed_mails SET move_state = 'queued', queued_move_action_id = @actionId WHERE id = @id
  `)
  let linked = 0
  for (const { id, pid, count, actionId, payload } of snoozes) {
    if (count > 1)
      migrationLog.warn(`snooze ${id} (pid ${pid}) has ${count} candidate move actions, left as confirmed`)
    else if (movesToSnoozed(payload, pid)) linked += link.run({ id, actionId }).changes
  }
  return linked
}

function movesToSnoozed(payload: unknown, pid: number): boolean {
  const { mailPids, target_mailbox_path: target } = parseRowJsonObject(payload)
  return (
    Array.isArray(mailPids) && mailPids.map(Number).includes(pid) && /snoozed/i.test(String(target ?? ''))
  )
}

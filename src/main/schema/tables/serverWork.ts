import type { Connection } from '#main/database/connection.ts'
import { createdNow } from '#main/database/schemaProbes.ts'
import {
  addColumnsIfMissing,
  addTable,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'

// Work owed to a server that has to survive a restart. Rows are claimed by comparing and setting their
// `status` and deleted once the work is done. Pids and action ids here are plain numbers without foreign keys.

/** How a queued action begins; index and query must have the same text. Large payloads are not stored twice. */
export const PAYLOAD_START_SQL = 'substr(payload, 1, 120)'

/** Stands in `pending_action_mails` for what nobody can read: the action may name any mail. */
export const UNREADABLE_PID = 0

/** For triggers on `pending_actions`, whose payload may have any content. */
const NOTE_NAMED_MAILS = `
  INSERT INTO pending_action_mails (mail_pid, action_id)
  SELECT pid, NEW.id FROM (
    SELECT CAST(value AS INTEGER) AS pid FROM json_each(iif(json_valid(NEW.payload), NEW.payload, '{}'), '$.mailPids')
    UNION SELECT CAST(iif(json_valid(NEW.payload), NEW.payload, '{}') ->> '$.mail_pid' AS INTEGER)
    UNION SELECT ${UNREADABLE_PID} WHERE NOT json_valid(NEW.payload) OR NEW.payload = '{}'
  ) WHERE pid >= 0;`

/** The offline queue with the uids its actions hand to each other, the deletions the sync decided on, and changes that are being made. */
export function setupQueueTables(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS pending_actions (
      id INTEGER PRIMARY KEY AUTOINCREMENT, -- other rows point at it, so it is never used again
      action_type TEXT NOT NULL,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      payload TEXT NOT NULL, -- JSON object
      status TEXT NOT NULL DEFAULT 'pending', -- or 'processing', 'failed'
      created_at INTEGER NOT NULL,
      processed_at INTEGER,
      attempts INTEGER NOT NULL DEFAULT 0,
      max_attempts INTEGER NOT NULL DEFAULT 5,
      last_error TEXT,
      revision INTEGER NOT NULL DEFAULT 0, -- a claim succeeds only for the revision that was read
      newest_mail_pid INTEGER -- the rows of mails up to this one are older than the action
    );
    CREATE INDEX IF NOT EXISTS idx_pending_actions_status ON pending_actions (status, created_at);
    CREATE INDEX IF NOT EXISTS idx_pending_actions_account ON pending_actions (mail_account_id);
    CREATE INDEX IF NOT EXISTS idx_pending_actions_order ON pending_actions (created_at, id);
    CREATE INDEX IF NOT EXISTS idx_pending_actions_payload ON pending_actions (action_type, ${PAYLOAD_START_SQL});

    CREATE TABLE IF NOT EXISTS replay_uid_overrides (
      action_id INTEGER NOT NULL,
      mail_account_id INTEGER NOT NULL,
      mail_pid INTEGER NOT NULL,
      mailbox_path TEXT NOT NULL,
      uid INTEGER NOT NULL,
      uid_validity INTEGER,
      PRIMARY KEY (action_id, mail_pid)
    );
    CREATE INDEX IF NOT EXISTS idx_replay_uid_overrides_pid ON replay_uid_overrides (mail_account_id, mail_pid);

    CREATE TABLE IF NOT EXISTS pending_mail_deletions (
      mail_pid INTEGER PRIMARY KEY,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      mailbox_path TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      mail_uid INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_pending_mail_deletions_account ON pending_mail_deletions (mail_account_id);

    -- Those that have not been compared with their server since a backup was restored, here or on the server. Gmail's All
    -- Mail may be among them.
    CREATE TABLE IF NOT EXISTS restored_folders (
      mailbox_id TEXT PRIMARY KEY,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      newest_pid INTEGER NOT NULL, -- of the mails that came with the backup
      restored_at INTEGER
    );

    -- What the sync has put into Local Folders since its server no longer had it, and where.
    CREATE TABLE IF NOT EXISTS kept_mails (
      mail_pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE, -- that it came from
      mailbox_id TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_kept_mails_account ON kept_mails (mail_account_id);

    CREATE TABLE IF NOT EXISTS begun_changes (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      request TEXT NOT NULL, -- JSON object
      starts INTEGER NOT NULL DEFAULT 0 -- that have tried to finish it
    );
  `)
  setupNamedMails(db)
  addColumnsIfMissing(db, 'pending_actions', [
    { name: 'revision', def: 'INTEGER NOT NULL DEFAULT 0' },
    { name: 'newest_mail_pid', def: 'INTEGER' },
  ])
  addColumnsIfMissing(db, 'replay_uid_overrides', [{ name: 'uid_validity', def: 'INTEGER' }])
  addColumnsIfMissing(db, 'pending_mail_deletions', [{ name: 'mail_uid', def: 'INTEGER' }])
}

/**
 * Which mails each action names. Whoever shows, syncs or changes a mail asks the queue about it, which may hold
 * thousands of changes. The triggers follow whoever writes the queue.
 */
function setupNamedMails(db: Connection): void {
  db.transaction(() => {
    const isNew = createdNow(db, 'pending_action_mails', () =>
      db.exec(`
      CREATE TABLE IF NOT EXISTS pending_action_mails (
        mail_pid INTEGER NOT NULL,
        action_id INTEGER NOT NULL,
        PRIMARY KEY (mail_pid, action_id)
      );
      CREATE INDEX IF NOT EXISTS idx_pending_action_mails_action ON pending_action_mails (action_id);
      CREATE TRIGGER IF NOT EXISTS pending_action_mails_insert AFTER INSERT ON pending_actions BEGIN
        ${NOTE_NAMED_MAILS}
      END;
      CREATE TRIGGER IF NOT EXISTS pending_action_mails_update AFTER UPDATE OF payload ON pending_actions BEGIN
        DELETE FROM pending_action_mails WHERE action_id = OLD.id;
        ${NOTE_NAMED_MAILS}
      END;
      CREATE TRIGGER IF NOT EXISTS pending_action_mails_delete AFTER DELETE ON pending_actions BEGIN
        DELETE FROM pending_action_mails WHERE action_id = OLD.id;
      END;
    `),
    )
    // The triggers fill it.
    if (isNew) db.exec('UPDATE pending_actions SET payload = payload')
  })()
}

/** APPENDs without an answer yet: a retry with the same bytes finds the earlier copy instead of making another. */
export function setupPendingAppendsTable(db: Connection): void {
  addTable(
    db,
    'pending_appends',
    `
      CREATE TABLE IF NOT EXISTS pending_appends (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
        mailbox_path TEXT NOT NULL,
        content_hash TEXT NOT NULL, -- SHA-256 of the raw message
        message_id TEXT,
        fingerprint TEXT NOT NULL, -- JSON object: messageId, subject, from, date
        uid_validity INTEGER,
        uid_next INTEGER, -- before the APPEND: the copy lands at or above it
        origin TEXT NOT NULL, -- 'copy', 'draft' or 'replay'
        created_at INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_pending_appends_target ON pending_appends (mail_account_id, mailbox_path);
    `,
  )
}

/** Mails the user deleted that the server only flagged \Deleted. */
export function setupImapFlaggedDeletionsTable(db: Connection): void {
  addTable(
    db,
    'imap_flagged_deletions',
    `
      CREATE TABLE IF NOT EXISTS imap_flagged_deletions (
        mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
        mailbox_path TEXT NOT NULL,
        uid_validity INTEGER NOT NULL,
        uid INTEGER NOT NULL,
        created_at INTEGER NOT NULL,
        PRIMARY KEY (mail_account_id, mailbox_path, uid_validity, uid)
      )
    `,
  )
}

const CALDAV_COLUMNS: readonly ColumnSpec[] = [
  { name: 'caldav_account_id', def: 'TEXT NOT NULL' },
  { name: 'calendar_url', def: 'TEXT NOT NULL' },
  { name: 'uid', def: 'TEXT NOT NULL' },
  { name: 'action', def: 'TEXT NOT NULL' }, // 'put' or 'delete'
  { name: 'ics', def: 'TEXT' },
  { name: 'source', def: 'TEXT NOT NULL' }, // 'manual', 'rule' or 'invitation-reply'
  { name: 'summary', def: 'TEXT' },
  { name: 'generation', def: 'INTEGER NOT NULL DEFAULT 1' }, // a finished run removes the row only under the one it ran
  { name: 'attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'next_attempt_at', def: 'INTEGER NOT NULL' },
  { name: 'last_error', def: 'TEXT' },
  { name: 'last_status', def: 'INTEGER' },
  { name: 'created_at', def: 'INTEGER NOT NULL' },
  { name: 'held', def: 'INTEGER NOT NULL DEFAULT 0' }, // 1: came with a backup and waits to be released
  { name: 'sender', def: 'TEXT' },
  { name: 'replace_confirmed', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'add_only', def: 'INTEGER NOT NULL DEFAULT 0' },
]

/** Writes to CalDAV calendars. A newer write of an event replaces the content of its row. */
export function setupCaldavPendingWritesTable(db: Connection): void {
  addTable(
    db,
    'caldav_pending_writes',
    `
CREATE TABLE IF NOT EXISTS caldav_pending_writes (
  id INTEGER PRIMARY KEY,
  ${columnsSql(CALDAV_COLUMNS)},
  UNIQUE (caldav_account_id, calendar_url, uid)
);
CREATE INDEX IF NOT EXISTS idx_caldav_pending_writes_due ON caldav_pending_writes (next_attempt_at)`,
  )
  addColumnsIfMissing(db, 'caldav_pending_writes', CALDAV_COLUMNS)
}

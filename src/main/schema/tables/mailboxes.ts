import type { Connection } from '#main/database/connection.ts'
import {
  addColumnsIfMissing,
  addFilledColumn,
  addTable,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'
import { repairRows } from '#main/schema/migrationLog.ts'

const NOTIFICATIONS_ENABLED: ColumnSpec = { name: 'notifications_enabled', def: 'INTEGER NOT NULL DEFAULT 0' }

const MAILBOX_COLUMNS: readonly ColumnSpec[] = [
  { name: 'path', def: 'TEXT' },
  { name: 'name', def: 'TEXT' },
  { name: 'delimiter', def: 'TEXT' },
  { name: 'flags', def: 'TEXT' }, // JSON array, as is `permanent_flags`
  { name: 'permanent_flags', def: 'TEXT' },
  { name: 'special_use', def: 'TEXT' }, // the role as `folderRoleOf` gives it: 'trash'
  { name: 'is_exists', def: 'INTEGER' },
  { name: 'mail_account_id', def: 'INTEGER' },
  { name: 'amount_messages', def: 'INTEGER' },
  { name: 'amount_unseen', def: 'INTEGER' },
  { name: 'parent_path', def: 'TEXT' },
  { name: 'parents', def: 'TEXT' }, // JSON array of the ancestors' paths
  { name: 'order_number', def: 'INTEGER' }, // rewritten by every folder list of the server
  { name: 'uid_validity', def: 'INTEGER' },
  NOTIFICATIONS_ENABLED,
  // 1 once the server has listed the folder. One that is not confirmed is never pruned, mail and all.
  { name: 'server_confirmed', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'custom_order', def: 'INTEGER' }, // where the user dragged the folder to
  { name: 'special_use_override', def: 'INTEGER DEFAULT 0' }, // 1 when the user chose the role
  { name: 'is_of_others', def: 'INTEGER NOT NULL DEFAULT 0' }, // 1 for another user's folder or a public one
]

const STATE_COLUMNS: readonly ColumnSpec[] = [
  { name: 'last_uid', def: 'INTEGER DEFAULT 0' },
  { name: 'uid_validity', def: 'INTEGER DEFAULT 0' }, // the generation `last_uid` belongs to
  { name: 'highest_modseq', def: 'INTEGER' },
  { name: 'sync_phase', def: "TEXT DEFAULT 'metadata'" },
  { name: 'last_metadata_uid', def: 'INTEGER DEFAULT 0' },
  { name: 'last_body_uid', def: 'INTEGER DEFAULT 0' },
  { name: 'pending_body_uids', def: "TEXT DEFAULT '[]'" },
]

/**
 * The stored complete message of each mail in Local Folders. Several mails may share a file, which the clean-up
 * of that store removes; a deleted mail takes only its row along.
 */
const LOCAL_MAIL_SOURCES = `
  CREATE TABLE IF NOT EXISTS local_mail_sources (
    pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
    file TEXT NOT NULL,
    size INTEGER NOT NULL,
    sha256 TEXT,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_local_mail_sources_file ON local_mail_sources (file);`

/** The folders, and the cursor of each folder's sync under the same id. */
export function createMailboxTables(db: Connection): void {
  db.exec(`
CREATE TABLE IF NOT EXISTS mailboxes (
  id TEXT PRIMARY KEY,
  ${columnsSql(MAILBOX_COLUMNS)}
);
CREATE TABLE IF NOT EXISTS mailbox_state (
  id TEXT PRIMARY KEY,
  mail_account_id INTEGER NOT NULL,
  mailbox_path TEXT NOT NULL,
  ${columnsSql(STATE_COLUMNS)}
)`)
  addFilledColumn(
    db,
    'mailboxes',
    NOTIFICATIONS_ENABLED,
    () =>
      db.exec(`
        UPDATE mailboxes SET notifications_enabled = 1
        WHERE lower(replace(special_use, '\\', '')) IN ('inbox', 'important', 'flagged') OR upper(path) = 'INBOX'
      `),
    'Failed to switch on the notifications of the usual folders',
  )
  addColumnsIfMissing(db, 'mailboxes', MAILBOX_COLUMNS)
  addColumnsIfMissing(db, 'mailbox_state', STATE_COLUMNS)
  // Earlier versions also stored a role as the server writes it, "\Trash".
  db.exec(`
    UPDATE mailboxes SET special_use = lower(replace(special_use, '\\', ''))
    WHERE special_use GLOB '*[\\A-Z]*';

    CREATE INDEX IF NOT EXISTS idx_mailboxes_account_id ON mailboxes (mail_account_id);
    CREATE INDEX IF NOT EXISTS idx_mailboxes_special_use ON mailboxes (special_use);
    CREATE INDEX IF NOT EXISTS idx_mailboxes_account_special ON mailboxes (mail_account_id, special_use);
    CREATE INDEX IF NOT EXISTS idx_mailbox_state_account ON mailbox_state (mail_account_id);
  `)
  // A folder whose generation only its sync cursor knows takes it from there.
  const fill = `
    UPDATE mailboxes SET uid_validity = state.uid_validity FROM mailbox_state state
    WHERE state.id = mailboxes.id AND state.uid_validity > 0 AND ifnull(mailboxes.uid_validity, 0) = 0`
  repairRows(
    'mailboxes.uid_validity backfill failed',
    () => db.prepare(fill).run().changes,
    count => `Backfilled uid_validity on ${count} mailbox row(s) from mailbox_state`,
  )
  addTable(db, 'local_mail_sources', LOCAL_MAIL_SOURCES)
}

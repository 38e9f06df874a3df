import type { Connection } from '#main/database/connection.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { migrateThreadEventActions } from '#main/schema/migrations/threadEventActions.ts'

/** Conversations: one row for each, and a tree with one node for each message in it. */
export function createThreadTables(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS threads (
      thread_id TEXT PRIMARY KEY,
      root_uid INTEGER NOT NULL DEFAULT 0,
      number_of_mails INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER,
      mail_account_id INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_threads_account ON threads (mail_account_id);

    CREATE TABLE IF NOT EXISTS thread_messages (
      thread_id TEXT NOT NULL REFERENCES threads (thread_id) ON DELETE CASCADE,
      mail_pid INTEGER NOT NULL REFERENCES mails (pid) ON DELETE CASCADE,
      parent_mail_pid INTEGER REFERENCES mails (pid) ON DELETE SET NULL,
      depth INTEGER DEFAULT 0,
      sort_order INTEGER,
      PRIMARY KEY (thread_id, mail_pid)
    );
    CREATE INDEX IF NOT EXISTS idx_thread_messages_parent ON thread_messages (parent_mail_pid);
    -- Deleting a mail looks its nodes up by pid alone, which the primary key cannot serve.
    CREATE INDEX IF NOT EXISTS idx_thread_messages_mail_pid ON thread_messages (mail_pid);
    DROP INDEX IF EXISTS idx_thread_messages_depth;
  `)
}

/** The history of conversations. */
export function setupThreadEvents(db: Connection, log?: MigrationLog): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS thread_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      thread_id TEXT NOT NULL REFERENCES threads (thread_id) ON DELETE CASCADE,
      mail_pid INTEGER REFERENCES mails (pid) ON DELETE SET NULL,
      event_type TEXT NOT NULL,
      actor TEXT DEFAULT 'user',
      occurred_at INTEGER NOT NULL,
      tag_id INTEGER,
      data TEXT, -- JSON object
      action_id TEXT -- shared by the rows of one user action
    );
    CREATE INDEX IF NOT EXISTS idx_thread_events_thread_time ON thread_events (thread_id, occurred_at);
    CREATE INDEX IF NOT EXISTS idx_thread_events_mail ON thread_events (mail_pid);
    CREATE INDEX IF NOT EXISTS idx_thread_events_type ON thread_events (event_type);
    -- The entries of mails that are in no thread yet.
    CREATE TABLE IF NOT EXISTS waiting_thread_events (
      id INTEGER PRIMARY KEY,
      mail_pid INTEGER NOT NULL REFERENCES mails (pid) ON DELETE CASCADE,
      event_json TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_waiting_thread_events_mail ON waiting_thread_events (mail_pid);
  `)
  migrateThreadEventActions(db, log)
}

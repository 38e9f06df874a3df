/*
 * Creates the tables for mail rules, for the work those rules leave waiting, and for saved
 * searches. Lists and conditions are kept as JSON text, so SQLite checks none of their content.
 * Tables come first, then columns that an older database may lack, then the indexes that name such
 * columns.
 */
import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'

/**
 * Rows here refer to mail_accounts and mails, so those tables must exist before anything is
 * written.
 */
export function createAutomationTables(db: Connection): void {
  // The waiting tables differ in lifetime: a row in automation_pending_rules goes with its mail,
  // while one in automation_deferred_actions has no reference to mails and stays when the mail's
  // row is deleted. Both go by pid as primary key, so a mail has at most one row in each.
  db.exec(`
    CREATE TABLE IF NOT EXISTS automation_rules (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      description TEXT,
      enabled INTEGER NOT NULL DEFAULT 1,
      match_mode TEXT NOT NULL DEFAULT 'ALL', -- 'ALL', 'ANY', 'NONE' or 'EXACTLY_ONE'
      stop_processing INTEGER NOT NULL DEFAULT 0,
      conditions_json TEXT NOT NULL,
      actions_json TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    );

    -- Rules the user must look at. A mark counts only while the rule still has the digest.
    CREATE TABLE IF NOT EXISTS automation_rule_attention (
      rule_id TEXT PRIMARY KEY,
      reason TEXT NOT NULL,
      detail_json TEXT NOT NULL,
      rule_digest TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );

    -- Actions of rules that wait for the end of a sync, by the pid that the mail had when its rules ran.
    CREATE TABLE IF NOT EXISTS automation_deferred_actions (
      pid INTEGER PRIMARY KEY,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      items_json TEXT NOT NULL
    );

    -- Folder targets of imported rules that wait for the first folder list of their account.
    CREATE TABLE IF NOT EXISTS imported_rule_folder_targets (
      rule_id TEXT NOT NULL,
      action_id TEXT NOT NULL,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      segments_json TEXT NOT NULL,
      stored_value TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (rule_id, action_id)
    );

    -- New mails whose rules wait for the body.
    CREATE TABLE IF NOT EXISTS automation_pending_rules (
      pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
      mailbox_id TEXT NOT NULL,
      headers TEXT,
      held_at INTEGER NOT NULL
    );
  `)
  // The CREATE above does not name was_read, so a fresh database gets it here too. Rows already
  // waiting read as 0.
  addColumnsIfMissing(db, 'automation_pending_rules', [
    { name: 'was_read', def: 'INTEGER NOT NULL DEFAULT 0' },
  ])
  createSavedSearches(db)
}

/**
 * Used for both the CREATE and the later adding of columns. SQLite refuses to add a NOT NULL
 * column without a default to an existing table, so a new entry needs a default or must allow
 * NULL.
 */
const SAVED_SEARCH_COLUMNS: readonly ColumnSpec[] = [
  { name: 'name', def: 'TEXT NOT NULL' },
  { name: 'icon', def: 'TEXT' },
  { name: 'color_hex', def: 'TEXT' },
  { name: 'order_number', def: 'INTEGER DEFAULT 0' },
  { name: 'mail_account_id', def: 'INTEGER' }, // NULL: all accounts
  { name: 'criteria_json', def: 'TEXT NOT NULL' },
  { name: 'cached_count', def: 'INTEGER' },
  { name: 'created_at', def: 'INTEGER NOT NULL' },
  { name: 'updated_at', def: 'INTEGER NOT NULL' },
  { name: 'folder_type', def: "TEXT DEFAULT 'saved_search'" }, // or 'smart_folder'
  { name: 'show_in_sidebar', def: 'INTEGER DEFAULT 0' },
  { name: 'auto_refresh', def: 'INTEGER DEFAULT 1' },
  { name: 'refresh_interval_seconds', def: 'INTEGER DEFAULT 300' },
  { name: 'cached_unread_count', def: 'INTEGER' },
  { name: 'last_refreshed_at', def: 'INTEGER' },
]

/** Saved searches and smart folders, told apart by `folder_type`. */
function createSavedSearches(db: Connection): void {
  // Deleting an account keeps its searches and sets mail_account_id to NULL, which then means all
  // accounts.
  db.exec(`
CREATE TABLE IF NOT EXISTS saved_searches (
  id TEXT PRIMARY KEY,
  ${columnsSql(SAVED_SEARCH_COLUMNS)},
  FOREIGN KEY (mail_account_id) REFERENCES mail_accounts (id) ON DELETE SET NULL
)`)
  addColumnsIfMissing(db, 'saved_searches', SAVED_SEARCH_COLUMNS)
  // Must follow the adding of columns: an index on a column that an older table still lacks would
  // fail.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_saved_searches_order ON saved_searches (order_number);
    CREATE INDEX IF NOT EXISTS idx_saved_searches_sidebar
      ON saved_searches (folder_type, show_in_sidebar, order_number);
  `)
}

/*
 * Creates the tables for reusable pieces of text, then tidies references to signatures. The last
 * step writes to the account and alias tables, so these must already exist with their
 * default_signature_id columns.
 */
import type { Connection } from '#main/database/connection.ts'
import { guarded } from '#main/foundation/failures.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'

/** Signatures, snippets and templates. Times are epoch ms. */
export function createComposeTables(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS signatures (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      content_html TEXT DEFAULT ''
    );

    CREATE TABLE IF NOT EXISTS snippets (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      content_html TEXT DEFAULT '',
      trigger_keyword TEXT,
      order_number INTEGER DEFAULT 0,
      is_favorite INTEGER DEFAULT 0,
      created_at INTEGER DEFAULT (unixepoch() * 1000),
      updated_at INTEGER DEFAULT (unixepoch() * 1000)
    );
    CREATE INDEX IF NOT EXISTS idx_snippets_order ON snippets (order_number);

    CREATE TABLE IF NOT EXISTS templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      content_html TEXT DEFAULT '',
      order_number INTEGER DEFAULT 0,
      is_favorite INTEGER DEFAULT 0,
      created_at INTEGER DEFAULT (unixepoch() * 1000),
      updated_at INTEGER DEFAULT (unixepoch() * 1000)
    );
    CREATE INDEX IF NOT EXISTS idx_templates_order ON templates (order_number);
  `)
  // An older snippets table may lack the keyword, and the index below names it both as its key and
  // in its condition.
  addColumnsIfMissing(db, 'snippets', [{ name: 'trigger_keyword', def: 'TEXT' }])
  guarded('[DB] Error creating idx_snippets_trigger_keyword:', () =>
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_snippets_trigger_keyword ON snippets (trigger_keyword)
        WHERE trigger_keyword IS NOT NULL AND trigger_keyword <> ''
    `),
  )
  // The default_signature_id columns carry no foreign key, so a deleted signature leaves its id
  // behind. If signature 3 is gone, an account with 3 gets NULL and one with an existing id keeps
  // it. With no signatures left, all such references are cleared.
  guarded('[DB] Error clearing dangling default_signature_id references:', () => {
    for (const table of ['mail_account_aliases', 'mail_accounts']) {
      db.exec(`
        UPDATE ${table} SET default_signature_id = NULL
        WHERE default_signature_id IS NOT NULL AND default_signature_id NOT IN (SELECT id FROM signatures)
      `)
    }
  })
}

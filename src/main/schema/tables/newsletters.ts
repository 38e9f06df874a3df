/*
 * Creates the newsletter table and its indexes if absent, then brings a table from an older
 * database up to the same columns.
 */
import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'

/** One row for each newsletter sender and receiving account. Times are epoch ms. */
export function createNewsletters(db: Connection): void {
  // Two lists that share a sender address share one row per account, since `list_id` is not in the
  // key. The key compares case-sensitively, so `News@x` and `news@x` would count as two senders.
  db.exec(`
    CREATE TABLE IF NOT EXISTS newsletters (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      list_id TEXT,
      sender_email TEXT NOT NULL, -- lower case
      sender_name TEXT,
      unsubscribe_url TEXT,
      unsubscribe_mailto TEXT,
      has_one_click_unsubscribe INTEGER DEFAULT 0,
      mail_account_id INTEGER NOT NULL,
      first_seen_date INTEGER,
      last_seen_date INTEGER,
      email_count INTEGER DEFAULT 1,
      read_count INTEGER DEFAULT 0,
      is_unsubscribed INTEGER DEFAULT 0,
      unsubscribed_at INTEGER,
      detection_confidence TEXT DEFAULT 'high', -- or 'medium', 'low'
      recipient_identity TEXT, -- the own address it was sent to
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      UNIQUE (sender_email, mail_account_id)
    );
    CREATE INDEX IF NOT EXISTS idx_newsletters_account ON newsletters (mail_account_id);
    CREATE INDEX IF NOT EXISTS idx_newsletters_sender ON newsletters (sender_email);
  `)
  // `IF NOT EXISTS` leaves an existing table unchanged, so older databases get this column only
  // here, NULL in their rows.
  addColumnsIfMissing(db, 'newsletters', [{ name: 'recipient_identity', def: 'TEXT' }])
}

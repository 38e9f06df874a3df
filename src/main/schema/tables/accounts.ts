import type { Connection } from '#main/database/connection.ts'
import {
  addColumnsIfMissing,
  addFilledColumn,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'

// In seconds, to half a day: when the server last let its folders be looked at.
const SYNCED_AT: ColumnSpec = { name: 'synced_at', def: 'INTEGER' }

const ACCOUNT_COLUMNS: readonly ColumnSpec[] = [
  { name: 'name', def: 'TEXT' },
  { name: 'internal_name', def: 'TEXT' }, // the label lists prefer to name and address
  { name: 'email_address', def: 'TEXT' }, // empty for Local Folders
  { name: 'hide_from_compose', def: 'INTEGER DEFAULT 0' },
  { name: 'exclude_from_grouped_mailboxes', def: 'INTEGER DEFAULT 0' },
  { name: 'notifications_enabled', def: 'INTEGER DEFAULT 1' },
  { name: 'default_signature_id', def: 'INTEGER' },
  { name: 'account_type', def: "TEXT DEFAULT 'imap'" }, // 'local' for Local Folders; NULL reads as 'imap'
  { name: 'order_number', def: 'INTEGER DEFAULT 0' },
  { name: 'color', def: 'TEXT' },
  { name: 'smime_signing_cert_id', def: 'INTEGER' },
  { name: 'smime_encryption_cert_id', def: 'INTEGER' },
  { name: 'smime_default_sign', def: 'INTEGER DEFAULT 0' },
  { name: 'smime_default_encrypt', def: 'INTEGER DEFAULT 0' },
  { name: 'smime_ldap_url', def: 'TEXT' },
  { name: 'smime_ldap_base_dn', def: 'TEXT' },
  { name: 'autocrypt_prefer_encrypt', def: "TEXT DEFAULT 'nopreference'" },
  { name: 'gmail_tag_labels', def: 'INTEGER NOT NULL DEFAULT 1' }, // 1: tags are written as labels too
  SYNCED_AT,
  { name: 'compared_pid', def: 'INTEGER' }, // the newest mail when all folders had last been compared
]

// Passwords and tokens are no columns: they live in the sealed `mailCredentials` of the settings store.
const CREDENTIALS_COLUMNS: readonly ColumnSpec[] = [
  { name: 'mail_account_id', def: 'INTEGER' },
  { name: 'email_address', def: 'TEXT' },
  { name: 'provider', def: 'TEXT' },
  { name: 'incoming_server', def: 'TEXT' },
  { name: 'incoming_port', def: 'INTEGER' },
  { name: 'incoming_secure', def: 'INTEGER' }, // 1: TLS from the first byte
  { name: 'incoming_username', def: 'TEXT' },
  { name: 'outgoing_server', def: 'TEXT' },
  { name: 'outgoing_port', def: 'INTEGER' },
  { name: 'outgoing_secure', def: 'INTEGER' },
  { name: 'outgoing_username', def: 'TEXT' },
  { name: 'bridge_cert_pem', def: 'TEXT' }, // the certificate pinned for a mail bridge on this machine
  { name: 'bridge_cert_sha256', def: 'TEXT' },
  { name: 'bridge_cert_pinned_at', def: 'INTEGER' },
  { name: 'incoming_starttls', def: 'INTEGER' },
  { name: 'outgoing_starttls', def: 'INTEGER' },
]

export function createAccountTables(db: Connection): void {
  db.exec(`
CREATE TABLE IF NOT EXISTS mail_accounts (
  id INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT,
  ${columnsSql(ACCOUNT_COLUMNS)}
);
CREATE TABLE IF NOT EXISTS mail_account_aliases (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
  email_address TEXT NOT NULL,
  display_name TEXT,
  default_signature_id INTEGER,
  order_number INTEGER DEFAULT 0
);
CREATE TABLE IF NOT EXISTS mail_account_credentials (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  ${columnsSql(CREDENTIALS_COLUMNS)}
)`)
  addFilledColumn(
    db,
    'mail_accounts',
    SYNCED_AT,
    () => db.exec('UPDATE mail_accounts SET synced_at = unixepoch()'),
    'Failed to date the last sync of the accounts',
  )
  addColumnsIfMissing(db, 'mail_accounts', ACCOUNT_COLUMNS)
  addColumnsIfMissing(db, 'mail_account_credentials', CREDENTIALS_COLUMNS)
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_mail_accounts_type ON mail_accounts (account_type);
    CREATE INDEX IF NOT EXISTS idx_mail_accounts_order ON mail_accounts (order_number);
    CREATE INDEX IF NOT EXISTS idx_mail_account_aliases_account ON mail_account_aliases (mail_account_id);
  `)
}

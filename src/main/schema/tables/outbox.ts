import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { tryStep } from '#main/schema/migrationLog.ts'

const OUTBOX_COLUMNS: readonly ColumnSpec[] = [
  { name: 'mail_account_id', def: 'INTEGER NOT NULL' },
  { name: 'subject', def: 'TEXT' },
  { name: 'mail_body', def: 'TEXT NOT NULL' },
  { name: 'from_address', def: 'TEXT NOT NULL' },
  { name: 'to_addresses', def: 'TEXT NOT NULL' }, // JSON array, like the next three
  { name: 'cc_addresses', def: "TEXT DEFAULT '[]'" },
  { name: 'bcc_addresses', def: "TEXT DEFAULT '[]'" },
  { name: 'reply_to', def: "TEXT DEFAULT '[]'" },
  { name: 'in_reply_to', def: 'TEXT' },
  { name: 'forwarded_of', def: 'TEXT' },
  { name: 'references_header', def: 'TEXT' },
  { name: 'attachments_json', def: "TEXT DEFAULT '[]'" },
  { name: 'pgp_options_json', def: 'TEXT' }, // never with a passphrase
  { name: 'recipient_names_json', def: 'TEXT' },
  { name: 'request_read_receipt', def: 'INTEGER DEFAULT 0' },
  { name: 'status', def: "TEXT NOT NULL DEFAULT 'pending'" }, // or 'sending', 'editing', 'failed'
  { name: 'created_at', def: 'INTEGER NOT NULL' },
  { name: 'sent_at', def: 'INTEGER' },
  { name: 'attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'max_attempts', def: 'INTEGER NOT NULL DEFAULT 3' },
  { name: 'last_error', def: 'TEXT' },
  { name: 'delay_until', def: 'INTEGER' }, // the time to undo sending
  { name: 'post_send_action', def: 'TEXT' }, // 'archive' or 'removeFlags'
  { name: 'rsvp_event_id', def: 'INTEGER' },
  { name: 'original_account_id', def: 'INTEGER' }, // holds the mail that was answered or forwarded
  { name: 'compose_body', def: 'TEXT' }, // the body as the compose window had it
  { name: 'ics_payload_json', def: 'TEXT' },
  { name: 'draft_pid', def: 'INTEGER' },
  { name: 'message_id', def: 'TEXT' },
  { name: 'text_id', def: 'INTEGER' }, // a long text and its `compose_body` stand in this row of `outbox_texts`
  { name: 'named_json', def: 'TEXT' }, // `to` and `cc` of a mail that is owed to some of them alone
  { name: 'refused_json', def: 'TEXT' }, // set once the server may have the mail: whom it had refused by then
  { name: 'is_confirmed', def: 'INTEGER NOT NULL DEFAULT 0' }, // 1: leaves whatever became of its draft
]

/** What remains to be done after a mail was delivered. */
const SENT_COPY_COLUMNS: readonly ColumnSpec[] = [
  { name: 'mail_account_id', def: 'INTEGER NOT NULL' },
  { name: 'message_id', def: 'TEXT' },
  { name: 'raw_file', def: 'TEXT' }, // NULL once appended, or when no copy is owed
  { name: 'local_mail_pid', def: 'INTEGER' },
  { name: 'subject', def: 'TEXT' },
  { name: 'in_reply_to', def: 'TEXT' }, // gets \Answered
  { name: 'forwarded_of', def: 'TEXT' }, // gets $Forwarded
  { name: 'append_done', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'answered_done', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'answered_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'forwarded_done', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'forwarded_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'post_send_action', def: 'TEXT' },
  { name: 'post_send_done', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'post_send_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'redirected_pid', def: 'INTEGER' },
  { name: 'redirected_done', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'redirected_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'resent_message_id', def: 'TEXT' },
  { name: 'original_account_id', def: 'INTEGER' },
  { name: 'sync_attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'status', def: "TEXT NOT NULL DEFAULT 'pending'" }, // or 'processing', 'failed'
  { name: 'created_at', def: 'INTEGER NOT NULL' },
  { name: 'attempts', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'last_error', def: 'TEXT' },
  { name: 'next_attempt_at', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'append_retry_at', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'failure_streak', def: 'INTEGER NOT NULL DEFAULT 0' },
  { name: 'append_refusal', def: 'TEXT' }, // 'over-quota', 'too-big', 'missing-folder' or 'rejected'
  { name: 'server_reason', def: 'TEXT' },
  { name: 'probe_first', def: 'INTEGER NOT NULL DEFAULT 0' }, // 1: look for an earlier copy before appending
]

/** Earlier versions stored passphrases. */
const SCRUB_PASSPHRASES = `
  UPDATE outbox SET pgp_options_json = json_remove(pgp_options_json, '$.passphrase')
  WHERE CASE WHEN json_valid(pgp_options_json)
    THEN json_type(pgp_options_json, '$.passphrase') IS NOT NULL END`

export function createOutboxTables(db: Connection): void {
  // The write worker adds and removes them: a text with photos holds up every window for half a second.
  db.exec(`CREATE TABLE IF NOT EXISTS outbox_texts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    mail_body TEXT NOT NULL,
    compose_body TEXT
  )`)
  createWithAccount(db, 'outbox', OUTBOX_COLUMNS)
  createWithAccount(db, 'pending_sent_copies', SENT_COPY_COLUMNS)
  tryStep('Removing stored outbox passphrases failed', () => db.exec(SCRUB_PASSPHRASES))
}

function createWithAccount(db: Connection, table: string, columns: readonly ColumnSpec[]): void {
  db.exec(`
CREATE TABLE IF NOT EXISTS ${table} (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  ${columnsSql(columns)},
  FOREIGN KEY (mail_account_id) REFERENCES mail_accounts (id) ON DELETE CASCADE
);
CREATE INDEX IF NOT EXISTS idx_${table}_status ON ${table} (status, created_at)`)
  addColumnsIfMissing(db, table, columns)
}

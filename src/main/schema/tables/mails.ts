import type { Connection } from '#main/database/connection.ts'
import { hasColumn, isEmpty } from '#main/database/schemaProbes.ts'
import {
  addColumnsIfMissing,
  addFilledColumn,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
import { markEncryptedMailsForContentPass } from '#main/schema/repairs/mailRows.ts'
import {
  BASE_INDEXES,
  CONTENT_INDEXES,
  createMailIndexes,
  dropObsoleteMailListIndexes,
  ensureMailIndexes,
  IDENTITY_INDEXES,
  MAIL_LIST_INDEXES,
  READ_STATE_INDEXES,
  SENDER_DOMAIN_INDEXES,
  SMART_FOLDER_INDEXES,
} from '#main/schema/tables/mailIndexes.ts'

// One row is one copy of a message in one folder. `pid` locates that copy; what the user attaches to the
// message (tags, notes, pins, snoozes, follow-ups) hangs off the account and `mail_identity`, because a move
// made elsewhere arrives as a deletion and an insertion.

/** Computed on read, never written. */
export const GENERATED_MAIL_COLUMNS = {
  is_seen: `INTEGER GENERATED ALWAYS AS (
    CASE WHEN instr(lower(ifnull(flags, '[]')), '"seen"') > 0
      OR instr(lower(ifnull(flags, '[]')), '\\seen"') > 0 THEN 1 ELSE 0 END) VIRTUAL`,
  sender_domain: `TEXT GENERATED ALWAYS AS (
    CASE WHEN instr(sender_email, '@') > 0 THEN substr(sender_email, instr(sender_email, '@') + 1) END) VIRTUAL`,
  mail_identity: `TEXT GENERATED ALWAYS AS (
    CASE WHEN instr(message_id, '__dup_uid') > 0
      THEN substr(message_id, 1, instr(message_id, '__dup_uid') - 1) ELSE message_id END) VIRTUAL`,
}

/** Older versions stored system flags as servers write them, with a backslash and capitals. */
export const HAS_SERVER_FLAGS = "instr(flags, '\\') > 0"
export const FLAGS_AS_STORED_NOW = "replace(lower(flags), '\\', '')"

/**
 * The mail has an identity to hang things off: a real Message-ID, and an account, which the mail may outlive for a
 * while.
 */
export const HAS_USABLE_IDENTITY =
  "(instr(mail_identity, '@') > 0 AND mail_account_id IN (SELECT id FROM mail_accounts))"

const SENDER_EMAIL: ColumnSpec = { name: 'sender_email', def: 'TEXT' }
const FIRST_RECIPIENT_EMAIL: ColumnSpec = { name: 'first_recipient_email', def: 'TEXT' }
const PGP_SIGNATURE_STATE: ColumnSpec = { name: 'pgp_signature_state', def: 'TEXT' }
const CRYPTO_CONTENT_STATUS: ColumnSpec = { name: 'crypto_content_status', def: 'TEXT' }

/** Columns that a filled table gets together with their values. */
const FILLED_COLUMNS = [SENDER_EMAIL, FIRST_RECIPIENT_EMAIL, PGP_SIGNATURE_STATE, CRYPTO_CONTENT_STATUS]

const COLUMNS_BEFORE_GENERATED: readonly ColumnSpec[] = [
  { name: 'id', def: 'TEXT' }, // the server's message id, else a digest of folder, UIDVALIDITY and uid
  { name: 'uid', def: 'INTEGER' },
  { name: 'subject', def: 'TEXT' },
  { name: 'flag_color', def: 'TEXT' },
  { name: 'date', def: 'INTEGER' }, // epoch ms
  { name: 'mail_to', def: 'TEXT' }, // this and the next five: JSON arrays of {name, address}
  { name: 'mail_from', def: 'TEXT' },
  { name: 'mail_sender', def: 'TEXT' },
  { name: 'mail_cc', def: 'TEXT' },
  { name: 'mail_bcc', def: 'TEXT' },
  { name: 'mail_replyto', def: 'TEXT' },
  { name: 'flags', def: 'TEXT' }, // JSON array of lower-case keywords without backslashes
  { name: 'message_id', def: 'TEXT' }, // a second copy in one folder carries `__dup_uid` and its uid
  { name: 'mail_preview', def: 'TEXT' },
  { name: 'mail_references', def: 'TEXT' },
  { name: 'in_reply_to', def: 'TEXT' },
  { name: 'thread_id', def: 'TEXT' },
  { name: 'mailbox_id', def: 'TEXT' },
  { name: 'mail_account_id', def: 'INTEGER' },
  { name: 'uid_validity', def: 'INTEGER' },
  { name: 'is_contact_synced', def: 'INTEGER DEFAULT 0' },
  { name: 'size', def: 'INTEGER DEFAULT 0' },
  { name: 'amount_attachments', def: 'INTEGER DEFAULT 0' }, // kept by the triggers of `attachments`
  { name: 'pgp_status', def: 'TEXT' },
  { name: 'pgp_signed_by', def: 'TEXT' },
  { name: 'pgp_signature_valid', def: 'INTEGER' },
  { name: 'pgp_error', def: 'TEXT' },
  PGP_SIGNATURE_STATE,
  { name: 'smime_status', def: 'TEXT' },
  { name: 'smime_signed_by', def: 'TEXT' },
  { name: 'smime_signature_valid', def: 'INTEGER' },
  { name: 'smime_error', def: 'TEXT' },
  { name: 'is_system_message', def: 'INTEGER DEFAULT 0' },
  SENDER_EMAIL,
  { name: 'is_reaction', def: 'INTEGER DEFAULT 0' },
  { name: 'is_redirected', def: 'INTEGER DEFAULT 0' },
  { name: 'reaction_emoji', def: 'TEXT' },
  { name: 'reaction_parent_message_id', def: 'TEXT' }, // without angle brackets
  { name: 'reaction_source', def: 'TEXT' },
]

const COLUMNS_AFTER_GENERATED: readonly ColumnSpec[] = [
  { name: 'server_id', def: 'TEXT' }, // EMAILID or X-GM-MSGID; never mixed into the identity
  { name: 'server_id_kind', def: 'TEXT' },
  FIRST_RECIPIENT_EMAIL,
  { name: 'is_from_blocked_sender', def: 'INTEGER DEFAULT 0' },
  { name: 'tnef_status', def: 'TEXT' },
  { name: 'priority', def: 'TEXT' },
  { name: 'bounce_type', def: 'TEXT' },
  { name: 'dsn_status', def: 'TEXT' }, // of a bounce, or AUTOMATIC_ANSWER
  { name: 'is_bounce', def: 'INTEGER DEFAULT 0' },
  { name: 'is_read_receipt', def: 'INTEGER DEFAULT 0' },
  { name: 'original_recipient', def: 'TEXT' },
  { name: 'original_message_id', def: 'TEXT' },
  { name: 'bounce_reason', def: 'TEXT' },
  { name: 'dsn_code', def: 'TEXT' },
  { name: 'bounce_checked', def: 'INTEGER DEFAULT 0' },
  { name: 'has_read_receipt', def: 'INTEGER DEFAULT 0' }, // on the sent mail that a receipt answers
  { name: 'read_receipt_date', def: 'TEXT' },
  { name: 'read_receipt_by', def: 'TEXT' },
  { name: 'auth_spf_result', def: 'TEXT' }, // `auth_*`: what Authentication-Results says
  { name: 'auth_spf_domain', def: 'TEXT' },
  { name: 'auth_dkim_result', def: 'TEXT' },
  { name: 'auth_dkim_domain', def: 'TEXT' },
  { name: 'auth_dkim_selector', def: 'TEXT' },
  { name: 'auth_dkim_count', def: 'INTEGER DEFAULT 0' },
  { name: 'auth_dmarc_result', def: 'TEXT' },
  { name: 'auth_dmarc_domain', def: 'TEXT' },
  { name: 'auth_dmarc_policy', def: 'TEXT' },
  { name: 'auth_checked', def: 'INTEGER DEFAULT 0' },
  { name: 'dkim_client_result', def: 'TEXT' }, // `dkim_client_*`: the app's own verification
  { name: 'dkim_client_domain', def: 'TEXT' },
  { name: 'dkim_client_selector', def: 'TEXT' },
  { name: 'dkim_client_detail', def: 'TEXT' },
  { name: 'dkim_client_checked', def: 'INTEGER DEFAULT 0' },
  { name: 'dkim_client_checked_at', def: 'INTEGER' },
  { name: 'draft_protection', def: 'TEXT' },
  { name: 'draft_crypto_choice', def: 'TEXT' },
  CRYPTO_CONTENT_STATUS, // 'pending' while the content still waits to be opened
  { name: 'is_newsletter', def: 'INTEGER DEFAULT 0' },
  { name: 'mdn_requested', def: 'TEXT' }, // the address that asked for a read receipt
  { name: 'mdn_response_sent', def: 'INTEGER DEFAULT 0' },
  { name: 'forwarded_of', def: 'TEXT' }, // in a draft, the Message-ID of the mail that it forwards
  { name: 'original_account_id', def: 'INTEGER' }, // in a draft, holds the mail that it answers or forwards
  { name: 'delivered_to', def: 'TEXT' }, // whom a server has brought it to, though neither To nor Cc names them
  // SQLite reaches what stands behind a long value only through all its pages.
  { name: 'body_search_text', def: 'TEXT' }, // what the full-text index reads; NULL until filled
  { name: 'mail_body', def: 'TEXT' },
]

/** Every column that holds a value of its own, but the key. */
export const STORED_MAIL_COLUMNS = [...COLUMNS_BEFORE_GENERATED, ...COLUMNS_AFTER_GENERATED].map(
  column => column.name,
)

export function createMails(db: Connection): void {
  const definitions = [
    'pid INTEGER PRIMARY KEY AUTOINCREMENT',
    columnsSql(COLUMNS_BEFORE_GENERATED),
    columnsSql(Object.entries(GENERATED_MAIL_COLUMNS).map(([name, def]) => ({ name, def }))),
    columnsSql(COLUMNS_AFTER_GENERATED),
    'UNIQUE (id, uid, mailbox_id, mail_account_id)',
    'UNIQUE (message_id, mail_account_id, mailbox_id)',
  ]
  db.exec(`CREATE TABLE IF NOT EXISTS mails (\n  ${definitions.join(',\n  ')}\n)`)
}

/**
 * Gives a table of an earlier version the columns it lacks, but for those that are filled from other tables
 * (`addCryptoStates`) and the generated ones.
 */
export function addMailColumns(db: Connection): void {
  const columns = [...COLUMNS_BEFORE_GENERATED, ...COLUMNS_AFTER_GENERATED]
  addColumnsIfMissing(
    db,
    'mails',
    columns.filter(column => !FILLED_COLUMNS.includes(column)),
  )
  addFirstAddress(db, SENDER_EMAIL, 'mail_from')
  addFirstAddress(db, FIRST_RECIPIENT_EMAIL, 'mail_to')
}

function addFirstAddress(db: Connection, column: ColumnSpec, source: string): void {
  const fill = () =>
    db.exec(`
      UPDATE mails SET ${column.name} = lower(json_extract(${source}, '$[0].address'))
      WHERE ${column.name} IS NULL AND json_valid(${source})
    `)
  addFilledColumn(db, 'mails', column, fill, `Failed to fill ${column.name} from ${source}`)
}

/** The base indexes; on an empty table also those that a filled one gets only behind the start-up splash. */
export function createIndexesOfMails(db: Connection): void {
  createMailIndexes(db, BASE_INDEXES)
  if (hasColumn(db, 'mails', 'is_seen')) {
    ensureMailIndexes(db, READ_STATE_INDEXES)
    db.exec('DROP INDEX IF EXISTS idx_mails_flags')
  }
  if (!isEmpty(db, 'mails')) return
  ensureMailIndexes(db, { ...SMART_FOLDER_INDEXES, ...MAIL_LIST_INDEXES, ...SENDER_DOMAIN_INDEXES })
  dropObsoleteMailListIndexes(db)
}

/** The states of signatures and encrypted content. The columns come with the first marking of the mails that still owe a check. */
export function addCryptoStates(db: Connection): void {
  const markSigned = () => {
    const { changes } = db
      .prepare(`
        UPDATE mails SET pgp_status = 'signed', pgp_signature_state = 'pending'
        WHERE pgp_status IS NULL AND smime_status IS NULL AND pid IN (
          SELECT mail_pid FROM attachments WHERE mime_type LIKE 'application/pgp-signature%'
        )
      `)
      .run()
    if (changes > 0) migrationLog.info(`${changes} PGP signed mails marked for the signature check`)
  }
  const markEncrypted = () => markEncryptedMailsForContentPass(db)
  addFilledColumn(db, 'mails', PGP_SIGNATURE_STATE, markSigned, 'Marking PGP signed mails failed')
  addFilledColumn(
    db,
    'mails',
    CRYPTO_CONTENT_STATUS,
    markEncrypted,
    'Marking encrypted mails for the follow-up pass failed',
  )
  ensureMailIndexes(db, CONTENT_INDEXES)
  db.exec(`
    CREATE TABLE IF NOT EXISTS begun_decryptions (
      mail_pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
      tries INTEGER NOT NULL -- that have not come back
    )
  `)
}

/** The account-wide identity that tags, notes, pins, snoozes and follow-ups find their mails by. */
export function addMailIdentity(db: Connection): void {
  if (!hasColumn(db, 'mails', 'mail_identity')) {
    db.exec(`ALTER TABLE mails ADD COLUMN mail_identity ${GENERATED_MAIL_COLUMNS.mail_identity}`)
    migrationLog.info('Added mails.mail_identity')
  }
  createMailIndexes(db, IDENTITY_INDEXES)
}

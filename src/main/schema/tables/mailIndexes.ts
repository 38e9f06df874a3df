import type { Connection } from '#main/database/connection.ts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { tryStep } from '#main/schema/migrationLog.ts'

/** Indexes of `mails` by name: their key columns and, for partial ones, their condition. */
export type MailIndexes = Readonly<Record<string, string>>

// SQLite takes a partial index only for a query that repeats its condition, so queries use these very texts.
export const HAS_COLOR = `flag_color IS NOT NULL AND flag_color != ''`
export const COLOR_WITHOUT_FLAG = `${HAS_COLOR} AND instr(lower(flags), '"flagged"') = 0`

export const READ_STATE_INDEXES: MailIndexes = {
  idx_mails_mailbox_seen_date: '(mailbox_id, is_seen, date DESC)',
  idx_mails_account_seen: '(mail_account_id, is_seen)',
}

export const BASE_INDEXES: MailIndexes = {
  idx_mails_thread_id: '(thread_id)',
  idx_mails_message_id: '(message_id)',
  idx_mails_date: '(date)',
  idx_mails_account_thread: '(mail_account_id, thread_id)',
  idx_mails_mailbox_id: '(mailbox_id)',
  idx_mails_uid_mailbox: '(mailbox_id, uid)',
  idx_mails_account_mailbox: '(mail_account_id, mailbox_id)',
  idx_mails_account_id: '(mail_account_id)',
  idx_mails_is_system: '(is_system_message)',
  idx_mails_flag_color: `(flag_color) WHERE ${HAS_COLOR}`,
  idx_mails_flag_color_date: `(flag_color, date DESC) WHERE ${HAS_COLOR}`,
  idx_mails_mailbox_date: '(mailbox_id, date DESC)',
  idx_mails_account_date: '(mail_account_id, date DESC)',
  idx_mails_mailbox_account_date: '(mailbox_id, mail_account_id, date DESC)',
  idx_mails_mailbox_body: `(mailbox_id, mail_body)
    WHERE mail_body = '__ZV_METADATA__' OR mail_body IS NULL OR mail_body = ''`,
  idx_mails_sender_email: '(sender_email)',
  idx_mails_sender_email_date: '(sender_email, date DESC)',
  idx_mails_first_recipient_email: '(first_recipient_email)',
  idx_mails_first_recipient_date: '(first_recipient_email, date DESC)',
  idx_mails_blocked_sender: '(is_from_blocked_sender) WHERE is_from_blocked_sender = 1',
  idx_mails_account_mailbox_uid: '(mail_account_id, mailbox_id, uid)',
  // A search ranks and scopes its matches from here, without reading their rows.
  idx_mails_search_scope: '(pid, date, mailbox_id, mail_account_id)',
  idx_mails_uid_validity: '(uid_validity)',
  idx_mails_reaction_parent: '(mail_account_id, reaction_parent_message_id) WHERE is_reaction = 1',
  // Every start looks for such mails; without the index it would read each mail that has a colour.
  idx_mails_color_without_flag: `(mail_account_id) WHERE ${COLOR_WITHOUT_FLAG}`,
}

/** They answer the counts of smart folders from small index entries instead of whole rows. */
export const SMART_FOLDER_INDEXES: MailIndexes = {
  idx_mails_subject: '(subject)',
  idx_mails_mail_from: '(mail_from)',
  idx_mails_amount_attachments: '(amount_attachments)',
  idx_mails_is_seen: '(is_seen)',
  idx_mails_sf_scan: '(mailbox_id, thread_id, is_seen, pid)',
}

/** For the mail lists and the jobs that read the whole table. */
export const MAIL_LIST_INDEXES: MailIndexes = {
  idx_mails_calendar: '(date, mailbox_id, mail_account_id, message_id)',
  idx_mails_mailbox_size: '(mailbox_id, size DESC)',
  idx_mails_flagged_date: `(date DESC, mail_account_id, flag_color) WHERE ${HAS_COLOR}`,
  idx_mails_pgp_legacy_verdict: `(mail_account_id)
    WHERE pgp_status = 'decrypted' AND pgp_signature_state IS NULL AND pgp_signature_valid IS NOT NULL`,
  idx_mails_thread_build_v2: `(mail_account_id, message_id, in_reply_to, mail_references, date, mailbox_id,
    subject, mail_from, mail_to, mail_cc, uid)`,
  // Each row of a list counts the files of its conversation, which may have thousands of mails.
  idx_mails_thread_files: '(thread_id, message_id, amount_attachments) WHERE amount_attachments > 0',
  idx_mails_thread_reactions: '(thread_id, message_id) WHERE is_reaction = 1',
  idx_mails_in_reply_to: '(in_reply_to) WHERE in_reply_to IS NOT NULL',
  idx_mails_pgp_counts: `(pgp_status, pgp_signed_by) WHERE pgp_status != 'signed' OR pgp_signed_by != ''`,
  // The dashboard counts the verdicts of a month.
  idx_mails_auth: `(mailbox_id, date DESC, auth_checked, auth_spf_result, auth_dkim_result, auth_dmarc_result)`,
  idx_mails_with_bcc: `(mail_bcc) WHERE ${withBccCondition('mail_bcc')}`,
}

export const SENDER_DOMAIN_INDEXES: MailIndexes = {
  idx_mails_sender_domain: '(sender_domain, mail_account_id) WHERE sender_domain IS NOT NULL',
  idx_mails_contact_unsynced: '(is_contact_synced) WHERE is_contact_synced = 0',
}

/** Small partial indexes over what the content of a mail turned out to be. */
export const CONTENT_INDEXES: MailIndexes = {
  idx_mails_pgp_signed_by: '(pgp_signed_by) WHERE pgp_signature_state IS NOT NULL',
  idx_mails_crypto_content_pending: `(crypto_content_status) WHERE crypto_content_status = 'pending'`,
  idx_mails_smime_unchecked: `(date) WHERE smime_status = 'signed' AND smime_signature_valid IS NULL`,
  idx_mails_is_bounce: '(is_bounce) WHERE is_bounce = 1',
  idx_mails_is_read_receipt: '(is_read_receipt) WHERE is_read_receipt = 1',
  idx_mails_original_message_id: '(original_message_id) WHERE original_message_id IS NOT NULL',
  idx_mails_read_receipt_orig_msg:
    '(is_read_receipt, original_message_id, mail_account_id) WHERE is_read_receipt = 1',
  idx_mails_read_receipt_in_reply_to:
    '(is_read_receipt, in_reply_to, mail_account_id) WHERE is_read_receipt = 1',
  idx_mails_search_text_pending: '(pid) WHERE body_search_text IS NULL',
  idx_mails_is_newsletter: '(is_newsletter, sender_email, date DESC) WHERE is_newsletter = 1',
}

export const IDENTITY_INDEXES: MailIndexes = {
  idx_mails_acct_identity: '(mail_account_id, mail_identity)',
  idx_mails_acct_server_id: '(mail_account_id, server_id)',
}

export const ALL_MAIL_INDEXES: MailIndexes = {
  ...BASE_INDEXES,
  ...READ_STATE_INDEXES,
  ...SENDER_DOMAIN_INDEXES,
  ...SMART_FOLDER_INDEXES,
  ...MAIL_LIST_INDEXES,
  ...CONTENT_INDEXES,
  ...IDENTITY_INDEXES,
}

/**
 * The mails with Bcc recipients. A query gets `idx_mails_with_bcc` only when it holds this very condition.
 */
export function withBccCondition(column: string): string {
  return `${column} NOT IN ('', '[]')`
}

export function createMailIndex(db: Connection, name: string, definition: string): void {
  db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON mails ${definition}`)
}

export function createMailIndexes(db: Connection, indexes: MailIndexes): void {
  for (const [name, definition] of Object.entries(indexes)) createMailIndex(db, name, definition)
}

/** Creates what it can: a failure is logged and the next index is tried; the next start tries again. */
export function ensureMailIndexes(db: Connection, indexes: MailIndexes): void {
  for (const [name, definition] of Object.entries(buildableIndexes(db, indexes))) {
    tryStep(`Failed to create ${name}`, () => createMailIndex(db, name, definition))
  }
}

/** Leaves out the indexes over generated columns that an older table gets only behind the start-up splash. */
export function buildableIndexes(db: Connection, indexes: MailIndexes): MailIndexes {
  const missing = ['is_seen', 'sender_domain'].filter(column => !hasColumn(db, 'mails', column))
  const buildable = ([, definition]: [string, string]) => !missing.some(column => definition.includes(column))
  return Object.fromEntries(Object.entries(indexes).filter(buildable))
}

const OBSOLETE_MAIL_LIST_INDEXES = ['idx_mails_thread_build', 'idx_mails_pgp_any']

export function obsoleteMailListIndexes(db: Connection): string[] {
  return existingIndexes(db, OBSOLETE_MAIL_LIST_INDEXES)
}

/** Drops the indexes that the mail-list indexes replace, and returns their names. */
export function dropObsoleteMailListIndexes(db: Connection): string[] {
  const obsolete = obsoleteMailListIndexes(db)
  for (const name of obsolete) db.exec(`DROP INDEX ${name}`)
  return obsolete
}

/** Those of the named indexes that exist, in the order given. */
export function existingIndexes(db: Connection, names: readonly string[]): string[] {
  const rows = db
    .prepare(`
      SELECT name FROM sqlite_master
      WHERE type = 'index' AND name IN (SELECT value FROM json_each(?))
    `)
    .all(JSON.stringify(names)) as { name: string }[]
  const existing = new Set(rows.map(row => row.name))
  return names.filter(name => existing.has(name))
}

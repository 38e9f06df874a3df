import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

/**
 * Three grades of "Gmail": a mailbox on Gmail's servers (`detectGmail`); an account whose labels are
 * shown as tags, which is one stored as "gmail"; and one whose tags are written back as labels, which
 * is the user's setting.
 */

const MAIL_DOMAIN = 'gmail.com'
const GMAIL_DOMAINS = [MAIL_DOMAIN, 'googlemail.com']
const SUBMISSION_HOSTS = GMAIL_DOMAINS.map(domain => `smtp.${domain}`)

/** What set-up forms and imports store for a server that they know nothing about. */
const GENERIC_PROVIDERS = ['', 'imap', 'custom']

/** Gmail keeps these names to itself; no tag is ever written under one of them. */
const GMAIL_OWN_LABEL_NAMES = [
  ...['inbox', 'starred', 'snoozed', 'important', 'chats', 'sent', 'sent mail', 'scheduled', 'outbox'],
  ...['drafts', 'draft', 'all mail', 'spam', 'junk', 'trash', 'bin', 'muted'],
]
const GMAIL_OWN_LABEL_PREFIXES = ['\\', '[gmail]', '[google mail]']

export function isGmailServerHost(host: unknown): boolean {
  const name = hostKey(host)
  return GMAIL_DOMAINS.some(domain => name === domain || name.endsWith(`.${domain}`))
}

/** The provider to store: an account on Gmail's servers gets all that a Gmail account has, however it was set up. */
export function canonicalMailProvider(provider: string, incomingServer: unknown): string {
  const key = textKey(provider)
  const isGmail = key === 'google' || (GENERIC_PROVIDERS.includes(key) && isGmailServerHost(incomingServer))
  return isGmail ? 'gmail' : provider
}

export function detectGmail(credentials: Partial<MailAccountCredentials>): boolean {
  return (
    ['gmail', 'google'].includes(textKey(credentials.provider)) ||
    isGmailServerHost(credentials.incoming_server)
  )
}

/** Gmail ignores case, the dots of the name, and which of its two domains is written. */
export function gmailLoginKey(login: unknown): string {
  const key = textKey(login)
  const at = key.lastIndexOf('@')
  if (at < 0 || !GMAIL_DOMAINS.includes(key.slice(at + 1))) return key
  return `${key.slice(0, at).replaceAll('.', '')}@${MAIL_DOMAIN}`
}

/**
 * Whether Gmail files the Sent copy by itself, which it does for the login that sent the mail. In
 * doubt it does not: a second copy with the same Message-ID does no harm there, a missing one does.
 */
export function gmailSavesSentCopy(credentials: Partial<MailAccountCredentials>): boolean {
  if (!detectGmail(credentials)) return false
  if (!SUBMISSION_HOSTS.includes(hostKey(credentials.outgoing_server))) return false
  const sender = gmailLoginKey(credentials.outgoing_username)
  return sender === '' || sender === gmailLoginKey(credentials.incoming_username)
}

export function labelsAreTags(credentials: { provider?: unknown } | null | undefined): boolean {
  return textKey(credentials?.provider) === 'gmail'
}

export function accountLabelsAreTags(db: Connection, accountId: number): boolean {
  if (!(accountId > 0)) return false
  const sql = 'SELECT provider FROM mail_account_credentials WHERE mail_account_id = ?'
  return labelsAreTags(prepared<{ provider: unknown }>(db, sql).get(accountId))
}

export function gmailTagLabelsEnabled(db: Connection, accountId: number): boolean {
  return db.prepare('SELECT gmail_tag_labels FROM mail_accounts WHERE id = ?').pluck().get(accountId) !== 0
}

/** False when there is no such account. */
export function setGmailTagLabelsEnabled(db: Connection, accountId: number, enabled: boolean): boolean {
  const update = db.prepare('UPDATE mail_accounts SET gmail_tag_labels = ? WHERE id = ?')
  return update.run(enabled ? 1 : 0, accountId).changes > 0
}

export function writesGmailLabels(db: Connection, accountId: number): boolean {
  return accountLabelsAreTags(db, accountId) && gmailTagLabelsEnabled(db, accountId)
}

/** The accounts whose labels are tags, in ascending order. */
export function labelTagAccountIds(db: Connection): number[] {
  const accounts = db.prepare<[], { id: number; provider: unknown }>(`
    SELECT a.id, c.provider FROM mail_accounts a
    JOIN mail_account_credentials c ON c.mail_account_id = a.id ORDER BY a.id`)
  return accounts
    .all()
    .filter(labelsAreTags)
    .map(account => account.id)
}

/** The app's snooze folder says where a mail waits, not what it is about. "Work/Snoozed" is the user's own. */
export function isSnoozedFolderLabel(label: unknown): boolean {
  return textKey(label) === 'snoozed'
}

export function isWritableGmailLabel(label: unknown): boolean {
  const key = textKey(label)
  if (GMAIL_OWN_LABEL_NAMES.includes(key)) return false
  if (GMAIL_OWN_LABEL_PREFIXES.some(prefix => key.startsWith(prefix))) return false
  return key.split('/').every(level => level.trim() !== '')
}

function textKey(value: unknown): string {
  return String(value ?? '')
    .trim()
    .toLowerCase()
}

function hostKey(host: unknown): string {
  return textKey(host).replace(/\.$/, '')
}

import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import type { Confidence } from '#main/intake/kinds/NewsletterParser.ts'
import type { Newsletter, NewsletterFilter, NewsletterStats } from '../channels.ts'

// One row for each sender and account. Those who write to one mailing list have its address for a name.

const LIST_ADDRESS = `iif(replace(sender_name, '@', '.') = lower(list_id), sender_name, NULL)`
/** The newsletter, with all who write to its list. */
const IS_SAME_LIST = `(id = @id OR (mail_account_id, ${LIST_ADDRESS}) IN (
  SELECT mail_account_id, ${LIST_ADDRESS} FROM newsletters WHERE id = @id))`

/** One mail as it is counted into its newsletter. */
export interface NewsletterEntry {
  senderEmail: string
  mailAccountId: number
  listId: string | null
  senderName: string | null
  unsubscribeUrl: string | null
  unsubscribeMailto: string | null
  hasOneClickUnsubscribe: boolean
  mailDate: number
  confidence: Confidence
  isSeen: boolean
  recipientIdentity: string | null
}

/** A mail whose headers an unsubscribe may read. */
export interface UnsubscribeCandidate {
  pid: number
  mailAccountId: number
  mailboxSpecialUse: string
  senderEmail: string
  identity: string | null
  isNewsletter: 0 | 1 | null
}

const weightSql = (confidence: string) =>
  `CASE ${confidence} WHEN 'high' THEN 3 WHEN 'medium' THEN 2 WHEN 'low' THEN 1 ELSE 0 END`

// A row whose counters were zeroed also gets a new span of dates.
const UPSERT_SQL = `
  INSERT INTO newsletters (list_id, sender_email, sender_name, unsubscribe_url, unsubscribe_mailto,
    has_one_click_unsubscribe, mail_account_id, first_seen_date, last_seen_date, email_count, read_count,
    detection_confidence, recipient_identity, created_at, updated_at)
  VALUES (@listId, @senderEmail, @senderName, @unsubscribeUrl, @unsubscribeMailto, @hasOneClickUnsubscribe,
    @mailAccountId, @mailDate, @mailDate, 1, @isSeen, @confidence, @recipientIdentity, @now, @now)
  ON CONFLICT (sender_email, mail_account_id) DO UPDATE SET
    first_seen_date = iif(email_count > 0 AND first_seen_date < @mailDate, first_seen_date, @mailDate),
    last_seen_date = iif(email_count > 0 AND last_seen_date > @mailDate, last_seen_date, @mailDate),
    email_count = ifnull(email_count, 0) + 1,
    read_count = ifnull(read_count, 0) + @isSeen,
    list_id = ifnull(@listId, list_id),
    sender_name = ifnull(@senderName, sender_name),
    unsubscribe_url = ifnull(@unsubscribeUrl, unsubscribe_url),
    unsubscribe_mailto = ifnull(@unsubscribeMailto, unsubscribe_mailto),
    recipient_identity = ifnull(@recipientIdentity, recipient_identity),
    has_one_click_unsubscribe = iif(@unsubscribeUrl IS NULL, has_one_click_unsubscribe, @hasOneClickUnsubscribe),
    detection_confidence =
      iif(${weightSql('@confidence')} >= ${weightSql('detection_confidence')}, @confidence, detection_confidence),
    updated_at = @now`

const MAIL_ACCOUNT_SQL = 'coalesce(nullif(m.mail_account_id, 0), mb.mail_account_id, 0)'
const MAX_CANDIDATES = 30
const CANDIDATE_COLUMNS = `m.pid, ${MAIL_ACCOUNT_SQL} AS mailAccountId,
  ifnull(mb.special_use, '') AS mailboxSpecialUse, lower(ifnull(m.sender_email, '')) AS senderEmail,
  nullif(m.mail_identity, '') AS identity, m.is_newsletter AS isNewsletter`

function changedRows(sql: string, params: object): number {
  return db.prepare(sql).run({ ...params, now: Date.now() }).changes
}

function selectNewsletters(clauses: string, params: object): Newsletter[] {
  const rows = db.prepare(`SELECT * FROM newsletters ${clauses}`).all(params) as Newsletter[]
  return rows.map(row => ({
    ...row,
    sender_name: row.sender_name ? decodeEncodedWords(row.sender_name) : null,
    has_one_click_unsubscribe: Boolean(row.has_one_click_unsubscribe),
    is_unsubscribed: Boolean(row.is_unsubscribed),
    detection_confidence: row.detection_confidence ?? 'high',
  }))
}

/** Counts one mail. Mails of a sender that the user unsubscribed from still count. */
export function upsertSubscription(entry: NewsletterEntry): void {
  changedRows(UPSERT_SQL, {
    ...entry,
    mailDate: entry.mailDate || Date.now(),
    hasOneClickUnsubscribe: Number(entry.hasOneClickUnsubscribe),
    isSeen: Number(entry.isSeen),
  })
}

/** Newest first. */
export function listNewsletters(filter?: NewsletterFilter | null): Newsletter[] {
  return selectNewsletters(
    `WHERE @accountId IN (0, mail_account_id) AND (@all OR is_unsubscribed = 0) ORDER BY last_seen_date DESC`,
    { accountId: Number(filter?.mailAccountId) || 0, all: Number(filter?.includeUnsubscribed !== false) },
  )
}

export function getNewsletter(id: number): Newsletter | null {
  return selectNewsletters('WHERE id = @id', { id })[0] ?? null
}

/** Older rows may differ in case; the one spelled like `sender` wins. */
export function findBySenderAndAccount(sender: string, accountId: number): Newsletter | null {
  const clauses = `WHERE mail_account_id = @accountId AND lower(sender_email) = lower(@sender)
    ORDER BY sender_email = @sender DESC LIMIT 1`
  return selectNewsletters(clauses, { sender, accountId })[0] ?? null
}

export function markUnsubscribed(id: number): boolean {
  const sql = `UPDATE newsletters SET is_unsubscribed = 1, unsubscribed_at = @now, updated_at = @now
    WHERE ${IS_SAME_LIST}`
  return changedRows(sql, { id }) > 0
}

export function deleteNewsletter(id: number): boolean {
  return changedRows(`DELETE FROM newsletters WHERE ${IS_SAME_LIST}`, { id }) > 0
}

export function getStats(): NewsletterStats {
  const sql = `SELECT count(*) AS total, count(*) FILTER (WHERE is_unsubscribed = 0) AS active,
    count(*) FILTER (WHERE is_unsubscribed = 1) AS unsubscribed FROM (
      SELECT max(is_unsubscribed) AS is_unsubscribed FROM newsletters
      GROUP BY mail_account_id, ifnull(${LIST_ADDRESS}, sender_email))`
  return db.prepare(sql).get() as NewsletterStats
}

export function incrementReadCount(sender: string, accountId: number): void {
  const sql = `UPDATE newsletters SET read_count = read_count + 1, updated_at = @now
    WHERE sender_email = @sender AND mail_account_id = @accountId AND is_unsubscribed = 0`
  changedRows(sql, { sender, accountId })
}

/**
 * Before every mail of the account is counted again; returns those marked as newsletters. What arrives from now on is
 * counted by itself. The rows stay: no server knows what the user unsubscribed from.
 */
export async function resetDetectionCounters(accountId: number): Promise<Set<number>> {
  const counters = `UPDATE newsletters SET email_count = 0, read_count = 0, updated_at = @now
    WHERE mail_account_id = @accountId`
  const [, newest] = await dbAsync.batch<[unknown, { pid: number | null }]>([
    { sql: counters, params: [{ accountId, now: Date.now() }] },
    { sql: 'SELECT max(pid) AS pid FROM mails', method: 'get' },
  ])
  const marked = await dbAsync.all<{ pid: number }>(
    'SELECT pid FROM mails WHERE is_newsletter = 1 AND mail_account_id = ? AND pid <= ?',
    [accountId, newest.pid],
  )
  return new Set(marked.map(({ pid }) => pid))
}

export function newsletterKey(sender: string, accountId: number): string {
  return `${accountId}|${sender.trim().toLowerCase()}`
}

/** Deletes the subscribed rows of an account of which no mail is left, counted or not; returns how many. */
export function pruneUncountedNewsletters(accountId: number): number {
  const sql = `DELETE FROM newsletters
    WHERE mail_account_id = @accountId AND is_unsubscribed = 0 AND ifnull(email_count, 0) = 0
      AND NOT EXISTS (
        SELECT 1 FROM mails WHERE is_newsletter = 1 AND sender_email = lower(newsletters.sender_email)
          AND mail_account_id = @accountId)`
  return changedRows(sql, { accountId })
}

export function getUnsubscribeCandidateByPid(pid: number): UnsubscribeCandidate | null {
  const sql = `SELECT ${CANDIDATE_COLUMNS} FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id WHERE m.pid = @pid`
  return (db.prepare(sql).get({ pid }) as UnsubscribeCandidate | undefined) ?? null
}

/** The sender's newest mails on the server, whatever their newsletter mark says. */
export function listUnsubscribeCandidates(sender: string, accountId: number): UnsubscribeCandidate[] {
  // The cross join keeps the index on sender and date as the outer loop.
  const sql = `SELECT ${CANDIDATE_COLUMNS} FROM mails m CROSS JOIN mailboxes mb ON mb.id = m.mailbox_id
    WHERE m.sender_email = @sender AND m.uid > 0 AND ${MAIL_ACCOUNT_SQL} = @accountId
    ORDER BY m.date DESC LIMIT ${MAX_CANDIDATES}`
  return db.prepare(sql).all({ sender: sender.trim().toLowerCase(), accountId }) as UnsubscribeCandidate[]
}

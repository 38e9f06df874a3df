import { isEmailBlocked } from '#main/contacts/blockedCache.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { isNoReplySql } from '#main/foundation/addresses/noReply.ts'
import { parseRows } from '#main/foundation/rowShaping.ts'
import { ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { hasLeftSnoozedSql } from '#main/localCopy/mails/SnoozeSql.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { CONTACT_MAILS_SQL } from '#main/schema/tables/contacts.ts'
import { IS_URGENT } from '#main/schema/tables/mailTraffic.ts'
import type { MailLine, VolumeTrend } from './channels.ts'
import { isMailTrafficFilled } from './mailTrafficFill.ts'
import { ACCOUNT_NAME } from './statisticsSql.ts'

const DAY_MS = 86_400_000
const AUTH_DAYS = 30
const UNANSWERED_AFTER_DAYS = 2
const UNANSWERED_SHOWN = 5
/** Some of them may come from blocked senders. */
const UNANSWERED_READ = 100
/**
 * Calendar days, today included. The statement reads 8 times 24 hours, since seven local days can
 * span more than 7 times 24 hours when one of them has 25.
 */
const TREND_DAYS = 7

/** CROSS JOIN makes the few inboxes lead, and not the mails of every folder. */
const INBOX_MAILS = `mailboxes mb CROSS JOIN mails m ON m.mailbox_id = mb.id AND mb.special_use = 'inbox'`
/**
 * Needs the mail under the alias m. An outer join that finds no mail gives '' here too.
 */
const SUBJECT = `ifnull(m.subject, '') AS subject`

const UPCOMING_SNOOZES = `
  SELECT s.id, s.mail_pid, s.wake_at, s.note, ${SUBJECT}
  FROM snoozed_mails s LEFT JOIN mails m ON m.pid = s.mail_pid
  WHERE s.status = 'pending' AND s.wake_at > @now AND NOT ${hasLeftSnoozedSql('s')} ORDER BY s.wake_at LIMIT 5`

/** Reactions are subtracted: filtering them out would read the row of every unread mail. */
const ACCOUNT_STATS = `
  WITH unread_reactions AS MATERIALIZED (
    SELECT mail_account_id FROM mails
    WHERE is_reaction = 1 AND +is_seen = 0 AND +mailbox_id IN (SELECT id FROM mailboxes WHERE special_use = 'inbox'))
  SELECT a.id AS mail_account_id, ${ACCOUNT_NAME} AS name, a.email_address,
    (SELECT count(*) FROM ${INBOX_MAILS} WHERE mb.mail_account_id = a.id AND m.is_seen = 0)
      - (SELECT count(*) FROM unread_reactions WHERE mail_account_id = a.id) AS unread_count
  FROM mail_accounts a WHERE a.exclude_from_grouped_mailboxes IS NOT 1 ORDER BY a.order_number, a.id`

/**
 * Both reads must use the same rule for what a file is, or the three largest would not belong to
 * the total. Without files the row holds 0, 0 and an empty list.
 */
const attachmentStats = () => `
  SELECT count(*) AS total_count, ifnull(sum(a.size), 0) AS total_size, (
    SELECT json_group_array(json_object('filename', filename, 'size', size, 'mime_type', mime_type))
    FROM (SELECT filename, size, mime_type FROM attachments a WHERE ${fileRowSql('a')} ORDER BY size DESC LIMIT 3)
  ) AS top_largest
  FROM attachments a WHERE ${fileRowSql('a')}`

/**
 * A note finds its mail by account and identity, not by pid, and drops out without one. Date and
 * order are those of the mail, not of the note.
 */
const RECENT_NOTES = `
  SELECT m.pid AS mail_pid, ${SUBJECT}, n.note, m.date
  FROM mail_note_metadata n CROSS JOIN mails m ON m.mail_account_id = n.mail_account_id AND m.mail_identity = n.identity
  WHERE trim(n.note) != '' ORDER BY m.date DESC, m.pid DESC LIMIT 3`

/**
 * A contact with one of the user's own addresses is left out as a whole. Of several primary
 * addresses the one with the lowest id is taken; without one the email is null.
 */
const TOP_CONTACTS = `
  SELECT (SELECT lower(email) FROM contact_emails WHERE contact_id = c.id AND is_primary = 1 ORDER BY id) AS email,
    ifnull(c.name, '') AS name, ${CONTACT_MAILS_SQL} AS total_count,
    c.profile_image, c.background_color_hex, c.font_color_hex
  FROM contacts c
  WHERE NOT ifnull(c.is_deleted, 0) AND NOT ifnull(c.is_blocked, 0) AND c.id NOT IN (
    SELECT contact_id FROM contact_emails WHERE email COLLATE NOCASE IN (SELECT value FROM json_each(@own)))
  ORDER BY total_count DESC LIMIT 5`

/**
 * Events of one action and type become one row, with the lowest id and the latest time. The cut to
 * six comes before the join, so details are looked up for six rows at most. Within one
 * conversation the mail is that of the event with the lowest id if it is still stored, else the
 * newest of the thread.
 */
const RECENT_ACTIVITY = `
  WITH shown AS NOT MATERIALIZED (
    SELECT * FROM thread_events
    WHERE actor = 'user' OR (actor = 'system' AND event_type IN ('unsnoozed', 'follow_up_resolved'))
  ), newest AS (
    SELECT id, occurred_at, 1 AS group_count, 1 AS thread_count FROM shown WHERE action_id IS NULL
    UNION ALL
    SELECT min(id), max(occurred_at), count(*), count(DISTINCT thread_id) FROM shown
    WHERE action_id IS NOT NULL GROUP BY action_id, event_type
    ORDER BY occurred_at DESC LIMIT 6
  ), resolved AS (
    SELECT newest.*, e.event_type, e.mail_pid, e.tag_id, e.data, CASE WHEN thread_count = 1 THEN ifnull(
      (SELECT pid FROM mails WHERE pid = e.mail_pid),
      (SELECT pid FROM mails WHERE thread_id = e.thread_id ORDER BY date DESC)) END AS resolved_mail_pid
    FROM newest CROSS JOIN thread_events e USING (id)
  )
  SELECT resolved.*, ${SUBJECT} FROM resolved LEFT JOIN mails m ON m.pid = resolved_mail_pid
  ORDER BY occurred_at DESC`

const BOUNCE_STATS = `
  SELECT count(*) FILTER (WHERE bounce_type = 'hard') AS hard_bounces,
    count(*) FILTER (WHERE bounce_type = 'soft') AS soft_bounces,
    (SELECT count(*) FROM mails WHERE is_read_receipt = 1) AS read_receipts
  FROM mails WHERE is_bounce = 1`

/** A checked mail that lacks a verdict and has no failure is in none of the four. */
const AUTH_STATS = `
  WITH recent AS (
    SELECT m.auth_checked = 1 AS is_checked,
      m.auth_spf_result = 'pass' AND m.auth_dkim_result = 'pass' AND m.auth_dmarc_result = 'pass' AS all_pass,
      'fail' IN (m.auth_spf_result, m.auth_dkim_result, m.auth_dmarc_result) AS some_fail
    FROM ${INBOX_MAILS} WHERE m.date >= @now - ${AUTH_DAYS * DAY_MS})
  SELECT count(*) FILTER (WHERE all_pass) AS verified,
    count(*) FILTER (WHERE is_checked AND NOT some_fail AND NOT all_pass) AS partial,
    count(*) FILTER (WHERE is_checked AND some_fail) AS failed,
    count(*) FILTER (WHERE is_checked IS NOT TRUE) AS unchecked
  FROM recent`

/** The WHERE is that of the index that holds both columns. */
const PGP_STATS = `
  SELECT count(*) FILTER (WHERE pgp_status NOT IN ('', 'signed')) AS encrypted,
    count(*) FILTER (WHERE pgp_signed_by != '') AS signed,
    (SELECT count(DISTINCT fingerprint) FROM pgp_keys) AS total_keys
  FROM mails WHERE pgp_status != 'signed' OR pgp_signed_by != ''`

/**
 * String.raw keeps both backslashes: flags is JSON text, in which the backslash of \Answered is
 * doubled. The oldest come first, so the limit keeps the mails that have waited longest.
 */
const UNANSWERED_MAILS = String.raw`
  SELECT m.pid, ${SUBJECT}, m.date, m.sender_email FROM ${INBOX_MAILS}
  WHERE m.is_seen = 1 AND m.date < @now - ${UNANSWERED_AFTER_DAYS * DAY_MS}
    AND NOT instr(m.flags, '"answered"') AND NOT instr(m.flags, '"\\Answered"')
    AND NOT ${isNoReplySql('m.sender_email')}
  ORDER BY m.date, m.pid DESC LIMIT ${UNANSWERED_READ}`

const OUTBOX_OVERVIEW = `
  SELECT id, ifnull(subject, '') AS subject, status, attempts, max_attempts, created_at, delay_until, last_error
  FROM outbox WHERE status IN ('pending', 'failed', 'sending') ORDER BY created_at DESC LIMIT 5`

const priorityMails = (isUrgent: string) => `
  SELECT m.pid, ${SUBJECT}, m.date, m.sender_email, m.priority FROM ${INBOX_MAILS}
  WHERE m.is_seen = 0 AND ${isUrgent} ORDER BY m.date DESC, m.pid LIMIT 5`
/**
 * The unary plus keeps SQLite from looking mails up by the pids of the subquery, so the inboxes
 * still lead.
 */
const PRIORITY_MAILS = priorityMails(`+m.pid IN (SELECT pid FROM mail_traffic WHERE ${IS_URGENT})`)
const PRIORITY_MAILS_BY_ROW = priorityMails(IS_URGENT)

/**
 * The shift to 'localtime' and the whole division by 86400 number the local day. In Berlin, 00:30
 * on 29 March 2026 is 23:30 UTC on the 28th, yet it gives 20541, the number of the 29th.
 */
const VOLUME_BY_LOCAL_DAY = `
  SELECT unixepoch(m.date / 1000, 'unixepoch', 'localtime') / 86400 AS day,
    sum(mb.special_use = 'inbox') AS received, sum(mb.special_use = 'sent') AS sent
  FROM mailboxes mb CROSS JOIN mails m ON m.mailbox_id = mb.id
  WHERE mb.special_use IN ('inbox', 'sent') AND m.date >= @now - ${(TREND_DAYS + 1) * DAY_MS} GROUP BY day`

export const dashboardRequests = {
  'dashboard:upcoming-snoozes': () => readRows(UPCOMING_SNOOZES),
  'dashboard:account-stats': () => readRows(ACCOUNT_STATS),
  'dashboard:recent-notes': () => readRows(RECENT_NOTES),
  'dashboard:top-contacts': () => readRows(TOP_CONTACTS, { own: ownAddressesJson() }),
  'dashboard:recent-activity': () => readRows(RECENT_ACTIVITY),
  'dashboard:unanswered-mails': async () => {
    const mails = await readRows<MailLine>(UNANSWERED_MAILS)
    // The block check has to come before the cut: if two of the first five mails are from blocked
    // senders, the sixth and seventh move up.
    return mails.filter(mail => !isEmailBlocked(mail.sender_email)).slice(0, UNANSWERED_SHOWN)
  },
  'dashboard:outbox-overview': () => readRows(OUTBOX_OVERVIEW),
  'dashboard:priority-mails': () => readRows(isMailTrafficFilled() ? PRIORITY_MAILS : PRIORITY_MAILS_BY_ROW),
  'dashboard:attachment-stats': () => readRow(attachmentStats()),
  'dashboard:bounce-stats': () => readRow(BOUNCE_STATS),
  'dashboard:auth-stats': () => readRow(AUTH_STATS),
  'dashboard:pgp-stats': () => readRow(PGP_STATS),
  'dashboard:email-volume-trend': getEmailVolumeTrend,
} satisfies Handlers

async function readRows<Row>(sql: string, more: object = {}): Promise<Row[]> {
  return parseRows(await dbAsync.all<Row>(sql, [{ now: Date.now(), ...more }], { lane: 'search' }))
}

/**
 * For aggregates without GROUP BY, which give one row even over empty tables. The `!` relies on
 * that; a statement that can find nothing would yield undefined.
 */
async function readRow<Row>(sql: string): Promise<Row> {
  return (await readRows<Row>(sql))[0]!
}

async function getEmailVolumeTrend(): Promise<VolumeTrend> {
  const now = new Date()
  // The local date is read as if it were UTC, so the division is whole and matches the day numbers
  // of the SQL: 31 March 2026 gives 20543.
  const today = Date.UTC(now.getFullYear(), now.getMonth(), now.getDate()) / DAY_MS
  const rows = await readRows<{ day: number; received: number; sent: number }>(VOLUME_BY_LOCAL_DAY)
  const days = Array.from({ length: TREND_DAYS }, (_, at) => {
    // The oldest day comes first: for 20543 the buckets run from 20537 to 20543. SQL gives no row
    // for a day without mail, so it counts 0 here.
    const day_bucket = today - TREND_DAYS + 1 + at
    const { received = 0, sent = 0 } = rows.find(({ day }) => day === day_bucket) ?? {}
    return { day_bucket, date_label: '', received, sent }
  })
  // Sums the days shown and not the rows, which can reach back further.
  const total = (figure: 'received' | 'sent') => days.reduce((sum, day) => sum + day[figure], 0)
  return { days, totalReceived: total('received'), totalSent: total('sent') }
}

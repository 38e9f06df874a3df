/*
 * Assembles one SQLite statement that computes mail statistics; it runs nothing itself. Mails of a
 * period first collapse to one row per message and account, and from these come materialized sets
 * of hours and of incoming mail, which feed the figures, rankings and day lists. Local days come
 * from millisecond arithmetic with the distances from UTC written into the text, so a statement
 * fits the bounds and time zone it was built for. The caller binds the windows, flags and own
 * addresses by name.
 */
import { UNCOUNTED_SPECIAL_USE_SQL } from '#main/localCopy/accounts/OwnAddresses.ts'

const TOP = 10
const HOUR_MS = 3_600_000
/**
 * Dividing by this numbers the days from 1970-01-01, a Thursday. The heatmap therefore adds 4
 * before the remainder by 7: day 0 gives 4 and day 3 gives 0, which is Sunday.
 */
const DAY_MS = 24 * HOUR_MS
const WEEK_MS = 7 * DAY_MS

/** As `accountDisplayName` has it: two accounts of one person often share their name. */
export const ACCOUNT_NAME = `coalesce(nullif(a.internal_name, ''), nullif(a.name, ''), a.email_address)`

/**
 * The local time of `date`, as milliseconds. SQLite's own 'localtime' asks the system for each row, which costs more
 * than reading it; but the distance from UTC only changes a few times a year.
 */
function localTimeSql(startMs: number, endMs: number): string {
  // getTimezoneOffset is negative east of UTC, so the sign is turned: two hours ahead gives -120
  // and becomes 7200000, ready to be added.
  const distanceAt = (ms: number) => -Math.round(new Date(ms).getTimezoneOffset()) * 60_000
  // An end far in the future would make the loop walk through every week up to it. Later dates
  // take the last distance found.
  const last = Math.min(endMs, Date.now() + 52 * WEEK_MS)
  const first = Math.max(startMs, 0)
  const changes: string[] = []
  // Only a week whose two ends differ is searched, which relies on at most one change within a
  // week.
  for (let week = first; week < last; week += WEEK_MS) {
    let [before, after] = [week, Math.min(week + WEEK_MS, last)]
    const distance = distanceAt(after)
    if (distance === distanceAt(before)) continue
    // `after` keeps the new distance while the gap halves, so it ends as the first millisecond of
    // that distance. A week takes about 30 rounds.
    while (after - before > 1) {
      const middle = Math.floor((before + after) / 2)
      if (distanceAt(middle) === distance) after = middle
      else before = middle
    }
    // Newest first, because CASE takes the first condition that holds: in ascending order the
    // earliest change would also claim all dates after later ones.
    changes.unshift(`WHEN date >= ${after} THEN ${distance}`)
  }
  return changes.length > 0
    ? `(date + CASE ${changes.join(' ')} ELSE ${distanceAt(first)} END)`
    : `(date + ${distanceAt(first)})`
}

/**
 * The whole statistics page as one row, with a JSON column for each part.
 * A window whose flag is 0 stays empty; `@accountId` is NULL for all accounts, `@own` the user's addresses. No mail
 * outside of the given time is shown with its day.
 */
export function buildOverviewSql(
  startMs: number,
  endMs: number,
  { isTrafficFilled }: { isTrafficFilled: boolean },
): string {
  // The bounds should span the calendar window too, as its days use the same expression; dates
  // outside get the distance of the nearest end.
  const local = localTimeSql(startMs, endMs)
  /** Of a group of mails of one day. */
  const localDay = `date(min(${local}) / 1000, 'unixepoch')`
  const byDay = `GROUP BY ${local} / ${DAY_MS} ORDER BY day`
  // A year has many mails, so none of this reads their rows: indexes hold the rest, and `mail_traffic` is short.
  const isInCountedFolder = `+m.mailbox_id IN (
    SELECT id FROM mailboxes WHERE ifnull(special_use, '') NOT IN ${UNCOUNTED_SPECIAL_USE_SQL})`
  // The unary plus keeps SQLite from choosing an index for this term, which leaves the choice to
  // the date range.
  const isOfUser = '+m.pid NOT IN (SELECT pid FROM mails WHERE is_system_message = 1)'
  const isCounted = `${isOfUser} AND ${isInCountedFolder}`
  const ofAccount = '(@accountId IS NULL OR +m.mail_account_id = @accountId)'
  // CROSS JOIN makes SQLite read `mails` first and look up its traffic by pid. Mails without a
  // traffic row drop out, so the flag must be set only once the table is complete.
  const [t, traffic] = isTrafficFilled ? ['t', 'CROSS JOIN mail_traffic t ON t.pid = m.pid'] : ['m', '']
  const sender = `lower(ifnull(${t}.sender_email, ''))`
  /** The copies of a message in several folders of an account count once. */
  const messages = (columns: string, condition: string) => `
    SELECT *, sender IN own_addresses AS is_sent FROM (
      SELECT m.mail_account_id, ifnull(m.message_id, 'pid:' || m.pid) AS message_key, min(${sender}) AS sender,
        max(+m.pid NOT IN unread) AS is_seen, max(${t}.size) AS size, max(+m.pid IN with_files) AS has_files ${columns}
      FROM mails m ${traffic} WHERE ${condition} AND ${isCounted} GROUP BY message_key, m.mail_account_id)`
  const all = `, min(m.date) AS date, min(lower(ifnull(${t}.first_recipient_email, ''))) AS recipient,
      min(CASE WHEN @wantsRecipients THEN lower(ifnull(${t}.mail_to, '') || ' ' || ifnull(${t}.mail_cc, '')) END) AS to_and_cc,
      min(${t}.in_reply_to) AS in_reply_to,
      min(CASE WHEN instr(${t}.sender_email, '@') > 0 THEN substr(${t}.sender_email, instr(${t}.sender_email, '@') + 1) END) AS sender_domain`

  return `
    WITH own_addresses AS MATERIALIZED (SELECT value AS addr FROM json_each(@own)),
    -- Most mails of a short period have high pids, and sets of all others would take longer than the period.
    first_read AS MATERIALIZED (
      SELECT min(pid) AS pid FROM mails WHERE ${between('iif(@wantsPrevious, @previousStart, @startMs)', '@endMs')}),
    unread AS MATERIALIZED (SELECT pid FROM mails WHERE is_seen = 0 AND pid >= (SELECT pid FROM first_read)),
    with_files AS MATERIALIZED (SELECT pid FROM mails WHERE amount_attachments > 0 AND +pid >= (SELECT pid FROM first_read)),
    this_period AS MATERIALIZED (${messages(all, `@wantsCurrent AND ${between('@startMs', '@endMs')} AND ${ofAccount}`)}),
    last_period AS (${messages('', `@wantsPrevious AND ${between('@previousStart', '@startMs')} AND ${ofAccount}`)}),
    calendar AS (
      SELECT min(date) AS date FROM mails m
      WHERE @wantsCalendar AND ${between('@calendarStart', '@calendarEnd')} AND ${isOfUser} AND ${isInCountedFolder} AND ${ofAccount}
      GROUP BY ifnull(message_id, pid), mail_account_id),
    compared AS (
      SELECT mail_account_id, is_sent FROM this_period WHERE @accountId IS NULL
      UNION ALL SELECT mail_account_id, is_sent FROM (
        ${messages('', `@wantsAccounts AND @accountId IS NOT NULL AND ${between('@startMs', '@endMs')}`)})),
    of_accounts AS MATERIALIZED (
      SELECT mail_account_id, sum(NOT is_sent) AS received, sum(is_sent) AS sent FROM compared GROUP BY mail_account_id),
    hours AS MATERIALIZED (
      SELECT min(date) AS date, sum(NOT is_sent) AS received, sum(is_sent) AS sent FROM this_period
      GROUP BY ${local} / ${HOUR_MS}),
    incoming AS MATERIALIZED (
      SELECT sender, sender_domain, to_and_cc,
        message_key IN (SELECT in_reply_to FROM this_period WHERE is_sent AND in_reply_to != '') AS is_answered
      FROM this_period WHERE NOT is_sent),
    first_in_period AS (
      SELECT ${sender} AS sender, min(m.date) AS date FROM mails m ${traffic}
      WHERE @wantsFirstContacts AND ${between('@startMs', '@endMs')} AND ${ofAccount} AND ${isCounted}
        AND ${sender} != '' AND ${sender} NOT IN own_addresses
      GROUP BY ${sender})
    SELECT ${summary('this_period')} AS current, ${summary('last_period')} AS previous,
      @wantsPrevious AND EXISTS (
        SELECT 1 FROM mails m WHERE m.date < @previousStart AND ${isCounted} AND ${ofAccount}) AS covered,
      ${list({ day: localDay, received: 'sum(received)', sent: 'sum(sent)' }, `hours ${byDay}`)} AS volume,
      ${list(
        {
          weekday: `(${local} / ${DAY_MS} + 4) % 7`,
          hour: `${local} / ${HOUR_MS} % 24`,
          count: 'sum(received)',
        },
        'hours WHERE received > 0 GROUP BY weekday, hour ORDER BY weekday, hour',
      )} AS heatmap,
      ${list(
        { sender_email: 'sender', received: 'count(*)', answered: 'sum(is_answered)' },
        `incoming WHERE sender != '' ${mostFrequent('sender')}`,
      )} AS senders,
      ${list(
        { domain: 'lower(sender_domain)', count: 'count(*)' },
        `incoming WHERE sender_domain IS NOT NULL ${mostFrequent('domain')}`,
      )} AS domains,
      ${list(
        { recipient_email: 'recipient', count: 'count(*)' },
        `this_period WHERE is_sent AND recipient != '' AND recipient NOT IN own_addresses ${mostFrequent('recipient')}`,
      )} AS recipients,
      ${list(
        { address: 'addr', count: 'count(*)' },
        `own_addresses JOIN incoming ON instr(to_and_cc, '"' || addr || '"') GROUP BY addr ORDER BY count DESC, addr`,
      )} AS ownAddresses,
      ${list(
        { mail_account_id: 'a.id', name: ACCOUNT_NAME, received: 'received', sent: 'sent' },
        'of_accounts JOIN mail_accounts a ON a.id = mail_account_id ORDER BY received + sent DESC, a.id',
      )} AS accounts,
      (SELECT count(*) FROM incoming WHERE is_answered) AS answered,
      ${list({ day: localDay, count: 'count(*)' }, `calendar ${byDay}`)} AS calendar,
      ${list(
        { day: localDay, count: 'count(*)' },
        `first_in_period WHERE NOT EXISTS (
          SELECT 1 FROM mails earlier CROSS JOIN mails m INDEXED BY idx_mails_search_scope ON m.pid = earlier.pid
          WHERE earlier.sender_email = sender AND earlier.date < @startMs AND ${isCounted} AND ${ofAccount}
        ) ${byDay}`,
      )} AS firstContacts`
}

const between = (start: string, end: string) => `date >= ${start} AND date < ${end}`
/**
 * The second sort key decides ties, so equal counts keep the same entries within the limit.
 */
const mostFrequent = (column: string) => `GROUP BY ${column} ORDER BY count(*) DESC, ${column} LIMIT ${TOP}`

function summary(period: string): string {
  // Without rows the counts are 0 but sum() is NULL, hence the ifnull. Sizes are per message, so
  // copies in other folders add nothing.
  return `(SELECT json_object(
    'received', count(*) FILTER (WHERE NOT is_sent), 'sent', count(*) FILTER (WHERE is_sent),
    'unread_received', count(*) FILTER (WHERE NOT is_sent AND is_seen = 0),
    'with_attachments', count(*) FILTER (WHERE has_files), 'total_size', ifnull(sum(size), 0)
  ) FROM ${period})`
}

/** A query as a JSON list of records, in its order. */
function list(columns: Record<string, string>, from: string): string {
  const names = Object.keys(columns)
  // Each key serves as alias and JSON name, so it must be a plain identifier. The inner query
  // sorts and limits before the rows are gathered; no rows give an empty list.
  return `(SELECT json_group_array(json_object(${names.map(name => `'${name}', ${name}`)}))
    FROM (SELECT ${names.map(name => `${columns[name]} AS ${name}`)} FROM ${from}))`
}

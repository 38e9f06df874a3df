import { dbAsync, type ReadOptions } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { APP_MAILBOX_ID } from '#main/foundation/mailboxIds.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { HAS_FOLLOW_UP_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { HAS_ANY_TAG_SQL, HAS_TAG_ID_SQL, HAS_TAG_NAMED_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { HAS_NOTE_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { IS_SNOOZED_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { listSettings } from '../settings.ts'

/**
 * The views that gather mail across accounts. Pages, counts and jobs over a whole view
 * take their conditions from here, so that all of them name the same mails.
 */

interface VirtualMailboxWhere {
  /** To be joined with AND. They name only the mail `m` and its account `ma`. */
  whereParts: string[]
  params: Record<string, unknown>
  /** No account has a folder of the role: there is nothing to ask the database. */
  empty: boolean
  /** What its mails have in common; null for a list of folders, which the folder indexes answer in order. */
  mark: string | null
}

/** SQLite looks up the members of the set in place of testing every mail, so the column must stand alone. */
export const inPidSet = (condition: string): string =>
  `m.pid IN (SELECT m.pid FROM mails m WHERE ${condition})`

/** Takes the parameter `role`. The app's own mails count as an inbox, as long as there are any. */
export const GROUPED_ROLE_MAILBOXES_SQL = `
  SELECT '${APP_MAILBOX_ID}' AS id, 0 AS mail_account_id, '' AS path
  WHERE lower(@role) = 'inbox' AND EXISTS (SELECT 1 FROM mails WHERE mailbox_id = '${APP_MAILBOX_ID}')
  UNION ALL
  SELECT mb.id, mb.mail_account_id, mb.path
  FROM mailboxes mb JOIN mail_accounts ma ON ma.id = mb.mail_account_id
  WHERE mb.special_use = lower(@role) AND ifnull(ma.exclude_from_grouped_mailboxes, 0) = 0`

/** Repeats the condition of the partial indexes over flagged mails. */
export const IS_FLAGGED_SQL = `m.flag_color IS NOT NULL AND m.flag_color != ''`
const ACCOUNT_TAKES_PART = 'ifnull(ma.exclude_from_grouped_mailboxes, 0) = 0'

const gmailFolder = (role: string) => `SELECT id FROM mailboxes
  WHERE special_use = '${role}' AND (path LIKE '[Gmail]/%' OR path LIKE '[Google Mail]/%')`
const GMAIL_STARRED = gmailFolder('flagged')

const IS_SHOWN_ONCE = `m.pid NOT IN (
  SELECT star.pid FROM mails AS star WHERE star.mailbox_id IN (${GMAIL_STARRED}) AND EXISTS (
    SELECT 1 FROM mails AS other WHERE other.mail_account_id = star.mail_account_id
      AND other.server_id = star.server_id AND other.pid <> star.pid))`

/** What has moved to another account or into Local Folders is in Gmail's trash as well, for 30 days. */
const HAS_NOT_LEFT = `(
  m.pid NOT IN (SELECT pid FROM mails WHERE mailbox_id IN (${gmailFolder('trash')})) OR NOT EXISTS (
    SELECT 1 FROM mails AS other WHERE other.message_id = m.message_id AND other.mailbox_id <> m.mailbox_id))`

/** Gmail's Starred folder repeats mails of the others, which would be in a view of marked mails twice. */
export function shownOnceCondition(): string[] {
  return prepared(db, GMAIL_STARRED).get() ? [IS_SHOWN_ONCE, HAS_NOT_LEFT] : []
}

/**
 * Selects the rows of Gmail's Starred whose mails a statement finds in another folder as well; null when there can be
 * none. While the other row still lacks its text, only the one in Starred may be found, and so it counts. A statement
 * that finds files says in which column they name their mail.
 */
export function repeatedAmong(fromWhere: string, pidOfFile?: string): string | null {
  if (!prepared(db, GMAIL_STARRED).get()) return null
  // A list that groups nothing shows both rows.
  if (!pidOfFile && readSetting(listSettings.groupingMode) === 'none') return null
  const pid = pidOfFile ?? 'm.pid'
  return `
    WITH copies AS MATERIALIZED (
      SELECT star.pid AS star, other.pid AS other FROM mails AS star CROSS JOIN mails AS other
      ON other.mail_account_id = star.mail_account_id AND other.server_id = star.server_id AND other.pid <> star.pid
      WHERE star.mailbox_id IN (${GMAIL_STARRED})
    ), found (pid) AS MATERIALIZED (
      SELECT ${pid} ${fromWhere} AND ${pid} IN (SELECT star FROM copies UNION ALL SELECT other FROM copies)
    )
    SELECT DISTINCT star FROM copies WHERE star IN found AND other IN found`
}

export function withoutRepeated(fromWhere: string, pidOfFile?: string): string {
  const repeated = repeatedAmong(fromWhere, pidOfFile)
  return repeated ? `${fromWhere} AND ${pidOfFile ?? 'm.pid'} NOT IN (${repeated})` : fromWhere
}

/** No condition for "all" and for what is no tab. */
export function tabCondition(filterTab: unknown): string[] {
  if (filterTab === 'read') return ['m.is_seen = 1']
  if (filterTab === 'unread') return ['m.is_seen = 0']
  return filterTab === 'has-attachments' ? ['ifnull(m.amount_attachments, 0) > 0'] : []
}

/**
 * A view is named "flagged", "flagged:COLOR", "tags", "tag-id:ID", "tag:NAME", "notes",
 * "follow-ups" or "snoozed"; any other name is a folder role.
 */
export async function buildVirtualMailboxWhere(
  viewName: string,
  filterTab: unknown = 'all',
  options: ReadOptions = {},
): Promise<VirtualMailboxWhere> {
  const tab = tabCondition(filterTab)
  const marked = markedMails(viewName)
  if (marked) {
    const [mark, params = {}] = marked
    // Flagged mails have indexes of their own. With any other mark, the read state would lead to every read mail.
    const condition = mark.startsWith(IS_FLAGGED_SQL) ? mark : inPidSet(mark)
    const whereParts = [condition, ACCOUNT_TAKES_PART, ...tab, ...shownOnceCondition()]
    return { whereParts, params, empty: false, mark }
  }
  const folders = await dbAsync.all<{ id: string }>(GROUPED_ROLE_MAILBOXES_SQL, [{ role: viewName }], options)
  return {
    whereParts: [`m.mailbox_id IN (${folders.map((_, at) => `@_mb${at}`)})`, ...tab],
    params: Object.fromEntries(folders.map(({ id }, at) => [`_mb${at}`, id])),
    empty: folders.length === 0,
    mark: null,
  }
}

function markedMails(viewName: string): [condition: string, params?: Record<string, unknown>] | null {
  const name = viewName.toLowerCase()
  const [, value = ''] = viewName.split(':')
  if (name.startsWith('flagged')) {
    if (!value) return [IS_FLAGGED_SQL]
    return [`${IS_FLAGGED_SQL} AND lower(m.flag_color) = lower(@flag_color)`, { flag_color: value }]
  }
  if (name === 'tags') return [HAS_ANY_TAG_SQL]
  if (name.startsWith('tag-id:')) return [HAS_TAG_ID_SQL, { tagId: Number(value) || -1 }]
  if (name.startsWith('tag:')) return [HAS_TAG_NAMED_SQL, { tagName: viewName.slice('tag:'.length) }]
  if (name === 'notes') return [HAS_NOTE_SQL]
  if (name === 'follow-ups') return [HAS_FOLLOW_UP_SQL]
  return name === 'snoozed' ? [IS_SNOOZED_SQL] : null
}

/** Only when a condition needs it: the join reads a column that lies behind the body in every row. */
export function virtualAccountJoin(whereParts: readonly string[]): string {
  const isNeeded = whereParts.some(part => /\bma\./.test(part))
  return isNeeded ? 'LEFT JOIN mail_accounts ma ON ma.id = m.mail_account_id' : ''
}

export async function countByVirtualMailboxAsync(
  viewName: string,
  filterTab: unknown = 'all',
): Promise<number> {
  const { whereParts, params, empty } = await buildVirtualMailboxWhere(viewName, filterTab)
  if (empty) return 0
  const row = await dbAsync.get<{ count: number }>(
    `SELECT count(*) AS count FROM mails m ${virtualAccountJoin(whereParts)} WHERE ${whereParts.join(' AND ')}`,
    [params],
  )
  return row?.count ?? 0
}

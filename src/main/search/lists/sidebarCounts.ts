/*
 * Works out the numbers shown in the sidebar for flags, notes, tags, snoozed mails and follow-ups.
 * `readCounts` first reads on the direct connection which accounts and repeated mails to leave
 * out, then sends six statements to the worker as one batch. `getAllSidebarCountsAsync` shapes the
 * rows into totals and lookups by colour and tag. A flag shared by all calls remembers that an
 * index could not be used.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { FLAG_COLORS } from '#main/foundation/flags/flagColors.ts'
import { FOLLOW_UP_COUNT_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { HAS_ANY_TAG_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { HAS_NOTE_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { SNOOZE_COUNT_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import type { SidebarCounts } from '../channels.ts'
import { IS_FLAGGED_SQL, shownOnceCondition } from './virtualMailboxes.ts'

type Count = [{ cnt: number }]
/**
 * The order is that of the statements in `readCounts`. The type is merely asserted there, so a
 * statement added or moved has to be matched here and where the result is taken apart.
 */
type Counts = [
  colors: { color: string; cnt: number }[],
  notes: Count,
  tagged: Count,
  tags: { id: number; cnt: number; unread: number }[],
  snoozed: Count,
  followUps: Count,
]

let isFlaggedIndexMissing = false

/** The accounts that the user left out of the combined views. */
function getExcludedAccountIds(): number[] {
  const rows = db.prepare('SELECT id FROM mail_accounts WHERE exclude_from_grouped_mailboxes = 1').all()
  return (rows as { id: number }[]).map(({ id }) => id)
}

export async function getAllSidebarCountsAsync(
  tagIds: readonly number[],
  { tagUnread = false } = {},
): Promise<SidebarCounts> {
  const [colors, [notes], [tagged], tags, [snoozed], [followUps]] = await readCounts(tagUnread)
  // Zeros come first and counted tags overwrite them: ids 1 and 2 with a single row of 5 for tag 2
  // give 0 and 5. A counted tag that was not asked for is included too.
  const byTag = (column: 'cnt' | 'unread') =>
    Object.fromEntries([...tagIds.map(id => [id, 0]), ...tags.map(tag => [tag.id, tag[column]])])
  const total = (rows: { cnt: number }[]) => rows.reduce((sum, { cnt }) => sum + cnt, 0)
  // Spellings that differ in case are added up: 2 mails with "Red" and 3 with "red" make 5. A
  // colour outside `FLAG_COLORS` shows only in the total.
  const ofColor = (name: string) => total(colors.filter(({ color }) => color.toLowerCase() === name))
  return {
    flaggedTotal: total(colors),
    flaggedByColor: Object.fromEntries(
      FLAG_COLORS.map(color => [color, ofColor(color)]),
    ) as SidebarCounts['flaggedByColor'],
    tagsTotal: tagged.cnt,
    tagCountsById: byTag('cnt'),
    tagUnreadById: tagUnread ? byTag('unread') : {},
    snoozedCount: snoozed.cnt,
    followUpCount: followUps.cnt,
    notesCount: notes.cnt,
  }
}

/** One batch, so that all counts describe one state of the database. */
async function readCounts(tagUnread: boolean): Promise<Counts> {
  const excluded = getExcludedAccountIds()
  // The array turns into a comma-separated list within the text, so accounts 3 and 7 give `NOT IN
  // (3,7)`. An empty list adds no condition.
  const isIncluded = excluded.length > 0 ? [`m.mail_account_id NOT IN (${excluded})`] : []
  // `TRUE` keeps the statements valid when there is nothing to leave out, since each of them
  // places this text after `AND` or `WHERE`.
  const takesPart = [...isIncluded, ...shownOnceCondition()].join(' AND ') || 'TRUE'
  // That index holds the account, which otherwise has to be read from behind each mail's body.
  const hint = excluded.length > 0 && !isFlaggedIndexMissing ? 'INDEXED BY idx_mails_flagged_date' : ''
  const statements = [
    `SELECT m.flag_color AS color, count(*) AS cnt FROM mails m ${hint}
      WHERE ${IS_FLAGGED_SQL} AND ${takesPart} GROUP BY m.flag_color`,
    `SELECT count(*) AS cnt FROM mails m WHERE ${HAS_NOTE_SQL} AND ${takesPart}`,
    `SELECT count(*) AS cnt FROM mails m WHERE ${HAS_ANY_TAG_SQL} AND ${takesPart}`,
    `SELECT tagged.tag_id AS id, count(*) AS cnt, ${tagUnread ? 'sum(m.is_seen = 0)' : '0'} AS unread
      FROM mail_tag_metadata tagged
      CROSS JOIN mails m ON m.mail_account_id = tagged.mail_account_id AND m.mail_identity = tagged.identity
      WHERE ${takesPart} GROUP BY tagged.tag_id`,
    SNOOZE_COUNT_SQL,
    FOLLOW_UP_COUNT_SQL,
  ]
  try {
    return await dbAsync.batch<Counts>(
      statements.map(sql => ({ sql, method: 'all' })),
      { lane: 'ui' },
    )
  } catch (error) {
    // SQLite refuses a statement whose `INDEXED BY` cannot be met instead of choosing another
    // plan. Any other error, or one without the hint, goes to the caller.
    if (!hint || !/no such index|no query solution/i.test(errorMessage(error))) throw error
    // Set before the second attempt, which then runs without the hint and so cannot come back here
    // again. Later calls leave the hint out from the start.
    isFlaggedIndexMissing = true
    console.warn(
      '[MailQueryDAO] idx_mails_flagged_date unavailable, counting flagged mails without it:',
      error,
    )
    return readCounts(tagUnread)
  }
}

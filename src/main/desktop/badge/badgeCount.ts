import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { SNOOZED_FOLDER_IDS_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { indexHint } from '#main/threads/indexHint.ts'
import { dockSettings } from '../settings.ts'

const IS_COUNTED = `ifnull(b.special_use, '') NOT IN ('trash', 'junk', 'spam', 'drafts', 'sent', 'archive', 'flagged', 'important', 'all')
  AND b.id NOT IN (${SNOOZED_FOLDER_IDS_SQL})`
const OF_AN_ACCOUNT = 'b.mail_account_id IN (SELECT id FROM mail_accounts)'

const FOLDERS = {
  all: `${OF_AN_ACCOUNT} AND ${IS_COUNTED}`,
  inbox: `${OF_AN_ACCOUNT} AND b.is_of_others = 0 AND 'inbox' IN (b.special_use, lower(b.path), lower(b.name))`,
  accounts: `b.mail_account_id IN (SELECT value FROM json_each(@accountIds)) AND ${IS_COUNTED}`,
  mailboxes: 'b.id IN (SELECT value FROM json_each(@mailboxIds))',
}

/**
 * The number that the badge's settings choose. Every change of mail asks for it, so it reads indexes only: the folders
 * come first, and reactions are subtracted, since filtering them out would read every row.
 */
export async function getTotalUnreadCount(): Promise<number> {
  if (!db.open) return 0
  const source = readSetting(dockSettings.badgeSource)
  const folders = Object.hasOwn(FOLDERS, source) ? FOLDERS[source] : FOLDERS.all
  const isUnread = readSetting(dockSettings.badgeCountType) !== 'total'
  const state = isUnread ? 'AND m.is_seen = 0' : ''
  const row = await dbAsync.get<{ count: number }>(
    `SELECT (
       SELECT count(*) FROM mailboxes b CROSS JOIN mails m ${isUnread ? indexHint('idx_mails_mailbox_seen_date') : ''}
       WHERE m.mailbox_id = b.id AND ${folders} ${state}
     ) - (
       SELECT count(*) FROM mails m ${indexHint('idx_mails_reaction_parent')} CROSS JOIN mailboxes b
       WHERE m.is_reaction = 1 AND b.id = m.mailbox_id AND ${folders} ${state}
     ) AS count`,
    [
      {
        accountIds: JSON.stringify(readSetting(dockSettings.badgeAccountIds).map(Number)),
        mailboxIds: JSON.stringify(readSetting(dockSettings.badgeMailboxIds)),
      },
    ],
  )
  return row?.count ?? 0
}

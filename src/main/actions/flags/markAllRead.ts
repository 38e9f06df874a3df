import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import { GROUPED_ROLE_MAILBOXES_SQL } from '#main/search/lists/virtualMailboxes.ts'
import { asUserFlagWrite } from './flagWrites.ts'
import type { RefusedFolder } from './readState.ts'
import { deliverReadState, rollbackRefusedSeen, writeReadState, writeSeenRows } from './readState.ts'

/** False when the folder did not take it; its mails are then unread again. */
export async function markAllAsReadInMailbox(accountId: number, path: string): Promise<boolean> {
  const refused = await markFolder(formatMailboxId(path, accountId))
  await rollbackRefusedSeen(refused, true)
  return refused.length === 0
}

/** All inboxes at once, so that a slow server delays no other. The first failure is thrown after all have ended. */
export async function markAllAsReadInAllInboxes(): Promise<{ readOnlyMailboxIds: string[] }> {
  const inboxes = db.prepare<object, { id: string }>(GROUPED_ROLE_MAILBOXES_SQL).all({ role: 'inbox' })
  const results = await Promise.allSettled(inboxes.map(({ id }) => markFolder(id)))
  const refused = results.flatMap(result => (result.status === 'fulfilled' ? result.value : []))
  await rollbackRefusedSeen(refused, true)
  const failures = results.filter(result => result.status === 'rejected')
  for (const { reason } of failures) console.error('markAllAsReadInAllInboxes: account failed', reason)
  if (failures[0]) throw failures[0].reason
  return { readOnlyMailboxIds: refused.map(({ mails }) => mails[0]!.mailboxId) }
}

export const getUnreadPids = (mailboxId: string): number[] =>
  db
    .prepare<[string], number>('SELECT pid FROM mails WHERE mailbox_id = ? AND is_seen = 0')
    .pluck()
    .all(mailboxId)

/** Wherever the mails lie by now. */
export const markAsUnreadAgain = (pids: number[]): Promise<boolean> => writeReadState(pids, false)

/** Sends the folder's counters and no event for each mail: the windows show the folder as read already. */
async function markFolder(mailboxId: string): Promise<RefusedFolder[]> {
  const whole = folderIsWhole(mailboxId)
  if (whole) await whole
  const pids = getUnreadPids(mailboxId)
  if (pids.length === 0) return []
  return asUserFlagWrite('seen', pids, async write => {
    const rows = await writeSeenRows(pids, true, 'mark_all_read')
    return (await deliverReadState(write, 'mark_all_read', pids, rows)).refused
  })
}

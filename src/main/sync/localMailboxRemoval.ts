import { isShuttingDown } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readFolderRowsAsync } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { END_SNOOZES_WITHOUT_MAIL_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { clearFlaggedDeletionsForMailbox } from '#main/localCopy/queue/FlaggedDeletions.ts'
import {
  clearPendingMailDeletions,
  persistPendingMailDeletions,
} from '#main/localCopy/queue/PendingMailDeletions.ts'
import { deleteEmptyFolder } from '#main/owed/removals.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { deleteMissingMessagesAsync } from './reconcile/guardedDeletion.ts'

/**
 * Takes folders out of the database with their mails. A folder with a mail that is still needed stays, and a later
 * sync comes back to it. `why` completes the log line. Returns how many went; a quit leaves the rest to the next sync.
 */
export async function removeLocalMailboxes(
  accountId: number,
  mailboxes: readonly { id: string; path: string }[],
  why: string,
): Promise<number> {
  let removed = 0
  for (const { id: mailboxId, path } of mailboxes) {
    if (isShuttingDown()) break
    const pids = (await readFolderRowsAsync(mailboxId)).map(({ pid }) => pid)
    const targets = pids.map(pid => ({ pid }))
    persistPendingMailDeletions(accountId, path, targets)
    await deleteMissingMessagesAsync({ mailAccountId: accountId, mailboxId, mailboxPath: path, targets })
    clearPendingMailDeletions(pids)
    if (!deleteEmptyFolder(mailboxId)) continue
    clearFlaggedDeletionsForMailbox(db, accountId, path)
    removed++
  }
  if (removed === 0) return 0
  guarded('[sync] Failed to clean up snoozes of removed mailboxes:', () => removeOrphanedSnoozes(accountId))
  console.info(`Removed ${removed} local mailbox(es) ${why} for account ${accountId}`)
  broadcast('refresh-all-mail-data-from-db')
  return removed
}

function removeOrphanedSnoozes(accountId: number): void {
  const { changes } = db.prepare(END_SNOOZES_WITHOUT_MAIL_SQL).run({ accountId })
  if (changes > 0)
    console.info(`[sync] Removed ${changes} snooze(s) whose mailbox no longer exists on the server`)
}

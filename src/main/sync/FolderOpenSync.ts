/*
 * Turns the opening of a folder, or of a grouped role, into sync requests. The page's untyped
 * input is resolved to mailbox rows of non-local accounts, rows that aren't due are dropped, and
 * the rest are requested account by account. Nothing here waits for those syncs to finish.
 */
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { hasSyncedSinceStart, requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isAccountDeleted, isShuttingDown } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { GROUPED_ROLE_MAILBOXES_SQL } from '#main/search/lists/virtualMailboxes.ts'
import { folderSyncedRecently } from './FolderSyncStamps.ts'

/** Only the INBOX has a live connection; every other folder is synced when the user opens it. */

const GROUPED_ROLES = ['sent', 'trash', 'archive', 'junk', 'drafts']
const SETTLE_MS = 200

interface Target {
  id: string
  mail_account_id: number
  path: string
  special_use: string | null
}

/** Takes an `OpenedFolder` as a page sent it; returns how many folders are synced for it. */
export function requestFolderOpenSync(opened: unknown): number {
  if (isShuttingDown() || !networkMonitor.isOnline) return 0
  const due = guarded(
    '[folder-open-sync] could not plan the sync of an opened folder:',
    () => targetsOf(opened).filter(isDue),
    [],
  )
  // Two due folders in account 1 and one in account 2 make two requests, yet the function returns
  // 3.
  for (const [accountId, folders] of Map.groupBy(due, folder => folder.mail_account_id)) {
    requestAccountSync(accountId, { folders: folders.map(({ path }) => path), settleMs: SETTLE_MS })
  }
  return due.length
}

function targetsOf(opened: unknown): Target[] {
  const { mailboxId, role } = fieldsOf(opened)
  // `condition` becomes part of the SQL text, so pass fixed fragments only and bind values through
  // `params`.
  const read = (condition: string, params: object) =>
    db
      .prepare<[object], Target>(`
        SELECT id, mail_account_id, path, special_use FROM mailboxes
        WHERE ${condition} AND mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type IS NOT 'local')`)
      .all(params)
  if (typeof mailboxId === 'string' && mailboxId) return read('id = @mailboxId', { mailboxId })
  // Reached when there is no usable id. Case is ignored, so 'Sent' passes, while 'inbox' isn't
  // listed and yields no targets.
  if (typeof role !== 'string' || !GROUPED_ROLES.includes(role.toLowerCase())) return []
  return read(`id IN (SELECT id FROM (${GROUPED_ROLE_MAILBOXES_SQL}))`, { role: role.toLowerCase() })
}

function isDue({ id, mail_account_id: accountId, path, special_use }: Target): boolean {
  // Either test is enough: a path of 'Inbox' is skipped even when its special_use is null.
  if (path.toUpperCase() === 'INBOX' || folderRoleOf(special_use) === 'inbox') return false
  // The first sync covers every folder.
  if (!hasSyncedSinceStart(accountId)) return false
  // Each opening would be one more refused login.
  return !isAccountDeleted(accountId) && !isSignInPaused(accountId) && !folderSyncedRecently(id)
}

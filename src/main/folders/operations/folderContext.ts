import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { accountLabelsAreTags } from '#main/localCopy/accounts/GmailAccount.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findFolder, folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { foldersInUse } from '#main/owed/removals.ts'
import type { FolderOpRefusal, FolderOpResult, MailboxRow } from '../channels.ts'
import { isSnoozedFolder } from '../shared/isSnoozedFolder.ts'

export interface FolderContext {
  row: MailboxRow
  accountId: number
  isLocal: boolean
  /** Every folder of the account. */
  rows: MailboxRow[]
  /** The folder, then the folders below it, level by level. */
  subtree: MailboxRow[]
}

export function folderContext(mailboxId: string): FolderContext | null {
  const row = findFolder(String(mailboxId))
  const account = row && findAccount(row.mail_account_id)
  if (!row || !account) return null
  const rows = db
    .prepare<[number], MailboxRow>('SELECT * FROM mailboxes WHERE mail_account_id = ?')
    .all(account.id)
  const below = rows
    .filter(({ path }) => isBelow(path, row))
    .sort((a, b) => depthOf(a.path, row) - depthOf(b.path, row) || (a.path < b.path ? -1 : 1))
  return { row, accountId: account.id, isLocal: account.isLocal, rows, subtree: [row, ...below] }
}

/** A folder without a delimiter has no levels below it. */
export function isBelow(path: string, root: Pick<MailboxRow, 'path' | 'delimiter'>): boolean {
  return Boolean(root.delimiter) && path.startsWith(root.path + root.delimiter)
}

export function depthOf(path: string, { delimiter }: Pick<MailboxRow, 'delimiter'>): number {
  return delimiter ? path.split(delimiter).length : 1
}

/** The app relies on it. */
function isProtectedFolder(folder: MailboxRow): boolean {
  return (
    folder.path.toUpperCase() === 'INBOX' ||
    folderRoleOf(folder.special_use) !== '' ||
    isSnoozedFolder(folder)
  )
}

/** Why the folder can never be renamed or deleted here. */
export function standingRefusal({ row, subtree, isLocal, accountId }: FolderContext): FolderOpRefusal | null {
  if (isProtectedFolder(row)) return 'protected'
  if (subtree.some(isProtectedFolder)) return 'contains-protected'
  return !isLocal && accountLabelsAreTags(db, accountId) ? 'labels-are-tags' : null
}

/**
 * Why the server cannot be asked now. A move out of the folder would lose its mails; one into it would go to the old
 * path, and create the folder there again.
 */
export function momentRefusal(context: FolderContext): FolderOpRefusal | null {
  const { accountId } = context
  if (isAccountDeleted(accountId)) return 'not-found'
  if (!networkMonitor.isOnline) return networkMonitor.isServerDown ? 'no-connection' : 'offline'
  if (isSignInPaused(accountId)) return 'sign-in-paused'
  return isInUse(context) ? 'queued-actions' : null
}

/** Mails of the folder, or of one below it, are on their way, or wait for the server. */
export function isInUse({ accountId, subtree }: FolderContext): boolean {
  const look = () => {
    const inUse = foldersInUse(accountId)
    return subtree.some(folder => inUse.has(folder.id))
  }
  return guarded('[folder-ops] could not tell what a folder is needed for:', look, true)
}

/** Which entries of the folder's menu are enabled. A folder of Local Folders has `deleteLocalMailbox`. */
export function folderMenuOptions(mailboxId: string): { rename: boolean; delete: boolean } {
  const context = folderContext(mailboxId)
  const isFree = context !== null && standingRefusal(context) === null
  return { rename: isFree, delete: isFree && !context.isLocal }
}

export function refused(code: FolderOpRefusal, detail?: string): FolderOpResult {
  return { ok: false, code, ...(detail && { detail }) }
}

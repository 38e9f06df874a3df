import type { ImapFlow } from 'imapflow'
import { isMailboxAlreadyExistsError } from '#main/connections/imapErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { ownPrefixOf } from '#main/connections/namespaces.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { expectedFolder } from '#main/localCopy/folders/expectedFolder.ts'
import {
  createOrUpdateMailbox,
  findAllForMailAccount,
  findFolder,
} from '#main/localCopy/folders/MailboxDAO.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { applyListedMailboxOrder } from '#main/localCopy/folders/MailboxListOrder.ts'
import { SNOOZED_FOLDER_IDS_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { withLabelClient } from '#main/tags/gmail/GmailLabelOps.ts'

const FOLDER_NAME = 'Snoozed'

const SNOOZED_FOLDERS = `
  SELECT path FROM mailboxes WHERE mail_account_id = ? AND id IN (${SNOOZED_FOLDER_IDS_SQL})
  ORDER BY server_confirmed DESC`

/** Two while a local "Snoozed" waits beside the server's for the next sync; the server's comes first. */
export function snoozedFolderPaths(accountId: number): string[] {
  return db.prepare<[number], string>(SNOOZED_FOLDERS).pluck().all(accountId)
}

/** Where the Snoozed folder is, or would be. */
export function snoozedPathOf(accountId: number): string {
  return snoozedFolderPaths(accountId)[0] ?? expectedFolder(accountId, FOLDER_NAME).path
}

/**
 * The account's Snoozed folder, created when there is none; null when the server cannot be asked to. Offline it
 * exists as a row only, and the queued move creates it on the server. Local Folders have no server.
 */
export async function ensureSnoozedMailbox(accountId: number): Promise<string | null> {
  const [existing] = snoozedFolderPaths(accountId)
  if (existing) return existing

  const { path: expected, delimiter } = expectedFolder(accountId, FOLDER_NAME)
  const serverConfirmed = networkMonitor.isOnline && !isLocalMailAccount(accountId)
  const path = serverConfirmed
    ? await guarded('ensureSnoozedMailbox error:', () => createOnServer(accountId), null)
    : expected
  if (path === null) return null

  const parent_path = path.slice(0, Math.max(0, path.lastIndexOf(delimiter)))
  const folder = { path, name: FOLDER_NAME, delimiter, parent_path }
  guarded('snoozed mailbox upsert failed (non-fatal):', () => {
    createOrUpdateMailbox(folder, accountId, { serverConfirmed })
    applyListedMailboxOrder(accountId, findAllForMailAccount(accountId))
    broadcast('refresh-all-mail-data-from-db')
  })
  return path
}

/** Local Folders have no inbox before a mail wakes into it, and a mail without a folder is seen nowhere. */
export function ensureLocalInbox(accountId: number): void {
  if (!isLocalMailAccount(accountId) || findFolder(formatMailboxId('INBOX', accountId))) return
  createOrUpdateMailbox({ path: 'INBOX', name: 'INBOX', delimiter: '/' }, accountId)
  broadcast('refresh-all-mail-data-from-db')
}

async function createOnServer(accountId: number): Promise<string | null> {
  const created = await withLabelClient(accountId, createFolder)
  if (!created.ok) return null
  invalidateMailboxListCache(accountId)
  return created.value
}

async function createFolder(client: ImapFlow): Promise<string> {
  const requested = ownPrefixOf(client) + FOLDER_NAME
  try {
    return (await client.mailboxCreate(requested)).path || requested
  } catch (error) {
    if (!isMailboxAlreadyExistsError(error)) throw error
    return requested
  }
}

/*
 * Creates a folder either in the local account or over IMAP, and turns each outcome into a result
 * with a code. On the server path the name is checked first, the folder is created, and the
 * server's fresh listing then supplies the row that is stored here. A folder that turns out to
 * exist already is stored as well if the listing has it, though the caller still gets
 * `already-exists`. For a new one the UID validity is saved too, so that it does not wait for a
 * sync to count as downloaded.
 */
import type { ImapFlow } from 'imapflow'
import { noteNewFolders } from '#main/arrivals/appearance.ts'
import { describeImapRefusal, isMailboxAlreadyExistsError } from '#main/connections/imapErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { accountLabelsAreTags } from '#main/localCopy/accounts/GmailAccount.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { checkFolderName } from '#main/localCopy/folders/folderNames.ts'
import {
  createOrUpdateMailbox,
  releaseDetectedRole,
  updateMailboxUidValidity,
} from '#main/localCopy/folders/MailboxDAO.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { applyListedMailboxOrder } from '#main/localCopy/folders/MailboxListOrder.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { FolderOpResult, NewFolder } from '../channels.ts'

/** Creates a folder in Local Folders or on an account's server. Never rejects. */
export async function createFolder(request: NewFolder): Promise<FolderOpResult> {
  const accountId = Number(request.mail_account_id)
  const parentPath = typeof request.parent_path === 'string' ? request.parent_path : ''
  const create = async (): Promise<FolderOpResult> => {
    const path = parentPath ? parentPath + (request.delimiter || '/') + request.name : request.name
    // Mails follow a renamed folder only after the rename, so some may still belong to this id
    // from a folder that had the path before.
    await folderIsWhole(formatMailboxId(path, accountId))
    if (request.local !== true && !isLocalMailAccount(accountId))
      return createOnServer(accountId, parentPath, request.name, request.delimiter || '/')
    const created = createLocalMailbox(request.name, parentPath)
    return created.ok ? { ok: true, path: created.mailbox.path } : created
  }
  const result = await guarded('create-new-mailbox error:', create, { ok: false, code: 'failed' } as const)
  // Also for `already-exists`, since the server path may just have stored a row for a folder that
  // was unknown here.
  if (result.ok || result.code === 'already-exists') broadcast('refresh-all-mail-data-from-db')
  return result
}

async function createOnServer(
  accountId: number,
  parentPath: string,
  name: string,
  delimiter: string,
): Promise<FolderOpResult> {
  if (accountLabelsAreTags(db, accountId)) return { ok: false, code: 'labels-are-tags' }
  const checked = checkFolderName(name, delimiter)
  if (!checked.ok) return checked
  const create = async (client: ImapFlow): Promise<FolderOpResult> => {
    // For a folder that exists, imapflow can return `created: false` instead of throwing. The path
    // is the server's own and may differ from the one asked for, so the steps below use the
    // returned one.
    const { path, created } = await client.mailboxCreate(
      parentPath ? parentPath + delimiter + checked.name : checked.name,
    )
    const asked = { path, name: checked.name, delimiter, parentPath }
    const id = await saveCreatedFolder(client, accountId, asked, created)
    // Not for a folder that was there before: it may hold mails that nobody has fetched.
    if (id && created) await noteThatAllIsHere(client, id, path)
    return created ? { ok: true, path } : { ok: false, code: 'already-exists' }
  }
  try {
    return await withImapClient(accountId, create, () => ({ ok: false, code: 'no-connection' }) as const)
  } catch (error) {
    console.error('create-new-mailbox error:', error)
    // Some refusals for an existing folder arrive as errors, and they get the same code as above.
    // What is neither that nor a network error counts as refused, with the server's reason as
    // detail.
    if (isMailboxAlreadyExistsError(error)) return { ok: false, code: 'already-exists' }
    if (isNetworkError(error)) return { ok: false, code: 'no-connection' }
    return { ok: false, code: 'server-refused', detail: describeImapRefusal(error) }
  }
}

/** As the server lists it, since it may know a role for the name. Returns the folder's id. */
async function saveCreatedFolder(
  client: ImapFlow,
  accountId: number,
  asked: { path: string; name: string; delimiter: string; parentPath: string },
  isNew: boolean,
): Promise<string | undefined> {
  // Goes before the listing, so that no list from before the creation is used from here on.
  invalidateMailboxListCache(accountId)
  const listing = await listMailboxes(client)
  const listed = listing.find(entry => entry.path === asked.path)
  // Where capitals make no other name, the one that exists has its row.
  if (!listed && !isNew) return undefined
  // A new folder that the server does not list yet is stored as it was asked for, without flags or
  // role.
  const { path, name, delimiter, parentPath } = listed ?? asked
  const { flags, specialUse, parent: parents } = listed ?? {}
  // The order number puts it behind the others at first: with 12 listed entries it gets 12. The
  // order of the listing is applied once the row exists.
  const folder = {
    path,
    name,
    delimiter,
    parent_path: parentPath,
    parents,
    flags,
    specialUse,
    orderNumber: listing.length,
  }
  const stored = createOrUpdateMailbox(folder, accountId, { serverConfirmed: true })
  noteNewFolders(accountId, [path])
  releaseDetectedRole(accountId, stored.specialUse ?? '', stored.id)
  applyListedMailboxOrder(accountId, listing)
  return stored.id
}

/** Until a sync has seen a folder, its mail counts as not downloaded. A new one has none. */
async function noteThatAllIsHere(client: ImapFlow, id: string, path: string): Promise<void> {
  // A failure here is swallowed, because the folder has been created all the same. It then counts
  // as not downloaded until a sync has seen it.
  const status = await client.status(path, { uidValidity: true }).catch(() => null)
  if (status) updateMailboxUidValidity(id, status.uidValidity)
}

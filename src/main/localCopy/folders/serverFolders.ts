import type { ImapFlow, MailboxLockOptions } from 'imapflow'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { ensureUidsInView } from '#main/connections/FreshMailboxView.ts'
import { mayExpungeSelected } from '#main/connections/folderRights.ts'
import { isMailboxAlreadyExistsError } from '#main/connections/imapErrors.ts'
import { targetMailboxIsMissing } from '#main/connections/imapStoreOps.ts'
import { leaseOnDemandImapClient, releaseOnDemandImapClient } from '#main/connections/onDemandConnection.ts'
import { CHANGE_PATIENCE_MS, leaseSoon, withImapClient } from '#main/connections/withImapClient.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { Folder } from '../mails/mailPlaces.ts'
import { mailboxIdOf, uidsOf } from '../mails/mailPlaces.ts'
import { findBySpecialUse, findFolder, markMailboxServerConfirmed } from './MailboxDAO.ts'
import { invalidateMailboxListCache } from './MailboxListCache.ts'
import { findUnderNewName } from './renamedElsewhere.ts'
import { assertUidsNotReused } from './reusedUids.ts'
import { assertUidGeneration, UidGenerationChangedError } from './UidGenerationGuard.ts'
import { requestUidRemapSync } from './UidRemapSync.ts'

export interface UidRef {
  uid: number
  /** 0 checks nothing. */
  uidValidity: number
}

/** How long a delete or a purge waits for a folder that other work holds. */
export const FOLDER_LOCK_LIMIT: MailboxLockOptions = { acquireTimeout: 20_000 }

/**
 * Runs the work with the folder locked and selected, the mails in the connection's view and their uids still the ones
 * that the folder gave them. Throws `UidGenerationChangedError` for a renumbered folder, before any command.
 */
export async function inFolder<T>(
  client: ImapFlow,
  path: string,
  mails: readonly UidRef[],
  work: () => Promise<T>,
  lockOptions?: MailboxLockOptions,
): Promise<T> {
  const inView = async () => {
    await ensureUidsInView(client, uidsOf(mails))
    assertUidGeneration(client, path, mails)
    if (mails.length > 0) await assertUidsNotReused(client, path)
    return work()
  }
  return withMailboxLock(client, path, inView, lockOptions)
}

/**
 * Call it right before a MOVE out of the selected folder. Since it was selected, another device may have deleted it and
 * made a new one under its name, and some servers then move the new folder's mails of these uids. Only a new SELECT
 * tells. The inbox can't be deleted.
 */
export async function assertSameFolder(
  client: ImapFlow,
  path: string,
  mails: readonly UidRef[],
): Promise<void> {
  if (path.toUpperCase() === 'INBOX') return
  await client.mailboxOpen(path)
  assertUidGeneration(client, path, mails)
}

/** When the error says that the folder was renumbered, has its rows matched again and returns true. */
export function remapIfRenumbered(
  error: unknown,
  { accountId, path }: Folder,
  { notify = true } = {},
): boolean {
  if (!(error instanceof UidGenerationChangedError)) return false
  requestUidRemapSync(accountId, path, { notify })
  return true
}

/**
 * Nothing can be taken out of the folder: it is read-only, or shared without the right to delete. Some servers answer
 * OK to a delete in such a folder and keep the mails. "\\*" allows new keywords, and no flag of the system's.
 */
export async function isSelectedReadOnly(client: ImapFlow): Promise<boolean> {
  if (!client.mailbox) return false
  const { readOnly, permanentFlags } = client.mailbox
  const mayDelete = !permanentFlags || [...permanentFlags].some(flag => flag.toLowerCase() === '\\deleted')
  return readOnly === true || !mayDelete || !(await mayExpungeSelected(client))
}

/**
 * For small changes that the user waits for: a connection that no sync holds, else the pooled one. A server that does
 * not answer soon counts as out of reach.
 */
export async function withInteractiveClient<T, Refused>(
  accountId: number,
  work: (client: ImapFlow) => Promise<T>,
  whenRefused: () => Refused,
): Promise<T | Awaited<Refused>> {
  const leasing = leaseOnDemandImapClient(accountId)
  const client = await withTimeout(leasing, CHANGE_PATIENCE_MS, () => 'late' as const)
  if (client === 'late') {
    void leasing.then(late => late && releaseOnDemandImapClient(accountId, late))
    return await whenRefused()
  }
  if (!client) return withImapClient(accountId, work, whenRefused, leaseSoon)
  try {
    return await work(client)
  } finally {
    releaseOnDemandImapClient(accountId, client)
  }
}

/** The server did what was asked and the rows did not follow: a sync puts them right. */
export function rowsStaleAfterServerChange(accountId: number): void {
  broadcast('refresh-all-mail-data-from-db')
  guarded('requesting a sync after a server change failed:', () => requestAccountSync(accountId))
}

/**
 * The name that another device has given to a target which the server lacks. Many programs delete a folder by putting it
 * into the trash, where nothing may follow it that the user wants to keep.
 */
export async function newNameOfTarget(client: ImapFlow, target: Folder): Promise<string | undefined> {
  const renamed = await findUnderNewName(client, target)
  if (!renamed || isInTrash(target.accountId, renamed)) return undefined
  invalidateMailboxListCache(target.accountId)
  requestAccountSync(target.accountId)
  return renamed
}

/** Without a new name, the target is created. */
export async function replaceMissingTarget(client: ImapFlow, target: Folder): Promise<string> {
  const renamed = await newNameOfTarget(client, target)
  if (renamed) return renamed
  await client.mailboxCreate(target.path).catch(error => {
    if (!isMailboxAlreadyExistsError(error)) throw error
  })
  onTargetMailboxCreated(target)
  return target.path
}

function isInTrash(accountId: number, path: string): boolean {
  const trash = findBySpecialUse(accountId, 'trash')
  return Boolean(trash?.delimiter && path.startsWith(trash.path + trash.delimiter))
}

/** A move or a copy created its missing target on the server. */
function onTargetMailboxCreated(target: Folder): void {
  invalidateMailboxListCache(target.accountId)
  if (findFolder(mailboxIdOf(target))) markMailboxServerConfirmed(target.accountId, target.path)
  // Another device had deleted it, and a sync its row. Without one nobody sees its mails.
  else requestAccountSync(target.accountId)
}

/** The target was deleted on the server, and the caller does not want it back. */
export class TargetGoneError extends Error {
  override readonly name = 'TargetGoneError'
}

/**
 * Returns the path of a target that the server has now: its new name, or it was created. With `keepGone`, which rules ask
 * for, a folder that the server once had is not looked for or created again: that throws `TargetGoneError`.
 */
export async function ensureTargetFolder(
  client: ImapFlow,
  target: Folder,
  keepGone = false,
): Promise<string> {
  if (!(await targetMailboxIsMissing(client, target.path))) return target.path
  if (keepGone && findFolder(mailboxIdOf(target))?.server_confirmed !== 0) {
    invalidateMailboxListCache(target.accountId)
    throw new TargetGoneError('The target folder is gone from the server')
  }
  return replaceMissingTarget(client, target)
}

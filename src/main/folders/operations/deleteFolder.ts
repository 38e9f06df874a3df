import type { ImapFlow } from 'imapflow'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import {
  describeImapError,
  isImapConnectionClosed,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { readMailboxState } from '#main/localCopy/folders/MailboxState.ts'
import { FOLDER_LOCK_LIMIT } from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { isUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { uidsWithoutRow } from '#main/sync/folder/folderPass.ts'
import { removeLocalMailboxes } from '#main/sync/localMailboxRemoval.ts'
import { wasRefused } from '#main/sync/reconcile/refetchMissing.ts'
import { noteRestoredFoldersCompared } from '#main/sync/reconcile/restoredMails.ts'
import type { FolderOpRefusal, FolderOpResult, MailboxRow } from '../channels.ts'
import type { FolderContext } from './folderContext.ts'
import { depthOf, folderContext, isBelow, momentRefusal, refused, standingRefusal } from './folderContext.ts'
import { announceRemovedMailboxReferences } from './MailboxReferenceReport.ts'
import type { ServerAnswer } from './serverOperation.ts'
import { answerOf, listedFolders, operateOnServer, serverText } from './serverOperation.ts'

// There is no trash for folders: the caller asks the user first, and names what would be lost.

/** Why the folder cannot be deleted now, so that the user is not asked for nothing. */
export function folderDeletionBlocker(mailboxId: string): FolderOpRefusal | null {
  const context = folderContext(mailboxId)
  if (!context) return 'not-found'
  return context.isLocal ? 'protected' : (standingRefusal(context) ?? momentRefusal(context))
}

/** What the user is asked about. `pids` goes back with the answer. */
export function describeFolderDeletion(
  mailboxId: string,
): { path: string; name: string; subfolders: number; mails: number; pids: Set<number> } | null {
  const context = folderContext(mailboxId)
  if (!context) return null
  const { row, subtree, isLocal } = context
  const stored = db.prepare<[string], number>('SELECT count(*) FROM mails WHERE mailbox_id = ?').pluck()
  // The server may hold more than has been fetched.
  const mails = subtree.reduce(
    (sum, folder) => sum + Math.max(stored.get(folder.id)!, isLocal ? 0 : (folder.amount_messages ?? 0)),
    0,
  )
  const name = row.name || row.path
  return { path: row.path, name, subfolders: subtree.length - 1, mails, pids: pidsIn(context) }
}

export function pidsIn({ subtree }: FolderContext): Set<number> {
  const sql = 'SELECT pid FROM mails WHERE mailbox_id IN (SELECT value FROM json_each(?))'
  const ids = JSON.stringify(subtree.map(folder => folder.id))
  return new Set(db.prepare<[string], number>(sql).pluck().all(ids))
}

/** Whether a mail has come since the user was asked: new, moved there by a rule, or back from a snooze. */
export function hasFurtherMails(context: FolderContext, asked: ReadonlySet<number>): boolean {
  return !pidsIn(context).isSubsetOf(asked)
}

/**
 * Deletes a folder and all below it, on the server and then here; with a mail that the user was not asked about, nothing.
 * What a failure leaves is not tried again.
 */
export async function deleteMailboxFolder(
  mailboxId: string,
  askedAbout?: ReadonlySet<number>,
): Promise<FolderOpResult> {
  const blocker = folderDeletionBlocker(mailboxId)
  if (blocker) return refused(blocker)
  const context = folderContext(mailboxId)!
  const asked = askedAbout ?? pidsIn(context)
  // The sync that it waits for may bring further ones.
  return operateOnServer(context, async (client, fresh) =>
    hasFurtherMails(fresh, asked) ? refused('sync-busy') : deleteSubtree(client, fresh),
  )
}

async function deleteSubtree(
  client: ImapFlow,
  { row, subtree, accountId }: FolderContext,
): Promise<FolderOpResult> {
  const listed = await listedFolders(client)
  if (!listed) return refused('no-connection')
  // The deepest first: a server may refuse to delete a folder that has others below it.
  const below = [...new Set([...subtree.map(folder => folder.path), ...listed.keys()])].filter(path =>
    isBelow(path, row),
  )
  for (const path of [...below, row.path]) {
    const hasUnseen = listed.get(path) === true && (await hasUnseenMails(client, accountId, path))
    if (hasUnseen === false) continue
    if (hasUnseen === null)
      return refused(isImapConnectionClosed(client) ? 'no-connection' : 'server-refused')
    requestAccountSync(accountId)
    return refused('sync-busy')
  }
  const gone = new Set<string>()
  let failure: ServerAnswer | undefined
  for (const path of [...below.sort((a, b) => depthOf(b, row) - depthOf(a, row)), row.path]) {
    const answer = listed.has(path) ? await answerOf(() => client.mailboxDelete(path)) : undefined
    if (answer && answer.state !== 'done' && answer.state !== 'missing') {
      failure = answer
      break
    }
    gone.add(path)
    await client.mailboxUnsubscribe(path)
  }
  // A server with an index of its folders may go on listing a deleted one until somebody asks for it.
  if (gone.size > 0) await client.status([...gone].at(-1)!, { messages: true }).catch(() => {})
  invalidateMailboxListCache(accountId)
  const removed = subtree.filter(folder => gone.has(folder.path))
  if (removed.length > 0) await removeRows(accountId, removed)

  if (!failure) return { ok: true, path: row.path }
  if (failure.state === 'no-connection') return refused(removed.length > 0 ? 'partial' : 'no-connection')
  return refused(removed.length > 0 ? 'partial' : 'server-refused', serverText(failure))
}

/**
 * Mails that no sync has brought yet: the user was asked about a folder without them. Null when the server does not
 * tell, so that none is deleted unseen. Their number tells nothing, since others may have left the folder meanwhile.
 */
async function hasUnseenMails(client: ImapFlow, accountId: number, path: string): Promise<boolean | null> {
  const id = formatMailboxId(path, accountId)
  const state = readMailboxState(id)
  // The newest mails come first, so that older ones may still be missing below the last UID.
  const completeUid = state?.complete_uid ?? 0
  try {
    const status = await client.status(path, { messages: true, uidNext: true, uidValidity: true })
    const { messages, uidNext = Infinity, uidValidity: validity } = status || {}
    if (messages === undefined) return null
    if (messages === 0) return false
    // Another device may have put a folder of the same name in its place.
    const uidValidity = uidValidityOf(validity)
    const isAnother = state?.uid_validity && uidValidity && state.uid_validity !== uidValidity
    if (isAnother || isUidRemapPending(id)) return true
    if (uidNext <= completeUid + 1) return false
    const lock = await client.getMailboxLock(path, { ...FOLDER_LOCK_LIMIT, readOnly: true })
    try {
      const uids = await client.search({ uid: `${completeUid + 1}:*` }, { uid: true })
      if (!Array.isArray(uids)) return null
      // A range that ends in * also yields the last mail when nothing arrived.
      const later = uids.filter(uid => uid > completeUid)
      const mailbox = { id, mail_account_id: accountId, path }
      const missing = await uidsWithoutRow({ mailbox, uidValidity }, later)
      // No sync may ever bring what the server refuses to hand out.
      return missing.some(uid => wasRefused({ mailboxId: id, uidValidity }, uid)) ? null : missing.length > 0
    } finally {
      lock.release()
    }
  } catch (error) {
    if (isMissingMailboxError(error)) return false
    console.warn('[folder-ops] looking for new mails of a folder failed:', describeImapError(error))
    return null
  }
}

async function removeRows(accountId: number, folders: MailboxRow[]): Promise<void> {
  const removed = folders.map(folder => folder.id)
  await guarded('[folder-ops] removing the rows of the deleted folders failed:', () => {
    noteRestoredFoldersCompared(accountId, folders)
    return removeLocalMailboxes(accountId, folders, 'deleted by the user')
  })
  guarded('[folder-ops] reporting what used the deleted folders failed:', () =>
    announceRemovedMailboxReferences(accountId, removed),
  )
  broadcast('mailbox-folders-changed', { accountId, renamed: [], removed })
  broadcast('refresh-all-mail-data-from-db')
}

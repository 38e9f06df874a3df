import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { buildWholeMessageFetchOptions } from '#main/intake/fetchItems.ts'
import { messageOfSource } from '#main/intake/mailColumns.ts'
import { applyFetchedMessage } from '#main/intake/pipeline/postWriteWork.ts'
import { readContent } from '#main/intake/pipeline/prepareMailWrite.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { inFolder } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { flaggedDeletionUids } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { specialUseOf } from '#main/search/lists/mailEvents.ts'
import { buildThreadsForAccount } from '#main/threads/build/accountBuild.ts'
import { assignMailToThreadByInReplyTo } from '#main/threads/QuickThreading.ts'
import { filterUidsByResentMessageId } from './ResentCopyVerify.ts'

// Brings single messages into the database outside the batch and live syncs, over a connection of its own.

interface SearchOptions {
  /** For a redirected mail: only the copies that carry this id count. */
  resentMessageId?: string | null
}

/** True when every copy of the Message-ID in the folder was written, and there was one. Never rejects. */
export function syncMessageIdInMailbox(
  accountId: number,
  path: string,
  messageId: string,
  options: SearchOptions = {},
): Promise<boolean> {
  const folder = { accountId, path }
  const sync = async (client: ImapFlow) => {
    const uids = await inFolder(client, path, [], () => findCopies(client, folder, messageId, options))
    let areAllWritten = uids.length > 0
    for (const uid of uids) {
      if (
        !(await guarded(`error in syncSingleMail ${uid}, ${accountId}:`, () =>
          syncSingleMail(client, folder, uid),
        ))
      )
        areAllWritten = false
    }
    return areAllWritten
  }
  const run = () =>
    withOwnClient(accountId, sync, () => false).catch(error => {
      if (!isNetworkError(error)) throw error
      console.warn('syncMessageIdInMailbox: the connection was lost, the next sync brings the mail')
      return false
    })
  return guarded('syncMessageIdInMailbox error:', run, false)
}

async function findCopies(
  client: ImapFlow,
  { accountId, path }: Folder,
  messageId: string,
  { resentMessageId }: SearchOptions,
): Promise<number[]> {
  const found = await client.search({ header: { 'message-id': getFullMessageId(messageId) } }, { uid: true })
  const deleted = flaggedDeletionUids(db, accountId, path, selectedValidityIfPath(client, path))
  const uids = (found || []).filter(uid => !deleted.has(uid))
  return resentMessageId ? filterUidsByResentMessageId(client, uids, resentMessageId) : uids
}

/** The message takes the same steps as in any sync: a row that waits for it keeps its pid, a new one is an arrival. */
async function syncSingleMail(client: ImapFlow, folder: Folder, uid: number): Promise<boolean> {
  const { path } = folder
  const message = await inFolder(client, path, [{ uid, uidValidity: 0 }], () =>
    client.fetchOne(String(uid), buildWholeMessageFetchOptions(), { uid: true }),
  )
  return message ? storeMessage(folder, message, selectedValidityIfPath(client, path) || null, client) : false
}

async function storeMessage(
  folder: Folder,
  message: FetchMessageObject,
  uidValidity: number | null,
  client?: ImapFlow,
): Promise<boolean> {
  const { path } = folder
  const mailAccount = findAccount(folder.accountId)
  if (!mailAccount) return false
  const mailboxId = mailboxIdOf(folder)
  const mailbox = { path, specialUse: specialUseOf(mailboxId) }
  const params = { message, mailAccount, mailbox, mailboxId, uidValidity, client }
  // Whatever its size: no marker must take the place of a sent mail's text.
  return (await applyFetchedMessage(params, { body: await readContent(message) })) !== null
}

/**
 * Fetches the server's copy of a sent mail, which fills in its local row, and puts it into its conversation. It lies in
 * Sent, unless `path` says otherwise.
 */
export async function syncSentByMessageId(
  accountId: number,
  messageId: string,
  { path = findBySpecialUse(accountId, 'sent')?.path, ...options }: SearchOptions & { path?: string } = {},
): Promise<boolean> {
  if (!path) {
    console.error('syncSentByMessageId: sent mailbox not found')
    return false
  }
  if (!(await syncMessageIdInMailbox(accountId, path, messageId, options))) return false
  await showSentMail(accountId, path, messageId)
  return true
}

/** The same for a copy that this device has just uploaded, which no server need send back. */
export async function storeSentCopy(
  accountId: number,
  source: Buffer,
  {
    path,
    uid,
    uidValidity,
    receivedAt,
  }: { path: string; uid: number; uidValidity: number; receivedAt: Date },
): Promise<void> {
  const header = await parseMessage(source.subarray(0, findHeaderBodySeparator(source)?.bodyStart))
  const message = {
    ...messageOfSource(source, header),
    ...{ uid, internalDate: receivedAt, flags: new Set(['\\Seen']), bodyStructure: undefined },
  }
  await storeMessage({ accountId, path }, message, uidValidity || null)
  await showSentMail(accountId, path, header.messageId ?? '')
}

async function showSentMail(accountId: number, path: string, messageId: string): Promise<void> {
  if (!assignMailToThreadByInReplyTo(accountId, getSanitizedMessageId(messageId))) {
    await guarded('syncSentByMessageId rebuild threads failed:', () => buildThreadsForAccount(accountId))
  }
  broadcast('refresh-all-mail-data-from-db')
  refreshMailboxCountersBackground(accountId, [path])
}

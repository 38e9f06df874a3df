import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { hydratingAccounts } from '#main/connections/SyncState.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { fetchMessagesInBatches } from '#main/intake/fetchInBatches.ts'
import { buildMetadataFetchOptions, buildSelectiveFetchOptions } from '#main/intake/fetchItems.ts'
import {
  enqueueBackgroundHydration,
  stopBackgroundHydrationForAccount,
  triggerBackgroundHydrationIfIdle,
} from '#main/intake/hydration/backgroundHydration.ts'
import { createMailBatchWriter } from '#main/intake/pipeline/MailBatchWriter.ts'
import { prepareMailWrite } from '#main/intake/pipeline/prepareMailWrite.ts'
import { fetchWithTextParts } from '#main/intake/TextPartsFetch.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { type TestAccount, until } from '#test/syncedAccount.ts'

/** Runs the work with the account's pooled connection, the folder selected. */
export function inFolder<T>(
  account: TestAccount,
  path: string,
  work: (client: ImapFlow) => Promise<T>,
): Promise<T> {
  const locked = async (client: ImapFlow) => {
    const lock = await client.getMailboxLock(path)
    return work(client).finally(() => lock.release())
  }
  return withImapClient(account.id, locked, () => {
    throw new Error('The test account has no connection')
  })
}

/**
 * Stores a server folder's mails through the write pipeline alone, without a sync and what it starts. Returns
 * their uids. One that is cut off writes the first rows and does nothing more for them.
 */
export function storeFolder(
  account: TestAccount,
  path: string,
  content: 'metadata' | 'text parts' | 'source' = 'metadata',
  { isCutOff = false } = {},
): Promise<number[]> {
  const context = {
    mailAccount: findAccount(account.id)!,
    mailbox: { path },
    mailboxId: account.mailboxId(path),
  }
  db.prepare('INSERT OR IGNORE INTO mailboxes (id, path, name, mail_account_id) VALUES (?, ?, ?, ?)').run(
    context.mailboxId,
    path,
    path,
    account.id,
  )
  return inFolder(account, path, async client => {
    const uids = (await client.search({ all: true }, { uid: true })) || []
    const uidValidity = selectedValidityIfPath(client, path)
    const onBatchWritten = () => {
      if (isCutOff) writer.abort()
    }
    const writer = createMailBatchWriter({ ...context, onBatchWritten })
    const store = async (message: FetchMessageObject) => {
      const mode = content === 'metadata' ? 'metadata' : 'full'
      await writer.push((await prepareMailWrite({ ...context, message, uidValidity }, { mode }))!)
    }
    if (content === 'text parts') {
      for await (const message of fetchWithTextParts(client, uids, buildSelectiveFetchOptions()))
        await store(message)
    } else {
      await fetchMessagesInBatches(
        client,
        uids,
        { ...buildMetadataFetchOptions(), source: content === 'source' },
        store,
        { batchSize: 400 },
      )
    }
    await writer.close()
    return uids
  })
}

/** Queues the uids of these folders and returns when one pass of the hydration has ended. */
export async function hydrate(account: TestAccount, uidsByPath: Record<string, number[]>): Promise<void> {
  // Also forgets the pause that follows an earlier pass.
  await stopBackgroundHydrationForAccount(account.id)
  for (const [path, uids] of Object.entries(uidsByPath)) {
    enqueueBackgroundHydration(account.id, account.mailboxId(path), path, uids)
  }
  triggerBackgroundHydrationIfIdle(account.id)
  await until(() => !hydratingAccounts.has(account.id))
}

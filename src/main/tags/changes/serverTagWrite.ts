/*
 * Puts a tag on mails, or takes it off, on their IMAP servers, and reports how each write ended.
 * Writes are split by account, then by direction and folder, and each such batch goes to the add
 * or remove operation with its distinct UIDs. The result comes back by UID and is spread over the
 * writes again, in one map that the accounts fill side by side. Errors of the batch operations
 * become outcomes, so one bad folder does not stop the next.
 */
import type { ImapFlow } from 'imapflow'
import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { accountLabelsAreTags, writesGmailLabels } from '#main/localCopy/accounts/GmailAccount.ts'
import { withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { noteLabelSet } from '../gmail/GmailLabelSeen.ts'
import { mayWriteLabel } from '../keywords/TagKeywordStore.ts'
import type { LocalTagChange } from './localTagWrite.ts'
import { applyTagAddBatch, applyTagRemoveBatch } from './MailTagImapOps.ts'
import { failureOf, sameOutcome, type TagStoreOutcome, type TagStoreOutcomes } from './tagStore.ts'
import type { TagTarget } from './tagTargets.ts'
import { type WireTag, wireNameFor } from './wireTags.ts'

/**
 * The object itself is the key of the outcome map, so a caller has to look up with the same
 * instance that it passed in, not with a copy.
 */
export interface TagWrite extends LocalTagChange {
  item: TagTarget
}

export interface ServerWriteOptions {
  /** A user waits: try the account's interactive connection, which no sync keeps busy. */
  interactive?: boolean
  /** The keywords of the tags that this change replaces. */
  replacesKeywords?: readonly string[]
}

/** Writes folder by folder; no account waits for another. A mail whose account gave no connection gets no outcome. */
export async function writeTagToServers(
  tag: WireTag,
  writes: readonly TagWrite[],
  options: ServerWriteOptions,
): Promise<Map<TagWrite, TagStoreOutcome>> {
  const outcomes = new Map<TagWrite, TagStoreOutcome>()
  const writeAccount = async ([accountId, ofAccount]: [number, TagWrite[]]) => {
    const writeFolders = async (client: ImapFlow) => {
      // The direction comes first and holds no space, so a path with spaces cannot blur the key:
      // "true Old Mail" and "false Old Mail" stay two batches.
      const batches = Map.groupBy(ofAccount, ({ add, item }) => `${add} ${item.mailboxPath}`)
      for (const batch of batches.values()) {
        const byUid = await writeBatch(client, tag, batch, options)
        for (const write of batch) {
          // Filled batch by batch, so folders that are done keep their outcomes when a later one
          // throws. A UID that the batch left out counts as an error rather than being dropped
          // silently.
          outcomes.set(write, byUid.get(write.item.uid) ?? failureOf(new Error('no outcome reported')))
        }
      }
    }
    await guarded(`applyTagChanges: IMAP failed for account ${accountId}`, () =>
      withTagClient(accountId, options.interactive === true, writeFolders),
    )
  }
  await Promise.all(
    Array.from(
      Map.groupBy(writes, write => write.item.mailAccountId),
      writeAccount,
    ),
  )
  return outcomes
}

/** Null without a connection. */
export async function withTagClient<T>(
  accountId: number,
  interactive: boolean,
  work: (client: ImapFlow) => Promise<T>,
): Promise<T | null> {
  const run = interactive ? withInteractiveClient : withImapClient
  return run(accountId, work, () => null)
}

/** The writes share account, folder and direction. Several rows may share a UID, which is written once. */
async function writeBatch(
  client: ImapFlow,
  tag: WireTag,
  batch: TagWrite[],
  { replacesKeywords }: ServerWriteOptions,
): Promise<TagStoreOutcomes> {
  const { mailAccountId: accountId, mailboxPath: sourcePath } = batch[0]!.item
  // Rows with the UIDs 7, 7 and 9 leave two entries, and the later row wins for 7.
  const items = new Map(batch.map(({ item }) => [item.uid, item]))
  const uids = [...items.keys()]
  const uidValidities = new Map(batch.map(({ item }) => [item.uid, item.uidValidity]))
  const isGmail = accountLabelsAreTags(db, accountId)
  const writeLabel = writesGmailLabels(db, accountId) && mayWriteLabel(tag.id, tag.label)
  const name = { ...wireNameFor(tag), writeLabel }
  try {
    if (!batch[0]!.add) {
      return await applyTagRemoveBatch(client, [...items.values()], sourcePath, name, isGmail, {
        uidValidities,
      })
    }
    const options = { uidValidities, replacesKeywords }
    const outcomes = await applyTagAddBatch(client, uids, sourcePath, name, isGmail, options)
    // Goes over the batch, not over `items`, because rows that share a UID may each carry a
    // message of their own.
    const labelled = batch.flatMap(({ item, message }) => {
      const outcome = outcomes.get(item.uid)
      return message && outcome?.state === 'success' && outcome.label === 'set' ? [message.identity] : []
    })
    // The server already has the tag here. An error that escaped would land in the catch below and
    // report written mails as failed.
    guarded('applyTagChanges: could not note the Gmail label', () =>
      noteLabelSet(accountId, tag.id, tag.label, labelled),
    )
    return outcomes
  } catch (error) {
    // The stored UIDs no longer fit the folder, so the whole batch counts as missing until a sync
    // has mapped them anew.
    if (error instanceof UidGenerationChangedError) {
      requestUidRemapSync(accountId, sourcePath)
      return sameOutcome(uids, { state: 'missing' })
    }
    // A folder that does not open has not refused the tag: the queue tries again.
    const failure: TagStoreOutcome = isMissingMailboxError(error)
      ? failureOf(error)
      : { state: 'network-error', error }
    // Only a missing folder can get here as "failed"; every other error was made a "network-error"
    // above and stays out of the log.
    if (failure.state === 'failed')
      console.error(`applyTagChanges: IMAP failed for account ${accountId}`, error)
    return sameOutcome(uids, failure)
  }
}

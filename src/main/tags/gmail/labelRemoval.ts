import type { ImapFlow, ListResponse } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { IMAP_UID_CHUNK_SIZE, usableUids } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import {
  failureOf,
  type StoreTagOptions,
  storeTagOverRange,
  type TagStoreOutcomes,
  withCheckedUids,
} from '../changes/tagStore.ts'
import { normalizeLabel } from '../tagNameRules.ts'
import { fetchGmailLabelsForUids, storeGmailLabels } from './labelCommands.ts'

/**
 * On Gmail a tag returns with the next sync if its keyword or any of its labels survives, and a STORE without an
 * error proves nothing. So a removal is judged by reading the labels again; what the mail's own folder did not
 * clear is tried in All Mail, and then in the label's folder.
 */

export interface RemovalItem {
  uid: number
  messageId?: string | null
}

interface Removal {
  client: ImapFlow
  sourcePath: string
  keywords: string[]
  /** In compare form. */
  labels: Set<string>
  messageIds: Map<number, string | null | undefined>
  /** The mails that still carry one of the labels, with Gmail's own spellings: it ignores any other. */
  pending: Map<number, string[]>
  /** Like `pending`, by the UID in the source folder. */
  outcomes: TagStoreOutcomes
}

export async function removeTagOnGmail(
  client: ImapFlow,
  items: readonly RemovalItem[],
  sourcePath: string,
  tag: { keywords: string[]; labels: string[] },
  options: StoreTagOptions,
): Promise<TagStoreOutcomes> {
  const removal: Removal = {
    client,
    sourcePath,
    keywords: tag.keywords,
    labels: new Set(tag.labels.map(normalizeLabel)),
    messageIds: new Map(items.map(item => [item.uid, item.messageId])),
    pending: new Map(),
    outcomes: new Map(),
  }
  const uids = [...removal.messageIds.keys()]
  await withCheckedUids(client, sourcePath, uids, options, () => clearInSource(removal, uids))
  await clearInAllMail(removal)
  await clearInLabelFolders(removal)

  for (const uid of removal.pending.keys()) {
    if (removal.outcomes.has(uid)) continue
    removal.outcomes.set(uid, failureOf(new Error('tag remove: label still present after all fallbacks')))
  }
  return removal.outcomes
}

async function clearInSource(removal: Removal, uids: number[]): Promise<void> {
  const { client, pending, outcomes } = removal
  const reads = await fetchGmailLabelsForUids(client, uids)
  const present: number[] = []
  for (const uid of uids) {
    const read = reads.get(uid)
    if (!read?.labels) {
      outcomes.set(uid, read ? failureOf(read.error) : { state: 'missing' })
      continue
    }
    present.push(uid)
    const spellings = wantedAmong(removal, read.labels)
    if (spellings.length > 0) pending.set(uid, spellings)
  }

  const keywordOutcomes = await storeTagOverRange(client, present, removal.keywords, false)
  for (const uid of present) {
    const outcome = keywordOutcomes.get(uid) ?? { state: 'noop' }
    if (outcome.state === 'network-error') pending.delete(uid)
    if (!pending.has(uid)) outcomes.set(uid, outcome)
  }

  const spellings = [...new Set([...pending.values()].flat())]
  for (const chunk of chunkArray([...pending.keys()], IMAP_UID_CHUNK_SIZE)) {
    try {
      await storeGmailLabels(client, chunk, spellings, 'remove')
    } catch (error) {
      console.warn('[gmail-labels] could not take a label off:', error)
      for (const uid of isNetworkError(error) ? chunk : []) {
        outcomes.set(uid, failureOf(error))
        pending.delete(uid)
      }
    }
  }
  await keepStillLabelled(removal)
}

/** Also for the mails that have left the source folder: they live on in All Mail, with their labels. */
async function clearInAllMail(removal: Removal): Promise<void> {
  const { client, sourcePath, messageIds, pending, outcomes } = removal
  const uids = [...messageIds.keys()].filter(
    uid => messageIds.get(uid) && (pending.has(uid) || outcomes.get(uid)?.state === 'missing'),
  )
  if (uids.length === 0) return
  const path = await findFolder(client, entry => entry.specialUse === '\\All')
  if (!path || path === sourcePath) return

  await withMailboxLock(client, path, async () => {
    for (const uid of uids) {
      const found = await uidOfMessage(client, messageIds.get(uid))
      if (found === null) continue
      const readSpellings = async () => {
        const read = (await fetchGmailLabelsForUids(client, [found])).get(found)
        if (read && !read.labels) outcomes.set(uid, failureOf(read.error))
        return read?.labels && wantedAmong(removal, read.labels)
      }
      const spellings = await readSpellings()
      if (!spellings) continue
      await storeTagOverRange(client, [found], removal.keywords, false)
      if (spellings.length > 0) {
        await guarded('[gmail-labels] could not take a label off in All Mail:', () =>
          storeGmailLabels(client, [found], spellings, 'remove'),
        )
      }
      if ((await readSpellings())?.length !== 0) continue
      outcomes.set(uid, { state: 'success' })
      pending.delete(uid)
    }
  })
}

/** Deleting a message in a label's folder takes that label off it. */
async function clearInLabelFolders(removal: Removal): Promise<void> {
  const { client, sourcePath, pending } = removal
  let isAnyResolved = false
  for (const label of new Set([...pending.values()].flat().map(normalizeLabel))) {
    // Never one of Gmail's own folders, whatever it is called: there a deletion is final.
    const isLabelFolder = (entry: ListResponse) => !entry.specialUse && normalizeLabel(entry.path) === label
    const path = await findFolder(client, isLabelFolder)
    if (!path) continue
    await withMailboxLock(client, path, async () => {
      for (const [uid, spellings] of pending) {
        if (!spellings.map(normalizeLabel).includes(label)) continue
        const found = await uidOfMessage(client, removal.messageIds.get(uid))
        if (found === null) continue
        isAnyResolved = true
        await guarded("[gmail-labels] could not delete a mail in its label's folder:", () =>
          client.messageDelete(String(found), { uid: true }),
        )
      }
    })
  }
  if (isAnyResolved) await withMailboxLock(client, sourcePath, () => keepStillLabelled(removal))
}

/** Reads the labels of the pending mails again; a mail that the server no longer returns stays pending. */
async function keepStillLabelled(removal: Removal): Promise<void> {
  const { client, pending, outcomes } = removal
  for (const [uid, read] of await fetchGmailLabelsForUids(client, [...pending.keys()])) {
    const spellings = wantedAmong(removal, read.labels ?? [])
    if (spellings.length > 0) {
      pending.set(uid, spellings)
    } else {
      pending.delete(uid)
      outcomes.set(uid, read.labels ? { state: 'success' } : failureOf(read.error))
    }
  }
}

function wantedAmong(removal: Removal, labels: string[]): string[] {
  return labels.filter(label => removal.labels.has(normalizeLabel(label)))
}

/** Of a message in the selected folder; null unless exactly one has the Message-ID. Throws when the connection is gone. */
async function uidOfMessage(client: ImapFlow, messageId: string | null | undefined): Promise<number | null> {
  const plain = plainMessageId(messageId ?? '')
  // A search for the empty text would hit any mail.
  if (plain === '') return null
  for (const search of [{ header: { 'Message-ID': plain } }, { gmraw: `rfc822msgid:${plain}` }]) {
    const hits = usableUids(await client.search(search, { uid: true }).catch(() => []))
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    if (hits.length === 1) return hits[0]!
  }
  return null
}

async function findFolder(
  client: ImapFlow,
  fits: (entry: ListResponse) => boolean,
): Promise<string | undefined> {
  const list = await guarded('[gmail-labels] could not list the folders:', () => listMailboxes(client))
  return list?.find(fits)?.path
}

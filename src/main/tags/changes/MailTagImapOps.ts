import type { ImapFlow } from 'imapflow'
import { IMAP_UID_CHUNK_SIZE, usableUids } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { storeGmailLabels } from '../gmail/labelCommands.ts'
import { type RemovalItem, removeTagOnGmail } from '../gmail/labelRemoval.ts'
import {
  failureOf,
  type StoreTagOptions,
  sameOutcome,
  storeTagOverRange,
  type TagStoreOutcomes,
  withCheckedUids,
  withMissing,
} from './tagStore.ts'
import type { TagWireName } from './wireTags.ts'

/**
 * Put one tag on mails of one folder, or take it off, over a connection that the caller has leased. Both take the
 * folder locks they need and answer an outcome for each UID; they throw only for what concerns the whole batch,
 * such as a folder that was renumbered.
 */

export async function applyTagAddBatch(
  client: ImapFlow,
  uids: readonly number[],
  path: string,
  tag: TagWireName,
  isGmail: boolean,
  options: StoreTagOptions = {},
): Promise<TagStoreOutcomes> {
  const targets = usableUids(uids)
  if (targets.length === 0) return new Map()
  return withCheckedUids(client, path, targets, options, async () => {
    const wanted = options.stillWanted?.(targets) ?? targets
    const outcomes = await (isGmail && tag.writeLabel
      ? addLabelAndKeyword(client, wanted, tag, options)
      : storeTagOverRange(client, wanted, tag.keywordName, true, options))
    return withMissing(client, outcomes)
  })
}

export async function applyTagRemoveBatch(
  client: ImapFlow,
  items: readonly RemovalItem[],
  path: string,
  tag: TagWireName,
  isGmail: boolean,
  options: StoreTagOptions = {},
): Promise<TagStoreOutcomes> {
  const targets = items.filter(item => item.uid > 0)
  const uids = targets.map(item => item.uid)
  const keywords = tag.removeKeywords?.filter(Boolean) ?? []
  const labels = (isGmail && tag.removeLabels?.filter(Boolean)) || []
  if (uids.length === 0 || keywords.length + labels.length === 0) return sameOutcome(uids, { state: 'noop' })
  if (isGmail) return removeTagOnGmail(client, targets, path, { keywords, labels }, options)
  return withCheckedUids(client, path, uids, options, async () =>
    withMissing(client, await storeTagOverRange(client, uids, keywords, false)),
  )
}

/** The keyword decides the outcome: other programs see the tag through it, and a missing label loses nothing. */
async function addLabelAndKeyword(
  client: ImapFlow,
  uids: number[],
  tag: TagWireName,
  options: StoreTagOptions,
): Promise<TagStoreOutcomes> {
  const outcomes: TagStoreOutcomes = new Map()
  const labelled = new Set<number>()
  for (const chunk of chunkArray(uids, IMAP_UID_CHUNK_SIZE)) {
    try {
      await storeGmailLabels(client, chunk, [tag.labelName], 'add')
      for (const uid of chunk) labelled.add(uid)
    } catch (error) {
      if (isNetworkError(error)) for (const uid of chunk) outcomes.set(uid, failureOf(error))
    }
  }
  const remaining = uids.filter(uid => !outcomes.has(uid))
  for (const [uid, outcome] of await storeTagOverRange(client, remaining, tag.keywordName, true, options)) {
    const isTagged = outcome.state === 'success' || (outcome.state === 'noop' && labelled.has(uid))
    outcomes.set(uid, isTagged ? { state: 'success', label: labelled.has(uid) ? 'set' : 'failed' } : outcome)
  }
  return outcomes
}

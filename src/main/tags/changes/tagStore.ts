import type { ImapFlow } from 'imapflow'
import { ensureUidsInView, uidsMissed } from '#main/connections/FreshMailboxView.ts'
import { isPassingRefusal } from '#main/connections/imapErrors.ts'
import { permittedKeywordSpelling, serverKeywordSpelling } from '#main/connections/imapMailbox.ts'
import { IMAP_UID_CHUNK_SIZE, runImapCommandOrThrow, usableUids } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { mayChangeFlag } from '#main/foundation/flags/imapFlagColors.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { assertUidsNotReused } from '#main/localCopy/folders/reusedUids.ts'
import { assertUidGeneration } from '#main/localCopy/folders/UidGenerationGuard.ts'

export type TagStoreOutcome =
  /** `label` is there for an add that also wrote a Gmail label. */
  | { state: 'success'; label?: 'set' | 'failed'; error?: undefined }
  /** The folder does not take the keyword, or there was nothing to clear. `isReadOnly`: it does not let it go either. */
  | { state: 'noop'; isReadOnly?: true; error?: undefined }
  /** The folder refuses the keyword but takes one that the add replaces: the tag would be lost there. */
  | { state: 'not-permitted'; error?: undefined }
  /** The mail has left the folder, or has another UID. */
  | { state: 'missing'; error?: undefined }
  | { state: 'failed' | 'network-error'; error: unknown }

/** By UID. */
export type TagStoreOutcomes = Map<number, TagStoreOutcome>

export interface StoreTagOptions {
  uidValidity?: number
  /** By UID; wins over `uidValidity`. */
  uidValidities?: ReadonlyMap<number, number>
  /** The keywords of the tags that an add replaces. */
  replacesKeywords?: readonly string[]
  /** Picks the UIDs that are still to be written; asked inside the folder's lock, just before the write. */
  stillWanted?(uids: number[]): number[]
}

/** "network-error" for all that may succeed a little later. */
export function failureOf(error: unknown): TagStoreOutcome {
  return { state: isNetworkError(error) || isPassingRefusal(error) ? 'network-error' : 'failed', error }
}

export function sameOutcome(uids: Iterable<number>, outcome: TagStoreOutcome): TagStoreOutcomes {
  return new Map(Array.from(uids, uid => [uid, outcome]))
}

/** Runs `body` under the folder's lock. Throws before it when the UIDs have come to name other mails. */
export function withCheckedUids<T>(
  client: ImapFlow,
  path: string,
  uids: readonly number[],
  options: StoreTagOptions,
  body: () => Promise<T>,
): Promise<T> {
  return withMailboxLock(client, path, async () => {
    // Gmail answers OK, and does nothing, for a UID that the session has not heard of yet.
    await ensureUidsInView(client, uids)
    const refs = uids.map(uid => ({
      uid,
      uidValidity: options.uidValidities?.get(uid) ?? options.uidValidity ?? 0,
    }))
    assertUidGeneration(client, path, refs)
    await assertUidsNotReused(client, path)
    return body()
  })
}

/** Another device may have moved a mail while it was written. Under the same lock as the write. */
export async function withMissing(client: ImapFlow, outcomes: TagStoreOutcomes): Promise<TagStoreOutcomes> {
  const written = [...outcomes.keys()].filter(uid => outcomes.get(uid)?.state === 'success')
  for (const uid of await uidsMissed(client, written)) outcomes.set(uid, { state: 'missing' })
  return outcomes
}

/** Adds the first keyword, or removes all of them. The caller holds the lock of the selected folder. */
export async function storeTagOverRange(
  client: ImapFlow,
  uids: readonly number[],
  keyword: string | readonly string[],
  add: boolean,
  { replacesKeywords = [] }: StoreTagOptions = {},
): Promise<TagStoreOutcomes> {
  const targets = usableUids(uids)
  const keywords = [keyword].flat().filter(Boolean)
  if (keywords.length === 0) return new Map()
  if (add && !permittedKeywordSpelling(client, keywords[0]!)) {
    const losesTag = replacesKeywords.some(replaced => permittedKeywordSpelling(client, replaced))
    return sameOutcome(targets, { state: losesTag ? 'not-permitted' : 'noop' })
  }
  if (!add && !mayChangeFlag(client, keywords[0]!))
    return sameOutcome(targets, { state: 'noop', isReadOnly: true })

  const flags = (add ? keywords.slice(0, 1) : keywords).map(each => serverKeywordSpelling(client, each))
  const store = async (chunk: number[]): Promise<TagStoreOutcome> => {
    const range = buildSequenceString(chunk)
    try {
      await runImapCommandOrThrow(
        client,
        add ? 'store tag add' : 'store tag remove',
        `${chunk.length} uids`,
        () =>
          add
            ? client.messageFlagsAdd(range, flags, { uid: true })
            : client.messageFlagsRemove(range, flags, { uid: true }),
      )
      return { state: 'success' }
    } catch (error) {
      return failureOf(error)
    }
  }

  const outcomes: TagStoreOutcomes = new Map()
  for (const chunk of chunkArray(targets, IMAP_UID_CHUNK_SIZE)) {
    const outcome = await store(chunk)
    // One bad UID can make the whole STORE fail.
    const triesEach = outcome.state === 'failed' && chunk.length > 1
    for (const uid of chunk) outcomes.set(uid, triesEach ? await store([uid]) : outcome)
  }
  return outcomes
}

import type { ImapFlow, SearchObject } from 'imapflow'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { guarded } from '#main/foundation/failures.ts'
import { assertUidsNotReused } from '#main/localCopy/folders/reusedUids.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { cleanUids } from './fetchInBatches.ts'

/** All work on the selected folder. */

/** The answer is one line, and a longer one would hold up the main thread while it is parsed. */
const UIDS_PER_SEARCH = 5_000

export type UidEnumeration =
  { uids: number[] } | { uids: null; reason: 'search-incomplete' | 'empty-enumeration' }

/** The UIDs above `lastUid`, ascending; null when the search fails. */
export async function collectNewUidsOnly(client: ImapFlow, lastUid: number): Promise<number[] | null> {
  const found = await guarded('collectNewUidsOnly failed:', () =>
    client.search({ uid: `${lastUid + 1}:*` }, { uid: true }),
  )
  // A range that ends in * always takes in the highest UID there is.
  return found ? cleanUids(found).filter(uid => uid > lastUid) : null
}

/**
 * Every UID of the folder, ascending. Rows are deleted for not being in this list, so one that falls
 * short of the folder's message count is only believed when a second kind of question agrees.
 */
export async function collectMailboxUids(client: ImapFlow): Promise<UidEnumeration> {
  const incomplete = { uids: null, reason: 'search-incomplete' } as const
  const messageCount = () => (client.mailbox ? client.mailbox.exists : 0)
  const wasEmpty = messageCount() === 0
  const found = await guarded('UID SEARCH ALL failed:', () =>
    searchUids(client, { all: true }, messageCount()),
  )
  if (!found || isImapConnectionGone(client)) return incomplete
  let searched = cleanUids(found)
  if (searched.length > 0 && searched.length < messageCount()) {
    // Mail that came during the search is counted already, and asking for all of a large folder again takes long.
    const newest = await collectNewUidsOnly(client, searched.at(-1)!)
    if (!newest || isImapConnectionGone(client)) return incomplete
    searched = searched.concat(newest)
  }
  if (searched.length >= messageCount()) return { uids: searched }
  // The folder's first mail was announced with the answer, too late to be in it.
  if (wasEmpty && searched.length === 0) return collectMailboxUids(client)
  if (searched.length === 0) return { uids: null, reason: 'empty-enumeration' }

  const fetched = await guarded('UID FETCH of all UIDs failed:', () => fetchAllUids(client))
  if (!fetched || isImapConnectionGone(client)) return incomplete
  const uids = cleanUids([...searched, ...fetched])
  const agree = uids.length === searched.length && uids.length === fetched.size
  return agree || uids.length >= messageCount() ? { uids } : incomplete
}

/** Gmail shows so many of a folder's newest mails and no others, if the user wants it so. */
const FOLDER_LIMITS = [1_000, 2_000, 5_000, 10_000]

/** Below this UID, the selected folder may hold mails that the server does not show. */
export async function firstShownUid(client: ImapFlow): Promise<number> {
  const { exists = 0 } = client.mailbox || {}
  if (!client.capabilities.has('X-GM-EXT-1') || !FOLDER_LIMITS.includes(exists)) return 0
  const first = await client.fetchOne('1', { uid: true })
  return first ? first.uid : Number.POSITIVE_INFINITY
}

/**
 * What other devices have replaced or discarded in a Drafts folder. It may stay there for long, marked as deleted: some
 * programs clean up later, and without UIDPLUS none may while another one's mark shares the folder. Null when the search
 * fails.
 */
export async function collectWithdrawnDrafts(client: ImapFlow): Promise<Set<number> | null> {
  const found = await guarded('UID SEARCH DELETED failed:', () =>
    client.search({ deleted: true }, { uid: true }),
  )
  return found && !isImapConnectionGone(client) ? new Set(cleanUids(found)) : null
}

/** The mails that a folder has on its server. */
export interface HeldMails {
  uids: number[]
  uidValidity: number
}

/**
 * For whoever drops texts so that they are fetched again: that of a mail which the server has lost would never come back.
 * None where the UIDs name other mails by now. Null when the server does not tell.
 */
export async function collectHeldMails(client: ImapFlow, path: string): Promise<HeldMails | null> {
  // A session hears of what others have deleted with the answer to a command.
  await client.noop()
  const areReused = await assertUidsNotReused(client, path).then(
    () => false,
    error => {
      if (error instanceof UidGenerationChangedError) return true
      throw error
    },
  )
  const uids = areReused
    ? []
    : await searchUids(client, { all: true }, client.mailbox ? client.mailbox.exists : 0)
  if (!uids || isImapConnectionGone(client)) return null
  return { uids, uidValidity: selectedValidityIfPath(client, path) }
}

/** In pieces by the number that is expected. Null when a search fails. */
export async function searchUids(
  client: ImapFlow,
  query: SearchObject,
  expected: number,
): Promise<number[] | null> {
  const { uidNext = 0 } = client.mailbox || {}
  const searches = uidNext > 0 ? Math.ceil(expected / UIDS_PER_SEARCH) : 1
  if (searches <= 1) return (await client.search(query, { uid: true })) || null
  const span = Math.ceil(uidNext / searches)
  let uids: number[] = []
  for (let index = 0; index < searches; index++) {
    const last = index === searches - 1 ? '*' : (index + 1) * span
    const found = await client.search({ ...query, uid: `${index * span + 1}:${last}` }, { uid: true })
    if (!found) return null
    uids = uids.concat(found)
  }
  return uids
}

async function fetchAllUids(client: ImapFlow): Promise<Set<number>> {
  const uids = new Set<number>()
  for await (const { uid } of client.fetch('1:*', { uid: true }, { uid: true })) if (uid) uids.add(uid)
  return uids
}

import type { ListResponse } from 'imapflow'
import { wallAgeMs } from '#main/foundation/wallClock.ts'

const LIFETIME_MS = 10 * 60_000

const listings = new Map<number, { fetchedAt: number; mailboxes: ListResponse[] }>()

/** The account's last listing, for ten minutes. */
export function getCachedMailboxList(accountId: number): ListResponse[] | undefined {
  const listing = listings.get(accountId)
  if (listing && wallAgeMs(listing.fetchedAt) <= LIFETIME_MS) return listing.mailboxes
  listings.delete(accountId)
  return undefined
}

export function setCachedMailboxList(accountId: number, mailboxes: ListResponse[]): void {
  if (Number.isFinite(accountId) && accountId > 0)
    listings.set(accountId, { fetchedAt: Date.now(), mailboxes })
}

/** Called by everything that changes an account's folders on the server; without an account, for all. */
export function invalidateMailboxListCache(accountId?: number): void {
  if (accountId === undefined) listings.clear()
  else listings.delete(accountId)
}

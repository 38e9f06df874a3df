import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'

const FILING_MS = 5_000
/** An account rests so many times as long as looking at all its folders took, unless that fetched many mails. */
const REST_FACTOR = 10
const LONGEST_REST_MS = 5 * 60_000

/** By account, when its folders may be looked at again: never, until the sync that was asked for here has ended. */
const restingUntil = new Map<number, number>()
const planned = new Set<number>()

/**
 * For whoever finds that another device has moved mails, and sees only one of their two folders. The other one may be
 * new. The user may go on filing, and one sync follows all.
 */
export function lookElsewhere(accountId: number): void {
  if (planned.has(accountId)) return
  planned.add(accountId)
  // Not left to the sync requests: until then, an opened folder is to be synced without all others.
  const look = () => {
    const restMs = (restingUntil.get(accountId) ?? 0) - performance.now()
    if (restMs > 0) return void setTimeout(look, Math.min(restMs, FILING_MS)).unref()
    planned.delete(accountId)
    restingUntil.set(accountId, Number.POSITIVE_INFINITY)
    invalidateMailboxListCache(accountId)
    requestAccountSync(accountId, { settleMs: 0, isQuiet: true })
  }
  setTimeout(look, FILING_MS).unref()
}

/** To be called when all folders were looked at. Other devices may file mails all day, in an account with hundreds. */
export function noteLookedEverywhere(accountId: number, tookMs: number): void {
  if (restingUntil.get(accountId) === Number.POSITIVE_INFINITY)
    restingUntil.set(accountId, performance.now() + Math.min(REST_FACTOR * tookMs, LONGEST_REST_MS))
}

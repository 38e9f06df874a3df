import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'

const FILING_MS = 5_000

/**
 * For whoever finds that another device has moved mails, and sees only one of their two folders. The other one may be
 * new. The user may go on filing, and one sync follows all.
 */
export function lookElsewhere(accountId: number): void {
  invalidateMailboxListCache(accountId)
  requestAccountSync(accountId, { settleMs: FILING_MS })
}

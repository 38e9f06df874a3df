/** What the synchronisation is doing at this moment; in memory, and empty at every start. */

const deletedAccounts = new Set<number>()

/** From now on nothing writes for the account; whatever runs for it stops at its next step. */
export function markAccountAsDeleted(accountId: number): void {
  deletedAccounts.add(accountId)
  console.info(`[sync] Account ${accountId} marked as deleted – active sync will abort`)
}

/** True from the moment the account's removal began. */
export function isAccountDeleted(accountId: number): boolean {
  return deletedAccounts.has(accountId)
}

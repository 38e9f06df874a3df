/**
 * What the synchronisation is doing at this moment; in memory, and empty at every start. It imports
 * nothing, so that every folder may ask it.
 */

/** Tells one attempt at an account from the next. */
export type BatchToken = symbol

let shuttingDown = false
const syncingAccounts = new Set<number>()
const deletedAccounts = new Set<number>()
const accountsWithNewMails = new Set<number>()
const accountsBuildingThreads = new Set<number>()
const batchRuns = new Map<number, { token: BatchToken; folder: string | null }>()
let markSink: ((accountIds: number[]) => void) | null = null
let announcedMarks: string | null = null

/** The accounts whose missing bodies are being fetched; the hydration adds and removes them. */
export const hydratingAccounts = new Set<number>()

export function isBackgroundHydrationRunning(): boolean {
  return hydratingAccounts.size > 0
}

export function setEmailSyncRunning(accountId: number, running: boolean): void {
  if (running) syncingAccounts.add(accountId)
  else syncingAccounts.delete(accountId)
}

/** True while a sync cycle of the account runs; without an account, one of any. */
export function isEmailSyncActive(accountId?: number): boolean {
  return accountId === undefined ? syncingAccounts.size > 0 : syncingAccounts.has(accountId)
}

/** For good: no cycle starts any more, and the loops of a running one stop between two items. */
export function setApplicationShuttingDown(): void {
  shuttingDown = true
}

export function isShuttingDown(): boolean {
  return shuttingDown
}

/** From now on nothing writes for the account; whatever runs for it stops at its next step. */
export function markAccountAsDeleted(accountId: number): void {
  deletedAccounts.add(accountId)
  accountsWithNewMails.delete(accountId)
  accountsBuildingThreads.delete(accountId)
  announceMarks()
  console.info(`[sync] Account ${accountId} marked as deleted – active sync will abort`)
}

/** The removal has failed: the account is synced again. False when it had not begun. */
export function unmarkAccountAsDeleted(accountId: number): boolean {
  return deletedAccounts.delete(accountId)
}

/** True from the moment the account's removal began. */
export function isAccountDeleted(accountId: number): boolean {
  return deletedAccounts.has(accountId)
}

/** Forgets the removals that are over; one that spans several cycles keeps stopping them. */
export function pruneDeletedAccounts(existingAccountIds: Iterable<number>): void {
  for (const accountId of deletedAccounts.difference(new Set(existingAccountIds))) {
    deletedAccounts.delete(accountId)
  }
}

/** The account's threads are built at the end of its next sync. */
export function markAccountHasNewMails(accountId: number): void {
  if (accountsWithNewMails.has(accountId)) return
  accountsWithNewMails.add(accountId)
  announceMarks()
}

export function accountNeedsThreadRebuild(accountId: number): boolean {
  return accountsWithNewMails.has(accountId)
}

/** A thread build starts and uses up the mark; true when there was one. */
export function takeThreadRebuild(accountId: number): boolean {
  const wasMarked = accountsWithNewMails.delete(accountId)
  accountsBuildingThreads.add(accountId)
  announceMarks()
  return wasMarked
}

export function threadRebuildDone(accountId: number): void {
  if (accountsBuildingThreads.delete(accountId)) announceMarks()
}

/**
 * The sink hears the accounts that are due a build, now and after every change. It may be called
 * inside somebody's transaction, so it must not write at once.
 */
export function setThreadRebuildMarkSink(sink: (accountIds: number[]) => void): void {
  markSink = sink
  announcedMarks = null
  announceMarks()
}

export function restoreThreadRebuildMarks(accountIds: Iterable<number>): void {
  for (const accountId of accountIds) markAccountHasNewMails(accountId)
}

function announceMarks(): void {
  if (!markSink) return
  const due = [...accountsWithNewMails.union(accountsBuildingThreads)].sort((a, b) => a - b)
  if (due.join() === announcedMarks) return
  announcedMarks = due.join()
  try {
    markSink(due)
  } catch (error) {
    console.error('[sync] keeping the thread build marks failed:', error)
  }
}

/** Replaces the entry of an older attempt, whose token then changes nothing any more. */
export function beginAccountBatchSync(accountId: number): BatchToken {
  const token = Symbol(`batch-sync-${accountId}`)
  batchRuns.set(accountId, { token, folder: null })
  return token
}

export function setAccountBatchSyncFolder(accountId: number, token: BatchToken, folder: string | null): void {
  const run = batchRuns.get(accountId)
  if (run?.token === token) run.folder = folder
}

export function endAccountBatchSync(accountId: number, token: BatchToken): void {
  if (batchRuns.get(accountId)?.token === token) batchRuns.delete(accountId)
}

/** For a run that was given up and may never end by itself. */
export function abandonAccountBatchSync(accountId: number): void {
  batchRuns.delete(accountId)
}

export function isAccountBatchSyncing(accountId: number): boolean {
  return batchRuns.has(accountId)
}

export function batchSyncingAccounts(): number[] {
  return [...batchRuns.keys()]
}

export function isBatchSyncingFolder(accountId: number, folder: string): boolean {
  const current = batchRuns.get(accountId)?.folder
  if (!current) return false
  return current === folder || (current.toUpperCase() === 'INBOX' && folder.toUpperCase() === 'INBOX')
}

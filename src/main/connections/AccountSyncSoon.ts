import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { CycleOutcome, SyncAsk } from '#main/sync/cycle/syncOptions.ts'
import { isFolderOperationRunning } from './FolderOperationHold.ts'
import { networkMonitor } from './NetworkMonitor.ts'
import { isEmailSyncActive } from './SyncState.ts'
import { type SyncRequestOptions, SyncRequestQueue } from './syncRequestQueue.ts'

/** Every batch sync starts here; nobody runs a cycle directly. No account waits for another one's cycle. */

type RunCycle = (accountId: number, ask: SyncAsk) => Promise<CycleOutcome>

let runCycle: RunCycle

/** A cycle calls nearly every folder, and most of them ask for syncs here. */
export function provideSyncCycle(run: RunCycle): void {
  runCycle = run
}

const queues = new Map<number, SyncRequestQueue>()
const settledAccounts = new Set<number>()
const settledListeners = new Set<(accountId: number) => void>()

function requestsOf(accountId: number): SyncRequestQueue {
  const existing = queues.get(accountId)
  if (existing) return existing
  const queue = new SyncRequestQueue({
    syncAccount: async (ask, evenOffline) =>
      evenOffline || networkMonitor.isOnline ? runCycle(accountId, ask) : 'offline',
    syncBusy: () => isEmailSyncActive(accountId) || isFolderOperationRunning(accountId),
    settled: () => noteSettled(accountId),
  })
  queues.set(accountId, queue)
  return queue
}

function noteSettled(accountId: number): void {
  settledAccounts.add(accountId)
  for (const listener of [...settledListeners])
    guarded('[account-sync] settled listener failed:', () => listener(accountId))
}

/** Has the account synced soon. Dropped while offline: the reconnect syncs every account anyway. */
export function requestAccountSync(accountId: number, options?: SyncRequestOptions): void {
  if (Number(accountId) > 0) requestsOf(Number(accountId)).request(options)
}

/** True once every account named has synced. Tries even while offline, and never rejects. */
export async function syncWhenFree(
  target: 'all' | readonly number[],
  ask?: SyncAsk,
  options?: { immediate?: boolean },
): Promise<boolean> {
  const accountIds =
    target === 'all' ? serverAccountIds() : target.filter(id => Number.isSafeInteger(id) && id > 0)
  const synced = await Promise.all(accountIds.map(id => requestsOf(id).whenFree(ask, options)))
  return synced.length > 0 && synced.every(Boolean)
}

function serverAccountIds(): number[] {
  const sql = `SELECT id FROM mail_accounts WHERE account_type IS NOT 'local' ORDER BY order_number, id`
  return guarded(
    '[account-sync] could not list the accounts:',
    () => db.prepare<[], number>(sql).pluck().all(),
    [],
  )
}

/** Starts the requests that waited for a cycle or a folder operation of the account. */
export function noteSyncCycleEnded(accountId: number): void {
  queues.get(accountId)?.noteCycleEnded()
}

/** Hears the accounts whose requests were served or turned away, until the returned function is called. */
export function onAccountSyncSettled(listener: (accountId: number) => void): () => void {
  settledListeners.add(listener)
  return () => settledListeners.delete(listener)
}

/** False until the account's first sync since the start has ended. */
export function hasSyncedSinceStart(accountId: number): boolean {
  return settledAccounts.has(accountId)
}

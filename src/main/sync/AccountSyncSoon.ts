import type { CycleOutcome, SyncAsk, SyncOptions } from './cycle/syncOptions.ts'
import { isFolderOperationRunning } from './FolderOperationHold.ts'
import { networkMonitor } from './NetworkMonitor.ts'
import { isEmailSyncActive } from './SyncState.ts'
import { type SyncRequestOptions, SyncRequestQueue, type SyncTarget } from './syncRequestQueue.ts'

/** Every batch sync starts here; nobody runs a cycle directly. */

type RunCycle = (accountIds: number[] | null, options: SyncOptions) => Promise<CycleOutcome>

let runCycle: RunCycle

/** A cycle calls nearly every folder, and most of them ask for syncs here. */
export function provideSyncCycle(run: RunCycle): void {
  runCycle = run
}

const requests = new SyncRequestQueue({
  syncAccounts: async (accountIds, options, evenOffline) =>
    evenOffline || networkMonitor.isOnline ? runCycle(accountIds, options) : { status: 'offline' },
  syncBusy: () => isEmailSyncActive() || isFolderOperationRunning(),
})

/** Has the account synced soon. Dropped while offline: the reconnect syncs every account anyway. */
export function requestAccountSync(accountId: number, options?: SyncRequestOptions): void {
  requests.request(Number(accountId), options)
}

/** True once every account named has synced. Tries even while offline, and never rejects. */
export function syncWhenFree(
  target: SyncTarget,
  ask?: SyncAsk,
  options?: { immediate?: boolean },
): Promise<boolean> {
  return requests.whenFree(target, ask, options)
}

/** Starts the requests that waited for a cycle or a folder operation. */
export function noteSyncCycleEnded(): void {
  requests.noteCycleEnded()
}

/** Hears the accounts whose requests were served or turned away, until the returned function is called. */
export function onAccountSyncSettled(listener: (accountIds: number[]) => void): () => void {
  return requests.onSettled(listener)
}

import { requestAccountSync, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { letQueueGoFirst } from '#main/queue/run/processQueue.ts'

/** An account's server answers again: what waited for it goes out first, then its news come in. */
export function requestCatchUp(accountId: number): void {
  BackoffManager.clearBackoff(accountId)
  requestAccountSync(accountId, { after: guarded('[catch-up] queue run failed:', letQueueGoFirst) })
}

/** Picks up whatever no live connection reported. */
export async function runSafetySync(): Promise<void> {
  if (!networkMonitor.isOnline) return
  await guarded('Offline queue processing before cron sync failed:', letQueueGoFirst)
  await syncWhenFree('all', {}, { immediate: true })
}

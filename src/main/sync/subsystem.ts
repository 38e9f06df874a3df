import type { Subsystem } from '#main/runtime/requests.ts'
import { provideSyncCycle } from './AccountSyncSoon.ts'
import { backoffRequests } from './BackoffIpc.ts'
import { BackoffManager } from './BackoffManager.ts'
import type { SyncRequests } from './channels.ts'
import { runSyncCycle } from './cycle/syncCycle.ts'
import { networkRequests } from './networkRequests.ts'
import { syncRequests } from './syncRequests.ts'

export const syncSubsystem: Subsystem<SyncRequests> = {
  requests: { ...backoffRequests, ...networkRequests, ...syncRequests },
  join: () => provideSyncCycle(runSyncCycle),
  onClockStepBack: stepMs => BackoffManager.pullBackoffsBack(stepMs),
}

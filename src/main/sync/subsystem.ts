/*
 * Connects sync to the runtime: joining hands the sync cycle to the account scheduler, and a clock
 * that steps back passes its step on to the back-offs.
 */
import { provideSyncCycle } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { SyncRequests } from './channels.ts'
import { runSyncCycle } from './cycle/syncCycle.ts'
import { syncRequests } from './syncRequests.ts'

export const syncSubsystem: Subsystem<SyncRequests> = {
  requests: syncRequests,
  join: () => provideSyncCycle(runSyncCycle),
  onClockStepBack: stepMs => BackoffManager.pullBackoffsBack(stepMs),
}

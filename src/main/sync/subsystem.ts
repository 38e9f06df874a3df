import type { Subsystem } from '#main/runtime/requests.ts'
import { backoffRequests } from './BackoffIpc.ts'
import { BackoffManager } from './BackoffManager.ts'
import type { SyncRequests } from './channels.ts'
import { networkRequests } from './networkRequests.ts'
import { syncRequests } from './syncRequests.ts'

export const syncSubsystem: Subsystem<SyncRequests> = {
  requests: { ...backoffRequests, ...networkRequests, ...syncRequests },
  onClockStepBack: stepMs => BackoffManager.pullBackoffsBack(stepMs),
}

import { guarded } from '#main/foundation/failures.ts'
import { createSingleRun } from '../singleRun.ts'

/** In the order in which they run. */
interface CatchUpSteps {
  replayPendingWork: () => unknown
  recoverLiveSync: () => unknown
  syncAll: () => unknown
  refreshWindows: () => unknown
}

interface CatchUpRequest {
  /** The caller has checked the live connections already. */
  liveSyncDone?: boolean
}

/**
 * Brings everything up to date after the network came back or the computer woke:
 * what waited goes to the servers first, then their news come in. Never rejects.
 */
export function createConnectivityCatchUp(steps: CatchUpSteps): (request?: CatchUpRequest) => Promise<void> {
  const catchUp = createSingleRun<Required<CatchUpRequest>>(
    async ({ liveSyncDone }) => {
      await runStep('pending work', steps.replayPendingWork)
      if (!liveSyncDone) await runStep('live sync', steps.recoverLiveSync)
      await runStep('sync', steps.syncAll)
      await runStep('refresh', steps.refreshWindows)
    },
    (waiting, next) => ({ liveSyncDone: waiting.liveSyncDone && next.liveSyncDone }),
  )
  return (request = {}) => catchUp({ liveSyncDone: request.liveSyncDone === true })
}

async function runStep(name: string, step: () => unknown): Promise<void> {
  await guarded(`[catch-up] ${name} failed:`, step)
}

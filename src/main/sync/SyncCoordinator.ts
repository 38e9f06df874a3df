import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import type { SyncProgress } from './channels.ts'

/** How work outside a sync cycle, such as the fetch of an opened mail's body, reports its progress. */
export const SyncCoordinator = {
  emitProgress(progress: SyncProgress): void {
    try {
      broadcast('imap-sync-progress', { ...progress, isOnDemand: progress.phase === 'on-demand' })
    } catch (error) {
      console.error('[SyncCoordinator] Failed to emit progress:', error)
    }
  },
}

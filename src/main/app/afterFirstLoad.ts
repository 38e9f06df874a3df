import { guarded } from '#main/foundation/failures.ts'
import { runOneTimeBodyRepairs } from '#main/intake/repairs/oneTimeRepairs.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { getMainWindow } from '#main/runtime/MainProcessHelper.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { askForNewMasterPassword } from './startupDialogs.ts'

interface DelayedStep {
  afterMs: number
  run: () => unknown
  /** What the log says when the step fails. */
  ifItFails: string
}

/** What would slow the start down; each runs once, counted from the first load of the main window's page. */
const AFTER_FIRST_LOAD: readonly DelayedStep[] = [
  { afterMs: 0, run: runOneTimeBodyRepairs, ifItFails: '[startup] repairing stored bodies failed:' },
  {
    afterMs: 0,
    run: askForNewMasterPassword,
    ifItFails: '[startup] asking for a new master password failed:',
  },
  {
    afterMs: 10_000,
    run: cleanupOrphanedRecordsAsync,
    ifItFails: '[startup] Failed to clean up orphaned records:',
  },
]

export function armStepsAfterFirstLoad(): void {
  getMainWindow()?.page.once('did-finish-load', () => {
    for (const { afterMs, run, ifItFails } of AFTER_FIRST_LOAD) {
      setTimeout(() => isLeaving() || guarded(ifItFails, run), afterMs).unref()
    }
  })
}

import { guarded } from '#main/foundation/failures.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { getMainWindow } from '#main/runtime/MainProcessHelper.ts'

interface DelayedStep {
  afterMs: number
  run: () => unknown
  /** What the log says when the step fails. */
  ifItFails: string
}

/** What would slow the start down; each runs once, counted from the first load of the main window's page. */
const AFTER_FIRST_LOAD: readonly DelayedStep[] = []

export function armStepsAfterFirstLoad(): void {
  getMainWindow()?.page.once('did-finish-load', () => {
    for (const { afterMs, run, ifItFails } of AFTER_FIRST_LOAD) {
      setTimeout(() => isLeaving() || guarded(ifItFails, run), afterMs).unref()
    }
  })
}

/*
 * Winds down mail fetching before the app closes, within a bounded wait. The shutdown flag goes up
 * first, then the hydrating accounts are asked to stop side by side, and a polling loop waits for
 * the running sync.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import {
  hydratingAccounts,
  isEmailSyncActive,
  setApplicationShuttingDown,
} from '#main/connections/SyncState.ts'
import { guarded } from '#main/foundation/failures.ts'
import { stopBackgroundHydrationForAccount } from '#main/intake/hydration/backgroundHydration.ts'

const DRAIN_MS = 4_000
const LOOK_EVERY_MS = 100

/** Lets the running cycle and the fetching of bodies wind down; neither ever starts again. */
export async function drainSyncAndHydrationForShutdown(): Promise<void> {
  setApplicationShuttingDown()
  // Taken before the hydration wait, so both waits share it: if hydration uses up the 4 seconds,
  // the loop does not sleep at all.
  const deadline = performance.now() + DRAIN_MS
  await guarded('[shutdown] drain: waiting for hydration to yield failed:', () =>
    Promise.all(
      [...hydratingAccounts].map(id => stopBackgroundHydrationForAccount(id, { waitMs: DRAIN_MS })),
    ),
  )
  while (isEmailSyncActive() && performance.now() < deadline) await sleep(LOOK_EVERY_MS)
  if (isEmailSyncActive())
    console.warn('[shutdown] drain: sync still active at deadline, continuing teardown')
}

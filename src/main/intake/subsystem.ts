/*
 * Connects the intake code to the rest of the app: requests are answered through a table of
 * handlers, and a change of connection settings stops the background hydration of that account.
 */
import { onConnectionSettingsChanged } from '#main/connections/AccountConnectionRevision.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { IntakeRequests } from './channels.ts'
import {
  getBackgroundHydrationStatus,
  stopBackgroundHydrationForAccount,
} from './hydration/backgroundHydration.ts'
import { handleSetNote } from './mailNotes.ts'
import { repairBrokenMailBodies } from './repairs/bodyRepair.ts'

export const intakeSubsystem: Subsystem<IntakeRequests> = {
  requests: {
    'hydration:get-status': () => getBackgroundHydrationStatus(),
    'hydration:repair-bodies': () => repairBrokenMailBodies(),
    'mail:set-note': (_event, payload) => handleSetNote(payload),
  },
  // The stop is not awaited, so the listener returns at once.
  join() {
    onConnectionSettingsChanged(
      ({ accountId }) => void stopBackgroundHydrationForAccount(accountId, { waitMs: 0 }),
    )
  },
}

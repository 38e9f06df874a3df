/*
 * Merges the request handlers of the neighbouring modules into one table and names the listeners
 * for two messages, for `joinSubsystems` to register. The tables are spread in order, so of two
 * handlers for the same channel the later one would win.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import { accountRemovalRequests } from './AccountRemoval.ts'
import type { AppRequests } from './channels.ts'
import { restartRequests } from './exit/shutdown.ts'
import { takeSaveAnswer } from './exit/windowSaves.ts'
import { importExportRequests } from './ImportExportRequest.ts'
import { shellRequests, tellOthersOfShortcuts } from './shellRequests.ts'
import { updateRequests } from './updates/autoUpdates.ts'

export const appSubsystem: Subsystem<AppRequests> = {
  requests: {
    ...accountRemovalRequests,
    ...shellRequests,
    ...updateRequests,
    ...restartRequests,
    ...importExportRequests,
  },
  messages: {
    'shortcuts-settings-changed': tellOthersOfShortcuts,
    'compose:save-for-quit:done': takeSaveAnswer,
  },
}

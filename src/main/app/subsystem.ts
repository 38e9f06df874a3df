import type { Subsystem } from '#main/runtime/requests.ts'
import { updateRequests } from './autoUpdates.ts'
import type { AppRequests } from './channels.ts'
import { importExportRequests } from './ImportExportRequest.ts'
import { shellRequests, tellOthersOfShortcuts } from './shellRequests.ts'
import { restartRequests } from './shutdown.ts'
import { takeSaveAnswer } from './windowSaves.ts'

export const appSubsystem: Subsystem<AppRequests> = {
  requests: { ...shellRequests, ...updateRequests, ...restartRequests, ...importExportRequests },
  messages: {
    'shortcuts-settings-changed': tellOthersOfShortcuts,
    'compose:save-for-quit:done': takeSaveAnswer,
  },
}

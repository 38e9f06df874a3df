import type { Handlers } from '#main/runtime/requests.ts'
import { parkForMainWindow, takeParkedRequest } from '#main/security/parkedRequests.ts'

type Mode = 'import' | 'export'

/** File → Import… and File → Export…: the dialog opens in the main window, whichever window has the focus. */
export function requestImportExport(mode: Mode): void {
  parkForMainWindow('import-export-requested', mode)
}

export const importExportRequests = {
  'import-export:take-request': ({ page }) => takeParkedRequest<Mode>('import-export-requested', page),
} satisfies Handlers

import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { getMainWindow, sendTo } from '#main/runtime/MainProcessHelper.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { isAppLocked, refuseWhileLocked } from '#main/security/AppLockMain.ts'
import type { AppWindow, Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

const REQUEST_TTL_MS = 30_000

type Mode = 'import' | 'export'

let parked: { mode: Mode; at: number } | null = null

/**
 * File → Import… and File → Export…: the dialog opens in the main window, whichever
 * window has the focus. The request waits here until that window's page takes it.
 */
export function requestImportExport(mode: Mode): void {
  if (isLeaving() || refuseWhileLocked()) return
  const main = getMainWindow()
  const modalChild = main && modalChildOf(main)
  if (modalChild) {
    modalChild.focus()
    return
  }
  parked = { mode, at: Date.now() }
  revealMainWindow()
  const page = getMainWindow()?.page
  if (page) sendTo(page, 'import-export-requested')
}

/** The settings or account-setup window that covers the given window, if there is one. */
export function modalChildOf(main: AppWindow): AppWindow | null {
  const covers = (window: AppWindow) =>
    !window.isDestroyed() && window.parent?.id === main.id && window.modal && window.isVisible()
  return windows.all().find(covers) ?? null
}

export const importExportRequests = {
  'import-export:take-request': event => takeImportExportRequest(event.page),
} satisfies Handlers

/** Only the main window's page takes the request away; any other leaves it where it is. */
function takeImportExportRequest(page: Page): Mode | null {
  if (page.id !== getMainWindow()?.page.id) return null
  const request = parked
  parked = null
  if (!request || isAppLocked() || wallAgeMs(request.at) > REQUEST_TTL_MS) return null
  return request.mode
}

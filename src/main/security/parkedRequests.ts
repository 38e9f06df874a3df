import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import type { AppWindow, Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { isAppLocked, refuseWhileLocked } from './AppLockMain.ts'

/**
 * What any window may ask for, but only the main window shows. The request waits here until that
 * window's page takes it: when it hears the event, or when it has mounted after being created again.
 */

const REQUEST_TTL_MS = 30_000

type Announcement = 'import-export-requested' | 'sender-search-requested'

const parked = new Map<Announcement, { request: unknown; at: number }>()

/** False while the app is leaving, locked, or its main window is covered. A newer request replaces an older one. */
export function parkForMainWindow(event: Announcement, request: unknown): boolean {
  if (isLeaving() || refuseWhileLocked()) return false
  const main = getMainWindow()
  const modalChild = main && modalChildOf(main)
  if (modalChild) {
    modalChild.focus()
    return false
  }
  parked.set(event, { request, at: Date.now() })
  revealMainWindow()
  const page = getMainWindow()?.page
  if (page) sendTo(page, event)
  return true
}

/** Only the main window's page takes the request away; any other leaves it where it is. */
export function takeParkedRequest<Request>(event: Announcement, page: Page): Request | null {
  if (page.id !== getMainWindow()?.page.id) return null
  const entry = parked.get(event)
  parked.delete(event)
  if (!entry || isAppLocked() || wallAgeMs(entry.at) > REQUEST_TTL_MS) return null
  return entry.request as Request
}

/** The settings or account-setup window that covers the given window, if there is one. */
function modalChildOf(main: AppWindow): AppWindow | null {
  const covers = (window: AppWindow) =>
    !window.isDestroyed() && window.parent?.id === main.id && window.modal && window.isVisible()
  return windows.all().find(covers) ?? null
}

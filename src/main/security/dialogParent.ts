import type { AppWindow, RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

/** The window over which a dialog opens that a page's request needs; null for a free-standing one. */
export function getParentWindowForDialog(event: RequestEvent | null): AppWindow | null {
  if (!event) return null
  const candidates = [
    windows.fromPage(event.page),
    windows.focused(),
    windows.all().find(window => !window.isDestroyed() && window.isVisible()),
  ]
  return candidates.find(window => window && !window.isDestroyed()) ?? null
}

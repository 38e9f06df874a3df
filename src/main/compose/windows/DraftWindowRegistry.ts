import { guarded } from '#main/foundation/failures.ts'
import type { AppWindow, RequestEvent } from '#platform/types.ts'

/**
 * A draft is edited in at most one window, and a window holds at most one draft. The main
 * process knows that from the moment of a first save, before the page has its answer.
 */

/** Every open one, oldest first. */
const composeWindows = new Set<AppWindow>()
/** By their pids. That of a closed window, too, whose last save may still be under way. */
const heldDrafts = new WeakMap<AppWindow, number>()

export function trackComposeWindow(window: AppWindow): void {
  composeWindows.add(window)
  window.once('closed', () => composeWindows.delete(window))
}

export function openComposeWindows(): AppWindow[] {
  return [...composeWindows].filter(window => !window.isDestroyed())
}

/** Null for a call from any other window, which then holds no draft. */
export function senderComposeWindow({ page }: RequestEvent): AppWindow | null {
  return page.window && composeWindows.has(page.window) ? page.window : null
}

export function draftWindowFor(pid: number | null): AppWindow | null {
  return (pid && openComposeWindows().find(window => heldDrafts.get(window) === pid)) || null
}

export function draftHeldBy(window: AppWindow): number | null {
  return heldDrafts.get(window) ?? null
}

/** Frees the draft that the window held before. False when another window holds this one. */
export function claimDraftWindow(pid: number | null, window: AppWindow): boolean {
  if (!pid || !composeWindows.has(window) || (draftWindowFor(pid) ?? window) !== window) return false
  heldDrafts.set(window, pid)
  return true
}

/** True when a window holds the draft. */
export function bringDraftWindowToFront(pid: number): boolean {
  const window = draftWindowFor(pid)
  if (window) bringToFront(window)
  return window !== null
}

/** One that is still loading shows itself when it is ready. */
export function bringToFront(window: AppWindow): void {
  guarded('[DraftWindowRegistry] bringing the window to the front failed', () => {
    if (window.isMinimized()) window.restore()
    else if (!window.isVisible()) return
    window.show()
    window.focus()
  })
}

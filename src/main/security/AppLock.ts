import { errorMessage } from '#main/foundation/failures.ts'
import type { AppWindow } from '#platform/types.ts'

export type LockableWindow = Pick<AppWindow, 'isDestroyed' | 'isVisible' | 'isMinimized' | 'isFullScreen'>

/** What a hidden window would not have again by itself. */
export interface StateBefore {
  minimized: boolean
  fullScreen: boolean
}

/** The lock's way to the desktop and the settings. */
interface AppLockHost<W extends LockableWindow> {
  lockableWindows(): W[]
  hideWindow(window: W): void
  showWindow(window: W, before: StateBefore): void
  isMasterPasswordSet(): boolean
  onChange(locked: boolean): void
}

export interface AppLock<W extends LockableWindow> {
  isLocked(): boolean
  /** False when there is no master password to unlock with. */
  lock(): boolean
  unlock(): void
  /** False when the app is unlocked and the window may stay. */
  hideWhileLocked(window: W): boolean
  /** True when the task ran at once, false when it waits for the unlock. */
  runWhenUnlocked(task: () => void): boolean
}

/**
 * The locked state, the windows hidden by it and what waits for its end. A window,
 * listener or task that fails never stops a lock or an unlock.
 */
export function createAppLock<W extends LockableWindow>(
  host: AppLockHost<W>,
  initiallyLocked: boolean,
): AppLock<W> {
  let locked = initiallyLocked
  let hidden = new Map<W, StateBefore>()
  let waiting: (() => void)[] = []
  // Hiding a window can make it tell that it was restored, which asks to hide it again.
  const beingHidden = new Set<W>()

  function hide(window: W): void {
    if (window.isDestroyed() || beingHidden.has(window)) return
    const minimized = window.isMinimized()
    if (!window.isVisible() && !minimized) return
    if (!hidden.has(window)) hidden.set(window, { minimized, fullScreen: window.isFullScreen() })
    beingHidden.add(window)
    attempt('Could not hide a window:', () => host.hideWindow(window))
    beingHidden.delete(window)
  }

  return {
    isLocked: () => locked,

    lock() {
      if (!host.isMasterPasswordSet()) return false
      if (!locked) {
        locked = true
        host.onChange(true)
      }
      for (const window of host.lockableWindows()) hide(window)
      return true
    },

    unlock() {
      if (!locked) return
      // First of all, or the windows would be hidden again as they show.
      locked = false
      host.onChange(false)
      const windows = hidden
      hidden = new Map()
      for (const [window, before] of windows) {
        if (window.isDestroyed()) continue
        attempt('Could not show a window again:', () => host.showWindow(window, before))
      }
      const tasks = waiting
      waiting = []
      for (const task of tasks) attempt('A task waiting for the unlock failed:', task)
    },

    hideWhileLocked(window) {
      if (locked) hide(window)
      return locked
    },

    runWhenUnlocked(task) {
      if (locked) waiting.push(task)
      else task()
      return !locked
    },
  }
}

function attempt(failure: string, work: () => void): void {
  try {
    work()
  } catch (error) {
    console.error(`[AppLock] ${failure}`, errorMessage(error))
  }
}

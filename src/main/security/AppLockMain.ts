import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import { store } from '#main/runtime/Store.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import { power } from '#platform/power.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { clearDecryptedContent } from './DecryptedContentCache.ts'
import { isEulaPending, runWhenEulaAccepted } from './EulaAcceptance.ts'
import { provideLockState } from './guards/IpcSenderGuard.ts'
import { isMasterPasswordInUse } from './masterPassword/masterPassword.ts'

const IDLE_CHECK_INTERVAL_MS = 15_000
export const DEFAULT_TIMEOUT_MINUTES = 5
const MAX_TIMEOUT_MINUTES = 60

export interface NotificationText {
  title: string
  body: string
}

/** Null until the first question: an app with a master password starts locked. */
let locked: boolean | null = null
/** The windows that the lock has hidden, with what they would not have again by themselves. */
let hidden = new Map<AppWindow, { minimized: boolean; fullScreen: boolean }>()
let waiting: (() => void)[] = []
let isInstalled = false
const lockListeners = new Set<() => void>()
const unlockListeners = new Set<() => void>()
/** On the monotonic clock: setting the wall clock must neither lock nor keep the app open. */
let lastAppActivity = 0

/** Every window but the main one, whose page shows the lock screen. */
function isLockable(window: AppWindow): boolean {
  return !window.isDestroyed() && window !== getMainWindow()
}

function hide(window: AppWindow): void {
  const minimized = window.isMinimized()
  if (!window.isVisible() && !minimized) return
  if (!hidden.has(window)) hidden.set(window, { minimized, fullScreen: window.isFullScreen() })
  guarded('[AppLock] Could not hide a window:', () => {
    window.page.conceal(app.name)
    window.hide()
  })
}

/** A window that fails stops neither a lock nor an unlock. */
function showHiddenWindows(): void {
  const before = hidden
  hidden = new Map()
  for (const [window, { minimized, fullScreen }] of before) {
    if (window.isDestroyed()) continue
    guarded('[AppLock] Could not show a window again:', () => {
      window.page.conceal(null)
      window.show()
      if (minimized) window.minimize()
      if (fullScreen) window.setFullScreen(true)
    })
  }
}

function change(isLocked: boolean): void {
  locked = isLocked
  guarded('[AppLock] Could not tell the main window:', () => {
    const page = getMainWindow()?.page
    if (page && !page.isDestroyed()) sendTo(page, 'security:lock-changed', { locked: isLocked })
  })
}

export function isMasterPasswordSet(): boolean {
  try {
    return isMasterPasswordInUse()
  } catch {
    return false
  }
}

export function isAppLocked(): boolean {
  locked ??= isMasterPasswordSet()
  return locked
}

/** False when there is no master password, and so no lock. `reason` is for the log. */
export function lockApp(reason: string): boolean {
  const wasLocked = isAppLocked()
  if (!isMasterPasswordSet()) return false
  if (!wasLocked) {
    change(true)
    console.info(`[AppLock] Locked (${reason})`)
  }
  for (const window of windows.all()) if (isLockable(window)) hide(window)
  clearDecryptedContent('app locked')
  for (const listener of lockListeners) listener()
  return true
}

/** Until the returned function is called. */
export function onAppLocked(listener: () => void): () => void {
  lockListeners.add(listener)
  return () => void lockListeners.delete(listener)
}

export function onAppUnlocked(listener: () => void): void {
  unlockListeners.add(listener)
}

/** Only for whoever has just tested or removed the master password. */
export function unlockApp(): void {
  recordAppActivity()
  if (isAppLocked()) {
    // First of all, or the windows would be hidden again as they show.
    change(false)
    showHiddenWindows()
    const tasks = waiting
    waiting = []
    for (const task of tasks) guarded('[AppLock] A task waiting for the unlock failed:', task)
  }
  for (const listener of unlockListeners) listener()
}

/**
 * To be asked by everything that opens a window or acts on mail. True means: stop
 * here, the main window has come forward with what the user must do first.
 */
export function refuseWhileLocked(): boolean {
  if (!isAppLocked() && !isEulaPending()) return false
  revealMainWindow()
  return true
}

/** For requests from outside the app, which wait until the user may see them. */
export function runWhenUnlocked(task: () => void): void {
  if (isEulaPending()) {
    runWhenEulaAccepted(() => runWhenUnlocked(task))
    revealMainWindow()
  } else if (isAppLocked()) {
    waiting.push(task)
    revealMainWindow()
  } else {
    task()
  }
}

/** `neutral` names the kind of the notification and nothing of the mail. */
export function notificationTextWhileLocked(
  content: NotificationText,
  neutral: { title: string; body?: string },
): NotificationText {
  return isAppLocked() ? { title: neutral.title, body: neutral.body ?? '' } : content
}

/** Read again each time, so that a change counts from the next check on. */
export function autoLockSettings(): { enabled: boolean; timeoutMinutes: number } {
  try {
    return {
      enabled: store.get('autoLockEnabled') === true,
      timeoutMinutes: boundedTimeout(store.get('autoLockTimeout')),
    }
  } catch {
    return { enabled: false, timeoutMinutes: DEFAULT_TIMEOUT_MINUTES }
  }
}

/** Minutes as the lock uses them, whatever was stored or sent. */
export function boundedTimeout(minutes: unknown): number {
  const wanted = Number(minutes) || DEFAULT_TIMEOUT_MINUTES
  return Math.min(MAX_TIMEOUT_MINUTES, Math.max(1, wanted))
}

/** A window reports input. */
export function recordAppActivity(): void {
  lastAppActivity = performance.now()
}

/**
 * From here on windows that show while the app is locked are hidden at once, and the
 * automatic lock works. To be called when the main window is the next one to open.
 */
export function installAppLockGuards(): void {
  if (isInstalled) return
  isInstalled = true
  recordAppActivity()
  locked ??= isMasterPasswordSet()
  provideLockState(isAppLocked)
  // A dialog of the system stays open when the app locks.
  dialogs.refuseFilesWhile(isAppLocked)
  app.on('window-created', window => {
    const hideWhileLocked = () => {
      if (!isAppLocked() || !isLockable(window)) return
      hide(window)
      // Its user is here, and the focus would be nowhere. The main window may have been closed before this one.
      window.once('minimize', () => {
        if (!isAppLocked()) return
        const main = getMainWindow()
        if (main) main.focus()
        else revealMainWindow()
      })
    }
    window.on('show', hideWhileLocked)
    window.on('restore', hideWhileLocked)
  })
  power.on('lock-screen', () => lockByItself('screen locked'))
  power.on('suspend', () => lockByItself('suspend'))
  setInterval(lockWhenIdle, IDLE_CHECK_INTERVAL_MS).unref()
}

function lockByItself(reason: string): void {
  if (!isAppLocked() && autoLockSettings().enabled) lockApp(reason)
}

async function lockWhenIdle(): Promise<void> {
  try {
    const { enabled, timeoutMinutes } = autoLockSettings()
    if (isAppLocked() || !enabled) return
    if ((await idleSeconds()) >= timeoutMinutes * 60) lockByItself('idle')
  } catch (error) {
    console.error('[AppLock] Idle check failed:', errorMessage(error))
  }
}

/** Where the system doesn't tell how long the user has been away, only this app's windows count. */
async function idleSeconds(): Promise<number> {
  return (await power.getIdleSeconds()) ?? Math.floor((performance.now() - lastAppActivity) / 1000)
}

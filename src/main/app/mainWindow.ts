/*
 * Creates the main window and decides when it becomes visible and what its closing means for the
 * other windows. Several signals race to reveal it: the page's first-paint message, the window's
 * own readiness, a failed load and two timers. The first one wins, and the shared mainWindowReveal
 * state makes the later ones do nothing. Closing resets that state, so that a new window can go
 * through the same steps.
 */
import { isAppRendererUrl } from '#main/runtime/AppOrigin.ts'
import { appBase } from '#main/runtime/appBase.ts'
import { shouldOpenDevTools } from '#main/runtime/developmentRun.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import {
  clearRevealTimers,
  getSavedWindowState,
  mainWindowReveal,
  resolveExpectedWindowWidth,
  resolveStartupBackgroundColor,
  saveWindowState,
} from '#main/runtime/mainWindowState.ts'
import { buildRendererUrl } from '#main/runtime/rendererUrl.ts'
import { onMessage } from '#main/runtime/requests.ts'
import { appWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { getMainWindow, sendTo, setMainWindow } from '#main/runtime/windowEvents.ts'
import { isAppLocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import { appearance } from '#platform/appearance.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

const MIN_WIDTH = 800
const MIN_HEIGHT = 500
/** A page that loaded but never tells of its first frame is shown all the same. */
const AFTER_LOAD_MS = 1_000
const LATEST_REVEAL_MS = 8_000

/**
 * Creates the main window hidden; it shows itself with its page's first frame, so
 * that nobody sees an empty one. Closing it closes every other window.
 */
export function createWindow(): void {
  const state = getSavedWindowState()
  const window = windows.create({
    width: state.width,
    height: state.height,
    x: state.x,
    y: state.y,
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    title: app.name,
    show: false,
    backgroundColor: resolveStartupBackgroundColor(),
    page: appWindowWebPreferences(),
  })
  mainWindowReveal.everCreated = true
  mainWindowReveal.revealed = false
  // Has to come before armReveal, because reveal ignores a window that is not the registered main
  // one.
  setMainWindow(window)

  window.page.once('did-finish-load', () => {
    if (!isAppRendererUrl(window.page.getURL(), appBase)) {
      console.error(
        '[Security] The main window URL does not match the renderer base; IPC will be rejected:',
        window.page.getURL(),
        appBase,
      )
    }
  })
  armReveal(window, state.isMaximized)
  // A page that fails to load reveals the window all the same.
  window.loadURL(`${buildRendererUrl()}?qxw=${Math.round(resolveExpectedWindowWidth(state))}`).catch(() => {})
  if (shouldOpenDevTools()) window.page.openDevTools()

  for (const change of ['resize', 'move', 'maximize', 'unmaximize'] as const)
    window.on(change, saveWindowState)
  // The key press is only watched, not held back. Shift or Alt rules it out, so Ctrl+Shift+C sends
  // nothing.
  window.page.on('before-input', input => {
    const isCopy =
      input.type === 'keyDown' &&
      input.key.toLowerCase() === 'c' &&
      (process.platform === 'darwin' ? input.meta : input.control) &&
      !input.shift &&
      !input.alt
    if (isCopy) sendTo(window.page, 'trigger-iframe-copy')
  })
  window.on('focus', () => window.flashFrame(false))
  const followAppearance = () => window.setBackgroundColor(resolveStartupBackgroundColor())
  // appearance.on returns the function that ends its subscription, and that function becomes the
  // closed listener. Without it, a change of appearance would still call into a closed window.
  window.once('closed', appearance.on('changed', followAppearance))
  window.once('closed', () => handleClosed(window))
}

function armReveal(window: AppWindow, isMaximized: boolean): void {
  const startedAt = performance.now()
  const stopListening = onMessage('main-window:first-paint', event => {
    // The channel is not bound to one page, so the id has to match this window's page.
    if (event.page.id === window.page.id) reveal('first-paint')
  })

  function reveal(reason: string): void {
    if (mainWindowReveal.revealed || getMainWindow() !== window) return
    mainWindowReveal.revealed = true
    clearRevealTimers()
    stopListening()
    console.info(
      `[Main] main window revealed via ${reason} after ${Math.round(performance.now() - startedAt)}ms`,
    )
    if (isMaximized) window.maximize()
    const focused = windows.focused()
    const othersWork = focused !== null && focused !== window
    // While another window has the focus, the main one appears without taking it. A pending focus
    // request overrides that.
    if (othersWork && !mainWindowReveal.focusPending) window.showInactive()
    else window.show()
    if (mainWindowReveal.focusPending) window.focus()
    mainWindowReveal.focusPending = false
  }

  window.once('ready-to-show', () => reveal('ready-to-show'))
  window.page.once('did-fail-load', () => reveal('did-fail-load'))
  window.page.once('did-finish-load', () => {
    mainWindowReveal.timers.push(setTimeout(reveal, AFTER_LOAD_MS, 'did-finish-load+1s'))
  })
  // Counted from creation, this caps the wait: a load done after 2 seconds leads to a reveal at 3
  // at the latest, one done after 7.5 seconds at 8 and not at 8.5.
  mainWindowReveal.timers.push(setTimeout(reveal, LATEST_REVEAL_MS, 'timeout'))
  window.once('closed', stopListening)
}

function handleClosed(closed: AppWindow): void {
  // A timer left over would otherwise fire for a window that is gone.
  clearRevealTimers()
  mainWindowReveal.revealed = false
  mainWindowReveal.focusPending = false
  setMainWindow(null)
  // Without its main window a locked app could only be unlocked by starting it again.
  if (process.platform !== 'darwin' && isAppLocked() && !isLeaving()) {
    app.quit()
    return
  }
  // Reached on macOS, with the app unlocked, or when it is already leaving. Destroyed windows are
  // skipped, as they can no longer be closed.
  for (const window of windows.all()) {
    if (window !== closed && !window.isDestroyed()) window.close()
  }
}

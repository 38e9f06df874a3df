import { preventable } from '../emitter.ts'
import { showErrorBox } from '../errorBox.ts'
import { appEvents } from './appState.ts'
import { offscreenBrowser, windowBrowser } from './browsers.ts'

/** EX_UNAVAILABLE of sysexits.h: something that the app needs is missing. */
const EXIT_NO_WINDOWS = 69

let isLeaving = false

/** Asks the app's listeners first; one that holds the quit calls `exit` when it is done. */
export function quit(exitCode = 0): void {
  const event = preventable()
  appEvents.emit('before-quit', event)
  if (!event.defaultPrevented) exit(exitCode)
}

export function exit(exitCode = process.exitCode ?? 0): void {
  isLeaving = true
  // The browser also ends by itself once this process is gone, but then forgets the window's place.
  void Promise.race([
    Promise.all([windowBrowser.stop(), offscreenBrowser.stop()]),
    new Promise(resolve => setTimeout(resolve, 500)),
  ]).finally(() => process.exit(exitCode))
}

/** For when no window can be shown any more: tells why, lets the app save what it holds, and leaves. */
export function leaveWithoutWindows(reason: string): void {
  // The exit itself takes the windows away.
  if (isLeaving) return
  isLeaving = true
  console.error(reason)
  showErrorBox('Pendravell cannot open its windows', reason)
  process.exitCode = EXIT_NO_WINDOWS
  quit(EXIT_NO_WINDOWS)
}

import { isLeaving } from '#main/runtime/exitState.ts'
import { buildRendererUrl } from '#main/runtime/rendererUrl.ts'
import { appWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { isAppLocked, onAppLocked, onAppUnlocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import type { PreparedWindow, WindowOptions } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

/** The window that came to the front has work of its own first. */
const AFTER_FOCUS_MS = 300
const AFTER_REFUSAL_MS = 60_000

export const COMPOSE_WINDOW_SIZE = { width: 1_050, height: 720, minWidth: 720, minHeight: 540 }

let prepared: PreparedWindow | null = null
let refusedUntil = 0
let lastNumber = 0

export function composeWindowOptions(): WindowOptions {
  return { ...COMPOSE_WINDOW_SIZE, show: false, page: appWindowWebPreferences() }
}

/** One is ready from now on, out of sight and without a mail; each holds a single mail in its life. */
export function keepComposeWindowPrepared(): void {
  const prepareSoon = () => void setTimeout(prepare, AFTER_FOCUS_MS).unref()
  for (const window of windows.all()) window.on('focus', prepareSoon)
  app.on('window-created', window => window.on('focus', prepareSoon))
  // What it has asked for while the app is locked was refused.
  onAppLocked(() => prepared?.window.destroy())
  onAppUnlocked(prepareSoon)
  prepare()
}

/** It may still be loading. Null when the browser does not load windows ahead for the moment. */
export function takePreparedWindow(): PreparedWindow | null {
  const taken = prepared ?? (performance.now() < refusedUntil ? null : load())
  prepared = null
  return taken
}

function prepare(): void {
  if (prepared || performance.now() < refusedUntil || isAppLocked() || isLeaving()) return
  const one = load()
  prepared = one
  const forget = () => {
    if (prepared === one) prepared = null
  }
  one.window.once('closed', forget)
  void one.isLoaded.then(isLoaded => {
    // Somebody may have taken it by now.
    if (!isLoaded && prepared === one) one.window.destroy()
  })
}

function load(): PreparedWindow {
  const url = new URL(buildRendererUrl('compose-mail'))
  url.search = `prepared=${++lastNumber}`
  const one = windows.prepare(composeWindowOptions(), url.href)
  void one.isLoaded.then(isLoaded => {
    if (!isLoaded && !one.window.isDestroyed()) refusedUntil = performance.now() + AFTER_REFUSAL_MS
  })
  return one
}

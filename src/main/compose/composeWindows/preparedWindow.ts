import { isLeaving } from '#main/runtime/exitState.ts'
import { buildRendererUrl } from '#main/runtime/rendererUrl.ts'
import { appWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { isAppLocked, onAppLocked, onAppUnlocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import type { AppWindow, WindowOptions } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

/** The window that came to the front has work of its own first. */
const AFTER_FOCUS_MS = 300
const AFTER_REFUSAL_MS = 60_000

export const COMPOSE_WINDOW_SIZE = { width: 1_050, height: 720, minWidth: 720, minHeight: 540 }

let prepared: AppWindow | null = null
let isBusyUntil = 0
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
  onAppLocked(() => prepared?.destroy())
  onAppUnlocked(prepareSoon)
  void prepare()
}

/** Null when none is ready. */
export function takePreparedWindow(): AppWindow | null {
  const window = prepared
  prepared = null
  return window
}

async function prepare(): Promise<void> {
  if (prepared || performance.now() < isBusyUntil || isAppLocked() || isLeaving()) return
  isBusyUntil = performance.now() + AFTER_REFUSAL_MS
  const url = new URL(buildRendererUrl('compose-mail'))
  url.search = `prepared=${++lastNumber}`
  const window = await windows.prepare(composeWindowOptions(), url.href)
  if (!window) return
  isBusyUntil = 0
  if (isAppLocked()) return window.destroy()
  prepared = window
  window.once('closed', () => {
    if (prepared === window) prepared = null
  })
}

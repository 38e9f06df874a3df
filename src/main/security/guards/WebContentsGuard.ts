import { safeOpenExternal } from '#main/connections/web/urlSafety.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { classifyNavigation } from '#main/runtime/AppOrigin.ts'
import { appBase } from '#main/runtime/appBase.ts'
import type { Page } from '#platform/types.ts'
import { noteShownDocument } from './IpcSenderGuard.ts'

const FORWARD_MIN_INTERVAL_MS = 1_000

/** Keeps a page on its document. Every page gets it, before it loads anything. */
export function installWebContentsGuard(page: Page): void {
  let lastForward = 0

  // What a page wants to open belongs to the user's browser, and at most one a second.
  page.setWindowOpenHandler(url => {
    console.warn('[nav-guard] denied window.open', clip(url))
    if (wallAgeMs(lastForward) < FORWARD_MIN_INTERVAL_MS) return
    lastForward = Date.now()
    safeOpenExternal(url)
  })

  page.on('will-frame-navigate', (event, url, isMainFrame) => {
    if (classifyNavigation(url, isMainFrame, appBase) === 'allow') return
    event.preventDefault()
    console.warn(`[nav-guard] blocked ${isMainFrame ? 'navigation' : 'frame navigation'}`, clip(url))
  })

  page.on('did-navigate', url => noteShownDocument(page, url))
}

function clip(url: string): string {
  return url.slice(0, 200)
}

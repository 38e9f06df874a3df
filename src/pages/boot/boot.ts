/**
 * Runs before the first frame, so that a window opens looking as the user left it, and then
 * loads the rest of the page. Each step may fail without the others.
 */

import { collectKeys } from '#pages/betweenWindows/typedAhead.ts'
import { applyAccent, applyFontSize, applyTheme } from '#pages/theme/appearance.ts'
import { type BootCache, readBootCache } from './bootCache.ts'
import { collectNotices } from './earlyNotices.ts'
import { showSkeleton } from './skeleton.ts'

/** A minimized window draws no frames, and needs its page all the same. */
const FIRST_FRAME_WITHIN_MS = 250

const cache: Partial<BootCache> = readBootCache() ?? {}

attempt(collectNotices)
attempt(() => applyTheme(cache.theme))
attempt(() => applyAccent(cache.accentPalette ?? {}))
attempt(() => applyFontSize(cache.fontSizePx))

if (['', '#', '#/'].includes(location.hash)) {
  attempt(() => {
    if (cache.inboxSeen === true && cache.masterPasswordLock !== true) showSkeleton(cache.layout)
  })
  // The first frame paints what stands now; when the second one comes, the user can see it.
  requestAnimationFrame(() => {
    requestAnimationFrame(() => {
      attempt(() => window.channelAPI?.send('main-window:first-paint'))
      loadPage()
    })
  })
  setTimeout(loadPage, FIRST_FRAME_WITHIN_MS)
} else {
  if (location.hash.startsWith('#/compose-mail')) attempt(collectKeys)
  loadPage()
}

function loadPage(): void {
  void import('#pages/main.ts')
}

function attempt(step: () => void): void {
  try {
    step()
  } catch {
    // The page's defaults stand.
  }
}

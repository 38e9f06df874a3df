/**
 * Runs before the first frame and before everything else of the page, so that a window
 * opens looking as the user left it. Each step may fail without the others.
 */
import { applyAccent, applyFontSize, applyTheme } from '#pages/theme/appearance.ts'
import { type BootCache, readBootCache } from './bootCache.ts'
import { showSkeleton } from './skeleton.ts'

const cache: Partial<BootCache> = readBootCache() ?? {}

attempt(() => applyTheme(cache.theme))
attempt(() => applyAccent(cache.accentPalette ?? {}))
attempt(() => applyFontSize(cache.fontSizePx))

if (['', '#', '#/'].includes(location.hash)) {
  attempt(() => {
    if (cache.inboxSeen === true && cache.masterPasswordLock !== true) showSkeleton(cache.layout)
  })
  // The first frame paints what stands now; when the second one comes, the user can see it.
  requestAnimationFrame(() => {
    requestAnimationFrame(() => attempt(() => window.channelAPI?.send('main-window:first-paint')))
  })
}

function attempt(step: () => void): void {
  try {
    step()
  } catch {
    // The page's defaults stand.
  }
}

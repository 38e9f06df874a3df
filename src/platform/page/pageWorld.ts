import { OPEN_EVENT } from './windowOpen.ts'
import { joinWorlds } from './worlds.ts'

/** Runs among the page's own scripts, before the first of them. */

// Refused here already: a window that the browser has to close again would show for a moment.
window.open = url => {
  const detail = URL.parse(String(url ?? ''), document.baseURI)?.href ?? ''
  window.dispatchEvent(new CustomEvent(OPEN_EVENT, { detail }))
  return null
}

// What the bridge exposes goes on the page's global object. Frames get nothing.
if (window === window.top) {
  window.addEventListener(
    'pendravell-bridge',
    event => {
      const port = (event as MouseEvent).relatedTarget
      if (!port) return
      joinWorlds(port, 'page', (name, value) => {
        Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true })
      })
    },
    { once: true },
  )
}

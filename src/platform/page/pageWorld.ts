import { joinWorlds } from './worlds.ts'

/**
 * Runs among the page's own scripts, before the first of them, and puts what the
 * bridge exposes on the page's global object. Frames get nothing.
 */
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

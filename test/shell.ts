import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { APP_BASE_ARGUMENT } from '#main/foundation/startArguments.ts'
import { app } from '#platform/app.ts'
import { offscreenBrowser, windowBrowser } from '#platform/browser/browsers.ts'
import { channels } from '#platform/channels.ts'
import { session } from '#platform/session.ts'
import type { AppWindow, PagePreferences, WindowOptions } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { createHands, type Hands } from './pages/hands.ts'
import { startVirtualDisplay } from './servers/display.ts'
import { type SessionBus, startSessionBus } from './servers/sessionBus.ts'

export const TEST_ORIGIN = 'https://pages.invalid'

export interface Shell {
  readonly bus: SessionBus
  /** Makes a document for the address of `TEST_ORIGIN`; the name goes without its slash. */
  page(name: string, html: string): void
  /** Opens a window with the page of this name and waits until it has loaded. */
  open(name: string, options?: WindowOptions): Promise<AppWindow>
  /** Eyes and hands in the page of a window, as long as its browser lives. */
  hands(window: AppWindow): Hands
  close(): Promise<void>
}

/**
 * The desktop shell in the test's own process, with real windows on a desktop of its own.
 * Every page has the app's bridge and may call every channel.
 */
export async function startShell(): Promise<Shell> {
  const [bus, display] = await Promise.all([startSessionBus(), startVirtualDisplay({ windowManager: true })])
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-shell-'))
  app.setPath('userData', folder)
  app.startBrowser()
  await app.whenReady()
  channels.setGuard(() => null)
  const pages = new Map<string, string>()
  session.serve(TEST_ORIGIN, async ({ pathname }) => {
    const html = pages.get(pathname.slice(1))
    return html === undefined ? null : { body: `<!doctype html>${html}`, type: 'text/html; charset=utf-8' }
  })
  return {
    bus,
    page: (name, html) => void pages.set(name, html),
    async open(name, options) {
      const url = `${TEST_ORIGIN}/${name}`
      const page: PagePreferences = { bridge: 'app', bridgeArguments: [`${APP_BASE_ARGUMENT}${url}`] }
      const window = windows.create({ page, ...options })
      await window.loadURL(url)
      return window
    },
    hands(window) {
      const target = [...windowBrowser.targets, ...offscreenBrowser.targets].find(
        ({ page }) => page === window.page,
      )
      if (!target) throw new Error('The window has no place in the browser')
      return createHands((method, params) => target.call(method, params), [])
    },
    async close() {
      await Promise.all([windowBrowser.stop(), offscreenBrowser.stop()])
      await display.stop()
      await bus.stop()
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

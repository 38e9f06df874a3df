import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { AppWindow, WindowOptions } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { shouldOpenDevTools } from './developmentRun.ts'
import { buildRendererUrl } from './rendererUrl.ts'
import { appWindowWebPreferences } from './secureWebPreferences.ts'
import { broadcast, sendTo } from './windowEvents.ts'

/** A page that never tells of its first frame is shown all the same. */
const LATEST_SHOW_MS = 1_500

interface ModalChild {
  parent: AppWindow
  /** The part of the app's page that it shows. */
  route: string
  options: WindowOptions
  /** Names the window in the log. */
  label: string
  onClosed: () => void
}

/** Opens one of the app's windows over another one, which lies under an overlay meanwhile. */
export function openModalChild({ parent, route, options, label, onClosed }: ModalChild): AppWindow {
  const window = windows.create({
    ...options,
    parent,
    modal: true,
    show: false,
    page: appWindowWebPreferences(),
  })
  const show = () => {
    window.show()
    window.focus()
  }
  const fallback = setTimeout(() => {
    if (!window.isDestroyed() && !window.isVisible()) show()
  }, LATEST_SHOW_MS)

  window.once('ready-to-show', () => {
    show()
    coverParent(parent, true)
    if (shouldOpenDevTools()) window.page.openDevTools()
  })
  window.once('closed', () => {
    clearTimeout(fallback)
    coverParent(parent, false)
    onClosed()
  })
  loadOrClose(window, buildRendererUrl(route), label)
  return window
}

/** A window without its page is of no use: it goes, and a toast tells why. */
export function loadOrClose(window: AppWindow, url: string, label: string): void {
  const fail = (reason: string) => {
    if (window.isDestroyed()) return
    console.error(`[${label}] window load failed (${reason}): ${url}`)
    broadcast('show-toast', {
      type: 'error',
      title: t('windowLoadFailed.title'),
      message: t('windowLoadFailed.message'),
    })
    window.destroy()
  }
  window.page.once('did-fail-load', fail)
  window.loadURL(url).catch(error => fail(errorMessage(error)))
}

function coverParent(parent: AppWindow, covered: boolean): void {
  if (!parent.isDestroyed() && !parent.page.isDestroyed()) sendTo(parent.page, 'modal-overlay', covered)
}

import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { shouldOpenDevTools } from '#main/runtime/developmentRun.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { loadOrClose } from '#main/runtime/modalChildWindow.ts'
import { buildRendererUrl } from '#main/runtime/rendererUrl.ts'
import { applySpellcheckSettings } from '#main/runtime/SpellcheckSession.ts'
import { nextWindowPlacement } from '#main/runtime/windowCascade.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { buildWindowTitle, retitleOnLocaleChange } from '#main/runtime/windowTitle.ts'
import { displays, roomIn } from '#platform/displays.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import type { ComposePayload } from '../channels.ts'
import { openComposeWindows, trackComposeWindow } from '../windows/DraftWindowRegistry.ts'
import { lookForChangesElsewhere } from '../windows/draftsElsewhere.ts'
import { COMPOSE_WINDOW_SIZE, composeWindowOptions, takePreparedWindow } from './preparedWindow.ts'

let rendererGoneHandler: ((window: AppWindow) => Promise<void>) | null = null

/**
 * Opens a new window on every call, and returns it before it has loaded. The lock, and whether
 * a draft may be opened, are the caller's to check.
 *
 * `onReady` runs once the page has been given the payload, and never when the load fails: until
 * then the caller must keep its own copy of the mail.
 */
export function createComposeMailWindow(payload: ComposePayload, onReady?: () => void): AppWindow {
  const title = () =>
    buildWindowTitle(
      t('notifications.appName'),
      t('compose.newEmail'),
      payload?.subject || payload?.threadSubject,
    )
  const place = nextWindowPlacement(openComposeWindows(), COMPOSE_WINDOW_SIZE, bounds =>
    roomIn(displays.matching(bounds).workArea),
  )
  const prepared = takePreparedWindow()
  const window = prepared?.window ?? windows.create({ ...composeWindowOptions(), ...place, title: title() })
  trackComposeWindow(window)
  retitleOnLocaleChange(window, title)
  window.on('focus', () =>
    guarded('[Compose] could not look for changes of the draft:', () => lookForChangesElsewhere(window)),
  )

  const fill = () => {
    window.setTitle(title())
    sendTo(window.page, 'init-compose-mail-data', payload)
  }
  const begin = () => {
    fill()
    // Mails in another language may have come since.
    applySpellcheckSettings()
    if (onReady) guarded('[Compose] onReady callback failed:', onReady)
  }
  window.once('ready-to-show', () => {
    window.show()
    window.focus()
    if (shouldOpenDevTools()) window.page.openDevTools()
  })
  window.page.on('page-gone', reason => void handOverCrashedWindow(window, reason))
  window.once('closed', refreshOtherWindows)
  const loadNow = () => {
    window.page.once('did-finish-load', begin)
    loadOrClose(window, buildRendererUrl('compose-mail'), 'Compose')
  }
  if (!prepared) {
    loadNow()
    return window
  }
  window.setBounds(place ?? {})
  void prepared.isLoaded.then(isLoaded => {
    if (window.isDestroyed()) return
    if (isLoaded) {
      begin()
      // At the last moment the browser may still give the page up and load another one.
      window.page.once('did-finish-load', fill)
    } else loadNow()
    window.show()
  })
  return window
}

/** The handler takes over a window whose page has ended. */
export function onComposeRendererGone(handler: (window: AppWindow) => Promise<void>): void {
  rendererGoneHandler = handler
}

/** For an update, once the windows have saved: a page with content would ask before it closes. */
export function destroyComposeWindowsForExit(): void {
  for (const window of openComposeWindows())
    guarded('[Compose] could not end the window for the install:', () => window.destroy())
}

async function handOverCrashedWindow(window: AppWindow, reason: string): Promise<void> {
  if (window.isDestroyed()) return
  console.error(`[Compose] renderer gone (${reason})`)
  await guarded('[Compose] handling the crashed window failed:', async () => rendererGoneHandler?.(window))
  if (!window.isDestroyed()) window.destroy()
}

/** Without the delay of a broadcast: the draft or the sent mail shows as the window goes. */
function refreshOtherWindows(): void {
  if (isLeaving()) return
  const composing = openComposeWindows()
  for (const window of windows.all()) {
    if (!composing.includes(window) && !window.isDestroyed() && !window.page.isDestroyed())
      sendTo(window.page, 'refresh-all-mail-data-from-db')
  }
}

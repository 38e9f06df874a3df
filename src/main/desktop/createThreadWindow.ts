/*
 * Opens windows for single threads and tracks them in a set, from which closing removes them. A
 * clicked notification comes in through `openMailOfNotification`, which searches for the mail for
 * a limited time and then opens a window for it or falls back to the main window. That path checks
 * the lock itself, as `createThreadWindow` does not.
 */
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { shouldOpenDevTools } from '#main/runtime/developmentRun.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import { loadOrClose } from '#main/runtime/modalChildWindow.ts'
import { buildRendererUrl } from '#main/runtime/rendererUrl.ts'
import type { ClickedMail } from '#main/runtime/SystemNotifications.ts'
import { appWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { nextWindowPlacement } from '#main/runtime/windowCascade.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { buildWindowTitle } from '#main/runtime/windowTitle.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { displays, roomIn } from '#platform/displays.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import type { ThreadWindowPayload } from './channels.ts'
import { findPresentMail } from './presentPid.ts'

const THREAD_WINDOW_SIZE = { width: 1_100, height: 768, minWidth: 720, minHeight: 540 }
/** How long a click may go without an answer while a sync looks for its mail. */
const PATIENCE_MS = 5_000

const threadWindows = new Set<AppWindow>()

/**
 * A copy, so a caller may close windows while looping over it.
 */
export const openThreadWindows = (): AppWindow[] => [...threadWindows]

/** Opens a new window on every call. The lock is the caller's to check. */
export function createThreadWindow({
  mailPid,
  subject = null,
  contactEmail = null,
  ...rest
}: ThreadWindowPayload): AppWindow {
  const window = windows.create({
    ...THREAD_WINDOW_SIZE,
    ...nextWindowPlacement([...threadWindows], THREAD_WINDOW_SIZE, bounds =>
      roomIn(displays.matching(bounds).workArea),
    ),
    title: buildWindowTitle(t('notifications.appName'), t('threadWindow.documentTitleFallback'), subject),
    show: false,
    page: appWindowWebPreferences(),
  })
  // Added after the placement was worked out, so the cascade was given just the windows that were
  // there before.
  threadWindows.add(window)

  // Also after a crash, when the page is loaded again.
  window.page.on('did-finish-load', () =>
    sendTo(window.page, 'init-thread-window-data', { mailPid, subject, contactEmail, ...rest }),
  )
  // Created with `show: false`, the window stays hidden until its page can be painted, which
  // spares the user an empty frame.
  window.once('ready-to-show', () => {
    window.show()
    window.focus()
    if (shouldOpenDevTools()) window.page.openDevTools()
  })
  window.once('closed', () => threadWindows.delete(window))
  loadOrClose(window, buildRendererUrl('thread-window'), 'ThreadWindow')
  return window
}

export async function openMailOfNotification(clicked: ClickedMail): Promise<void> {
  if (refuseWhileLocked()) return
  try {
    // Running out of time gives undefined, as does a mail that is not found; both lead to the main
    // window.
    const mail = await withTimeout(findPresentMail(clicked), PATIENCE_MS, () => undefined)
    // Checked a second time, since the app may have been locked during the search.
    if (refuseWhileLocked()) return
    if (mail) createThreadWindow({ mailPid: mail.pid, subject: clicked.subject })
    else revealMainWindow()
  } catch (error) {
    console.error('[notification] opening the mail failed:', error)
    revealMainWindow()
  }
}

/*
 * Answers requests from pages to open windows, folders and links, to write to the clipboard and to
 * pass messages on to the main window. Input from pages is checked here before it is used. The
 * handlers that open app windows first ask whether the app is locked and do nothing if it is.
 */
import { stat } from 'node:fs/promises'
import { isResolvedSaveDestination } from '#main/attachments/handOver/SaveDestination.ts'
import { noteKeptAtQuit } from '#main/compose/windows/unsentAtQuit.ts'
import { safeOpenExternal } from '#main/connections/web/urlSafety.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import { clipboard } from '#platform/clipboard.ts'
import { opener } from '#platform/opener.ts'
import { windows } from '#platform/windows.ts'
import { createMailAccountSetupWindow } from './createMailAccountSetupWindow.ts'
import { createSettingsWindow } from './createSettingsWindow.ts'
import { createThreadWindow } from './createThreadWindow.ts'
import { presentPidOf } from './presentPid.ts'

/** What pages ask about windows, the clipboard and the system's browser. */
export const windowRequests = {
  'open-thread-window': (_event, payload) => {
    if (refuseWhileLocked()) return
    const mailPid = Number(payload?.mailPid)
    // A missing payload gives NaN as well and ends here, so the lines below can read from payload
    // directly.
    if (!Number.isFinite(mailPid)) return console.warn('open-thread-window called without a valid mailPid')
    const subject = typeof payload.subject === 'string' ? payload.subject : null
    const contactEmail = (typeof payload.contactEmail === 'string' && payload.contactEmail.trim()) || null
    // The checked values stand after the spread so that they replace the raw ones of the same
    // name.
    createThreadWindow({ ...payload, mailPid, subject, contactEmail })
  },

  'get-present-mail-pid': (_event, mail) => presentPidOf(mail),

  'open-save-folder': (_event, folder) =>
    guarded('[open-save-folder] Error:', () => openSaveFolder(folder), false),

  'open-settings-window': (event, page) => {
    if (refuseWhileLocked()) return
    // The asking page may have no window of its own; the focused window then becomes the parent.
    const parent = event.page.window ?? windows.focused()
    if (parent) createSettingsWindow(parent, page)
    else console.warn('open-settings-window: no window to parent the settings window to')
  },

  'open-mailaccount-setup-window': () => {
    if (refuseWhileLocked()) return false
    const parent = getMainWindow()
    if (parent) createMailAccountSetupWindow(parent)
    // Tells the page whether there was a main window to open the setup from; false also stands for
    // a locked app.
    return parent !== null
  },

  'open-url-in-system-browser': (_event, url) => {
    safeOpenExternal(url)
  },

  'show-toast-in-main': (_event, toast) => {
    broadcast('show-toast', toast)
    return true
  },

  'offer-undo-in-main': (_event, done) => {
    const page = getMainWindow()?.page
    // With no main window, or while the app is leaving, nobody could click undo. A draft is then
    // noted by its pid, and an offer without one is dropped.
    if (page && !isLeaving()) sendTo(page, 'offer-undo', done)
    else if ('draftPid' in done) noteKeptAtQuit(done.draftPid)
  },

  'clipboard-write': async (_event, content) => {
    const text = typeof content?.text === 'string' ? content.text : ''
    const html = typeof content?.html === 'string' ? content.html : ''
    // With neither text nor HTML nothing is written, so the clipboard keeps what it holds.
    if (!text && !html) return false
    return guarded(
      'clipboard-write error:',
      async () => {
        // HTML goes out together with its plain text, for programs that paste only text.
        await (html ? clipboard.writeHTML(html, text) : clipboard.writeText(text))
        return true
      },
      false,
    )
  },

  'app:get-locale': () => app.getLocale() || null,
} satisfies Handlers

async function openSaveFolder(folder: unknown): Promise<boolean> {
  if (!isResolvedSaveDestination(folder)) {
    console.warn('[open-save-folder] Not a folder a save went to')
    return false
  }
  // stat rejects when the folder is gone, which is why the handler calls this through guarded.
  if (!(await stat(folder)).isDirectory()) return false
  // openPath reports a failure as its result instead of throwing; an empty result means the folder
  // was opened.
  const problem = await opener.openPath(folder)
  if (problem) console.error('[open-save-folder] Failed to open the folder:', problem)
  return !problem
}

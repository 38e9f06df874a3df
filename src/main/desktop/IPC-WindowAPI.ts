import { broadcast, getMainWindow } from '#main/app/MainProcessHelper.ts'
import { handleRequest } from '#main/app/requests.ts'
import { safeOpenExternal } from '#main/authenticity/urlSafety.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { app } from '#platform/app.ts'
import { clipboard } from '#platform/clipboard.ts'
import { windows } from '#platform/windows.ts'
import { createMailAccountSetupWindow } from './createMailAccountSetupWindow.ts'
import { createSettingsWindow } from './createSettingsWindow.ts'

/** What pages ask about windows, the clipboard and the system's browser. */
export function registerWindowApi(): void {
  handleRequest('open-settings-window', (event, page) => {
    if (refuseWhileLocked()) return
    const parent = windows.fromPage(event.page) ?? windows.focused()
    if (parent) createSettingsWindow(parent, page)
    else console.warn('open-settings-window: no window to parent the settings window to')
  })

  handleRequest('open-mailaccount-setup-window', () => {
    try {
      if (refuseWhileLocked()) return false
      const parent = getMainWindow()
      if (parent) createMailAccountSetupWindow(parent)
      return parent !== null
    } catch (error) {
      console.error('open-mailaccount-setup-window handler failed:', error)
      return false
    }
  })

  handleRequest('open-url-in-system-browser', (_event, url) => {
    safeOpenExternal(url)
  })

  handleRequest('show-toast-in-main', (_event, toast) => {
    try {
      broadcast('show-toast', toast)
      return true
    } catch (error) {
      console.error('show-toast-in-main error:', error)
      return false
    }
  })

  handleRequest('clipboard-write', async (_event, content) => {
    const text = typeof content?.text === 'string' ? content.text : ''
    const html = typeof content?.html === 'string' ? content.html : ''
    if (!text && !html) return false
    try {
      await (html ? clipboard.writeHTML(html, text) : clipboard.writeText(text))
      return true
    } catch (error) {
      console.error('clipboard-write error:', error)
      return false
    }
  })

  handleRequest('app:get-locale', () => {
    try {
      return app.getLocale() || null
    } catch (error) {
      console.error('app:get-locale error:', error)
      return null
    }
  })
}

import { store } from '#main/runtime/Store.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'

/** Tells the main window that the first-run set-up is due, as soon as its page can hear it. */
export function sendSetupNotification(): void {
  const page = getMainWindow()?.page
  if (!page || store.get('appSettings.hasCompletedFirstRun') === true) return
  const send = () => {
    if (page.isDestroyed()) return
    sendTo(page, 'needs-first-run-setup')
    console.info('[Setup] First-run setup wizard will be shown')
  }
  if (page.isLoading()) page.once('did-finish-load', send)
  else send()
}

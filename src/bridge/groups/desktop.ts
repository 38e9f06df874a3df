/*
 * Gives the page a `windowAPI` for opening windows, showing toasts, creating a mailbox and reading
 * the locale. The two names passed to `allow` have no method here.
 */
import type { Calls } from '../calls.ts'

export function desktopBridge({ request, allow }: Calls) {
  allow('clipboard-write', 'navigate-settings-page')
  return {
    windowAPI: {
      openSettingsWindow: request('open-settings-window'),
      openMailAccountSetupWindow: request('open-mailaccount-setup-window'),
      openUrlInSystemBrowser: request('open-url-in-system-browser'),
      showToastInMain: request('show-toast-in-main'),
      createNewMailbox: request('create-new-mailbox'),
      getOSLocale: request('app:get-locale'),
    },
  }
}

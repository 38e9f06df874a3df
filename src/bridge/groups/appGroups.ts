import type { Calls } from '../calls.ts'

/** The page's access to the settings; the main process decides over the keys. */
export function storeGroup({ request }: Calls) {
  return {
    get: request('store-get'),
    set: request('store-set'),
  }
}

export function updatesGroup({ request, directSubscription }: Calls) {
  return {
    check: request('updates:check'),
    download: request('updates:download'),
    install: request('updates:install'),
    getState: request('updates:get-state'),
    dismiss: request('updates:dismiss'),
    onState: directSubscription('updates:state'),
  }
}

export function windowGroup(
  { request, message, directSubscription }: Calls,
  pathOfFile: (file: File) => Promise<string>,
) {
  const modalOverlay = directSubscription('modal-overlay')
  const needsAccountSetup = directSubscription('needs-account-setup')
  const saveForQuit = directSubscription('compose:save-for-quit')
  const savedForQuit = message('compose:save-for-quit:done')

  return {
    openSettingsWindow: request('open-settings-window'),
    openMailAccountSetupWindow: request('open-mailaccount-setup-window'),
    openUrlInSystemBrowser: request('open-url-in-system-browser'),
    showToastInMain: request('show-toast-in-main'),
    getOSLocale: request('app:get-locale'),
    restartApp: request('app:restart'),

    /** True while a modal window covers this one. */
    onModalOverlay(callback: (isCovered: boolean) => void): void {
      modalOverlay(callback)
    },

    /** The first-run wizard that this window showed is done, and there is no account yet. */
    onNeedsAccountSetup(callback: () => void): void {
      needsAccountSetup(callback)
    },

    /** The app is about to end: `save` answers whether everything is saved. */
    onSaveForQuit(save: () => unknown) {
      return saveForQuit(async ({ requestId }) => {
        let saved = false
        try {
          saved = Boolean(await save())
        } catch {
          // Not saved; the page has told its user why.
        }
        savedForQuit({ requestId, saved })
      })
    },

    /** Where a file that the user dropped or picked lies; the empty text when it lies nowhere. */
    async getPathForFile(file: File): Promise<string> {
      try {
        return (await pathOfFile(file)) || ''
      } catch {
        return ''
      }
    },
  }
}

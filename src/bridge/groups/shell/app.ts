import type { Calls } from '../../calls.ts'

export function appBridge(calls: Calls, pathOfFile: (file: File) => Promise<string>) {
  calls.allow(
    'app:get-build-offers',
    'app:get-launch-at-startup',
    'app:is-default-mail-client',
    'app:set-default-mail-client',
    'app:set-launch-at-startup',
    'import-export:take-request',
    'import-export-requested',
    'logging:get-path',
    'logging:open-folder',
    'logging:update-level',
    'main-window:first-paint',
    'shortcuts-settings-changed',
    'trigger-iframe-copy',
  )
  return { updates: updatesGroup(calls), windowAPI: windowGroup(calls, pathOfFile) }
}

function updatesGroup({ request, subscription }: Calls) {
  return {
    check: request('updates:check'),
    download: request('updates:download'),
    install: request('updates:install'),
    getState: request('updates:get-state'),
    dismiss: request('updates:dismiss'),
    onState: subscription('updates:state'),
  }
}

function windowGroup({ request, message, subscription }: Calls, pathOfFile: (file: File) => Promise<string>) {
  const modalOverlay = subscription('modal-overlay')
  const needsAccountSetup = subscription('needs-account-setup')
  const saveForQuit = subscription('compose:save-for-quit')
  const savedForQuit = message('compose:save-for-quit:done')

  return {
    restartApp: request('app:restart'),

    /** True while a modal window covers this one. */
    onModalOverlay(callback: (isCovered: boolean) => void): void {
      modalOverlay(callback)
    },

    /** The first-run wizard that this window showed is done, and there is no account yet. */
    onNeedsAccountSetup(callback: () => void): void {
      needsAccountSetup(callback)
    },

    /** The app is about to end: `save` returns whether everything is saved. With `mayStay` the app goes on if it is not. */
    onSaveForQuit(save: (mayStay: boolean) => unknown) {
      return saveForQuit(async ({ requestId, mayStay }) => {
        let saved = false
        try {
          saved = Boolean(await save(mayStay === true))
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

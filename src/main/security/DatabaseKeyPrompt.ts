import { t } from '#main/i18n/mainI18n.ts'
import { staticWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { appearance } from '#platform/appearance.ts'
import { channels } from '#platform/channels.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { AppWindow, RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { buildKeyPromptPage } from './databaseKeyPromptPage.ts'
import { allowIpcSender } from './guards/IpcSenderGuard.ts'

const SUBMIT = 'dbkey-prompt:submit'
const CANCEL = 'dbkey-prompt:cancel'

interface KeyPrompt {
  intro?: string
  /** What did not open the data the last time, to be put right. */
  typed?: string
  /** The window that asks. With it the prompt closes. */
  parent?: AppWindow
}

/**
 * Asks for the recovery key in a small window of its own. Returns the text exactly as
 * it was typed, or null when the user cancels or closes the window. One at a time.
 */
export function promptForDatabaseKey({ intro, typed = '', parent }: KeyPrompt = {}): Promise<string | null> {
  const window = windows.create({
    width: 520,
    height: 320,
    title: t('dialog.orphanedDb.keyPrompt.title'),
    resizable: false,
    parent,
    modal: parent !== undefined,
    backgroundColor: appearance.isDark() ? '#171717' : '#ffffff',
    page: staticWindowWebPreferences({ bridge: 'key-prompt' }),
  })
  const page = buildKeyPromptPage({
    title: t('dialog.orphanedDb.keyPrompt.title'),
    intro: intro ?? t('dialog.orphanedDb.keyPrompt.intro'),
    placeholder: t('dialog.orphanedDb.keyPrompt.placeholder'),
    typed,
    cancel: t('dialog.orphanedDb.keyPrompt.cancel'),
    unlock: t('dialog.orphanedDb.keyPrompt.unlock'),
  })
  const loaded = window.loadHTML(page)
  allowIpcSender(window.page, { channels: [SUBMIT, CANCEL], urls: [window.page.getURL()] })

  return new Promise(resolve => {
    let isSettled = false
    const finish = (value: string | null) => {
      console.info('[dbkey-prompt] finish called, value present:', value !== null)
      if (isSettled) return
      isSettled = true
      channels.removeHandler(SUBMIT)
      channels.removeHandler(CANCEL)
      // At once, or the next question would be asked over a window that is closing.
      window.destroy()
      resolve(value)
    }
    // An earlier prompt that is still open loses its answers to this one.
    channels.removeHandler(SUBMIT)
    channels.removeHandler(CANCEL)
    channels.handle(SUBMIT, (_event: RequestEvent, key: string) => {
      console.info('[dbkey-prompt] submit IPC received')
      finish(key)
    })
    channels.handle(CANCEL, () => {
      console.info('[dbkey-prompt] cancel IPC received')
      finish(null)
    })
    window.once('closed', () => {
      console.info('[dbkey-prompt] window closed event')
      finish(null)
    })
    window.page.on('console-message', text => {
      if (!text.startsWith('[dbkey-prompt renderer]')) return
      console.info(`[dbkey-prompt renderer console] ${text.slice(0, 300)}`)
    })
    window.page.on('bridge-failed', reason => {
      console.error('[dbkey-prompt] The bridge script failed to load:', reason)
    })
    loaded.catch(() => finish(null))
  })
}

export async function tellOfInvalidKey(parent: AppWindow | null = null): Promise<void> {
  await dialogs.showMessage(parent, {
    type: 'error',
    title: t('dialog.orphanedDb.invalidKey.title'),
    message: t('dialog.orphanedDb.invalidKey.message'),
    detail: t('dialog.orphanedDb.invalidKey.detail'),
    buttons: [t('dialog.orphanedDb.invalidKey.ok')],
  })
}

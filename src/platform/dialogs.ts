/*
 * Puts questions to the user on pages of the app, and leaves the choice of files to the dialogs of
 * the system. A question goes through ask, which looks for a page that can show it; a choice of
 * files gets its starting folder from startFor and its outcome checked by chosen. The last
 * folders, the test for refusing files and the callback for a missing dialog are shared by all
 * calls and can be replaced at run time.
 */
import { existsSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { appEvents, pathOf } from './browser/appState.ts'
import { windowBrowser } from './browser/browsers.ts'
import type { PageTarget } from './browser/pageTarget.ts'
import type { ShellPage } from './browser/shellPage.ts'
import { showErrorBox } from './errorBox.ts'
import { NoFileDialog, showOpenDialog, showSaveDialog } from './fileDialogs.ts'
import type { MessageBox } from './page/reports.ts'
import type { AppWindow, Dialogs, Memory } from './types.ts'
import { frontOf, windows } from './windows.ts'

type MessageOptions = Parameters<Dialogs['showMessage']>[1]

let refusesFiles = () => false
let tellOfNone = () => {}
let lastFolders: Memory = new Map()

export const dialogs: Dialogs = {
  async showMessage(parent, options) {
    const box = describe(options)
    // A window that closes while it asks has answered like its user would by leaving.
    return { response: await ask(parent, box, options.title).catch(() => box.cancelId) }
  },
  showErrorBox,
  async showOpen(options) {
    const { directory, filters = [] } = options
    const isPicture = filters.some(({ extensions }) => extensions.includes('png'))
    // Choosing a folder shares its memory with saving, whatever the filters say. Otherwise a
    // filter that includes png makes it a choice of pictures.
    const kind = directory ? 'lastSaveFolder' : isPicture ? 'lastPictureFolder' : 'lastOpenFolder'
    const paths = await chosen(showOpenDialog({ ...options, defaultPath: startFor(kind, options) }))
    // Only the first path counts. A cancelled or refused choice is null and leaves the memory as
    // it was.
    if (paths?.[0]) lastFolders.set(kind, directory ? paths[0] : dirname(paths[0]))
    return paths
  },
  async showSave(options) {
    const path = await chosen(
      showSaveDialog({ ...options, defaultPath: startFor('lastSaveFolder', options) }),
    )
    if (path) lastFolders.set('lastSaveFolder', dirname(path))
    return path
  },
  serveFileFields(title) {
    // Windows that exist already are not served. The title is asked for anew at each dialog, so it
    // can change in between.
    appEvents.on('window-created', window => {
      const page = window.page as ShellPage
      page.onFileField = wish => dialogs.showOpen({ ...wish, title: title() })
    })
  },
  refuseFilesWhile(test) {
    refusesFiles = test
  },
  whenFileDialogIsMissing(tell) {
    tellOfNone = tell
  },
  keepLastFoldersIn(memory) {
    // Folders remembered until now stay behind in the old map.
    lastFolders = memory
  },
}

/** Left alone, a system's dialog may begin with a list of recent files that is empty. */
function startFor(kind: string, { defaultPath = '' }: { defaultPath?: string }): string {
  if (isAbsolute(defaultPath)) return defaultPath
  const usual = pathOf(kind === 'lastPictureFolder' ? 'pictures' : 'downloads')
  // A remembered folder that is gone, or none at all, gives way to the usual one, and that to the
  // home folder. With /data/mail remembered, "next.eml" becomes /data/mail/next.eml; without a
  // name the folder itself is the result.
  const folder = [String(lastFolders.get(kind) ?? ''), usual].find(existsSync) ?? pathOf('home')
  return join(folder, defaultPath)
}

async function chosen<Choice>(choice: Promise<Choice | null>): Promise<Choice | null> {
  const files = await choice.catch(error => {
    if (!(error instanceof NoFileDialog)) throw error
    tellOfNone()
    return null
  })
  // Tested after the choice, as the answer may have changed while the dialog was open.
  return refusesFiles() ? null : files
}

function describe(options: MessageOptions): MessageBox {
  // An empty list counts as none, so there is a button to press. The last button is the one for
  // leaving unless cancelId is given: with Delete and Keep it is 1.
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  return {
    type: options.type ?? 'none',
    message: options.message,
    detail: options.detail ?? '',
    buttons,
    defaultId: options.defaultId ?? 0,
    cancelId: options.cancelId ?? buttons.length - 1,
  }
}

/** Questions stand over a page. Before there is any, the blank first window asks them. */
async function ask(parent: AppWindow | null, box: MessageBox, title = 'Pendravell'): Promise<number> {
  const isOpen = parent !== null && !parent.isDestroyed()
  const asking = isOpen ? parent : (windows.focused() ?? windows.all().find(one => one.isVisible()))
  if (asking) {
    const window = frontOf(asking)
    window.focus()
    return (window.page as ShellPage).callShell('showMessageBox', box)
  }
  await windowBrowser.start()
  const first = windowBrowser.untakenWindow
  if (first) return askFirstWindow(first, box)

  const own = windows.create({ width: 480, height: 320, title, resizable: false })
  // Without this, closing the window by hand could leave the question pending for good. The
  // rejection reaches showMessage, which answers with cancelId. When destroy closes the window
  // after an answer, the race is already settled and the late rejection has no effect.
  const closed = new Promise<never>((_, reject) => own.once('closed', () => reject(new Error('Closed'))))
  const answered = own
    .loadHTML('<!doctype html>')
    .then(() => (own.page as ShellPage).callShell('showMessageBox', box))
  try {
    return await Promise.race([answered, closed])
  } finally {
    own.destroy()
  }
}

/** Again when its page ends, which is then loaded anew: the app can't go on without the answer. */
async function askFirstWindow(first: PageTarget, box: MessageBox): Promise<number> {
  try {
    return await first.callShell('showMessageBox', box)
  } catch (error) {
    // Told apart by the text of the error alone; any other failure goes up to showMessage and ends
    // as cancelId. The number of repeats has no limit.
    if (!/crashed/.test(String(error))) throw error
    console.warn('A question is asked again, as its page has ended')
    return askFirstWindow(first, box)
  }
}

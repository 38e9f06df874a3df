import { appEvents } from './browser/appState.ts'
import { quit } from './browser/lifecycle.ts'
import type { ShellPage } from './browser/shellPage.ts'
import type { MenuEntry, MenuPlace } from './page/reports.ts'
import type { AppWindow, KeyInput, MenuItem, MenuRole, Menus } from './types.ts'

const isMac = process.platform === 'darwin'

/** What a role does, in the window where the menu was opened. */
const ROLES: Partial<Record<MenuRole, (window: AppWindow) => void>> = {
  undo: ({ page }) => page.edit('undo'),
  redo: ({ page }) => page.edit('redo'),
  cut: ({ page }) => page.edit('cut'),
  copy: ({ page }) => page.edit('copy'),
  paste: ({ page }) => page.edit('paste'),
  pasteAndMatchStyle: ({ page }) => page.edit('pasteAsPlainText'),
  delete: ({ page }) => page.edit('delete'),
  selectAll: ({ page }) => page.edit('selectAll'),
  reload: ({ page }) => page.reload(),
  toggleDevTools: ({ page }) => page.openDevTools(),
  resetZoom: window => zoom(window, () => 0),
  zoomIn: window => zoom(window, level => level + 1),
  zoomOut: window => zoom(window, level => level - 1),
  togglefullscreen: window => window.setFullScreen(!window.isFullScreen()),
  minimize: window => window.minimize(),
  zoom: window => (window.isMaximized() ? window.unmaximize() : window.maximize()),
  close: window => window.close(),
  front: window => window.focus(),
  quit: () => quit(),
}

/** The browser does these by itself when their keys are pressed. */
const EDIT_ACCELERATORS: Partial<Record<MenuRole, string>> = {
  undo: 'CmdOrCtrl+Z',
  redo: isMac ? 'Cmd+Shift+Z' : 'Ctrl+Y',
  cut: 'CmdOrCtrl+X',
  copy: 'CmdOrCtrl+C',
  paste: 'CmdOrCtrl+V',
  pasteAndMatchStyle: 'CmdOrCtrl+Shift+V',
  selectAll: 'CmdOrCtrl+A',
}

const ROLE_ACCELERATORS: Partial<Record<MenuRole, string>> = {
  reload: 'CmdOrCtrl+R',
  toggleDevTools: isMac ? 'Cmd+Alt+I' : 'Ctrl+Shift+I',
  resetZoom: 'CmdOrCtrl+0',
  zoomIn: 'CmdOrCtrl+Plus',
  zoomOut: 'CmdOrCtrl+-',
  togglefullscreen: isMac ? 'Ctrl+Cmd+F' : 'F11',
  minimize: 'CmdOrCtrl+M',
  close: 'CmdOrCtrl+W',
  quit: 'CmdOrCtrl+Q',
}

const zoomLevels = new WeakMap<AppWindow, number>()
let applicationMenu: MenuItem[] = []

export const menus: Menus = {
  setApplicationMenu(items) {
    applicationMenu = items ?? []
  },
  async popup(window, items, at) {
    await show(window as AppWindow & { page: ShellPage }, items, at)
  },
}

/** Gives every window the application menu and its keys; part of starting the app. */
export function attachApplicationMenu(): void {
  appEvents.on('window-created', window => {
    const page = window.page as ShellPage
    page.onApplicationMenu = () => {
      if (applicationMenu.length) void show({ ...window, page }, applicationMenu, 'application')
    }
    page.onUnusedKey = input => findByKey(applicationMenu, input)?.click?.(window)
  })
}

import { appEvents } from './browser/appState.ts'
import { quit } from './browser/lifecycle.ts'
import type { ShellPage } from './browser/shellPage.ts'
import type { MenuEntry, MenuPlace } from './page/reports.ts'
import type { AppWindow, KeyInput, Memory, MenuItem, MenuRole, Menus } from './types.ts'
import { windows } from './windows.ts'

const isMac = process.platform === 'darwin'
const ZOOM_STEP = 1.2
const MAX_ZOOM_LEVEL = 9
/** Of smaller letters than with 70 % nobody could find the way back. */
const MIN_ZOOM_LEVEL = -2

interface Role {
  /** Shown when the item has no label of its own. */
  label: string
  accelerator?: string
  /** The browser does it by itself when its key is pressed. */
  isEditing?: boolean
  run(window: AppWindow): void
}

/** What a role does, in the window where the menu was opened. */
const ROLES: Record<MenuRole, Role> = {
  undo: editing('Undo', 'CmdOrCtrl+Z', 'undo'),
  redo: editing('Redo', isMac ? 'Cmd+Shift+Z' : 'Ctrl+Y', 'redo'),
  cut: editing('Cut', 'CmdOrCtrl+X', 'cut'),
  copy: editing('Copy', 'CmdOrCtrl+C', 'copy'),
  paste: editing('Paste', 'CmdOrCtrl+V', 'paste'),
  pasteAndMatchStyle: editing('Paste and Match Style', 'CmdOrCtrl+Shift+V', 'pasteAsPlainText'),
  delete: editing('Delete', undefined, 'delete'),
  selectAll: editing('Select All', 'CmdOrCtrl+A', 'selectAll'),
  reload: { label: 'Reload', accelerator: 'CmdOrCtrl+R', run: ({ page }) => page.reload() },
  toggleDevTools: {
    label: 'Toggle Developer Tools',
    accelerator: isMac ? 'Cmd+Alt+I' : 'Ctrl+Shift+I',
    run: ({ page }) => page.openDevTools(),
  },
  resetZoom: { label: 'Actual Size', accelerator: 'CmdOrCtrl+0', run: () => zoomTo(0) },
  zoomIn: {
    label: 'Zoom In',
    accelerator: 'CmdOrCtrl+Plus',
    run: () => zoomTo(zoomLevel() + 1),
  },
  zoomOut: { label: 'Zoom Out', accelerator: 'CmdOrCtrl+-', run: () => zoomTo(zoomLevel() - 1) },
  togglefullscreen: {
    label: 'Toggle Full Screen',
    accelerator: isMac ? 'Ctrl+Cmd+F' : 'F11',
    run: window => window.setFullScreen(!window.isFullScreen()),
  },
  minimize: { label: 'Minimize', accelerator: 'CmdOrCtrl+M', run: window => window.minimize() },
  zoom: { label: 'Zoom', run: window => (window.isMaximized() ? window.unmaximize() : window.maximize()) },
  close: { label: 'Close Window', accelerator: 'CmdOrCtrl+W', run: window => window.close() },
  front: { label: 'Bring to Front', run: window => window.focus() },
  quit: { label: isMac ? 'Quit Pendravell' : 'Quit', accelerator: 'CmdOrCtrl+Q', run: () => quit() },
}

const MODIFIERS = ['Ctrl', 'Alt', 'Shift', 'Cmd']
const MAC_SYMBOLS: Record<string, string> = { Ctrl: '⌃', Alt: '⌥', Shift: '⇧', Cmd: '⌘' }

/** What works in a modal window, which has no application menu. */
const MODAL_KEYS: MenuItem[] = [
  { role: 'resetZoom' },
  { role: 'zoomIn' },
  { role: 'zoomOut' },
  { role: 'quit' },
]

/** Holds the zoom, the same for all windows and the next start: who needs larger letters needs them there, too. */
let memory: Memory = new Map()
const zoomLevel = () => Math.max(MIN_ZOOM_LEVEL, Number(memory.get('zoomLevel')) || 0)
let nameKeys = (keys: string) => keys
let applicationMenu: (window: AppWindow) => MenuItem[] = () => []

export const menus: Menus = {
  setApplicationMenu(build) {
    applicationMenu = build
  },
  setKeyNames(name) {
    nameKeys = name
  },
  popup: (window, items) => show(window, items, (window.page as ShellPage).pointer),
  close: window => void (window.page as ShellPage).callShell('closeMenu').catch(() => {}),
}

/** Gives every window the application menu and its keys; part of starting the app. */
export function attachApplicationMenu(keptIn: Memory = memory): void {
  memory = keptIn
  appEvents.on('window-created', window => {
    if (zoomLevel() !== 0) applyZoom(window)
    const page = window.page as ShellPage
    const hasMenu = !window.modal || isMac
    if (hasMenu) page.onApplicationMenu = () => void show(window, applicationMenu(window), 'application')
    page.onUnusedKey = input => {
      if (matches('F10', input)) return page.onApplicationMenu()
      const item = findByKey(hasMenu ? applicationMenu(window) : MODAL_KEYS, input)
      if (item) run(item, window)
    }
  })
}

async function show(window: AppWindow, items: MenuItem[], place: MenuPlace): Promise<void> {
  const shown: MenuItem[] = []
  const entries = describe(items, shown)
  if (entries.length === 0) return
  // A page that goes away takes its menu with it.
  const chosen = await (window.page as ShellPage).callShell('showMenu', entries, place).catch(() => null)
  const item = chosen === null ? undefined : shown[chosen]
  if (item) run(item, window)
}

function run(item: MenuItem, window: AppWindow): void {
  if (item.click) item.click(window)
  else if (item.role) ROLES[item.role].run(window)
}

/** Leaves out what is invisible, and separators with nothing to separate. */
function describe(items: MenuItem[], shown: MenuItem[]): MenuEntry[] {
  const entries: MenuEntry[] = []
  for (const item of items) {
    const role = item.role && ROLES[item.role]
    if (item.visible === false) continue
    const type = item.type ?? (item.submenu ? 'submenu' : 'normal')
    if (type === 'separator' && (entries.length === 0 || entries.at(-1)?.type === 'separator')) continue
    entries.push({
      id: shown.push(item) - 1,
      type,
      label: item.label ?? role?.label ?? '',
      enabled: item.enabled !== false,
      checked: item.checked === true,
      accelerator: displayAccelerator(item.accelerator ?? role?.accelerator),
      icon: item.icon ?? null,
      submenu: item.submenu ? describe(item.submenu, shown) : [],
    })
  }
  if (entries.at(-1)?.type === 'separator') entries.pop()
  return entries
}

function editing(
  label: string,
  accelerator: string | undefined,
  command: Parameters<AppWindow['page']['edit']>[0],
): Role {
  return { label, accelerator, isEditing: true, run: ({ page }) => page.edit(command) }
}

function zoomTo(level: number): void {
  memory.set('zoomLevel', Math.max(MIN_ZOOM_LEVEL, Math.min(MAX_ZOOM_LEVEL, level)))
  windows.all().forEach(applyZoom)
}

/** What is printed keeps its size. */
function applyZoom({ page }: AppWindow): void {
  if ((page as ShellPage).preferences.bridge === 'app') page.setZoomFactor(ZOOM_STEP ** zoomLevel())
}

// ── Accelerators ──

/** Splits "CmdOrCtrl+Shift+N" into its modifiers as this platform has them, and the key. */
function parseAccelerator(text: string): { modifiers: string[]; key: string } {
  const parts = text.split('+')
  const key = parts.pop() ?? ''
  const names = parts.map(part => {
    if (/^(CmdOrCtrl|CommandOrControl)$/i.test(part)) return isMac ? 'Cmd' : 'Ctrl'
    if (/^(Cmd|Command|Super|Meta)$/i.test(part)) return 'Cmd'
    if (/^(Ctrl|Control)$/i.test(part)) return 'Ctrl'
    return /^(Alt|Option)$/i.test(part) ? 'Alt' : part
  })
  return { modifiers: MODIFIERS.filter(modifier => names.includes(modifier)), key }
}

function displayAccelerator(text: string | undefined): string {
  if (!text) return ''
  const { modifiers, key } = parseAccelerator(text)
  const shownKey = key === 'Plus' ? '+' : key
  if (isMac) return modifiers.map(modifier => MAC_SYMBOLS[modifier]).join('') + shownKey
  return nameKeys([...modifiers, shownKey].join('+'))
}

/** The enabled item that a key stands for. */
function findByKey(items: MenuItem[], input: KeyInput): MenuItem | null {
  for (const item of items) {
    if (item.visible === false || item.enabled === false) continue
    const role = item.role && ROLES[item.role]
    const accelerator = item.accelerator ?? role?.accelerator
    if (accelerator && !role?.isEditing && matches(accelerator, input)) return item
    const found = item.submenu ? findByKey(item.submenu, input) : null
    if (found) return found
  }
  return null
}

function matches(accelerator: string, input: KeyInput): boolean {
  const { modifiers, key } = parseAccelerator(accelerator)
  const pressed = { Ctrl: input.control, Alt: input.alt, Shift: input.shift, Cmd: input.meta }
  // Many layouts have the plus sign only with Shift, and Ctrl+= is meant as well.
  if (key === 'Plus') {
    return ['+', '='].includes(input.key) && sameModifiers(modifiers, { ...pressed, Shift: false })
  }
  return sameModifiers(modifiers, pressed) && nameOfKey(input) === key.toLowerCase()
}

function sameModifiers(wanted: string[], pressed: Record<string, boolean>): boolean {
  return MODIFIERS.every(modifier => wanted.includes(modifier) === pressed[modifier])
}

/** Letters go by their place on the keyboard where the layout or Alt turns them into something else. */
function nameOfKey({ key, code }: KeyInput): string {
  const isPlain = /^[\x21-\x7e]+$/.test(key)
  return (isPlain ? key : code.replace(/^(Key|Digit)/, '')).toLowerCase()
}

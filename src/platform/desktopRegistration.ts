import { existsSync, mkdirSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { findAppFolder } from './browser/appFolder.ts'
import { waylandWindowClass } from './browser/browsers.ts'
import { linuxConfigFolder } from './browser/userFolders.ts'
import { hasSessionBus, sessionBus, Typed } from './dbus.ts'
import { scriptedSystem } from './systems/system.ts'

/** Under this name the desktop knows the app, its windows and its notifications. */
export const DESKTOP_ID = 'pendravell'

const ENTRY_NAME = `${DESKTOP_ID}.desktop`
const DEFAULTS = '[Default Applications]'

// ── Addresses that the app opens ──

export function setAsDefaultProtocolClient(scheme: string): boolean {
  const offers = scriptedSystem()?.schemes
  return change(() => {
    if (offers) return offers.offer(scheme, startWords())
    const schemes = new Set([...offeredSchemes(), scheme])
    writeEntry(entryPath(), appEntry(schemes))
    if (isOnPlasmaWayland()) writeEntry(iconEntryPath(), [`Exec=${startCommand()}`, 'NoDisplay=true'])
    writeDefault(scheme, ENTRY_NAME)
  })
}

/** The system then falls back to another program that offers itself. */
export function removeAsDefaultProtocolClient(scheme: string): boolean {
  const offers = scriptedSystem()?.schemes
  return change(() => {
    if (offers) return offers.withdraw(scheme)
    const schemes = new Set(offeredSchemes())
    schemes.delete(scheme)
    writeEntry(entryPath(), appEntry(schemes))
    if (isDefaultProtocolClient(scheme)) writeDefault(scheme, null)
  })
}

export function isDefaultProtocolClient(scheme: string): boolean {
  const system = scriptedSystem()
  return system ? (system.schemes?.isChosen(scheme) ?? false) : readDefault(scheme) === ENTRY_NAME
}

// ── Launch at login ──

export function getLaunchAtLogin(): boolean {
  const system = scriptedSystem()
  if (system) return system.launchesAtLogin()
  const entry = read(autostartPath())
  // A desktop's own settings switch an entry off without removing it.
  return entry !== '' && !/^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(entry)
}

export function setLaunchAtLogin(enabled: boolean): void {
  const system = scriptedSystem()
  if (system) system.launchAtLogin(enabled ? startWords() : null)
  else if (enabled) writeEntry(autostartPath(), [`Exec=${startCommand()}`])
  else rmSync(autostartPath(), { force: true })
}

/** Once the app's folder has moved, what starts it at the login leads nowhere. */
export function renewLaunchAtLogin(): void {
  // What the user has changed in a desktop file stays.
  const isLost = scriptedSystem() || !existsSync(/^Icon=(.*)$/m.exec(read(autostartPath()))?.[1] ?? '/')
  if (isLost && getLaunchAtLogin()) setLaunchAtLogin(true)
}

// ── The number on the app's icon ──

/** Docks and taskbars that can show the number listen for it; whether one does is not known. */
export function setBadgeCount(count: number): boolean {
  if (!hasSessionBus()) return false
  sessionBus
    .emit({
      path: '/',
      interface: 'com.canonical.Unity.LauncherEntry',
      member: 'Update',
      signature: 'sa{sv}',
      body: [
        `application://${ENTRY_NAME}`,
        { count: new Typed('x', BigInt(count)), 'count-visible': new Typed('b', count > 0) },
      ],
    })
    .catch(error => console.warn('The badge could not be set:', (error as Error).message))
  return true
}

// ── Desktop files ──

const dataFolder = () => process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
const entryPath = () => join(dataFolder(), 'applications', ENTRY_NAME)
/** KDE takes the icon of a window from the entry that has the name of its class, and looks into no other. */
const iconEntryPath = () => join(dataFolder(), 'applications', `${waylandWindowClass()}.desktop`)
const isOnPlasmaWayland = () =>
  Boolean(process.env.WAYLAND_DISPLAY) && /KDE/.test(process.env.XDG_CURRENT_DESKTOP ?? '')
const autostartPath = () => join(linuxConfigFolder(), 'autostart', ENTRY_NAME)
const defaultsPath = () => join(linuxConfigFolder(), 'mimeapps.list')

function change(work: () => void): boolean {
  // There only an application bundle can be registered.
  if (process.platform === 'darwin') return false
  try {
    work()
    return true
  } catch (error) {
    console.warn('The desktop does not take the registration:', error)
    return false
  }
}

function offeredSchemes(): string[] {
  return [...read(entryPath()).matchAll(/x-scheme-handler\/([^;\s]+)/g)].map(([, scheme]) => scheme!)
}

function appEntry(schemes: Set<string>): string[] {
  const types = [...schemes].map(scheme => `x-scheme-handler/${scheme};`).join('')
  return [
    `Exec=${startCommand()} %u`,
    `StartupWMClass=${process.env.WAYLAND_DISPLAY ? waylandWindowClass() : DESKTOP_ID}`,
    'Categories=Network;Email;',
    `MimeType=${types}`,
  ]
}

function writeEntry(path: string, lines: string[]): void {
  const icon = join(findAppFolder(), 'src', 'pages', 'icon.svg')
  const entry = ['[Desktop Entry]', 'Type=Application', 'Name=Pendravell', `Icon=${icon}`, ...lines]
  write(path, `${entry.join('\n')}\n`)
}

/** How this process was started. */
const startWords = () => [process.execPath, ...process.execArgv, process.argv[1]!]

/** In the quoting of desktop files, and only where it is needed: without a desktop, xdg-open takes quotes for a part of the name. */
function startCommand(): string {
  return startWords()
    .map(word =>
      /^[\w@+=:,./-]+$/.test(word) ? word : `"${word.replace(/["`$\\]/g, '\\\\$&').replaceAll('%', '%%')}"`,
    )
    .join(' ')
}

/** The user's own choices of programs, one line for each type. */
function readDefault(scheme: string): string | undefined {
  const { lines, start, end } = defaultsSection()
  const line = lines.slice(start, end).find(line => line.startsWith(`x-scheme-handler/${scheme}=`))
  return line?.split('=')[1]?.split(';')[0]?.trim()
}

function writeDefault(scheme: string, entry: string | null): void {
  const { lines, start, end } = defaultsSection()
  const key = `x-scheme-handler/${scheme}=`
  const others = lines.slice(start, end).filter(line => !line.startsWith(key))
  const chosen = entry ? [key + entry] : []
  const header = start === 0 ? [DEFAULTS] : []
  write(
    defaultsPath(),
    [...lines.slice(0, start), ...header, ...chosen, ...others, ...lines.slice(end)].join('\n'),
  )
}

function defaultsSection(): { lines: string[]; start: number; end: number } {
  const lines = read(defaultsPath()).split('\n')
  const start = lines.indexOf(DEFAULTS) + 1
  if (start === 0) return { lines, start, end: 0 }
  const next = lines.findIndex((line, index) => index >= start && line.startsWith('['))
  return { lines, start, end: next < 0 ? lines.length : next }
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  // Some users keep these files elsewhere, with a link here.
  const file = existsSync(path) ? realpathSync(path) : path
  // In place, a full disk would cost the user's choices for all other programs.
  writeFileSync(`${file}.new`, text)
  renameSync(`${file}.new`, file)
}

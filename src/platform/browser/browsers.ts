import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { FirstWindow } from '../types.ts'
import { pathOf } from './appState.ts'
import { BROWSER_VARIABLE, findBrowser, isSnap } from './findBrowser.ts'
import { folderDigest } from './folderDigest.ts'
import { BrowserHost } from './host.ts'
import { type LaunchOptions, NoWindowsError } from './launch.ts'
import { answerPageRequest } from './requestGate.ts'
import { browserSwitches, commandLine } from './switches.ts'

let first: FirstWindow = {}

export function describeFirstWindow(look: FirstWindow): void {
  first = look
}

/** The browser keeps the window's last place under what stands before the question mark, whatever the theme. */
const START_PATH = 'text/html;Pendravell'
const BACKGROUND = encodeURIComponent('light-dark(#ffffff, #171717)')
const MAXIMIZED = { left: 0, top: 0, right: 1200, bottom: 700, maximized: true }

/** What a Wayland desktop knows the windows by. The browser makes it from its own name, that address and its profile. */
export function waylandWindowClass(): string {
  const family = /edge|brave|vivaldi/.exec(basename(findBrowser() ?? ''))?.[0] ?? 'chrome'
  return `${family === 'edge' ? 'msedge' : family}-_${START_PATH.replace('/', '_')}-Default`
}

/** Draws the app's windows. */
export const windowBrowser = createHost(() => ({
  ...describeLaunch('browser'),
  startPage:
    `data:${START_PATH}?,<title>Pendravell</title>` +
    `<style>html{color-scheme:${first.theme ?? 'light dark'};background:${BACKGROUND}}</style>`,
  isDarkened: first.theme === 'dark' && first.isSystemLight === true,
  defaults: first.beginsMaximized
    ? { browser: { app_window_placement: { [`_${START_PATH}`]: MAXIMIZED } } }
    : {},
}))

/** Draws what nobody sees: documents to be printed into a file. */
export const offscreenBrowser = createHost(() => {
  const options = describeLaunch('browser-offscreen')
  return { ...options, switches: [...options.switches, '--headless'] }
})

function createHost(describe: () => LaunchOptions): BrowserHost {
  const host = new BrowserHost(describe)
  host.on('request', answerPageRequest)
  return host
}

function describeLaunch(folder: string): LaunchOptions {
  const program = findBrowser()
  if (!program) {
    throw new NoWindowsError(
      process.env[BROWSER_VARIABLE]
        ? `${BROWSER_VARIABLE} names no program: ${process.env[BROWSER_VARIABLE]}`
        : 'Pendravell draws its windows with a browser of the Chromium family, such as Chromium, Chrome or Edge, ' +
            'and found none. Install one, or name its program in the environment variable ' +
            `${BROWSER_VARIABLE}.`,
    )
  }
  if (!hasDisplay()) {
    throw new NoWindowsError('There is no display: neither DISPLAY nor WAYLAND_DISPLAY is set.')
  }
  return { program, profile: join(profilesFolder(program), folder), switches: browserSwitches() }
}

function profilesFolder(program: string): string {
  const userData = pathOf('userData')
  if (process.platform !== 'linux' || !isSnap(program)) return userData
  const name = folderDigest(userData).slice(0, 16)
  return join(homedir(), 'snap/chromium/common/pendravell', name)
}

function hasDisplay(): boolean {
  if (process.platform !== 'linux' || commandLine.has('headless')) return true
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

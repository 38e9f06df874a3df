import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { appearance } from './appearance.ts'
import { findAppFolder, isBundled } from './browser/appFolder.ts'
import { appEvents, pathOf, setUserData } from './browser/appState.ts'
import { describeFirstWindow, windowBrowser } from './browser/browsers.ts'
import { findBrowser } from './browser/findBrowser.ts'
import { exit, leaveWithoutWindows, quit } from './browser/lifecycle.ts'
import type { PageTarget } from './browser/pageTarget.ts'
import { commandLine } from './browser/switches.ts'
import * as registration from './desktopRegistration.ts'
import { readDisplays } from './displays.ts'
import { refuseStarts, requestSingleInstance } from './singleInstance.ts'
import { systemLocale } from './systemLocale.ts'
import type { App } from './types.ts'

const appPath = findAppFolder()
const { version } = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8')) as { version: string }
const ready = Promise.withResolvers<void>()

export const app: App = {
  on: (event, listener) => appEvents.on(event, listener),
  once: (event, listener) => appEvents.once(event, listener),
  name: 'Pendravell',
  version,
  isPackaged: isBundled,
  appPath,
  getPath: pathOf,
  setPath: (_, path) => setUserData(path),
  getLocale: systemLocale,
  async readBrowserVersion() {
    const { product } = await windowBrowser.targets[0]!.connection.call<{ product: string }>(
      'Browser.getVersion',
    )
    return `${basename(findBrowser() ?? '')} (${product})`
  },
  commandLine,

  startBrowser(firstWindow = {}) {
    describeFirstWindow(firstWindow)
    startFirstWindow().then(ready.resolve, error => leaveWithoutWindows((error as Error).message))
  },
  whenReady: () => ready.promise,
  quit: () => quit(),
  exit,
  relaunch({ args = process.argv.slice(2) } = {}) {
    // Only the last moment of this process is late enough: the new one must find the profile free.
    process.once('exit', () => {
      const script = process.argv.slice(1, 2)
      spawn(process.execPath, [...process.execArgv, ...script, ...args], {
        detached: true,
        stdio: 'ignore',
        windowsHide: true,
      }).unref()
    })
  },

  requestSingleInstanceLock() {
    return requestSingleInstance(pathOf('userData'), (argv, workingDirectory) => {
      appEvents.emit('second-instance', argv, workingDirectory)
    })
  },
  refuseStarts,
  setAsDefaultProtocolClient: registration.setAsDefaultProtocolClient,
  removeAsDefaultProtocolClient: registration.removeAsDefaultProtocolClient,
  isDefaultProtocolClient: registration.isDefaultProtocolClient,
  getLaunchAtLogin: registration.getLaunchAtLogin,
  setLaunchAtLogin: registration.setLaunchAtLogin,
  renewLaunchAtLogin: registration.renewLaunchAtLogin,
  setBadgeCount: registration.setBadgeCount,
}

async function startFirstWindow(): Promise<void> {
  await windowBrowser.start()
  const [first] = windowBrowser.targets
  if (!first) throw new Error('The browser closed its first window at once.')
  // Only the page's process can tell, and nothing waits for its start. A closed window tells nothing.
  prefersDark(first).then(
    isDark => appearance.note(isDark),
    () => {},
  )
  await readDisplays(first)
}

/** Asks whatever document the window has by now: its own takes a tenth of a second to come. */
async function prefersDark(window: PageTarget): Promise<boolean> {
  const expression = `matchMedia('(prefers-color-scheme: dark)').matches`
  const answer = window.call<{ result: { value: boolean } }>('Runtime.evaluate', { expression })
  return answer.then(
    ({ result }) => result.value,
    () => window.evaluate<boolean>(expression),
  )
}

import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Names another browser of the Chromium family than the one found first. */
export const BROWSER_VARIABLE = 'PENDRAVELL_BROWSER'

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'vivaldi-stable',
]

const SCRIPT_BYTES = 10_000

const MAC_APPS = ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser', 'Vivaldi']

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Vivaldi\\Application\\vivaldi.exe',
]

/** Browsers that their company's policy keeps from drawing the windows. */
const forbidden = new Set<string>()

/** From now on another browser is found, if there is one. */
export function passOver(program: string): void {
  forbidden.add(realpathSync(program))
}

/** The browser that draws the windows, or null when this computer has none that can. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string | null {
  const chosen = env[BROWSER_VARIABLE]
  if (chosen) return isProgram(chosen) && !forbidden.has(realpathSync(chosen)) ? chosen : null
  const programs = places(platform, env).filter(
    place => isProgram(place) && !forbidden.has(realpathSync(place)),
  )
  return programs.find(program => !isSnap(program)) ?? programs[0] ?? null
}

/** Ubuntu's package of Chromium. It sees no hidden folder of its user, so it can't keep its profile in one. */
export function isSnap(program: string): boolean {
  if (realpathSync(program).endsWith('/snap')) return true
  // What the package manager installs in place of the browser is a script that starts it.
  return statSync(program).size < SCRIPT_BYTES && readFileSync(program, 'latin1').includes('/snap/bin/')
}

function places(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'win32') {
    const roots = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(
      root => root !== undefined,
    )
    return WINDOWS_PROGRAMS.flatMap(program => roots.map(root => `${root}\\${program}`))
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', join(env.HOME ?? '', 'Applications')]
    return MAC_APPS.flatMap(name => roots.map(root => `${root}/${name}.app/Contents/MacOS/${name}`))
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return COMMANDS.flatMap(command => folders.map(folder => join(folder, command)))
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

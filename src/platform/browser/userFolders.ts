/*
 * Finds the user's own folders by asking the system's settings first and falling back to the usual
 * name in the home folder. The lookups return null for what they do not find, which is what lets
 * `userFolder` go on to the next choice.
 */
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { registry } from '../systems/registry.ts'

const WINDOWS_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
const WINDOWS_NAMES = {
  DOWNLOAD: '{374DE290-123F-4565-9164-39C4925E467B}',
  PICTURES: 'My Pictures',
  DESKTOP: 'Desktop',
  DOCUMENTS: 'Personal',
}

export const linuxConfigFolder = () => process.env.XDG_CONFIG_HOME || join(homedir(), '.config')

/** One of the user's own folders, where the system's settings put it. */
export function userFolder(key: keyof typeof WINDOWS_NAMES, usualName: string): string {
  return (
    (process.platform === 'linux' && fromSettings(key)) ||
    (process.platform === 'win32' && fromRegistry(key)) ||
    join(homedir(), usualName)
  )
}

function fromRegistry(key: keyof typeof WINDOWS_NAMES): string | null {
  const answer = registry('query', WINDOWS_SETTINGS, '/v', WINDOWS_NAMES[key]) ?? ''
  const value = /REG_\w+ +(.+)$/m.exec(answer)?.[1]
  // A variable that is not set stays as written, `%NAME%`, and the check for existence then
  // decides.
  const folder = value?.replace(/%(\w+)%/g, (variable, name) => process.env[name] ?? variable)
  // Nobody should create a folder with a spoiled name.
  return folder && existsSync(folder) ? folder : null
}

function fromSettings(key: string): string | null {
  try {
    const settings = readFileSync(join(linuxConfigFolder(), 'user-dirs.dirs'), 'utf8')
    const value = new RegExp(`^XDG_${key}_DIR="(.+)"$`, 'm').exec(settings)?.[1]
    // A function as the replacement keeps dollar signs in the home path from being read as
    // patterns such as `$&`.
    return value?.replace('$HOME', () => homedir()) ?? null
  } catch {
    // Without a readable settings file the usual name applies.
    return null
  }
}

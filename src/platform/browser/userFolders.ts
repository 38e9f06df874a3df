import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export const linuxConfigFolder = () => process.env.XDG_CONFIG_HOME || join(homedir(), '.config')

/** One of the user's own folders, under the name that the desktop's settings give it. */
export function userFolder(
  key: 'DOWNLOAD' | 'PICTURES' | 'DESKTOP' | 'DOCUMENTS',
  usualName: string,
): string {
  return (process.platform === 'linux' && fromSettings(key)) || join(homedir(), usualName)
}

function fromSettings(key: string): string | null {
  try {
    const settings = readFileSync(join(linuxConfigFolder(), 'user-dirs.dirs'), 'utf8')
    const value = new RegExp(`^XDG_${key}_DIR="(.+)"$`, 'm').exec(settings)?.[1]
    return value?.replace('$HOME', () => homedir()) ?? null
  } catch {
    return null
  }
}

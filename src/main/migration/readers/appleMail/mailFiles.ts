import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readPlist } from '../formats/plist/PlistReader.ts'

/** What the steps of one scan share. */
export interface AppleMailScan {
  home: string
  warnings: string[]
}

export const mailFolderOf = (home: string) => join(home, 'Library', 'Mail')

/** Null for a missing file; for an unreadable one too, with a warning. */
export function plistAt(path: string, { warnings }: AppleMailScan): unknown {
  if (!existsSync(path)) return null
  const value = readPlist(path)
  if (value === null) warnings.push(`Failed to read ${basename(path)}`)
  return value
}

/** For a file that must hold a list. Of a damaged one, the last resorts of `readPlist` make a dictionary. */
export function listAt(path: string, { warnings }: AppleMailScan): unknown[] | undefined {
  if (!existsSync(path)) return undefined
  const value = readPlist(path)
  if (Array.isArray(value)) return value
  warnings.push(`Failed to read ${basename(path)}`)
  return undefined
}

// KDE's settings files: key files with escapes and lists of their own.
import { type KeyFile, keyFileBoolean, keyFileString, parseKeyFile } from '../../formats/KeyFile.ts'
import { readText } from '../../profileFiles.ts'

export type Group = Map<string, string> | undefined

/** Empty for a missing file. */
export const readSettings = (path: string): KeyFile => parseKeyFile(readText(path) ?? '')

export function kconfigList(raw = ''): string[] {
  const entries = raw.split(/(?<!\\),/).map(entry => keyFileString(entry.replaceAll('\\,', ',')).trim())
  return entries.filter(Boolean)
}

export const text = (group: Group, key: string) => keyFileString(group?.get(key)).trim()

export const isTrue = (group: Group, key: string) => keyFileBoolean(group?.get(key))

/** For a switch that is on unless the file says otherwise. */
export const isFalse = (group: Group, key: string) => text(group, key).toLowerCase() === 'false'

// GLib key files: "[Group]" headings and "key=value" lines.
import { readText } from '../profileFiles.ts'

/** Group to key to value. The values are raw: `keyFileString` and its siblings interpret them. */
export type KeyFile = Map<string, Map<string, string>>

const MAX_KEY_FILE_BYTES = 8 * 1024 * 1024
const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', s: ' ', '\\': '\\', ';': ';' }

/** Undefined for a missing file. Throws for one that is unreadable, special or over the limit. */
export function readKeyFile(filePath: string, maxBytes = MAX_KEY_FILE_BYTES): KeyFile | undefined {
  const text = readText(filePath, maxBytes)
  return text === undefined ? undefined : parseKeyFile(text)
}

/** Skips the lines that it cannot read, and translated keys such as `Name[de]`. */
export function parseKeyFile(text: string): KeyFile {
  const groups: KeyFile = new Map()
  let group: Map<string, string> | undefined
  for (const rawLine of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    const line = withoutIndent(rawLine)
    if (line.startsWith('#')) continue
    if (line.startsWith('[')) {
      if (!line.includes(']')) continue
      const name = line.slice(1, line.lastIndexOf(']'))
      group = groups.get(name) ?? new Map()
      groups.set(name, group)
      continue
    }
    const equals = line.indexOf('=')
    if (equals < 1) continue
    const key = line.slice(0, equals).trimEnd()
    if (!key.endsWith(']')) group?.set(key, withoutIndent(line.slice(equals + 1)))
  }
  return groups
}

const withoutIndent = (text: string) => text.replace(/^[ \t]+/, '')

/** Not trimmed. An unknown escape stays as written. */
export function keyFileString(raw: string | undefined): string {
  return (raw ?? '').replace(/\\(.)/g, (written, letter: string) => ESCAPES[letter] ?? written)
}

/** Trimmed; empty when the file, the group or the key is missing. */
export function keyFileValue(file: KeyFile | undefined, group: string, key: string): string {
  return keyFileString(file?.get(group)?.get(key)).trim()
}

/** The customary ";" after the last entry adds no empty one. */
export function keyFileList(raw = ''): string[] {
  const entries: string[] = []
  let start = 0
  for (let at = 0; at < raw.length; at++) {
    if (raw[at] === '\\') at++
    else if (raw[at] === ';') {
      entries.push(raw.slice(start, at))
      start = at + 1
    }
  }
  if (start < raw.length) entries.push(raw.slice(start))
  return entries.map(keyFileString)
}

export function keyFileBoolean(raw: string | undefined): boolean {
  return raw?.trim().toLowerCase() === 'true'
}

// GLib key files: "[Group]" headings and "key=value" lines.
import { readFileSync, statSync } from 'node:fs'

/** Group to key to value. The values are raw: `keyFileString` and its siblings interpret them. */
export type KeyFile = Map<string, Map<string, string>>

const MAX_KEY_FILE_BYTES = 8 * 1024 * 1024
const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', s: ' ', '\\': '\\', ';': ';' }

/** Undefined for a missing, special or oversized file. Throws when the reading itself fails. */
export function readKeyFile(filePath: string): KeyFile | undefined {
  try {
    const stats = statSync(filePath)
    if (!stats.isFile() || stats.size > MAX_KEY_FILE_BYTES) return undefined
  } catch {
    return undefined
  }
  return parseKeyFile(readFileSync(filePath, 'utf8'))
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

export function keyFileInteger(raw = ''): number | undefined {
  return /^-?\d+$/.test(raw.trim()) ? Number(raw) : undefined
}

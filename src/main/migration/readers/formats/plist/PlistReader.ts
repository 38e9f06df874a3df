// Property lists that macOS itself wrote. What our own strict readers refuse, the system's converter may still read.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import type { Dictionary } from '../../values.ts'
import { MAX_FILE_BYTES, readPlistFile } from './plistFile.ts'

const PLUTIL_BIN = '/usr/bin/plutil'
const MAX_OUTPUT_BYTES = 50 * 1024 * 1024
const CONVERTER_LIMIT_MS = 5000
const NOT_FOR_JSON = 'Invalid object in plist for JSON format'

/** Null when the file is missing or unreadable. The last two resorts give one flat dictionary. Never throws. */
export function readPlist(filePath: string, converter = PLUTIL_BIN): unknown {
  if (!existsSync(filePath)) {
    console.warn(`[PlistReader] File not found: ${filePath}`)
    return null
  }
  try {
    return readPlistFile(filePath) ?? null
  } catch (error) {
    console.error(`[PlistReader] Failed to read plist: ${filePath}`)
    console.error(`[PlistReader] Error: ${errorMessage(error)}`)
  }
  try {
    const content = readBoundedFileSync(filePath, MAX_FILE_BYTES)
    return (
      converted(filePath, converter) ?? (content.includes('<plist') ? scanXmlPlist(String(content)) : null)
    )
  } catch (error) {
    console.error(`[PlistReader] Also failed to read file directly: ${errorMessage(error)}`)
    return null
  }
}

function converted(filePath: string, converter: string): unknown {
  const run = (...options: string[]) =>
    spawnSync(converter, [...options, filePath], {
      encoding: 'utf8',
      maxBuffer: MAX_OUTPUT_BYTES,
      timeout: CONVERTER_LIMIT_MS,
    })
  const json = run('-convert', 'json', '-o', '-')
  if (json.error) return null
  if (json.status === 0) return parsedJson(json.stdout)
  if (!json.stderr.includes(NOT_FOR_JSON)) return null
  const printed = run('-p')
  return printed.status === 0 ? parsePlutilPrint(printed.stdout) : null
}

const flatOrNull = (entries: [string, unknown][]): Dictionary | null =>
  entries.length ? Object.fromEntries(entries) : null

/** The converter's print format: `"key" => value` a line. It prints booleans as 1 and 0. */
function parsePlutilPrint(output: string): Dictionary | null {
  const entries: [string, unknown][] = []
  const unquoted = (value: string) => /^"(.*)"$/s.exec(value)?.[1]
  let openArray: [key: string, items: string[]] | undefined
  for (const line of output.split('\n').map(written => written.trim())) {
    const item = /^\d+\s*=>\s*(.+)/.exec(line)?.[1]
    const [, key, value = ''] = /^"([^"]+)"\s*=>\s*(.+)/.exec(line) ?? []
    if (openArray && line === ']') {
      entries.push(openArray)
      openArray = undefined
    } else if (item) openArray?.[1].push(unquoted(item) ?? item)
    else if (key && value === '[') openArray = [key, []]
    else if (key && !/^[<{]/.test(value)) entries.push([key, unquoted(value) ?? printedScalar(value)])
  }
  return flatOrNull(entries)
}

function printedScalar(value: string): unknown {
  if (value === 'true' || value === '1') return true
  if (value === 'false' || value === '0') return false
  return /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
}

/** The simple values up to the first end of a dictionary, out of XML that is damaged elsewhere. */
function scanXmlPlist(xml: string): Dictionary | null {
  const start = xml.indexOf('<dict>')
  const end = xml.indexOf('</dict>', start)
  if (start < 0 || end < 0) return null
  const entry = /<key>([^<]+)<\/key>\s*<(string|integer|real|true|false|array|dict)\s*(?:\/>|>([^<]*))/g
  return flatOrNull(
    Array.from(xml.slice(start, end).matchAll(entry), ([, key, kind, text = '']) => {
      if (kind === 'integer') return [key!, Number.parseInt(text, 10)]
      if (kind === 'real') return [key!, Number.parseFloat(text)]
      return [key!, kind === 'true' || kind === 'false' ? kind === 'true' : text]
    }),
  )
}

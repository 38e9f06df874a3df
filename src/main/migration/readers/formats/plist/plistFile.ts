import { readFileSync, statSync } from 'node:fs'
import { parseAsciiPlist } from './AsciiPlist.ts'
import { isBinaryPlist, parseBinaryPlist } from './BinaryPlist.ts'
import { parseXmlPlist } from './XmlPlist.ts'

export const MAX_FILE_BYTES = 32 * 1024 * 1024

/** A property list in any of its three forms. Undefined for a missing or blank file; throws for a damaged one. */
export function readPlistFile(filePath: string): unknown {
  const stats = statSync(filePath, { throwIfNoEntry: false })
  if (!stats) return undefined
  if (!stats.isFile()) throw new Error('Property list: not a regular file')
  if (stats.size > MAX_FILE_BYTES) throw new Error('Property list: file too large')
  return parsePlist(readFileSync(filePath))
}

export function parsePlist(bytes: Buffer): unknown {
  if (isBinaryPlist(bytes)) {
    const value = parseBinaryPlist(bytes)
    if (value === undefined) throw new Error('Property list: damaged binary list')
    return value
  }
  const text = decodeText(bytes)
  if (!text.trim()) return undefined
  return /^\s*<(?:\?xml|!DOCTYPE|plist)/.test(text) ? parseXmlPlist(text) : parseAsciiPlist(text)
}

/** By the byte-order mark, which is dropped; UTF-8 without one. */
function decodeText(bytes: Buffer): string {
  const mark = bytes.toString('hex', 0, 2)
  if (mark !== 'fffe' && mark !== 'feff') return new TextDecoder().decode(bytes)
  const wholeUnits = bytes.subarray(0, bytes.length - (bytes.length % 2))
  return new TextDecoder(mark === 'fffe' ? 'utf-16le' : 'utf-16be').decode(wholeUnits)
}

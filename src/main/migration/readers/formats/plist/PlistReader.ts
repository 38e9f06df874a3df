import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { orElse } from '../../../detection/fileProbes.ts'
import { parseAsciiPlist } from './AsciiPlist.ts'
import { isBinaryPlist, parseBinaryPlist } from './BinaryPlist.ts'
import { parseXmlPlist } from './XmlPlist.ts'

const MAX_FILE_BYTES = 32 * 1024 * 1024
const PLUTIL_BIN = '/usr/bin/plutil'
const CONVERTER_LIMITS = { maxBuffer: 50 * 1024 * 1024, timeout: 5000 }

/**
 * For a list that macOS itself wrote: what our own readers refuse, the system's converter may still read. Null when the
 * file is missing or unreadable.
 */
export function readPlist(filePath: string, converter = PLUTIL_BIN): unknown {
  try {
    return readPlistFile(filePath) ?? null
  } catch (error) {
    console.error(`[PlistReader] Failed to read plist: ${filePath}`, errorMessage(error))
    const { stdout } = spawnSync(converter, ['-convert', 'xml1', '-o', '-', filePath], CONVERTER_LIMITS)
    return orElse(() => parsePlist(stdout), null) ?? null
  }
}

/** A property list in any of its three forms. Undefined for a missing or blank file; throws for a damaged one. */
export function readPlistFile(filePath: string): unknown {
  return existsSync(filePath) ? parsePlist(readBoundedFileSync(filePath, MAX_FILE_BYTES)) : undefined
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
  const encodings: Record<string, string> = { fffe: 'utf-16le', feff: 'utf-16be' }
  return new TextDecoder(encodings[bytes.toString('hex', 0, 2)]).decode(bytes)
}

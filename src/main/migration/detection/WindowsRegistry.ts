import { execFileSync } from 'node:child_process'
import iconv from 'iconv-lite'
import { errorMessage } from '#main/foundation/failures.ts'
import { windowsProgram } from '#platform/systems/windowsProgram.ts'
import { orElse } from './fileProbes.ts'

const KEY_MAX_BYTES = 10 * 1024 * 1024
const SUBTREE_MAX_BYTES = 50 * 1024 * 1024

export interface RegistryValue {
  name: string
  type: string
  /** As the `reg` tool prints it: binary data is a run of hex digits. */
  value: string
}

export interface RegistryKey {
  path: string
  values: RegistryValue[]
  subkeys: string[]
}

const isAvailable = () => process.platform === 'win32'

const runQuietly = (program: string, args: string[], maxBuffer = KEY_MAX_BYTES) =>
  execFileSync(windowsProgram(program), args, { maxBuffer, windowsHide: true, stdio: 'pipe' })

function query(args: string[], maxBuffer: number): string {
  const answer = runQuietly('reg.exe', ['query', ...args], maxBuffer)
  // The tool writes as old consoles read: in Germany with code page 850.
  const codePage = orElse(() => /\d+/.exec(String(runQuietly('cmd.exe', ['/d', '/c', 'chcp'])))?.[0], '65001')
  const encoding = codePage === '65001' ? 'utf8' : `cp${codePage}`
  return iconv.decode(answer, iconv.encodingExists(encoding) ? encoding : 'utf8')
}

export function listSubkeys(path: string): string[] {
  return isAvailable()
    ? orElse(() => parseRegQueryOutput(path, query([path], KEY_MAX_BYTES)).subkeys, [])
    : []
}

/** The key and all below it, by path; their `subkeys` stay empty. */
export function readKeyRecursive(path: string): Map<string, RegistryKey> {
  const keys = new Map<string, RegistryKey>()
  if (!isAvailable()) return keys
  try {
    let key: RegistryKey | undefined
    for (const line of linesOf(query([path, '/s'], SUBTREE_MAX_BYTES))) {
      if (line.startsWith('HKEY_')) {
        key = { path: line, values: [], subkeys: [] }
        keys.set(line, key)
      } else if (!line.startsWith('ERROR')) key?.values.push(...valuesIn(line))
    }
  } catch (error) {
    console.warn(`[WindowsRegistry] Failed to read key recursively: ${path}`, errorMessage(error))
  }
  return keys
}

function parseRegQueryOutput(path: string, output: string): RegistryKey {
  const lines = linesOf(output).filter(line => line !== path)
  return {
    path,
    subkeys: lines.filter(line => line.startsWith('HKEY_')),
    values: lines.filter(line => !line.startsWith('HKEY_')).flatMap(valuesIn),
  }
}

const linesOf = (output: string) => output.split('\n').map(line => line.trim())

function valuesIn(line: string): RegistryValue[] {
  const found = /\s(REG_\w+)\s+(.*)$/.exec(line)
  return found ? [{ name: line.slice(0, found.index).trim(), type: found[1]!, value: found[2]! }] : []
}

/** One character for each byte of REG_BINARY data, without the zeros. */
export const decodeHexString = (hex: string) => decode(hex, 'latin1')

/** The same for UTF-16 data. */
export const decodeWideString = (hex: string) => decode(hex, 'utf16le')

function decode(hex: string, encoding: BufferEncoding): string {
  return Buffer.from(hex.replace(/\s/g, ''), 'hex').toString(encoding).replaceAll('\0', '')
}

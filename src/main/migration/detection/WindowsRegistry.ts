import { execFileSync } from 'node:child_process'
import iconv from 'iconv-lite'
import { guarded } from '#main/foundation/failures.ts'
import { windowsProgram } from '#platform/systems/windowsProgram.ts'
import { orElse } from './fileProbes.ts'

const MAX_ANSWER_BYTES = 50 * 1024 * 1024
const MICROSOFT = 'HKEY_CURRENT_USER\\Software\\Microsoft'
const officeKey = (version: string) => `${MICROSOFT}\\Office\\${version}\\Outlook\\Profiles`

/** Their subkeys are Outlook's mail profiles. */
const PROFILE_LISTS = [
  officeKey('16.0'),
  `${MICROSOFT}\\Windows NT\\CurrentVersion\\Windows Messaging Subsystem\\Profiles`,
  ...['15.0', '14.0', '12.0'].map(officeKey),
]

export interface RegistryValue {
  name: string
  type: string
  /** As the `reg` tool prints it: binary data is a run of hex digits. */
  value: string
}

const runQuietly = (program: string, args: string[]) =>
  execFileSync(windowsProgram(program), args, {
    maxBuffer: MAX_ANSWER_BYTES,
    windowsHide: true,
    stdio: 'pipe',
  })

function query(...args: string[]): string[] {
  const answer = runQuietly('reg.exe', ['query', ...args])
  // The tool writes as old consoles read: in Germany with code page 850.
  const codePage = orElse(() => /\d+/.exec(String(runQuietly('cmd.exe', ['/d', '/c', 'chcp'])))?.[0], '65001')
  const encoding = codePage === '65001' ? 'utf8' : `cp${codePage}`
  const text = iconv.decode(answer, iconv.encodingExists(encoding) ? encoding : 'utf8')
  return text.split('\n').map(line => line.trim())
}

export const outlookProfileKeys = (): string[] =>
  PROFILE_LISTS.flatMap(list =>
    orElse(() => query(list), []).filter(line => line.startsWith('HKEY_') && line !== list),
  )

/** The values of the key, and those of each key below it. */
export function readKeyRecursive(path: string): RegistryValue[][] {
  const keys: RegistryValue[][] = []
  for (const line of guarded(`[WindowsRegistry] Failed to read ${path}:`, () => query(path, '/s'), [])) {
    const value = /\s(REG_\w+)\s+(.*)$/.exec(line)
    if (line.startsWith('HKEY_')) keys.push([])
    else if (value)
      keys.at(-1)?.push({ name: line.slice(0, value.index).trim(), type: value[1]!, value: value[2]! })
  }
  return keys
}

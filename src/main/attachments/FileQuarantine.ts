import childProcess from 'node:child_process'
import { randomUUID } from 'node:crypto'
import fsp from 'node:fs/promises'
import { errorMessage } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'

// Marks files from mail as downloaded from the internet, so that the system's own checks run when one is opened.
// Linux has no such mark. Marking never fails: a file then simply stays unmarked.

const QUARANTINE_FLAGS = '0083'
const XATTR_BIN = '/usr/bin/xattr'
const XATTR_TIMEOUT_MS = 5_000
const XATTR_MAX_FILES = 64
const ZONE_IDENTIFIER_CONTENT = '[ZoneTransfer]\r\nZoneId=3\r\n'

let hasWarned = false

/** Await it before the file is handed on. */
export function applyQuarantineFlag(file: string): Promise<void> {
  return applyQuarantineFlags([file])
}

export async function applyQuarantineFlags(files: readonly string[]): Promise<void> {
  if (process.platform === 'darwin') {
    for (const slice of chunkArray(files, XATTR_MAX_FILES)) await setAttribute(slice)
  } else if (process.platform === 'win32') {
    for (const file of files) await writeZoneIdentifier(file)
  }
}

function setAttribute(files: string[]): Promise<void> {
  const seconds = Math.floor(Date.now() / 1000).toString(16)
  const args = [
    '-w',
    'com.apple.quarantine',
    `${QUARANTINE_FLAGS};${seconds};Pendravell;${randomUUID()}`,
    ...files,
  ]
  return new Promise<void>(resolve => {
    childProcess.execFile(XATTR_BIN, args, { timeout: XATTR_TIMEOUT_MS }, error => {
      if (error) warnOnce('could not set com.apple.quarantine:', error)
      resolve()
    })
  }).catch(error => warnOnce('xattr unavailable:', error))
}

async function writeZoneIdentifier(file: string): Promise<void> {
  try {
    const stats = await fsp.stat(file)
    if (!stats.isFile()) return
    await fsp.writeFile(`${file}:Zone.Identifier`, ZONE_IDENTIFIER_CONTENT)
    // Windows counts the mark as a change of the file.
    await fsp.utimes(file, stats.atime, stats.mtime)
  } catch (error) {
    warnOnce('could not write Zone.Identifier:', error)
  }
}

function warnOnce(what: string, error: unknown): void {
  if (!hasWarned) console.warn(`[FileQuarantine] ${what}`, errorMessage(error))
  hasWarned = true
}

// Files of another program's profile. A missing one is no failure; one that is there and cannot be used is.
import { realpathSync, statSync } from 'node:fs'
import { sep } from 'node:path'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { errorMessage } from '#main/foundation/failures.ts'

const MAX_SETTINGS_BYTES = 16 * 1024 * 1024
/** Signatures can hold their pictures. */
export const MAX_SIGNATURE_BYTES = 8 * 1024 * 1024

/** Whether a name out of a program's data can be joined to a folder without leaving it. */
export function isPlainName(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name)
}

/**
 * For files whose content is taken over as it is, such as signatures. Also throws for a link that leads
 * out of the folder, which could put any of the user's files under their mails.
 */
export function readFileInside(folder: string, path: string, maxBytes: number): Buffer {
  const target = realpathSync(path)
  if (!target.startsWith(realpathSync(folder) + sep)) throw new Error('link out of the profile')
  return readBoundedFileSync(target, maxBytes)
}

/** Undefined for a missing file. Throws for one that is unreadable, special or over the limit. */
export function readText(path: string, maxBytes = MAX_SETTINGS_BYTES): string | undefined {
  return statSync(path, { throwIfNoEntry: false }) && readBoundedFileSync(path, maxBytes).toString()
}

export function readJson(path: string): unknown {
  const text = readText(path)
  if (text === undefined) return undefined
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch {
    // The parser's own message quotes the file, which can hold a password.
    throw new Error('not valid JSON')
  }
}

/** For one file among several: its failure becomes a warning and costs the others nothing. */
export function orWarning<T>(warnings: string[], fileName: string, read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    const warning = `Failed to read ${fileName}: ${errorMessage(error)}`
    if (!warnings.includes(warning)) warnings.push(warning)
    return undefined
  }
}

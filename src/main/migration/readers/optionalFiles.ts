// Files that a profile may lack. A missing one is no failure; one that is there and cannot be used is.
import { statSync } from 'node:fs'
import { errorMessage } from '#main/foundation/failures.ts'
import { readBoundedFile } from './profileFiles.ts'

const MAX_SETTINGS_BYTES = 16 * 1024 * 1024

/** Undefined for a missing file. Throws for one that is unreadable, special or over the limit. */
export function readText(path: string, maxBytes = MAX_SETTINGS_BYTES): string | undefined {
  return statSync(path, { throwIfNoEntry: false }) && readBoundedFile(path, maxBytes).toString()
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

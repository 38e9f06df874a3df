import { closeSync, openSync, readSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#main/foundation/failures.ts'
import { app } from '#platform/app.ts'

export function getDatabasePath(): string {
  return join(app.getPath('userData'), 'mails')
}

/** Where a rewritten database is made ready before it takes the file's place. */
export const rewrittenCopyOf = (path: string): string => `${path}-rewritten`

/** What a rescue has replaced. It stays for a while, as more may be got out of it by other means. */
export const damagedFileOf = (path: string): string => `${path}-damaged`

export function temporaryCopyPath(): string {
  return rewrittenCopyOf(getDatabasePath())
}

/**
 * Whether the file begins like a plain SQLite database; false also when it cannot be read.
 * Never ask it of a file that this process has open: closing the descriptor drops SQLite's locks.
 */
export function isPlaintextSqliteFile(path: string): boolean {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const header = Buffer.alloc(16)
    readSync(file, header, 0, 16, 0)
    return header.toString('latin1') === 'SQLite format 3\0'
  } catch {
    return false
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** What SQLite keeps beside a database file. */
export function companionFiles(path: string): string[] {
  return ['-wal', '-shm', '-journal'].map(suffix => path + suffix)
}

/** Only for a file that is gone or needs none of them. */
export function removeCompanionFiles(path: string): void {
  for (const companion of companionFiles(path)) removeFile(companion)
}

/** False when the file is still there. */
export function removeFile(path: string): boolean {
  try {
    rmSync(path, { force: true })
    return true
  } catch (error) {
    console.warn(`[DB] Could not remove ${path}: ${errorMessage(error)}`)
    return false
  }
}

/** What a rewrite or a rescue that was interrupted leaves. */
export function removeRewrittenCopies(path: string): void {
  removeFile(rewrittenCopyOf(path))
  removeCompanionFiles(rewrittenCopyOf(path))
}

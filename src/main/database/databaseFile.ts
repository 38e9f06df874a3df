import { closeSync, openSync, readSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { app } from '#platform/app.ts'

export function getDatabasePath(): string {
  return join(app.getPath('userData'), 'mails')
}

/** Whether the file begins like a plain SQLite database; false also when it cannot be read. */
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

/** Removes what SQLite keeps beside a database file. Only for a file that is gone or needs none of it. */
export function removeCompanionFiles(path: string): void {
  for (const suffix of ['-wal', '-shm', '-journal']) removeFile(path + suffix)
}

/** False when the file is still there. */
export function removeFile(path: string, { quiet = false } = {}): boolean {
  try {
    rmSync(path, { force: true })
    return true
  } catch (error) {
    if (!quiet) console.warn(`[DB] Could not remove ${path}: ${(error as Error).message}`)
    return false
  }
}

import { statSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { type Connection, openConnection } from '../connection.ts'
import { getDatabasePath } from '../databaseFile.ts'
import { keyOfDatabaseFile } from '../encryption/databaseKey.ts'
import { db, isDatabaseOpenedEncrypted } from '../sqliteDatabase.ts'
import { integrityCheck, noteFailedIntegrityCheck } from './integrityCheck.ts'
import { copyInOtherProcess } from './readInOtherProcess.ts'
import { isDatabaseFileSound } from './soundFile.ts'
import { truncateWal } from './walCheckpoints.ts'

export class DatabaseFileBusyError extends Error {
  override name = 'DatabaseFileBusyError'

  constructor() {
    super('The database is busy, the backup could not take a consistent copy.')
  }
}

/** The app may still work beside it, but no restore would take such a file. */
export class DamagedDatabaseError extends Error {
  override name = 'DamagedDatabaseError'

  constructor() {
    super('The database is damaged.')
  }
}

export interface FrozenFile {
  /** Never open it: that would cost the process its locks on the database. */
  path: string
  /** Appends the file's bytes up to `size`, and fails with `DamagedDatabaseError` when they hold no sound database. */
  copyTo(target: FileHandle): Promise<void>
  /** Bytes from the start of the file that are complete and stay unchanged. */
  size: number
  /** Reads the same state as those bytes hold. */
  conn: Connection
}

/**
 * Runs `use` while the database file holds every commit and does not change.
 * Writers go on meanwhile, into the write-ahead log, which grows until `use`
 * settles. Fails with `DatabaseFileBusyError` when a writer never leaves the log
 * empty for a moment.
 */
export async function withFrozenDatabaseFile<Result>(
  use: (file: FrozenFile) => Promise<Result>,
  { attempts = 5, delayMs = 250 } = {},
): Promise<Result> {
  await integrityCheck.stop('full backup')
  const path = getDatabasePath()
  const key = keyOfDatabaseFile()
  if (isDatabaseOpenedEncrypted() && !key)
    throw new Error('The database is encrypted but its key is not available.')

  for (let attempt = 1; attempt <= attempts; attempt++) {
    if (attempt > 1) await delay(delayMs)
    foldWal()
    const conn = openConnection(path, key, { readonly: true, fileMustExist: true, timeout: 15_000 })
    try {
      // A reader that began with an empty log depends on the file alone, and no
      // checkpoint may write into the file until it ends.
      conn.exec('BEGIN')
      conn.prepare('SELECT count(*) FROM sqlite_master').get()
      if (!isWalEmpty(path)) continue
      const { size } = statSync(path)
      return await use({ path, size, conn, copyTo: target => copySound(path, key, size, target) })
    } finally {
      conn.close()
    }
  }
  throw new DatabaseFileBusyError()
}

/** Both at once: most disks that a backup goes to are slower than the check. A bad block fails the copy, too. */
async function copySound(path: string, key: string | null, size: number, target: FileHandle): Promise<void> {
  const copy = copyInOtherProcess(path, size, target).then(
    () => null,
    (error: unknown) => error,
  )
  const [failure, isSound] = await Promise.all([copy, isDatabaseFileSound(path, key)])
  if (!isSound) {
    noteFailedIntegrityCheck()
    throw new DamagedDatabaseError()
  }
  if (failure) throw failure
}

function foldWal(): void {
  try {
    if (db) truncateWal(db)
  } catch {
    // Whether the log is empty decides.
  }
}

function isWalEmpty(path: string): boolean {
  return (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0) === 0
}

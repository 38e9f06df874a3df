import { setTimeout as delay } from 'node:timers/promises'
import { codeOf } from '#main/foundation/failures.ts'
import { type Connection, openConnection } from '../connection.ts'
import { getDatabasePath } from '../databaseFile.ts'
import { getOrCreateDatabaseKey } from '../encryption/databaseKey.ts'

/** Null when the file is free, and for every trouble but a lock: those meet the later checks. */
export function probeDatabaseLock(): Error | null {
  let conn: Connection | undefined
  try {
    conn = openConnection(getDatabasePath(), getOrCreateDatabaseKey(), { timeout: 2000 })
    conn.pragma('wal_checkpoint(PASSIVE)')
    return null
  } catch (error) {
    // Not by its text: a keyring that is locked says so in the same words.
    return /^SQLITE_(BUSY|LOCKED)/.test(codeOf(error)) ? (error as Error) : null
  } finally {
    conn?.close()
  }
}

/**
 * Before `initDB`, which would wait for minutes on a file that another process
 * holds, as one of the previous version may right after an update. Returns the
 * error when the last probe still finds the lock.
 */
export async function probeDatabaseLockWithRetry(attempts = 5, baseDelayMs = 300): Promise<Error | null> {
  for (let attempt = 1; ; attempt++) {
    const error = probeDatabaseLock()
    if (!error || attempt >= attempts) return error
    const pause = Math.min(baseDelayMs * 2 ** (attempt - 1), 2000)
    console.warn(`[DB] Lock held (attempt ${attempt}/${attempts}): ${error.message}. Retrying in ${pause}ms…`)
    await delay(pause)
  }
}

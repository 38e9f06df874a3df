import { statSync } from 'node:fs'
import { settings } from '#main/foundation/settings.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'

/** Kept when the local data was given up or its file was gone. */
interface LocalDataReset {
  /** Epoch milliseconds. */
  at: number
  /** Whether the user has yet to be shown the key of the new database. */
  keyNoticePending: boolean
}

const KEY = 'localDataReset'
/** How long the files of a database that was taken away wait for it to be put back. */
const PATIENCE_MS = 7 * 24 * 3_600_000

function readReset(): Partial<LocalDataReset> {
  try {
    return Object(settings().get(KEY))
  } catch {
    return {}
  }
}

export function noteLocalDataReset(at = Date.now(), keyNoticePending = true): void {
  settings().set(KEY, { at, keyNoticePending } satisfies LocalDataReset)
}

export function localDataResetAt(): number | null {
  const { at } = readReset()
  return Number.isFinite(at) && at! > 0 ? at! : null
}

/** Whether a database file that was taken away may still be put back. */
export function isLostDatabaseAwaited(): boolean {
  const resetAt = localDataResetAt()
  return resetAt !== null && wallAgeMs(resetAt) <= PATIENCE_MS
}

/** Asked by those who remove files that no row names. */
export function mayBelongToLostDatabase(path: string): boolean {
  if (!isLostDatabaseAwaited()) return false
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats !== undefined && stats.mtimeMs < localDataResetAt()!
}

export function isNewKeyNoticePending(): boolean {
  return readReset().keyNoticePending === true
}

export function clearNewKeyNotice(): void {
  if (isNewKeyNoticePending()) settings().set(KEY, { ...readReset(), keyNoticePending: false })
}

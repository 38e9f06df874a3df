import { setTimeout } from 'node:timers/promises'
import type { Connection } from '#main/database/connection.ts'
import { truncateWal } from '#main/database/upkeep/walCheckpoints.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { KeyEnding } from '#main/i18n/mainI18n.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'

/** A line of the splash window that tells what long start-up work does. */
export type StartupPhase = KeyEnding<'startupSplash.phase.'>

/**
 * Hears how far a long migration is; `params` are the placeholders of the line. Both counts are 0 while a step has
 * no measure.
 */
export type OnProgress = (
  done: number,
  total: number,
  phase: StartupPhase,
  params?: { current: number; total: number },
) => void

/** Lets the splash window show the next line before a long statement blocks the thread. */
export function nextPaint(): Promise<void> {
  return setTimeout(50)
}

/** Lets the event loop turn once between two batches. */
export function nextTurn(): Promise<void> {
  return setTimeout(0)
}

/** Starts a heavy step with an empty write-ahead log. */
export async function compact(db: Connection, onProgress: OnProgress): Promise<void> {
  onProgress(0, 0, 'compacting')
  await nextPaint()
  try {
    truncateWal(db)
  } catch (error) {
    migrationLog.warn(`Pre-migration WAL checkpoint failed (continuing): ${errorMessage(error)}`)
  }
}

import { statSync } from 'node:fs'
import { getDatabasePath } from '../databaseFile.ts'
import { startFileReader } from './readInOtherProcess.ts'

const MIB = 1024 * 1024
/** A smaller file is read in less time than a process takes to start. */
const WORTH_FROM_BYTES = 8 * MIB

let started = false

/**
 * Brings the database file into the system's page cache, so that the first queries
 * find it there. Once a process; nothing depends on it.
 */
export function schedulePageCacheWarmup(): void {
  if (started) return
  started = true
  try {
    const path = getDatabasePath()
    const { size } = statSync(path)
    if (size < WORTH_FROM_BYTES) return
    const startedAt = performance.now()
    const reader = startFileReader(path, size, 'ignore')
    reader.unref()
    reader.on('error', error => console.warn('[DB] Page cache warm-up worker error:', error))
    reader.on('exit', code => {
      const ms = Math.round(performance.now() - startedAt)
      if (code === 0) console.log(`[DB] Page cache warm-up done: ${Math.round(size / MIB)} MiB in ${ms}ms`)
      else console.warn(`[DB] Page cache warm-up failed: exit code ${code}`)
    })
  } catch (error) {
    console.warn('[DB] Could not start page cache warm-up:', error)
  }
}

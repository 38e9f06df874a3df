import { existsSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { getDatabasePath } from '../databaseFile.ts'
import { workerEntry } from '../workerEntry.ts'
import type { PageCacheReport } from './pageCacheReader.ts'

let started = false

/**
 * Brings the database file into the system's page cache, so that the first queries
 * find it there. Once a process; nothing depends on it.
 */
export function schedulePageCacheWarmup(): void {
  if (started) return
  started = true
  const path = getDatabasePath()
  if (!existsSync(path)) return
  try {
    const worker = new Worker(workerEntry('./pageCacheReader.ts', import.meta.url), { workerData: path })
    worker.unref()
    worker.on('message', (report: PageCacheReport) => {
      if (report.ok) {
        const size = Math.round(report.bytes / 1048576)
        console.log(`[DB] Page cache warm-up done: ${size} MiB in ${Math.round(report.ms)}ms`)
      } else {
        console.warn(`[DB] Page cache warm-up failed: ${report.error}`)
      }
    })
    worker.on('error', error => console.warn('[DB] Page cache warm-up worker error:', error))
  } catch (error) {
    console.warn('[DB] Could not start page cache warm-up:', error)
  }
}

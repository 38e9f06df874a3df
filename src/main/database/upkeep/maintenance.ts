import { rmSync } from 'node:fs'
import { temporaryCopyPath } from '../databaseFile.ts'
import { db, exchangeDatabaseFile } from '../sqliteDatabase.ts'
import { type FtsIndexStats, readFtsIndexStats } from './ftsIndexStats.ts'
import { integrityCheck } from './integrityCheck.ts'
import type { PageStats } from './maintenanceDecisions.ts'
import { truncateWal } from './walCheckpoints.ts'

/** A reader of the whole file would hold maintenance up beyond the busy timeout. */
const POSTPONE_CHECK_MS = 10 * 60_000

export interface MaintenanceResult {
  beforeBytes: number
  afterBytes: number
  durationMs: number
}

/** Null when no database is open or it does not answer. */
export function getVacuumMaintenanceStats(): PageStats | null {
  try {
    const read = (name: string) => Number(db.pragma(name, { simple: true }) ?? 0)
    return {
      pageCount: read('page_count'),
      freelistCount: read('freelist_count'),
      pageSize: read('page_size'),
    }
  } catch {
    return null
  }
}

/** Null when no database is open or there is no readable index. */
export function getFtsMaintenanceStats(): FtsIndexStats | null {
  return db && readFtsIndexStats(db, 'mails_fts')
}

/**
 * Merges the full-text index of the mails into one segment without dead entries.
 * Blocks for its whole duration, as does the VACUUM, and like it runs only while no
 * other connection is open.
 */
export function runFtsOptimize(): MaintenanceResult {
  return maintain('runFtsOptimize', indexBytes, () => {
    db.exec(`INSERT INTO mails_fts(mails_fts) VALUES ('optimize')`)
    // The freed pages count for the VACUUM decision that follows only once they are in the file.
    truncateWal(db)
  })
}

export function runMaintenanceVacuum(): MaintenanceResult {
  return maintain('runMaintenanceVacuum', fileBytes, compactFile)
}

/**
 * In place, SQLite would keep its copy of all rows in memory, or readable in the system's temporary
 * folder. This copy is encrypted like the file that it replaces.
 */
function compactFile(): void {
  truncateWal(db)
  const copy = temporaryCopyPath()
  rmSync(copy, { force: true })
  try {
    db.prepare('VACUUM INTO ?').run(copy)
    exchangeDatabaseFile(copy)
  } finally {
    rmSync(copy, { force: true })
  }
}

function maintain(name: string, measure: () => number, work: () => void): MaintenanceResult {
  if (!db) throw new Error(`[DB] ${name}: database not initialized`)
  integrityCheck.postpone(POSTPONE_CHECK_MS)
  const startedAt = performance.now()
  const beforeBytes = measure()
  work()
  return { beforeBytes, afterBytes: measure(), durationMs: performance.now() - startedAt }
}

function indexBytes(): number {
  const stats = getFtsMaintenanceStats()
  return stats ? stats.leafPages * stats.pageSize : 0
}

function fileBytes(): number {
  const stats = getVacuumMaintenanceStats()
  return stats ? stats.pageCount * stats.pageSize : 0
}

import { statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Connection } from '#main/database/connection.ts'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { initDBWorker } from '#main/database/dbWorkerPool.ts'
import {
  migrateEncryptedDatabaseToPlaintext,
  needsDecryptToPlaintextMigration,
} from '#main/database/encryption/conversionToPlain.ts'
import { isOrphanedEncryptedDatabase } from '#main/database/encryption/lostKey.ts'
import { db, initDB } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { probeDatabaseLockWithRetry } from '#main/database/upkeep/lockProbe.ts'
import {
  getFtsMaintenanceStats,
  getVacuumMaintenanceStats,
  type MaintenanceResult,
  runFtsOptimize,
  runMaintenanceVacuum,
} from '#main/database/upkeep/maintenance.ts'
import { evaluateFtsOptimize, evaluateVacuumMaintenance } from '#main/database/upkeep/maintenanceDecisions.ts'
import { rebaseStorePaths } from '#main/database/upkeep/StorePathRebase.ts'
import { type MessageKey, t } from '#main/i18n/mainI18n.ts'
import { needsMailBodyLayoutMove, runMailBodyLayoutMove } from '#main/schema/migrations/mailBodyLayout.ts'
import {
  needsMailsConstraintMigration,
  runMailsConstraintMigration,
} from '#main/schema/migrations/mailsConstraint.ts'
import {
  estimateMailsRowCount,
  needsIsSeenMigration,
  needsMailListIndexMigration,
  needsSenderDomainMigration,
  needsSmartFolderIndexMigration,
  runIsSeenMigration,
  runMailListIndexMigration,
  runSenderDomainMigration,
  runSmartFolderIndexMigration,
} from '#main/schema/startupMigrations.ts'
import { app } from '#platform/app.ts'
import { type Splash, type SplashProgress, showStartupSplash, splashProgress } from './StartupSplash.ts'
import { store } from './Store.ts'
import { handleOrphanedDatabase, showDatabaseLockedDialog } from './startupDialogs.ts'

/** Smaller databases are through before a window could tell anything. */
const SPLASH_FROM_MAILS = 20_000

const FTS_OPTIMIZE_ATTEMPT_KEY = 'dbMaintenance.lastFtsOptimizeAt'
const VACUUM_ATTEMPT_KEY = 'dbMaintenance.lastVacuumAt'
/** Secrets that were sealed in a plain database still lie readable in its free pages. */
const SCRUB_PENDING_KEY = 'dbMaintenance.integrationSecretsScrubPending'

type Migration = {
  isDue: (conn: Connection) => boolean
  run: (conn: Connection, onProgress: SplashProgress) => Promise<unknown>
}

/** Each builds on what stands above it: the first one rebuilds the table that the others change. */
const MIGRATIONS: readonly Migration[] = [
  { isDue: needsMailsConstraintMigration, run: runMailsConstraintMigration },
  { isDue: needsIsSeenMigration, run: runIsSeenMigration },
  { isDue: needsSenderDomainMigration, run: runSenderDomainMigration },
  { isDue: needsSmartFolderIndexMigration, run: runSmartFolderIndexMigration },
  { isDue: needsMailListIndexMigration, run: runMailListIndexMigration },
]

/**
 * Opens the database before any window exists and brings it up to date while
 * nothing else uses the file. Answers false when the user chose to quit instead.
 */
export async function bringUpDatabase(): Promise<boolean> {
  if (!(await clearTheWay())) return false
  initDB()
  logFailure('rebaseStorePaths', () => rebaseStorePaths(db, app.getPath('userData')))
  await runMigrations()
  await moveMailBodyToEndIfNeeded()
  await optimizeMailsIndexIfWorthIt()
  await vacuumIfWorthIt()
  endStartupDbWindow()
  await initDBWorker()
  return true
}

/** Settles what would keep the closed file from opening; the user has the last word. */
async function clearTheWay(): Promise<boolean> {
  while (await probeDatabaseLockWithRetry()) {
    if ((await showDatabaseLockedDialog()) === 'quit') return false
  }
  if (isOrphanedEncryptedDatabase() && !(await handleOrphanedDatabase())) return false
  if (needsDecryptToPlaintextMigration()) {
    // A conversion that fails leaves a file that opens as before.
    await logFailure('migrateEncryptedDatabaseToPlaintext', migrateEncryptedDatabaseToPlaintext)
  }
  return true
}

async function runMigrations(): Promise<void> {
  const due = MIGRATIONS.filter(({ isDue }) => isDue(db))
  if (due.length === 0) return
  const splash = await updateSplash('startupSplash.phase.preparing')
  for (const { isDue, run } of due) {
    // An earlier one may have done its work too.
    if (isDue(db)) await logFailure(run.name, () => run(db, splashProgress(splash)))
  }
  splash.close()
}

/** Bodies that stand in front of small columns make every list page read past them. */
async function moveMailBodyToEndIfNeeded(): Promise<void> {
  if (!needsMailBodyLayoutMove(db)) return
  const isWorthTelling = estimateMailsRowCount(db) > SPLASH_FROM_MAILS
  const splash = isWorthTelling
    ? await updateSplash('startupSplash.phase.reorderingMailStorage', 'indeterminate')
    : null
  try {
    runMailBodyLayoutMove(db, freeDiskBytesForDatabase())
  } finally {
    splash?.close()
  }
}

/** Frees pages, which the VACUUM after it gives back. */
async function optimizeMailsIndexIfWorthIt(): Promise<void> {
  const stats = getFtsMaintenanceStats()
  if (!stats) return
  const { run } = evaluateFtsOptimize({ ...stats, ...circumstances(FTS_OPTIMIZE_ATTEMPT_KEY) })
  if (run) await maintain('runFtsOptimize', FTS_OPTIMIZE_ATTEMPT_KEY, runFtsOptimize)
}

async function vacuumIfWorthIt(): Promise<void> {
  const stats = getVacuumMaintenanceStats()
  if (!stats) return
  const force = store.get(SCRUB_PENDING_KEY) === true
  const { run } = evaluateVacuumMaintenance({ ...stats, ...circumstances(VACUUM_ATTEMPT_KEY), force })
  if (!run) return
  await maintain('runMaintenanceVacuum', VACUUM_ATTEMPT_KEY, () => {
    const result = runMaintenanceVacuum()
    store.delete(SCRUB_PENDING_KEY)
    return result
  })
}

function circumstances(attemptKey: string) {
  return {
    freeDiskBytes: freeDiskBytesForDatabase(),
    lastAttemptAtMs: Number(store.get(attemptKey) ?? 0),
    nowMs: Date.now(),
  }
}

async function maintain(name: string, attemptKey: string, work: () => MaintenanceResult): Promise<void> {
  store.set(attemptKey, Date.now())
  const splash = await updateSplash('startupSplash.phase.compacting', 'indeterminate')
  await logFailure(name, () => {
    const { beforeBytes, afterBytes, durationMs } = work()
    console.info(`[DB] ${name}: ${beforeBytes} → ${afterBytes} bytes in ${Math.round(durationMs)} ms`)
  })
  splash.close()
}

function updateSplash(phase: MessageKey, mode?: 'indeterminate'): Promise<Splash> {
  return showStartupSplash({ title: t('startupSplash.title.databaseUpdate'), phase: t(phase), mode })
}

/** 0 when it cannot be told, which postpones whatever needs room. */
export function freeDiskBytesForDatabase(): number {
  try {
    const { bavail, bsize } = statfsSync(dirname(getDatabasePath()))
    return bavail * bsize
  } catch (error) {
    console.warn('[Main] Could not determine free disk space for database maintenance:', error)
    return 0
  }
}

async function logFailure(name: string, work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error(`[startup] ${name} failed:`, error)
  }
}

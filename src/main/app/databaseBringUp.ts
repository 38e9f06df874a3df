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
import { getVacuumMaintenanceStats, runMaintenanceVacuum } from '#main/database/upkeep/maintenance.ts'
import { evaluateVacuumMaintenance } from '#main/database/upkeep/maintenanceDecisions.ts'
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
import { handleOrphanedDatabase, showDatabaseLockedDialog } from './startupDialogs.ts'
import { store } from './Store.ts'

/** Smaller databases are through before a window could tell anything. */
const SPLASH_FROM_MAILS = 20_000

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
  let splash: Splash | null = null
  for (const { isDue, run } of MIGRATIONS) {
    if (!isDue(db)) continue
    splash ??= await splashForLargeDatabase('startupSplash.phase.preparing')
    await logFailure(run.name, () => run(db, splashProgress(splash)))
  }
  splash?.close()
}

/** Bodies that stand in front of small columns make every list page read past them. */
async function moveMailBodyToEndIfNeeded(): Promise<void> {
  if (!needsMailBodyLayoutMove(db)) return
  const splash = await splashForLargeDatabase('startupSplash.phase.reorderingMailStorage', 'indeterminate')
  try {
    runMailBodyLayoutMove(db, freeDiskBytesForDatabase())
  } finally {
    splash?.close()
  }
}

async function vacuumIfWorthIt(): Promise<void> {
  const stats = getVacuumMaintenanceStats()
  if (!stats) return
  const { run } = evaluateVacuumMaintenance({
    ...stats,
    freeDiskBytes: freeDiskBytesForDatabase(),
    lastAttemptAtMs: Number(store.get(VACUUM_ATTEMPT_KEY) ?? 0),
    nowMs: Date.now(),
    force: store.get(SCRUB_PENDING_KEY) === true,
  })
  if (!run) return
  store.set(VACUUM_ATTEMPT_KEY, Date.now())
  const splash = await splashForLargeDatabase('startupSplash.phase.compacting', 'indeterminate')
  await logFailure('runMaintenanceVacuum', () => {
    const { beforeBytes, afterBytes, durationMs } = runMaintenanceVacuum()
    store.delete(SCRUB_PENDING_KEY)
    console.info(`[DB] VACUUM: ${beforeBytes} → ${afterBytes} bytes in ${Math.round(durationMs)} ms`)
  })
  splash?.close()
}

function splashForLargeDatabase(phase: MessageKey, mode?: 'indeterminate'): Promise<Splash> | null {
  if (estimateMailsRowCount(db) <= SPLASH_FROM_MAILS) return null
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

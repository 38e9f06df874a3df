import { accessSync, constants, existsSync, statfsSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  countAttachmentCacheToSeal,
  countOutgoingFilesToSealAtStart,
  purgeRewrittenTextCacheOnce,
  sealAttachmentCacheAtStart,
  sealOutgoingStoresAtStart,
} from '#main/attachments/stores/storesAtStart.ts'
import { loadDeferredActions } from '#main/automation/engine/deferredQueue.ts'
import { noticeCopiedProfile } from '#main/backup/copiedProfile.ts'
import { openDatabaseAndFinishRestore } from '#main/backup/full/stagedRestore.ts'
import { noticeLostDatabase } from '#main/backup/lostDatabase.ts'
import { makeUpForLostRows, removeOldDamagedFile, rescueDatabase } from '#main/backup/rescuedDatabase.ts'
import { loadOwedDraftUploads } from '#main/compose/upload/owedDrafts.ts'
import { settleProfileImagesAtStart } from '#main/contacts/photos.ts'
import { companionFiles, getDatabasePath, rewrittenCopyOf } from '#main/database/databaseFile.ts'
import {
  migrateEncryptedDatabaseToPlaintext,
  needsDecryptToPlaintextMigration,
} from '#main/database/encryption/conversionToPlain.ts'
import { keyOfDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { isOrphanedEncryptedDatabase, whatKeepsDatabaseClosed } from '#main/database/encryption/lostKey.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { tableExists } from '#main/database/schemaProbes.ts'
import { closeDB, db, initDB, isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { isDiskFullError } from '#main/database/sqliteTransactions.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { forgetFailedIntegrityCheck, hasIntegrityCheckFailed } from '#main/database/upkeep/integrityCheck.ts'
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
import { isDatabaseFileDamaged } from '#main/database/upkeep/soundFile.ts'
import { codeOf } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { type MessageKey, t } from '#main/i18n/mainI18n.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { store } from '#main/runtime/Store.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { needsMailBodyLayoutMove, runMailBodyLayoutMove } from '#main/schema/migrations/mailBodyLayout.ts'
import { estimateMailsRowCount, STARTUP_MIGRATIONS } from '#main/schema/startupMigrations.ts'
import {
  dropUncheckableMasterPassword,
  isMasterPasswordUncheckable,
} from '#main/security/masterPassword/masterPassword.ts'
import { sealReadableKeys, sealReadableSecrets } from '#main/security/sealReadableSecrets.ts'
import { loadHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { app } from '#platform/app.ts'
import { type Splash, showStartupSplash, splashProgress } from './StartupSplash.ts'
import {
  handleOrphanedDatabase,
  showDatabaseLockedDialog,
  showUncheckablePasswordDialog,
} from './startupDialogs.ts'
import type { Step } from './steps.ts'

/** Smaller databases are done before a window could show anything. */
const SPLASH_FROM_MAILS = 20_000

const FTS_OPTIMIZE_ATTEMPT_KEY = 'dbMaintenance.lastFtsOptimizeAt'
const VACUUM_ATTEMPT_KEY = 'dbMaintenance.lastVacuumAt'
const RESCUE_ATTEMPT_KEY = 'dbMaintenance.lastRescueAt'
const DAY_MS = 24 * 3_600_000
const RESCUE_EVERY_MS = 7 * DAY_MS
const RESCUE_PROGRESS_MS = 1_000
/** Secrets that were sealed in a plain database still lie readable in its free pages. */
const SCRUB_PENDING_KEY = 'dbMaintenance.integrationSecretsScrubPending'

/**
 * Opens the database before any window exists and brings it up to date while nothing
 * else uses the file. What would keep it from opening is settled first; the user has
 * the last word and may quit instead.
 */
export const BRING_UP_DATABASE: readonly Step[] = [
  { run: noticeLostDatabase, ifItFails: '[startup] could not tell whether the database file is there:' },
  { run: waitForOtherProgram },
  { run: recoverLostKey },
  // Nothing opens on a full disk.
  {
    run: () => removeOldDamagedFile(freeDiskBytesForDatabase()),
    ifItFails: '[startup] an old damaged database could not be removed:',
  },
  { run: rescueIfDamaged, ifItFails: '[startup] the damaged database could not be rescued:' },
  // One that fails leaves a file that opens as before.
  { run: decryptIfChosen, ifItFails: '[startup] migrateEncryptedDatabaseToPlaintext failed:' },
  { run: openDatabase },
  { run: makeUpForLostRows },
  { run: noticeCopiedProfile, ifItFails: '[startup] could not tell whether the profile folder was copied:' },
  { run: loadDeferredActions, ifItFails: '[automation] actions of rules could not be taken up again:' },
  { run: settleSecrets, ifItFails: '[startup] sealing the readable secrets failed:' },
  { run: () => sealReadableKeys(requestScrub), ifItFails: '[startup] sealing the readable keys failed:' },
  {
    run: () => rebaseStorePaths(db, app.getPath('userData')),
    ifItFails: '[startup] rebaseStorePaths failed:',
  },
  { run: sealStoredFiles, ifItFails: '[startup] sealing the stored files failed:' },
  { run: purgeRewrittenTextCacheOnce, ifItFails: '[AttachmentCache] purge of converted text copies failed:' },
  { run: runMigrations },
  // The steps above may open the database anew, which forgets held back changes.
  { run: () => loadHeldBackTagChanges() },
  { run: loadOwedDraftUploads, ifItFails: '[drafts] could not take back the draft uploads still owed:' },
  { run: moveMailBodyToEndIfNeeded, ifItFails: '[startup] runMailBodyLayoutMove failed:' },
  { run: optimizeMailsIndexIfWorthIt, ifItFails: '[startup] runFtsOptimize failed:' },
  { run: vacuumIfWorthIt, ifItFails: '[startup] runMaintenanceVacuum failed:' },
  { run: leaveCommitsToCheckpoints },
  { run: endStartupDbWindow },
]

let wasKeyLost = false

async function waitForOtherProgram(): Promise<void> {
  while (await probeDatabaseLockWithRetry()) {
    if ((await showDatabaseLockedDialog()) === 'quit') return app.quit()
  }
}

async function recoverLostKey(): Promise<void> {
  // What its own key does not open is rescued first.
  if (!isOrphanedEncryptedDatabase() || whatKeepsDatabaseClosed() === 'damage') return
  wasKeyLost = true
  if (!(await handleOrphanedDatabase())) app.quit()
}

/**
 * The app may have worked beside the damage, but no backup can be made of it, and some mails don't open. Both the check and
 * the rescue read the whole file, so not each start tries in vain.
 */
async function rescueIfDamaged(): Promise<void> {
  const path = getDatabasePath()
  if (!hasIntegrityCheckFailed() || !existsSync(path) || statSync(path).size > freeDiskBytesForDatabase())
    return
  if (wallAgeMs(Number(store.get(RESCUE_ATTEMPT_KEY) ?? 0)) < RESCUE_EVERY_MS) return
  // One that is cut off, or finds no room, is made up for the next day: until then the user has to get in.
  store.set(RESCUE_ATTEMPT_KEY, Date.now() - RESCUE_EVERY_MS + DAY_MS)
  const splash = await updateSplash('startupSplash.phase.recoveringEmails', 'indeterminate')
  const isDamaged = await isDatabaseFileDamaged(path, keyOfDatabaseFile()).finally(splash.close)
  if (!isDamaged || !(await rescue())) store.set(RESCUE_ATTEMPT_KEY, Date.now())
}

/** Minutes for a large file, and whoever sees nothing move ends the app. */
async function rescue(): Promise<boolean> {
  const path = getDatabasePath()
  const phase = 'startupSplash.phase.recoveringEmails'
  const splash = await updateSplash(phase)
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0
  const progress = setInterval(() => {
    splash.update(sizeOf(rewrittenCopyOf(path)), sizeOf(path), t(phase))
  }, RESCUE_PROGRESS_MS)
  try {
    if (!(await rescueDatabase(path, keyOfDatabaseFile()))) return false
    forgetFailedIntegrityCheck()
    // A disk that fails goes on failing.
    store.delete(RESCUE_ATTEMPT_KEY)
    removeOldDamagedFile(freeDiskBytesForDatabase())
    return true
  } finally {
    clearInterval(progress)
    splash.close()
  }
}

/** The database opens beside damage in them, but the app is of no use without. All are short. */
const NEEDED_AT_ONCE = ['mail_accounts', 'mail_account_credentials', 'mailboxes', 'tags', 'outbox']

/** A damaged file opens no better at the next start, so the user must have a way out. */
async function openDatabase(): Promise<void> {
  // Files that may only be read, such as another user's, open all the same, and then nothing is saved.
  for (const file of [getDatabasePath(), ...companionFiles(getDatabasePath())])
    if (existsSync(file)) accessSync(file, constants.W_OK)
  for (let isRescued = false; ; ) {
    try {
      openDatabaseAndFinishRestore()
      for (const table of NEEDED_AT_ONCE) db.prepare(`SELECT count(*) FROM ${table} NOT INDEXED`).get()
      return
    } catch (error) {
      closeDB()
      const isUnreadable = /^SQLITE_IOERR_(SHORT_)?READ/.test(codeOf(error))
      if (!isUnreadable && !/^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(error))) throw error
      console.error('[startup] the database is damaged:', error)
      if (!isRescued) {
        isRescued = await rescue()
        if (isRescued) continue
      }
      // The disk may only be away.
      if (isUnreadable) throw error
      if (!(await handleOrphanedDatabase())) return app.quit()
    }
  }
}

/**
 * A master password that went with the keyring can never be right again. It goes once the user has
 * entered the recovery key or given up the mail, and beside a database that anybody can read. There
 * the user decides whether a keyring that does not answer is gone for good.
 */
async function settleSecrets(): Promise<void> {
  sealReadableSecrets()
  if (!wasKeyLost && isDatabaseOpenedEncrypted()) return
  while (!wasKeyLost && isMasterPasswordUncheckable() && !isSecureStorageAvailable()) {
    const choice = await showUncheckablePasswordDialog()
    if (choice === 'quit') return app.quit()
    if (choice === 'remove') break
  }
  // With a recovery key for this run only, the sealed one waits for the keyring, and so does the password.
  dropUncheckableMasterPassword({ untilNextStart: whatKeepsDatabaseClosed() === 'no keyring' })
}

function requestScrub(): void {
  if (!isDatabaseOpenedEncrypted()) store.set(SCRUB_PENDING_KEY, true)
}

async function decryptIfChosen(): Promise<void> {
  if (needsDecryptToPlaintextMigration()) await migrateEncryptedDatabaseToPlaintext()
}

/** Beside an encrypted database nothing may lie in the clear. */
async function sealStoredFiles(): Promise<void> {
  const hasWork = countAttachmentCacheToSeal() + countOutgoingFilesToSealAtStart() > 0
  const splash = hasWork ? await updateSplash('startupSplash.phase.encryptingFiles') : null
  const onProgress = (done: number, total: number) =>
    splash?.update(done, total, t('startupSplash.phase.encryptingFiles'))
  try {
    await sealAttachmentCacheAtStart(onProgress)
    await sealOutgoingStoresAtStart(onProgress)
    await settleProfileImagesAtStart()
  } finally {
    splash?.close()
  }
}

let hadNoRoom = false

async function runMigrations(): Promise<void> {
  if (!STARTUP_MIGRATIONS.some(({ isDue }) => isDue(db))) return
  const wasHalfMoved = tableExists(db, 'mails_old')
  const splash = await updateSplash('startupSplash.phase.preparing')
  for (const { isDue, run } of STARTUP_MIGRATIONS) {
    if (isLeaving()) return
    try {
      // An earlier one may have done its work too, or made it due.
      if (isDue(db)) await run(db, splashProgress(splash))
    } catch (error) {
      if (isLeaving()) return
      console.error(`[startup] ${run.name} failed:`, error)
      hadNoRoom ||= isDiskFullError(error)
      // Some mails are still in the old table: they would not show, and nothing may judge by those that are there.
      if (/^SQLITE_(FULL|IOERR)/.test(codeOf(error)) && tableExists(db, 'mails_old')) {
        splash.close()
        throw error
      }
    }
  }
  // The schema's set-up left out whatever needs every mail; opening the database again makes up for it.
  if (wasHalfMoved && !isLeaving() && !tableExists(db, 'mails_old')) {
    closeDB()
    initDB()
  }
  splash.close()
}

/** The app works, but slower, and searches may find nothing until a start that has room. */
export function tellOfMissingRoom(): void {
  if (!hadNoRoom) return
  broadcast('show-toast', {
    type: 'error',
    title: '',
    message: t('dialog.startupError.diskFull'),
    timeoutMs: 0,
  })
}

/** From here on windows wait for them. */
function leaveCommitsToCheckpoints(): void {
  db.pragma('wal_autocheckpoint = 0')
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
  if (run) await maintain(FTS_OPTIMIZE_ATTEMPT_KEY, runFtsOptimize)
}

async function vacuumIfWorthIt(): Promise<void> {
  const stats = getVacuumMaintenanceStats()
  if (!stats) return
  const force = store.get(SCRUB_PENDING_KEY) === true
  const { run } = evaluateVacuumMaintenance({ ...stats, ...circumstances(VACUUM_ATTEMPT_KEY), force })
  if (!run) return
  await maintain(VACUUM_ATTEMPT_KEY, runMaintenanceVacuum)
  store.delete(SCRUB_PENDING_KEY)
}

function circumstances(attemptKey: string) {
  return {
    freeDiskBytes: freeDiskBytesForDatabase(),
    lastAttemptAtMs: Number(store.get(attemptKey) ?? 0),
    nowMs: Date.now(),
  }
}

async function maintain(attemptKey: string, work: () => MaintenanceResult): Promise<void> {
  store.set(attemptKey, Date.now())
  const splash = await updateSplash('startupSplash.phase.compacting', 'indeterminate')
  try {
    const { beforeBytes, afterBytes, durationMs } = work()
    console.info(`[DB] ${work.name}: ${beforeBytes} → ${afterBytes} bytes in ${Math.round(durationMs)} ms`)
  } finally {
    splash.close()
  }
}

function updateSplash(phase: MessageKey, mode?: 'indeterminate'): Promise<Splash> {
  return showStartupSplash({ title: t('startupSplash.title.databaseUpdate'), phase: t(phase), mode })
}

/** 0 when it cannot be told, which postpones whatever needs room. */
function freeDiskBytesForDatabase(): number {
  try {
    const { bavail, bsize } = statfsSync(dirname(getDatabasePath()))
    return bavail * bsize
  } catch (error) {
    console.warn('[Main] Could not determine free disk space for database maintenance:', error)
    return 0
  }
}

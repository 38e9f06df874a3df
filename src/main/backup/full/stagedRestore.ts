import { existsSync, rmSync } from 'node:fs'
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { companionFiles, getDatabasePath } from '#main/database/databaseFile.ts'
import {
  getDatabaseEncryptionKey,
  restoreDatabaseKeyState,
  snapshotDatabaseKeyState,
} from '#main/database/encryption/databaseKey.ts'
import {
  adoptDatabaseFileKey,
  type DatabaseFileKey,
  findDatabaseFileKey,
} from '#main/database/encryption/foreignFileKey.ts'
import { isSealedValueUnreadable } from '#main/database/encryption/SecureStorage.ts'
import { db, initDB } from '#main/database/sqliteDatabase.ts'
import { truncateWal } from '#main/database/upkeep/walCheckpoints.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { moveFileSync } from '#main/foundation/moveFile.ts'
import { clearIntegrationSecrets, switchScriptsOff } from '#main/integrations/IntegrationSecrets.ts'
import { store } from '#main/runtime/Store.ts'
import { app } from '#platform/app.ts'
import type { RestoreReport } from '../channels.ts'
import { holdRestoredQueues } from './heldQueues.ts'
import { disownOutsideFiles } from './outsideFiles.ts'
import { unsealed, withRestoredValues } from './restoredStore.ts'
import {
  noteManifest,
  type RestoreManifest,
  readStagedRestore,
  readUndoFile,
  removeManifest,
  removeQuietly,
  type Swap,
  swapOf,
  sweepOrphanedStaging,
  writeUndoFile,
} from './restoreManifest.ts'

/**
 * A database is never swapped under a running app, so a restore only stages its files, and the next
 * start renames them into place. The manifest's phase tells a start what to do: "staged" swaps,
 * "applying" goes back, "applied" opens the restored database, "finished" cleans up. Wherever the
 * app ends, the next start has the old profile or the new one, whole.
 */

export const RESTORE_REPORT_STORE_KEY = 'fullBackupRestoreReport'
const MAX_OPEN_ATTEMPTS = 3

/** Before anything reads the settings or the database. Throws when neither profile can be had now; the next start tries again. */
export function applyStagedRestore(): void {
  const manifest = readStagedRestore()
  if (!manifest) return sweepOrphanedStaging()
  if (manifest.phase === 'finished') return cleanupFinishedRestore(manifest)
  if (manifest.phase === 'applying') return rollbackStagedRestore(manifest, 'The restore was interrupted.')
  if (manifest.phase === 'applied') {
    if (manifest.openAttempts >= MAX_OPEN_ATTEMPTS)
      rollbackStagedRestore(manifest, 'The restored database did not open.')
    return
  }
  try {
    swapIn(manifest)
    console.info('[restore] the full backup is in place, the database opens next')
  } catch (error) {
    console.error('[restore] swapping the full backup in failed:', error)
    rollbackStagedRestore(readStagedRestore() ?? manifest, errorMessage(error))
  }
}

/** Opens the database. The queues of a restored one are held in the same turn, before any job could send from them. */
export function openDatabaseAndFinishRestore(): void {
  const manifest = readStagedRestore()
  if (manifest?.phase !== 'applied') return initDB()
  try {
    noteManifest({ ...manifest, openAttempts: manifest.openAttempts + 1 })
    initDB()
  } catch (error) {
    console.error('[restore] the restored database did not open:', error)
    rollbackStagedRestore(manifest, 'The restored database did not open.')
    return initDB()
  }
  finishStagedRestore(manifest)
  cleanupFinishedRestore(manifest)
}

export function takeRestoreReport(): RestoreReport | null {
  const report = store.get(RESTORE_REPORT_STORE_KEY)
  if (!isRecord(report)) return null
  store.delete(RESTORE_REPORT_STORE_KEY)
  return report as unknown as RestoreReport
}

function databaseSwap({ stamp, stagedDb }: RestoreManifest): Swap {
  return { ...swapOf(getDatabasePath(), stamp), staging: stagedDb }
}

/** The write-ahead log goes wherever its database goes: beside another one it would corrupt that. */
const withCompanions = (path: string) => [path, ...companionFiles(path)]

function moveExisting(from: string[], to: string[]): void {
  for (const [at, path] of from.entries()) if (existsSync(path)) moveFileSync(path, to[at]!)
}

function swapIn(manifest: RestoreManifest): void {
  const fileKey = checkedFileKey(manifest)
  writeUndoFile(manifest.stamp, store.snapshot())
  noteManifest({ ...manifest, phase: 'applying' })

  const database = databaseSwap(manifest)
  moveExisting(withCompanions(database.target), withCompanions(database.replaced))
  moveFileSync(database.staging, database.target)
  for (const { target, staging, replaced } of manifest.dirs) {
    moveExisting([target], [replaced])
    moveFileSync(staging, target)
  }
  store.replace(withRestoredValues(store.snapshot(), manifest.store))
  adoptDatabaseFileKey(fileKey)
  noteManifest({ ...manifest, phase: 'applied' })
}

/** Throws, with nothing changed yet, unless everything staged is there and opens. */
function checkedFileKey({ stagedDb, dirs, fileKey }: RestoreManifest): DatabaseFileKey {
  if (!existsSync(stagedDb)) throw new Error('The staged database file is missing.')
  const missing = dirs.find(({ staging }) => !existsSync(staging))
  if (missing) throw new Error(`Staged files are missing: ${basename(missing.staging)}`)
  const key = fileKey.encrypted ? unsealed(fileKey.sealedKey) : null
  if (fileKey.encrypted && !key)
    throw new Error('The key of the restored database does not open on this device.')
  const found = findDatabaseFileKey(stagedDb, [key])
  if (found?.encrypted !== fileKey.encrypted)
    throw new Error('The staged database file does not open with its key.')
  return found
}

/** Only while the database is closed. */
function rollbackStagedRestore(manifest: RestoreManifest, reason: string): void {
  console.warn(`[restore] putting the previous data back: ${reason}`)
  if (manifest.phase === 'applied') noteManifest({ ...manifest, phase: 'applying' })
  if (manifest.phase !== 'staged') {
    swapBack(manifest)
    const before = readUndoFile(manifest.stamp)
    // On a full disk, the store that could not be changed can't be written again either.
    if (before && !isDeepStrictEqual(before, store.snapshot())) store.replace(before)
    restoreDatabaseKeyState({ ...snapshotDatabaseKeyState(), cachedKey: null })
  }
  removeManifest()
  sweepOrphanedStaging()
  const report: RestoreReport = { ok: false, error: reason, meta: manifest.meta }
  guarded('[restore] the report could not be stored:', () => store.set(RESTORE_REPORT_STORE_KEY, report))
}

/**
 * Every staged path existed when the swap began, so one that is missing has taken its target's place.
 * The files alone tell what is left to undo, which makes this safe to interrupt and to repeat.
 */
function swapBack(manifest: RestoreManifest): void {
  const database = databaseSwap(manifest)
  if (!existsSync(database.staging)) {
    for (const companion of companionFiles(database.target)) rmSync(companion, { force: true })
    moveExisting([database.target], [database.staging])
  }
  moveExisting(withCompanions(database.replaced), withCompanions(database.target))
  for (const { target, staging, replaced } of manifest.dirs) {
    if (!existsSync(staging)) moveExisting([target], [staging])
    moveExisting([replaced], [target])
  }
}

function finishStagedRestore(manifest: RestoreManifest): void {
  const held = holdRestoredQueues(db)
  disownOutsideFiles(db, app.getPath('userData'))
  const scriptsSwitchedOff = switchScriptsOff(db)
  const report: RestoreReport = {
    ok: true,
    credentialsNotTransferred: manifest.credentialsNotTransferred,
    integrationsNotTransferred: guarded(
      '[restore] clearing the integration sign-ins failed:',
      () => clearIntegrationSecrets(db),
      [],
    ),
    hasOtherKey: hasOtherKey(manifest),
    lacksMasterPassword: manifest.hadMasterPassword && !store.has('masterPasswordHash'),
    lacksStartAtLogin: manifest.startedAtLogin && !app.getLaunchAtLogin(),
    scriptsSwitchedOff,
    privateKeysUnreadable: guarded(
      '[restore] looking at the private keys failed:',
      () => ({ pgp: unreadableKeysIn('pgp_keys'), smime: unreadableKeysIn('smime_certificates') }),
      { pgp: 0, smime: 0 },
    ),
    ...held,
    meta: manifest.meta,
  }
  store.set(RESTORE_REPORT_STORE_KEY, report)
  // The queues are held only in the log so far.
  truncateWal(db)
  noteManifest({ ...manifest, phase: 'finished' })
  console.info(
    `[restore] full backup restored: ${held.outboxHeld} outbox mail(s), ${held.queueHeld} queued action(s) and ${held.calendarHeld} calendar change(s) held`,
  )
}

function hasOtherKey({ stamp }: RestoreManifest): boolean {
  const before = unsealed(readUndoFile(stamp)?.encryptedDbKey)
  const now = getDatabaseEncryptionKey()
  return before !== null && now !== null && before !== now
}

/** Own private keys that do not open on this device, as in a backup of another one. */
function unreadableKeysIn(table: 'pgp_keys' | 'smime_certificates'): number {
  const sql = `SELECT encrypted_private_key FROM ${table} WHERE is_private = 1`
  return db.prepare<[], Buffer>(sql).pluck().all().filter(isSealedValueUnreadable).length
}

function cleanupFinishedRestore(manifest: RestoreManifest): void {
  removeQuietly(
    ...withCompanions(databaseSwap(manifest).replaced),
    ...manifest.dirs.map(({ replaced }) => replaced),
  )
  guarded('[restore] the manifest could not be removed:', removeManifest)
  sweepOrphanedStaging()
}

import { rmSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { companionFiles, getDatabasePath } from '../databaseFile.ts'
import { recreateTables, releaseDatabase } from '../databaseUsers.ts'
import { withLanesPaused } from '../dbWorkerPool.ts'
import { closeDB, db, initDB } from '../sqliteDatabase.ts'
import { wipeFileStores } from '../storeFolders.ts'
import { integrityCheck } from '../upkeep/integrityCheck.ts'
import { isSyncActive } from '../upkeep/walCheckpoints.ts'
import {
  forgetSetupKey,
  holdsUserData,
  storeDatabaseKey,
  storedDatabaseKey,
  storePlainMode,
  takeSetupKey,
} from './databaseKey.ts'
import { clearNewKeyNotice, noteLocalDataReset } from './localDataReset.ts'
import { isSecureStorageAvailable } from './SecureStorage.ts'

let inFlight: Promise<void> = Promise.resolve()

/**
 * Commits the user's answer of the first-run set-up. The very first start created
 * an empty plain database; when the answer asks for the other mode, that file is
 * replaced, encrypted with exactly the recovery key that the set-up showed. A
 * database that holds anything of the user is never replaced. Calls run one after
 * the other; errors of the new open pass to the caller.
 */
export function applyDatabaseEncryptionChoice(enabled: boolean): Promise<void> {
  const run = inFlight.then(() => applyChoice(enabled))
  inFlight = run.catch(() => {})
  return run
}

async function applyChoice(enabled: boolean): Promise<void> {
  const encrypt = enabled && isSecureStorageAvailable()
  const isEncrypted = storedDatabaseKey() !== null
  if (encrypt === isEncrypted) {
    settings().set('dbEncryptionActive', encrypt)
    forgetSetupKey()
    return
  }
  if (mustKeepFile()) return
  const [target, current] = encrypt ? ['ENCRYPTED', 'PLAINTEXT'] : ['PLAINTEXT', 'ENCRYPTED']
  console.info(`[DB] Applying first-run encryption choice: ${target} (was ${current})`)

  const checkStopped = integrityCheck.stop('encryption mode switch')
  await endOtherConnections('Could not shut down the phishing worker before mode switch:')
  await checkStopped
  await withLanesPaused(() => replaceFile(encrypt))
  // A worker that started meanwhile may hold the old file or key.
  await endOtherConnections('Post-switch phishing worker shutdown failed:')
}

async function replaceFile(encrypt: boolean): Promise<void> {
  if (mustKeepFile()) return
  closeDB()

  // Should the app end between the removal and the new key, the next start makes a key that nobody has seen.
  if (encrypt) noteLocalDataReset()
  const path = getDatabasePath()
  if (!(await removePatiently(path))) {
    console.error(
      '[DB] applyDatabaseEncryptionChoice: database file still locked after retries — aborting mode switch to avoid corrupting it. Reopening in the current mode; encryption preference not applied this run.',
    )
    forgetSetupKey()
    try {
      initDB()
    } catch (error) {
      console.error('[DB] Reopen after aborted mode switch failed:', errorMessage(error))
    }
    return
  }
  // Stored at once: should the app end here, the next start creates the file with this key.
  if (encrypt) storeDatabaseKey(takeSetupKey())
  else storePlainMode()
  clearNewKeyNotice()
  forgetSetupKey()
  for (const companion of companionFiles(path)) await removePatiently(companion)
  wipeFileStores('mode switch')
  initDB()
  await recreateTables()
}

function mustKeepFile(): boolean {
  const reason = databaseHasUserData()
    ? 'database already has user data — refusing to recreate it.'
    : isSyncActive() && 'a mail sync is active — refusing to recreate the database.'
  if (!reason) return false
  console.warn(`[DB] applyDatabaseEncryptionChoice: ${reason} Encryption mode left unchanged.`)
  return true
}

function databaseHasUserData(): boolean {
  if (!db) return false
  try {
    return holdsUserData(db)
  } catch (error) {
    console.warn('[DB] databaseHasUserData probe failed, assuming non-empty:', error)
    return true
  }
}

async function endOtherConnections(failure: string): Promise<void> {
  try {
    await releaseDatabase()
  } catch (error) {
    console.warn(`[DB] ${failure}`, errorMessage(error))
  }
}

/** A process that just ended may hold the file a moment longer. */
async function removePatiently(path: string): Promise<boolean> {
  for (let attempt = 1; ; attempt++) {
    try {
      rmSync(path, { force: true })
      return true
    } catch (error) {
      if (attempt === 5) {
        console.warn(`[DB] Could not remove ${path} during mode switch: ${errorMessage(error)}`)
        return false
      }
      await delay(150)
    }
  }
}

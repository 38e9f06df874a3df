import { existsSync } from 'node:fs'
import { renameDurably } from '#main/foundation/moveFile.ts'
import { settings } from '#main/foundation/settings.ts'
import { type Connection, configureConnection, openConnection } from './connection.ts'
import { getDatabasePath, removeRewrittenCopies } from './databaseFile.ts'
import { forgetDatabase } from './databaseUsers.ts'
import {
  getOrCreateDatabaseKey,
  isDatabaseEncryptionEnabled,
  isFirstRunPending,
} from './encryption/databaseKey.ts'
import { readPlaintextEnvelope } from './encryption/SecureStorage.ts'
import { isLockTimingEnabled, noteMainLockWait } from './lockTiming.ts'
import { shapeStatements } from './shapedStatements.ts'
import { useImmediateTransactions } from './sqliteTransactions.ts'
import { isStartupDbWindowOpen } from './startupWindow.ts'
import { integrityCheck } from './upkeep/integrityCheck.ts'
import { schedulePageCacheWarmup } from './upkeep/pageCacheWarmup.ts'
import {
  checkpointBeforeClose,
  isSyncActive,
  startWalCheckpoints,
  stopWalCheckpoints,
} from './upkeep/walCheckpoints.ts'

/** 64 MB. */
const STARTUP_CHECKPOINT_PAGES = 16_000

const CLOSED = null as unknown as Connection

/**
 * The main connection, for short statements on the main thread; long reads and
 * batches of writes go through `dbAsync`. Null before `initDB`, after `closeDB`
 * and for a moment while the first-run set-up replaces the file, which only code
 * that may run at those times has to test.
 */
export let db: Connection = CLOSED

let openedEncrypted = false

type SetUpSchema = (conn: Connection, options: { encrypted: boolean }) => void

let setUpSchema: SetUpSchema | null = null

/** What creates the schema and brings an older one up to date, on each open. */
export function provideSchemaSetUp(setUp: SetUpSchema): void {
  setUpSchema = setUp
}

/**
 * Opens the database, creating the file when there is none, and brings its schema
 * up to date. Throws, with nothing left open, when the stored key does not open or
 * does not fit the file.
 */
export function initDB(): void {
  if (!setUpSchema) throw new Error('The schema set-up has not been provided')
  const key = getOrCreateDatabaseKey()
  removeRewrittenCopies(getDatabasePath())
  openMainConnection(key)
  openedEncrypted = key !== null
  if (openedEncrypted) console.info('[DB] Database encryption enabled (SQLCipher AES-256)')
  else console.warn(`[DB] Database running UNENCRYPTED (${whyPlain()})`)
  try {
    setUpSchema(db, { encrypted: openedEncrypted })
  } catch (error) {
    closeMainConnection()
    throw error
  }
  integrityCheck.schedule()
  schedulePageCacheWarmup()
  shapeStatements(db)
}

function openMainConnection(key: string | null): void {
  db = openConnection(getDatabasePath(), key)
  try {
    useImmediateTransactions(db, isLockTimingEnabled() ? noteMainLockWait : undefined)
    configureConnection(db)
    // Nobody waits for a commit of the start, and without checkpoints its migrations need several times the room.
    db.pragma(`wal_autocheckpoint = ${isStartupDbWindowOpen() ? STARTUP_CHECKPOINT_PAGES : 0}`)
    startWalCheckpoints(db)
  } catch (error) {
    closeMainConnection()
    throw error
  }
}

function closeMainConnection(): void {
  stopWalCheckpoints()
  db.close()
  db = CLOSED
}

/**
 * Puts another file with the same rows and key in the place of the database file and
 * goes on with it. Only while no other connection is open: throws otherwise, and the
 * old file stays.
 */
export function exchangeDatabaseFile(replacement: string): void {
  const path = getDatabasePath()
  closeMainConnection()
  try {
    // The last connection takes its write-ahead log away; one that is left belongs to the old file.
    if (existsSync(`${path}-wal`)) throw new Error('Another connection holds the database file')
    renameDurably(replacement, path)
  } finally {
    openMainConnection(getOrCreateDatabaseKey())
    shapeStatements(db)
  }
}

function whyPlain(): string {
  if (!isDatabaseEncryptionEnabled()) return 'encryption disabled in settings'
  return isFirstRunPending()
    ? 'until the first-run setup is done'
    : 'no secure storage available on this system'
}

/**
 * Folds the write-ahead log and closes the main connection. The worker pool is to
 * be shut down before; a connection that still reads leaves the log for the next
 * start. Never throws.
 */
export function closeDB(): void {
  stopWalCheckpoints()
  if (!db) return
  try {
    // The killed process may hold the file for a moment longer.
    if (integrityCheck.kill('closeDB')) db.pragma('busy_timeout = 1000')
    const { checkpointed, busy, error } = checkpointBeforeClose(db)
    if (busy) {
      console.error(
        `[closeDB] WAL checkpoint busy: another connection still reads. syncActive=${isSyncActive()}. The WAL stays for the next startup.`,
      )
    } else if (!checkpointed) {
      console.error(
        `[closeDB] WAL checkpoint failed after 5 retries. syncActive=${isSyncActive()}. Next startup may block on the stale WAL. Error:`,
        error,
      )
    }
    db.close()
  } catch (error) {
    console.error('closeDB failed:', error)
  } finally {
    db = CLOSED
    forgetDatabase()
  }
}

/** The mode of the open file, whatever the settings say. */
export function isDatabaseOpenedEncrypted(): boolean {
  return openedEncrypted
}

/** Whether the open file is encrypted and its key really sealed, not in a readable envelope. */
export function isDatabaseProtectedAtRest(): boolean {
  try {
    const sealed = settings().get('encryptedDbKey')
    return (
      openedEncrypted &&
      typeof sealed === 'string' &&
      sealed !== '' &&
      readPlaintextEnvelope(Buffer.from(sealed, 'base64')) === null
    )
  } catch {
    return false
  }
}

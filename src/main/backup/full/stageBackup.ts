import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { type Connection, openConnection } from '#main/database/connection.ts'
import { getDatabasePath, removeCompanionFiles } from '#main/database/databaseFile.ts'
import { keyOfDatabaseFile, probeDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { type DatabaseFileKey, findDatabaseFileKey } from '#main/database/encryption/foreignFileKey.ts'
import { encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isDatabaseFileSound } from '#main/database/upkeep/soundFile.ts'
import { guarded } from '#main/foundation/failures.ts'
import { localMailStoreDir } from '#main/localCopy/mails/LocalMailStore.ts'
import { app } from '#platform/app.ts'
import { fileMetaText, newStamp } from '../fileChoice.ts'
import { rescueDatabase } from '../rescuedDatabase.ts'
import type { BackupSource } from './readBackup.ts'
import { copyFileRange, createFile, extractLocalFiles, extractStoreFiles } from './records.ts'
import { stagedStoreFromBackup, unsealed } from './restoredStore.ts'
import { noteManifest, removeManifest, type Swap, swapOf, sweepOrphanedStaging } from './restoreManifest.ts'

type StagingRefusal =
  'damaged' | 'localFilesFailed' | 'storeFilesFailed' | 'stagingFailed' | 'keyRequired' | 'composeOpen'

export interface StagingQuestions {
  /** Asks the user until `tryKey` returns something; null when they give up. */
  askForKey(tryKey: (key: string) => DatabaseFileKey | null): Promise<DatabaseFileKey | null>
  isComposing(): boolean
}

/**
 * Unpacks a backup beside the live data, which it never touches, for the next start to swap in.
 * It takes the place of an earlier staged one. Unless it returns "staged", nothing of it is left.
 */
export async function stageBackup(
  file: FileHandle,
  source: BackupSource,
  questions: StagingQuestions,
): Promise<'staged' | StagingRefusal> {
  removeManifest()
  sweepOrphanedStaging()
  let outcome: 'staged' | StagingRefusal | undefined
  try {
    outcome = await stage(file, source, questions)
    return outcome
  } finally {
    if (outcome !== 'staged') sweepOrphanedStaging()
  }
}

async function stage(
  file: FileHandle,
  source: BackupSource,
  { askForKey, isComposing }: StagingQuestions,
): Promise<'staged' | StagingRefusal> {
  const decision = stagedStoreFromBackup(source.store)
  if (!decision) return 'damaged'
  const stamp = newStamp()
  const stagedDb = swapOf(getDatabasePath(), stamp).staging
  const dirs = await unpack(file, source, stamp, stagedDb)
  if (typeof dirs === 'string') return dirs

  const knownKeys = [keyOfDatabaseFile(), unsealed(Object(source.store).encryptedDbKey)]
  const fileKey =
    findDatabaseFileKey(stagedDb, knownKeys) ?? (await askForKey(key => findDatabaseFileKey(stagedDb, [key])))
  if (!fileKey) return 'keyRequired'
  const key = fileKey.encrypted ? fileKey.key : null
  if (!(await isDatabaseFileSound(stagedDb, key))) {
    // One that has lost whole tables would take away more than it brings. Any other may be the only one that is left.
    if (probeDatabaseFile(stagedDb, key) || !(await rescueDatabase(stagedDb, key))) return 'damaged'
  }
  if (!decision.store.mailCredentials && !hasOnlyKnownLogins(stagedDb, key)) {
    decision.store.mailCredentials = { delete: true }
    decision.credentialsNotTransferred = true
  }
  dropForeignTriggers(stagedDb, key)
  removeCompanionFiles(stagedDb)
  // All this may have taken long.
  if (isComposing()) return 'composeOpen'

  noteManifest({
    format: 1,
    stamp,
    stagedDb,
    dirs,
    ...decision,
    fileKey: fileKey.encrypted ? { encrypted: true, sealedKey: encryptToBase64(fileKey.key) } : fileKey,
    phase: 'staged',
    meta: fileMetaText(source.meta),
    openAttempts: 0,
  })
  return 'staged'
}

/** A side without a stored choice uses STARTTLS unless it has TLS from the first byte. */
const sideSql = (side: string) => `${side}_server, ${side}_username, ${side}_port, ifnull(${side}_secure, 0),
  ifnull(${side}_starttls, NOT ifnull(${side}_secure, 0))`
const LOGINS = `
  SELECT mail_account_id, ${sideSql('incoming')}, ${sideSql('outgoing')} FROM mail_account_credentials`

/**
 * A backup without passwords leaves this installation's, which are stored by account id. They may stay
 * only where every account still reaches its server in the same way, or somebody else would get them.
 */
function hasOnlyKnownLogins(path: string, key: string | null): boolean {
  const loginsOf = (conn: Connection) =>
    conn
      .prepare(LOGINS)
      .raw()
      .all()
      .map(login => JSON.stringify(login))
  const staged = openConnection(path, key, { readonly: true, fileMustExist: true })
  const agree = () => {
    const known = loginsOf(db)
    return loginsOf(staged).every(login => known.includes(login))
  }
  // A database from before one of these columns tells nothing.
  const doAgree = guarded('[backup] the logins in the backup could not be compared:', agree, false)
  staged.close()
  return doAgree
}

const TRIGGERS_AND_VIEWS = "SELECT type, name, sql FROM sqlite_master WHERE type IN ('trigger', 'view')"

/**
 * A trigger or view of somebody else's making could undo whatever the app decides about the restored data.
 * The app's own ones of an older version are made again when the database opens.
 */
function dropForeignTriggers(path: string, key: string | null): void {
  type Entry = { type: string; name: string; sql: string }
  const own = new Set(
    db
      .prepare<[], Entry>(TRIGGERS_AND_VIEWS)
      .all()
      .map(({ sql }) => sql),
  )
  const staged = openConnection(path, key, { fileMustExist: true })
  for (const { type, name, sql } of staged.prepare<[], Entry>(TRIGGERS_AND_VIEWS).all())
    if (!own.has(sql)) staged.exec(`DROP ${type} "${name.replaceAll('"', '""')}"`)
  staged.close()
}

async function unpack(
  file: FileHandle,
  { db, local, stores }: BackupSource,
  stamp: string,
  stagedDb: string,
): Promise<Swap[] | StagingRefusal> {
  const fails = (what: string, work: () => Promise<void>) =>
    guarded(`backup:import-full-apply: ${what} did not unpack:`, () => work().then(() => false), true)
  const dirs: Swap[] = []
  if (local) {
    const swap = swapOf(localMailStoreDir(), stamp)
    if (await fails('Local Folders files', () => extractLocalFiles(file, local, swap.staging)))
      return 'localFilesFailed'
    dirs.push(swap)
  }
  if (stores) {
    const swaps = stores.stores.map(name => swapOf(join(app.getPath('userData'), name), stamp))
    const targets = new Map(stores.stores.map((name, at) => [name, swaps[at]!.staging]))
    if (await fails('stored files', () => extractStoreFiles(file, stores, targets))) return 'storeFilesFailed'
    dirs.push(...swaps)
  }
  const writeDatabase = () =>
    createFile(stagedDb, staged =>
      Buffer.isBuffer(db) ? staged.writeFile(db) : copyFileRange(file, db, staged),
    )
  return (await fails('the database', writeDatabase)) ? 'stagingFailed' : dirs
}

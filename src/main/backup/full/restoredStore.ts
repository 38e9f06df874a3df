/*
 * Decides what a backup's settings copy may change in this installation's store, in two steps that
 * run in different starts of the app. While staging, the copy is reduced to a decision that is
 * saved as JSON in the restore manifest. When the files are swapped in, that decision is merged
 * into a snapshot of the current store. Keys outside the two settings and the database state never
 * cross over. Credentials are sealed or proven to open here during the first step, so the merge
 * only moves values.
 */
import { decryptFromBase64, encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { ONE_TIME_REPAIR_KEYS } from '#main/intake/repairs/oneTimeRepairs.ts'

/** What a restore takes from the settings store of a backup. The master password and all else stay this installation's. */

type Change = { set: unknown } | { delete: true }

/**
 * For both optional fields, absence keeps the current value, and JSON keeps that apart from an
 * explicit delete.
 */
export interface StagedStore {
  appSettings?: Change
  mailCredentials?: Change
  /**
   * Filtered by key only; the shapes are checked when the values are merged.
   */
  databaseState: Record<string, unknown>
}

/**
 * Does not coerce, so "3", NaN and null all fail.
 */
const isVersion = Number.isFinite
const isText = (value: unknown) => typeof value === 'string'
const listOf = (fits: (entry: unknown) => boolean) => (value: unknown) =>
  Array.isArray(value) && value.every(fits)

/** Keys that describe the database's content, such as repairs that have run on it. They travel with the file. */
const DATABASE_STATE_SHAPES: Record<string, (value: unknown) => boolean> = {
  mailboxSwitch: isRecord,
  uidRemapPendingMailboxes: listOf(isText),
  uidGenerationScanVersion: isVersion,
  uidDuplicateRowsRepairVersion: isVersion,
  threadAccountMismatchRepairVersion: isVersion,
  flaggedWithoutColorRepairVersion: isVersion,
  ownPgpKeyTwinsRepairVersion: isVersion,
  multiSenderPgpVerdictRecheckVersion: isVersion,
  threadRebuildSchemaVersion: isVersion,
  threadBuildRefreshVersion: isVersion,
  ...Object.fromEntries(ONE_TIME_REPAIR_KEYS.map(key => [key, isVersion])),
  orphanedDupRowBodiesVersion: isVersion,
  attachmentCacheRewrittenTextPurgeVersion: isVersion,
  smimeVerdictRecheckVersion: isVersion,
  smimeBackfill: isRecord,
  smimeRootsBundleVersion: isText,
  smimeRootsRemoved: listOf(isText),
  smimeTlsRootsRetired: value => typeof value === 'boolean',
  dbMaintenance: isRecord,
  threadRebuildPendingAccounts: listOf(id => Number.isInteger(id) && (id as number) > 0),
  localDataReset: isRecord,
}

const DELETE = { delete: true } as const

export interface StoreDecision {
  store: StagedStore
  /**
   * Staging also sets this when the backup has no credentials and its accounts' logins differ from
   * the ones here.
   */
  credentialsNotTransferred: boolean
  /** What the other computer had, and no backup brings along. */
  hadMasterPassword: boolean
  startedAtLogin: boolean
}

/** Null for a store of a shape that no version wrote. */
export function stagedStoreFromBackup(copy: unknown): StoreDecision | null {
  // A null copy clears both settings, while an undefined one becomes {} and leaves both as they
  // are.
  const content = copy === null ? { appSettings: null, mailCredentials: null } : (copy ?? {})
  if (!isRecord(content)) return null
  const { appSettings, mailCredentials } = content
  const store: StagedStore = {
    databaseState: Object.fromEntries(
      Object.entries(content).filter(([key]) => Object.hasOwn(DATABASE_STATE_SHAPES, key)),
    ),
  }

  if (appSettings === null) store.appSettings = DELETE
  else if (isRecord(appSettings)) store.appSettings = { set: appSettings }
  else if (appSettings !== undefined) return null

  // Null has to be tested first, because its typeof is 'object' too.
  if (mailCredentials === null) store.mailCredentials = DELETE
  else if (typeof mailCredentials === 'object')
    store.mailCredentials = { set: encryptToBase64(JSON.stringify(mailCredentials)) }
  else if (typeof mailCredentials === 'string') store.mailCredentials = carriedCredentials(mailCredentials)
  else if (mailCredentials !== undefined) return null

  // The comparison is by identity, so carriedCredentials must return the shared DELETE object
  // itself.
  return {
    store,
    credentialsNotTransferred: typeof mailCredentials === 'string' && store.mailCredentials === DELETE,
    hadMasterPassword: Boolean(content.masterPasswordHash),
    startedAtLogin: content.startsAtLogin === true,
  }
}

/** Very old backups hold them as plain JSON. */
function carriedCredentials(stored: string): Change {
  // Text that opens on this device is kept sealed as it is. Otherwise '{"1":"x"}' gets sealed now,
  // and '5' or 'null' leads to a delete.
  if (unsealed(stored) !== null) return { set: stored }
  const plain = parsedJson(stored)
  return typeof plain === 'object' && plain !== null ? { set: encryptToBase64(stored) } : DELETE
}

/** Null for what was sealed on another device. */
export function unsealed(sealed: unknown): string | null {
  try {
    return typeof sealed === 'string' ? decryptFromBase64(sealed) : null
  } catch {
    return null
  }
}

/** The content of this installation's store after the restore. */
export function withRestoredValues(
  current: Record<string, unknown>,
  staged: StagedStore,
): Record<string, unknown> {
  const content = { ...current }
  for (const key of ['appSettings', 'mailCredentials'] as const) {
    const change = staged[key]
    if (change && 'set' in change) content[key] = change.set
    else if (change) delete content[key]
  }
  // Walks the known keys rather than the staged ones, so a marker that the backup lacks is cleared
  // too. With a current uidGenerationScanVersion of 4 and none staged, the key disappears instead
  // of vouching for a database that was swapped out.
  for (const [key, fits] of Object.entries(DATABASE_STATE_SHAPES)) {
    const value = staged.databaseState[key]
    delete content[key]
    if (fits(value)) content[key] = value
    else if (value !== undefined)
      console.warn(`[backup] ${key} in the backup has an unexpected shape and is cleared`)
  }
  return content
}

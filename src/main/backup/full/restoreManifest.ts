import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeAtomically } from '#main/attachments/stores/storeFiles.ts'
import { LOCAL_MAIL_DIR_NAME } from '#main/database/storeFolders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { app } from '#platform/app.ts'
import type { FileMeta } from '../channels.ts'
import { BACKUP_STORE_DIRS } from './backupFormat.ts'
import type { StoreDecision } from './restoredStore.ts'
import { STORE_STAGING_PREFIX } from './writeBackup.ts'

const RESTORE_MANIFEST_FILE = 'restore-pending.json'
const RESTORE_UNDO_FILE = 'restore-undo.json'
const PHASES = ['staged', 'applying', 'applied', 'finished'] as const
const STAMP = String.raw`\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z`

/** A live file or folder, its restored copy and the name that it steps aside to, all in one folder. */
export interface Swap {
  target: string
  staging: string
  replaced: string
}

export interface RestoreManifest extends StoreDecision {
  format: 1
  stamp: string
  stagedDb: string
  dirs: Swap[]
  fileKey: { encrypted: false } | { encrypted: true; sealedKey: string }
  phase: (typeof PHASES)[number]
  meta: FileMeta
  /** How many starts have tried to open the restored database. */
  openAttempts: number
}

export const swapOf = (target: string, stamp: string): Swap => ({
  target,
  staging: `${target}.restore-${stamp}`,
  replaced: `${target}.bak-${stamp}`,
})

const inProfile = (name: string) => join(app.getPath('userData'), name)
const writeJson = (name: string, content: object) =>
  writeAtomically(inProfile(name), Buffer.from(JSON.stringify(content)), false)
const readJson = (name: string) =>
  existsSync(inProfile(name)) ? parsedJson(readFileSync(inProfile(name), 'utf8')) : undefined

export const noteManifest = (manifest: RestoreManifest): void => writeJson(RESTORE_MANIFEST_FILE, manifest)
export const removeManifest = (): void => rmSync(inProfile(RESTORE_MANIFEST_FILE), { force: true })

/** A manifest that does not read is set aside, and nothing that it names is swapped. */
export function readStagedRestore(): RestoreManifest | null {
  const path = inProfile(RESTORE_MANIFEST_FILE)
  if (!existsSync(path)) return null
  const manifest = readJson(RESTORE_MANIFEST_FILE)
  if (isManifest(manifest)) return manifest
  console.error('[restore] the restore manifest does not read, it is set aside')
  guarded('[restore] setting it aside failed:', () => renameSync(path, `${path}.unreadable`))
  return null
}

function isManifest(value: unknown): value is RestoreManifest {
  if (!isRecord(value)) return false
  const { format, stamp, stagedDb, dirs, store, fileKey, phase } = value
  const hasPaths = typeof stamp === 'string' && typeof stagedDb === 'string' && Array.isArray(dirs)
  return (
    format === 1 && hasPaths && isRecord(store) && isRecord(fileKey) && PHASES.some(known => known === phase)
  )
}

export const writeUndoFile = (stamp: string, store: object): void =>
  writeJson(RESTORE_UNDO_FILE, { stamp, store })

/** The settings store as it was before the restore with this stamp. */
export function readUndoFile(stamp: string): Record<string, unknown> | null {
  const undo = readJson(RESTORE_UNDO_FILE)
  return isRecord(undo) && undo.stamp === stamp && isRecord(undo.store) ? undo.store : null
}

/** What is left costs disk space, never data. */
export function removeQuietly(...paths: string[]): void {
  for (const path of paths)
    guarded('[restore] a leftover could not be removed:', () =>
      rmSync(path, { recursive: true, force: true }),
    )
}

/** Only while there is no manifest: removes what a backup or restore that ended early has left. */
export function sweepOrphanedStaging(): void {
  const staged = ['mails', LOCAL_MAIL_DIR_NAME, ...BACKUP_STORE_DIRS].join('|')
  const leftover = new RegExp(
    `^(?:(?:${staged})\\.restore|mails\\.tmp)-${STAMP}(?:-rewritten|-readable)?(?:-wal|-shm)?$`,
  )
  const folder = inProfile('')
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const isOfEarlierBackup =
      name.startsWith(STORE_STAGING_PREFIX) && !name.startsWith(`${STORE_STAGING_PREFIX}${process.pid}-`)
    if (leftover.test(name) || isOfEarlierBackup || name === RESTORE_UNDO_FILE) removeQuietly(inProfile(name))
  }
}

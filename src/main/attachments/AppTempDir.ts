import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { app } from '#platform/app.ts'
import { isOwnDirectory, isPrivateDir, moveSavedFiles, removeEntriesSync } from './PrivateTempDir.ts'
import { entriesOf, isInsideDir, removeQuietly } from './stores/storeFiles.ts'

// Whatever the app writes for a while, also for other programs, lies in a private directory for each run.

/** Fixed folders of older versions. */
const LEGACY_DIR_NAMES = ['pendravell_previews', 'pendravell-contact-imports']

/** The "sealed" areas hold what was decrypted from encrypted mail. */
export type TempArea =
  'previews' | 'previews-sealed' | 'forward' | 'forward-sealed' | 'compose' | 'contact-imports'

/** Of the copies that other programs open. */
export const PREVIEW_AREAS: readonly TempArea[] = ['previews', 'previews-sealed']

/** Programs that come as snaps see a temporary folder of their own alone, and of the user's files none in hidden folders. */
const SNAP_PROGRAMS = '/var/lib/snapd/desktop/applications'

const openedFilesFolder = () =>
  fs.existsSync(SNAP_PROGRAMS) ? path.join(app.getPath('downloads'), app.name) : app.getPath('temp')

const parentOf = (area: TempArea) =>
  PREVIEW_AREAS.includes(area) ? openedFilesFolder() : app.getPath('temp')

/** Those of this run, by the folder that they lie in. */
const sessionDirs = new Map<string, string>()

/** The folder of an area, created when missing. */
export function getAppTempDir(area: TempArea): string {
  const parent = parentOf(area)
  let sessionDir = sessionDirs.get(parent)
  // Some systems delete temporary files that were left untouched for days.
  if (!sessionDir || !isPrivateDir(sessionDir)) {
    fs.mkdirSync(parent, { recursive: true })
    sessionDir = fs.mkdtempSync(path.join(parent, sessionDirPrefix()))
    sessionDirs.set(parent, sessionDir)
  }
  const folder = path.join(sessionDir, area)
  fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}

/** Creates nothing; null before the first use of any area. */
export function currentAppTempDir(area: TempArea): string | null {
  const sessionDir = sessionDirs.get(parentOf(area))
  return sessionDir ? path.join(sessionDir, area) : null
}

/** Such a file is gone after the next start. */
export function liesInAppTempDir(file: string): boolean {
  return sessionDirs.values().some(sessionDir => isInsideDir(sessionDir, path.resolve(file)))
}

/**
 * Some programs save an edited attachment in the folder of the copy that they have opened, which will be gone. It moves to the
 * user's downloads. Returns false when it can't, and the folder must stay.
 */
export function keepSavedFiles(copy: string): boolean {
  const keep = () => {
    if (moveSavedFiles(copy, app.getPath('downloads')) === 0) return true
    const [title, body] = [
      t('attachmentManagement.savedFileKept'),
      t('attachmentManagement.savedFileKeptText'),
    ]
    showNotification('saved-file', 'main-window', { title, body })
    return true
  }
  return guarded('[AppTempDir] a saved file could not be moved:', keep, false)
}

export const removeOpenedCopy = (copy: string): boolean => keepSavedFiles(copy) && removeQuietly(copy)

/**
 * Removes the temporary folders that earlier runs of this profile left behind. One
 * that cannot go now, because a program still holds a file in it, goes at a later start.
 */
export async function sweepStaleAppTempDirs(): Promise<void> {
  const prefix = sessionDirPrefix()
  const current = [...sessionDirs.values()]
  const folders = [...new Set([app.getPath('temp'), openedFilesFolder()])].flatMap(parent =>
    entriesOf(parent).map(({ name }) => ({ name, folder: path.join(parent, name) })),
  )
  let removed = 0
  let failed = 0
  for (const { name, folder } of folders) {
    if (current.includes(folder) || !(name.startsWith(prefix) || LEGACY_DIR_NAMES.includes(name))) continue
    try {
      if (!isOwnDirectory(await fs.promises.lstat(folder))) continue
      for (const area of PREVIEW_AREAS) removeEntriesSync(path.join(folder, area), removeOpenedCopy)
      await fs.promises.rm(folder, { recursive: true })
      removed++
    } catch {
      failed++
    }
  }
  if (removed > 0) console.log(`[AppTempDir] removed ${removed} temp folder(s) of earlier sessions`)
  if (failed > 0) {
    console.warn(
      `[AppTempDir] could not remove ${failed} temp folder(s) of earlier sessions; next start tries again`,
    )
  }
}

/** Keeps apart the folders of profiles that run at the same time. */
function sessionDirPrefix(): string {
  return `pendravell-${createHash('sha256').update(app.getPath('userData')).digest('hex').slice(0, 8)}-`
}

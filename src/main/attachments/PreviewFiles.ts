import fs from 'node:fs'
import path from 'node:path'
import { isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { attachmentDiskName } from '#main/foundation/fileNames.ts'
import { awakeMsSince } from '#main/runtime/SystemWake.ts'
import { opener } from '#platform/opener.ts'
import {
  currentAppTempDir,
  getAppTempDir,
  keepSavedFiles,
  PREVIEW_AREAS,
  removeOpenedCopy,
  type TempArea,
} from './AppTempDir.ts'
import { removeEntriesSync, writeFileInFreshDir } from './PrivateTempDir.ts'
import { entriesOf } from './stores/storeFiles.ts'

// Copies for other programs. The discards are synchronous, since they run while the app quits.

/** Windows can write a file with a longer path, but most programs can't open it. */
const MAX_WINDOWS_PATH = 259
const FRESH_FOLDER = '/1234567890-123456/'

/** The app may run for months, and each opened attachment leaves its copy. */
const KEPT_UNTOUCHED_MS = 7 * 24 * 60 * 60_000

/** `sealed`: the bytes were decrypted from an encrypted mail. */
export function writePreviewFile(file: {
  sealed: boolean
  attachmentId: number
  filename: string
  bytes: Uint8Array
}): Promise<string> {
  const area = getAppTempDir(file.sealed ? 'previews-sealed' : 'previews')
  const name = attachmentDiskName(file.filename, file.attachmentId)
  return writeFileInFreshDir(area, process.platform === 'win32' ? fitName(name, area) : name, file.bytes)
}

/** The ending stays whole: by it the user was asked about a risky file. */
function fitName(name: string, area: string): string {
  const { name: stem, ext } = path.parse(name)
  const room = MAX_WINDOWS_PATH - area.length - FRESH_FOLDER.length - ext.length
  return stem.slice(0, Math.max(room, 1)).trimEnd() + ext
}

export function discardSealedPreviews(reason: string): void {
  // The panel goes on showing a file that is gone.
  opener.closeQuickLook()
  discard('previews-sealed', 'decrypted file(s)', reason)
}

/** Not when the app locks: a compose window behind the lock still sends these files afterwards. */
export function discardSealedForwardExports(reason: string): void {
  discard('forward-sealed', 'decrypted forward file(s)', reason)
}

/** Beside a plain database they stay: another program may still show such a copy, and it hides no secret. */
export function discardPlainCopies(reason: string, { withForward = false, withCompose = false } = {}): void {
  if (!isDatabaseOpenedEncrypted()) return copiesIn('previews').forEach(keepSavedFiles)
  discard('previews', 'plain previews file(s)', reason)
  if (withForward) discard('forward', 'plain forward file(s)', reason)
  if (withCompose) discard('compose', 'plain compose file(s)', reason)
}

export function discardOldPreviews(): void {
  for (const copy of PREVIEW_AREAS.flatMap(copiesIn)) {
    const changes = [copy, ...entriesOf(copy).map(file => path.join(copy, file.name))].map(changedAt)
    const changed = Math.max(...changes)
    // In time awake: behind a closed lid, the other program goes on showing it.
    if (changed <= Date.now() && awakeMsSince(changed) > KEPT_UNTOUCHED_MS) removeOpenedCopy(copy)
  }
}

/** Each in a folder of its own. */
function copiesIn(area: TempArea): string[] {
  const folder = currentAppTempDir(area)
  return folder ? entriesOf(folder).map(({ name }) => path.join(folder, name)) : []
}

const changedAt = (entry: string) => fs.statSync(entry, { throwIfNoEntry: false })?.mtimeMs ?? 0

function discard(area: TempArea, files: string, reason: string): void {
  const folder = currentAppTempDir(area)
  if (!folder) return
  const { removed, failed } = removeEntriesSync(
    folder,
    PREVIEW_AREAS.includes(area) ? removeOpenedCopy : undefined,
  )
  if (removed > 0) console.log(`[PreviewFiles] removed ${removed} ${files} (${reason})`)
  if (failed > 0)
    console.warn(`[PreviewFiles] ${failed} ${files} still in use (${reason}); the next start removes them`)
}

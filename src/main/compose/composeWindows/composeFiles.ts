/*
 * Makes smaller copies of pictures for compose windows and removes such temporary files again.
 * Each copy gets a folder of its own in one of the app's temporary areas, and cleanup accepts only
 * paths inside those areas. The database decides whether a draft still needs a file.
 */
import fs from 'node:fs'
import path from 'node:path'
import { currentAppTempDir, getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { writeFileInFreshDir } from '#main/attachments/PrivateTempDir.ts'
import { resizedImageBytes } from '#main/attachments/pictures/BoundedImageDecode.ts'
import { safeStoredFileName } from '#main/attachments/stores/OutgoingFiles.ts'
import { fallbackAttachmentName, readStoredFile } from '#main/attachments/stores/OutgoingStores.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { defuseDeviceName } from '#main/foundation/fileNames.ts'
import { whenSentCopySourcesReleased } from '#main/sending/sentCopies/sourceHolds.ts'
import type { ResizedImage, ResizePreset } from '../channels.ts'

const PRESETS = new Map<ResizePreset, { width: number; suffix: string }>([
  ['large', { width: 2_048, suffix: '_L' }],
  ['medium', { width: 1_280, suffix: '_M' }],
  ['small', { width: 800, suffix: '_S' }],
])

const TEMP_AREAS = ['compose', 'forward', 'forward-sealed'] as const

/** One picture at a time: decoded, each takes four bytes a pixel. `sealed` is for content that came encrypted. */
export async function resizeComposeImages(
  files: readonly { filePath: string; filename?: string }[],
  preset: ResizePreset,
  sealed: boolean,
): Promise<ResizedImage[]> {
  const size = PRESETS.get(preset)
  if (!size || !Array.isArray(files)) return []
  const resized: ResizedImage[] = []
  for (const { filePath: sourcePath, filename: given } of files.filter(file => file?.filePath)) {
    // Each file has its own guard, so one that cannot be read does not cost the others their
    // result.
    await guarded('resize-compose-images error:', async () => {
      const source = path.parse(safeStoredFileName(given?.trim() || fallbackAttachmentName(sourcePath), 0))
      // Whatever is not named .png is written as JPEG: photo.JPEG at 'small' becomes photo_S.jpg.
      const ext = source.ext.toLowerCase() === '.png' ? 'png' : 'jpg'
      const bytes = await resizedImageBytes(
        await readStoredFile(sourcePath),
        size.width,
        ext === 'png' ? 'png' : 'jpeg',
      )
      if (!bytes) return
      // A source that already lies in the sealed area keeps its copy there, even when the caller
      // does not ask for it.
      const area =
        sealed || liesIn(currentAppTempDir('forward-sealed'), sourcePath) ? 'forward-sealed' : 'compose'
      const filename = defuseDeviceName(`${source.name}${size.suffix}.${ext}`)
      const filePath = await writeFileInFreshDir(getAppTempDir(area), filename, bytes)
      resized.push({ filePath, filename, size: bytes.length, ext, sourcePath })
    })
  }
  return resized
}

/** The page names the files, so only those go that lie in the app's own areas and that no draft still names. */
export async function cleanupComposeTempFiles(filePaths: readonly string[]): Promise<{ deleted: number }> {
  const roots = TEMP_AREAS.map(area => currentAppTempDir(area))
  const isTemporary = (file: string) => roots.some(root => liesIn(root, file))
  const files = (Array.isArray(filePaths) ? filePaths : []).filter(
    file => typeof file === 'string' && isTemporary(file),
  )
  // The wait comes before the checks, since a draft may take up a file meanwhile. The loop below
  // has no await, so nothing else in this process runs between check and removal.
  await whenSentCopySourcesReleased(files)
  let deleted = 0
  for (const file of files) {
    guarded('cleanup-compose-temp-files error:', () => {
      // lstat does not follow links, so a link is left alone like a folder. A missing file is
      // skipped and not counted.
      if (!fs.lstatSync(file, { throwIfNoEntry: false })?.isFile() || isComposeTempFileReferenced(file))
        return
      fs.rmSync(file)
      deleted++
      const folder = path.dirname(file)
      // An area's root does not lie in itself, so it stays even when empty.
      if (isTemporary(folder) && fs.readdirSync(folder).length === 0) fs.rmdirSync(folder)
    })
  }
  return { deleted }
}

function isComposeTempFileReferenced(file: string): boolean {
  // The rows of a mail that was forwarded name the copies of its files too.
  const draft = db.prepare('SELECT 1 FROM attachments WHERE draft_local = 1 AND filepath IN (?, ?) LIMIT 1')
  // The path is looked up as given and in resolved form, since a row may hold either.
  return draft.get(file, path.resolve(file)) !== undefined
}

function liesIn(root: string | null, file: string): boolean {
  // Resolving first removes any "..", and the separator keeps a neighbour such as compose-old from
  // counting as part of compose. Without a root, nothing lies inside.
  return root !== null && path.resolve(file).startsWith(path.resolve(root) + path.sep)
}

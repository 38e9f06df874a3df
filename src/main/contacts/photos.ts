/*
 * Handles contact photos from the picked file to the picture on a page. Requests read a picked
 * image, store its bytes, turn a stored photo into a data URL, or release photos that a dialog no
 * longer needs. The two that read a path first check that it lies in an allowed folder, and a
 * failure to read or store reaches the page as null. At start, photos are sealed if the database
 * is encrypted, and then the orphans are swept.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { imageFormatFromBytes } from '#main/attachments/pictures/ImageFormat.ts'
import {
  isSealedProfileImage,
  MAX_PICKED_IMAGE_BYTES,
  readProfileImage,
  releaseProfileImages,
  rewriteProfileImages,
  sweepOrphanedProfileImages,
  writeProfileImage,
} from '#main/attachments/stores/ProfileImageStore.ts'
import { isInsideDir } from '#main/attachments/stores/storeFiles.ts'
import { storeReadKey, storeWriteKey } from '#main/database/encryption/storeKeys.ts'
import { db, isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { PROFILE_IMAGES_DIR_NAME } from '#main/database/storeFolders.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { app } from '#platform/app.ts'

/**
 * Gives a picked file its type and limits which unsealed photos may be shown. Keys are lower case
 * with the dot, so extensions are lowered before the lookup.
 */
const PICTURE_TYPES = new Map([
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.ico', 'image/x-icon'],
])
const USER_FOLDERS = ['home', 'pictures', 'downloads', 'desktop', 'documents'] as const

const userData = () => app.getPath('userData')
const photoFolder = () => path.join(userData(), PROFILE_IMAGES_DIR_NAME)

export const photoRequests = {
  'contacts:read-picked-image': (_event, file) =>
    guarded('read-picked-image failed', () => readPickedImage(file), null),
  'contacts:store-profile-image': (_event, photo) =>
    guarded(
      'store-profile-image failed',
      () => writeProfileImage(userData(), photo.bytes, photo.name, storeWriteKey()),
      null,
    ),
  'contacts:release-profile-images': (_event, files) => {
    // Anything but an array releases nothing and is answered with false.
    if (Array.isArray(files)) releasePhotos(files)
    return Array.isArray(files)
  },
  'contacts:image-dataurl': (_event, file) =>
    guarded('contacts:image-dataurl failed', () => photoAsDataUrl(file), null),
} satisfies Handlers

/** A dialog is done with these photos: those that no contact names go. */
export function releasePhotos(files: unknown[]): void {
  releaseProfileImages(files.filter(file => typeof file === 'string'))
  cleanupOrphanedProfileImages()
}

export function cleanupOrphanedProfileImages(): void {
  // The fallback 0 keeps a failed sweep from being logged as a removal.
  const removed = guarded(
    '[ProfileImages] Cleanup failed:',
    () => sweepOrphanedProfileImages(db, userData()),
    0,
  )
  if (removed > 0) console.log(`[ProfileImages] Removed ${removed} photo(s) no contact names`)
}

export async function settleProfileImagesAtStart(): Promise<void> {
  // Guarded by itself, so that the cleanup still runs when sealing fails.
  await guarded('[ProfileImages] Sealing the contact photos failed:', sealProfileImages)
  cleanupOrphanedProfileImages()
}

async function sealProfileImages(): Promise<void> {
  if (!isDatabaseOpenedEncrypted()) return
  const key = storeReadKey()
  if (!key)
    return console.warn('[ProfileImages] database key not available, contact photos not sealed this start')
  // Leaves the folder to its owner alone. Windows does not have these mode bits, and a failure,
  // for instance because the folder does not exist yet, must not stop the sealing.
  if (process.platform !== 'win32') await fs.chmod(photoFolder(), 0o700).catch(() => {})
  const { rewritten, failed, unreadable } = await rewriteProfileImages(db, userData(), {
    readKey: key,
    writeKey: key,
  })
  if (rewritten + failed + unreadable === 0) return
  // With 3 sealed, 1 failed and 0 unreadable, the second entry is `false` and drops out: "sealed 3
  // contact photo(s), 1 could not be sealed".
  const problems = [
    failed > 0 && `, ${failed} could not be sealed`,
    unreadable > 0 && `, ${unreadable} did not open`,
  ]
  console.log(`[ProfileImages] sealed ${rewritten} contact photo(s)${problems.filter(Boolean).join('')}`)
}

/** Throws unless the file lies in one of the folders, with symbolic links followed. */
async function checkWithin(file: string, folders: string[]): Promise<void> {
  // A path that does not exist cannot be resolved, so its absolute form is compared instead. The
  // folders are resolved too, since they may be links themselves.
  const real = (name: string) => fs.realpath(name).catch(() => path.resolve(name))
  const [target, ...allowed] = await Promise.all([real(file), ...folders.map(real)])
  if (!allowed.some(folder => isInsideDir(folder, target)))
    throw new Error(`path outside allowed directories: ${file}`)
}

async function readPickedImage(file: string) {
  // A folder that the system cannot name turns into an empty list and drops out, and the others
  // still count.
  await checkWithin(
    file,
    USER_FOLDERS.flatMap(name => guarded(`No ${name} folder:`, () => app.getPath(name)) || []),
  )
  const type = PICTURE_TYPES.get(path.extname(file).toLowerCase())
  if (!type) throw new Error('invalid file extension')
  const found = await fs.stat(file)
  // The size is tested before the file is read, so that an oversized one never gets into memory.
  if (!found.isFile() || found.size === 0 || found.size > MAX_PICKED_IMAGE_BYTES) return null
  return { bytes: await fs.readFile(file), type }
}

async function photoAsDataUrl(file: string): Promise<string | null> {
  await checkWithin(file, [photoFolder()])
  const extension = path.extname(file).toLowerCase()
  const isSealed = isSealedProfileImage(file)
  // A sealed photo is exempt from the extension test; its type has to come from the opened bytes.
  if (!isSealed && !PICTURE_TYPES.has(extension) && extension !== '.svg')
    throw new Error('invalid file extension')
  const bytes = readProfileImage(file, storeReadKey())
  const plainType = extension === '.svg' ? 'image/svg+xml' : 'application/octet-stream'
  // The bytes decide before the extension. Unrecognised content is served as SVG or as plain
  // binary by its extension, but from a sealed photo it gives null, which the next line returns.
  const type = imageFormatFromBytes(bytes)?.mime ?? (isSealed ? null : plainType)
  return type && `data:${type};base64,${bytes.toString('base64')}`
}

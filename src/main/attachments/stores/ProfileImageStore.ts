import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Connection } from '#main/database/connection.ts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { PROFILE_IMAGES_DIR_NAME } from '#main/database/storeFolders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { PROFILE_IMAGE_HKDF_INFO } from '#main/security/LocalMailCrypto.ts'
import { imageFormatFromBytes } from '../pictures/ImageFormat.ts'
import {
  commitRewrite,
  entriesOf,
  forEachWithProgress,
  isInsideDir,
  openSealed,
  type RewriteKeys,
  removeUnnamed,
  uuidNameExtension,
  writeAtomically,
  writeSealed,
} from './storeFiles.ts'

// The photos of contacts. A file lives as long as a contact names it, or a dialog that is still open holds it.

export const MAX_PICKED_IMAGE_BYTES = 40 * 1024 * 1024
const MAX_PHOTO_BYTES = 2 * 1024 * 1024
const MAX_BASE_NAME_CHARS = 60
/** Older versions stored other formats too. */
const NEW_PHOTO_EXTENSIONS = ['.webp', '.png', '.jpg']

const held = new Set<string | null>()

/** Only the name tells which file a contact means: its path may come from another computer. */
function profileImageFileName(stored: string | null | undefined): string | null {
  return (
    stored
      ?.trim()
      .split(/[\\/]+/)
      .findLast(Boolean) ?? null
  )
}

export function isSealedProfileImage(stored: string): boolean {
  return uuidNameExtension(profileImageFileName(stored) ?? '') === 'zvphoto'
}

export function releaseProfileImages(files: readonly string[]): void {
  for (const file of files) held.delete(profileImageFileName(file))
}

/** Stores a photo and holds it until `releaseProfileImages`. Null for bytes that are too many, or no photo. */
export function writeProfileImage(
  userData: string,
  bytes: unknown,
  pickedName: string | null | undefined,
  key: string | null,
): string | null {
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_PHOTO_BYTES) return null
  const ext = imageFormatFromBytes(bytes)?.ext
  if (!ext || !NEW_PHOTO_EXTENSIONS.includes(ext)) return null
  const base = path
    .parse(profileImageFileName(pickedName) ?? '')
    .name.replace(/[^\w-]+/g, '_')
    .slice(0, MAX_BASE_NAME_CHARS)
  const file = writePhotoFile(
    path.join(userData, PROFILE_IMAGES_DIR_NAME),
    bytes,
    key,
    `${base || 'photo'}${ext}`,
  )
  held.add(path.basename(file))
  return file
}

function writePhotoFile(folder: string, bytes: Uint8Array, key: string | null, plainName: string): string {
  if (key) return writeSealed(folder, 'zvphoto', key, PROFILE_IMAGE_HKDF_INFO, bytes)
  const file = path.join(folder, `${Date.now()}_${randomBytes(4).toString('hex')}_${plainName}`)
  writeAtomically(file, bytes, true)
  return file
}

/** Throws for a photo that is gone or does not open. */
export function readProfileImage(file: string, key: string | null): Buffer {
  const bytes = fs.readFileSync(file)
  if (!isSealedProfileImage(file)) return bytes
  if (!key) throw new Error('The database key is not available to open a contact photo')
  return openSealed(file, bytes, key, PROFILE_IMAGE_HKDF_INFO)
}

function namedPhotos(conn: Connection): string[] {
  const rows = conn
    .prepare(`SELECT DISTINCT profile_image AS file FROM contacts WHERE profile_image != ''`)
    .all()
  return (rows as { file: string }[]).map(({ file }) => file)
}

/** Throws, and removes nothing, when the contacts cannot be read. */
export function sweepOrphanedProfileImages(conn: Connection, userData: string): number {
  const folder = path.join(userData, PROFILE_IMAGES_DIR_NAME)
  const files = entriesOf(folder).filter(entry => entry.isFile() && !held.has(entry.name))
  if (files.length === 0) return 0
  const named = new Set(namedPhotos(conn).map(profileImageFileName))
  return files.filter(({ name }) => !named.has(name) && removeUnnamed(path.join(folder, name))).length
}

/** Brings the photos into the form of `writeKey`. The next sweep takes the old files. */
export async function rewriteProfileImages(
  conn: Connection,
  userData: string,
  { readKey, writeKey }: RewriteKeys,
) {
  const counts = { rewritten: 0, unreadable: 0, failed: 0 }
  if (!hasColumn(conn, 'contacts', 'profile_image')) return counts
  const folder = path.join(userData, PROFILE_IMAGES_DIR_NAME)
  const due = namedPhotos(conn).filter(
    file =>
      isInsideDir(folder, file) && isSealedProfileImage(file) !== (writeKey !== null) && fs.existsSync(file),
  )

  const renames: { from: string; to: string }[] = []
  await forEachWithProgress(due, undefined, from => {
    const bytes = guarded('[ProfileImages] a contact photo did not open:', () =>
      readProfileImage(from, readKey),
    )
    if (!bytes) {
      counts.unreadable++
      return
    }
    const plainName = `photo${imageFormatFromBytes(bytes)?.ext ?? '.jpg'}`
    const to = guarded('[ProfileImages] could not rewrite a contact photo:', () =>
      writePhotoFile(folder, bytes, writeKey, plainName),
    )
    if (to) renames.push({ from, to })
    else counts.failed++
  })
  if (renames.length === 0) return counts

  commitRewrite(
    conn,
    renames.map(({ to }) => to),
    () => {
      const point = conn.prepare('UPDATE contacts SET profile_image = @to WHERE profile_image = @from')
      for (const rename of renames) point.run(rename)
    },
  )
  return { ...counts, rewritten: renames.length }
}

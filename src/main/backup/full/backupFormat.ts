import {
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  PROFILE_IMAGES_DIR_NAME,
  SENT_PENDING_DIR_NAME,
} from '#main/database/storeFolders.ts'
import { isRecord } from '#main/foundation/isRecord.ts'

/**
 * A full backup is a JSON header, the separator, the database file, the records of the Local Folders
 * files and the records of the other stored files. Format 2 lacks the last section, format 1 both.
 */

export const FULL_BACKUP_TYPE = 'pendravell-full-backup'
export const FULL_BACKUP_SEPARATOR = '\n---PENDRAVELL-FULL-BACKUP---\n'
export const MAX_FULL_BACKUP_HEADER_BYTES = 5 * 1024 * 1024
export const BACKUP_FORMAT = 3

export const BACKUP_STORE_DIRS: readonly string[] = [
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  SENT_PENDING_DIR_NAME,
  PROFILE_IMAGES_DIR_NAME,
]

/** The bytes of a record besides its name and data: the magic (4), the name's length (2) and the data's (8). */
export const RECORD_FIXED = 14
export const MAX_NAME = 255
export const MAX_STORE_NAME = 1024
const MAX_STORE_DEPTH = 3

export interface ByteRange {
  start: number
  length: number
}

export interface Section extends ByteRange {
  count: number
}

export interface BackupPlan {
  db: ByteRange
  local: Section | null
  stores: (Section & { stores: string[] }) | null
}

type PlanRefusal = 'no-database' | 'newer-format' | 'invalid' | 'truncated'

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

export const recordBytes = (name: string, size: number): number =>
  RECORD_FIXED + Buffer.byteLength(name) + size

/** A name that passes cannot lead out of its folder on any system. */
export function isValidStoreFileName(name: string): boolean {
  const [folder = '', ...segments] = name.split('/')
  const isPlain = (segment: string) =>
    !/^[. ]*$|[\\:\u0000-\u001f]/.test(segment) && Buffer.byteLength(segment) <= MAX_NAME
  return (
    Buffer.byteLength(name) <= MAX_STORE_NAME &&
    BACKUP_STORE_DIRS.includes(folder) &&
    segments.length >= 1 &&
    segments.length <= MAX_STORE_DEPTH &&
    segments.every(isPlain)
  )
}

/** Where the sections lie, if the header's sizes add up to the file's. `offset` is that of the byte after the separator. */
export function planBackupRestore(
  header: Record<string, unknown>,
  offset: number,
  fileSize: number,
): BackupPlan | PlanRefusal {
  const { format = 1 } = header
  const rest = fileSize - offset
  if (format === 1)
    return rest > 0 ? { db: { start: offset, length: rest }, local: null, stores: null } : 'no-database'
  if (Number.isInteger(format) && (format as number) > BACKUP_FORMAT) return 'newer-format'
  if (format !== 2 && format !== 3) return 'invalid'

  const { size } = Object(header.sqlite)
  if (!isCount(size) || size === 0) return 'invalid'
  const local = sectionOf(header.localMail, offset + size)
  if (!local) return 'invalid'
  let stores: BackupPlan['stores'] = null
  if (format === 3) {
    const section = sectionOf(header.storeFiles, local.start + local.length)
    const { stores: names } = Object(header.storeFiles)
    const isList =
      Array.isArray(names) &&
      names.every((name, at) => BACKUP_STORE_DIRS.includes(name) && names.indexOf(name) === at)
    if (!section || !isList) return 'invalid'
    stores = { ...section, stores: names }
  }
  const total = size + local.length + (stores?.length ?? 0)
  if (rest !== total) return rest < total ? 'truncated' : 'invalid'
  return { db: { start: offset, length: size }, local, stores }
}

function sectionOf(described: unknown, start: number): Section | null {
  if (!isRecord(described)) return null
  const { count, bytes } = described
  if (!isCount(count) || !isCount(bytes)) return null
  const fits = count === 0 ? bytes === 0 : bytes >= count * (RECORD_FIXED + 1)
  return fits ? { start, length: bytes, count } : null
}

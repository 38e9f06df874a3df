/*
 * Finds out what a chosen file holds and where its database lies, or names the reason to refuse
 * it. A file with the separator has a JSON header in front of it, from which the byte ranges are
 * planned; one without is tried as a single JSON document. Both ways end in the same kind of
 * source, with a range for the database in the first case and its decoded bytes in the second.
 */
import { constants } from 'node:buffer'
import type { FileHandle } from 'node:fs/promises'
import { isRecord } from '#main/foundation/isRecord.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import {
  type BackupPlan,
  type ByteRange,
  FULL_BACKUP_SEPARATOR,
  FULL_BACKUP_TYPE,
  MAX_FULL_BACKUP_HEADER_BYTES,
  planBackupRestore,
} from './backupFormat.ts'

/** What a backup holds; nothing of it is unpacked yet. */
export interface BackupSource extends Omit<BackupPlan, 'db'> {
  /** The oldest backups carry the database inside their one JSON document. */
  db: ByteRange | Buffer
  /** The settings store as the file has it: of any shape, or absent. */
  store: unknown
  meta: { version?: unknown; exportedAt?: unknown }
}

type BackupRefusal = 'invalidFile' | 'damaged' | 'noDatabase' | 'newerFormat'

const REFUSALS = {
  'no-database': 'noDatabase',
  'newer-format': 'newerFormat',
  invalid: 'damaged',
  truncated: 'damaged',
} as const

export async function readFullBackupSource(file: FileHandle): Promise<BackupSource | BackupRefusal> {
  const { size } = await file.stat()
  const head = Buffer.alloc(Math.min(size, MAX_FULL_BACKUP_HEADER_BYTES + FULL_BACKUP_SEPARATOR.length))
  await file.read(head, 0, head.length, 0)
  const headerEnd = head.indexOf(FULL_BACKUP_SEPARATOR)
  if (headerEnd < 0) {
    // A document longer than the longest possible string could not be decoded, so it is refused
    // before it is read into memory.
    const mayBeJson = size <= constants.MAX_STRING_LENGTH && /^\s*\{/.test(head.toString('latin1', 0, 64))
    return mayBeJson ? wholeJsonSource(await file.readFile()) : 'invalidFile'
  }

  const header = parsedJson(head.toString('utf8', 0, headerEnd))
  if (!isRecord(header) || header.type !== FULL_BACKUP_TYPE) return 'invalidFile'
  if (!isRecord(header.sqlite)) return 'damaged'
  const plan = planBackupRestore(header, headerEnd + FULL_BACKUP_SEPARATOR.length, size)
  return typeof plan === 'string' ? REFUSALS[plan] : { ...plan, store: header.store, meta: header }
}

/** Anybody can read the mail in it. */
export async function holdsPlainDatabase(file: FileHandle, { db }: BackupSource): Promise<boolean> {
  const start = Buffer.isBuffer(db) ? db : (await file.read({ length: 16, position: db.start })).buffer
  return start.toString('latin1', 0, 16) === 'SQLite format 3\0'
}

/** The database is cut out first, since parsing a large document would hold every window. */
function wholeJsonSource(bytes: Buffer): BackupSource | BackupRefusal {
  // In {"sqlite":{"base64":"QUJD"}} start falls on the Q and end on the quote after the D, so the
  // parser gets an empty value there. Without such a member both are the file's length, and
  // nothing is cut out.
  const member = bytes.indexOf('"base64"')
  const start = member < 0 ? bytes.length : bytes.indexOf('"', member + '"base64"'.length) + 1
  const end = Math.max(start, bytes.indexOf('"', start))
  // What is left after the cut gets parsed in one go, so it is held to the limit of a header.
  if (bytes.length - (end - start) > MAX_FULL_BACKUP_HEADER_BYTES) return 'invalidFile'
  const document = parsedJson(bytes.toString('utf8', 0, start) + bytes.toString('utf8', end))
  if (!isRecord(document)) return 'invalidFile'
  const root = isRecord(document.data) ? document.data : document
  // Anything but an emptied value means that the cut hit another member or that there is no
  // database.
  if (Object(root.sqlite).base64 !== '') return 'noDatabase'
  const db = Buffer.from(bytes.toString('latin1', start, end), 'base64')
  return db.length === 0 ? 'damaged' : { db, local: null, stores: null, store: root.store, meta: document }
}

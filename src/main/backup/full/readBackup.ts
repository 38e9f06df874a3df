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
    const mayBeJson = size <= constants.MAX_STRING_LENGTH && /^\s*\{/.test(head.toString('latin1', 0, 64))
    return mayBeJson ? wholeJsonSource(parsedJson(await file.readFile('utf8'))) : 'invalidFile'
  }

  const header = parsedJson(head.toString('utf8', 0, headerEnd))
  if (!isRecord(header) || header.type !== FULL_BACKUP_TYPE) return 'invalidFile'
  if (!isRecord(header.sqlite)) return 'damaged'
  const plan = planBackupRestore(header, headerEnd + FULL_BACKUP_SEPARATOR.length, size)
  return typeof plan === 'string' ? REFUSALS[plan] : { ...plan, store: header.store, meta: header }
}

function wholeJsonSource(document: unknown): BackupSource | BackupRefusal {
  if (!isRecord(document)) return 'invalidFile'
  const root = isRecord(document.data) ? document.data : document
  const { base64 } = Object(root.sqlite)
  if (typeof base64 !== 'string') return 'noDatabase'
  const db = Buffer.from(base64, 'base64')
  return db.length === 0 ? 'damaged' : { db, local: null, stores: null, store: root.store, meta: document }
}

import fs from 'node:fs'
import fsp from 'node:fs/promises'
import path from 'node:path'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { guarded } from '#main/foundation/failures.ts'
import { attachmentDiskName, namesDirectory } from '#main/foundation/fileNames.ts'
import { candidateName, writeFileWithoutOverwriting } from '#main/foundation/uniqueFileName.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import { readUnfiledCopy } from '#main/localCopy/mails/unfiledCopies.ts'
import { DRAWN_TYPES, EMBEDDED_CIDS_META, embeddedCidKeys } from '#main/mime/EmbeddedCidImages.ts'
import { normalizeDisposition } from '#main/mime/InlineAttachmentRule.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { filesOf, partsOfStructure } from '#main/mime/parts/partRoles.ts'
import { cidKey } from '#main/mime/shared/cidImages.ts'
import { getAppTempDir } from '../AppTempDir.ts'
import type { AttachmentExport, FileId, SaveResult } from '../channels.ts'
import { applyQuarantineFlag } from '../FileQuarantine.ts'
import { pictureRowsOf } from '../pictures/inlineImageRows.ts'
import {
  type AttachmentBytes,
  describeFile,
  readAttachmentBytes,
  readEach,
} from '../reading/attachmentBytes.ts'
import {
  type AttachmentReadRow,
  attachmentReadRows,
  missingAttachmentIds,
  readRowsOfMail,
} from '../reading/readRows.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { isInsideDir, removeDirIfEmpty } from '../stores/storeFiles.ts'

const CIDS_MARKER = `
  SELECT substr(mail_body, start) AS marker FROM (
    SELECT mail_body, instr(mail_body, '${EMBEDDED_CIDS_META}') AS start FROM mails WHERE pid = ?) WHERE start > 0`

/** An encrypted mail lists its files once it was opened. */
const STILL_CLOSED = `SELECT 1 FROM mails WHERE pid = ? AND crypto_content_status <> 'done'`

interface BulkSaveOutcome {
  /** As written, in the order of writing. */
  savedPaths: Map<FileId, string>
  /** Attachments that exist but were not saved. */
  failedIds: FileId[]
  missingIds: FileId[]
}

/** Writes a file from mail under a free name and marks it as downloaded. Returns its path. */
export async function writeMarkedFile(dir: string, name: string, bytes: Uint8Array): Promise<string> {
  await fsp.mkdir(dir, { recursive: true })
  const file = await writeFileWithoutOverwriting(dir, name, bytes)
  await applyQuarantineFlag(file)
  return file
}

export function savedOne(filePath: string, dir: string): SaveResult {
  return {
    status: 'ok',
    dir,
    savedCount: 1,
    filePath,
    savedName: path.basename(filePath),
  }
}

/** A name that aims outside the folder is refused, not repaired: the log is to show the attempt. */
function hasSafeName({ id, filename }: AttachmentReadRow, dir: string): boolean {
  const isSafe =
    !namesDirectory(filename) && isInsideDir(dir, path.join(dir, attachmentDiskName(filename, id)))
  if (!isSafe) console.error('saveAttachment: Path traversal attempt detected', { dir, filename })
  return isSafe
}

async function writeSavedAttachment(
  { row, buf, source }: AttachmentBytes,
  dir: string,
  name = attachmentDiskName(row.filename, row.id),
): Promise<string> {
  const file = await writeMarkedFile(dir, name, buf)
  if (source !== 'encrypted' && source !== 'local') {
    // The path of a draft's own file names its only copy.
    const record = db.prepare('UPDATE attachments SET filepath = @file WHERE id = @id AND draft_local = 0')
    guarded('recordSaveTarget: could not record the save target', () => record.run({ file, id: row.id }))
  }
  return file
}

/** Returns the written path; null when the attachment is gone, refused or cannot be read now. */
export async function saveAttachmentToPath(id: FileId, dir: string): Promise<string | null> {
  const row = await describeFile(id)
  if (!row || !hasSafeName(row, dir)) return null
  const read = await readAttachmentBytes(id, { caller: 'saveAttachmentToPath' })
  return read.kind === 'bytes' ? writeSavedAttachment(read, dir) : null
}

/** Files with the same name are numbered in the order of the rows, and not as they arrive. */
function namesIn(dir: string, rows: readonly AttachmentReadRow[]): Map<number, string> {
  const names = new Map<number, string>()
  const taken = new Set<string>()
  for (const { id, filename } of rows) {
    const own = attachmentDiskName(filename, id)
    let n = 0
    const isTaken = (name: string) => taken.has(name.toLowerCase()) || fs.existsSync(path.join(dir, name))
    while (isTaken(candidateName(own, n))) n++
    names.set(id, candidateName(own, n))
    taken.add(candidateName(own, n).toLowerCase())
  }
  return names
}

/** One file that fails does not stop the others. */
export async function saveAttachmentsToPathBulk(
  ids: readonly FileId[],
  dir: string,
): Promise<BulkSaveOutcome> {
  const savedPaths = new Map<FileId, string>()
  const rowsIn = (list: readonly FileId[]) => list.filter(id => typeof id === 'number')
  for (const id of ids.filter(id => typeof id === 'string')) {
    const file = await saveAttachmentToPath(id, dir)
    if (file) savedPaths.set(id, file)
  }
  const rows = attachmentReadRows(rowsIn(ids))
    .filter(row => hasSafeName(row, dir))
    .sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id))
  const names = namesIn(dir, rows)
  await readEach(rows, { caller: 'saveAttachmentsToPathBulk' }, async read => {
    if (read.kind !== 'bytes') return
    const { id, mail_date } = read.row
    const file = await writeSavedAttachment(read, dir, names.get(id))
    savedPaths.set(id, file)
    // They stay in order. A single one is looked for among the newest. Some network drives refuse it.
    const sent = new Date(mail_date)
    if (rows.length > 1) await fsp.utimes(file, sent, sent).catch(() => {})
  })

  const unsaved = [...new Set(ids)].filter(id => !savedPaths.has(id))
  const missingIds: FileId[] = missingAttachmentIds(rowsIn(unsaved))
  if (missingIds.length > 0)
    console.warn('saveAttachmentsToPathBulk: attachments no longer exist', missingIds)
  return {
    savedPaths,
    failedIds: unsaved.filter(id => !missingIds.includes(id)),
    missingIds,
  }
}

/** A mail that was just sent lists its files late where the provider files the copy. */
async function hasUnlistedFiles(pid: number): Promise<boolean> {
  const copy = await readUnfiledCopy(pid)
  const structure = copy && (await parseMessage(copy)).structure
  if (!structure) return false
  // The stored text still holds its pictures itself.
  return filesOf(partsOfStructure(structure)).some(
    ({ node }) => normalizeDisposition(node.disposition) !== 'inline',
  )
}

/** Writes the files of a mail into the temporary directory, for a forward to attach. Its stored text may hold pictures itself. */
export async function exportMailAttachmentsToTemp(mailPid: number): Promise<AttachmentExport> {
  // Some programs give all parts one Content-ID: only the picture that the text shows by it may be left out.
  const pictures = new Set(pictureRowsOf(mailPid).map(({ id }) => id))
  const stored = await dbAsync.get<{ marker: string }>(CIDS_MARKER, [mailPid], { lane: 'ui' })
  const inText = embeddedCidKeys(stored?.marker)
  const files = readRowsOfMail(mailPid).filter(
    ({ id, cid, mime_type }) =>
      !pictures.has(id) || !inText.has(cidKey(cid)) || !DRAWN_TYPES.includes(mimeTypeOnly(mime_type)),
  )
  const rows = sortByText(files, row => row.filename, getLocale())
  const expected = rows.length
  if (expected === 0) {
    const isListed = !db.prepare(STILL_CLOSED).get(mailPid) && !(await hasUnlistedFiles(mailPid))
    return { status: isListed ? 'none' : 'failed', files: [], expected, saved: 0 }
  }

  const isEncrypted = rows.some(row => row.part_id?.startsWith(ENCRYPTED_PART_PREFIX))
  const dir = path.join(
    getAppTempDir(isEncrypted ? 'forward-sealed' : 'forward'),
    `${rows[0]!.mail_pid}_${Date.now()}`,
  )
  const { savedPaths } = await saveAttachmentsToPathBulk(
    rows.map(row => row.id),
    dir,
  )
  const saved = savedPaths.size
  if (saved === 0) {
    removeDirIfEmpty(dir)
    return { status: 'failed', files: [], expected, saved }
  }
  const exported = rows.flatMap(({ id, filename, cid }) => {
    const filePath = savedPaths.get(id)
    if (!filePath) return []
    return [{ filename, filePath, size: fs.statSync(filePath).size, cid: pictures.has(id) ? cid : null }]
  })
  return { status: saved < expected ? 'partial' : 'ok', files: exported, expected, saved }
}

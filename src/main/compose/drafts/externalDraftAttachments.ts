import path from 'node:path'
import { mimeTypeOnly } from '#main/attachments/rows/partClassification.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { embeddedCidKeys, OWN_INLINE_CID_SUFFIX, UNDRAWABLE_TYPES } from '#main/mime/EmbeddedCidImages.ts'
import { cidKey, findCidImageRefs } from '#main/mime/shared/cidImages.ts'
import { stripDanglingCidImages } from '#main/mime/text/inlineImages.ts'
import { isTNEFAttachment, isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import {
  draftFileSize,
  isStoredDraftAttachment,
  removeSlot,
  storeDraftAttachments,
  withFilesForDraft,
} from './DraftAttachmentStore.ts'
import { picturesOfText, replaceBody } from './externalDraftImages.ts'
import { type DraftPartRow, draftPartRows, withPartFiles } from './externalDraftParts.ts'

const ADOPT = `
  UPDATE attachments SET draft_local = 1, filepath = @filePath, size = @size, cid = NULL
  WHERE id = @id AND mail_pid = @pid AND draft_local = 0`

/**
 * Makes the files of a draft from elsewhere its own, all or none: a single own row makes the
 * whole draft count as this app's. Returns the names of those that cannot be had.
 */
export async function adoptExternalDraftAttachments(pid: number, body: string): Promise<string[]> {
  const parts = draftPartRows(pid)
  const rows = selectExternalDraftAttachments(parts, body)
  if (rows.length === 0) return []
  const shown = picturesOfText(parts, body)
  const files = new Set(rows.map(({ cid }) => cidKey(cid)))
  const stillNamed = findCidImageRefs(body).filter(key => shown.has(key) || !files.has(key))
  const text = stripDanglingCidImages(body, new Set(stillNamed))
  const writeText = () => text === body || replaceBody(pid, body, text, [])
  return withPartFiles(rows, copies => withFilesForDraft(pid, copies, () => adopt(pid, copies, writeText)))
}

function adopt(
  pid: number,
  files: (DraftPartRow & { filePath: string })[],
  writeText: () => unknown,
): string[] {
  const stored = storeDraftAttachments(pid, files)
  const copies = stored.filter(({ filePath }) => isStoredDraftAttachment(pid, filePath))
  let failed = stored.filter(file => !copies.includes(file))
  try {
    if (failed.length === 0) adoptRows(pid, copies, writeText)
  } catch (error) {
    console.error('[ExternalDraftAttachments] taking over the rows failed', error)
    failed = stored
  }
  if (failed.length > 0) for (const { filePath } of copies) removeSlot(path.dirname(filePath))
  return failed.map(({ filename }) => filename)
}

function adoptRows(pid: number, copies: { id: number; filePath: string }[], writeText: () => unknown): void {
  db.transaction(() => {
    writeText()
    for (const { id, filePath } of copies) {
      if (db.prepare(ADOPT).run({ id, pid, filePath, size: draftFileSize(filePath) }).changes !== 1)
        throw new Error(`Attachment ${id} changed while it was taken over`)
    }
  })()
}

/** The rows that somebody attached: no picture of the text and no container. */
function selectExternalDraftAttachments(rows: DraftPartRow[], body: string): DraftPartRow[] {
  if (rows.some(row => row.draft_local)) return []
  const shown = new Set(picturesOfText(rows, body).values())
  const embedded = embeddedCidKeys(body)
  const isUnpacked = rows.some(row => isTNEFChildPartId(row.part_id))
  return rows.filter(row => {
    const { cid, filename, mime_type } = row
    const key = cidKey(cid)
    const contentType = mimeTypeOnly(mime_type)
    const isPicture =
      key.endsWith(OWN_INLINE_CID_SUFFIX) ||
      shown.has(row) ||
      (embedded.has(key) && contentType.startsWith('image/') && !UNDRAWABLE_TYPES.includes(contentType))
    return !isPicture && !(isUnpacked && isTNEFAttachment(filename, contentType))
  })
}

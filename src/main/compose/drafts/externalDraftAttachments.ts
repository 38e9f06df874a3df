import path from 'node:path'
import { db } from '#main/database/sqliteDatabase.ts'
import { embeddedCidKeys, OWN_INLINE_CID_SUFFIX } from '#main/mime/EmbeddedCidImages.ts'
import { cidKey, findCidImageRefs } from '#main/mime/shared/cidImages.ts'
import { isTNEFAttachment, isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import {
  draftFileSize,
  isStoredDraftAttachment,
  removeSlot,
  storeDraftAttachments,
  withFilesForDraft,
} from './DraftAttachmentStore.ts'
import { type DraftPartRow, draftPartRows, withPartFiles } from './externalDraftParts.ts'

const ADOPT = `
  UPDATE attachments SET draft_local = 1, filepath = @filePath, size = @size, cid = NULL
  WHERE id = @id AND mail_pid = @pid AND draft_local = 0`

/**
 * Makes the files of a draft from elsewhere its own, all or none: a single own row makes the
 * whole draft count as this app's. Returns the names of those that cannot be had.
 */
export async function adoptExternalDraftAttachments(pid: number, body: string): Promise<string[]> {
  const rows = selectExternalDraftAttachments(draftPartRows(pid), body)
  if (rows.length === 0) return []
  return withPartFiles(rows, files => withFilesForDraft(pid, files, () => adopt(pid, files)))
}

function adopt(pid: number, files: (DraftPartRow & { filePath: string })[]): string[] {
  const stored = storeDraftAttachments(pid, files)
  const copies = stored.filter(({ filePath }) => isStoredDraftAttachment(pid, filePath))
  let failed = stored.filter(file => !copies.includes(file))
  try {
    if (failed.length === 0) adoptRows(pid, copies)
  } catch (error) {
    console.error('[ExternalDraftAttachments] taking over the rows failed', error)
    failed = stored
  }
  if (failed.length > 0) for (const { filePath } of copies) removeSlot(path.dirname(filePath))
  return failed.map(({ filename }) => filename)
}

function adoptRows(pid: number, copies: { id: number; filePath: string }[]): void {
  db.transaction(() => {
    for (const { id, filePath } of copies) {
      if (db.prepare(ADOPT).run({ id, pid, filePath, size: draftFileSize(filePath) }).changes !== 1)
        throw new Error(`Attachment ${id} changed while it was taken over`)
    }
  })()
}

/** The rows that somebody attached: no picture of the text and no container. */
function selectExternalDraftAttachments(rows: DraftPartRow[], body: string): DraftPartRow[] {
  if (rows.some(row => row.draft_local)) return []
  const shown = new Set(findCidImageRefs(body))
  const embedded = embeddedCidKeys(body)
  const isUnpacked = rows.some(row => isTNEFChildPartId(row.part_id))
  return rows.filter(({ cid, filename, mime_type }) => {
    const key = cidKey(cid ?? '')
    const contentType = (mime_type ?? '').split(';')[0]!.trim().toLowerCase()
    const isPicture =
      key.endsWith(OWN_INLINE_CID_SUFFIX) ||
      shown.has(key) ||
      (embedded.has(key) && contentType.startsWith('image/'))
    return !isPicture && !(isUnpacked && isTNEFAttachment(filename, contentType))
  })
}

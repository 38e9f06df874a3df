import { db } from '#main/database/sqliteDatabase.ts'
import { readableFilename } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { replaceReservedNameChars } from '#main/mime/shared/AttachmentRisk.ts'
import { fallbackAttachmentName } from '../stores/OutgoingStores.ts'

// A file that the user attached to a draft has a row of its own (`draft_local`). After the upload the same file is
// met again as a part of the server's copy; these functions keep it to that one row. Database errors reach the
// caller: a failed read must never look like a draft without files.

interface DraftAttachmentRow {
  id: number
  filename: string
  filepath: string
  size: number
  mime_type: string | null
}

export function getDraftAttachmentsForPrefill(mailPid: number): DraftAttachmentRow[] {
  const sql = `SELECT id, filename, filepath, size, mime_type FROM attachments
    WHERE mail_pid = @mailPid AND draft_local = 1 AND filepath != '' ORDER BY id`
  return db.prepare(sql).all({ mailPid }) as DraftAttachmentRow[]
}

export function getDraftAttachmentDescriptors(mailPid: number): { filePath: string; filename: string }[] {
  return getDraftAttachmentsForPrefill(mailPid).map(({ filepath, filename }) => ({
    filePath: filepath,
    filename: filename || fallbackAttachmentName(filepath),
  }))
}

/** Gives an uploaded part's number to the draft's own row of that file; true when one took it. */
export function adoptServerPartForDraftLocalRow(
  mailPid: number,
  partId: string | null,
  filename: string,
): boolean {
  if (!partId) return false
  const candidates = db
    .prepare(
      'SELECT id, filename FROM attachments WHERE mail_pid = @mailPid AND draft_local = 1 AND part_id IS NULL ORDER BY id',
    )
    .all({ mailPid }) as DraftAttachmentRow[]
  // A name that was read from the structure has lost its reserved characters, and how a web address writes letters.
  const comparable = (name: string) => replaceReservedNameChars(readableFilename(name)).trim()
  const own =
    candidates.find(row => row.filename === filename) ??
    candidates.find(row => comparable(row.filename) === comparable(filename))
  if (own) db.prepare('UPDATE attachments SET part_id = @partId WHERE id = @id').run({ partId, id: own.id })
  return own !== undefined
}

/** Folds away the server rows that repeat a draft's own rows; returns how many. */
export function mergeServerRowsIntoDraftLocalRows(mailPid: number): number {
  const serverRows = 'FROM attachments WHERE mail_pid = @mailPid AND draft_local = 0'
  const ownParts = 'SELECT part_id FROM attachments WHERE mail_pid = @mailPid AND draft_local = 1'
  let folded = db.prepare(`DELETE ${serverRows} AND part_id IN (${ownParts})`).run({ mailPid }).changes

  const others = db
    .prepare(`SELECT id, part_id, filename ${serverRows} AND ifnull(cid, '') = '' ORDER BY id`)
    .all({ mailPid }) as { id: number; part_id: string | null; filename: string }[]
  for (const { id, part_id, filename } of others) {
    if (!adoptServerPartForDraftLocalRow(mailPid, part_id, filename)) continue
    folded += db.prepare('DELETE FROM attachments WHERE id = @id').run({ id }).changes
  }
  return folded
}

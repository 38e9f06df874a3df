import fs from 'node:fs'
import path from 'node:path'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { saveAttachmentsToPathBulk } from '#main/attachments/handOver/saveAttachments.ts'
import { fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import {
  draftFileSize,
  isStoredDraftAttachment,
  removeSlot,
  storeDraftAttachments,
  withFilesForDraft,
} from './DraftAttachmentStore.ts'

/** Loading and taking over the parts of a draft that was written in another program or on another device. */

export interface DraftPartRow {
  id: number
  filename: string
  filepath: string | null
  mime_type: string | null
  part_id: string | null
  cid: string | null
  draft_local: number
}

export type PartFile = DraftPartRow & { filePath: string }

const PARTS =
  'SELECT id, filename, filepath, mime_type, part_id, cid, draft_local FROM attachments WHERE mail_pid = ? ORDER BY id'

const ADOPT = `
  UPDATE attachments SET draft_local = 1, filepath = @filePath, size = @size, cid = NULL
  WHERE id = @id AND mail_pid = @pid AND draft_local = 0`

export function draftPartRows(pid: number): DraftPartRow[] {
  return db.prepare<[number], DraftPartRow>(PARTS).all(pid)
}

/** Fetches the text when only a placeholder is stored; null when it cannot be had. */
export async function loadDraftBody(pid: number): Promise<string | null> {
  const read = () =>
    db
      .prepare<[number], { mail_body: string | null }>(
        `SELECT ${wholeBodySql('mails')} AS mail_body FROM mails WHERE pid = ?`,
      )
      .get(pid)?.mail_body ?? ''
  if (isPlaceholderBody(read()))
    await guarded('[DraftBodyAvailability] fetching the text failed', () => fetchMailBodyOnDemand(pid))
  const body = read()
  return isPlaceholderBody(body) ? null : body
}

/**
 * Hands the parts over as files that last only while `use` runs. When one cannot be had, it
 * does not run and the answer is their names.
 */
export async function withPartFiles(
  rows: DraftPartRow[],
  use: (files: PartFile[]) => Promise<string[]> | string[],
): Promise<string[]> {
  const folder = fs.mkdtempSync(path.join(getAppTempDir('compose'), 'pendravell_draft_adopt-'))
  try {
    const { savedPaths } = await saveAttachmentsToPathBulk(
      rows.map(({ id }) => id),
      folder,
    )
    const files = rows.map(row => ({ ...row, filePath: savedPaths.get(row.id) ?? '' }))
    const missing = files.filter(({ filePath }) => path.dirname(filePath) !== folder)
    return missing.length > 0 ? missing.map(({ filename }) => filename) : await use(files)
  } finally {
    // Saving has written the passing paths into the rows.
    const restore = db.prepare(
      'UPDATE attachments SET filepath = @filepath WHERE id = @id AND draft_local = 0 AND instr(filepath, @folder) = 1',
    )
    fs.rmSync(folder, { recursive: true, force: true })
    for (const { id, filepath } of rows) restore.run({ id, filepath: filepath ?? '', folder })
  }
}

/**
 * Makes the files the draft's own, all or none, together with what `writeText` writes. Returns the names of those that
 * cannot be had.
 */
export function adoptFiles(pid: number, files: PartFile[], writeText: () => unknown): Promise<string[]> {
  return withFilesForDraft(pid, files, () => adopt(pid, files, writeText))
}

function adopt(pid: number, files: PartFile[], writeText: () => unknown): string[] {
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

import fs from 'node:fs'
import path from 'node:path'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { saveAttachmentsToPathBulk } from '#main/attachments/handOver/saveAttachments.ts'
import { fetchMailBodyOnDemand } from '#main/bodies/fetch/MailBodyFetchDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isPlaceholderBody } from '#main/foundation/mails/MailBodyPlaceholders.ts'

/** Loading the parts of a draft that was written in another program or on another device. */

export interface DraftPartRow {
  id: number
  filename: string
  filepath: string | null
  mime_type: string | null
  part_id: string | null
  cid: string | null
  draft_local: number
}

const PARTS =
  'SELECT id, filename, filepath, mime_type, part_id, cid, draft_local FROM attachments WHERE mail_pid = ? ORDER BY id'

export function draftPartRows(pid: number): DraftPartRow[] {
  return db.prepare<[number], DraftPartRow>(PARTS).all(pid)
}

/** Fetches the text when only a placeholder is stored; null when it cannot be had. */
export async function loadDraftBody(pid: number): Promise<string | null> {
  const read = () =>
    db.prepare<[number], { mail_body: string | null }>('SELECT mail_body FROM mails WHERE pid = ?').get(pid)
      ?.mail_body ?? ''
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
  use: (files: (DraftPartRow & { filePath: string })[]) => Promise<string[]> | string[],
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

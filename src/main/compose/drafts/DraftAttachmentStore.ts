import fs from 'node:fs'
import path from 'node:path'
import { liesInAppTempDir } from '#main/attachments/AppTempDir.ts'
import { mergeServerRowsIntoDraftLocalRows } from '#main/attachments/rows/DraftAttachmentsDAO.ts'
import { safeStoredFileName } from '#main/attachments/stores/OutgoingFiles.ts'
import {
  draftAttachmentsRoot,
  outboxAttachmentsRoot,
  storedFileSize,
  storeFileInSlot,
  withFilesCopied,
} from '#main/attachments/stores/OutgoingStores.ts'
import { isInsideDir } from '#main/attachments/stores/storeFiles.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isFile } from '#main/foundation/boundedFile.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { areMailsMissing } from '#main/localCopy/mails/unfinishedRebuild.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import {
  cleanUpOrphans,
  isSentCopySourceHeld,
  removeFolderWhenReleased,
} from '#main/sending/sentCopies/sourceHolds.ts'
import type { DraftAdoption, DraftAttachment } from '../channels.ts'
import { draftWindowFor } from '../windows/DraftWindowRegistry.ts'
import { draftRowExists } from './draftRows.ts'

/**
 * A draft outlives the files that were attached to it, so each save copies them into the draft's
 * folder. Every file gets a slot of its own there: two may bear one name. Read them through
 * `readStoredFile`; next to an encrypted database they are sealed.
 */

/** A larger file stays where it lies: copying it would hold the windows for seconds with every first save. */
export const MAX_DRAFT_FILE_BYTES = 100 * 1024 * 1024

interface FileRow {
  id: number
  mail_pid: number
  filename: string
  filepath: string
  is_legacy: number
}

const FILES_OF_DRAFTS = `
  SELECT a.id, a.mail_pid, a.filename, a.filepath, a.part_id IS NULL AS is_legacy
  FROM mailboxes mb JOIN mails m ON m.mailbox_id = mb.id JOIN attachments a ON a.mail_pid = m.pid
  WHERE mb.special_use = 'drafts' AND a.filepath != '' ORDER BY a.id`

/** `save` calls `storeDraftAttachments`, which then finds long files copied. A quit waits for it. */
export function withFilesForDraft<Result>(
  pid: number | null,
  attachments: readonly DraftAttachment[] = [],
  save: () => Result,
): Promise<Result> {
  const files = attachments.map(({ filePath }) => filePath).filter(file => isToBeStored(pid, file))
  return finishBeforeExit(withFilesCopied(draftAttachmentsRoot(), files, save))
}

/** Never throws: a file that is gone or cannot be copied keeps its path, and the upload reports it. */
export function storeDraftAttachments<A extends DraftAttachment>(
  pid: number,
  attachments: readonly A[] = [],
): A[] {
  return attachments.map((attachment, position) => {
    const { filePath, filename } = attachment
    if (!isToBeStored(pid, filePath)) return attachment
    const name = safeStoredFileName(filename || path.basename(filePath), position)
    let slot: string | undefined
    try {
      fs.mkdirSync(draftFolder(pid), { recursive: true, mode: 0o700 })
      slot = fs.mkdtempSync(path.join(draftFolder(pid), 's'))
      return { ...attachment, filePath: storeFileInSlot(slot, filePath, name, { exclusive: true }) }
    } catch (error) {
      console.error('[DraftAttachments] Failed to store', maskName(name), error)
      if (slot) removeSlot(slot)
      return attachment
    }
  })
}

function isToBeStored(pid: number | null, filePath: string): boolean {
  if (!filePath || (pid && isStoredDraftAttachment(pid, filePath)) || !isFile(filePath)) return false
  return draftFileSize(filePath) <= MAX_DRAFT_FILE_BYTES || !staysWhereItLies(filePath)
}

/** What the app has put there for the window goes with it: the files of a forwarded mail, and of one taken back from the outbox. */
function staysWhereItLies(filePath: string): boolean {
  return !liesInAppTempDir(filePath) && !isInsideDir(outboxAttachmentsRoot(), path.resolve(filePath))
}

export function isStoredDraftAttachment(pid: number, filePath: string): boolean {
  return path.resolve(filePath).startsWith(draftFolder(pid) + path.sep)
}

/** 0 for a file that cannot be read. */
export function draftFileSize(filePath: string): number {
  try {
    return storedFileSize(filePath)
  } catch {
    return 0
  }
}

export function collectDraftAttachmentAdoptions(
  sent: readonly DraftAttachment[],
  stored: readonly DraftAttachment[],
): DraftAdoption[] {
  return sent.flatMap(({ clientId, filePath: sentPath }, position) => {
    const filePath = stored[position]?.filePath
    return clientId && filePath && filePath !== sentPath ? { clientId, sentPath, filePath } : []
  })
}

/** Removes the slots that hold none of the files. Never throws. */
export function pruneUnreferencedDraftAttachments(pid: number, keepPaths: readonly string[]): void {
  const folder = draftFolder(pid)
  if (!fs.existsSync(folder)) return
  const kept = new Set(keepPaths.map(file => path.dirname(path.resolve(file))))
  guarded(`[DraftAttachments] Failed to prune ${pid}:`, () => {
    for (const entry of fs.readdirSync(folder, { withFileTypes: true })) {
      const slot = path.join(folder, entry.name)
      if (entry.isDirectory() && !kept.has(slot) && !isSentCopySourceHeld(slot)) removeSlot(slot)
    }
  })
}

export function removeSlot(slot: string): void {
  guarded('[DraftAttachments] Failed to remove a slot:', () =>
    fs.rmSync(slot, { recursive: true, force: true }),
  )
}

export function cleanupDraftAttachments(pid: number): void {
  removeFolderWhenReleased(draftFolder(pid), `[DraftAttachments] Failed to clean up ${pid}:`)
}

/** A window may still show the files of a draft whose row a sync removed. Returns how many folders went. */
export function cleanupOrphanedDraftAttachments(): number {
  if (areMailsMissing()) return 0
  const isInUse = (pid: number) => draftWindowFor(pid) !== null || draftRowExists(pid)
  return cleanUpOrphans('DraftAttachments', draftAttachmentsRoot(), isInUse)
}

/** At start: drafts of earlier versions name their files where they lay. Returns how many were copied. */
export function migrateDraftAttachmentsToStore(): number {
  const own = db
    .prepare<[], FileRow>(FILES_OF_DRAFTS)
    .all()
    .filter(row => row.is_legacy || isStoredDraftAttachment(row.mail_pid, row.filepath))
  const adopt = db.prepare(
    'UPDATE attachments SET draft_local = 1, filepath = @filePath WHERE id = @id AND (draft_local = 0 OR filepath != @filePath)',
  )
  let copied = 0
  for (const [pid, rows] of Map.groupBy(own, row => row.mail_pid)) {
    guarded(`[DraftAttachments] Migration failed for draft ${pid}:`, () => {
      const files = rows.map(({ id, filename, filepath }) => ({ id, filename, filepath, filePath: filepath }))
      for (const { id, filepath, filePath } of storeDraftAttachments(pid, files)) {
        adopt.run({ id, filePath })
        if (filePath !== filepath) copied++
      }
      mergeServerRowsIntoDraftLocalRows(pid)
    })
  }
  if (copied > 0) console.log(`[DraftAttachments] Stored ${copied} file(s) of older drafts`)
  return copied
}

function draftFolder(pid: number): string {
  return path.resolve(draftAttachmentsRoot(), String(pid))
}

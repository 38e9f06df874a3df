import path from 'node:path'
import { safeStoredFileName } from '#main/attachments/stores/OutgoingFiles.ts'
import {
  fallbackAttachmentName,
  outboxAttachmentsRoot,
  storeFileInSlot,
} from '#main/attachments/stores/OutgoingStores.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import type { SendAttachment } from '../channels.ts'
import { localPathOf, missingAttachmentRefusal } from '../sendChecks.ts'
import { removeFolderWhenReleased } from '../sentCopies/sourceHolds.ts'

/**
 * A waiting mail gets its own copies: the user may move or change the files meanwhile. Each has a
 * folder named by its position, since two may bear one name. Throws with a text for the user.
 */
export function copyAttachmentsToOutbox(
  id: number,
  attachments: readonly SendAttachment[],
): SendAttachment[] {
  return attachments.map((attachment, position) => {
    const source = localPathOf(attachment)
    if (!source) {
      // Bytes do not survive JSON.
      const { content } = attachment
      return content instanceof Uint8Array
        ? { ...attachment, content: Buffer.from(content).toString('base64'), encoding: 'base64' }
        : attachment
    }
    const missing = missingAttachmentRefusal([attachment])
    if (missing) throw new Error(missing)

    const filename = attachment.filename || fallbackAttachmentName(source)
    const name = sanitizeDisplayFilename(filename)
    const slot = path.join(itemFolder(id), String(position))
    const diskName = safeStoredFileName(filename, position)
    try {
      return { ...attachment, filename, filePath: undefined, path: storeFileInSlot(slot, source, diskName) }
    } catch (cause) {
      console.error('[Outbox] Failed to store an attachment:', maskName(name), cause)
      throw new Error(t('compose.send_.attachmentPersistFailed', { name }), { cause })
    }
  })
}

/** A draft that is saved while the disk is full keeps the files where they are. Reads every attachment row. */
export function isNamedByDraft(id: number): boolean {
  const named = db.prepare('SELECT 1 FROM attachments WHERE draft_local = 1 AND instr(filepath, ?) = 1')
  return named.get(itemFolder(id) + path.sep) !== undefined
}

export function removeOutboxFiles(id: number): void {
  removeFolderWhenReleased(itemFolder(id), `[Outbox] Failed to remove the files of item ${id}:`)
}

function itemFolder(id: number): string {
  return path.join(outboxAttachmentsRoot(), String(id))
}

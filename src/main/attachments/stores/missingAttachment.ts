import { isFile } from '#main/foundation/boundedFile.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import type { OutgoingAttachment } from './OutgoingFiles.ts'
import { fallbackAttachmentName } from './OutgoingStores.ts'

export function isRemoteAttachmentPath(file: string): boolean {
  return /^https?:/i.test(file)
}

/** The name of the first file of an outgoing mail that is gone from the disk, or null. */
export function missingAttachmentName(
  attachments: readonly OutgoingAttachment[] | null | undefined,
): string | null {
  for (const attachment of attachments ?? []) {
    const file = attachment.path || attachment.filePath
    if (typeof file !== 'string' || !file || isRemoteAttachmentPath(file) || isFile(file)) continue
    return String(attachment.filename || fallbackAttachmentName(file))
  }
  return null
}

export function attachmentMissingMessage(filename: string): string {
  return t('compose.send_.attachmentMissing', { name: sanitizeDisplayFilename(filename) })
}

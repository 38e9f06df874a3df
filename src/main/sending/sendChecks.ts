import {
  attachmentMissingMessage,
  isRemoteAttachmentPath,
  missingAttachmentName,
} from '#main/attachments/stores/missingAttachment.ts'
import { storedFileSize } from '#main/attachments/stores/OutgoingStores.ts'
import { formatByteSize, processByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { formatLocale, t } from '#main/i18n/mainI18n.ts'
import { estimateInlineImageBytes } from '#main/mime/text/inlineImages.ts'
import type { PostSendAction, SendAttachment } from './channels.ts'
import { sendingSettings } from './settings.ts'
import { attachmentLimitBytes } from './shared/attachmentLimit.ts'

export function isPostSendActionKind(value: unknown): value is PostSendAction {
  return value === 'archive' || value === 'removeFlags'
}

/** Null for an attachment that is given by its content or by a web address. */
export function localPathOf({ path, filePath }: SendAttachment): string | null {
  const file = path || filePath
  return file && !isRemoteAttachmentPath(file) ? file : null
}

/** The text for the user when one of the files is gone. */
export function missingAttachmentRefusal(attachments: readonly SendAttachment[]): string | null {
  const name = missingAttachmentName(attachments)
  return name === null ? null : attachmentMissingMessage(name)
}

/** The text for the user when the files and the pictures in the text exceed the user's limit. */
export function attachmentLimitRefusal(html: string, attachments: readonly SendAttachment[]): string | null {
  const system = processByteUnitSystem()
  const limit = attachmentLimitBytes(readSetting(sendingSettings.maxAttachmentSizeMB), system)
  const total = attachments.reduce(
    (sum, attachment) => sum + attachmentSize(attachment),
    estimateInlineImageBytes(html),
  )
  if (total <= limit) return null
  const written = (bytes: number) => formatByteSize(bytes, formatLocale(), system)
  return t('compose.send_.attachmentLimitExceeded', { size: written(total), limit: written(limit) })
}

/** 0 when it cannot be measured. */
export function attachmentSize(attachment: SendAttachment): number {
  if (Number(attachment.size) > 0) return Number(attachment.size)
  const path = localPathOf(attachment)
  try {
    return path ? storedFileSize(path) : 0
  } catch {
    return 0
  }
}

import type { Subsystem } from '#main/runtime/requests.ts'
import { onDecryptedContentCleared } from '#main/security/DecryptedContentCache.ts'
import { attachmentRequests } from './attachmentRequests.ts'
import type { AttachmentRequests } from './channels.ts'
import { discardSealedPreviews } from './PreviewFiles.ts'

export const attachmentsSubsystem: Subsystem<AttachmentRequests> = {
  requests: attachmentRequests,
  join: () => void onDecryptedContentCleared(discardSealedPreviews),
}

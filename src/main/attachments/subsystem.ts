/*
 * Joins the attachment code to the app through its request handlers and two hooks: sealed previews
 * are discarded when decrypted content is cleared, and the conversion to a plain database is given
 * the functions that handle the file stores.
 */
import { provideFileStores } from '#main/database/encryption/conversionToPlain.ts'
import { removeStoreFiles, rewriteStoreToPlain } from '#main/localCopy/mails/LocalMailFiles.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { onDecryptedContentCleared } from '#main/security/DecryptedContentCache.ts'
import { attachmentRequests } from './attachmentRequests.ts'
import type { AttachmentRequests } from './channels.ts'
import { discardSealedPreviews } from './PreviewFiles.ts'
import { removeCacheFile, rewriteCacheEntries } from './stores/AttachmentCacheFiles.ts'
import { rewriteOutgoingStores } from './stores/outgoingUpkeep.ts'
import { rewriteProfileImages } from './stores/ProfileImageStore.ts'

export const attachmentsSubsystem: Subsystem<AttachmentRequests> = {
  requests: attachmentRequests,
  join() {
    onDecryptedContentCleared(discardSealedPreviews)
    // Only the functions are handed over. `rewriteOutgoingStores` seals or unseals by its
    // `writeKey`, where null means plain files.
    provideFileStores({
      rewriteStoreToPlain,
      removeStoreFiles,
      rewriteCacheEntries,
      removeCacheFile,
      rewriteOutgoingStores,
      rewriteProfileImages,
    })
  },
}

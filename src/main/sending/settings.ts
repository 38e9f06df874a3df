import { setting } from '#main/foundation/settings.ts'

export const sendingSettings = {
  /** Seconds in which a sent mail can be taken back; 0 sends at once. */
  undoSendDelay: setting('compose.undoSendDelay', 5),
  maxAttachmentSizeMB: setting('compose.maxAttachmentSizeMB', 25),
  /** What becomes of a request for a read receipt. */
  incomingMdnBehavior: setting<'ask' | 'never' | 'always'>('privacy.incomingMdnBehavior', 'ask'),
}

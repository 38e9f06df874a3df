import { setting } from '#main/foundation/settings.ts'

/** A mail counts as read after the delay, at a click into it, at whichever comes first, or only when the user says so. */
type MarkAsReadMode = 'delay' | 'click' | 'both' | 'manual'

export const readingSettings = {
  markAsReadMode: setting<MarkAsReadMode>('mail.markAsReadMode', 'both'),
  markAsReadDelaySeconds: setting('mail.markAsReadDelaySeconds', 3),
  extraHeaders: setting<string[]>('emailDetail.extraHeaders', []),
  /** Addresses and domains, in lower case, whose mails show their remote pictures unasked. */
  trustedSenders: setting<string[]>('privacy.trustedSenders', []),
  trustedImageDomains: setting<string[]>('privacy.trustedImageDomains', []),
}

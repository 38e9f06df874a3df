import { setting } from '#main/foundation/settings.ts'

export type GroupingMode = 'none' | 'thread' | 'hybrid' | 'sender'
export type PinOrder = 'newestPinFirst' | 'oldestPinFirst' | 'emailDate'

export const listSettings = {
  groupingMode: setting<GroupingMode>('mailList.groupingMode', 'thread'),
  /** "both" shows a reaction only at the mail that it answers; "mail" also lists it as a mail. */
  reactionsMode: setting<'both' | 'mail'>('mail.reactionsMode', 'both'),
  pinToTopEnabled: setting('mail.pinToTopFeatureEnabled', true),
  pinOrder: setting<PinOrder>('mail.pinToTopOrder', 'newestPinFirst'),
}

export const searchSettings = {
  /** Mailbox ids that a search leaves out unless it is told otherwise. */
  excludedFolders: setting<string[]>('search.excludeMailboxIds', []),
  statisticsEnabled: setting('statistics.enabled', true),
}

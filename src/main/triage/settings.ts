import { setting } from '#main/foundation/settings.ts'

/** A feature that is switched off loses its menu entries and its periodic job; what is stored stays. */
export const triageSettings = {
  snoozeEnabled: setting('mail.snoozeFeatureEnabled', true),
  followUpEnabled: setting('mail.followUpFeatureEnabled', true),
  notesEnabled: setting('mail.notesFeatureEnabled', true),
  confirmDeleteNote: setting('confirmDialogs.deleteNote', true),
  /** With "new_and_immediate", blocking a sender also moves the mails that are stored already. */
  moveBlockedWhen: setting<'new_only' | 'new_and_immediate'>('blockedContacts.moveWhen', 'new_only'),
}

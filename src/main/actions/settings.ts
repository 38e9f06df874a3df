/*
 * Pairs settings keys with the defaults that mail actions start from; the explicit type arguments
 * hold the folder choice to 'junk' or 'trash' and give the empty colour list its element type.
 */
import { setting } from '#main/foundation/settings.ts'

export const actionSettings = {
  blockedSendersFolder: setting<'junk' | 'trash'>('blockedContacts.moveToFolder', 'junk'),
  markAsReadWhenMovingToArchive: setting('mail.markAsReadWhenMovingToArchive', true),
  markAsReadWhenMovingToJunk: setting('mail.markAsReadWhenMovingToJunk', true),
  markAsReadWhenMovingToTrash: setting('mail.markAsReadWhenMovingToTrash', true),
  disabledFlagColors: setting<string[]>('mail.disabledFlagColors', []),
  confirmEmptyTrash: setting('confirmDialogs.emptyTrash', true),
  confirmDeleteAllJunk: setting('confirmDialogs.deleteAllJunk', true),
}

/*
 * Declares one setting, a mailbox id that is empty by default.
 */
import { setting } from '#main/foundation/settings.ts'

export const folderSettings = {
  startingMailboxId: setting('startingMailboxId', ''),
}

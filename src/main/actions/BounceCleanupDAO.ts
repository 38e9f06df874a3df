import { getBounceSettings } from '#main/bodies/kinds/BounceSettings.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { folderRoleOf } from '#main/folders/MailboxDAO.ts'
import { writeReadState } from './flags/readState.ts'
import { specialUseOf } from './MailBroadcastDAO.ts'
import { readPlaces } from './mailPlaces.ts'
import { moveMessagesToArchiveMailbox } from './move/roleMoves.ts'

const READ_IS_BOUNCE = 'SELECT 1 FROM mails WHERE pid = ? AND is_bounce = 1'

export function areBouncesCleanedUp(): boolean {
  const { enabled, autoCleanup } = getBounceSettings()
  return enabled && autoCleanup !== 'off'
}

/**
 * Tidies a delivery failure report away as the user chose: marks it read, or also archives it. Not while its account
 * is being synchronised. False when there was nothing to do.
 */
export async function cleanUpBounce(pid: number): Promise<boolean> {
  const [mail] = readPlaces([pid])
  if (!areBouncesCleanedUp() || !mail || !db.prepare(READ_IS_BOUNCE).get(pid)) return false
  const isArchived = folderRoleOf(specialUseOf(mail.mailboxId)) === 'archive'
  if (getBounceSettings().autoCleanup === 'mark-read' || isArchived)
    return mail.unseen && writeReadState([mail], true)
  return moveMessagesToArchiveMailbox([pid], [mail.uid], [mail.messageId], mail.accountId, [mail.path], {
    markAsReadFirst: true,
    history: { actor: 'system', reason: 'bounce_cleanup' },
  })
}

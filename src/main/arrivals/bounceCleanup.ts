import { writeReadState } from '#main/actions/flags/readState.ts'
import { moveMessagesToArchiveMailbox } from '#main/actions/move/roleMoves.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getBounceSettings } from '#main/intake/kinds/BounceSettings.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { itemOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { specialUseOf } from '#main/search/lists/mailEvents.ts'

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
    return mail.unseen && writeReadState([pid], true)
  const { ok } = await moveMessagesToArchiveMailbox([itemOf(mail)], {
    markAsReadFirst: true,
    history: { actor: 'system', reason: 'bounce_cleanup' },
  })
  return ok
}

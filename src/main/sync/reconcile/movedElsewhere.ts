import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { newestComparedPid, noteFoldersCompared } from '#main/identity/knownMails.ts'
import { endSnoozesEndedElsewhere } from '#main/localCopy/mails/snoozeRows.ts'
import { saveHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { noteTagsTakenOff } from '#main/tags/keywords/tagsTakenOff.ts'

// Another device may end a snooze or take a tag off, and file the mail at once. A sync then sees one row go and another
// come, and neither tells of that change.

const GONE = `
  SELECT message_id AS identity, flags FROM known_mails WHERE mail_account_id = ? AND flags IS NOT NULL`
const FORGET_GONE = 'UPDATE known_mails SET flags = NULL WHERE mail_account_id = ? AND flags IS NOT NULL'

const IN_NEW_PLACE = `
  SELECT pid, mailbox_id AS mailboxId, flags FROM mails
  WHERE mail_account_id = @accountId AND mail_identity = @identity AND pid > @newestPid AND uid > 0`

/** To be called when all folders have been compared; notes that. */
export function followMailsMovedElsewhere(accountId: number): void {
  const newestPid = newestComparedPid(accountId)
  if (newestPid === null) return
  endSnoozesEndedElsewhere(accountId, newestPid)
  const findCopies = prepared<{ pid: number; mailboxId: string; flags: unknown }>(db, IN_NEW_PLACE)
  const gone = prepared<{ identity: string; flags: string }>(db, GONE).all(accountId)
  for (const { identity, flags } of gone)
    for (const copy of findCopies.all({ accountId, identity, newestPid }))
      noteTagsTakenOff(flags, { ...copy, accountId })
  // Once the rows are forgotten, only the held-back changes know of the tags.
  if (gone.length > 0) saveHeldBackTagChanges()
  db.transaction(() => {
    if (gone.length > 0) prepared(db, FORGET_GONE).run(accountId)
    noteFoldersCompared(accountId)
  })()
}

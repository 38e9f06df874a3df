import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import type { MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { folderOf, isIn, mailboxIdOf, placesOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { announceMailMoves, type MailMoveParams } from '#main/search/lists/mailEvents.ts'

/**
 * A window may be behind the database, and a uid that it remembers may name another mail by now. Returns the mails that are
 * in the folder named for them, with the uids of their rows, and has the windows reload when there are others. None when
 * the check failed.
 */
export function inOwnFolders(label: string, items: readonly MoveItem[]): MoveItem[] {
  const check = () => checkOwnFolders(label, items)
  return guarded(`${label}: could not check the mails' folders, nothing done:`, check, [])
}

function checkOwnFolders(label: string, items: readonly MoveItem[]): MoveItem[] {
  const places = new Map(placesOf(items).map(place => [place.pid, place]))
  const mismatched = new Set<number>()
  let corrected = 0
  const checked = items.map(item => {
    const { mailPid, mailUid } = item
    const place = places.get(mailPid)
    // While a renumbered folder is being matched its rows have no uid, and the operations wait for that.
    const isKnown = place && (place.uid > 0 || isUidRemapPending(place.mailboxId))
    if (isKnown && isIn(place, folderOf(item))) {
      if (place.uid !== mailUid) corrected++
      return { ...item, mailUid: place.uid }
    }
    if (place && mailUid) mismatched.add(mailPid)
    return item
  })
  // A queued move has put its rows into the target already; the operations queue their work behind it.
  const refused =
    mismatched.size > 0 ? mismatched.difference(pidsWithUnfinishedMoves(db, [...mismatched])) : mismatched
  if (corrected > 0)
    console.warn(`${label}: ${corrected} mail(s) named with a uid their row no longer holds, using the row's`)
  if (refused.size > 0) {
    console.warn(`${label}: refused ${refused.size} mail(s) that are not in the folder named for them`)
    // A list reads only its rows in sight again, and would name the others so in its next request, too.
    const named = items.filter(item => refused.has(item.mailPid))
    void announceMailMoves(named.map(item => moveSeenLate(item, places.get(item.mailPid)!)))
    broadcast('refresh-all-mail-data-from-db')
  }
  return checked.filter(item => !refused.has(item.mailPid))
}

function moveSeenLate(item: MoveItem, { uid, mailboxId, accountId }: MailPlace): MailMoveParams {
  return {
    mailPid: item.mailPid,
    mailUid: uid,
    fromMailboxId: mailboxIdOf(folderOf(item)),
    toMailboxId: mailboxId,
    fromAccountId: item.mail_account_id,
    toAccountId: accountId,
  }
}

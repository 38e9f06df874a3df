import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import type { MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { folderOf, isIn, mailboxIdOf, moveItemsOf, placesOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { announceMailMoves, type MailMoveParams } from '#main/search/lists/MailBroadcastDAO.ts'

interface OwnFolderSelection {
  /** The indexes of the request's mails that may go on, ascending. */
  keep: number[]
  /** For each index the uid to use, which is the row's and never the window's. */
  uids: number[]
}

/**
 * A window may be behind the database, and a uid that it remembers may name another mail by now. Keeps the mails
 * that are in the folder named for them and has the windows reload when there are others. Null when the check failed.
 */
export function ownFolderSelection(
  label: string,
  pids: readonly number[],
  windowUids: readonly (number | null)[],
  accounts: number | readonly number[],
  paths: string | readonly string[],
): OwnFolderSelection | null {
  const check = () => checkOwnFolders(label, moveItemsOf(pids, windowUids, accounts, paths))
  return guarded(`${label}: could not check the mails' folders, nothing done:`, check, null)
}

function checkOwnFolders(label: string, items: readonly MoveItem[]): OwnFolderSelection {
  const places = new Map(placesOf(items).map(place => [place.pid, place]))
  const uids = items.map(item => item.mailUid ?? 0)
  const mismatched = new Set<number>()
  let corrected = 0
  for (const [index, item] of items.entries()) {
    const { mailPid } = item
    const place = places.get(mailPid)
    // While a renumbered folder is being matched its rows have no uid, and the operations wait for that.
    const isKnown = place && (place.uid > 0 || isUidRemapPending(place.mailboxId))
    if (isKnown && isIn(place, folderOf(item))) {
      if (place.uid !== uids[index]) corrected++
      uids[index] = place.uid
    } else if (place && uids[index]! > 0) {
      mismatched.add(mailPid)
    }
  }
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
  return { keep: [...items.keys()].filter(index => !refused.has(items[index]!.mailPid)), uids }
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

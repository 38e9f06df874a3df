import { byFolder } from '#main/localCopy/mails/mailPlaces.ts'
import { moveAheadOfServer, moveWithinAccount, newTally } from './folderMoves.ts'
import { runMove } from './moveSteps.ts'
import { noneMoved, type RoleMove } from './roleMoves.ts'
import { findInboxMailboxRow } from './roleTargets.ts'
import { announceGoing } from './selectionMove.ts'

const LABEL = 'moveMessagesToInboxMailbox'

/** Brings mails back into their account's inbox; those that leave the spam folder lose their spam keywords. */
export const moveMessagesToInboxMailbox: RoleMove = async (items, options = {}) => {
  const accountId = items[0]!.mail_account_id
  const inbox = findInboxMailboxRow(accountId)
  if (!inbox) {
    console.error(`${LABEL}: Could not find inbox folder for account`, accountId)
    return noneMoved(items)
  }
  const target = { accountId, path: inbox.path }
  return runMove(LABEL, items, target, options, async move => {
    const { behind, inPlace, kept } = announceGoing(move)
    const tally = newTally(move.stalePids)
    await moveAheadOfServer(behind, move.order, tally)
    // A queued action carries one verdict for all its mails, so each folder goes by itself.
    for (const { mails } of byFolder(inPlace)) await moveWithinAccount(mails, move.order, tally)
    const { failedPids } = tally
    return { ok: failedPids.length === 0, failedPids, keptInPlacePids: [...kept] }
  })
}

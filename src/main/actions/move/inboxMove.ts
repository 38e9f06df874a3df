import { byFolder } from '#main/localCopy/mails/mailPlaces.ts'
import { moveAheadOfServer, moveWithinAccount, newTally } from './folderMoves.ts'
import { runMove } from './moveSteps.ts'
import type { RoleMove } from './roleMoves.ts'
import { findInboxMailboxRow } from './roleTargets.ts'
import { announceGoing } from './selectionMove.ts'

const LABEL = 'moveMessagesToInboxMailbox'

/** Brings mails back into their account's inbox; those that leave the spam folder lose their spam keywords. */
export const moveMessagesToInboxMailbox: RoleMove = async (items, options = {}) => {
  const { report } = options
  const accountId = items[0]!.mail_account_id
  const inbox = findInboxMailboxRow(accountId)
  if (!inbox) {
    console.error(`${LABEL}: Could not find inbox folder for account`, accountId)
    if (report) report.failedPids = report.failedPids.concat(items.map(item => item.mailPid))
    return false
  }
  const target = { accountId, path: inbox.path }
  const { ok, failedPids } = await runMove(LABEL, items, target, options, async move => {
    const { behind, settled, kept } = announceGoing(move, target)
    if (report && kept.size > 0) report.keptInPlacePids = [...kept]

    const order = { target, history: move.history }
    const tally = newTally(move.stalePids)
    await moveAheadOfServer(behind, order, options, tally)
    // A queued action carries one verdict for all its mails, so each folder goes by itself.
    for (const { mails } of byFolder(settled)) await moveWithinAccount(mails, order, options, tally)
    return { ok: tally.failedPids.length === 0, failedPids: tally.failedPids }
  })
  if (report) report.failedPids = report.failedPids.concat(failedPids)
  return ok
}

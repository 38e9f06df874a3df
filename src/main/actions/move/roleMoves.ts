/*
 * Carries mails of one account into a folder that is found by its role, and reports which moved,
 * failed, were queued or stayed by rule. `roleMove` turns a `Role` into a move: it resolves the
 * target, sets aside what may not go, and lets `runMove` hand the located mails to `carryOut`.
 * That marks them read first if asked, moves rows that need no server or must wait behind the
 * queue, then asks the server for the rest. Mails marked on the way that stayed are made unread
 * again at the end.
 */
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { ensureRoleFolder } from '#main/localCopy/folders/expectedFolder.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import type { MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, partition, pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { isForbidden } from '#main/queue/refusalNotice.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { MoveRefusalReason, RoleMoveOutcome } from '../channels.ts'
import { deleteMails } from '../delete/deleteMails.ts'
import { pushJunkVerdict } from '../junk/JunkFlagOps.ts'
import type { JunkFlagMode } from '../junk/JunkVerdictMemory.ts'
import { actionSettings } from '../settings.ts'
import { batchMoveMessages } from './batchMove.ts'
import type { LocatedMove, MoveOptions } from './moveSteps.ts'
import { publishMoves, runMove, withoutNewUid } from './moveSteps.ts'
import type { RoleMoveAction } from './queuedHalves.ts'
import { enqueueMove } from './queuedHalves.ts'
import { markSeenBeforeMove, unmarkSeenOfFailedMove } from './readBeforeMove.ts'
import type { RoleTarget } from './roleTargets.ts'
import { resolveArchiveTarget, staysOutOfAllMail } from './roleTargets.ts'
import { moveRowsAndQueue, moveRowsInPortions } from './rowsAhead.ts'

// The moves into Trash, Archive and Junk, which differ in little but their target.

/** For mails of one account. */
export type RoleMove = (
  items: readonly MoveItem[],
  options?: MoveOptions & { markAsReadFirst?: boolean },
) => Promise<RoleMoveOutcome>

/**
 * `withoutFolder` is the refusal reason given when `resolveTarget` finds nothing. Without it, as
 * for Trash, the outcome only lists the mails as failed.
 */
interface Role {
  label: string
  actionType: RoleMoveAction
  resolveTarget(accountId: number): RoleTarget | undefined | Promise<RoleTarget | undefined>
  withoutFolder?: MoveRefusalReason
  junkFlagMode?: JunkFlagMode
}

const moveToTrash = roleMove({
  label: 'moveMessagesToTrashMailbox',
  actionType: 'move_to_trash',
  resolveTarget: accountId => ensureRoleFolder(accountId, 'trash'),
})

/** The mails that the app writes itself belong to no account with a trash, so they go for good. */
export const moveMessagesToTrashMailbox: RoleMove = async (items, options) => {
  // One item of a real account sends the whole list to the trash move. An empty list goes the
  // other way, so it never reaches `roleMove`, which reads the first item.
  if (items.some(item => item.mail_account_id !== 0)) return moveToTrash(items, options)
  const inNoFolder = items.map(item => ({ ...item, current_mailbox_path: '' }))
  return (await deleteMails(inNoFolder)) === 'deleted' ? { ok: true } : noneMoved(items)
}

export const moveMessagesToArchiveMailbox = roleMove({
  label: 'moveMessagesToArchiveMailbox',
  actionType: 'move_to_archive',
  resolveTarget: accountId => resolveArchiveTarget(accountId),
  withoutFolder: 'no-archive',
})

export const moveMessagesToJunkMailbox = roleMove({
  label: 'moveMessagesToJunkMailbox',
  actionType: 'move_to_junk',
  resolveTarget: accountId => findBySpecialUse(accountId, 'junk'),
  withoutFolder: 'no-junk',
  junkFlagMode: 'mark',
})

/**
 * Into Junk or Trash, as the user chose for blocked senders. Into Trash, too, from an account without Junk. With
 * `markAsReadFirst` they are marked if the user has it so for the folder that they go to.
 */
export const moveBlockedContactMessagesToConfiguredFolder: RoleMove = (items, options) => {
  // The first item stands for all, so the list must hold at least one mail, and all must be of its
  // account.
  const toTrash =
    readSetting(actionSettings.blockedSendersFolder) === 'trash' ||
    !findBySpecialUse(items[0]!.mail_account_id, 'junk')
  // This picks the setting, not its value: it is read below, and only when the caller asked for
  // marking.
  const marksRead = toTrash
    ? actionSettings.markAsReadWhenMovingToTrash
    : actionSettings.markAsReadWhenMovingToJunk
  const move = toTrash ? moveMessagesToTrashMailbox : moveMessagesToJunkMailbox
  return move(items, { ...options, markAsReadFirst: options?.markAsReadFirst && readSetting(marksRead) })
}

function roleMove(role: Role): RoleMove {
  return async (items, options = {}) => {
    const accountId = items[0]!.mail_account_id
    const target = await role.resolveTarget(accountId)
    if (!target) {
      console.error(`${role.label}: no such folder in account ${accountId}`)
      const { withoutFolder: reason } = role
      const accountName = accountDisplayName(findAccount(accountId) ?? {})
      return { ...noneMoved(items), refusal: reason && { reason, accountId, accountName } }
    }
    // Only a Gmail archive keeps mails back. Uid 17 in `Inbox` goes, while uid 17 in `Work` and
    // uid 0 in `INBOX` stay and are reported as kept, not as failed.
    const [kept, going] = partition(items, item => Boolean(target.gmailAllMail) && staysOutOfAllMail(item))
    const folder = { accountId, path: target.path }
    const { movedOnServerPids, markedSeenPids, ...outcome } = await runMove(
      role.label,
      going,
      folder,
      options,
      move => carryOut(move, role, Boolean(options.markAsReadFirst)),
    )
    // Only now: while the mails count as moving, a change of their flags would wait in the queue.
    const stayed = new Set(outcome.failedPids).difference(new Set(movedOnServerPids))
    // With `failedPids` 4 and 7 and `movedOnServerPids` 7, only 4 has stayed and becomes unread
    // again. Mail 7 has left its folder on the server, though its row did not follow.
    return {
      ...outcome,
      markedSeenPids: await unmarkSeenOfFailedMove(markedSeenPids, stayed, role.label),
      keptInPlacePids: kept.map(item => item.mailPid),
    }
  }
}

export function noneMoved(items: readonly MoveItem[]): RoleMoveOutcome {
  return { ok: false, failedPids: items.map(item => item.mailPid) }
}

async function carryOut(move: LocatedMove, { actionType, junkFlagMode }: Role, markAsReadFirst: boolean) {
  // The order goes along to the queue too, so a queued half knows its role, the junk flag and
  // whether to mark the mails read.
  const order = { ...move.order, junkFlagMode, role: { actionType, markAsReadFirst } }
  const { target } = order
  const isGoing = (mail: MailPlace) => !isIn(mail, target)
  // An earlier move of theirs waits in the queue, so these go that way too.
  const behind = move.behind.filter(isGoing)
  // Mails already in the target drop out here and count neither as failed nor as queued. Without a
  // positive uid the server cannot be asked about a mail, so only its row moves.
  const [synced, unsynced] = partition(move.inPlace.filter(isGoing), mail => mail.uid > 0)
  move.announcement.announce([...behind, ...unsynced, ...synced], target, markAsReadFirst)
  // This must come before any move, because the flag is stored by uid in the folder that the mails
  // are still in.
  const markedSeenPids = markAsReadFirst ? await markSeenBeforeMove(synced, [...behind, ...unsynced]) : []
  for (const pid of markedSeenPids) order.history.markedReadPids.add(pid)

  const { moved: movedLocally, stayed: stuck } = await moveRowsInPortions(unsynced, target)
  // The queue may have given them their new uids while the server marked the others.
  const early = await moveRowsAndQueue(markAsReadFirst ? readPlaces(pidsOf(behind)) : behind, order)
  await publishMoves([...movedLocally, ...early.moved].map(withoutNewUid), order)

  // Mails that the batch returns as offline go ahead locally. Because of `true`, even a row that
  // cannot go is queued, so `late.stayed` counts as queued, whereas `early.stayed` counts as
  // failed.
  const batch = await batchMoveMessages(synced, order)
  const late = await moveRowsAndQueue(batch.offline, order, true)
  // A refusal for lack of rights would only be repeated, so those mails fail at once. The others
  // are queued for another try, their rows still in the old folder.
  const refused = batch.failed.filter(({ error }) => !isForbidden(error)).map(({ mail }) => mail)
  const forbidden = batch.failed.filter(({ error }) => isForbidden(error)).map(({ mail }) => mail)
  if (refused.length > 0) {
    enqueueMove(refused, order)
    broadcast('refresh-all-mail-data-from-db')
  }
  await publishMoves([...batch.moved, ...late.moved.map(withoutNewUid)], order)
  // Only mails that the server has just moved get the verdict now; for queued ones `junkFlagMode`
  // travels in the order.
  await pushJunkVerdict(batch.moved, order)

  const left = [...stuck, ...early.stayed, ...forbidden, ...batch.dbFailed]
  const failedPids = [...move.stalePids, ...pidsOf(left)]
  const queuedPids = pidsOf([...refused, ...late.stayed])
  // Of five mails, one forbidden and one refused otherwise give one failed, one queued and `ok`
  // false. Offline mails whose rows all went ahead leave `ok` true.
  const ok = failedPids.length === 0 && queuedPids.length === 0
  return { ok, failedPids, queuedPids, markedSeenPids, movedOnServerPids: pidsOf(batch.dbFailed) }
}

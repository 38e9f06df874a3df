import { readSetting } from '#main/foundation/settings.ts'
import { ensureRoleFolder } from '#main/localCopy/folders/expectedFolder.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, moveItemsOf, partition, pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { isForbidden } from '#main/queue/refusalNotice.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { deleteMails } from '../delete/deleteMails.ts'
import { pushJunkVerdict } from '../junk/JunkFlagOps.ts'
import type { JunkFlagMode } from '../junk/JunkVerdictMemory.ts'
import { actionSettings } from '../settings.ts'
import { batchMoveMessagesWithSingleConnection } from './batchMove.ts'
import type { MoveOptions, RunningMove } from './moveSteps.ts'
import { publishMoves, runMove, withoutNewUid } from './moveSteps.ts'
import type { MoveOrder, RoleMoveAction } from './queuedHalves.ts'
import { enqueueMove } from './queuedHalves.ts'
import { markSeenBeforeMove, unmarkSeenOfFailedMove } from './readBeforeMove.ts'
import type { RoleTarget } from './roleTargets.ts'
import { keptOutOfAllMail, resolveArchiveTarget } from './roleTargets.ts'
import { moveAheadOfQueue, moveRowsInPortions } from './rowsAhead.ts'

// The moves into Trash, Archive and Junk, which differ in little but their target.

/** Filled while the move runs. A mail whose row went ahead of a queued server half is in no list: it has moved. */
export interface BatchMoveReport {
  /** Still in their folder, with another try queued. */
  queuedPids: number[]
  failedPids: number[]
  /** Those of the failed ones that the server did move; only their rows could not be stored. */
  movedOnServerPids?: number[]
  /** Marked read on the way, and still read. */
  markedSeenPids?: number[]
  keptInPlacePids?: number[]
}

interface RoleMoveOptions extends MoveOptions {
  markAsReadFirst?: boolean
  report?: BatchMoveReport
  uidValidities?: readonly (number | null)[]
}

/** The lists are parallel by index. True unless a mail stayed where it was; the report says which. */
export type RoleMove = (
  pids: readonly number[],
  uids: readonly (number | null)[],
  messageIds: readonly (string | null)[],
  accountId: number,
  paths: readonly string[],
  options?: RoleMoveOptions,
) => Promise<boolean>

interface Role {
  label: string
  actionType: RoleMoveAction
  resolveTarget(accountId: number): RoleTarget | undefined | Promise<RoleTarget | undefined>
  junkFlagMode?: JunkFlagMode
}

const moveToTrash = roleMove({
  label: 'moveMessagesToTrashMailbox',
  actionType: 'move_to_trash',
  resolveTarget: accountId => ensureRoleFolder(accountId, 'trash'),
})

/** The mails that the app writes itself belong to no account with a trash, so they go for good. */
export const moveMessagesToTrashMailbox: RoleMove = async (...args) => {
  const [pids, uids, , accountId, , options] = args
  if (accountId !== 0) return moveToTrash(...args)
  const isDeleted = (await deleteMails(moveItemsOf(pids, uids, accountId, ''))) === 'deleted'
  if (!isDeleted && options?.report) options.report.failedPids = options.report.failedPids.concat(pids)
  return isDeleted
}

export const moveMessagesToArchiveMailbox = roleMove({
  label: 'moveMessagesToArchiveMailbox',
  actionType: 'move_to_archive',
  resolveTarget: accountId => resolveArchiveTarget(accountId),
})

export const moveMessagesToJunkMailbox = roleMove({
  label: 'moveMessagesToJunkMailbox',
  actionType: 'move_to_junk',
  resolveTarget: accountId => findBySpecialUse(accountId, 'junk'),
  junkFlagMode: 'mark',
})

/** Into Junk or Trash, as the user chose for blocked senders. Into Trash, too, from an account without Junk. */
export const moveBlockedContactMessagesToConfiguredFolder: RoleMove = (...args) => {
  const [, , , accountId] = args
  const toTrash =
    readSetting(actionSettings.blockedSendersFolder) === 'trash' || !findBySpecialUse(accountId, 'junk')
  return toTrash ? moveMessagesToTrashMailbox(...args) : moveMessagesToJunkMailbox(...args)
}

function roleMove(role: Role): RoleMove {
  return async (pids, uids, _messageIds, accountId, paths, options = {}) => {
    const { report = { queuedPids: [], failedPids: [] } } = options
    const items = moveItemsOf(pids, uids, accountId, paths, options.uidValidities)
    const target = await role.resolveTarget(accountId)
    if (!target) {
      console.error(`${role.label}: no such folder in account ${accountId}`)
      report.failedPids = report.failedPids.concat(pids)
      return false
    }
    const kept = target.gmailAllMail ? keptOutOfAllMail(uids, paths) : new Set<number>()
    if (kept.size > 0) report.keptInPlacePids = Array.from(kept, index => pids[index]!)

    const going = items.filter((_, index) => !kept.has(index))
    const folder = { accountId, path: target.path }
    const result = await runMove(role.label, going, folder, options, move => {
      const order = {
        target: folder,
        history: move.history,
        junkFlagMode: role.junkFlagMode,
        role: { actionType: role.actionType, markAsReadFirst: Boolean(options.markAsReadFirst) },
      }
      return carryOut(move, order, options)
    })
    report.failedPids = report.failedPids.concat(result.failedPids)
    report.queuedPids = report.queuedPids.concat(result.queuedPids)
    if (result.movedOnServerPids.length > 0) report.movedOnServerPids = result.movedOnServerPids
    // Only now: while the mails count as moving, a change of their flags would wait in the queue.
    const stayed = new Set(result.failedPids).difference(new Set(result.movedOnServerPids))
    const stillRead = await unmarkSeenOfFailedMove(result.markedSeenPids, stayed, role.label)
    if (stillRead.length > 0) report.markedSeenPids = stillRead
    return result.ok
  }
}

async function carryOut(move: RunningMove, order: MoveOrder, options: RoleMoveOptions) {
  const { target } = order
  const isGoing = (mail: MailPlace) => !isIn(mail, target)
  const behind = move.behind.filter(isGoing)
  const [synced, unsynced] = partition(move.settled.filter(isGoing), mail => mail.uid > 0)
  move.announcement.announce([...behind, ...unsynced, ...synced], target, order.role?.markAsReadFirst)
  const markedSeenPids = options.markAsReadFirst
    ? await markSeenBeforeMove(synced, [...behind, ...unsynced])
    : []

  const { moved: movedLocally, stayed: stuck } = await moveRowsInPortions(unsynced, target)
  // The queue may have given them their new uids while the server marked the others.
  const early = await moveAheadOfQueue(options.markAsReadFirst ? readPlaces(pidsOf(behind)) : behind, order)
  await publishMoves([...movedLocally, ...early.moved].map(withoutNewUid), order, options)

  const batch = await batchMoveMessagesWithSingleConnection(synced, order)
  const late = await moveAheadOfQueue(batch.offline, order, true)
  const refused = batch.failed.filter(({ error }) => !isForbidden(error)).map(({ mail }) => mail)
  const forbidden = batch.failed.filter(({ error }) => isForbidden(error)).map(({ mail }) => mail)
  if (refused.length > 0) {
    enqueueMove(refused, order)
    broadcast('refresh-all-mail-data-from-db')
  }
  await publishMoves([...batch.moved, ...late.moved.map(withoutNewUid)], order, options)
  await pushJunkVerdict(batch.moved, order)

  const left = [...stuck, ...early.stayed, ...forbidden, ...batch.dbFailed]
  const failedPids = [...move.stalePids, ...pidsOf(left)]
  const queuedPids = pidsOf([...refused, ...late.stayed])
  const ok = failedPids.length === 0 && queuedPids.length === 0
  return { ok, failedPids, queuedPids, markedSeenPids, movedOnServerPids: pidsOf(batch.dbFailed) }
}

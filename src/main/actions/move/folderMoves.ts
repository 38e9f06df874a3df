import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { byFolder, partition, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { carryIdentityMetadata } from '#main/queue/IdentityMetadataCarry.ts'
import { settleAccountChanges } from '#main/threads/ThreadAccountChange.ts'
import type { UnavailableAccount } from '../channels.ts'
import { isJunkMailbox, pushJunkVerdict } from '../junk/JunkFlagOps.ts'
import { batchMoveMessages } from './batchMove.ts'
import { gmailCopiesInMove } from './gmailRows.ts'
import { publishMoves, withoutNewUid } from './moveSteps.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { enqueueMove, fromLastQueuedTargets } from './queuedHalves.ts'
import { moveRowsAhead, moveRowsAndQueue, moveRowsInPortions } from './rowsAhead.ts'

// Two ways to move mails into a folder: the rows now and the server later, from the queue; or the server first, and then
// the rows.

/** What became of the mails so far. */
export interface Tally {
  moved: number
  failedPids: number[]
  queuedPids: number[]
  notRunPids: number[]
  skipped: UnavailableAccount[]
}

export function newTally(stalePids: readonly number[]): Tally {
  return { moved: 0, failedPids: [...stalePids], queuedPids: [], notRunPids: [], skipped: [] }
}

export function countFailed(tally: Tally, mails: readonly MailPlace[]): void {
  for (const { pid } of mails) tally.failedPids.push(pid)
}

/** Mails of one account carry a verdict when all of them cross the boundary of the spam folder the same way. */
export function withJunkVerdict(order: MoveOrder, mails: readonly MailPlace[]): MoveOrder {
  const intoJunk = isJunkMailbox(order.target.accountId, order.target.path)
  const crosses = byFolder(mails).every(
    ({ folder }) => isJunkMailbox(folder.accountId, folder.path) !== intoJunk,
  )
  return crosses ? { ...order, junkFlagMode: intoJunk ? 'mark' : 'clear' } : order
}

/** Moves the rows now and queues the server half. The queue names mails by uid, so one without stays. */
export async function moveAheadOfServer(
  mails: readonly MailPlace[],
  order: MoveOrder,
  tally: Tally,
): Promise<void> {
  if (mails.length === 0) return
  const { target } = order
  const [synced, unsynced] = partition(mails, mail => mail.uid > 0)
  const origins = fromLastQueuedTargets(synced, target)
  const orders = new Map(
    Array.from(
      Map.groupBy(origins, mail => mail.accountId),
      ([id, group]) => [id, withJunkVerdict(order, group)],
    ),
  )
  const isElsewhere = (mail: MailPlace) => mail.accountId !== target.accountId
  const crossing = new Set(pidsOf([...synced, ...origins].filter(isElsewhere)))
  const [arriving, within] = partition(synced, mail => crossing.has(mail.pid))
  const ahead = await moveRowsAndQueue(within, orders.get(target.accountId) ?? order)
  // Behind a queued move nobody knows yet where the server will have them.
  const moving = pidsWithUnfinishedMoves(db, pidsOf(arriving))
  const gmailCopies = gmailCopiesInMove(arriving.filter(mail => !moving.has(mail.pid)))
  const copiesOf = (mails: readonly MailPlace[]) => mails.flatMap(mail => gmailCopies.get(mail.pid) ?? [])
  const copies = new Set(copiesOf(arriving))
  // The action names the mails as they are called in their new account.
  const moveIntoAccount = db.transaction((portion: MailPlace[]): [MailPlace[], MailPlace[]] => {
    // Rows of a removed account go with it, and their mails would be seen nowhere.
    if (isAccountDeleted(target.accountId)) return [[], portion]
    const placed = moveRowsAhead(portion, target)
    for (const [accountId, group] of Map.groupBy(
      fromLastQueuedTargets(placed[0], target),
      mail => mail.accountId,
    )) {
      const metadataCarried = accountId !== target.accountId
      if (metadataCarried) carryIdentityMetadata(db, accountId, target.accountId, identitiesOf(group))
      enqueueMove(group, orders.get(accountId) ?? order, { metadataCarried, gmailCopies })
    }
    const dropped = copiesOf(placed[0])
    if (dropped.length > 0) deleteMailsByPids(pidsOf(dropped))
    return placed
  })
  const placed = await writeInPortions(
    arriving.filter(mail => !copies.has(mail)),
    portion => moveIntoAccount(portion),
  )
  const moved = [...ahead.moved, ...placed.flatMap(([done]) => done)]
  const stayed = [...ahead.stayed, ...placed.flatMap(([, left]) => left)]
  countFailed(tally, [...unsynced, ...stayed, ...copiesOf(stayed)])
  tally.moved += moved.length
  const changedAccount = moved.filter(mail => mail.accountId !== target.accountId)
  await settleAccountChanges(pidsOf(changedAccount))
  await publishMoves(moved.map(withoutNewUid), order)
  await refreshMailboxCounters(copiesOf(moved).map(copy => copy.mailboxId))
}

/** What tags and notes hang off. A made-up Message-ID is no identity. */
export function identitiesOf(mails: readonly MailPlace[]): string[] {
  return mails.map(mail => mail.messageId).filter(id => id.includes('@'))
}

/** On the server while it can be asked, else ahead of it. A mail that the server refuses stays, and is not queued. */
export async function moveWithinAccount(
  mails: readonly MailPlace[],
  order: MoveOrder,
  tally: Tally,
): Promise<void> {
  const [synced, unsynced] = partition(mails, mail => mail.uid > 0)
  const { moved: movedLocally, stayed } = await moveRowsInPortions(unsynced, order.target)
  const withVerdict = withJunkVerdict(order, synced)
  const batch = await batchMoveMessages(synced, withVerdict)
  countFailed(tally, [...stayed, ...batch.failed.map(({ mail }) => mail), ...batch.dbFailed])
  tally.moved +=
    movedLocally.length + synced.length - batch.failed.length - batch.dbFailed.length - batch.offline.length
  await moveAheadOfServer(batch.offline, order, tally)
  await publishMoves([...movedLocally.map(withoutNewUid), ...batch.moved], order)
  await pushJunkVerdict(batch.moved, withVerdict)
}

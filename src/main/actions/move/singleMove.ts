import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { Folder, LocatedMails, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import {
  isIn,
  itemOf,
  locateMails,
  mailboxIdOf,
  partition,
  pidsOf,
  readPlaces,
} from '#main/localCopy/mails/mailPlaces.ts'
import { endSnooze, settleMoveIn } from '#main/localCopy/mails/snoozeRows.ts'
import { announceMailMoves } from '#main/search/lists/mailEvents.ts'
import { whileMoving } from './activeMoves.ts'
import { batchMoveMessages } from './batchMove.ts'
import { startMoveHistory } from './historyNotes.ts'
import { moveEventOf } from './moveSteps.ts'
import { timed } from './moveTiming.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { enqueueMove, fromLastQueuedTargets } from './queuedHalves.ts'
import { moveRowAhead } from './rowsAhead.ts'

interface SingleMoveOptions {
  /** The snooze that this move carries into the Snoozed folder. */
  snoozeId?: number
  /** The snooze that this move back fulfils. */
  wakesSnoozeId?: number
}

export interface SingleMoveOutcome {
  /** The row is in the target; the server has moved the mail, or will. */
  success: boolean
  /** "moved-not-locatable": the server moved the mail and its row did not follow; a sync puts it right. */
  failureKind?: 'transient' | 'permanent' | 'moved-not-locatable'
  queuedActionId?: number
  /** Another device had moved the mail there before. */
  movedBefore?: boolean
}

const LABEL = 'moveEachToMailbox'

/** Moves one mail, from wherever it is, to another folder of its account. */
export async function moveOneToMailbox(pid: number, path: string): Promise<SingleMoveOutcome> {
  const [mail] = readPlaces([pid])
  if (!mail) return failure('permanent')
  const target = { accountId: mail.accountId, path }
  return (await moveEachToMailbox([itemOf(mail)], target, new Map())).get(pid)!
}

/**
 * Moves mails of one account, which may have snoozes: on the server first when it can be asked, else ahead of it. Each
 * gets an outcome of its own. What is cut off is the caller's to finish. Never rejects.
 */
export async function moveEachToMailbox(
  items: readonly MoveItem[],
  target: Folder,
  options: ReadonlyMap<number, SingleMoveOptions>,
  skipHistory = false,
): Promise<ReadonlyMap<number, SingleMoveOutcome>> {
  const pids = items.map(item => item.mailPid)
  const outcomes = new Map<number, SingleMoveOutcome>()
  const move = async () => {
    if (!target.path?.trim()) throw new Error('to_mailbox_path is required')
    const located = locateMails(items, LABEL)
    const history = startMoveHistory(skipHistory ? false : undefined, pids)
    try {
      await takeRoads(located, { target, history }, options, outcomes)
    } finally {
      await history.write(LABEL)
    }
  }
  const fields = { mailPid: pids[0], messageCount: pids.length, mail_account_id: target.accountId }
  await guarded(`${LABEL}: move failed: `, () =>
    whileMoving(pids, target, () => timed(LABEL, fields, move), { isWholeChange: false }),
  )
  return new Map(pids.map(pid => [pid, outcomes.get(pid) ?? failure('permanent')]))
}

function failure(failureKind: SingleMoveOutcome['failureKind']): SingleMoveOutcome {
  return { success: false, failureKind }
}

async function takeRoads(
  { inPlace, behind }: LocatedMails,
  order: MoveOrder,
  options: ReadonlyMap<number, SingleMoveOptions>,
  outcomes: Map<number, SingleMoveOutcome>,
): Promise<void> {
  const { target } = order
  const queue = async (mail: MailPlace) =>
    outcomes.set(mail.pid, await queueMove(mail, order, options.get(mail.pid)))
  for (const mail of behind)
    if (isIn(mail, target)) outcomes.set(mail.pid, failure('transient'))
    else await queue(mail)
  const [rowsOnly, synced] = partition(inPlace, mail => mail.uid === 0 || isIn(mail, target))
  for (const mail of rowsOnly) outcomes.set(mail.pid, await moveLocally(mail, order, options.get(mail.pid)))

  const result = await batchMoveMessages(synced, order, mail => settleSnooze(options.get(mail.pid)))
  for (const { pid, movedBefore } of result.moved) outcomes.set(pid, { success: true, movedBefore })
  await noteArrivals(result.moved, order)
  await guarded('moves could not be announced:', () =>
    announceMailMoves(result.moved.map(mail => moveEventOf(mail, target))),
  )
  for (const { mail, error } of result.failed)
    outcomes.set(mail.pid, failure(isWorthAnotherTry(error) ? 'transient' : 'permanent'))
  const offline = new Set(pidsOf(result.offline))
  const movedWithoutRow = new Set(pidsOf([...result.dbFailed, ...result.merged]))
  for (const mail of synced) {
    if (outcomes.has(mail.pid)) continue
    if (offline.has(mail.pid) || (result.connectionLost && !movedWithoutRow.has(mail.pid))) await queue(mail)
    else outcomes.set(mail.pid, failure('moved-not-locatable'))
  }
}

function isWorthAnotherTry(error: unknown): boolean {
  return (
    !error ||
    error instanceof UidGenerationChangedError ||
    (error instanceof ImapCommandRejectedError && !error.permanent)
  )
}

async function moveLocally(
  mail: MailPlace,
  order: MoveOrder,
  options?: SingleMoveOptions,
): Promise<SingleMoveOutcome> {
  const isMoved = db.transaction(() => {
    if (!moveRowAhead(mail, order.target)) return false
    settleSnooze(options)
    return true
  })()
  if (!isMoved) return failure('permanent')
  if (!isIn(mail, order.target)) await noteArrivals([mail], order)
  return { success: true }
}

/** One transaction, so that the row's folder, the queue and the snooze cannot disagree after a crash. */
async function queueMove(
  mail: MailPlace,
  order: MoveOrder,
  options?: SingleMoveOptions,
): Promise<SingleMoveOutcome> {
  const [start] = fromLastQueuedTargets([mail], order.target)
  if (!start) return failure('transient')
  const queuedActionId = db.transaction(() => {
    if (!moveRowAhead(mail, order.target)) return undefined
    const actionId = enqueueMove([start], order)
    settleSnooze(options, actionId)
    return actionId
  })()
  if (queuedActionId === undefined) return failure('permanent')
  await noteArrivals([mail], order)
  return { success: true, queuedActionId }
}

function settleSnooze(
  { snoozeId, wakesSnoozeId }: SingleMoveOptions = {},
  queuedActionId: number | null = null,
): void {
  if (snoozeId) settleMoveIn(snoozeId, queuedActionId)
  if (wakesSnoozeId) endSnooze(wakesSnoozeId)
}

async function noteArrivals(mails: readonly MailPlace[], { target, history }: MoveOrder): Promise<void> {
  if (mails.length === 0) return
  for (const mail of mails) history.note(mail, target)
  await refreshMailboxCounters([...mails.map(mail => mail.mailboxId), mailboxIdOf(target)])
}

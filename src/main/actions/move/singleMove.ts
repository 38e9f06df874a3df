import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { LocatedMails, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, locateMails, mailboxIdOf, moveItemsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { endSnooze, settleMoveIn } from '#main/localCopy/mails/snoozeRows.ts'
import { announceMailMoves } from '#main/search/lists/MailBroadcastDAO.ts'
import { whileMoving } from './activeMoves.ts'
import { batchMoveMessagesWithSingleConnection } from './batchMove.ts'
import { startMoveHistory } from './historyNotes.ts'
import { moveEventOf, moveRowAhead } from './moveSteps.ts'
import { timed } from './moveTiming.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { enqueueMove, fromLastQueuedTargets } from './queuedHalves.ts'

interface SingleMoveOptions {
  /** The snooze that this move carries into the Snoozed folder. */
  snoozeId?: number
  /** The snooze that this move back fulfils. */
  wakesSnoozeId?: number
  mailUidValidity?: number | null
}

export interface SingleMoveOutcome {
  /** The row is in the target; the server has moved the mail, or will. */
  success: boolean
  /** "moved-not-locatable": the server moved the mail and its row did not follow; a sync puts it right. */
  failureKind?: 'transient' | 'permanent' | 'moved-not-locatable'
  queuedActionId?: number
}

const LABEL = 'moveMessageToMailbox'

/** Moves one mail within its account: on the server first when it can be asked, else ahead of it. Never rejects. */
export function moveMessageToMailbox(
  pid: number,
  uid: number | null,
  _messageId: string | null,
  accountId: number,
  toPath: string,
  fromPath: string | null | undefined,
  skipHistory = false,
  options: SingleMoveOptions = {},
): Promise<SingleMoveOutcome> {
  const move = async () => {
    if (!toPath?.trim()) throw new Error('to_mailbox_path is required')
    const path = fromPath?.trim() ? fromPath : (readPlaces([pid])[0]?.path ?? '')
    const located = locateMails(
      moveItemsOf([pid], [uid], accountId, path, [options.mailUidValidity ?? 0]),
      LABEL,
    )
    const history = startMoveHistory(skipHistory ? false : undefined, [pid])
    try {
      return await takeRoad(located, { target: { accountId, path: toPath }, history }, options)
    } finally {
      await history.write(LABEL)
    }
  }
  const fields = { mailPid: pid, mail_account_id: accountId }
  return guarded(
    `${LABEL}: move failed: `,
    () => whileMoving([pid], { accountId, path: toPath }, () => timed(LABEL, fields, move)),
    failure('permanent'),
  )
}

function failure(failureKind: SingleMoveOutcome['failureKind']): SingleMoveOutcome {
  return { success: false, failureKind }
}

async function takeRoad(
  { settled, behind }: LocatedMails,
  order: MoveOrder,
  options: SingleMoveOptions,
): Promise<SingleMoveOutcome> {
  const { target } = order
  if (behind[0]) return isIn(behind[0], target) ? failure('transient') : queueMove(behind[0], order, options)
  const [mail] = settled
  if (!mail) return failure('permanent')
  if (mail.uid === 0 || isIn(mail, target)) return moveLocally(mail, order, options)

  const result = await batchMoveMessagesWithSingleConnection([mail], order, () => settleSnooze(options))
  const [moved] = result.moved
  if (moved) {
    await noteArrival(mail, order)
    await guarded('a move could not be announced:', () => announceMailMoves([moveEventOf(moved, target)]))
    return { success: true }
  }
  if (result.failed[0]) return failure(isWorthAnotherTry(result.failed[0].error) ? 'transient' : 'permanent')
  const isOpen = result.offline.length > 0 || (result.connectionLost && result.dbFailed.length === 0)
  return isOpen ? queueMove(mail, order, options) : failure('moved-not-locatable')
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
  options: SingleMoveOptions,
): Promise<SingleMoveOutcome> {
  const isMoved = db.transaction(() => {
    if (!moveRowAhead(mail, order.target)) return false
    settleSnooze(options)
    return true
  })()
  if (!isMoved) return failure('permanent')
  if (!isIn(mail, order.target)) await noteArrival(mail, order)
  return { success: true }
}

/** One transaction, so that the row's folder, the queue and the snooze cannot disagree after a crash. */
async function queueMove(
  mail: MailPlace,
  order: MoveOrder,
  options: SingleMoveOptions,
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
  await noteArrival(mail, order)
  return { success: true, queuedActionId }
}

function settleSnooze(
  { snoozeId, wakesSnoozeId }: SingleMoveOptions,
  queuedActionId: number | null = null,
): void {
  if (snoozeId) settleMoveIn(snoozeId, queuedActionId)
  if (wakesSnoozeId) endSnooze(wakesSnoozeId)
}

async function noteArrival(mail: MailPlace, { target, history }: MoveOrder): Promise<void> {
  history.note(mail, target)
  await refreshMailboxCounters([mail.mailboxId, mailboxIdOf(target)])
}

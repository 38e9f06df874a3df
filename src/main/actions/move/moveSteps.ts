import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import type { Folder, LocatedMails, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { byFolder, locateMails, mailboxIdOf, partition, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { keepApartInAccount } from '#main/queue/namesApart.ts'
import type { MailMoveParams } from '#main/search/lists/mailEvents.ts'
import { announceMailMoves, emitDeletedFrom } from '#main/search/lists/mailEvents.ts'
import { isUndoMove } from '#main/threads/MoveHistory.ts'
import { settleAccountChanges, settleThreadsOf } from '#main/threads/ThreadAccountChange.ts'
import type { StayedMails } from '../channels.ts'
import { whileMoving } from './activeMoves.ts'
import type { HistoryOption } from './historyNotes.ts'
import { startMoveHistory } from './historyNotes.ts'
import type { AnnounceOption, MoveAnnouncement } from './MoveAnnouncement.ts'
import { createMoveAnnouncement } from './MoveAnnouncement.ts'
import { timed } from './moveTiming.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { unmarkReturningMails } from './readBeforeMove.ts'
import { findInboxMailboxRow } from './roleTargets.ts'

// The steps that all moves share.

export interface MoveOptions {
  history?: HistoryOption
  announce?: AnnounceOption
  /** No "mail-moved": the caller reports by itself. */
  skipMoveBroadcast?: boolean
}

/** A mail, as it was before its move, with its uid in the target; 0 while the server has not moved it. */
export interface MovedMail extends MailPlace {
  newUid: number
  newUidValidity: number
  /** Another device had moved it there before. */
  movedBefore?: boolean
}

export function withoutNewUid<Mail extends MailPlace>(mail: Mail): Mail & MovedMail {
  return { ...mail, newUid: 0, newUidValidity: 0 }
}

/** The mail under the identity with which it goes into the target. To be called right before its row goes there. */
export function namedFor(mail: MailPlace, target: Folder): MailPlace {
  if (mail.accountId === target.accountId) return mail
  const messageId = keepApartInAccount(db, mail.pid, target.accountId, mailboxIdOf(target))
  return { ...mail, messageId: messageId ?? mail.messageId }
}

export function moveEventOf(mail: MovedMail, target: Folder): MailMoveParams {
  return {
    mailPid: mail.pid,
    mailUid: mail.newUid,
    fromMailboxId: mail.mailboxId,
    toMailboxId: mailboxIdOf(target),
    fromAccountId: mail.accountId,
    toAccountId: target.accountId,
    fromMailboxPath: mail.path,
    toMailboxPath: target.path,
  }
}

/** Notes mails whose rows have reached the target in the history, and tells the windows: the counters first. */
export async function publishMoves(
  moved: readonly MovedMail[],
  { target, history, skipMoveBroadcast }: MoveOrder,
): Promise<void> {
  if (moved.length === 0) return
  for (const mail of moved) history.note(mail, target)
  await refreshMailboxCounters([...moved.map(mail => mail.mailboxId), mailboxIdOf(target)])
  if (skipMoveBroadcast) return
  await guarded('move events failed:', () => announceMailMoves(moved.map(mail => moveEventOf(mail, target))))
}

export interface LocatedMove extends LocatedMails {
  order: MoveOrder
  announcement: MoveAnnouncement
}

/**
 * The frame of a move of many mails: holds them, reads where they are and runs the body. Whatever happens, the history
 * is written and the other windows learn which mails stayed.
 */
export async function runMove<Result extends { ok: boolean } & StayedMails & { notRunPids?: number[] }>(
  label: string,
  items: readonly MoveItem[],
  target: Folder,
  options: MoveOptions,
  body: (move: LocatedMove) => Promise<Result>,
): Promise<Result> {
  const pids = items.map(item => item.mailPid)
  const announcement = createMoveAnnouncement(options.announce)
  let leftBehind: number[] | 'all' = 'all'
  try {
    const prepare = async () => {
      const isReturn = isUndoMove(options.history || null)
      if (isReturn || target.path === findInboxMailboxRow(target.accountId)?.path)
        await unmarkReturningMails(pids)
    }
    const run = async () => {
      const history = startMoveHistory(options.history, pids)
      try {
        const order = { target, history, skipMoveBroadcast: options.skipMoveBroadcast }
        const move = { ...locateMails(items, label), order, announcement }
        const result = await timed(label, { messageCount: items.length }, () => body(move))
        const named = [result.failedPids, result.queuedPids, result.notRunPids].flatMap(list => list ?? [])
        if (result.ok || named.length > 0) leftBehind = named
        return result
      } finally {
        await history.write(label)
      }
    }
    return await whileMoving(pids, target, run, { prepare })
  } finally {
    await announcement.settle(leftBehind)
  }
}

/**
 * For mails that have left their account. Each names the row that stands for it in the target: its own, or one that was there
 * before. Returns those with their own.
 */
export async function publishArrivals<Mail extends MovedMail & { carrierPid?: number }>(
  arrived: readonly Mail[],
  leftThreads: readonly string[],
  order: MoveOrder,
): Promise<Mail[]> {
  const { target, history } = order
  const [placed, merged] = partition(arrived, mail => mail.carrierPid === mail.pid)
  await settleAccountChanges(pidsOf(placed.filter(mail => mail.accountId !== target.accountId)))
  await writeInPortions(leftThreads, settleThreadsOf)
  await publishMoves(placed, order)
  for (const mail of merged) history.note(mail, target, mail.carrierPid)
  await refreshMailboxCounters(merged.flatMap(mail => [mail.mailboxId, mailboxIdOf(target)]))
  for (const { folder, mails } of byFolder(merged)) emitDeletedFrom(folder, pidsOf(mails))
  return placed
}

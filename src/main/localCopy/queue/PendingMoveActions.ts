import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { uidValidityOf } from '../folders/UidGenerationGuard.ts'
import { QUEUED_MOVE_TYPES, type QueuedAction, sqlListOf } from './actionTypes.ts'
import { flaggedDeletionUids } from './FlaggedDeletions.ts'
import { allPidsWithUnfinishedMoves, pidsWithUnfinishedMoves } from './movingMails.ts'
import { crossAccountTargetOf, listIn } from './payloads.ts'
import { readActions, readActionsFor } from './queueRows.ts'
import { queuedSourceCopyUids } from './SourceCopyDeletes.ts'
import {
  allHandovers,
  extractUidReplayTargets,
  placeOf,
  resolveReplayUids,
  type UidTransition,
} from './uidHandover.ts'

// The row of a queued move lies in the target folder already, but still under its uid in the source folder.

const SYNC_SNAPSHOT_MS = 2_000

interface SyncSnapshot {
  takenAt: number
  pids: Set<number>
  /** `awaitedMails`, once somebody has asked. */
  awaited?: Set<string>
}

let syncSnapshot: SyncSnapshot | null = null

function snapshotForSync(db: Connection): SyncSnapshot {
  if (!syncSnapshot || wallAgeMs(syncSnapshot.takenAt) >= SYNC_SNAPSHOT_MS)
    syncSnapshot = { takenAt: Date.now(), pids: allPidsWithUnfinishedMoves(db) }
  return syncSnapshot
}

/** `allPidsWithUnfinishedMoves` for a sync that asks with every batch: reused for a moment. */
export function queuedMovePidsForSync(db: Connection): Set<number> {
  return snapshotForSync(db).pids
}

export function invalidateQueuedMovePidsForSync(): void {
  syncSnapshot = null
}

/**
 * Whether a queued move is to bring a mail with this Message-ID into the folder. One that is there already may be the
 * copy that the move left when it was cut off: the replay ties it to its row, wherever that has gone meanwhile.
 */
export function isAwaitedByQueuedMove(db: Connection, mailboxId: string, messageId: string): boolean {
  const snapshot = snapshotForSync(db)
  if (snapshot.pids.size === 0) return false
  snapshot.awaited ??= awaitedMails(db)
  return snapshot.awaited.has(`${mailboxId}\n${messageId}`)
}

function awaitedMails(db: Connection): Set<string> {
  const targets = targetsOfQueuedMoves(db)
  const identities = prepared<{ pid: number; identity: string }>(
    db,
    'SELECT pid, mail_identity AS identity FROM mails WHERE pid IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(targets.map(({ pid }) => pid)))
  const identityOf = new Map(identities.map(({ pid, identity }) => [pid, identity]))
  return new Set(
    targets.map(({ pid, messageId, accountId, path }) => {
      // The row is gone when the user has deleted the mail, and then the copy is still to be deleted.
      const identity = identityOf.get(pid) ?? messageId
      return `${formatMailboxId(path, accountId)}\n${withoutStoredSuffixes(identity)}`
    }),
  )
}

/** Each mail of each move that is still to run, with where that leads, in the order of the queue. */
export function targetsOfQueuedMoves(
  db: Connection,
  pids?: Iterable<number>,
): { pid: number; messageId: string; accountId: number; path: string }[] {
  return readMoves(db, pids).flatMap(move => {
    if (move.status === 'failed') return []
    const { payload, mail_account_id: ownerId } = move
    const accountId = crossAccountTargetOf(payload, ownerId) ?? ownerId
    const messageIds = listIn(payload.message_ids)
    return extractUidReplayTargets(move).map(({ mailPid, index }) => ({
      pid: mailPid,
      messageId: String(messageIds[index] ?? ''),
      accountId,
      path: String(payload.target_mailbox_path),
    }))
  })
}

/** The moves that name one of the pids; without any, all. */
function readMoves(db: Connection, pids?: Iterable<number>): QueuedAction[] {
  const isMove = `action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)})`
  return pids ? readActionsFor(db, pids, isMove) : readActions(db, isMove)
}

/** By pid, where the server has each mail of a queued move: in the source of its earliest one. */
export function startsOfQueuedMoves(db: Connection, pids?: Iterable<number>): Map<number, UidTransition> {
  const starts = new Map<number, UidTransition>()
  const handovers = Map.groupBy(allHandovers(db), handover => handover.actionId)
  for (const move of readMoves(db, pids)) {
    if (isNonRetryableError(move.last_error)) continue
    for (const mail of extractUidReplayTargets(move)) {
      if (mail.mailPid <= 0 || starts.has(mail.mailPid)) continue
      const handover = handovers.get(move.id)?.find(other => placeOf(other) === placeOf(mail))
      starts.set(mail.mailPid, handover ?? mail)
    }
  }
  return starts
}

/** The same for a few mails, most of which are not being moved. */
export function startsOfMovesUnderWay(pids: Iterable<number>): Map<number, UidTransition> {
  const moving = pidsWithUnfinishedMoves(db, pids)
  return moving.size > 0 ? startsOfQueuedMoves(db, moving) : new Map()
}

/**
 * The uids that a queued move is still to take out of a folder; fetched, they would show twice. Those of another
 * UIDVALIDITY than the one given name other mails.
 */
export function queuedAwayUids(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity?: unknown,
): Set<number> {
  const generation = uidValidityOf(uidValidity)
  const leaving = [...startsOfQueuedMoves(db).values()].filter(
    mail =>
      mail.uid > 0 &&
      mail.accountId === accountId &&
      mail.mailboxPath === mailboxPath &&
      (!generation || !mail.uidValidity || mail.uidValidity === generation),
  )
  return new Set(leaving.map(mail => mail.uid))
}

/** Those that a queued move or delete is still to take out of a folder. A copy under one of them will not last. */
export function uidsLeavingFolder(db: Connection, accountId: number, mailboxPath: string): Set<number> {
  // A delete behind a move has no uid of its folder yet.
  const moving = allPidsWithUnfinishedMoves(db)
  const toBeDeleted = readActions(db, `action_type = 'delete' AND mail_account_id = ?`, accountId)
    .filter(action => !isNonRetryableError(action.last_error))
    .flatMap(action => resolveReplayUids(db, action))
    .filter(mail => mail.mailboxPath === mailboxPath && !moving.has(mail.mailPid))
  return queuedAwayUids(db, accountId, mailboxPath).union(new Set(toBeDeleted.map(mail => mail.uid)))
}

/** The uids of a folder that its sync need not fetch as new mails. */
export function uidsKnownForFetch(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  localRows: Iterable<{ pid: number; uid: number | null }>,
  uidValidity: unknown,
): Set<number> {
  const known = queuedAwayUids(db, accountId, mailboxPath, uidValidity)
    .union(queuedSourceCopyUids(db, accountId, mailboxPath, uidValidity))
    .union(flaggedDeletionUids(db, accountId, mailboxPath, uidValidity))
  const moving = queuedMovePidsForSync(db)
  for (const { pid, uid } of localRows) if (uid && uid > 0 && !moving.has(pid)) known.add(uid)
  return known
}

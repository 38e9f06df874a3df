import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { QUEUED_MOVE_TYPES, sqlListOf } from './actionTypes.ts'
import { flaggedDeletionUids } from './FlaggedDeletions.ts'
import { crossAccountTargetOf, listIn, usablePids } from './payloads.ts'
import { readActions } from './queueRows.ts'
import { queuedSourceCopyUids } from './SourceCopyDeletes.ts'
import { allHandovers, extractUidReplayTargets, placeOf, type UidTransition } from './uidHandover.ts'

// The row of a queued move lies in the target folder already, but still under its uid in the source folder.

/** What can never run any more moves nothing; a snooze is reconciled whatever it stumbled over. */
const UNFINISHED_MOVES = `
  SELECT payload FROM pending_actions
  WHERE status IN ('pending', 'processing', 'failed') AND (
    action_type = 'snooze_reconciliation'
    OR action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)})
      AND ifnull(last_error, '') NOT LIKE 'dependency:%' AND ifnull(last_error, '') NOT LIKE 'uidvalidity:%'
  )`

const PIDS_OF_UNFINISHED_MOVES = `
  WITH moves AS (SELECT iif(json_valid(payload), payload, '{}') AS payload FROM (${UNFINISHED_MOVES}))
  SELECT value AS pid FROM moves, json_each(payload, '$.mailPids')
  UNION ALL SELECT payload ->> '$.mail_pid' FROM moves WHERE payload ->> '$.mail_pid' IS NOT NULL`

const SYNC_SNAPSHOT_MS = 2_000

let syncSnapshot: { takenAt: number; pids: Set<number> } | null = null

/** Every mail that a queued move still names. Throws, so that a failure never reads as "none". */
export function allPidsWithUnfinishedMoves(db: Connection): Set<number> {
  const rows = prepared<{ pid: unknown }>(db, PIDS_OF_UNFINISHED_MOVES).all()
  return new Set(usablePids(rows.map(({ pid }) => pid)))
}

/** Those of the pids that a queued move still names. Throws likewise. */
export function pidsWithUnfinishedMoves(db: Connection, pids: Iterable<unknown>): Set<number> {
  const wanted = new Set(usablePids(pids))
  return wanted.size === 0 ? wanted : wanted.intersection(allPidsWithUnfinishedMoves(db))
}

export function hasUnfinishedMoveForPid(db: Connection, pid: unknown): boolean {
  return pidsWithUnfinishedMoves(db, [pid]).size > 0
}

/** `allPidsWithUnfinishedMoves` for a sync that asks with every batch: reused for a moment. Never throws. */
export function queuedMovePidsForSync(db: Connection): Set<number> {
  if (syncSnapshot && wallAgeMs(syncSnapshot.takenAt) < SYNC_SNAPSHOT_MS) return syncSnapshot.pids
  const pids = guarded('[sync] could not ask the queue for moves it still owes:', () =>
    allPidsWithUnfinishedMoves(db),
  )
  if (pids) syncSnapshot = { takenAt: Date.now(), pids }
  return pids ?? new Set()
}

export function invalidateQueuedMovePidsForSync(): void {
  syncSnapshot = null
}

/** Lives as long as the snapshot that is its key. */
const awaitedBySnapshot = new WeakMap<Set<number>, Set<string>>()

/**
 * Whether a queued move is to bring a mail with this Message-ID into the folder. One that is there already may be the
 * copy that the move left when it was cut off: the replay ties it to its row, wherever that has gone meanwhile.
 */
export function isAwaitedByQueuedMove(db: Connection, mailboxId: string, messageId: string): boolean {
  const pids = queuedMovePidsForSync(db)
  if (pids.size === 0) return false
  if (!awaitedBySnapshot.has(pids)) awaitedBySnapshot.set(pids, awaitedMails(db))
  return awaitedBySnapshot.get(pids)!.has(`${mailboxId}\n${messageId}`)
}

function awaitedMails(db: Connection): Set<string> {
  const identityOf = prepared<{ identity: string }>(
    db,
    'SELECT mail_identity AS identity FROM mails WHERE pid = ?',
  )
  return new Set(
    targetsOfQueuedMoves(db).map(({ pid, messageId, accountId, path }) => {
      // The row is gone when the user has deleted the mail, and then the copy is still to be deleted.
      const identity = identityOf.get(pid)?.identity ?? messageId
      return `${formatMailboxId(path, accountId)}\n${withoutStoredSuffixes(identity)}`
    }),
  )
}

/** Each mail of each move that is still to run, with where that leads, in the order of the queue. */
export function targetsOfQueuedMoves(
  db: Connection,
): { pid: number; messageId: string; accountId: number; path: string }[] {
  const moves = readActions(db, `action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)}) AND status <> 'failed'`)
  return moves.flatMap(move => {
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

/** By pid, where the server has each mail of a queued move: in the source of its earliest one. */
export function startsOfQueuedMoves(db: Connection): Map<number, UidTransition> {
  const starts = new Map<number, UidTransition>()
  const keyOf = (actionId: number, mail: UidTransition) => `${actionId}:${placeOf(mail)}`
  const handedOver = new Map(
    allHandovers(db).map(({ actionId, ...handover }) => [keyOf(actionId, handover), handover]),
  )
  for (const move of readActions(db, `action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)})`)) {
    if (isNonRetryableError(move.last_error)) continue
    for (const mail of extractUidReplayTargets(move))
      if (mail.mailPid > 0 && !starts.has(mail.mailPid))
        starts.set(mail.mailPid, handedOver.get(keyOf(move.id, mail)) ?? mail)
  }
  return starts
}

/** The uids that a queued move is still to take out of a folder; fetched, they would show twice. Never throws. */
export function queuedAwayUids(db: Connection, accountId: number, mailboxPath: string): Set<number> {
  const read = () => [...startsOfQueuedMoves(db).values()]
  const leaving = guarded(
    '[sync] could not ask the queue which mails it is moving out of a folder:',
    read,
    [],
  ).filter(mail => mail.uid > 0 && mail.accountId === accountId && mail.mailboxPath === mailboxPath)
  return new Set(leaving.map(mail => mail.uid))
}

/** The uids of a folder that its sync need not fetch as new mails. */
export function uidsKnownForFetch(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  localRows: Iterable<{ pid: number; uid: number | null }>,
  uidValidity: unknown,
): Set<number> {
  const known = queuedAwayUids(db, accountId, mailboxPath)
    .union(queuedSourceCopyUids(db, accountId, mailboxPath, uidValidity))
    .union(flaggedDeletionUids(db, accountId, mailboxPath, uidValidity))
  const moving = queuedMovePidsForSync(db)
  for (const { pid, uid } of localRows) if (uid && uid > 0 && !moving.has(pid)) known.add(uid)
  return known
}

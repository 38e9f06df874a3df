import { bringDraftsUp } from '#main/compose/upload/filedDrafts.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { formatMailboxId, type MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { mailsAreInTheirFolder } from '#main/localCopy/folders/renamedFolders.ts'
import { uidsAreMatched } from '#main/localCopy/folders/UidRemapSync.ts'
import { partition, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { beginOnlineMove } from '#main/localCopy/queue/UserFlagWrites.ts'
import type { Debt } from '#main/owed/debts.ts'
import { asOneChange, pidsByFolder } from '#main/queue/begunChanges.ts'

interface ActiveMove {
  trackers: number
  /** Of a row that a sync would have deleted. */
  accountToSync?: number
}

/**
 * By pid. The live sync leaves these rows alone: the EXPUNGE that a move causes must not delete the row that is to
 * follow.
 */
export const activeMoves = new Map<number, ActiveMove>()

/** A late EXPUNGE of the source folder still finds the rows protected. */
const PROTECTED_AFTER_MOVE_MS = 3_000

const running = new Set<Debt>()

/** From the user's wish to the last row, also while a move waits for its turn. */
export function runningMoves(): Debt[] {
  return [...running]
}

/** Keeps the mails, the target and its account from being deleted until the returned function is called. */
export function noteRunningMove(pids: readonly number[], target?: MailboxAddress): () => void {
  const move = {
    pids,
    mailboxIds: target ? [formatMailboxId(target.path, target.accountId)] : [],
    accountIds: target ? [target.accountId] : [],
  }
  running.add(move)
  return () => void running.delete(move)
}

/** For each mail, the end of the last action that asked to hold it. */
const turns = new Map<number, Promise<void>>()

/** The server has left these rows behind: their account syncs again as soon as nothing protects them any more. */
export function noteKeptFromSync(pids: readonly number[], accountId: number): void {
  const [moving, free] = partition(pids, pid => activeMoves.has(pid))
  for (const pid of moving) activeMoves.get(pid)!.accountToSync = accountId
  if (free.length > 0) requestAccountSync(accountId)
}

/** The mails count as moving until everybody who tracks them has called the returned function. */
export function trackActiveMovePids(pids: Iterable<number>): () => void {
  const tracked = new Set(pids)
  for (const pid of tracked) {
    const move = activeMoves.get(pid) ?? { trackers: 0 }
    move.trackers++
    activeMoves.set(pid, move)
  }
  return () => {
    const toSync = new Set<number>()
    for (const pid of tracked) {
      const move = activeMoves.get(pid)!
      move.trackers--
      if (move.trackers > 0) continue
      activeMoves.delete(pid)
      if (move.accountToSync) toSync.add(move.accountToSync)
    }
    tracked.clear()
    for (const accountId of toSync) requestAccountSync(accountId)
  }
}

/**
 * Moves and deletes of one mail take turns: two at once would each copy it. Not re-entrant. The rows may have changed
 * by the time the work starts, so it reads them itself.
 */
export async function inTurn<T>(pids: readonly number[], work: () => Promise<T>): Promise<T> {
  const earlier = new Set(pids.map(pid => turns.get(pid)))
  const { promise: turn, resolve: endTurn } = Promise.withResolvers<void>()
  for (const pid of pids) turns.set(pid, turn)
  try {
    await Promise.all([...earlier, mailsAreInTheirFolder(pids)])
    await uidsAreMatched(pids)
    return await work()
  } finally {
    for (const pid of pids) if (turns.get(pid) === turn) turns.delete(pid)
    endTurn()
  }
}

/**
 * Runs a move in its turn and after the open flag writes of its mails, which later ones then queue up behind. Never
 * call it with a connection in hand: a write that it waits for may need that connection. What `prepare` writes goes out
 * before the move, and not behind it.
 */
export function whileMoving<T>(
  pids: readonly number[],
  target: MailboxAddress | undefined,
  work: () => Promise<T>,
  { isWholeChange = pids.length > 1, prepare = async () => {} } = {},
): Promise<T> {
  const endMove = noteRunningMove(pids, target)
  const move = async () => {
    await bringDraftsUp(pids)
    await prepare()
    const onlineMove = await beginOnlineMove(pids)
    const untrack = trackActiveMovePids(pids)
    try {
      return await work()
    } finally {
      onlineMove.end()
      setTimeout(untrack, PROTECTED_AFTER_MOVE_MS).unref()
    }
  }
  const moveAll = async () => {
    if (!target || !isWholeChange) return move()
    const mails = pidsByFolder((await inPortions(pids, readPlaces)).flat())
    return asOneChange('move', { mails, target }, move)
  }
  return inTurn(pids, moveAll).finally(endMove)
}

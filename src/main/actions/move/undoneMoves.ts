import { formatMailboxId, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { isIn, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { asOneChange, type BegunChanges } from '#main/queue/begunChanges.ts'

/**
 * An undo that comes while its move runs waits in the window for the end of it. If the app ends before that, the next
 * start does the rest of the move, and so it has to take the mails back as well.
 */

type Move = BegunChanges['move']

/** Those that the next start would finish. */
const unfinished = new Set<Move>()

/** By mail, what forgets that it is to go back. */
const returning = new Map<number, () => void>()

export async function asOneMove<T>(move: Move, work: () => Promise<T>): Promise<T> {
  unfinished.add(move)
  try {
    return await asOneChange('move', move, work)
  } finally {
    unfinished.delete(move)
    dropNeedlessReturns(move)
  }
}

/** Where no mail has gone, a way back would only take away what another device puts there. */
function dropNeedlessReturns({ mails, target }: Move): void {
  const noted = Object.values(mails)
    .flat()
    .filter(pid => returning.has(pid))
  for (const [forget, pids] of Map.groupBy(noted, pid => returning.get(pid)!)) {
    if (readPlaces(pids).some(mail => isIn(mail, target))) continue
    for (const pid of pids) returning.delete(pid)
    forget()
  }
}

/** Does nothing for mails whose move has ended. */
export function noteUndoOfMove(pids: readonly number[]): void {
  const undone = new Set(pids)
  for (const { mails, target } of unfinished) {
    for (const [homeId, moving] of Object.entries(mails)) {
      const home = parseMailboxId(homeId)
      const back = moving.filter(pid => undone.has(pid))
      if (!home || back.length === 0) continue
      const { promise: isMovedAgain, resolve } = Promise.withResolvers<void>()
      for (const pid of back) returning.set(pid, resolve)
      const wayBack = { mails: { [formatMailboxId(target.path, target.accountId)]: back }, target: home }
      void asOneChange('move', wayBack, () => isMovedAgain)
    }
  }
}

/** For the next move of the mails, be it the undo or another one: once it has ended, it has the last word. */
export function takeNotedUndos(pids: readonly number[]): () => void {
  const noted = pids.flatMap(pid => {
    const forget = returning.get(pid)
    returning.delete(pid)
    return forget ?? []
  })
  return () => {
    for (const forget of new Set(noted)) forget()
  }
}

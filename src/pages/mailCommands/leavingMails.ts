import { onScopeDispose, shallowRef } from 'vue'

/**
 * Mails that are on their way out of their folder. Lists hide them without forgetting
 * them, so that one which stays after all is back exactly where it was.
 */
export const leavingPids = shallowRef<ReadonlySet<number>>(new Set())

/** What the user has just taken back, until its rows are there or others have left. */
export const returningPids = shallowRef<ReadonlySet<number>>(new Set())

/** For an undo, which may have to wait before it knows what it brings back: others may leave meanwhile. */
export function awaitReturn(pids: Promise<Iterable<number>>): void {
  const awaited = new Set<number>()
  returningPids.value = awaited
  const name = (known: Iterable<number>) => {
    if (returningPids.value === awaited) returningPids.value = new Set(known)
  }
  // Whoever undoes hears of the failure.
  pids.then(name, () => {})
}

const SLOW_MOVE_MS = 1000

const listeners = new Set<(gonePids: ReadonlySet<number>) => void>()

export function markLeaving(pids: readonly number[]): void {
  if (pids.length > 0) leavingPids.value = new Set([...leavingPids.value, ...pids])
}

/** Ends the wait for these mails: those that did not stay are gone. */
export function settleLeaving(pids: readonly number[], stayedPids: readonly number[] = []): void {
  const settled = new Set(pids)
  const gone = settled.difference(new Set(stayedPids))
  for (const listener of listeners) listener(gone)
  if (!settled.isDisjointFrom(leavingPids.value)) leavingPids.value = leavingPids.value.difference(settled)
}

/** For an undo that comes before the move has ended: until a slow server answers, the mails still lie where they were. */
export function shownUntil<T>(pids: readonly number[], ended: Promise<T>): Promise<T> {
  const showAgain = setTimeout(() => settleLeaving(pids, pids), SLOW_MOVE_MS)
  return ended.finally(() => clearTimeout(showAgain))
}

/** Tells the calling component or scope of every settled move, also of one that took nothing away. */
export function onMailsLeft(listener: (gonePids: ReadonlySet<number>) => void): void {
  listeners.add(listener)
  onScopeDispose(() => listeners.delete(listener))
}

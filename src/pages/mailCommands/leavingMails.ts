import { onScopeDispose, shallowRef } from 'vue'

/**
 * Mails that are on their way out of their folder. Lists hide them without forgetting
 * them, so that one which stays after all is back exactly where it was.
 */
export const leavingPids = shallowRef<ReadonlySet<number>>(new Set())

/** What the user is taking back, until it is there or he has sent it off again. */
export const returningPids = shallowRef<ReadonlySet<number>>(new Set())

export async function whileReturning<T>(pids: readonly number[], takeBack: () => Promise<T>): Promise<T> {
  returningPids.value = new Set(pids)
  try {
    return await takeBack()
  } finally {
    returningPids.value = new Set()
  }
}

const SLOW_MOVE_MS = 1000

const listeners = new Set<(gonePids: ReadonlySet<number>) => void>()

export function markLeaving(pids: readonly number[]): void {
  if (pids.length === 0) return
  returningPids.value = returningPids.value.difference(new Set(pids))
  leavingPids.value = new Set([...leavingPids.value, ...pids])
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

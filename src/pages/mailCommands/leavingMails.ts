import { onScopeDispose, shallowRef } from 'vue'

/**
 * The list hides mail before a slow server has moved it, and so does the open conversation. Who looks for one that is
 * missing, or there once too often, meets these names:
 *
 * - `leavingPids`: on their way out of their folder. They are hidden and not forgotten, so that one which stays after all is
 *   back exactly where it was.
 * - `returningPids`: on their way back by an undo.
 * - `deletedPids` (`mainWindow/list/listState.ts`): gone for good from a list that shows mail wherever it lies, as that of a
 *   search does. With those that are leaving they are the `takenOutPids`, which the main process still finds in the view.
 * - `tabStickyPids`, beside them: read in the list of the unread ones, where they stay until another list is opened. One
 *   that is then moved away is kept as a row that `hasLeft`.
 * - `leftRows` and `comingRows` (`mainWindow/list/selection.ts`): what was selected of the first two.
 * - `answeredPids`: from the open list.
 * - `filed`: what the last commands moved, in sight or not, and what they left in the same rows.
 */

export const leavingPids = shallowRef<ReadonlySet<number>>(new Set())

/** Until they are there, or the user has sent them off again. */
export const returningPids = shallowRef<ReadonlySet<number>>(new Set())

export async function whileReturning<T>(pids: readonly number[], takeBack: () => Promise<T>): Promise<T> {
  returningPids.value = new Set(pids)
  try {
    return await takeBack()
  } finally {
    returningPids.value = new Set()
  }
}

/** Since the user last chose a row. What stays there, such as his own answers, is not meant by the next key. */
export const filed = { gone: new Set<number>(), left: new Set<number>() }

export function forgetFiled(): void {
  filed.gone.clear()
  filed.left.clear()
}

/**
 * What the user has answered while this list is open, and his drafts of that. Where a row shows his answer by now, it still
 * means the mail.
 */
export const answeredPids = new Set<number>()
new BroadcastChannel('answered').addEventListener('message', ({ data }) => answeredPids.add(data))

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

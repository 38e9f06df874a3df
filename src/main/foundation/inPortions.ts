import { setImmediate as nextTurn } from 'node:timers/promises'

/** A click needs the event loop a few times, and may find a portion before it each time. */
const PORTION_MS = 10
const FIRST_PORTION = 5

/**
 * Runs work that blocks the process over a long list, with the windows' turn after every few milliseconds. What throws
 * ends it; the portions before stay done.
 */
export async function inPortions<Item, Result>(
  items: readonly Item[],
  work: (portion: Item[]) => Result,
  pause: () => Promise<unknown> = nextTurn,
): Promise<Result[]> {
  const results: Result[] = []
  let size = FIRST_PORTION
  for (let at = 0; at < items.length; ) {
    if (at > 0) await pause()
    const portion = items.slice(at, at + size)
    const began = performance.now()
    results.push(work(portion))
    at += portion.length
    // One that met a busy moment must not make the next ones tiny.
    const fitting = (portion.length * PORTION_MS) / (performance.now() - began)
    size = Math.ceil(Math.min(Math.max(fitting, size / 2), size * 4))
  }
  return results
}

/** The same in a single portion, for callers that do not wait. */
export async function atOnce<Item, Result>(
  items: readonly Item[],
  work: (portion: Item[]) => Result,
): Promise<Result[]> {
  return items.length > 0 ? [work([...items])] : []
}

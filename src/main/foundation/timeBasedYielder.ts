import { setImmediate as nextTurn } from 'node:timers/promises'

/** Fetching, writing and the follow-up each take a slice of the same turn, and a garbage collection may come on top. */
const SLICE_MS = 5

export type Yielder = () => Promise<void> | void

/** Awaited between steps of long work: gives the event loop a turn once a slice of time has passed. */
export function createTimeBasedYielder(): Yielder {
  let lastTurn = performance.now()
  return () => {
    if (performance.now() - lastTurn < SLICE_MS) return
    return nextTurn().then(() => {
      lastTurn = performance.now()
    })
  }
}

/**
 * Between two long steps. After an answer of the server or a worker, a single immediate still runs in the same turn,
 * before any timer or request.
 */
export async function fullTurn(): Promise<void> {
  await nextTurn()
  await nextTurn()
}

import { setImmediate as nextTurn } from 'node:timers/promises'

const SLICE_MS = 16

export type Yielder = () => Promise<void> | void

/** Awaited between steps of long work: gives the event loop a turn once a frame's time has passed. */
export function createTimeBasedYielder(): Yielder {
  let lastTurn = performance.now()
  return () => {
    if (performance.now() - lastTurn < SLICE_MS) return
    return nextTurn().then(() => {
      lastTurn = performance.now()
    })
  }
}

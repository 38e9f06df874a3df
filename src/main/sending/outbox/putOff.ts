import { wallAgeMs } from '#main/foundation/wallClock.ts'

const FIRST_WAIT_MS = 60_000
const LONGEST_WAIT_MS = 30 * 60_000

/** By their ids, the mails that the server wants later, each for itself: it may take the others. */
const waits = new Map<number, { since: number; waitMs: number }>()

/** Each time for longer. */
export function putOff(id: number): void {
  const waitMs = Math.min(2 * (waits.get(id)?.waitMs ?? FIRST_WAIT_MS / 2), LONGEST_WAIT_MS)
  waits.set(id, { since: Date.now(), waitMs })
}

export function isPutOff(id: number): boolean {
  const wait = waits.get(id)
  return wait !== undefined && wallAgeMs(wait.since) < wait.waitMs
}

export function endWait(id: number): void {
  waits.delete(id)
}

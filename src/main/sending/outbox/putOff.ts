import { wallAgeMs } from '#main/foundation/wallClock.ts'

const FIRST_WAIT_MS = 60_000
const LONGEST_WAIT_MS = 30 * 60_000

interface Trouble {
  /** The server wants this mail later. It may take the others. */
  since: number
  waitMs: number
  /** How often the line broke while it was leaving. */
  cutOffs: number
  /** How often its account could not tell whether it had left already. */
  questions: number
}

/** By their ids, mails of the outbox that have trouble of their own. */
const troubles = new Map<number, Trouble>()

function troubleOf(id: number): Trouble {
  const trouble = troubles.get(id) ?? { since: 0, waitMs: 0, cutOffs: 0, questions: 0 }
  troubles.set(id, trouble)
  return trouble
}

/** Each time for longer. */
export function putOff(id: number): void {
  const trouble = troubleOf(id)
  trouble.since = Date.now()
  trouble.waitMs = Math.min(2 * (trouble.waitMs || FIRST_WAIT_MS / 2), LONGEST_WAIT_MS)
}

export function isPutOff(id: number): boolean {
  const trouble = troubles.get(id)
  return trouble !== undefined && wallAgeMs(trouble.since) < trouble.waitMs
}

export function countTrouble(id: number, kind: 'cutOffs' | 'questions'): number {
  return ++troubleOf(id)[kind]
}

export const cutOffsOf = (id: number): number => troubles.get(id)?.cutOffs ?? 0

export function endWait(id: number): void {
  const trouble = troubles.get(id)
  if (trouble) trouble.waitMs = 0
}

/** Over another network they may pass. */
export function endWaitsOfCutOffs(): void {
  for (const [id, { cutOffs }] of troubles) if (cutOffs > 0) endWait(id)
}

export function forgetTrouble(id: number): void {
  troubles.delete(id)
}

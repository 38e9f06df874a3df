import type { MailHistoryInput } from './ThreadEventDAO.ts'

// History entries of mails that have no thread yet, as when a rule moves a mail before the sync has threaded it.

const MAX_ENTRIES = 5_000
const MAX_AGE_MS = 30 * 60_000

export interface DeferredEntry extends MailHistoryInput {
  /** When it first began to wait. */
  deferredAt: number
}

/** Longest waiting first. */
let waiting: DeferredEntry[] = []

export function deferMailEvents(entries: readonly DeferredEntry[]): void {
  if (entries.length === 0) return
  waiting = waiting
    .concat(entries)
    .sort((a, b) => a.deferredAt - b.deferredAt)
    .slice(-MAX_ENTRIES)
}

/** Removes and returns the entries of these mails, or of all; those that waited too long are dropped. */
export function takeDeferredMailEvents(pids?: Iterable<number>): DeferredEntry[] {
  if (waiting.length === 0) return []
  const wanted = pids && new Set(pids)
  const isTaken = (entry: DeferredEntry) => !wanted || wanted.has(entry.mail_pid)
  const taken = waiting.filter(isTaken)
  waiting = waiting.filter(entry => !isTaken(entry))
  return taken.filter(entry => Date.now() - entry.deferredAt <= MAX_AGE_MS)
}

/** Gmail tells the server's other connections of a mail at once, and of its labels nobody. */
const SETTLE_MS = 1_000

/** By account, what ends the pause before the next look at All Mail. */
const pauses = new Map<number, AbortController>()
const planned = new Set<number>()

/** Ends the pause that `startPause` has begun last: a mail has come to a folder or left it. */
export function pollAllMailSoon(accountId: number): void {
  if (!pauses.has(accountId) || planned.has(accountId)) return
  planned.add(accountId)
  const poll = () => {
    planned.delete(accountId)
    pauses.get(accountId)?.abort()
  }
  setTimeout(poll, SETTLE_MS).unref()
}

/** The signal also aborts when the monitor's does. To be called before the look that the pause follows. */
export function startPause(accountId: number, signal: AbortSignal): AbortSignal {
  const pause = new AbortController()
  pauses.set(accountId, pause)
  return AbortSignal.any([signal, pause.signal])
}

/** In time awake. A run that never settles would otherwise hold up every later cycle of its account. */
export const ACCOUNT_SYNC_DEADLINE_MS = 15 * 60_000

export interface WatchedRun {
  /** The deadline has passed: nobody waits for the run any more. */
  abandoned: boolean
}

export class AccountSyncTimeoutError extends Error {
  override readonly name = 'AccountSyncTimeoutError'
  readonly code = 'AccountSyncTimeout'

  constructor(accountId: number, deadlineMs: number) {
    const seconds = Math.round(deadlineMs / 1000)
    super(`Account ${accountId} sync made no progress for ${seconds}s and was given up for this cycle`)
  }
}

/**
 * Settles as `start` does, or fails with `AccountSyncTimeoutError`. The run is not cancelled, and
 * its late result is dropped. `elapsedSince` measures from a moment of the wall clock.
 */
export async function withAccountSyncDeadline<T>(
  accountId: number,
  start: (run: WatchedRun) => Promise<T>,
  deadlineMs: number,
  elapsedSince: (startedAt: number) => number,
): Promise<T> {
  const run: WatchedRun = { abandoned: false }
  const startedAt = Date.now()
  const deadline = Promise.withResolvers<never>()
  const check = () => {
    const remainingMs = deadlineMs - elapsedSince(startedAt)
    if (remainingMs > 0) {
      timer = setTimeout(check, remainingMs)
      return
    }
    run.abandoned = true
    deadline.reject(new AccountSyncTimeoutError(accountId, deadlineMs))
  }
  let timer = setTimeout(check, deadlineMs)
  try {
    return await Promise.race([start(run), deadline.promise])
  } finally {
    clearTimeout(timer)
  }
}

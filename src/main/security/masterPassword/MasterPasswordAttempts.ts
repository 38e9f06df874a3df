import { errorMessage } from '#main/foundation/failures.ts'
import { store } from '#main/runtime/Store.ts'

const STORE_KEY = 'masterPasswordAttempts'
const MAX_ATTEMPTS = 7
const MASTER_PASSWORD_LOCKOUT_MS = 30_000

interface AttemptState {
  /** Wrong entries in a row. */
  failedAttempts: number
  /** When the pause ends, in epoch milliseconds. What counts of it is only whether there is one. */
  lockedUntil: number | null
}

/** In whole milliseconds, of which sums are exact: a fraction too much would be a second more on the lock screen. */
const monotonicNow = () => Math.floor(performance.now())

export interface AttemptLimiter {
  /** What is left of the pause; 0 when none runs. */
  retryAfterMs(): number
  recordFailure(): { attemptsLeft: number; retryAfterMs: number }
  recordSuccess(): void
}

/**
 * Seven wrong entries in a row begin a pause. Both are kept over a restart; the store is read only here. Whoever guesses
 * can set the clock of the computer, so the pause runs on the monotonic one, and one that a start finds begins anew.
 */
export function createMasterPasswordAttemptLimiter(): AttemptLimiter {
  let state = load()
  let pauseEndsAt = 0
  if (state.lockedUntil !== null) beginPause()

  function beginPause(): number {
    pauseEndsAt = monotonicNow() + MASTER_PASSWORD_LOCKOUT_MS
    // Nobody may ask again before the app ends.
    setTimeout(retryAfterMs, MASTER_PASSWORD_LOCKOUT_MS + 1_000).unref()
    return Date.now() + MASTER_PASSWORD_LOCKOUT_MS
  }

  function change(next: AttemptState): void {
    state = next
    try {
      if (next.failedAttempts === 0 && next.lockedUntil === null) store.delete(STORE_KEY)
      else store.set(STORE_KEY, next)
    } catch (error) {
      console.error('[Security] Could not store the master password attempts:', errorMessage(error))
    }
  }

  function retryAfterMs(): number {
    if (state.lockedUntil === null) return 0
    const left = pauseEndsAt - monotonicNow()
    if (left <= 0) change({ failedAttempts: 0, lockedUntil: null })
    return Math.max(0, left)
  }

  return {
    retryAfterMs,

    recordFailure() {
      retryAfterMs()
      const failedAttempts = state.failedAttempts + 1
      const beginsPause = failedAttempts >= MAX_ATTEMPTS && state.lockedUntil === null
      change({ failedAttempts, lockedUntil: beginsPause ? beginPause() : state.lockedUntil })
      return { attemptsLeft: Math.max(0, MAX_ATTEMPTS - failedAttempts), retryAfterMs: retryAfterMs() }
    },

    recordSuccess() {
      if (state.failedAttempts > 0 || state.lockedUntil !== null) {
        change({ failedAttempts: 0, lockedUntil: null })
      }
    },
  }
}

function load(): AttemptState {
  try {
    return parseMasterPasswordAttemptState(store.get(STORE_KEY))
  } catch (error) {
    console.error('[Security] Could not read the master password attempts:', errorMessage(error))
    return { failedAttempts: 0, lockedUntil: null }
  }
}

function parseMasterPasswordAttemptState(stored: unknown): AttemptState {
  const { failedAttempts, lockedUntil } = Object(stored) as Partial<AttemptState>
  const isCount = Number.isInteger(failedAttempts) && failedAttempts! >= 0
  const isMoment = lockedUntil === null || Number.isFinite(lockedUntil)
  return isCount && isMoment
    ? { failedAttempts: failedAttempts!, lockedUntil: lockedUntil! }
    : { failedAttempts: 0, lockedUntil: null }
}

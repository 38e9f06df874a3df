/**
 * Slows down work against a server that keeps failing. One exponential back-off
 * for each account is shared by everything that talks to its incoming server in
 * the background. The outgoing server has its own, since one may answer while the
 * other does not. Global keys serve the counters of errors that belong to no account.
 * Kept in memory only: every start begins without a wait.
 */

export interface BackoffState {
  /** The delay before jitter; 0 before the first failure. */
  currentDelayMs: number
  consecutiveFailures: number
  consecutiveSuccesses: number
  lastFailureTime: number | null
  /** End of the wait that runs; null when none does. */
  backoffUntil: number | null
  lastErrorMessage: string | null
}

const INITIAL_DELAY_MS = 1_000
const MAX_DELAY_MS = 300_000
const MULTIPLIER = 2
const JITTER = 0.1
const SUCCESSES_TO_RESET = 2

const accountBackoffStates = new Map<number, BackoffState>()
const outgoingBackoffStates = new Map<number, BackoffState>()
const globalBackoffStates = new Map<string, BackoffState>()

const seconds = (ms: number) => Math.round(ms / 1000)

function addJitter(delayMs: number): number {
  return Math.max(0, Math.round(delayMs + delayMs * JITTER * (Math.random() * 2 - 1)))
}

function fail<K>(states: Map<K, BackoffState>, key: K, message: string | undefined, stalled: boolean) {
  const state = states.get(key) ?? {
    currentDelayMs: 0,
    consecutiveFailures: 0,
    consecutiveSuccesses: 0,
    lastFailureTime: null,
    backoffUntil: null,
    lastErrorMessage: null,
  }
  states.set(key, state)
  state.consecutiveFailures += 1
  state.consecutiveSuccesses = 0
  state.lastFailureTime = Date.now()
  state.lastErrorMessage = message || null
  if (stalled) state.currentDelayMs = MAX_DELAY_MS
  else if (state.currentDelayMs === 0) state.currentDelayMs = INITIAL_DELAY_MS
  else state.currentDelayMs = Math.min(state.currentDelayMs * MULTIPLIER, MAX_DELAY_MS)
  const wait = addJitter(state.currentDelayMs)
  state.backoffUntil = Date.now() + wait
  return { wait, failures: state.consecutiveFailures }
}

function remaining(state: BackoffState | undefined): number {
  return Math.max(0, (state?.backoffUntil ?? 0) - Date.now())
}

export const BackoffManager = {
  /** Returns the wait in milliseconds. */
  recordFailure(accountId: number, message?: string): number {
    const { wait, failures } = fail(accountBackoffStates, accountId, message, false)
    const reason = message ? ` (${message.slice(0, 50)})` : ''
    console.info(
      `[BackoffManager] Account ${accountId} failure #${failures}, next attempt in ${seconds(wait)}s${reason}`,
    )
    return wait
  },

  /** For an attempt that hung until its deadline: the longest wait at once. */
  recordStall(accountId: number, message?: string): number {
    const { wait, failures } = fail(accountBackoffStates, accountId, message, true)
    console.info(
      `[BackoffManager] Account ${accountId} stalled (failure #${failures}), next attempt in ${seconds(wait)}s`,
    )
    return wait
  },

  recordSuccess(accountId: number): void {
    const state = accountBackoffStates.get(accountId)
    if (!state || state.consecutiveFailures === 0) return
    const successes = ++state.consecutiveSuccesses
    state.backoffUntil = null
    if (successes >= SUCCESSES_TO_RESET) {
      state.currentDelayMs = 0
      state.consecutiveFailures = 0
      state.consecutiveSuccesses = 0
      state.lastErrorMessage = null
      console.info(`[BackoffManager] Account ${accountId} backoff fully reset after ${successes} successes`)
    } else {
      state.currentDelayMs = Math.max(INITIAL_DELAY_MS, Math.round(state.currentDelayMs / MULTIPLIER))
      console.info(
        `[BackoffManager] Account ${accountId} success #${successes}, reduced delay to ${seconds(state.currentDelayMs)}s`,
      )
    }
  },

  isInBackoff(accountId: number): boolean {
    return remaining(accountBackoffStates.get(accountId)) > 0
  },

  getRemainingBackoffMs(accountId: number): number {
    return remaining(accountBackoffStates.get(accountId))
  },

  getState(accountId: number): BackoffState | null {
    return accountBackoffStates.get(accountId) ?? null
  },

  getAllStates(): Map<number, BackoffState> {
    return new Map(accountBackoffStates)
  },

  recordSendFailure(accountId: number, message?: string): void {
    const { wait, failures } = fail(outgoingBackoffStates, accountId, message, false)
    console.info(
      `[BackoffManager] Outgoing server of account ${accountId} failure #${failures}, next attempt in ${seconds(wait)}s`,
    )
  },

  isSendingInBackoff(accountId: number): boolean {
    return remaining(outgoingBackoffStates.get(accountId)) > 0
  },

  /** In a row. */
  sendFailures(accountId: number): number {
    return outgoingBackoffStates.get(accountId)?.consecutiveFailures ?? 0
  },

  clearSendBackoff(accountId: number): void {
    outgoingBackoffStates.delete(accountId)
  },

  /** Both servers of the account may be tried at once. */
  clearBackoff(accountId: number): void {
    accountBackoffStates.delete(accountId)
    outgoingBackoffStates.delete(accountId)
    console.info(`[BackoffManager] Account ${accountId} backoff cleared`)
  },

  clearAll(): void {
    accountBackoffStates.clear()
    outgoingBackoffStates.clear()
    globalBackoffStates.clear()
    console.info('[BackoffManager] All backoff states cleared')
  },

  recordGlobalFailure(key: string, message?: string): number {
    const { wait, failures } = fail(globalBackoffStates, key, message, false)
    console.info(`[BackoffManager] Global '${key}' failure #${failures}, next attempt in ${seconds(wait)}s`)
    return wait
  },

  getGlobalRemainingBackoffMs(key: string): number {
    return remaining(globalBackoffStates.get(key))
  },

  /**
   * The ends of waits are wall-clock moments: after the clock was set back they
   * would lie too far away by the size of the step.
   */
  pullBackoffsBack(stepBackMs: number): void {
    const now = Date.now()
    for (const state of [accountBackoffStates, outgoingBackoffStates, globalBackoffStates].flatMap(states => [
      ...states.values(),
    ])) {
      if (state.backoffUntil !== null && state.backoffUntil > now) {
        state.backoffUntil = Math.max(now, state.backoffUntil - stepBackMs)
      }
    }
  },
}

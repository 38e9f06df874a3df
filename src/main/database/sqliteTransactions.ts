import type { Connection } from './connection.ts'

/**
 * Makes `transaction` of a connection take the write lock when it begins, where
 * it waits for other writers. A transaction that begins as a reader and writes
 * later would fail at once instead. Nested ones are savepoints.
 *
 * `onLockWait` hears how long each outermost transaction waited for the lock.
 */
export function useImmediateTransactions(conn: Connection, onLockWait?: (ms: number) => void): void {
  const begin = conn.transaction.bind(conn) as (body: Body) => Transaction
  const transaction = (body: Body) =>
    onLockWait ? timedImmediate(conn, begin, body, onLockWait) : begin(body).immediate
  conn.transaction = transaction as typeof conn.transaction
}

type Body = (...args: unknown[]) => unknown
type Transaction = Body & Record<'default' | 'immediate' | 'deferred' | 'exclusive', Body>

function timedImmediate(
  conn: Connection,
  begin: (body: Body) => Transaction,
  body: Body,
  onLockWait: (ms: number) => void,
): Transaction {
  let enteredAt = 0
  const transaction = begin((...args) => {
    enteredAt = performance.now()
    return body(...args)
  })
  const immediate: Body = (...args) => {
    const isOutermost = !conn.inTransaction
    const calledAt = performance.now()
    enteredAt = 0
    try {
      return transaction.immediate(...args)
    } finally {
      if (isOutermost && enteredAt > 0) onLockWait(enteredAt - calledAt)
    }
  }
  const { deferred, exclusive } = transaction
  return Object.assign(immediate, { default: immediate, immediate, deferred, exclusive })
}

/** Errors of the worker lanes keep only their message. */
function codeAndMessage(error: unknown): string {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown }
  return `${code} ${message}`
}

/** Whether a write failed because another connection held the database. It goes through when tried again later. */
export function isSqliteBusyError(error: unknown): boolean {
  return /SQLITE_BUSY|database is locked/.test(codeAndMessage(error))
}

/** Whether a write found no room. It goes through once there is some. */
export function isDiskFullError(error: unknown): boolean {
  return /SQLITE_FULL|ENOSPC|database or disk is full/.test(codeAndMessage(error))
}

/** Whether the disk takes no write: it is full, write-protected or failing, or the user's share of it is used up. */
export function isDiskRefusal(error: unknown): boolean {
  const refusal = /SQLITE_(READONLY|IOERR)|EROFS|EDQUOT|readonly database|disk I\/O error/
  return isDiskFullError(error) || refusal.test(codeAndMessage(error))
}

interface Waiter {
  take: () => void
  timer: NodeJS.Timeout
}

const MAX_LOCK_HOLD_MS = 5 * 60_000

/**
 * Orders writers of the main process whose work spans several asynchronous steps,
 * first come, first served. Whoever acquired it releases it exactly once, on every
 * path; it is not re-entrant. Other connections are held off by SQLite's own lock.
 */
export class TransactionLock {
  #heldSince: number | null = null
  #holdWarning: NodeJS.Timeout | undefined
  readonly #waiters: Waiter[] = []

  /** Fails when the lock did not come within the time-out; then there is nothing to release. */
  acquire(timeoutMs = 30_000): Promise<void> {
    if (this.#heldSince === null) {
      this.#hold()
      return Promise.resolve()
    }
    return new Promise((resolve, reject) => {
      const waiter: Waiter = {
        take: resolve,
        timer: setTimeout(() => {
          this.#waiters.splice(this.#waiters.indexOf(waiter), 1)
          reject(new Error(`Transaction lock timeout after ${timeoutMs}ms`))
        }, timeoutMs),
      }
      this.#waiters.push(waiter)
    })
  }

  release(): void {
    clearTimeout(this.#holdWarning)
    this.#heldSince = null
    const next = this.#waiters.shift()
    if (!next) return
    clearTimeout(next.timer)
    this.#hold()
    next.take()
  }

  isLocked(): boolean {
    return this.#heldSince !== null
  }

  #hold(): void {
    const heldSince = Date.now()
    this.#heldSince = heldSince
    this.#holdWarning = setTimeout(() => {
      console.error(
        `WARNING: Transaction lock has been held for ${MAX_LOCK_HOLD_MS}ms. This may indicate a deadlock or missing release() call.`,
      )
      console.error(`Lock acquired at: ${new Date(heldSince).toISOString()}`)
      console.error(`Current time: ${new Date().toISOString()}`)
      console.error(`Waiters in queue: ${this.#waiters.length}`)
    }, MAX_LOCK_HOLD_MS)
    this.#holdWarning.unref()
  }
}

const transactionLock = new TransactionLock()

/** Runs the work while it holds `transactionLock`, which the work itself must not ask for. */
export async function withTransactionLock<T>(work: () => T | Promise<T>): Promise<T> {
  await transactionLock.acquire()
  try {
    return await work()
  } finally {
    transactionLock.release()
  }
}

import type { Connection } from './connection.ts'

/**
 * Times the waits for SQLite's write lock, for development: set ZV_DEBUG_SYNC to
 * 1, true, yes or on. Packaged builds take the variable away at start.
 */
export function isLockTimingEnabled(): boolean {
  return /^(1|true|yes|on)$/i.test(process.env.ZV_DEBUG_SYNC ?? '')
}

const MAIN_WAIT_MS = 16
const WORKER_WRITE_MS = 500

export function noteMainLockWait(ms: number): void {
  if (ms < MAIN_WAIT_MS) return
  const caller = callerOf(new Error().stack ?? '')
  console.log(`[db-lock] main transaction waited ${Math.round(ms)} ms for the write lock: ${caller}`)
}

export function noteWorkerWrite(description: string, ms: number): void {
  if (ms < WORKER_WRITE_MS) return
  console.log(`[db-lock] worker write took ${Math.round(ms)} ms: ${description}`)
}

const MACHINERY = /(lockTiming|sqliteTransactions|shapedStatements)\.ts|better-sqlite3/

/** The two innermost frames outside the transaction machinery, as function and file:line. */
function callerOf(stack: string): string {
  const frames = stack
    .split('\n')
    .slice(1)
    .map(line => line.trim())
    .filter(frame => !MACHINERY.test(frame))
    .slice(0, 2)
    .map(frame => frame.replace(/^at /, '').replace(/\((?:.*[\\/])?([^\\/]+):(\d+):\d+\)$/, '($1:$2)'))
  return frames.join(' < ') || 'unknown'
}

/** Names a worker write for `noteWorkerWrite`; nothing while lock timing is off. */
export function describeWrite(kind: string, sql: string, rows: number, args: unknown): string | undefined {
  if (!isLockTimingEnabled()) return undefined
  const statement = sql.replace(/\s+/g, ' ').trim().slice(0, 60)
  return `${kind}, ${rows} row(s), ${Math.round(paramBytes(args) / 1024)} KiB: ${statement}`
}

function paramBytes(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (value instanceof Uint8Array) return value.byteLength
  if (Array.isArray(value)) return value.reduce((sum: number, entry) => sum + paramBytes(entry), 0)
  return 0
}

/**
 * A single write outside a transaction waits for the write lock like a
 * transaction does; run as one of its own, that wait is timed too. Statements
 * that answer rows or may not stand in a transaction stay as they are.
 */
export function timedAutocommitRun<Args extends unknown[], Result>(
  conn: Connection,
  sql: string,
  returnsRows: boolean,
  run: (...args: Args) => Result,
): (...args: Args) => Result {
  if (returnsRows || !/^\s*(insert|update|delete|replace)\b/i.test(sql)) return run
  return (...args) => (conn.inTransaction ? run(...args) : (conn.transaction(() => run(...args))() as Result))
}

import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { codeOf } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'

/**
 * Errors that nobody caught never end the process. Failures of the network come
 * in storms and are counted; everything else is logged as it happens.
 */

const TRANSIENT_LOG_WINDOW_MS = 60_000

const TRANSIENT_CODES = ['ECONNRESET', 'EPIPE', 'ETIMEDOUT', 'ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN']

const TRANSIENT_WORDINGS: readonly [fragment: string, key: string][] = [
  ['socket timeout', 'socket-timeout'],
  ['timed out', 'timeout'],
  ['timeout', 'timeout'],
  ['socket hang up', 'socket-hangup'],
  ['network', 'network'],
]

interface TransientCounter {
  count: number
  lastLog: number
  suppressed: number
}

const counters = new Map<string, TransientCounter>()

function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message
  return String(message ?? error)
}

/** The kind of a transient failure, or null for an error that matters by itself. */
export function classifyTransient(error: unknown): string | null {
  try {
    const code = codeOf(error).toUpperCase()
    if (TRANSIENT_CODES.includes(code)) return code
    const message = messageOf(error).toLowerCase()
    return TRANSIENT_WORDINGS.find(([fragment]) => message.includes(fragment))?.[1] ?? null
  } catch {
    return null
  }
}

/** Logs the first failure of a kind at once, then at most one line a minute that counts the others. */
export function recordTransient(key: string, error: unknown): void {
  const lastMsg = messageOf(error).slice(0, 200)
  const counter = counters.get(key) ?? { count: 0, lastLog: 0, suppressed: 0 }
  counters.set(key, counter)
  counter.count++
  const backoffKey = `transient:${key}`
  BackoffManager.recordGlobalFailure(backoffKey, lastMsg.slice(0, 100))
  if (wallAgeMs(counter.lastLog) <= TRANSIENT_LOG_WINDOW_MS) {
    counter.suppressed++
    return
  }
  const backoffMs = BackoffManager.getGlobalRemainingBackoffMs(backoffKey)
  const backoff = backoffMs > 0 ? ` (backoff: ${Math.round(backoffMs / 1000)}s)` : ''
  console.warn(
    `[main] transient '${key}': total=${counter.count}, recent=${counter.suppressed + 1}. Last: ${lastMsg}${backoff}`,
  )
  counter.lastLog = Date.now()
  counter.suppressed = 0
}

function handle(kind: string, error: unknown): void {
  const key = classifyTransient(error)
  if (key) recordTransient(key, error)
  else console.error(`[main] ${kind}:`, error)
}

export function installProcessErrorHandlers(): void {
  process.on('uncaughtException', error => handle('Uncaught exception', error))
  process.on('unhandledRejection', reason => handle('Unhandled rejection', reason))
  // When nobody reads the output any more, a line about that would fail the same way, forever.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

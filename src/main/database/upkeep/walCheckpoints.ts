import { open } from 'node:fs/promises'
import { guarded } from '#main/foundation/failures.ts'
import { isDebugLoggingEnabled } from '#main/foundation/log/Logger.ts'
import type { Connection } from '../connection.ts'
import { dbAsync } from '../dbWorkerPool.ts'
import { isStartupDbWindowOpen } from '../startupWindow.ts'
import type { CheckpointResult } from '../workers/tasks.ts'

/**
 * Committed pages wait in the write-ahead log until a checkpoint writes them back.
 * Under encryption that takes long, so the connections that write never do it by themselves:
 * a worker of its own does every minute, after each sync, and after much work of the write lane.
 */
const PERIOD_MS = 60_000
/** What the user has typed is on the disk this long after it was saved. */
const TYPED_TEXT_MS = 3_000
const CLOSE_ATTEMPTS = 5
const CLOSE_RETRY_MS = 500

let connection: Connection | null = null
let timer: NodeJS.Timeout | undefined
let logTimer: NodeJS.Timeout | undefined
let activeSyncs = 0

export function startWalCheckpoints(conn: Connection): void {
  connection = conn
  timer = setInterval(periodicCheckpoint, PERIOD_MS)
  timer.unref()
}

export function stopWalCheckpoints(): void {
  connection = null
  clearInterval(timer)
}

/** Marks a phase of heavy writes: no periodic checkpoint disturbs it, one follows it. Several may overlap. */
export function setSyncActive(active: boolean): void {
  activeSyncs += active ? 1 : -1
  if (!active && connection) void checkpoint('sync-end')
}

export function isSyncActive(): boolean {
  return activeSyncs > 0
}

function periodicCheckpoint(): void {
  if (isStartupDbWindowOpen()) return
  void (isSyncActive() ? flushLog() : checkpoint('periodic'))
}

/** For a commit that a power failure must not take back, when nothing else waits for it. */
export function flushLogSoon(): void {
  if (logTimer) return
  logTimer = setTimeout(() => {
    logTimer = undefined
    void flushLog()
  }, TYPED_TEXT_MS).unref()
}

/** All commits so far then survive a power failure. Unlike the database file, the log may be opened: it carries no locks. */
async function flushLog(): Promise<void> {
  if (!connection) return
  const file = `${connection.name}-wal`
  await guarded('[WAL] could not flush the log:', async () => {
    const log = await open(file, 'r+')
    await log.datasync().finally(() => log.close())
  })
}

/** The computer goes to sleep, from which it may not wake. Also during a sync, which can go on for long. */
export function checkpointBeforeSleep(): void {
  if (connection) void checkpoint('sleep')
}

async function checkpoint(label: string): Promise<void> {
  try {
    const [result] = await dbAsync.walCheckpointPassive()
    if (result) logCheckpoint(label, result)
  } catch {
    try {
      connection?.pragma('wal_checkpoint(PASSIVE)')
    } catch {
      // The log keeps the pages until the next one.
    }
  }
}

function logCheckpoint(label: string, { busy, log, checkpointed }: CheckpointResult): void {
  if ((busy || checkpointed > 0) && isDebugLoggingEnabled()) {
    console.log(`[WAL] ${label} checkpoint (worker): busy=${busy} log=${log} checkpointed=${checkpointed}`)
  }
}

/**
 * Writes the whole log back and empties it. Waits for other connections up to the
 * busy timeout; false when one of them still read or wrote then.
 */
export function truncateWal(conn: Connection): boolean {
  const [result] = conn.pragma('wal_checkpoint(TRUNCATE)') as CheckpointResult[]
  return !result?.busy
}

/** Blocks the thread through its pauses: nothing else is to happen any more. */
export function checkpointBeforeClose(conn: Connection): {
  checkpointed: boolean
  busy: boolean
  error: unknown
} {
  let error: unknown = null
  for (let attempt = 1; attempt <= CLOSE_ATTEMPTS; attempt++) {
    if (attempt > 1) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, CLOSE_RETRY_MS)
    try {
      const checkpointed = truncateWal(conn)
      return { checkpointed, busy: !checkpointed, error: null }
    } catch (thrown) {
      error = thrown
    }
  }
  return { checkpointed: false, busy: false, error }
}

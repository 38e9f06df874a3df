import type { CollatedPageRequest } from '#main/foundation/collation.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { RankedContactsRequest } from '#main/foundation/suggestionRanking.ts'
import { getDatabasePath } from './databaseFile.ts'
import { keyOfDatabaseFile } from './encryption/databaseKey.ts'
import { describeWrite } from './lockTiming.ts'
import { isStartupDbWindowOpen } from './startupWindow.ts'
import {
  type CheckpointResult,
  hasWrite,
  type Method,
  type Params,
  type RunResult,
  type Statement,
  type Task,
} from './workers/tasks.ts'
import { WorkerThread } from './workers/WorkerThread.ts'

/**
 * A thread for each kind of work, so that none stands in front of another: one for every write, one for
 * background reads, and two for reads that a window waits for.
 */
interface Lane {
  label: string
  cacheKiB: number
  thread: WorkerThread | null
}

const writeLane: Lane = { label: 'DBWriteWorker', cacheKiB: 65536, thread: null }
/** It looks at most rows once. The allocator keeps what a cache has held, for as long as the app runs. */
const readLane: Lane = { label: 'DBReadWorker', cacheKiB: 16384, thread: null }
/** Its queries are short and use indexes. */
const uiReadLane: Lane = { label: 'DBUiReadWorker', cacheKiB: 16384, thread: null }
const lanesFromStart = [writeLane, readLane, uiReadLane]
/** Its queries may look through every mail. It starts with the first of them. */
const searchLane: Lane = { label: 'DBSearchWorker', cacheKiB: 32768, thread: null }
/** It writes the log back while the others go on: no write, and so no click, waits for the disk. */
const checkpointLane: Lane = { label: 'DBCheckpointWorker', cacheKiB: 1024, thread: null }
const lanes = [...lanesFromStart, searchLane, checkpointLane]

export interface ReadOptions {
  /** For reads that a window waits for, and only for those. Whatever may take longer than a moment is a "search". */
  lane?: 'ui' | 'search'
}

interface RepeatableReadOptions extends ReadOptions {
  /**
   * For a question that is asked again and again: the worker keeps the answer while nothing is committed.
   * It must hold no blobs, which leave the worker for good.
   */
  isRepeated?: boolean
}

const TASK_MS = 30_000
const CHECKPOINT_MS = 120_000
/** So much work of the write lane fills some 100 MB of log. */
const WORK_BETWEEN_CHECKPOINTS_MS = 1000
/** 256 MiB. */
const LONG_LOG_PAGES = 65_536
/** The disk has its limits: at 1 GiB all writes wait until the log is written back. */
const LONGEST_LOG_PAGES = 262_144

function threadOf(lane: Lane): WorkerThread {
  if (lane.thread) return lane.thread
  if (isStartupDbWindowOpen()) {
    console.warn(
      '[DBWorkerPool] Started inside the startup window, while the startup migrations still run:',
      new Error().stack,
    )
  }
  const thread = new WorkerThread(lane.label, {
    path: getDatabasePath(),
    key: keyOfDatabaseFile(),
    cacheKiB: lane.cacheKiB,
  })
  lane.thread = thread
  thread.ended.then(() => {
    if (lane.thread === thread) lane.thread = null
  })
  return thread
}

/**
 * Starts the lanes. They also start with their first task, and again after they
 * ended; but not before the start-up migrations are done.
 */
export async function initDBWorker(): Promise<void> {
  try {
    await Promise.all(lanesFromStart.map(lane => threadOf(lane).started))
  } catch (error) {
    await shutdownDBWorker()
    throw error
  }
}

/**
 * Ends the lanes after the tasks they have, within five seconds. Called before the
 * main connection closes, and around every exchange of the database file. Never fails.
 */
export async function shutdownDBWorker(): Promise<void> {
  const threads = lanes.map(lane => lane.thread)
  for (const lane of lanes) lane.thread = null
  await Promise.all(threads.map(thread => thread?.stop()))
}

let pause: Promise<void> | null = null

/** Ends the lanes and keeps new tasks waiting until the work is over, which must not use `dbAsync`. */
export async function withLanesPaused(work: () => Promise<void>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  pause = promise
  try {
    await shutdownDBWorker()
    await work()
  } finally {
    pause = null
    resolve()
  }
}

/** A write of the main thread that has its turn, or waits for it. */
let mainWrite: Promise<void> | null = null

/**
 * Waits until no worker writes, and keeps what the write lane is given from then on until the returned function is
 * called. SQLite lets one writer in at a time, and a main thread that waits for its lock holds up every window.
 */
export async function holdWorkerWrites(): Promise<() => void> {
  const earlier = mainWrite
  const { promise, resolve } = Promise.withResolvers<void>()
  mainWrite = promise
  // Not at the release itself: a write that comes between it and the waiting ones would overtake them.
  void promise.then(() => {
    if (mainWrite === promise) mainWrite = null
  })
  await earlier
  await writeLane.thread?.idle()
  return resolve
}

/** Runs a short write of the main thread while no worker writes. */
export async function betweenWorkerWrites<Result>(write: () => Result): Promise<Result> {
  const release = await holdWorkerWrites()
  try {
    return write()
  } finally {
    release()
  }
}

interface Order {
  task: Task
  /** Both name the task when it takes too long. */
  name: string
  detail?: string
  timeoutMs?: number
  /** Names a write while lock timing is on. */
  description?: string
}

function carryOut<Result>(lane: Lane, order: Order): Promise<Result> {
  if (lane === writeLane && mainWrite) return mainWrite.then(() => handOver(lane, order))
  return handOver(lane, order)
}

function handOver<Result>(lane: Lane, order: Order): Promise<Result> {
  if (pause) return pause.then(() => handOver(lane, order))
  const { task, name, detail, timeoutMs = TASK_MS, description } = order
  const which = detail === undefined ? '' : `: ${detail.slice(0, 100)}`
  const timeoutMessage = `[DBWorkerPool] ${name} timeout after ${timeoutMs}ms${which}`
  const thread = threadOf(lane)
  const result = thread.run(task, { timeoutMs, timeoutMessage, description }) as Promise<Result>
  if (lane === writeLane) void result.catch(() => {}).then(() => writeBackAfterWork(thread))
  return result
}

let checkpointing: Promise<CheckpointResult[]> | null = null
let isLogLong = false

function writeBackAfterWork(writer: WorkerThread): void {
  if (writer !== writeLane.thread || writer.workedMs < WORK_BETWEEN_CHECKPOINTS_MS || checkpointing) return
  void guarded('[DBWorkerPool] The log was not written back:', () => dbAsync.walCheckpointPassive())
}

async function writeBackLog(): Promise<CheckpointResult[]> {
  const writer = writeLane.thread
  if (writer) writer.workedMs = 0
  const order: Order = { task: { type: 'checkpoint' }, name: 'WAL checkpoint', timeoutMs: CHECKPOINT_MS }
  const result = await carryOut<CheckpointResult[]>(checkpointLane, order)
  const pages = result[0]?.log ?? 0
  isLogLong = pages > LONG_LOG_PAGES
  return pages > LONGEST_LOG_PAGES && writeLane.thread ? carryOut(writeLane, order) : result
}

/**
 * Large work that nobody waits for calls it between its writes. The log begins anew only when it was written back to
 * its end, and never is while somebody writes.
 */
export async function giveLogTime(): Promise<void> {
  if (!isLogLong) return
  await guarded('[DBWorkerPool] The log was not written back:', async () => {
    await checkpointing
    await dbAsync.walCheckpointPassive()
  })
  isLogLong = false
}

function readLaneOf({ lane }: ReadOptions): Lane {
  return lane ? { ui: uiReadLane, search: searchLane }[lane] : readLane
}

/**
 * The database off the main thread. Within a lane tasks run in the order of the
 * calls; a read does not wait for a write of before unless its caller does. Rows
 * come as stored: `parseRow` shapes them like those of `db`. A task that takes
 * longer than its time-out fails, and yet may be committed.
 */
export const dbAsync = {
  all<Row = Record<string, unknown>>(
    sql: string,
    params?: Params,
    { isRepeated, ...options }: RepeatableReadOptions = {},
  ): Promise<Row[]> {
    const task: Task = { type: 'query', sql, params, method: 'all', isRepeated }
    return carryOut(readLaneOf(options), { task, name: 'Query', detail: sql })
  },

  get<Row = Record<string, unknown>>(
    sql: string,
    params?: Params,
    options: ReadOptions = {},
  ): Promise<Row | undefined> {
    const task: Task = { type: 'query', sql, params, method: 'get' }
    return carryOut(readLaneOf(options), { task, name: 'Query', detail: sql })
  },

  run(sql: string, params?: Params): Promise<RunResult> {
    const task: Task = { type: 'query', sql, params, method: 'run' }
    const description = describeWrite('run', sql, 1, params)
    return carryOut(writeLane, { task, name: 'Query', detail: sql, description })
  },

  /**
   * All statements in one transaction: all or nothing. Returns their results in
   * order. One write among them sends the whole batch to the write lane.
   */
  batch<Results extends unknown[] = unknown[]>(
    statements: Statement[],
    options: ReadOptions = {},
  ): Promise<Results> {
    const task: Task = { type: 'batch', statements }
    if (!hasWrite(statements)) return carryOut(readLaneOf(options), { task, name: 'Batch query' })
    const args = statements.map(({ params }) => params)
    const description = describeWrite('batch', statements[0]!.sql, statements.length, args)
    return carryOut(writeLane, { task, name: 'Batch query', description })
  },

  /**
   * One statement for each list of parameters, on the write lane; writes in one
   * transaction. Large batches bring a longer time-out.
   */
  preparedBatch<Result = RunResult>(
    sql: string,
    paramsList: Params[],
    method: Method = 'run',
    timeoutMs = TASK_MS,
  ): Promise<Result[]> {
    const task: Task = { type: 'prepared-batch', sql, paramsList, method }
    const description =
      method === 'run' ? describeWrite('prepared batch', sql, paramsList.length, paramsList) : undefined
    return carryOut(writeLane, { task, name: 'Prepared batch', detail: sql, timeoutMs, description })
  },

  /** One page of a list in the order of the user's language. */
  collatedPage<Row = Record<string, unknown>>(
    request: CollatedPageRequest,
    options: ReadOptions = {},
  ): Promise<Row[]> {
    const task: Task = { type: 'collated-page', request }
    return carryOut(readLaneOf(options), { task, name: 'Collated page', detail: request.keySql })
  },

  /** The contacts that best match what the user typed, best first. */
  rankedContacts<Row = Record<string, unknown>>(
    request: RankedContactsRequest,
    options: ReadOptions = {},
  ): Promise<Row[]> {
    const task: Task = { type: 'ranked-contacts', request }
    return carryOut(readLaneOf(options), { task, name: 'Ranked contacts', detail: request.term })
  },

  /** Writes back what it can without waiting for other connections. */
  walCheckpointPassive(): Promise<CheckpointResult[]> {
    checkpointing ??= writeBackLog().finally(() => {
      checkpointing = null
    })
    return checkpointing
  },

  isInitialized: (): boolean => lanesFromStart.every(lane => lane.thread?.isRunning),
}

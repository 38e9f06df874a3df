import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { workerEntry } from '#main/database/workerEntry.ts'
import { guarded } from '#main/foundation/failures.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import { DEFER_TO_BACKGROUND, failedParse, type ParseTask, type WorkerParse } from './parserMessages.ts'

// A large or malformed message can hold the parser for seconds, so complete messages are parsed in threads.
// A thread is started when a task finds no idle one, and ended when it is stuck, failed or worn.

const POOL_SIZE = Math.max(2, Math.min(6, availableParallelism()))
const MAX_QUEUE_SIZE = 100
/** Frees the memory that the parser holds on to. */
const RECYCLE_AFTER_PARSES = 500
const TASK_TIMEOUT_MS = 10_000
const BACKGROUND_TASK_TIMEOUT_MS = 60_000
const SLOW_PARSE_MS = 5_000

interface Task extends ParseTask, Omit<PromiseWithResolvers<WorkerParse>, 'promise'> {
  timer?: NodeJS.Timeout
}

interface Slot {
  worker: Worker
  task: Task | null
  parseCount: number
}

const slots = new Set<Slot>()
let queue: Task[] = []

/**
 * A parse that failed or ran out of time comes back with `error`; what that means is the caller's decision.
 * Throws when too many tasks wait or the thread dies. Background tasks get six times as long.
 */
export async function parseMailInWorker(
  source: Uint8Array | string,
  uid: number,
  isBackgroundHydration = false,
  isBody = false,
): Promise<WorkerParse> {
  if (queue.length >= MAX_QUEUE_SIZE) throw new Error('Task queue full')
  const { promise, resolve, reject } = Promise.withResolvers<WorkerParse>()
  const bytes = typeof source === 'string' ? Buffer.from(source) : source
  queue.push({
    source: bytes,
    uid,
    enqueuedAt: Date.now(),
    backgroundMode: isBackgroundHydration,
    isBody,
    resolve,
    reject,
  })
  dispatch()
  return promise
}

/** What the list and the search show of a long HTML body, worked out beside the main thread. Null when that failed. */
export async function describeBodyInWorker(
  body: string,
): Promise<{ preview: string; searchText: string } | null> {
  const result = await guarded('[NativePool] A body could not be described:', () =>
    parseMailInWorker(body, 0, true, true),
  )
  return result && !result.error ? { preview: result.html ?? '', searchText: result.text ?? '' } : null
}

/** Answers the waiting background tasks, of every account, with "ACCOUNT_DELETED". */
export function clearBackgroundHydrationQueue(): void {
  const cleared = queue.filter(task => task.backgroundMode)
  queue = queue.filter(task => !task.backgroundMode)
  for (const task of cleared) task.resolve(failedParse(task.uid, 'ACCOUNT_DELETED'))
  if (cleared.length > 0)
    console.info(`[NativePool] Cleared ${cleared.length} queued background hydration tasks`)
}

/** Ends the threads and defers what they had not answered. The next parse starts new ones. */
export async function shutdownPool(): Promise<void> {
  const open = [...queue.splice(0), ...[...slots].flatMap(slot => takeTask(slot) ?? [])]
  for (const task of open) task.resolve(failedParse(task.uid, DEFER_TO_BACKGROUND))
  await Promise.all([...slots].map(retire))
}

function dispatch(): void {
  while (queue.length > 0) {
    const slot = [...slots].find(({ task }) => task === null) ?? startSlot()
    if (slot) {
      run(slot, queue.shift()!)
    } else {
      if (slots.size > 0) return
      for (const task of queue.splice(0)) task.resolve(failedParse(task.uid, 'No workers available'))
    }
  }
}

function startSlot(): Slot | null {
  if (slots.size >= POOL_SIZE) return null
  try {
    const worker = new Worker(workerEntry('./nativeMailparserWorker.ts', import.meta.url))
    const slot: Slot = { worker, task: null, parseCount: 0 }
    worker.on('message', (result: WorkerParse) => handleAnswer(slot, result))
    worker.on('error', error => handleFailure(slot, error))
    worker.on('exit', code =>
      handleFailure(slot, new Error(`Parser thread exited unexpectedly with code ${code}`)),
    )
    worker.unref()
    slots.add(slot)
    return slot
  } catch (error) {
    console.error('[NativePool] Failed to create worker:', error)
    return null
  }
}

function run(slot: Slot, task: Task): void {
  const { uid, enqueuedAt, backgroundMode, isBody } = task
  const timeoutMs = backgroundMode ? BACKGROUND_TASK_TIMEOUT_MS : TASK_TIMEOUT_MS
  slot.task = task
  task.timer = setTimeout(() => {
    console.warn(`[NativePool] Task (uid: ${uid}) timed out after ${timeoutMs}ms, recycling worker`)
    takeTask(slot)?.resolve(failedParse(uid, DEFER_TO_BACKGROUND))
    void retire(slot)
    dispatch()
  }, timeoutMs)
  // A Buffer may be a view of a much larger one, which would be copied whole.
  const source = new Uint8Array(task.source)
  slot.worker.postMessage({ source, uid, enqueuedAt, backgroundMode, isBody } satisfies ParseTask, [
    source.buffer,
  ])
}

function handleAnswer(slot: Slot, result: WorkerParse): void {
  const task = takeTask(slot)
  if (!task) return
  const mail = `uid=${task.uid}, size=${Math.round(task.source.length / 1024)}KB`
  if (result.error) console.warn(`[Worker] Parse failed: ${mail}, error=${result.error}`)
  if ((result.parseTimeMs ?? 0) > SLOW_PARSE_MS) {
    console.warn(`[Worker] Slow parse completed: ${mail}, parseTime=${result.parseTimeMs}ms`)
  }
  for (const part of result.attachments) part.content &&= asBuffer(part.content)
  task.resolve(result)
  // A parse that ran out of time is still going on in its thread.
  if (++slot.parseCount >= RECYCLE_AFTER_PARSES || result.error === DEFER_TO_BACKGROUND) void retire(slot)
  dispatch()
}

function handleFailure(slot: Slot, error: unknown): void {
  if (!slots.has(slot)) return
  console.error('[NativePool] Worker error:', error)
  takeTask(slot)?.reject(error)
  void retire(slot)
  dispatch()
}

function takeTask(slot: Slot): Task | null {
  const { task } = slot
  clearTimeout(task?.timer)
  slot.task = null
  return task
}

async function retire(slot: Slot): Promise<void> {
  slots.delete(slot)
  await slot.worker
    .terminate()
    .catch(error => console.error('[NativePool] Worker could not be terminated:', error))
}

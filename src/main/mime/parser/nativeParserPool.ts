import { availableParallelism } from 'node:os'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { takeTextsOut } from '#main/foundation/textPieces.ts'
import { workerEntry } from '#platform/workerEntry.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import { answerThread, withTexts } from './mainThread.ts'
import {
  DEFER_TO_BACKGROUND,
  OUT_OF_TIME,
  type ParserAnswer,
  type ParserJob,
  type ParserOrder,
  type ParserPiece,
  type ParserResults,
  THREAD_ENDED,
  type ThreadQuestion,
  type WorkerParse,
  type WornAnswer,
} from './parserMessages.ts'

// A large or malformed message can hold the parser for seconds, so complete messages are parsed in threads.
// A thread is started when a task finds no idle one, and ended when it is stuck, failed or worn.

const POOL_SIZE = Math.max(2, Math.min(6, availableParallelism()))
const MAX_QUEUE_SIZE = 100
/** Frees the memory that the parser holds on to. */
const RECYCLE_AFTER_PARSES = 500
const TASK_TIMEOUT_MS = 10_000
const PATIENT_TASK_TIMEOUT_MS = 60_000
/** Signing or opening the largest mail that a server takes, on an old computer. */
const WORK_TIMEOUT_MS = 180_000
/** A busy machine may take long to load a new thread, which is not the fault of its first mail. */
const THREAD_START_MS = 30_000
const SLOW_PARSE_MS = 5_000
/**
 * Of threads that read what strangers send: one that needs more ends alone. Buffers do not count. To encrypt a mail of 150
 * MB takes more than half of it.
 */
export const THREAD_LIMITS = { maxOldGenerationSizeMb: 1024 }

/** No longer copy is made at once: this thread answers every window. */
const PIECE_BYTES = 512 * 1024

interface Task extends ParserOrder, Omit<PromiseWithResolvers<ParserAnswer>, 'promise'> {
  bytes: readonly Uint8Array[]
  uid: number
  timer?: NodeJS.Timeout
}

interface Slot {
  worker: Worker
  task: Task | null
  parseCount: number
}

const slots = new Set<Slot>()
const queue: Task[] = []

/**
 * Throws when too many parses wait or the thread dies. For a patient caller a parse may take six times as long. Works are
 * never refused: a mail that leaves may depend on them.
 */
export function runInThread<Kind extends ParserJob['kind']>(
  job: ParserJob & { kind: Kind },
  bytes: readonly Uint8Array[],
  uid: number,
  isPatient: boolean,
): Promise<ParserAnswer & { result?: ParserResults[Kind] }> {
  if (queue.length >= MAX_QUEUE_SIZE && job.kind !== 'work') throw new Error('Task queue full')
  const { promise, resolve, reject } = Promise.withResolvers<ParserAnswer>()
  queue.push({ job, bytes, uid, enqueuedAt: Date.now(), isPatient, resolve, reject })
  dispatch()
  return promise as Promise<ParserAnswer & { result?: ParserResults[Kind] }>
}

/** A parse that failed or ran out of time comes back with `error`; what that means is the caller's decision. */
export async function parseMailInWorker(
  source: Uint8Array | string,
  uid: number,
  isPatient = false,
): Promise<WorkerParse> {
  const bytes = typeof source === 'string' ? Buffer.from(source) : source
  const { result, ...answer } = await runInThread({ kind: 'message' }, [bytes], uid, isPatient)
  if (!result) return { uid, html: null, text: null, attachments: [], headers: [], ...answer }
  for (const part of result.attachments) part.content &&= asBuffer(part.content)
  return { ...result, uid, ...answer }
}

/** Ends the threads and defers what they had not answered. The next parse starts new ones. */
export async function shutdownPool(): Promise<void> {
  const open = [...queue.splice(0), ...[...slots].flatMap(slot => takeTask(slot) ?? [])]
  for (const task of open)
    task.resolve({ error: task.job.kind === 'work' ? THREAD_ENDED : DEFER_TO_BACKGROUND })
  await Promise.all([...slots].map(retire))
}

function dispatch(): void {
  while (queue.length > 0) {
    const slot = [...slots].find(({ task }) => task === null) ?? startSlot()
    if (slot) {
      run(slot, queue.shift()!)
    } else {
      if (slots.size > 0) return
      for (const task of queue.splice(0)) task.resolve({ error: 'No workers available' })
    }
  }
}

function startSlot(): Slot | null {
  if (slots.size >= POOL_SIZE) return null
  try {
    const worker = new Worker(workerEntry('./nativeMailparserWorker.ts', import.meta.url), {
      resourceLimits: THREAD_LIMITS,
    })
    const slot: Slot = { worker, task: null, parseCount: 0 }
    worker.on('message', async (message: WornAnswer | ThreadQuestion) => {
      if ('question' in message) worker.postMessage(await answerThread(message))
      else handleAnswer(slot, message)
    })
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
  const { uid, isPatient, job } = task
  const usualMs = isPatient ? PATIENT_TASK_TIMEOUT_MS : TASK_TIMEOUT_MS
  const parseMs = job.kind === 'work' ? WORK_TIMEOUT_MS : usualMs
  const timeoutMs = parseMs + (slot.parseCount === 0 ? THREAD_START_MS : 0)
  slot.task = task
  task.timer = setTimeout(() => {
    console.warn(`[NativePool] Task (uid: ${uid}) timed out after ${timeoutMs}ms, recycling worker`)
    const error = job.kind === 'work' ? `${OUT_OF_TIME} ${timeoutMs / 1000} seconds` : DEFER_TO_BACKGROUND
    takeTask(slot)?.resolve({ error })
    void retire(slot)
    dispatch()
  }, timeoutMs)
  handOver(slot.worker, task).catch(error => handleFailure(slot, error))
}

/** Memory that threads share goes over as it is. Another Buffer may be a view of a much larger one, which would be copied whole. */
async function handOver(worker: Worker, { bytes, job, enqueuedAt, isPatient }: Task): Promise<void> {
  for (const [index, whole] of bytes.entries()) {
    if (whole.buffer instanceof SharedArrayBuffer) {
      worker.postMessage({ index, piece: whole } satisfies ParserPiece)
      continue
    }
    for (let at = 0; at === 0 || at < whole.length; at += PIECE_BYTES) {
      if (at > 0) await nextTurn()
      const piece = new Uint8Array(whole.subarray(at, at + PIECE_BYTES))
      worker.postMessage({ index, piece } satisfies ParserPiece, [piece.buffer])
    }
  }
  const texts = takeTextsOut(job)
  let next = texts.next()
  for (; !next.done; next = texts.next()) {
    worker.postMessage(next.value)
    await nextTurn()
  }
  worker.postMessage({ job: next.value as ParserJob, enqueuedAt, isPatient } satisfies ParserOrder)
}

function handleAnswer(slot: Slot, { isWorn, ...answer }: WornAnswer): void {
  const task = takeTask(slot)
  if (!task) return
  const size = task.bytes.reduce((sum, { length }) => sum + length, 0)
  const mail = `uid=${task.uid}, size=${Math.round(size / 1024)}KB`
  if (answer.error) console.warn(`[Worker] Parse failed: ${mail}, error=${answer.error}`)
  if ((answer.parseTimeMs ?? 0) > SLOW_PARSE_MS) {
    console.warn(`[Worker] Slow parse completed: ${mail}, parseTime=${answer.parseTimeMs}ms`)
  }
  task.resolve(task.job.kind === 'work' ? answer : (withTexts(answer) as ParserAnswer))
  // A parse that ran out of time is still going on in its thread.
  if (++slot.parseCount >= RECYCLE_AFTER_PARSES || isWorn || answer.error === DEFER_TO_BACKGROUND)
    void retire(slot)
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

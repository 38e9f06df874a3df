import { Worker } from 'node:worker_threads'
import { workerEntry } from '#platform/workerEntry.ts'
import { noteWorkerWrite } from '../lockTiming.ts'
import { type Message, messagesFor } from './messages.ts'
import type { Reply, Task, WorkerStart } from './tasks.ts'

const SHUTDOWN_MS = 5000

interface PendingTask {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
  description?: string
}

interface TaskOptions {
  timeoutMs: number
  /** What the caller reads when the answer took too long. */
  timeoutMessage: string
  /** Names a write while lock timing is on. */
  description?: string
}

/** A worker thread with a connection of its own. Tasks run one at a time in the order of the calls. */
export class WorkerThread {
  /** Fails when the thread could not open the database. */
  readonly started: Promise<void>
  readonly ended: Promise<void>
  isRunning = false
  /** What its tasks have taken since somebody set it to 0. */
  workedMs = 0
  readonly #worker: Worker
  readonly #tasks = new Map<number, PendingTask>()
  /** What has not been handed over yet, in the order of the calls. */
  readonly #outbox: { id: number; messages: Iterator<Message, void> }[] = []
  #lastId = 0
  #whenIdle: PromiseWithResolvers<void> | null = null

  constructor(label: string, startData: WorkerStart) {
    const worker = new Worker(workerEntry('./dbWorker.ts', import.meta.url), {
      name: label,
      workerData: startData,
      // A task is garbage once it is done; left alone, the heap grows with the length of a sync.
      resourceLimits: { maxYoungGenerationSizeMb: 8 },
    })
    this.#worker = worker
    const started = Promise.withResolvers<void>()
    const ended = Promise.withResolvers<void>()
    this.started = started.promise
    this.ended = ended.promise

    const fail = (error: Error) => {
      started.reject(error)
      for (const id of this.#tasks.keys()) this.#take(id)?.reject(error)
    }
    worker.on('message', (reply: Reply) => {
      if (reply.id !== 0) {
        this.#settle(reply)
      } else if ('error' in reply) {
        console.error(`[${label}] Worker initialization failed:`, reply.error)
        fail(new Error(`Failed to initialize database: ${reply.error}`))
      } else {
        console.log(`[${label}] Worker initialized successfully`)
        // From here on the timers of its tasks keep the process alive, as long as there are any.
        worker.unref()
        this.isRunning = true
        started.resolve()
      }
    })
    worker.on('error', error => {
      console.error(`[${label}] Worker error:`, error)
      fail(error as Error)
    })
    worker.on('exit', code => {
      if (code !== 0) console.error(`[${label}] Worker exited with code ${code}`)
      this.isRunning = false
      fail(new Error(`${label} exited with code ${code}`))
      ended.resolve()
    })
    this.started.catch(() => {})
  }

  /** After a time-out the thread still finishes the task: a write may yet be committed. */
  run(task: Task, { timeoutMs, timeoutMessage, description }: TaskOptions): Promise<unknown> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.#take(id)?.reject(new Error(timeoutMessage)), timeoutMs)
      this.#tasks.set(id, { resolve, reject, timer, description })
      this.#outbox.push({ id, messages: messagesFor({ id, ...task }) })
      if (this.#outbox.length === 1) this.#send()
    })
  }

  /** Lets the event loop turn after each part of a large task, and each piece of a long text. */
  #send(): void {
    while (this.#outbox.length > 0) {
      const { id, messages } = this.#outbox[0]!
      try {
        const { value, done } = messages.next()
        if (!done) this.#worker.postMessage(value)
        if (value?.type === 'part' || value?.type === 'piece') {
          setImmediate(() => this.#send())
          return
        }
      } catch (error) {
        // Values that no thread can take.
        this.#take(id)?.reject(error as Error)
      }
      this.#outbox.shift()
    }
  }

  /** Resolves as soon as every task is done or given up. */
  idle(): Promise<void> {
    if (this.#tasks.size === 0) return Promise.resolve()
    this.#whenIdle ??= Promise.withResolvers()
    return this.#whenIdle.promise
  }

  /** Lets the thread finish its tasks for up to five seconds. Never fails. */
  async stop(): Promise<void> {
    this.#worker.ref()
    try {
      await this.run(
        { type: 'shutdown' },
        { timeoutMs: SHUTDOWN_MS, timeoutMessage: 'The worker did not end in time' },
      )
      await this.ended
    } catch {
      await this.#worker.terminate()
    }
  }

  #settle(reply: Reply): void {
    this.workedMs += reply.ms
    const task = this.#take(reply.id)
    if (!task) return
    if (task.description) noteWorkerWrite(task.description, reply.ms)
    if ('error' in reply) task.reject(new Error(reply.error))
    else task.resolve(reply.result)
  }

  #take(id: number): PendingTask | undefined {
    const task = this.#tasks.get(id)
    clearTimeout(task?.timer)
    this.#tasks.delete(id)
    if (this.#tasks.size === 0) {
      this.#whenIdle?.resolve()
      this.#whenIdle = null
    }
    return task
  }
}

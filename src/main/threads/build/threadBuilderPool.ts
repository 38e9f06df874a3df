import { Worker } from 'node:worker_threads'
import { workerEntry } from '#platform/workerEntry.ts'
import {
  type BuildReply,
  type BuildRequest,
  PROGRESS_DONE,
  PROGRESS_ROUNDS,
  PROGRESS_STEP,
} from './builderMessages.ts'
import type { BuildJob, BuildPlan } from './buildPlan.ts'

type StallReason = 'stalled' | 'hard-limit'

class ThreadBuilderStalledError extends Error {
  override readonly name = 'ThreadBuilderStalledError'
  readonly reason: StallReason
  readonly step: number

  constructor({ mailAccountId, mailCount }: BuildJob, step: number, reason: StallReason, elapsedMs: number) {
    const what = reason === 'stalled' ? 'stopped moving' : 'ran past its time limit'
    super(
      `Thread build for account ${mailAccountId} (${mailCount} mails) ${what} in step ${step} after ${Math.round(elapsedMs / 1000)} s; worker terminated`,
    )
    this.reason = reason
    this.step = step
  }
}

interface Task extends PromiseWithResolvers<BuildPlan> {
  job: BuildJob
}

/**
 * Runs builds on one worker thread, one after the other, so that each is timed from its own start. The sync
 * cycle waits for its builds: one that never ended would stop every later sync, hence the watchdog.
 */
export function createThreadBuilderPool({
  entry = workerEntry('./threadBuilderWorker.ts', import.meta.url),
  stallMs = 60_000,
  hardMs = 900_000,
  checkMs = 5_000,
} = {}) {
  const waiting: Task[] = []
  let running: { task: Task; watchdog: NodeJS.Timeout } | null = null
  let worker: Worker | null = null

  function pump(): void {
    const task = running ? undefined : waiting.shift()
    if (!task) return
    const progress = new Int32Array(new SharedArrayBuffer(3 * Int32Array.BYTES_PER_ELEMENT))
    progress[PROGRESS_STEP] = -1
    running = { task, watchdog: watch(task.job, progress) }
    try {
      worker ??= startWorker()
      worker.ref()
      const packed = [task.job.mails, ...Object.values(task.job.stored)].flat().map(({ buffer }) => buffer)
      worker.postMessage({ job: task.job, progress } satisfies BuildRequest, packed)
    } catch (error) {
      settle(({ reject }) => reject(error))
    }
  }

  function settle(answer: (task: Task) => void): void {
    if (!running) return
    clearInterval(running.watchdog)
    answer(running.task)
    running = null
    worker?.unref()
    pump()
  }

  function startWorker(): Worker {
    // Most of what a build makes is garbage at once; left alone, the heap would grow by hundreds of megabytes first.
    const started = new Worker(entry, { resourceLimits: { maxYoungGenerationSizeMb: 16 } })
    // What a worker says after it was dropped concerns no build any more.
    const lose = (error: unknown) => {
      if (worker !== started) return
      console.error('[ThreadBuilder] Worker error:', error)
      worker = null
      settle(({ reject }) => reject(error))
    }
    started.on('error', lose)
    started.on('exit', code => lose(new Error(`Thread builder worker exited with code ${code}`)))
    started.on('message', (reply: BuildReply) => {
      if (worker !== started) return
      settle(({ resolve, reject }) =>
        'error' in reply ? reject(new Error(reply.error)) : resolve(reply.result),
      )
    })
    return started
  }

  /** Compares the counter between checks, so a pause of the main thread never looks like a stall. */
  function watch(job: BuildJob, progress: Int32Array): NodeJS.Timeout {
    const startedAt = performance.now()
    let seen = { rounds: 0, at: startedAt }
    return setInterval(() => {
      const now = performance.now()
      const rounds = Atomics.load(progress, PROGRESS_ROUNDS)
      if (rounds !== seen.rounds) seen = { rounds, at: now }
      const isOverdue = now - startedAt >= hardMs
      if (!isOverdue && (Atomics.load(progress, PROGRESS_DONE) === 1 || now - seen.at < stallMs)) return
      const step = Atomics.load(progress, PROGRESS_STEP)
      const error = new ThreadBuilderStalledError(
        job,
        step,
        isOverdue ? 'hard-limit' : 'stalled',
        now - startedAt,
      )
      void dropWorker()
      settle(({ reject }) => reject(error))
    }, checkMs).unref()
  }

  async function dropWorker(): Promise<void> {
    const dropped = worker
    worker = null
    await dropped?.terminate()
  }

  return {
    /** Uses the job up: its rows go over to the worker. */
    build(job: BuildJob): Promise<BuildPlan> {
      const task = { job, ...Promise.withResolvers<BuildPlan>() }
      waiting.push(task)
      pump()
      return task.promise
    },

    /** Rejects the running and the waiting builds; a later one starts a fresh worker. */
    shutdown(): Promise<void> {
      const fail = ({ reject }: Task) => reject(new Error('Thread builder shut down'))
      waiting.splice(0).forEach(fail)
      settle(fail)
      return dropWorker()
    },
  }
}

const pool = createThreadBuilderPool()

export function buildThreadsInWorker(job: BuildJob): Promise<BuildPlan> {
  return pool.build(job)
}

export function shutdownThreadBuilder(): Promise<void> {
  return pool.shutdown()
}

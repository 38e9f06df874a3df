import { isMainThread } from 'node:worker_threads'
import { codeOf, errorMessage } from '#main/foundation/failures.ts'
import { withBuffers } from './mainThread.ts'
import type { MessageWork } from './nativeMailparserWorker.ts'
import { runInThread } from './nativeParserPool.ts'
import { OUT_OF_TIME, THREAD_ENDED } from './parserMessages.ts'

/** What reads more than this takes time that the windows would wait. */
export const MAX_BYTES_HERE = 64 * 1024

/**
 * The same function, which runs in a parser thread when the message is long: the main thread answers every window.
 * The thread finds it under its name in a table of its own. What the function needs of the database it must get by
 * `onMainThread`, and what it takes and returns must survive a structured clone.
 */
export function inThreadWhenLong<Source extends Uint8Array, Facts extends unknown[], Result>(
  work: MessageWork,
  here: (source: Source, ...facts: Facts) => Promise<Result> | Result,
): (source: Source, ...facts: Facts) => Promise<Result> {
  return async (source, ...facts) => {
    if (!isMainThread || source.length <= MAX_BYTES_HERE) return here(source, ...facts)
    return callThread<Result>(work, facts, [source])
  }
}

/** The same for what needs a large library, which only the threads load then: loading it holds every window. */
export function inThread<Source extends Uint8Array, Facts extends unknown[], Result>(
  work: MessageWork,
  here: (source: Source, ...facts: Facts) => Promise<Result> | Result,
): (source: Source, ...facts: Facts) => Promise<Result> {
  return async (source, ...facts) =>
    isMainThread ? callThread<Result>(work, facts, [source]) : here(source, ...facts)
}

/** The same for a function that reads its bytes itself, from files: `isLong` tells whether those are many. */
export function inThreadIf<Source, Facts extends unknown[], Result>(
  isLong: (source: Source) => boolean,
  work: MessageWork,
  here: (source: Source, ...facts: Facts) => Promise<Result> | Result,
): (source: Source, ...facts: Facts) => Promise<Result> {
  return async (source, ...facts) =>
    isMainThread && isLong(source) ? callThread<Result>(work, [source, ...facts], []) : here(source, ...facts)
}

/** The app quits, and ended the thread before it was done. Nothing is wrong with what it worked on. */
export function wasThreadEnded(error: unknown): boolean {
  return errorMessage(error) === THREAD_ENDED
}

export function wasOutOfTime(error: unknown): boolean {
  return errorMessage(error).startsWith(OUT_OF_TIME)
}

/** The thread ended because this message needs more memory than any should. It would again. */
export function wasOutOfMemory(error: unknown): boolean {
  return codeOf(error) === 'ERR_WORKER_OUT_OF_MEMORY'
}

async function callThread<Result>(
  work: MessageWork,
  facts: readonly unknown[],
  bytes: readonly Uint8Array[],
): Promise<Result> {
  const { result, error } = await runInThread({ kind: 'work', work, facts }, bytes, 0, true)
  if (error !== undefined) throw new Error(error)
  return withBuffers(result) as Result
}

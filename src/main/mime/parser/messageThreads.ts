import { isMainThread } from 'node:worker_threads'
import { withBuffers } from './mainThread.ts'
import { runInThread } from './nativeParserPool.ts'
import type { MessageWork } from './parserMessages.ts'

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
    const { result, error } = await runInThread({ kind: 'work', work, facts }, [source], 0, true)
    if (error !== undefined) throw new Error(error)
    return withBuffers(result) as Result
  }
}

/*
 * Answers each build request with a plan or an error text, while counting rounds in shared memory
 * that the pool's watchdog reads.
 */
import { parentPort } from 'node:worker_threads'
import { errorMessage } from '#main/foundation/failures.ts'
import { releaseGarbage } from '#main/runtime/heapGrowth.ts'
import {
  type BuildReply,
  type BuildRequest,
  LARGE_BUILD_MAILS,
  PROGRESS_DONE,
  PROGRESS_ROUNDS,
  PROGRESS_STEP,
} from './builderMessages.ts'
import { planBuild } from './buildPlan.ts'

parentPort?.on('message', (request: BuildRequest) => {
  const reply = build(request)
  // Set before the reply goes out, so that the quiet after the last round does not count as a
  // stall.
  Atomics.store(request.progress, PROGRESS_DONE, 1)
  parentPort?.postMessage(reply)
  if (request.job.mailCount >= LARGE_BUILD_MAILS) setImmediate(releaseGarbage)
})

function build({ job, progress }: BuildRequest): BuildReply {
  const tick = (step: number) => {
    Atomics.add(progress, PROGRESS_ROUNDS, 1)
    progress[PROGRESS_STEP] = step
  }
  try {
    return { result: planBuild(job, tick) }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

import {
  type BuildInput,
  type BuildMail,
  type BuildResult,
  buildThreads,
  type ThreadNode,
} from './buildThreads.ts'
import type { Tick } from './containers.ts'
import { packChunks, type StoredThread, threadWrites } from './threadDiff.ts'

// All the work of a build that grows with the account, for the worker. Rows and statements pass through the main
// thread as a few long JSON texts: copying them as objects would stop every window for a second.

/** Short transactions let arriving mail and the user's actions through. */
const WRITES_IN_CHUNK = 500

/** JSON lists of rows, in no order. As bytes, which can be handed to the worker without a copy. */
export type PackedRows = Uint8Array<ArrayBuffer>[]

export interface BuildJob extends Omit<BuildInput, 'mails'> {
  mailCount: number
  mails: PackedRows
  stored: { threads: PackedRows; nodes: PackedRows; threadsOfMails: PackedRows }
  now: number
}

export interface BuildPlan {
  /** What must be written, in this order; see `statementsOfChunk`. */
  chunks: string[]
  /** Threads that need a new count afterwards. */
  toSettle: string[]
  stats: BuildResult['stats'] & { totalThreads: number }
}

/** Empties the list, so that the bytes are let go as soon as they are read. */
function unpack<Row>(packed: PackedRows): Row[] {
  return packed.splice(0).flatMap(list => JSON.parse(new TextDecoder().decode(list)))
}

/** On its own, so that the mails are garbage while the writes are planned. */
function threadsOf(job: BuildJob, tick: Tick): BuildResult {
  const mails = unpack<BuildMail>(job.mails).sort((a, b) => Number(b.date) - Number(a.date) || a.pid - b.pid)
  return buildThreads({ ...job, mails }, tick)
}

/** Uses the job up. */
export function planBuild(job: BuildJob, tick: Tick): BuildPlan {
  const built = threadsOf(job, tick)
  const threadsOfMails = unpack<{ pid: number; thread_id: string | null }>(job.stored.threadsOfMails)
  const stored = {
    threads: new Map(unpack<StoredThread>(job.stored.threads).map(thread => [thread.thread_id, thread])),
    nodesOfThread: Map.groupBy(
      unpack<ThreadNode & { thread_id: string }>(job.stored.nodes),
      node => node.thread_id,
    ),
    threadOfPid: new Map(threadsOfMails.map(mail => [mail.pid, mail.thread_id])),
  }
  const toSettle = new Set<string>()
  const writes = threadWrites(built, { accountId: job.mailAccountId, now: job.now, stored, toSettle })
  return {
    chunks: packChunks(writes, WRITES_IN_CHUNK),
    toSettle: [...toSettle],
    stats: { ...built.stats, totalThreads: built.threads.length },
  }
}

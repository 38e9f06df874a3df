import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { usablePids } from './payloads.ts'

// Orders the three who may send something for the same mails at once. A move waits for the user's flag writes,
// for a bounded time. A write never waits: it queues its change behind a running move. The queue waits for both.

const MOVE_WAITS_FOR_WRITES_MS = 20_000
/** No answer of a server is on its way for longer. */
const REMEMBERED_MS = 15 * 60_000

interface UserFlagWrite {
  /** Call it before anything is written for these mails. */
  add(pids: Iterable<number>): void
  /** The mails that a move went ahead with; the writer queues its change for them again. */
  overtaken(): Set<number>
  /** The writer must call it whatever happens. */
  end(): void
}

/** What the user says of a mail with one word. */
export type FlagFamily = 'seen' | 'flag'

interface OpenWrite {
  family?: FlagFamily
  pids: Set<number>
  overtaken: Set<number>
  ended: Promise<void>
}

const writes = new Set<OpenWrite>()
/** By pid, when its last write ended; the latest come last. */
const ended = new Map<number, number>()
/** The same for the user's word alone. */
const saidOf: Record<FlagFamily, Map<number, number>> = { seen: new Map(), flag: new Map() }
const moves = new Set<Set<number>>()
let isRunWanted = false
let runQueue: (() => unknown) | undefined

export function openUserFlagWrite(family?: FlagFamily): UserFlagWrite {
  const { promise, resolve } = Promise.withResolvers<void>()
  const write: OpenWrite = { family, pids: new Set(), overtaken: new Set(), ended: promise }
  writes.add(write)
  return {
    add(pids) {
      for (const pid of usablePids(pids)) write.pids.add(pid)
    },
    overtaken: () => write.overtaken,
    end() {
      resolve()
      if (!writes.delete(write)) return
      noteFlagsWritten(write.pids)
      if (family) note(saidOf[family], write.pids)
      runQueueIfWanted()
    },
  }
}

/** The server has the flags that the rows have. */
export function noteFlagsWritten(pids: Iterable<number>): void {
  note(ended, pids)
}

function note(moments: Map<number, number>, pids: Iterable<number>): void {
  const now = performance.now()
  for (const [pid, moment] of moments) {
    if (now - moment < REMEMBERED_MS) break
    moments.delete(pid)
  }
  for (const pid of pids) {
    moments.delete(pid)
    moments.set(pid, now)
  }
}

/** Whether the user has said this of the mail lately, or is saying it. */
export function userHasSaid(family: FlagFamily, pid: number): boolean {
  return saidOf[family].has(pid) || [...writes].some(write => write.family === family && write.pids.has(pid))
}

/** The mails whose flags the user has changed since, or is changing: an answer to a question from then is old. */
export function pidsWrittenSince(moment: number): Set<number> {
  const pids = new Set([...writes].flatMap(write => [...write.pids]))
  for (const [pid, endedAt] of ended) if (endedAt >= moment) pids.add(pid)
  return pids
}

/** The same for one mail. */
export function wasWrittenSince(pid: number, moment: number): boolean {
  return (ended.get(pid) ?? -1) >= moment || userFlagWriteTouches([pid])
}

/**
 * Waits for the open writes of these mails, then counts them as moving until `end`. Call it before taking an IMAP
 * connection: a write may need one to finish.
 */
export async function beginOnlineMove(
  pids: Iterable<number>,
  waitMs = MOVE_WAITS_FOR_WRITES_MS,
): Promise<{ end(): void }> {
  const move = new Set(usablePids(pids))
  const deadline = performance.now() + waitMs
  for (let open = writesOf(move); open.length > 0; open = writesOf(move)) {
    const allEnded = Promise.all(open.map(write => write.ended))
    if (await withTimeout(allEnded, Math.max(0, deadline - performance.now()), () => false)) continue
    for (const write of writesOf(move))
      for (const pid of write.pids.intersection(move)) write.overtaken.add(pid)
    console.warn(
      `[UserFlagWrites] a move of ${move.size} mail(s) waited ${waitMs} ms for their flag writes and goes ahead`,
    )
    break
  }
  moves.add(move)
  return {
    end() {
      if (moves.delete(move)) runQueueIfWanted()
    },
  }
}

function writesOf(pids: ReadonlySet<number>): OpenWrite[] {
  return [...writes].filter(write => !write.pids.isDisjointFrom(pids))
}

export function userFlagWriteTouches(pids: Iterable<number>): boolean {
  return writesOf(new Set(pids)).length > 0
}

export function onlineMoveTouches(pids: Iterable<number>): boolean {
  return pidsInOnlineMoves(pids).size > 0
}

export function pidsInOnlineMoves(pids: Iterable<number>): Set<number> {
  const running = [...moves]
  return new Set([...pids].filter(pid => running.some(move => move.has(pid))))
}

/** The queue runs as soon as the next write or move ends. */
export function requestQueueRunAfterUserWrite(): void {
  isRunWanted = true
}

export function setUserFlagWriteQueueRunner(runner: () => unknown): void {
  runQueue = runner
}

function runQueueIfWanted(): void {
  if (!isRunWanted) return
  isRunWanted = false
  guarded('[OfflineQueue] run after a user write failed:', () => runQueue?.())
}

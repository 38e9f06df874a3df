import { app } from '#platform/app.ts'

/**
 * Where the process stands on its way out. It only moves forward; whoever moves
 * it from "running" owns the teardown, so two ways out never run at once.
 */
type ExitPhase = 'running' | 'tearing-down' | 'done'

let exitPhase: ExitPhase = 'running'

export function getExitPhase(): ExitPhase {
  return exitPhase
}

export function isLeaving(): boolean {
  return exitPhase !== 'running'
}

/** True for the one caller that may tear the app down. */
export function beginTeardown(): boolean {
  if (exitPhase !== 'running') return false
  exitPhase = 'tearing-down'
  app.refuseStarts()
  return true
}

export function finishTeardown(): void {
  exitPhase = 'done'
}

const work = new Set<Promise<unknown>>()

/** For what still writes to the database when it ends, such as a draft that goes with its sent mail: the teardown waits a moment for it. */
export function finishBeforeExit<T>(running: Promise<T>): Promise<T> {
  work.add(running)
  return running.finally(() => work.delete(running))
}

export async function workBeforeExitEnded(): Promise<void> {
  while (work.size > 0) await Promise.allSettled(work)
}

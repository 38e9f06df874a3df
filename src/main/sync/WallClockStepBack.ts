import { performance } from 'node:perf_hooks'
import { type PeriodicTask, runEvery } from '#main/runtime/runEvery.ts'

/**
 * Waits that outlive a timer are stored as wall-clock moments. When the system
 * clock is set back, each of them lies the size of the step too far away; the
 * watch notices the step and its listeners pull their own moments back. A step
 * forward, or a sleep, only ends a wait early and is not reported.
 */

const CHECK_INTERVAL_MS = 15_000
const STEP_BACK_THRESHOLD_MS = 60_000

const listeners = new Set<(stepMs: number) => void>()

/** Each call returns the size of a step back since the last one, or null. */
export function createStepBackDetector(
  readWallClock: () => number,
  readMonotonic: () => number,
): () => number | null {
  let wall = readWallClock()
  let monotonic = readMonotonic()
  return () => {
    const wallNow = readWallClock()
    const monotonicNow = readMonotonic()
    const drift = wallNow - wall - (monotonicNow - monotonic)
    wall = wallNow
    monotonic = monotonicNow
    return -drift > STEP_BACK_THRESHOLD_MS ? Math.round(-drift) : null
  }
}

export function onWallClockStepBack(listener: (stepMs: number) => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function notifyWallClockStepBack(stepMs: number): void {
  console.warn(`[clock] system clock set back by ${Math.round(stepMs / 1000)} s; pulling pending waits back`)
  for (const listener of listeners) {
    try {
      listener(stepMs)
    } catch (error) {
      console.error('[clock] step-back listener failed:', error)
    }
  }
}

export function startWallClockWatch(): PeriodicTask {
  const look = createStepBackDetector(Date.now, () => performance.now())
  return runEvery(CHECK_INTERVAL_MS, 'wall clock watch', () => {
    const stepMs = look()
    if (stepMs !== null) notifyWallClockStepBack(stepMs)
  })
}

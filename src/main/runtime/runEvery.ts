import { guarded } from '#main/foundation/failures.ts'

/** A periodic job that runs until it is stopped. */
export interface PeriodicTask {
  stop(): void
}

/**
 * Runs a job every `intervalMs`, the first time one interval from now. Runs may
 * overlap: one that hangs never holds back the next, and a failing one is logged.
 */
export function runEvery(intervalMs: number, label: string, job: () => unknown): PeriodicTask {
  const timer = setInterval(() => guarded(`[periodic] ${label} failed:`, job), intervalMs)
  return { stop: () => clearInterval(timer) }
}

const tracked: PeriodicTask[] = []

/** Registers a job for shut-down, which stops them all. */
export function trackCron<T extends PeriodicTask | null | undefined>(task: T): T {
  if (task) tracked.push(task)
  return task
}

/** Stops every tracked job, the last registered first. */
export function stopTrackedJobs(): void {
  for (const task of tracked.splice(0).reverse())
    guarded('[periodic] a job could not be stopped:', () => task.stop())
}

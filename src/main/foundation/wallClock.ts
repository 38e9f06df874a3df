/**
 * Ages and deadlines on the wall clock. When the clock is set back, moments
 * recorded before lie in the future; both functions count them as long past,
 * so no cache entry, throttle or wait outlives the step.
 */

/** Milliseconds since `moment`; infinite for a moment in the future. */
export function wallAgeMs(moment: number, now: number = Date.now()): number {
  return moment > now ? Number.POSITIVE_INFINITY : now - moment
}

/** Whether a deadline that was set as "then + `timeToLive`" is over. */
export function deadlinePassed(deadline: number, timeToLive: number, now: number = Date.now()): boolean {
  return deadline <= now || deadline - now > timeToLive
}

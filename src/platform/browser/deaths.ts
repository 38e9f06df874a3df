const MAX_DEATHS = 3
const WITHIN_MS = 60_000

let deaths: { cause: object; time: number }[] = []

/** Tells when pages or their browser end so often that starting them again is no use. */
export function diedTooOften(cause: object): boolean {
  const now = performance.now()
  deaths = deaths.filter(({ time }) => now - time < WITHIN_MS)
  if (!deaths.some(death => death.cause === cause)) deaths.push({ cause, time: now })
  return deaths.length > MAX_DEATHS
}

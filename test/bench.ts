const ROUNDS = 15

type Work = () => unknown

/**
 * Measures both works in turns and compares their medians, so that a slow machine
 * or a busy moment weighs on both alike. Over the bound, the process ends as failed.
 */
export async function ratio(
  name: string,
  measured: Work,
  against: Work,
  atMost: number,
  rounds = ROUNDS,
): Promise<void> {
  await measured()
  await against()
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    times[0].push(await timeOf(measured))
    times[1].push(await timeOf(against))
  }
  reportRatio(name, median(times[0]), median(times[1]), atMost)
}

/** For works that measure themselves; both in milliseconds, unless `show` writes another unit. */
export function reportRatio(
  name: string,
  measured: number,
  against: number,
  atMost: number,
  show = format,
): void {
  const times = measured / against
  const isKept = times <= atMost
  if (!isKept) process.exitCode = 1
  const figures = `${times.toFixed(2)} times, at most ${atMost} (${show(measured)} against ${show(against)})`
  console.log(`${isKept ? '✔' : '✖'} ${name}: ${figures}`)
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
}

/** In milliseconds. */
export async function timeOf(work: Work): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

function format(ms: number): string {
  return ms < 1 ? `${(ms * 1000).toFixed(1)} µs` : `${ms.toFixed(1)} ms`
}

import { Session } from 'node:inspector'
import { setFlagsFromString } from 'node:v8'

const GROWTH_PERCENT = 50

/**
 * On a machine with much memory the engine lets a heap grow to four times what is alive before it
 * collects. In a long sync that is hundreds of megabytes of garbage. Holds for the workers too.
 */
export function limitHeapGrowth(): void {
  setFlagsFromString(`--heap-growing-percent=${GROWTH_PERCENT}`)
  // `script/start` bounds the young generation of the main thread; the workers are to keep their own bounds.
  setFlagsFromString('--max-semi-space-size=0')
}

/** For a worker that goes idle after large work: the engine would keep its garbage for many seconds. */
export function releaseGarbage(): void {
  const session = new Session()
  session.connect()
  session.post('HeapProfiler.collectGarbage', () => setImmediate(() => session.disconnect()))
}

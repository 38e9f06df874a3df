import { setFlagsFromString } from 'node:v8'

const GROWTH_PERCENT = 50

/**
 * On a machine with much memory the engine lets a heap grow to four times what is alive before it
 * collects. In a long sync that is hundreds of megabytes of garbage. Holds for the workers too.
 */
export function limitHeapGrowth(): void {
  setFlagsFromString(`--heap-growing-percent=${GROWTH_PERCENT}`)
}

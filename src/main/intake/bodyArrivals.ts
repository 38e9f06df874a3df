import { guarded } from '#main/foundation/failures.ts'

let listener: (() => void) | null = null

/** There is one listener: the rules that wait for a missing body. */
export function onBodyArrivals(next: () => void): void {
  listener = next
}

/** To be called after every write of bodies. Never throws. */
export function noteBodyArrivals(): void {
  guarded('[body-arrivals] listener failed:', () => listener?.())
}

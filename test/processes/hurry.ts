import { syncBuiltinESMExports } from 'node:module'
import { mock } from 'node:test'
import timers from 'node:timers/promises'

/** From now on nothing in this process waits longer than that before it tries again. */
export function hurry(limitMs: number): void {
  const { setTimeout: wait } = timers
  mock.method(timers, 'setTimeout', (ms: number, ...rest: []) => wait(Math.min(ms, limitMs), ...rest))
  syncBuiltinESMExports()
}

import type { Unsubscribe } from './calls.ts'

type Subscribe<Payload extends unknown[]> = (callback: (...payload: Payload) => void) => Unsubscribe

/**
 * For what a window was opened with, which may come before its page has loaded the code
 * that asks for it. The latest such payload is kept for the first callback.
 */
export function keepingEarlyPayload<Payload>(subscribe: Subscribe<[Payload]>): Subscribe<[Payload]> {
  let early: Payload | undefined
  const stopKeeping = subscribe(payload => {
    early = payload
  })
  return callback => {
    stopKeeping()
    const kept = early
    early = undefined
    if (!kept) return subscribe(callback)
    queueMicrotask(() => callback(kept))
    return () => {}
  }
}

/** Kinds of subscription that several groups build on a direct one. */

import type { Unsubscribe } from './subscriptions.ts'

type Subscribe<Payload extends unknown[]> = (callback: (...payload: Payload) => void) => Unsubscribe

const nothing = () => {}

/** What a callback throws is logged under the method's name. */
export function loggingErrors<Payload extends unknown[]>(
  method: string,
  subscribe: Subscribe<Payload>,
): Subscribe<Payload> {
  const log = (error: unknown) => console.error(`${method} listener error:`, error)
  return callback => (typeof callback === 'function' ? subscribe(catching(callback, log)) : nothing)
}

export function ignoringErrors<Payload extends unknown[]>(subscribe: Subscribe<Payload>): Subscribe<Payload> {
  return callback => subscribe(catching(callback, nothing))
}

function catching<Payload extends unknown[]>(
  callback: (...payload: Payload) => void,
  onError: (error: unknown) => void,
) {
  return (...payload: Payload) => {
    try {
      callback(...payload)
    } catch (error) {
      onError(error)
    }
  }
}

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
    return nothing
  }
}

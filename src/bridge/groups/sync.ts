/*
 * Allows the channels for backoff and network state and returns an empty object, as it adds no
 * methods.
 */
import type { Calls } from '../calls.ts'

export function syncBridge({ allow }: Calls) {
  allow(
    'backoff:clear',
    'backoff:clear-all',
    'backoff:get-all-states',
    'backoff:get-remaining-ms',
    'backoff:get-state',
    'backoff:is-in-backoff',
    'network:check-now',
    'network:status',
    'network:status-changed',
  )
  return {}
}

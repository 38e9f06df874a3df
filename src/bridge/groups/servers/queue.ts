/*
 * Allows the offline queue's channels; callers use them by channel name, as no methods are
 * returned.
 */
import type { Calls } from '../../calls.ts'

export function queueBridge({ allow }: Calls) {
  allow(
    'offline-queue:status',
    'offline-queue:retry',
    'offline-queue:retry-all',
    'offline-queue:discard',
    'offline-queue:withdraw-moves',
    'offline-queue:changed',
  )
  return {}
}

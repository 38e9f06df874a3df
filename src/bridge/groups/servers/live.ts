/*
 * Allows channels for live connection state and mail events, without adding methods.
 */
import type { Calls } from '../../calls.ts'

export function liveBridge({ allow }: Calls) {
  allow(
    'clear-selected-mail',
    'live-sync:get-connection-statuses',
    'live-sync:connection-status',
    'read-receipt-received',
  )
  return {}
}

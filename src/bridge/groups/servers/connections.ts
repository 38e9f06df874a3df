/*
 * Allows the quota and sign-in-pause channels; it adds no methods, hence the empty object.
 */
import type { Calls } from '../../calls.ts'

export function connectionsBridge({ allow }: Calls) {
  allow(
    'quota:fetch-for-account',
    'quota:get-all-statuses',
    'quota:status',
    'mail-account:sign-in-pauses-changed',
  )
  return {}
}

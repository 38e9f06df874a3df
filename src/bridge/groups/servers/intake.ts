/*
 * Allows the hydration and note-update channels and offers one request, setMailNote.
 */
import type { Calls } from '../../calls.ts'

export function intakeBridge({ request, allow }: Calls) {
  allow('hydration:get-status', 'hydration:repair-bodies', 'mail-note-updated')
  return { emailAPI: { setMailNote: request('mail:set-note') } }
}

import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { onSignInPausesChanged, signInPauseCauses } from './AccountSignInGate.ts'

let started = false
let pending = false

/**
 * Tells every window which accounts are paused whenever that changes. All changes made in one
 * turn of the event loop arrive as one event.
 */
export function startSignInPauseBroadcast(): void {
  if (started) return
  started = true
  onSignInPausesChanged(() => {
    if (pending) return
    pending = true
    setTimeout(() => {
      pending = false
      try {
        broadcast('mail-account:sign-in-pauses-changed', signInPauseCauses())
      } catch (error) {
        console.error('[sign-in-pauses] broadcast failed:', error)
      }
    }, 0)
  })
}

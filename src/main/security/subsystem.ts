/*
 * Joins the handlers of the security parts into one table of requests, beside the one message that
 * records activity. The parts called as functions set up their state at this moment, while the
 * others are ready-made tables.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import { recordAppActivity } from './AppLockMain.ts'
import type { SecurityRequests } from './channels.ts'
import { eulaRequests } from './EulaAcceptance.ts'
import { lockRequests } from './lockRequests.ts'
import { masterPasswordRequests } from './masterPassword/masterPasswordRequests.ts'
import { recoveryKeyRequests } from './recoveryKey/recoveryKeyRequests.ts'
import { remotePictureRequests } from './remotePictures.ts'
import { sandboxRequests } from './SandboxState.ts'
import { setupRequests } from './setup/setupRequests.ts'

/** Call it once: some handlers keep what they found at the start, and the count of wrong passwords. */
export function securitySubsystem(): Subsystem<SecurityRequests> {
  // On equal names a later spread would silently replace an earlier handler, so names must differ
  // across parts.
  return {
    requests: {
      ...sandboxRequests(),
      ...setupRequests(),
      ...masterPasswordRequests(),
      ...recoveryKeyRequests,
      ...lockRequests,
      ...eulaRequests,
      ...remotePictureRequests,
    },
    messages: { 'security:activity': recordAppActivity },
  }
}

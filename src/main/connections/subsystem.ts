/*
 * Ties the connection code into the app: joining hands out the closed-connection test, starts the
 * IMAP pool and wires up the sign-in pauses, while quota requests and backward clock steps get
 * their handlers here.
 */
import { provideConnectionClosedTest } from '#main/foundation/flags/imapFlagColors.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { announceSignInPauses, onSignInPausesChanged, pullSignInRetriesBack } from './AccountSignInGate.ts'
import type { ConnectionRequests } from './channels.ts'
import { quotaRequests } from './ImapQuota.ts'
import { isImapConnectionClosed } from './imapErrors.ts'
import { endIdleOnDemandClient } from './onDemandConnection.ts'
import { provideWaitingConnections, startImapPool } from './useImapflow.ts'

export const connectionsSubsystem: Subsystem<ConnectionRequests> = {
  requests: quotaRequests,
  join() {
    provideConnectionClosedTest(isImapConnectionClosed)
    startImapPool()
    // It returns false while a lease is open, so a body fetch under way keeps its connection.
    provideWaitingConnections(endIdleOnDemandClient)
    onSignInPausesChanged(announceSignInPauses)
  },
  onClockStepBack: pullSignInRetriesBack,
}

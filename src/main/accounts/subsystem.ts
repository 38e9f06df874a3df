/*
 * Merges the request maps of accounts, credentials, server lookup, browser sign-in and
 * conferencing into one subsystem object, which also carries the join hook and the reaction to a
 * clock that was set back.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import { provideAccountsToConnections } from './accountConnections.ts'
import { accountRequests, accountSwitchRequests, connectionTestRequests } from './accountRequests.ts'
import { autodiscoverRequests } from './autodiscover/Autodiscover.ts'
import { serverLookupRequests } from './autodiscover/serverLookups.ts'
import type { AccountRequests } from './channels.ts'
import { conferencingConnectRequests } from './conferencing/ConferencingConnect.ts'
import { conferencingRequests, pullConferencingTokenExpiriesBack } from './conferencing/IntegrationDAO.ts'
import { credentialsRequests } from './credentialsRequests.ts'
import { googleSignInRequests } from './oauth/OAuthGoogle.ts'
import { microsoftSignInRequests } from './oauth/OAuthMicrosoft.ts'
import { refreshTokensAfterClockStepBack } from './oauth/tokenRefresh.ts'

/**
 * The maps are spread in order, so a request name found in two of them is answered by the later
 * one.
 */
export const accountsSubsystem: Subsystem<AccountRequests> = {
  requests: {
    ...accountRequests,
    ...accountSwitchRequests,
    ...connectionTestRequests,
    ...credentialsRequests,
    ...autodiscoverRequests,
    ...serverLookupRequests,
    ...googleSignInRequests,
    ...microsoftSignInRequests,
    ...conferencingRequests,
    ...conferencingConnectRequests,
  },
  join: provideAccountsToConnections,
  // An expiry kept as wall-clock time seems further off after such a step: with 30 minutes left
  // and a step of an hour, 90 appear to remain.
  onClockStepBack(stepMs) {
    pullConferencingTokenExpiriesBack(stepMs)
    refreshTokensAfterClockStepBack()
  },
}

import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import type { CertificateProblem } from '#main/connections/trust/TlsVerificationError.ts'

/** How the connection that waits for an account's new mail is doing. */
export interface ConnectionStatus {
  accountId: number
  status: 'connected' | 'error'
  error?: string
  /** The server's own words; without them nobody answered. */
  refusal?: string
  signInCause?: SignInPauseCause
  certificateProblem?: CertificateProblem
  /** For which servers it is, if not for the account's. */
  certificateNames?: string[]
}

export interface LiveRequests {
  'live-sync:get-connection-statuses': () => ConnectionStatus[]
}

export interface LiveEvents {
  'live-sync:connection-status': (status: ConnectionStatus) => void
  /** A mail was deleted elsewhere: the window lets go of the selected one if that is gone. */
  'clear-selected-mail': () => void
  'read-receipt-received': (receipt: {
    originalMessageId: string
    mailAccountId: number
    readAt: number
    readBy: string | null
  }) => void
}

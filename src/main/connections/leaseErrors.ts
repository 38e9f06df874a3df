import { codeOf } from '#main/foundation/failures.ts'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import type { SignInPauseCause } from './AccountSignInGate.ts'
import { accountServices } from './accountServices.ts'
import { fieldsOf } from './errorFields.ts'
import { isCredentialRejection } from './imapErrors.ts'
import { isCertificateRejectedError } from './trust/TlsVerificationError.ts'

/**
 * Why a lease gave no client. Only "connect-failed" clears up by itself: that work is queued and
 * tried again. Everything else is reported, since retrying changes nothing.
 */
export type LeaseFailureReason =
  | 'invalid-account-id'
  /** Nothing is stored to sign in with, as after a backup was restored on another computer. */
  | 'no-credentials'
  /** An OAuth account with neither a token nor a password. */
  | 'no-auth-material'
  | SignInPauseCause
  | 'bridge-host-not-loopback'
  | 'bridge-cert-changed'
  | 'connect-failed'

const AUTH_REASONS: ReadonlySet<string> = new Set<LeaseFailureReason>(['auth-rejected', 'reauth-required'])

const PERMANENT_REASONS: ReadonlySet<string> = new Set<LeaseFailureReason>([
  'invalid-account-id',
  'no-credentials',
  'no-auth-material',
  'auth-rejected',
  'reauth-required',
  'bridge-host-not-loopback',
  'bridge-cert-changed',
])

/** The server was out of reach. Carries the underlying error's code, by which it counts as a network failure. */
export class ImapConnectUnavailableError extends Error {
  override readonly name = 'ImapConnectUnavailableError'
  readonly reason = 'connect-failed'
  declare readonly code?: string

  constructor(accountId: number, original?: unknown) {
    const code = codeOf(original).trim()
    super(
      code
        ? `imap lease failed for account ${accountId}: ${code}`
        : `network error while reaching the mail server for account ${accountId}`,
      original === undefined ? undefined : { cause: original },
    )
    if (code) this.code = code
  }
}

/** The account cannot connect until the user changes something. Has no `code`: that would make it a network failure. */
export class ImapAccountUnusableError extends Error {
  override readonly name = 'ImapAccountUnusableError'
  readonly reason: string
  /** In a move between accounts this may be the target. */
  readonly accountId: number

  constructor(accountId: number, reason: string) {
    super(`imap account not usable: ${accountId} (${reason})`)
    this.reason = reason
    this.accountId = accountId
  }
}

/** The sign-in was refused, or has to be repeated by the user. Has no `code` either. */
export class ImapAuthRejectedError extends Error {
  override readonly name = 'ImapAuthRejectedError'
  readonly reason: string

  constructor(accountId: number, reason: string, original?: unknown) {
    super(
      `imap account rejected credentials: ${accountId} (${reason})`,
      original === undefined ? undefined : { cause: original },
    )
    this.reason = reason
  }
}

/** The error for a lease result without a client; the one place that maps a reason to its class. */
export function leaseFailureToError(accountId: number, reason: string, original?: unknown): Error {
  if (AUTH_REASONS.has(reason)) return new ImapAuthRejectedError(accountId, reason, original)
  if (PERMANENT_REASONS.has(reason)) return new ImapAccountUnusableError(accountId, reason)
  return new ImapConnectUnavailableError(accountId, original)
}

export function isPermanentLeaseFailure(reason: string): boolean {
  return PERMANENT_REASONS.has(reason)
}

export type BridgeTrustProblem = 'cert-changed' | 'host-not-loopback'

export function bridgeTrustProblemOf(error: unknown): BridgeTrustProblem | undefined {
  const { reason } = fieldsOf(error)
  if (reason === 'bridge-cert-changed') return 'cert-changed'
  return reason === 'bridge-host-not-loopback' ? 'host-not-loopback' : undefined
}

export function isMissingCredentialsFailure(error: unknown): boolean {
  return fieldsOf(error).reason === 'no-credentials'
}

export function isReauthRequiredFailure(error: unknown): boolean {
  const { reason, signInGateCause } = fieldsOf(error)
  return reason === 'reauth-required' || signInGateCause === 'reauth-required'
}

/**
 * The sign-in reason behind a failed connect. A login refused for the moment has none: the
 * credentials are fine, and it counts as a server out of reach.
 */
export function authCauseOf(error: unknown): SignInPauseCause | undefined {
  const { signInGateCause } = fieldsOf(error)
  if (signInGateCause) return signInGateCause as SignInPauseCause
  return isCredentialRejection(error) ? 'auth-rejected' : undefined
}

export function connectFailureReason(accountId: number, error: unknown): LeaseFailureReason {
  const authCause = authCauseOf(error)
  if (authCause) return authCause
  return isChangedBridgeCertificate(accountId, error) ? 'bridge-cert-changed' : 'connect-failed'
}

/** Whether a refused certificate means that a pinned local bridge changed its own. */
function isChangedBridgeCertificate(accountId: number, error: unknown): boolean {
  if (!isCertificateRejectedError(error)) return false
  try {
    const credentials = accountServices().getStoredCredentialsForMailAccount(accountId)
    return Boolean(
      credentials?.bridge_cert_pem && isLocalProtonBridge(credentials.provider, credentials.incoming_server),
    )
  } catch {
    return false
  }
}

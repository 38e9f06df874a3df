/*
 * Runs the browser sign-in at Microsoft, one at a time, and lets it be cancelled. The running
 * sign-in is held in `pendingMicrosoftOAuth`: it is set once the listener is open and cleared when
 * the outcome is in. Cancelling ends the loopback sign-in with a `SignInCancelled`, which
 * `runMicrosoftOAuthFlow` recognises and reports apart from failures.
 */
import { randomBytes } from 'node:crypto'
import type { Handlers } from '#main/runtime/requests.ts'
import type { MicrosoftSignInRequest, MicrosoftSignInResult } from '../channels.ts'
import { type LoopbackProvider, signInOverLoopback } from './loopbackSignIn.ts'
import { exchangeCodeForToken, MICROSOFT_MAIL_SCOPES, microsoftAuthorizeUrl } from './MicrosoftOAuthShared.ts'

interface PendingSignIn {
  flowId: string
  cancel(reason: string): void
}

/** The one sign-in that runs; a new one ends it. */
let pendingMicrosoftOAuth: PendingSignIn | null = null

/**
 * A class of its own, so that `instanceof` can tell a cancelled sign-in from a failed one.
 */
class SignInCancelled extends Error {}

export const microsoftSignInRequests = {
  'oauth:microsoft:start': (_event, request) => runMicrosoftOAuthFlow(request),
  'oauth:microsoft:cancel': (_event, request) => ({
    ok: true as const,
    cancelled: cancelPendingSignIn(request?.flowId),
  }),
} satisfies Handlers

function cancelPendingSignIn(flowId?: string): boolean {
  // Without a flow id, whichever sign-in is running is cancelled. With one, a late cancel for an
  // earlier flow leaves its successor alone.
  if (!pendingMicrosoftOAuth || (flowId && flowId !== pendingMicrosoftOAuth.flowId)) return false
  pendingMicrosoftOAuth.cancel('Sign-in cancelled')
  return true
}

/** Rejects only when no listener can be opened. */
export async function runMicrosoftOAuthFlow(request: MicrosoftSignInRequest): Promise<MicrosoftSignInResult> {
  const { tenant = 'common', clientId } = request ?? {}
  // Also catches a missing request, which is why `request` can be read directly below.
  if (!clientId) return { ok: false, error: 'Missing clientId' }
  const scopes = request.scopes?.length ? request.scopes : MICROSOFT_MAIL_SCOPES
  const flowId = request.flowId || randomBytes(8).toString('base64url')

  let own: PendingSignIn | null = null
  // The callback runs after the listener has opened, so an attempt that can't get one leaves the
  // earlier sign-in running.
  const outcome = await signInOverLoopback(microsoft(tenant, clientId, scopes), end => {
    pendingMicrosoftOAuth?.cancel('Superseded by new sign-in attempt')
    own = { flowId, cancel: reason => end(new SignInCancelled(reason)) }
    pendingMicrosoftOAuth = own
  })
  // A superseded sign-in gets here after its successor has registered; without the comparison it
  // would clear the successor's entry and make that one impossible to cancel.
  if (pendingMicrosoftOAuth === own) pendingMicrosoftOAuth = null
  if (outcome.ok) return outcome
  const { error } = outcome
  return error instanceof SignInCancelled
    ? { ok: false, cancelled: true, error: error.message }
    : { ok: false, error: String(error) }
}

function microsoft(tenant: string, clientId: string, scopes: string[]): LoopbackProvider {
  return {
    ...microsoftCallback,
    authorizeUrl: request => microsoftAuthorizeUrl(tenant, clientId, scopes, request),
    // The redirect address must equal the one in the authorization request, so it is taken from
    // the loopback sign-in and not built again.
    exchange: ({ code, redirectUri, codeVerifier }) =>
      exchangeCodeForToken('Microsoft', tenant, {
        client_id: clientId,
        code,
        redirect_uri: redirectUri,
        code_verifier: codeVerifier,
        scope: scopes.join(' '),
      }),
  }
}

/** How every sign-in at Microsoft comes back; the app is registered with this redirect address. */
export const microsoftCallback = {
  redirectHost: 'localhost',
  redirectPath: '/',
  describeError(fields) {
    const [error, description, subcode] = ['error', 'error_description', 'error_subcode'].map(name =>
      fields.get(name),
    )
    // With `access_denied`, `User declined` and `cancel` this gives `access_denied: User declined
    // (cancel)`; absent parts leave no punctuation behind.
    return `${error}${description ? `: ${description}` : ''}${subcode ? ` (${subcode})` : ''}`
  },
  timeoutMessage: 'OAuth window closed or timed out',
  missingCodeMessage: 'Missing code',
  exchangeFailedPage: 'Token exchange failed.',
  successPage: 'Login successful. You can close this window.',
} satisfies Omit<LoopbackProvider, 'authorizeUrl' | 'exchange'>

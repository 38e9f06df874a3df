/*
 * Builds the authorization address and the token requests for Microsoft's v2.0 endpoints, and
 * turns a refresh into a result the caller can branch on. A sign-in opens the address from
 * `microsoftAuthorizeUrl`, then trades the returned code in `exchangeCodeForToken`; refreshes come
 * later and need only the stored refresh token. `refreshMicrosoftTokenResult` wraps
 * `requestRefreshedTokens` and converts its rejections, and `renewMicrosoftTokensForTest` builds
 * on that, writing into the object it is given. No state is kept here between calls.
 */
import type { TokenRefreshResult } from '#main/connections/accountServices.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import type { OAuthTokens } from '../channels.ts'
import { isMicrosoftMailProvider, microsoftTenantForProvider } from '../shared/microsoftMailProviders.ts'
import { PKCE_CHALLENGE_METHOD } from './OAuthPkce.ts'
import { expiryOf, refreshFailureOf, requestTokens, TokenRefusal } from './providerRequests.ts'
import { OUTLOOK_RESOURCE, signInUrl } from './signInServers.ts'

/** What the sign-ins at Microsoft's identity platform have in common, and what follows them. */

export const MICROSOFT_MAIL_SCOPES = [
  'offline_access',
  `${OUTLOOK_RESOURCE}/IMAP.AccessAsUser.All`,
  `${OUTLOOK_RESOURCE}/SMTP.Send`,
]

/**
 * A token counts as expired 30 seconds early, so that it doesn't run out during the test: with an
 * expiry of 1,000,000 it is renewed once the clock has passed 970,000.
 */
const RENEWAL_MARGIN_MS = 30_000

export function microsoftAuthorizeUrl(
  tenant: string,
  clientId: string,
  scopes: readonly string[],
  { redirectUri, state, codeChallenge }: { redirectUri: string; state: string; codeChallenge: string },
): URL {
  // Encoding keeps the tenant within one path segment: `a/b` becomes `a%2Fb` instead of adding a
  // level to the path.
  const url = signInUrl('microsoft', `/${encodeURIComponent(tenant)}/oauth2/v2.0/authorize`)
  url.search = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: redirectUri,
    response_mode: 'query',
    scope: scopes.join(' '),
    code_challenge: codeChallenge,
    code_challenge_method: PKCE_CHALLENGE_METHOD,
    prompt: 'select_account',
    state,
  }).toString()
  return url
}

/** `name` begins the message of a time-out. */
export function exchangeCodeForToken(
  name: 'Microsoft' | 'Teams',
  tenant: string,
  form: { client_id: string; code: string; redirect_uri: string; code_verifier: string; scope: string },
): Promise<OAuthTokens> {
  return requestTokens(tokenUrl(tenant), {
    form: { ...form, grant_type: 'authorization_code' },
    timeoutMessage: `${name} token exchange timed out`,
  })
}

/**
 * A failure rejects here. Callers that want a classified result use `refreshMicrosoftTokenResult`,
 * which also fixes the scopes to those for mail.
 */
export function requestRefreshedTokens(
  name: 'Microsoft' | 'Teams',
  tenant: string,
  clientId: string,
  refreshToken: string,
  scopes: readonly string[],
): Promise<OAuthTokens> {
  return requestTokens(tokenUrl(tenant), {
    form: {
      client_id: clientId,
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      scope: scopes.join(' '),
    },
    timeoutMessage: `${name} token refresh timed out`,
  })
}

function tokenUrl(tenant: string): URL {
  return signInUrl('microsoft', `/${encodeURIComponent(tenant)}/oauth2/v2.0/token`)
}

/** Microsoft sends a new refresh token with every refresh; it takes the place of the old one. Never fails. */
export async function refreshMicrosoftTokenResult(
  tenant: string,
  clientId: string,
  refreshToken: string,
): Promise<TokenRefreshResult> {
  try {
    const tokens = await requestRefreshedTokens(
      'Microsoft',
      tenant,
      clientId,
      refreshToken,
      MICROSOFT_MAIL_SCOPES,
    )
    const { access_token, refresh_token } = tokens
    if (!access_token) {
      console.error('[OAuth] Microsoft token refresh returned no access_token')
      return { ok: false, kind: 'transport', error: tokens }
    }
    // The key is left out when no refresh token came, which lets `renewMicrosoftTokensForTest`
    // fall back to the old one with `??`.
    return { ok: true, access_token, expires_at: expiryOf(tokens), ...(refresh_token && { refresh_token }) }
  } catch (error) {
    console.error('[OAuth] refreshMicrosoftToken exception:', errorMessage(error))
    // Only a `TokenRefusal` carries the provider's status and error code. Other exceptions, which
    // hold no verdict on the grant, are classified with status 0.
    const { statusCode, oauthError } =
      error instanceof TokenRefusal ? error : { statusCode: 0, oauthError: '' }
    return { ...refreshFailureOf(statusCode, oauthError), error }
  }
}

/**
 * A connection test may run long after the sign-in: this renews an expired token on the test's own
 * copy of the credentials. Whatever fails leaves them as they were, and the server has the last word.
 */
export async function renewMicrosoftTokensForTest(
  credentials: Partial<MailAccountCredentials>,
): Promise<void> {
  const { provider, oauth_expiry, oauth_client_id, oauth_refresh_token } = credentials
  // A missing or zero expiry counts as not expired, so such credentials go into the test
  // unchanged.
  const isExpired = Boolean(oauth_expiry) && Date.now() > Number(oauth_expiry) - RENEWAL_MARGIN_MS
  if (!isMicrosoftMailProvider(provider) || !isExpired || !oauth_client_id || !oauth_refresh_token) return
  const tenant = microsoftTenantForProvider(provider)
  const renewed = await refreshMicrosoftTokenResult(tenant, oauth_client_id, oauth_refresh_token)
  if (!renewed.ok) return
  // The three fields are replaced together, and only after success, so a new access token is not
  // paired with an old expiry.
  credentials.oauth_access_token = renewed.access_token
  credentials.oauth_expiry = renewed.expires_at
  credentials.oauth_refresh_token = renewed.refresh_token ?? oauth_refresh_token
}

/*
 * Signs a user in at Google through the browser and hands the tokens to the requester.
 * `signInAtGoogle` settles client and scopes, `google` describes the provider to
 * `signInOverLoopback`, and that calls back for the address, the code exchange and the texts.
 * Client id, secret and scopes live in the closure of one call, so sign-ins that overlap share
 * nothing.
 */
import { errorMessage } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import type { GoogleSignInRequest, GoogleSignInResult, OAuthTokens } from '../channels.ts'
import { type LoopbackProvider, signInOverLoopback, TokensRefused } from './loopbackSignIn.ts'
import { PKCE_CHALLENGE_METHOD } from './OAuthPkce.ts'
import { expiryOf, requestTokens } from './providerRequests.ts'
import { GOOGLE_MAIL_SCOPE, signInUrl } from './signInServers.ts'

/**
 * Shown in the browser both when Google refuses the code and when the exchange fails in another
 * way, such as a time-out; the details go to the requester instead.
 */
const EXCHANGE_FAILED = 'Token exchange failed. Please try again.'

/**
 * Must begin with `<`: the loopback server takes that as the sign of a page and would send
 * anything else as plain text.
 */
const LOGIN_SUCCESSFUL = `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Login Successful</title></head>
<body style="font-family: sans-serif; text-align: center; padding-top: 4em">
<h1>Login successful!</h1>
<p>You can close this window and return to Pendravell.</p>
</body>
</html>`

/** Google signs in any number of users at a time; each sign-in stands by itself. */
export const googleSignInRequests = {
  'oauth:google:start': (_event, request) => signInAtGoogle(request),
} satisfies Handlers

async function signInAtGoogle(request: GoogleSignInRequest = {}): Promise<GoogleSignInResult> {
  const clientId = (request.clientId || appEnv('GOOGLE_OAUTH_CLIENT_ID')).trim()
  const clientSecret = (request.clientSecret || appEnv('GOOGLE_OAUTH_CLIENT_SECRET')).trim()
  // An empty list counts as no list, so Google is not asked for a sign-in without scopes.
  const scopes = request.scopes?.length ? request.scopes : [GOOGLE_MAIL_SCOPE]
  if (!clientId) {
    return {
      ok: false,
      error: 'Missing Google OAuth clientId. Please set GOOGLE_OAUTH_CLIENT_ID in .env file.',
    }
  }
  // A listener that can't be opened makes this reject, and the rejection passes on to the caller;
  // other failures arrive as an outcome.
  const outcome = await signInOverLoopback(google(clientId, clientSecret, scopes))
  if (!outcome.ok) {
    const { error, browserFailed } = outcome
    return { ok: false, error: browserFailed ? `Failed to open browser: ${error}` : errorMessage(error) }
  }
  // The access token is certain to be there, since `exchange` throws without one. The refresh
  // token may be missing.
  const { access_token, refresh_token } = outcome.tokens
  return {
    ok: true,
    access_token: access_token!,
    refresh_token,
    expires_at: expiryOf(outcome.tokens),
    client_id: clientId,
  }
}

function google(clientId: string, clientSecret: string, scopes: string[]): LoopbackProvider {
  return {
    redirectHost: '127.0.0.1',
    redirectPath: '/oauth2/callback',
    authorizeUrl({ redirectUri, state, codeChallenge }) {
      const url = signInUrl('googleAccounts', '/o/oauth2/v2/auth')
      // `access_type` asks for a refresh token, and `prompt` makes Google show the consent page
      // again, without which a user who agreed earlier may get no new refresh token.
      url.search = new URLSearchParams({
        client_id: clientId,
        response_type: 'code',
        redirect_uri: redirectUri,
        scope: scopes.join(' '),
        access_type: 'offline',
        prompt: 'consent',
        state,
        code_challenge: codeChallenge,
        code_challenge_method: PKCE_CHALLENGE_METHOD,
      }).toString()
      return url
    },
    async exchange({ code, redirectUri, codeVerifier }) {
      const tokens = await exchangeGoogleCodeForToken(clientId, clientSecret, code, codeVerifier, redirectUri)
      // An error in the answer is turned into an exception here, because the loopback server takes
      // whatever `exchange` returns as success. The message goes to the requester, the status and
      // the short text to the browser.
      if (tokens.error) {
        throw new TokensRefused(String(tokens.error_description || tokens.error), 400, EXCHANGE_FAILED)
      }
      if (!tokens.access_token) {
        throw new TokensRefused('No access token received from Google', 500, 'No access token received.')
      }
      return tokens
    },
    // Called only for a callback whose `error` is not empty, so there is a text to fall back on.
    describeError: fields => fields.get('error_description') || fields.get('error')!,
    timeoutMessage: 'OAuth timed out. Please try again.',
    missingCodeMessage: 'Missing authorization code',
    exchangeFailedPage: EXCHANGE_FAILED,
    successPage: LOGIN_SUCCESSFUL,
  }
}

function exchangeGoogleCodeForToken(
  clientId: string,
  clientSecret: string,
  code: string,
  codeVerifier: string,
  redirectUri: string,
): Promise<OAuthTokens> {
  // The secret is left out of the form when none is set, rather than sent empty.
  return requestTokens(signInUrl('googleTokens', '/token'), {
    form: {
      code,
      client_id: clientId,
      redirect_uri: redirectUri,
      grant_type: 'authorization_code',
      code_verifier: codeVerifier,
      ...(clientSecret && { client_secret: clientSecret }),
    },
    timeoutMessage: 'Google OAuth request timed out',
  })
}

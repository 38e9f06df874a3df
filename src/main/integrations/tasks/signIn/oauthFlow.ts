/*
 * Runs an authorization code sign-in from the first redirect to the finished tokens. The browser
 * is sent to the service's authorize address, and the callback it returns to is checked for path,
 * method and state before its code is exchanged. The outcome goes two ways: to the caller through
 * finishWith, and to the user as a page in the browser.
 */
import { sendCallbackPage } from '#main/accounts/oauth/OAuthCallbackPage.ts'
import { generatePkcePair, PKCE_CHALLENGE_METHOD } from '#main/accounts/oauth/OAuthPkce.ts'
import { generateOAuthState, isExpectedOAuthState } from '#main/accounts/oauth/OAuthState.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { answerText, callbackHtml, callbackView, RETURN_TO_APP, waitForBrowser } from './loopback.ts'
import { type OAuthClient, requestTokens, type Tokens } from './oauthClients.ts'

const CALLBACK_PATH = '/oauth/callback'
const MAX_ERROR_SHOWN = 200

/** Signs in with an authorization code. Requests that don't carry this sign-in's state change nothing. */
export function startOAuthFlow(client: OAuthClient): Promise<Tokens> {
  const state = generateOAuthState()
  const pkce = client.pkce && generatePkcePair()
  const redirectUri = `http://${client.redirectHost ?? '127.0.0.1'}:${client.port}${CALLBACK_PATH}`
  const query = new URLSearchParams({
    client_id: client.clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    ...client.authorizeParams,
    state,
    ...(pkce && { code_challenge: pkce.codeChallenge, code_challenge_method: PKCE_CHALLENGE_METHOD }),
  })
  let isAccepted = false

  // The service's own error comes before a missing code, so a refusal by the user shows the reason
  // that the service gave.
  const exchange = async (fields: URLSearchParams) => {
    const [code, error] = [fields.get('code'), fields.get('error')]
    if (error || !code) throw new Error(error || 'No authorization code received')
    return requestTokens(client, {
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      ...(pkce && { code_verifier: pkce.codeVerifier }),
    })
  }

  return waitForBrowser<Tokens>(client.port, `${client.authorizeUrl}?${query}`, async visit => {
    const { url, request, response } = visit
    if (url.pathname !== CALLBACK_PATH || request.method !== 'GET')
      return answerText(response, 404, 'Not found')
    if (!isExpectedOAuthState(url.searchParams.get('state'), state))
      return answerText(response, 400, 'Invalid state.')
    if (isAccepted) return answerText(response, 409, 'Already handled.')
    // Set only after the state has matched, so a stray request cannot use up the sign-in, and
    // before the exchange begins, so a reloaded tab does not send the one-time code twice.
    isAccepted = true

    const tokens = exchange(url.searchParams)
    // Waits for the response to close before it settles. The page below therefore reaches the
    // browser before the server shuts down.
    visit.finishWith(tokens)
    // A failed exchange becomes a page here, so the user sees an answer in both cases; the error
    // itself reaches the caller through finishWith.
    const view = await tokens.then(
      () => callbackView(`${client.serviceName} connected!`, RETURN_TO_APP),
      error =>
        callbackView('Authorization failed', errorMessage(error).slice(0, MAX_ERROR_SHOWN), 'class="failed"'),
    )
    sendCallbackPage(response, callbackHtml(client.serviceName, view))
  })
}

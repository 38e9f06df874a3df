import type { TokenRefreshResult } from '#main/connections/accountServices.ts'
import { fieldsOf, isObject, textOf } from '#main/connections/errorFields.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { askProvider, expiryOf, type ProviderAnswer, refreshFailureOf } from './providerRequests.ts'
import { signInUrl } from './signInServers.ts'

/** What Google is asked once the user has signed in. Answers can hold tokens, so none goes to the log. */

const TIMEOUT_MESSAGE = 'Google OAuth request timed out'

/** A new access token; Google keeps the refresh token as it is. Never fails. */
export async function refreshGoogleAccessTokenResult(
  clientId: string,
  clientSecret: string | undefined,
  refreshToken: string,
): Promise<TokenRefreshResult> {
  let answer: ProviderAnswer
  try {
    answer = await askProvider(signInUrl('googleTokens', '/token'), {
      form: {
        client_id: clientId,
        client_secret: clientSecret ?? '',
        refresh_token: refreshToken,
        grant_type: 'refresh_token',
      },
      timeoutMessage: TIMEOUT_MESSAGE,
    })
  } catch (error) {
    console.error('[OAuth] refreshGoogleAccessToken exception:', error)
    return { ok: false, kind: 'transport', error }
  }
  const { access_token, expires_in, error, error_description, error_uri } = fieldsOf(answer.json)
  if (error) {
    console.error(
      `[OAuth] Google token refresh error response: error=${textOf(error)}, error_description=${textOf(error_description)}, error_uri=${textOf(error_uri)}`,
    )
    return { ...refreshFailureOf(answer.status, textOf(error)), error: answer.json }
  }
  if (typeof access_token !== 'string' || access_token === '') {
    console.error(`[OAuth] Google token refresh returned no access_token (${describeTokenResponse(answer)})`)
    return { ok: false, kind: 'transport', error: describeTokenResponse(answer) }
  }
  return { ok: true, access_token, expires_at: expiryOf({ expires_in: Number(expires_in) }) }
}

/** Its shape without its content. */
function describeTokenResponse({ json, text }: ProviderAnswer): string {
  if (json === undefined) return `non-JSON response, ${text.length} chars`
  return isObject(json) ? `fields: ${Object.keys(json).join(', ') || '(none)'}` : `type ${typeof json}`
}

/** Ends the app's access to the whole Google account, on every computer. True when nothing is left of it. Never fails. */
export async function revokeGoogleToken(token: string): Promise<boolean> {
  if (!token) return false
  try {
    const { status, json } = await askProvider(signInUrl('googleTokens', '/revoke'), {
      form: { token },
      timeoutMessage: TIMEOUT_MESSAGE,
    })
    const error = textOf(fieldsOf(json).error)
    if (status === 200 || (status === 400 && error.toLowerCase() === 'invalid_token')) return true
    console.error(`[OAuth] Google refused the revocation: status ${status}${error && `, error=${error}`}`)
  } catch (error) {
    console.error('[OAuth] Google revocation could not be sent:', errorMessage(error))
  }
  return false
}

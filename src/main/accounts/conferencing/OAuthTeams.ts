import { errorMessage } from '#main/foundation/failures.ts'
import type { OAuthTokens } from '../channels.ts'
import { signInOverLoopback } from '../oauth/loopbackSignIn.ts'
import {
  exchangeCodeForToken,
  microsoftAuthorizeUrl,
  requestRefreshedTokens,
} from '../oauth/MicrosoftOAuthShared.ts'
import { microsoftCallback } from '../oauth/OAuthMicrosoft.ts'
import { expiryOf, fetchProfile, isSignInRefused } from '../oauth/providerRequests.ts'
import { GRAPH_RESOURCE, signInUrl } from '../oauth/signInServers.ts'

/** Microsoft accounts of work or school, for online meetings. Several sign-ins may run at a time. */

const TEAMS_DEFAULT_SCOPES = [
  'offline_access',
  'openid',
  'profile',
  `${GRAPH_RESOURCE}/User.Read`,
  `${GRAPH_RESOURCE}/OnlineMeetings.ReadWrite`,
]

const PERSONAL_ACCOUNT = /AADSTS50020|personal microsoft account/i
const PERSONAL_ACCOUNT_MESSAGE =
  'Teams meetings require a work or school account. Personal Microsoft accounts (outlook.com, hotmail.com, live.com) are not supported.'

/** Any tenant; rejects only when no listener can be opened. */
export async function startTeamsOAuth(
  clientId: string,
): Promise<{ ok: true; tokens: OAuthTokens } | { ok: false; error: string }> {
  const tenant = 'common'
  const outcome = await signInOverLoopback({
    ...microsoftCallback,
    authorizeUrl: request => microsoftAuthorizeUrl(tenant, clientId, TEAMS_DEFAULT_SCOPES, request),
    async exchange({ code, redirectUri, codeVerifier }) {
      try {
        return await exchangeCodeForToken('Teams', tenant, {
          client_id: clientId,
          code,
          redirect_uri: redirectUri,
          code_verifier: codeVerifier,
          scope: TEAMS_DEFAULT_SCOPES.join(' '),
        })
      } catch (error) {
        if (PERSONAL_ACCOUNT.test(errorMessage(error))) throw new Error(PERSONAL_ACCOUNT_MESSAGE)
        throw error
      }
    },
  })
  return outcome.ok ? outcome : { ok: false, error: String(outcome.error) }
}

export interface RefreshedMeetingTokens {
  access_token?: string
  /** The provider sent a new one, which takes the place of the old one. */
  refresh_token?: string
  /** Epoch milliseconds. */
  expires_at?: number
}

/** Null when it was refused, and the account must be connected again. Throws when Microsoft could not be asked. */
export async function refreshTeamsToken(
  tenant: string,
  clientId: string,
  refreshToken: string,
  scopes: readonly string[] = TEAMS_DEFAULT_SCOPES,
): Promise<RefreshedMeetingTokens | null> {
  try {
    const tokens = await requestRefreshedTokens('Teams', tenant, clientId, refreshToken, scopes)
    const { access_token, refresh_token } = tokens
    return { access_token, refresh_token, expires_at: expiryOf(tokens) }
  } catch (error) {
    if (isSignInRefused(error)) return null
    throw error
  }
}

export function fetchGraphMe(accessToken: string): Promise<Record<string, unknown> | null> {
  return fetchProfile(signInUrl('microsoftGraph', '/v1.0/me'), accessToken)
}

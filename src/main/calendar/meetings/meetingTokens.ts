/*
 * Supplies the access token for a meeting request, from the stored record while it lasts and
 * otherwise through a refresh that is written back. Calls that come during a refresh for the same
 * account share its result.
 */
import { update } from '#main/accounts/conferencing/IntegrationDAO.ts'
import { refreshTeamsToken } from '#main/accounts/conferencing/OAuthTeams.ts'
import { refreshZoomToken } from '#main/accounts/conferencing/OAuthZoom.ts'
import { LONGEST_TOKEN_LIFE_MS } from '#main/accounts/oauth/providerRequests.ts'
import { textOf } from '#main/connections/errorFields.ts'
import type { Integration } from '#main/foundation/records/Integration.ts'
import { settings } from '#main/foundation/settings.ts'
import { deadlinePassed } from '#main/foundation/wallClock.ts'

const TOKEN_EXPIRY_BUFFER_MS = 60_000

/** One for each account at a time: Zoom takes a refresh token only once. */
const refreshes = new Map<number, Promise<string | null>>()

/** Null when the user has to sign in again. */
export async function ensureFreshAccessToken(account: Integration): Promise<string | null> {
  const { oauth_access_token: token, oauth_expiry: expiry } = account
  // With the buffer, a token that ends at 12:00:00 is no longer used from 11:59:00 on. One without
  // a noted expiry is refreshed.
  if (token && expiry && !deadlinePassed(expiry - TOKEN_EXPIRY_BUFFER_MS, LONGEST_TOKEN_LIFE_MS)) return token
  const id = account.id!
  // Nothing is awaited between the look-up and the set, so two calls cannot both start a refresh.
  // The entry goes after a failure too, which lets the next call try again.
  const running = refreshes.get(id) ?? refresh(account).finally(() => refreshes.delete(id))
  refreshes.set(id, running)
  return running
}

async function refresh(account: Integration): Promise<string | null> {
  const refreshToken = account.oauth_refresh_token
  if (!refreshToken) return null
  const tokens = await (account.provider === 'zoom'
    ? refreshZoomToken(refreshToken)
    : refreshTeams(account, refreshToken))
  if (!tokens?.access_token) return null
  // The old refresh token is kept when no new one came; losing it would force a sign-in.
  update(account.id!, {
    oauth_access_token: tokens.access_token,
    oauth_refresh_token: tokens.refresh_token || refreshToken,
    oauth_expiry: tokens.expires_at ?? null,
  })
  return tokens.access_token
}

/**
 * Without a client id the result is null, which ends as a request to sign in again.
 */
function refreshTeams({ tenant_id, oauth_scopes }: Integration, refreshToken: string) {
  const clientId = textOf(settings().get('ms_oauth_client_id')).trim()
  const scopes = oauth_scopes?.match(/\S+/g) ?? undefined
  return clientId ? refreshTeamsToken(tenant_id || 'common', clientId, refreshToken, scopes) : null
}

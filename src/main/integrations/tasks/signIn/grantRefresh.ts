import { LONGEST_TOKEN_LIFE_MS } from '#main/accounts/oauth/providerRequests.ts'
import { guarded } from '#main/foundation/failures.ts'
import { deadlinePassed } from '#main/foundation/wallClock.ts'
import { getConfig, patchSettings } from '../../configs.ts'
import { oauthClient, requestTokens, type Tokens } from './oauthClients.ts'

const REFRESH_MARGIN_MS = 5 * 60_000
const REFRESHED_SERVICES = ['todoist', 'asana', 'jira'] as const
type RefreshedService = (typeof REFRESHED_SERVICES)[number]

/** One at a time: a second would send a refresh token that the first has used up. */
const refreshes = new Map<RefreshedService, Promise<void>>()

/** After a refresh that failed, the old token is left for the service to judge. */
export async function getValidToken(id: RefreshedService): Promise<string | undefined> {
  const { token, refreshToken, tokenExpiresAt } = getConfig(id).settings
  if (!token || !refreshToken || !tokenExpiresAt) return token
  if (!deadlinePassed(tokenExpiresAt - REFRESH_MARGIN_MS, LONGEST_TOKEN_LIFE_MS)) return token
  if (!refreshes.has(id)) {
    const refresh = guarded(`[${id}] Token refresh failed:`, () => refreshStoredGrant(id, refreshToken))
    refreshes.set(
      id,
      refresh.finally(() => refreshes.delete(id)),
    )
  }
  await refreshes.get(id)
  return getConfig(id).settings.token
}

async function refreshStoredGrant(id: RefreshedService, sent: string): Promise<void> {
  const tokens = await requestTokens(oauthClient(id), { grant_type: 'refresh_token', refresh_token: sent })
  // A connection that was ended or replaced meanwhile must not come back.
  if (getConfig(id).settings.refreshToken === sent) patchSettings(id, grantOf(tokens))
}

export function grantOf({ access_token, refresh_token, expires_in }: Tokens) {
  return {
    token: access_token,
    ...(refresh_token && { refreshToken: refresh_token }),
    ...(expires_in && { tokenExpiresAt: Date.now() + expires_in * 1000 }),
  }
}

/** An expiry written before the clock was set back lies too far ahead by the step. */
export function pullGrantExpiriesBack(stepBackMs: number): void {
  const now = Date.now()
  for (const id of REFRESHED_SERVICES)
    guarded(`[integrations] ${id}: pulling the token expiry back failed:`, () => {
      const { tokenExpiresAt = 0 } = getConfig(id).settings
      if (tokenExpiresAt > now)
        patchSettings(id, { tokenExpiresAt: Math.max(now, tokenExpiresAt - stepBackMs) })
    })
}

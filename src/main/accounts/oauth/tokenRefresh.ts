import { isSignInPaused, noteSignInRejected, signInFingerprint } from '#main/connections/AccountSignInGate.ts'
import type { TokenRefreshResult } from '#main/connections/accountServices.ts'
import { accountToastLabel, signInExpiredToast } from '#main/foundation/addresses/accountNotices.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import {
  getStoredCredentialsForMailAccount,
  storeRefreshedOAuthTokens,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { isMicrosoftMailProvider, microsoftTenantForProvider } from '../shared/microsoftMailProviders.ts'
import { refreshMicrosoftTokenResult } from './MicrosoftOAuthShared.ts'
import { refreshGoogleAccessTokenResult } from './OAuthGoogleClient.ts'

const REFRESH_MARGIN_MS = 5 * 60_000

/** Accounts whose expiry was written on a clock that has been set back since. */
const refreshAfterClockStepBack = new Set<number>()

/** Renews the tokens that are about to expire, account after account. Never rejects. */
export async function refreshMsTokensIfNeeded(): Promise<void> {
  try {
    for (const { id } of findAll()) {
      try {
        await refreshIfDue(id)
      } catch (error) {
        console.warn('Token refresh for account failed:', error)
      }
    }
  } catch (error) {
    console.error('refreshMsTokensIfNeeded error:', error)
  }
}

/** A listener of the wall-clock watch. */
export function refreshTokensAfterClockStepBack(): void {
  for (const { id } of findAll()) refreshAfterClockStepBack.add(id)
  void refreshMsTokensIfNeeded()
}

async function refreshIfDue(accountId: number): Promise<void> {
  const credentials = getStoredCredentialsForMailAccount(accountId)
  if (!credentials || isSignInPaused(accountId)) return
  const usedRefreshToken = credentials.oauth_refresh_token
  // 0 for a token whose end was never told: it is renewed each time.
  const expiry = Number(credentials.oauth_expiry ?? 0)
  const isDue = expiry >= 0 && expiry - Date.now() <= REFRESH_MARGIN_MS
  if (!usedRefreshToken || !(isDue || refreshAfterClockStepBack.has(accountId))) return
  const result = await refresh(credentials, usedRefreshToken)
  if (!result || (!result.ok && result.kind === 'transport')) return
  refreshAfterClockStepBack.delete(accountId)
  if (result.ok) storeRefreshedOAuthTokens(accountId, usedRefreshToken, result)
  // Otherwise the user has signed in anew meanwhile.
  else if (getStoredCredentialsForMailAccount(accountId)?.oauth_refresh_token === usedRefreshToken)
    reportRevocation(accountId, credentials)
}

/** Null for an account that has no tokens to refresh. */
async function refresh(
  { provider, oauth_client_id: clientId, oauth_client_secret }: MailAccountCredentials,
  refreshToken: string,
): Promise<TokenRefreshResult | null> {
  if (!clientId) return null
  if (isMicrosoftMailProvider(provider)) {
    return refreshMicrosoftTokenResult(microsoftTenantForProvider(provider), clientId, refreshToken)
  }
  if (provider.toLowerCase() !== 'gmail') return null
  return refreshGoogleAccessTokenResult(clientId, oauth_client_secret, refreshToken)
}

/** Once for each pause. */
function reportRevocation(accountId: number, credentials: MailAccountCredentials): void {
  if (!noteSignInRejected(accountId, signInFingerprint(credentials), 'reauth-required')) return
  console.error(`CRITICAL: Refresh token is revoked for account ${accountId}. User needs to re-authenticate.`)
  const label = accountToastLabel(accountId, credentials.email_address)
  broadcast('show-toast', signInExpiredToast(accountId, label))
}

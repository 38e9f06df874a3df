/*
 * Keeps the sign-in tokens of the mail accounts fresh, one account at a time, and picks the token
 * endpoint that suits an account's provider. A clock that was set back marks all accounts, and a
 * mark forces a renewal even where the stored expiry still looks distant.
 */
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import type { TokenRefreshResult } from '#main/connections/accountServices.ts'
import { isTokenDue, renewTokens } from '#main/connections/imapClientBuilder.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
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
      // Caught per account, so one failure does not keep the accounts after it from their turn;
      // the outer catch is for a failing account list.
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
  // The marks must be set before the run starts, since `refreshIfDue` reads them.
  for (const { id } of findAll()) refreshAfterClockStepBack.add(id)
  void refreshMsTokensIfNeeded()
}

async function refreshIfDue(accountId: number): Promise<void> {
  const credentials = getStoredCredentialsForMailAccount(accountId)
  if (!credentials || isSignInPaused(accountId)) return
  if (!isTokenDue(credentials, REFRESH_MARGIN_MS) && !refreshAfterClockStepBack.has(accountId)) return
  const renewal = await renewTokens(accountId, credentials)
  // The mark outlasts a failed renewal, also one that throws, so the next run tries again although
  // the expiry may not look due.
  if (renewal !== 'out of reach' && renewal !== 'refused') refreshAfterClockStepBack.delete(accountId)
}

export function requestNewTokens(credentials: MailAccountCredentials): Promise<TokenRefreshResult> {
  const { provider, oauth_client_id: clientId = '', oauth_refresh_token: refreshToken = '' } = credentials
  return isMicrosoftMailProvider(provider)
    ? refreshMicrosoftTokenResult(microsoftTenantForProvider(provider), clientId, refreshToken)
    : refreshGoogleAccessTokenResult(clientId, credentials.oauth_client_secret, refreshToken)
}

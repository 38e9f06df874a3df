import { isObject } from '#main/connections/errorFields.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'
import { settings } from '#main/foundation/settings.ts'
import { getCredentialRowForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import type { OAuthTokens, ReauthFailure, ReauthResult } from '../channels.ts'
import { testImapConnectionVerbose } from '../ImapConnectionTest.ts'
import { createOrUpdate } from '../saveCredentials.ts'
import { isMicrosoftMailProvider, microsoftTenantForProvider } from '../shared/microsoftMailProviders.ts'
import { MICROSOFT_MAIL_SCOPES } from './MicrosoftOAuthShared.ts'
import { runMicrosoftOAuthFlow } from './OAuthMicrosoft.ts'

/**
 * Signs a Microsoft account in again after its refresh token died. The new tokens are stored only
 * once they have opened the account's own mailbox, so a sign-in with another account changes nothing.
 */
export async function reauthMicrosoftAccount(accountId: number, flowId: string): Promise<ReauthResult> {
  const row = getCredentialRowForMailAccount(accountId)
  if (!row || !isMicrosoftMailProvider(row.provider)) return failed('not-microsoft')
  const clientId = String(settings().get('ms_oauth_client_id') ?? '').trim()
  if (!clientId) return failed('no-client-id')

  const signIn = await runMicrosoftOAuthFlow({
    tenant: microsoftTenantForProvider(row.provider),
    clientId,
    scopes: MICROSOFT_MAIL_SCOPES,
    flowId,
  })
  if (!signIn.ok) {
    if (signIn.cancelled) return { ok: false, cancelled: true }
    console.error(`[reauth] Microsoft sign-in for account ${accountId} failed:`, signIn.error)
    return failed('sign-in-failed')
  }
  const { access_token } = signIn.tokens
  if (!access_token) {
    console.error(`[reauth] Microsoft sign-in for account ${accountId} returned no access token`)
    return failed('sign-in-failed')
  }

  const credentials = withTokens(row, signIn.tokens, clientId)
  const test = await testImapConnectionVerbose(credentials)
  if (!test.ok) {
    console.error(`[reauth] The new Microsoft sign-in does not open account ${accountId}:`, test.error)
    // A server that is out of reach says nothing of the account that was chosen.
    if (test.reason !== 'auth-failed') return failed('sign-in-failed')
    return failed(isForeignToken(access_token, row) ? 'wrong-account' : 'imap-failed')
  }
  try {
    createOrUpdate(credentials)
    return { ok: true }
  } catch (error) {
    console.error(`[reauth] Storing the new Microsoft sign-in for account ${accountId} failed:`, error)
    return failed('save-failed')
  }
}

function failed(error: ReauthFailure): ReauthResult {
  return { ok: false, error }
}

function withTokens(
  row: MailAccountCredentials,
  { access_token, refresh_token, expires_in }: OAuthTokens,
  clientId: string,
): MailAccountCredentials {
  row.incoming_username ||= row.email_address
  row.outgoing_username ||= row.email_address
  row.incoming_starttls = starttlsFromRow(row, 'incoming')
  row.outgoing_starttls = starttlsFromRow(row, 'outgoing')
  row.oauth_access_token = access_token
  row.oauth_refresh_token = refresh_token
  row.oauth_expiry = expires_in ? Date.now() + Number(expires_in) * 1000 : undefined
  row.oauth_client_id = clientId
  return row
}

/** A sign-in name may differ from the address and still open the mailbox, so this only explains a failure. */
function isForeignToken(accessToken: string, row: MailAccountCredentials): boolean {
  const signedIn = signedInAddressOf(accessToken)
  const own = [row.incoming_username, row.email_address].map(name => name.trim().toLowerCase())
  return signedIn !== undefined && !own.includes(signedIn)
}

/** Undefined for tokens that cannot be read, as those of personal accounts. */
function signedInAddressOf(accessToken: string): string | undefined {
  const parts = accessToken.split('.')
  if (parts.length !== 3) return undefined
  try {
    const claims: unknown = JSON.parse(Buffer.from(parts[1]!, 'base64url').toString())
    if (!isObject(claims)) return undefined
    const name = claims.upn ?? claims.preferred_username ?? claims.unique_name ?? claims.email
    return typeof name === 'string' && name.includes('@') ? name.trim().toLowerCase() : undefined
  } catch {
    return undefined
  }
}

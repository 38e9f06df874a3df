import type { ImapFlow } from 'imapflow'
import { accountToastLabel, signInExpiredToast } from '#main/foundation/addresses/accountNotices.ts'
import { isLoopbackHost, isProtonBridgeProvider } from '#main/foundation/LoopbackHost.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { revisionForBuild, stampClient } from './AccountConnectionRevision.ts'
import { noteSignInRejected, signInFingerprint, signInVerdict } from './AccountSignInGate.ts'
import { accountServices } from './accountServices.ts'
import { closeWithoutExpunging } from './imapClose.ts'
import { refusalRecordingLogger } from './imapCommandRefusals.ts'
import { guardConnect } from './imapConnect.ts'
import type { LeaseFailureReason } from './leaseErrors.ts'
import { newImapFlow } from './newImapFlow.ts'
import { getSocketTimeout, isGmailAccount } from './providerProfile.ts'
import { noteLivingToken, noteStaleToken, noteTokenRenewed, wasTokenRefused } from './staleTokens.ts'
import { ensureBridgeCertPinned } from './trust/BridgeCertPin.ts'
import { imapTlsOptions } from './trust/MailTlsOptions.ts'
import { mailTrustAnchorsSettled } from './trust/MailTrustAnchors.ts'

/** A client that is built but not connected, or why there is none. */
export type BuildResult = { client: ImapFlow } | { client: null; cause: LeaseFailureReason }

const MICROSOFT_OAUTH_PROVIDERS = ['microsoft365', 'outlook']
const OAUTH_PROVIDERS = ['gmail', ...MICROSOFT_OAUTH_PROVIDERS]

/** An access token is renewed from this long before it expires. */
const RENEWAL_MARGIN_MS = 30_000

/** A token that could not be stored, as on a full disk, serves those who wait for it. */
type Renewal = 'renewed' | 'refused' | 'out of reach' | 'invalid grant' | { unstoredToken: string }

/** One renewal for each account at a time; every build that arrives meanwhile waits for it. */
const activeRefreshes = new Map<number, Promise<Renewal>>()

function isOAuthProvider(provider: unknown): boolean {
  return OAUTH_PROVIDERS.includes(providerKey(provider))
}

function isMicrosoftOAuthProvider(provider: unknown): boolean {
  return MICROSOFT_OAUTH_PROVIDERS.includes(providerKey(provider))
}

function providerKey(provider: unknown): string {
  return String(provider ?? '')
    .trim()
    .toLowerCase()
}

/**
 * The account's credentials after a due OAuth renewal. A provider that is out of reach leaves the
 * stored token in place, which may still be good. Never rejects.
 */
export async function prepareCredentials(
  accountId: number,
  stored?: MailAccountCredentials,
  { toastOnReauth = true } = {},
): Promise<{ credentials?: MailAccountCredentials; refreshFailure?: 'invalid-grant' }> {
  let credentials = stored
  try {
    credentials ??= readCredentials(accountId)
    if (!credentials) {
      console.warn(`getClientForMailaccount: credentials not found for account ${accountId}`)
      return {}
    }
    const renewal = renewIfDue(accountId, credentials, toastOnReauth)
    if (!renewal) return { credentials }
    const outcome = await renewal
    credentials = readCredentials(accountId) ?? credentials
    if (outcome === 'out of reach') noteStaleToken(credentials)
    if (typeof outcome === 'object') credentials.oauth_access_token = outcome.unstoredToken
    return outcome === 'invalid grant' ? { credentials, refreshFailure: 'invalid-grant' } : { credentials }
  } catch (error) {
    console.error(`prepareCredentials failed for account ${accountId}:`, error)
    return { credentials }
  }
}

function readCredentials(accountId: number): MailAccountCredentials | undefined {
  return accountServices().getStoredCredentialsForMailAccount(accountId) ?? undefined
}

function renewIfDue(
  accountId: number,
  credentials: MailAccountCredentials,
  toastOnReauth: boolean,
): Promise<Renewal> | null {
  const { oauth_refresh_token: refreshToken, oauth_client_id: clientId } = credentials
  if (!isOAuthProvider(credentials.provider) || !refreshToken || !clientId) return null
  if (!isTokenDue(Number(credentials.oauth_expiry ?? 0)) && !wasTokenRefused(credentials)) {
    noteLivingToken(credentials)
    return null
  }
  const running = activeRefreshes.get(accountId)
  if (running) {
    return reportFailure(running, `OAuth token refresh already in progress failed for account ${accountId}:`)
  }
  const renewal = renewTokens(accountId, credentials, clientId, refreshToken, toastOnReauth).finally(() =>
    activeRefreshes.delete(accountId),
  )
  activeRefreshes.set(accountId, renewal)
  const provider = providerLabel(credentials)
  return reportFailure(renewal, `OAuth token refresh failed for ${provider} account ${accountId}:`)
}

async function reportFailure<T>(running: Promise<T>, message: string): Promise<T> {
  try {
    return await running
  } catch (error) {
    console.error(message, error)
    throw error
  }
}

function providerLabel({ provider }: MailAccountCredentials): string {
  return isMicrosoftOAuthProvider(provider) ? 'Microsoft' : 'Gmail'
}

/** 0 stands for an unknown expiry and is due; a negative one is no date and is not. */
function isTokenDue(expiry: number): boolean {
  return expiry >= 0 && Date.now() > expiry - RENEWAL_MARGIN_MS
}

async function renewTokens(
  accountId: number,
  credentials: MailAccountCredentials,
  clientId: string,
  refreshToken: string,
  toastOnReauth: boolean,
): Promise<Renewal> {
  const services = accountServices()
  const result = isMicrosoftOAuthProvider(credentials.provider)
    ? await services.refreshMicrosoftTokenResult(
        services.microsoftTenantForProvider(credentials.provider),
        clientId,
        refreshToken,
      )
    : await services.refreshGoogleAccessTokenResult(clientId, credentials.oauth_client_secret, refreshToken)

  if (result.ok) {
    const { access_token, expires_at, refresh_token } = result
    const tokens = { access_token, expires_at, refresh_token }
    const outcome = services.storeRefreshedOAuthTokens(accountId, refreshToken, tokens)
    noteTokenRenewed(credentials, access_token)
    return outcome === 'failed' ? { unstoredToken: access_token } : 'renewed'
  }
  if (result.kind === 'transport') {
    console.warn(
      `OAuth token refresh could not reach ${providerLabel(credentials)} for account ${accountId}, using the stored token`,
    )
    return result.isRefused ? 'refused' : 'out of reach'
  }
  // The user has signed in anew meanwhile.
  if (readCredentials(accountId)?.oauth_refresh_token !== refreshToken) return 'renewed'
  console.error(`CRITICAL: Refresh token is revoked for account ${accountId}. User needs to re-authenticate.`)
  if (noteSignInRejected(accountId, signInFingerprint(credentials), 'reauth-required') && toastOnReauth) {
    const label = accountToastLabel(accountId, credentials.email_address)
    broadcast('show-toast', signInExpiredToast(accountId, label))
  }
  return 'invalid grant'
}

/** A client for the account, with its token renewed and its TLS settings ready; not connected. */
export async function buildImapClientWithReason(accountId: number): Promise<BuildResult> {
  if (!(Number(accountId) > 0)) return { client: null, cause: 'invalid-account-id' }
  const stored = readCredentials(accountId)
  if (!stored) {
    console.warn(`[buildImapClientAsync] No credentials found for account ${accountId}`)
    return { client: null, cause: 'no-credentials' }
  }
  const revision = revisionForBuild(accountId, stored)
  const pause = signInVerdict(accountId, stored)
  if (pause) return { client: null, cause: pause.cause }

  const [{ credentials, refreshFailure }] = await Promise.all([
    prepareCredentials(accountId, stored),
    mailTrustAnchorsSettled(),
  ])
  if (!credentials) {
    console.warn(`[buildImapClientAsync] No credentials found for account ${accountId}`)
    return { client: null, cause: 'no-credentials' }
  }
  if (refreshFailure) {
    console.error(
      `[buildImapClientAsync] Account ${accountId} needs re-authentication: the OAuth grant was revoked.`,
    )
    return { client: null, cause: 'reauth-required' }
  }
  if (isProtonBridgeProvider(credentials.provider) && !isLoopbackHost(credentials.incoming_server)) {
    console.error(
      `[buildImapClientAsync] Account ${accountId} is a Proton Bridge account on a host that is not 127.0.0.1 or ::1.`,
    )
    return { client: null, cause: 'bridge-host-not-loopback' }
  }
  await ensureBridgeCertPinned(credentials)
  if (!hasSignInMaterial(credentials)) {
    reportNoSignInMaterial('buildImapClientAsync', accountId, credentials)
    return { client: null, cause: 'no-auth-material' }
  }
  return { client: createClient(accountId, credentials, revision) }
}

export async function buildImapClientAsync(accountId: number): Promise<ImapFlow | null> {
  return (await buildImapClientWithReason(accountId)).client
}

/**
 * A client at once, from what is stored: no token is renewed and no bridge certificate fetched.
 * The caller connects it and hears of an unreachable server only then.
 */
export function buildImapClient(accountId: number): ImapFlow | null {
  if (!(Number(accountId) > 0)) return null
  const credentials = readCredentials(accountId)
  if (!credentials) {
    console.warn(`[buildImapClient] No credentials found for account ${accountId}`)
    return null
  }
  const revision = revisionForBuild(accountId, credentials)
  if (signInVerdict(accountId, credentials)) return null
  if (!hasSignInMaterial(credentials)) {
    reportNoSignInMaterial('buildImapClient', accountId, credentials)
    return null
  }
  return createClient(accountId, credentials, revision)
}

function hasSignInMaterial(credentials: MailAccountCredentials): boolean {
  const { oauth_access_token, incoming_password, provider } = credentials
  return Boolean(oauth_access_token || incoming_password) || !isOAuthProvider(provider)
}

function reportNoSignInMaterial(
  builder: string,
  accountId: number,
  { provider }: MailAccountCredentials,
): void {
  console.error(
    `[${builder}] Account ${accountId} (${provider}) has neither OAuth token nor password. Cannot authenticate.`,
  )
}

/** Credentials saved since `revision` was read leave the new client outdated at once. */
function createClient(accountId: number, credentials: MailAccountCredentials, revision: number): ImapFlow {
  const recorder = refusalRecordingLogger()
  const secure = Boolean(credentials.incoming_secure)
  const user = credentials.incoming_username
  const client = newImapFlow({
    host: credentials.incoming_server,
    port: Number(credentials.incoming_port),
    secure,
    // Either demanded or off: an upgrade that is merely tried can be stripped from the server's offer.
    doSTARTTLS: !secure && starttlsFromRow(credentials, 'incoming'),
    auth: credentials.oauth_access_token
      ? { user, accessToken: credentials.oauth_access_token }
      : { user, pass: credentials.incoming_password },
    tls: imapTlsOptions(credentials),
    socketTimeout: getSocketTimeout(accountId, credentials),
    disableCompression: isGmailAccount(accountId, credentials),
    qresync: true,
    logger: recorder.logger,
  })
  recorder.bind(client)
  guardConnect(client, accountId, credentials)
  closeWithoutExpunging(client)
  stampClient(client, accountId, revision)
  return client
}

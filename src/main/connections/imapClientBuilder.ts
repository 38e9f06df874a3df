/*
 * Turns an account id into an IMAP client that is ready to connect, or into the cause why there is
 * none. The stored credentials are read first and the sign-in gate may end the build there; then a
 * due OAuth renewal runs alongside the wait for the trust anchors, and what comes out is checked
 * before the client is made. Renewals are shared through one map, so callers that meet on the same
 * account get the same outcome. Of the renewal outcomes just a revoked grant ends the build; the
 * others go on with the stored token or with one held in memory.
 */
import type { ImapFlow } from 'imapflow'
import { accountToastLabel, signInExpiredToast } from '#main/foundation/addresses/accountNotices.ts'
import { isLoopbackHost, isProtonBridgeProvider } from '#main/foundation/LoopbackHost.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { revisionForBuild, stampClient } from './AccountConnectionRevision.ts'
import { imapGate } from './AccountSignInGate.ts'
import { accountServices } from './accountServices.ts'
import { closeWithoutExpunging } from './imapClose.ts'
import { refusalRecordingLogger } from './imapCommandRefusals.ts'
import { guardConnect } from './imapConnect.ts'
import type { LeaseFailureReason } from './leaseErrors.ts'
import { loginOptions, newImapFlow } from './newImapFlow.ts'
import { getSocketTimeout, isGmailAccount } from './providerProfile.ts'
import { noteLivingToken, noteStaleToken, noteTokenRenewed, wasTokenRefused } from './staleTokens.ts'
import { ensureBridgeCertPinned } from './trust/BridgeCertPin.ts'
import { mailTrustAnchorsSettled } from './trust/MailTrustAnchors.ts'

/** A client that is built but not connected, or why there is none. */
export type BuildResult = { client: ImapFlow } | { client: null; cause: LeaseFailureReason }

const OAUTH_PROVIDERS = ['gmail', 'microsoft365', 'outlook']

/** An access token is renewed from this long before it expires. */
const RENEWAL_MARGIN_MS = 30_000

/** A token that could not be stored, as on a full disk, serves those who wait for it. */
type Renewal = 'renewed' | 'refused' | 'out of reach' | 'invalid grant' | { unstoredToken: string }

/** One renewal for each account at a time; whoever comes meanwhile waits for it. */
const activeRefreshes = new Map<number, Promise<Renewal>>()

/**
 * Trims and lowercases first, so " Gmail " counts, while null becomes an empty string and does
 * not.
 */
function isOAuthProvider(provider: unknown): boolean {
  return OAUTH_PROVIDERS.includes(
    String(provider ?? '')
      .trim()
      .toLowerCase(),
  )
}

/**
 * The account's credentials after a due OAuth renewal. A provider that is out of reach leaves the
 * stored token in place, which may still be good. Never rejects.
 */
export async function prepareCredentials(
  accountId: number,
  stored: MailAccountCredentials,
  { toastOnReauth = true } = {},
): Promise<{ credentials: MailAccountCredentials; refreshFailure?: 'invalid-grant' }> {
  let credentials = stored
  try {
    const outcome = await renewIfDue(accountId, stored, toastOnReauth)
    // Null means that nothing was due or that the account has nothing to renew, so the caller's
    // own object goes back without another read.
    if (!outcome) return { credentials }
    // A renewal writes its tokens to the store, not into `stored`, hence the second read. If the
    // account has gone meanwhile, the old object serves.
    credentials = readCredentials(accountId) ?? stored
    if (outcome === 'out of reach') noteStaleToken(credentials)
    // The store still holds the old token here, so the new one travels on this object.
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
  // A password account without an expiry gets in here too, since an unknown end is due;
  // `renewTokens` then answers null for it. A token that was refused is renewed even while its
  // expiry lies ahead.
  if (isTokenDue(credentials, RENEWAL_MARGIN_MS) || wasTokenRefused(credentials))
    return renewTokens(accountId, credentials, toastOnReauth)
  if (canRenew(credentials)) noteLivingToken(credentials)
  return null
}

/** An unknown end is due, a negative one is no date and is not. */
export function isTokenDue({ oauth_expiry }: MailAccountCredentials, marginMs: number): boolean {
  // With a margin of 30,000, an expiry of 1,000,000 is due from 970,001 on. A missing expiry
  // becomes 0 and is due; text that is no number becomes NaN, fails the comparison and is not.
  const expiry = Number(oauth_expiry ?? 0)
  return expiry >= 0 && Date.now() > expiry - marginMs
}

function canRenew({ provider, oauth_refresh_token, oauth_client_id }: MailAccountCredentials): boolean {
  return isOAuthProvider(provider) && Boolean(oauth_refresh_token && oauth_client_id)
}

/** Null for an account that has no tokens to renew. */
export function renewTokens(
  accountId: number,
  credentials: MailAccountCredentials,
  toastOnReauth = true,
): Promise<Renewal> | null {
  if (!canRenew(credentials)) return null
  // A caller who joins a running renewal gets its outcome, and that caller's own credentials and
  // `toastOnReauth` have no effect. The entry goes on failure too, so the next call can ask again.
  // `finally` runs its callback later than the `set` below, so a finished renewal cannot stay in
  // the map.
  const renewal =
    activeRefreshes.get(accountId) ??
    askForTokens(accountId, credentials, toastOnReauth).finally(() => activeRefreshes.delete(accountId))
  activeRefreshes.set(accountId, renewal)
  return renewal
}

async function askForTokens(
  accountId: number,
  credentials: MailAccountCredentials,
  toastOnReauth: boolean,
): Promise<Renewal> {
  const services = accountServices()
  // Kept from before the request, to tell afterwards whether the store still holds the token that
  // was sent.
  const refreshToken = credentials.oauth_refresh_token!
  const result = await services.requestNewTokens(credentials)
  if (result.ok) {
    const outcome = services.storeRefreshedOAuthTokens(accountId, refreshToken, result)
    noteTokenRenewed(credentials, result.access_token)
    // With any outcome but "failed", `prepareCredentials` relies on the store and reads the new
    // token from there.
    return outcome === 'failed' ? { unstoredToken: result.access_token } : 'renewed'
  }
  if (result.kind === 'transport') {
    console.warn(
      `OAuth token refresh could not reach ${credentials.provider} for account ${accountId}, using the stored token`,
    )
    // Both outcomes keep the stored token, but `prepareCredentials` notes it as stale for "out of
    // reach" alone.
    return result.isRefused ? 'refused' : 'out of reach'
  }
  // The user has signed in anew meanwhile.
  if (readCredentials(accountId)?.oauth_refresh_token !== refreshToken) return 'renewed'
  // Reached while the store still holds the refresh token that was turned down. An account deleted
  // during the request has left above as "renewed".
  console.error(`CRITICAL: Refresh token is revoked for account ${accountId}. User needs to re-authenticate.`)
  // The gate is told first, whatever `toastOnReauth` says. With the operands swapped, a silent
  // caller would leave the rejection unrecorded.
  if (imapGate.noteRejected(accountId, credentials, 'reauth-required') && toastOnReauth) {
    const label = accountToastLabel(accountId, credentials.email_address)
    broadcast('show-toast', signInExpiredToast(accountId, label))
  }
  return 'invalid grant'
}

/** A client for the account, with its token renewed and its TLS settings ready; not connected. */
export async function buildImapClientWithReason(accountId: number): Promise<BuildResult> {
  // Stops zero, negative ids and whatever does not convert to a number.
  if (!(Number(accountId) > 0)) return { client: null, cause: 'invalid-account-id' }
  const stored = readCredentials(accountId)
  if (!stored) {
    console.warn(`[buildImapClientAsync] No credentials found for account ${accountId}`)
    return { client: null, cause: 'no-credentials' }
  }
  // Taken before the first await, so that credentials saved during the renewal count as newer than
  // this build.
  const revision = revisionForBuild(accountId, stored)
  // Asked before the renewal, so a paused account sends no token request.
  const pause = imapGate.verdict(accountId, stored)
  if (pause) return { client: null, cause: pause.cause }

  const [{ credentials, refreshFailure }] = await Promise.all([
    prepareCredentials(accountId, stored),
    mailTrustAnchorsSettled(),
  ])
  // Ends the build even if the stored access token has not expired yet.
  if (refreshFailure) {
    console.error(
      `[buildImapClientAsync] Account ${accountId} needs re-authentication: the OAuth grant was revoked.`,
    )
    return { client: null, cause: 'reauth-required' }
  }
  // Stands before the pinning, which is therefore not reached for a bridge account on another
  // host.
  if (isProtonBridgeProvider(credentials.provider) && !isLoopbackHost(credentials.incoming_server)) {
    console.error(
      `[buildImapClientAsync] Account ${accountId} is a Proton Bridge account on a host that is not 127.0.0.1 or ::1.`,
    )
    return { client: null, cause: 'bridge-host-not-loopback' }
  }
  await ensureBridgeCertPinned(credentials)
  if (!hasSignInMaterial(credentials)) {
    console.error(
      `[buildImapClientAsync] Account ${accountId} (${credentials.provider}) has neither OAuth token nor password. Cannot authenticate.`,
    )
    return { client: null, cause: 'no-auth-material' }
  }
  return { client: createClient(accountId, credentials, revision) }
}

/**
 * For callers who need no cause: each failure is plain null here.
 */
export async function buildImapClientAsync(accountId: number): Promise<ImapFlow | null> {
  return (await buildImapClientWithReason(accountId)).client
}

/**
 * Fails just for an OAuth provider with neither token nor password. Other providers pass without a
 * password.
 */
function hasSignInMaterial(credentials: MailAccountCredentials): boolean {
  const { oauth_access_token, incoming_password, provider } = credentials
  return Boolean(oauth_access_token || incoming_password) || !isOAuthProvider(provider)
}

/** Credentials saved since `revision` was read leave the new client outdated at once. */
function createClient(accountId: number, credentials: MailAccountCredentials, revision: number): ImapFlow {
  // The client takes its logger when it is built, so the recorder comes first and learns its
  // client through `bind`. Refusals logged before that are dropped.
  const recorder = refusalRecordingLogger()
  const client = newImapFlow({
    ...loginOptions(credentials),
    socketTimeout: getSocketTimeout(accountId, credentials),
    disableCompression: isGmailAccount(accountId, credentials),
    qresync: true,
    logger: recorder.logger,
  })
  recorder.bind(client)
  // Replaces the client's `connect`, so it has to run before the client is handed out; a connect
  // started earlier would bypass the sign-in gate.
  guardConnect(client, accountId, credentials)
  closeWithoutExpunging(client)
  stampClient(client, accountId, revision)
  return client
}

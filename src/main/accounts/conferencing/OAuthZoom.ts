import { decryptFromBase64, encryptToBase64 } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import { opener } from '#platform/opener.ts'
import type { OAuthTokens } from '../channels.ts'
import { generateOAuthState, isExpectedOAuthState } from '../oauth/OAuthState.ts'
import {
  expiryOf,
  fetchProfile,
  isSignInRefused,
  requestTokens,
  TokenRefusal,
} from '../oauth/providerRequests.ts'
import { signInUrl } from '../oauth/signInServers.ts'
import type { RefreshedMeetingTokens } from './OAuthTeams.ts'

/**
 * Zoom sends the browser to a page of the app's web site, and that page on to an address of the app's
 * own scheme, which the system hands to the running app.
 */
export const ZOOM_CALLBACK_URL_PREFIX = 'pendravell://oauth/zoom'

const CLIENT_ID_KEY = 'zoom_oauth_client_id'
const CLIENT_SECRET_KEY = 'zoom_oauth_client_secret'
const SIGN_IN_TIMEOUT_MS = 180_000

interface ClientCredentials {
  clientId: string
  clientSecret: string
}

interface PendingSignIn extends ClientCredentials {
  state: string
  /** A callback was taken: the same one may arrive by two ways. */
  consumed: boolean
  succeed(tokens: OAuthTokens): void
  fail(error: Error): void
}

/** The one sign-in that waits; a new one ends it. */
let pendingZoomOAuth: PendingSignIn | null = null

type ZoomSignInResult =
  | { ok: true; tokens: OAuthTokens }
  | { ok: false; errorCode: 'credentials_missing' }
  | { ok: false; errorCode?: undefined; error: string }

export async function startZoomOAuth(): Promise<ZoomSignInResult> {
  const credentials = getZoomCredentials()
  if (!credentials || !redirectUri()) {
    console.error(
      'Zoom OAuth credentials not configured. Set ZOOM_OAUTH_CLIENT_ID, ZOOM_OAUTH_CLIENT_SECRET and ZOOM_OAUTH_REDIRECT_URI, then restart Pendravell.',
    )
    return { ok: false, errorCode: 'credentials_missing' }
  }
  pendingZoomOAuth?.fail(new Error('Superseded by new sign-in attempt'))

  const { promise: tokens, resolve: succeed, reject: fail } = Promise.withResolvers<OAuthTokens>()
  const own: PendingSignIn = { ...credentials, state: generateOAuthState(), consumed: false, succeed, fail }
  pendingZoomOAuth = own
  const timer = setTimeout(() => fail(new Error('Zoom OAuth window closed or timed out')), SIGN_IN_TIMEOUT_MS)
  let browserFailure: string | undefined
  opener.openExternal(authorizeUrl(own).href).catch((error: unknown) => {
    browserFailure = String(error)
    fail(new Error('Failed to open browser'))
  })
  try {
    return { ok: true, tokens: await tokens }
  } catch (error) {
    return { ok: false, error: browserFailure ?? errorMessage(error) }
  } finally {
    clearTimeout(timer)
    if (pendingZoomOAuth === own) pendingZoomOAuth = null
  }
}

function authorizeUrl({ clientId, state }: PendingSignIn): URL {
  const url = signInUrl('zoom', '/oauth/authorize')
  url.search = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri(),
    state,
  }).toString()
  return url
}

/** Takes an address of the app's scheme that the system handed over; one that belongs to no sign-in does nothing. */
export async function handleZoomCallback(url: string): Promise<void> {
  const flow = pendingZoomOAuth
  const fields = URL.parse(url)?.searchParams
  if (!flow || !fields || !isExpectedOAuthState(fields.get('state'), flow.state) || flow.consumed) return
  flow.consumed = true
  const error = fields.get('error')
  const description = fields.get('error_description')
  if (error) return flow.fail(new Error(description ? `${error}: ${description}` : error))
  const code = fields.get('code')
  if (!code) return flow.fail(new Error('Missing code'))
  try {
    const form = { grant_type: 'authorization_code', code, redirect_uri: redirectUri() }
    flow.succeed(await postToZoomToken(form, flow))
  } catch (error) {
    flow.fail(error as Error)
  }
}

async function postToZoomToken(
  form: Record<string, string>,
  { clientId, clientSecret }: ClientCredentials,
): Promise<OAuthTokens> {
  const authorization = Buffer.from(`${clientId}:${clientSecret}`).toString('base64')
  try {
    return await requestTokens(signInUrl('zoom', '/oauth/token'), {
      form,
      headers: { Authorization: `Basic ${authorization}` },
      timeoutMessage: 'Zoom token request timed out',
    })
  } catch (error) {
    if (error instanceof TokenRefusal) error.message = `Zoom ${error.statusCode}: ${error.message}`
    throw error
  }
}

/**
 * The old refresh token no longer works afterwards: the caller must store the new one. Null when it was refused, and
 * the account must be connected again. Throws when Zoom could not be asked.
 */
export async function refreshZoomToken(refreshToken: string): Promise<RefreshedMeetingTokens | null> {
  const credentials = getZoomCredentials()
  if (!credentials) throw new Error('The registration at Zoom is missing')
  try {
    const form = { grant_type: 'refresh_token', refresh_token: refreshToken }
    const tokens = await postToZoomToken(form, credentials)
    const { access_token, refresh_token } = tokens
    return access_token && refresh_token
      ? { access_token, refresh_token, expires_at: expiryOf(tokens) }
      : null
  } catch (error) {
    if (isSignInRefused(error)) return null
    throw error
  }
}

export function fetchZoomProfile(accessToken: string): Promise<Record<string, unknown> | null> {
  return fetchProfile(signInUrl('zoomApi', '/v2/users/me'), accessToken)
}

/** The page that forwards the browser, with the query it came with, to `pendravell://oauth/zoom`. */
const redirectUri = () => appEnv('ZOOM_OAUTH_REDIRECT_URI').trim()

export function hasZoomRegistration(): boolean {
  return redirectUri() !== '' && getZoomCredentials() !== null
}

/** The app's registration at Zoom; null unless both parts are there. */
function getZoomCredentials(): ClientCredentials | null {
  const clientId = textOf(settings().get(CLIENT_ID_KEY))
  const clientSecret = storedClientSecret()
  return clientId && clientSecret ? { clientId, clientSecret } : null
}

/** Keeps the secret of the environment file sealed in the settings; true when it was written. */
export function seedZoomClientSecret(secret: unknown): boolean {
  const given = textOf(secret)
  if (!given || given === storedClientSecret()) return false
  settings().set(CLIENT_SECRET_KEY, encryptToBase64(given))
  return true
}

function storedClientSecret(): string {
  try {
    return textOf(decryptFromBase64(settings().get(CLIENT_SECRET_KEY) as string | undefined))
  } catch {
    console.error('[Zoom] Stored client secret could not be decrypted, treating as unset.')
    return ''
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

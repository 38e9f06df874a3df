/*
 * Connects a Teams or Zoom account for meetings: it runs the provider's sign-in, fetches the
 * profile and stores both as one entry. The two sign-in functions reduce their provider's replies
 * to the same set of fields, so connectConferencing can treat them alike when it chooses between
 * updating an entry and creating one. Expected failures travel back as an errorCode, and pages are
 * told of a change only after success.
 */
import { textOf } from '#main/connections/errorFields.ts'
import type { Integration } from '#main/foundation/records/Integration.ts'
import { settings } from '#main/foundation/settings.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type {
  ConferencingConnectAnswer,
  ConferencingFailure,
  ConferencingProvider,
  OAuthTokens,
} from '../channels.ts'
import { expiryOf } from '../oauth/providerRequests.ts'
import {
  create,
  findByProviderAccount,
  findIntegration,
  findMailAccountIdByEmail,
  toConferencingSummary,
  update,
} from './IntegrationDAO.ts'
import { fetchGraphMe, startTeamsOAuth } from './OAuthTeams.ts'
import { fetchZoomProfile, startZoomOAuth } from './OAuthZoom.ts'

type SignInFields = Pick<
  Integration,
  | 'display_name'
  | 'account_email'
  | 'account_id'
  | 'tenant_id'
  | 'oauth_access_token'
  | 'oauth_refresh_token'
  | 'oauth_expiry'
  | 'oauth_scopes'
>

type SignIn =
  { ok: true; fields: SignInFields } | { ok: false; errorCode: ConferencingFailure; error?: string }

export const conferencingConnectRequests = {
  'conferencing:connect': async (_event, request): Promise<ConferencingConnectAnswer> => {
    const { provider, existingId } = request
    if (provider !== 'teams' && provider !== 'zoom') {
      return { ok: false, errorCode: 'sign_in_failed', error: 'Unknown provider' }
    }
    // An existingId that is not a number is treated as absent, which makes this a connect without
    // a named entry.
    const id = typeof existingId === 'number' ? existingId : undefined
    const answer = await connectConferencing(provider, id)
    if (answer.ok) broadcast('conferencing:changed')
    return answer
  },
} satisfies Handlers

/** Nothing is stored before the sign-in and the profile have both succeeded. */
async function connectConferencing(
  provider: ConferencingProvider,
  existingId?: number,
): Promise<ConferencingConnectAnswer> {
  const signIn = provider === 'teams' ? await signInTeams() : await signInZoom()
  if (!signIn.ok) return signIn
  const { fields } = signIn
  // Without an account id from the profile no earlier entry can be recognised, so unless
  // existingId names one a new entry is created.
  const signedIn = fields.account_id ? findByProviderAccount(provider, fields.account_id) : undefined
  const named = existingId === undefined ? undefined : findIntegration(existingId)
  // The entry named by the caller wins, but only if it belongs to the same provider. A Zoom id
  // sent with a Teams sign-in is ignored, and the entry found by account id is used, if there is
  // one.
  const stored = named?.provider === provider ? named : signedIn
  // Two entries for one account would make it a matter of chance which tokens stay valid.
  if (stored && signedIn && stored.id !== signedIn.id) return { ok: false, errorCode: 'already_connected' }

  if (stored) {
    // The new tokens and profile fields replace the old ones, whereas a name that is not blank and
    // an existing mail account link survive the reconnect.
    const updated = update(stored.id!, {
      ...fields,
      display_name: stored.display_name.trim() || fields.display_name,
      linked_mail_account_id: stored.linked_mail_account_id ?? findMailAccountIdByEmail(fields.account_email),
    })
    // An entry that has gone by now makes update return undefined, and the sign-in is then stored
    // as a new entry instead of being lost.
    if (updated) return { ok: true, integration: toConferencingSummary(updated), reconnected: true }
  }
  const linked_mail_account_id = findMailAccountIdByEmail(fields.account_email)
  const created = create({ ...fields, provider, linked_mail_account_id })
  return { ok: true, integration: toConferencingSummary(created), reconnected: false }
}

async function signInTeams(): Promise<SignIn> {
  // Trimmed so that an id of mere spaces counts as missing and no sign-in is started with it.
  const clientId = textOf(settings().get('ms_oauth_client_id')).trim()
  if (!clientId) {
    console.error(
      'Microsoft Teams connect attempted without MICROSOFT_OAUTH_CLIENT_ID configured. Set it in the environment file or under "ms_oauth_client_id" in the settings, then restart the app.',
    )
    return { ok: false, errorCode: 'client_id_missing' }
  }
  const result = await startTeamsOAuth(clientId)
  if (!result.ok) return { ok: false, errorCode: 'sign_in_failed', error: result.error }
  const { tokens } = result
  if (!tokens.access_token) return { ok: false, errorCode: 'no_access_token' }
  const profile = await fetchGraphMe(tokens.access_token)
  if (!profile) return { ok: false, errorCode: 'profile_failed' }
  // The address falls back to the sign-in name when the profile has no mail. It serves as
  // account_email and is also looked up among the mail accounts.
  const address = textOf(profile.mail) || textOf(profile.userPrincipalName)
  return {
    ok: true,
    fields: {
      display_name: textOf(profile.displayName) || address || 'Microsoft Teams',
      account_email: address || null,
      account_id: textOf(profile.id) || null,
      tenant_id: textOf(profile.tenantId) || textOf(tokens.tenant_id) || null,
      ...tokenFields(tokens),
    },
  }
}

async function signInZoom(): Promise<SignIn> {
  const result = await startZoomOAuth()
  if (!result.ok) {
    // A code that the Zoom sign-in set itself is passed on; any other failure gets the general one
    // with its error text.
    return result.errorCode ? result : { ok: false, errorCode: 'sign_in_failed', error: result.error }
  }
  const { tokens } = result
  // Stricter than for Teams, where an access token alone is enough and a missing refresh token is
  // stored as empty.
  if (!tokens.access_token || !tokens.refresh_token) return { ok: false, errorCode: 'no_refresh_token' }
  const profile = await fetchZoomProfile(tokens.access_token)
  if (!profile) return { ok: false, errorCode: 'profile_failed' }
  const address = textOf(profile.email)
  // Empty parts are dropped before joining, so a profile with only the first name "Ada" gives
  // "Ada" without a stray space.
  const name = [profile.first_name, profile.last_name].map(textOf).filter(Boolean).join(' ').trim()
  return {
    ok: true,
    fields: {
      display_name: name || address || 'Zoom',
      account_email: address || null,
      account_id: textOf(profile.id) || null,
      tenant_id: null,
      ...tokenFields(tokens),
    },
  }
}

/**
 * Both callers have checked that the access token is there, which the non-null assertion relies
 * on.
 */
function tokenFields(tokens: OAuthTokens) {
  return {
    oauth_access_token: tokens.access_token!,
    oauth_refresh_token: tokens.refresh_token ?? '',
    oauth_expiry: expiryOf(tokens) ?? null,
    oauth_scopes: textOf(tokens.scope) || null,
  }
}

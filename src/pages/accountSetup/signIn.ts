import type { SubmittedCredentials } from '#main/accounts/channels.ts'
import type { SignInProvider } from '#main/accounts/shared/mailProviders.ts'
import { microsoftTenantForProvider } from '#main/accounts/shared/microsoftMailProviders.ts'
import { t } from '#pages/i18n.ts'
import { reasonFor } from '#pages/reasons.ts'

/** A token counts as expired a little before it is. */
const EXPIRY_MARGIN_MS = 30_000

type SignInOutcome = { ok: true; credentials: SubmittedCredentials } | { ok: false; problem: string }

/**
 * Lets the user sign in in the browser. The credentials hold the tokens only. An aborted
 * sign-in ends at Microsoft; at Google it runs out by itself. Without `scopes` it opens the mailbox.
 */
export function signInAt(
  at: SignInProvider,
  providerId: string,
  signal: AbortSignal,
  scopes?: string[],
): Promise<SignInOutcome> {
  return at === 'google' ? signInAtGoogle(scopes) : signInAtMicrosoft(providerId, signal, scopes)
}

async function signInAtGoogle(scopes?: string[]): Promise<SignInOutcome> {
  const clientId = textOf(await window.store.get('google_oauth_client_id')) || undefined
  const answer = await window.oauth.googleStart({ clientId, scopes })
  if (!answer.ok) return { ok: false, problem: signInProblem(answer.error) }
  return {
    ok: true,
    credentials: {
      oauth_access_token: answer.access_token,
      oauth_refresh_token: answer.refresh_token,
      oauth_expiry: answer.expires_at,
      oauth_client_id: answer.client_id,
    },
  }
}

async function signInAtMicrosoft(
  providerId: string,
  signal: AbortSignal,
  scopes?: string[],
): Promise<SignInOutcome> {
  const clientId = textOf(await window.store.get('ms_oauth_client_id'))
  const flowId = crypto.randomUUID()
  signal.addEventListener('abort', () => void window.oauth.microsoftCancel({ flowId }), { once: true })
  const answer = await window.oauth.microsoftStart({
    clientId,
    flowId,
    scopes,
    tenant: microsoftTenantForProvider(providerId),
  })
  if (!answer.ok) return { ok: false, problem: signInProblem(answer.error) }
  const { access_token, refresh_token, expires_in } = answer.tokens
  return {
    ok: true,
    credentials: {
      oauth_access_token: access_token,
      oauth_refresh_token: refresh_token,
      oauth_expiry: expires_in ? Date.now() + expires_in * 1_000 - EXPIRY_MARGIN_MS : undefined,
      oauth_client_id: clientId,
    },
  }
}

/** What the user reads of a sign-in that a provider refused, or that never ended. */
export function signInProblem(error: string): string {
  const reason =
    reasonFor(error) ?? (/timed out/i.test(error) ? t('settings.accounts.signInFailed') : undefined)
  return reason ?? t('accountWizard.signInFailed', { error: error.replace(/^Error: /, '') })
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

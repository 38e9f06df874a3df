import http from 'node:http'
import https from 'node:https'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { readBodyWithLimit } from '#main/connections/web/GuardedHttps.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import type { OAuthTokens } from '../channels.ts'

/** Without a sign of life, connecting included. */
const OAUTH_TIMEOUT_MS = 15_000
const LONGEST_ANSWER_MS = 60_000
const MAX_ANSWER_BYTES = 1_048_576

/** An access token counts as expired this long before it is. */
const EXPIRY_MARGIN_MS = 30_000
/** One that seems to live longer has its end from a clock that was ahead, or the clock is behind now. */
export const LONGEST_TOKEN_LIFE_MS = 2 * 60 * 60_000

export interface ProviderAnswer {
  status: number
  /** The parsed answer; undefined when it is no JSON. */
  json: unknown
  text: string
}

interface ProviderRequest {
  headers?: Record<string, string>
  /** Sent as a form by POST; without one the request is a GET. */
  form?: Record<string, string>
  /** The message of the failure when nothing arrives for 15 s. */
  timeoutMessage: string
}

/** Any status is an answer; only the network fails. No redirect is followed. */
export function askProvider(
  url: URL,
  { headers, form, timeoutMessage }: ProviderRequest,
): Promise<ProviderAnswer> {
  const body = form && new URLSearchParams(form).toString()
  const { request: send } = url.protocol === 'http:' ? http : https
  const { promise: answer, resolve, reject } = Promise.withResolvers<ProviderAnswer>()
  const options = {
    method: form ? 'POST' : 'GET',
    timeout: OAUTH_TIMEOUT_MS,
    signal: AbortSignal.timeout(LONGEST_ANSWER_MS),
    headers: {
      Accept: 'application/json',
      ...(body !== undefined && {
        'Content-Type': 'application/x-www-form-urlencoded',
        'Content-Length': Buffer.byteLength(body),
      }),
      ...headers,
    },
  }
  const request = send(url, options, response => {
    readBodyWithLimit(response, MAX_ANSWER_BYTES).then(bytes => {
      const text = bytes.toString()
      resolve({ status: response.statusCode ?? 0, json: parsedJson(text), text })
    }, reject)
  })
  request.on('timeout', () => {
    reject(new Error(timeoutMessage))
    request.destroy()
  })
  request.on('error', reject)
  request.end(body)
  return answer
}

/** A refusal of the token endpoint. An answer that is no JSON may hold tokens, so none of it enters the message. */
export class TokenRefusal extends Error {
  override readonly name = 'Error'
  readonly statusCode: number
  /** The OAuth error code, such as "invalid_grant". */
  readonly oauthError: string

  constructor({ status, json }: ProviderAnswer) {
    const { reason, error, error_description } = fieldsOf(json)
    super(textOf(reason) || textOf(error_description) || textOf(error) || `HTTP status ${status}`)
    this.statusCode = status
    this.oauthError = textOf(error)
  }
}

/** The endpoint's tokens; throws a `TokenRefusal` for anything else than JSON with a good status. */
export async function requestTokens(url: URL, request: ProviderRequest): Promise<OAuthTokens> {
  const answer = await askProvider(url, request)
  const isGood = answer.status >= 200 && answer.status < 300
  if (!isGood || typeof answer.json !== 'object' || answer.json === null) throw new TokenRefusal(answer)
  return answer.json as OAuthTokens
}

/** Epoch milliseconds; undefined when the provider named no life span. */
export function expiryOf({ expires_in }: OAuthTokens): number | undefined {
  const seconds = Number(expires_in)
  return seconds ? Date.now() + seconds * 1000 - EXPIRY_MARGIN_MS : undefined
}

const REVOKED_ERRORS = [
  'invalid_grant',
  'invalid_client',
  'interaction_required',
  'consent_required',
  'login_required',
]
const PASSING_ERRORS = ['temporarily_unavailable', 'server_error']

/**
 * What an answer without tokens says of the refresh token: it is dead, and only a new sign-in helps; or the provider is
 * out of reach, unless `isRefused`.
 */
export function refreshFailureOf(status: number, oauthError: string) {
  const error = oauthError.trim().toLowerCase()
  if (REVOKED_ERRORS.includes(error)) return { ok: false, kind: 'invalid-grant' } as const
  const isRefused = [400, 401].includes(status) && error !== '' && !PASSING_ERRORS.includes(error)
  return { ok: false, kind: 'transport', isRefused } as const
}

/** Whether a refresh failed for good, so that only a new sign-in helps; a server that was not reached has said nothing. */
export function isSignInRefused(error: unknown): boolean {
  if (!(error instanceof TokenRefusal)) return false
  const failure = refreshFailureOf(error.statusCode, error.oauthError)
  return failure.kind === 'invalid-grant' || failure.isRefused
}

/** The profile of a signed-in user; null when it cannot be read, for whatever reason. */
export async function fetchProfile(url: URL, accessToken: string): Promise<Record<string, unknown> | null> {
  try {
    const { status, json } = await askProvider(url, {
      headers: { Authorization: `Bearer ${accessToken}` },
      timeoutMessage: 'Profile request timed out',
    })
    const isProfile = status >= 200 && status < 300 && typeof json === 'object' && json !== null
    return isProfile ? (json as Record<string, unknown>) : null
  } catch {
    return null
  }
}

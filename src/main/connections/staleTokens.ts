import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

// A server's refusal of an access token says nothing about the account while the token may have expired: one that
// could not be renewed since the provider does not answer, and one that should live on, whose end was noted while this
// computer's clock was ahead. The latter is renewed once, and then the server has the last word.

const staleCredentials = new WeakSet<MailAccountCredentials>()
const refusedTokens = new Set<string | undefined>()
const replacements = new Set<string | undefined>()

export function noteStaleToken(credentials: MailAccountCredentials): void {
  staleCredentials.add(credentials)
}

/** For a token that can be renewed, and has not reached its end. */
export function noteLivingToken(credentials: MailAccountCredentials): void {
  if (!replacements.has(credentials.oauth_access_token)) staleCredentials.add(credentials)
}

export function wasTokenRefused({ oauth_access_token: token }: MailAccountCredentials): boolean {
  return refusedTokens.has(token)
}

export function noteTokenRenewed(old: MailAccountCredentials, accessToken: string): void {
  if (wasTokenRefused(old)) replacements.add(accessToken)
  // The provider may hand out the same one again.
  refusedTokens.delete(accessToken)
}

/** For a refused sign-in: the error to throw instead, which waits like a lost line. */
export function staleTokenError(credentials: MailAccountCredentials, refusal: unknown): Error | undefined {
  if (!staleCredentials.has(credentials)) return undefined
  refusedTokens.add(credentials.oauth_access_token)
  const error = new Error('the access token has to be renewed', { cause: refusal })
  return Object.assign(error, { code: 'ECONNABORTED' })
}

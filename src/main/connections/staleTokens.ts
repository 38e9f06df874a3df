import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

// While the provider does not answer, an expired token can't be renewed. It is tried all the same, since clocks
// differ, but a refusal then says nothing about the account.

const staleCredentials = new WeakSet<MailAccountCredentials>()

export function noteStaleToken(credentials: MailAccountCredentials): void {
  staleCredentials.add(credentials)
}

/** For a refused sign-in: the error to throw instead, which waits like a lost line. */
export function staleTokenError(credentials: MailAccountCredentials, refusal: unknown): Error | undefined {
  if (!staleCredentials.has(credentials)) return undefined
  const error = new Error('the provider did not renew the sign-in', { cause: refusal })
  return Object.assign(error, { code: 'ECONNABORTED' })
}

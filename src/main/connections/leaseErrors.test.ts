/*
 * Checks that each lease failure reason yields the right error class and message, and that the
 * predicates agree on it. Every table row passes through leaseFailureToError for account 3, and
 * the result is then classified.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  authCauseOf,
  isMissingCredentialsFailure,
  isPermanentLeaseFailure,
  isReauthRequiredFailure,
  leaseFailureToError,
} from './leaseErrors.ts'
import { isNetworkError } from './networkErrors.ts'

test('only a server out of reach is a network failure', () => {
  // The permanent reasons get this error too: if its code reached theirs, isNetworkError would
  // return true whatever the message says.
  const refused = Object.assign(new Error('connect'), { code: 'ECONNREFUSED' })
  const cases: [reason: string, original: unknown, name: string, message: string][] = [
    [
      'connect-failed',
      refused,
      'ImapConnectUnavailableError',
      'imap lease failed for account 3: ECONNREFUSED',
    ],
    [
      'connect-failed',
      undefined,
      'ImapConnectUnavailableError',
      'network error while reaching the mail server for account 3',
    ],
    ['no-credentials', refused, 'ImapAccountUnusableError', 'imap account not usable: 3 (no-credentials)'],
    [
      'reauth-required',
      refused,
      'ImapAuthRejectedError',
      'imap account rejected credentials: 3 (reauth-required)',
    ],
  ]
  for (const [reason, original, name, message] of cases) {
    const error = leaseFailureToError(3, reason, original)
    assert.deepEqual([error.name, error.message], [name, message])
    // The second row has no code, so it counts as a network failure only by the words "network
    // error" in its message.
    assert.equal(isNetworkError(error), reason === 'connect-failed')
    assert.equal(isPermanentLeaseFailure(reason), reason !== 'connect-failed')
    assert.equal(isMissingCredentialsFailure(error), reason === 'no-credentials')
    assert.equal(isReauthRequiredFailure(error), reason === 'reauth-required')
  }
  // No reason is set here, so signInGateCause alone must carry the answer.
  const paused = { authenticationFailed: true, signInGateCause: 'reauth-required' }
  assert.equal(authCauseOf(paused), 'reauth-required')
  assert.equal(isReauthRequiredFailure(paused), true)
})

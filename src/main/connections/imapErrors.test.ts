/*
 * Pins how raw errors are sorted into the answers that the rest of the mail code acts on: wait for
 * the network, pause the account, try again, or report. Most tests are tables of plain objects
 * that carry just the fields a case needs, and many rows hold two conflicting hints, to fix which
 * of them wins. The tests share no state and need no server.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  classifyAppendRefusal,
  describeImapError,
  describeImapRefusal,
  imapConnectionGoneError,
  isAuthenticationFailedError,
  isCredentialRejection,
  isImapConnectionClosed,
  isImapConnectionGone,
  isMissingMailboxError,
  isMissingMessageError,
  isTemporaryLoginRefusal,
} from './imapErrors.ts'
import { isNetworkError } from './networkErrors.ts'

// A code can outrank the words: ETIMEDOUT is a network error although its message speaks of
// authentication. ESOCKET does not decide alone, as a refused dial waits for the network while a
// certificate problem is reported.
test('what waits for the network and what is reported', () => {
  const cases: [error: unknown, isNetwork: boolean][] = [
    [{ code: 'ETIMEDOUT', message: 'authentication timed out' }, true],
    [{ code: 'NoConnection', message: 'Connection not available' }, true],
    [imapConnectionGoneError(), true],
    [{ code: 'ESOCKET', message: 'connect ECONNREFUSED' }, true],
    [{ code: 'ESOCKET', message: 'self-signed certificate' }, false],
    [{ code: 'GREETING_TIMEOUT', message: 'Failed to receive greeting' }, true],
    [{ message: 'Socket timeout' }, true],
    [{ message: 'Command timeout, connection lost' }, false],
    [{ code: 'CERT_HAS_EXPIRED', message: 'imap lease failed for account 3: CERT_HAS_EXPIRED' }, false],
    ['Network error', true],
    [{ message: 'Mailbox is full' }, false],
    [undefined, false],
  ]
  // The row's error serves as the failure message, to show which case broke.
  for (const [error, expected] of cases) assert.equal(isNetworkError(error), expected, JSON.stringify(error))
})

// A wrong "rejected" would pause an account whose password is good. "inuse" shows that codes match
// in any case, and "[UNAVAILABLE]" is found inside the raw response. "cleartext logins disabled"
// is temporary because the refusal concerns the line, not the password. The code
// AUTHENTICATIONFAILED outweighs "try again later" in the text.
test('wrong credentials, and a login refused for now', () => {
  const flagged = { authenticationFailed: true }
  const cases: [error: object, outcome: 'rejected' | 'temporary' | 'other'][] = [
    [{ ...flagged, serverResponseCode: 'AUTHENTICATIONFAILED' }, 'rejected'],
    [{ ...flagged, responseText: 'Wrong' }, 'rejected'],
    [{ message: 'Invalid credentials (Failure)' }, 'rejected'],
    [{ ...flagged, response: '3 NO [UNAVAILABLE] Try later' }, 'temporary'],
    [{ ...flagged, serverResponseCode: 'inuse' }, 'temporary'],
    ...[
      'Too many simultaneous connections. (Failure)',
      'Account exceeded command or bandwidth limits. (Failure)',
      'System Error (Failure)',
      'Server Unavailable. 15',
      'User is authenticated but not connected.',
      'Temporary problem, please try again later',
      'cleartext logins disabled',
    ].map((responseText): [object, 'temporary'] => [{ ...flagged, responseText }, 'temporary']),
    [
      { ...flagged, serverResponseCode: 'AUTHENTICATIONFAILED', responseText: 'Wrong, try again later' },
      'rejected',
    ],
    [{ code: 'ECONNRESET', message: 'read ECONNRESET' }, 'other'],
  ]
  for (const [error, outcome] of cases) {
    const found = isCredentialRejection(error)
      ? 'rejected'
      : isTemporaryLoginRefusal(error)
        ? 'temporary'
        : 'other'
    assert.equal(found, outcome, JSON.stringify(error))
    // Both kinds of refused login count as failed authentication; a reset connection does not.
    assert.equal(isAuthenticationFailedError(error), outcome !== 'other')
  }
})

// "[TRYCREATE] No" has no separate code and is recognised by its text. In "doesn't" the pattern
// accepts whatever character stands for the apostrophe.
test('a missing folder is not a missing message', () => {
  const cases: [error: object, missing: 'folder' | 'message' | undefined][] = [
    [{ serverResponseCode: 'NONEXISTENT' }, 'folder'],
    [{ responseText: '[TRYCREATE] No' }, 'folder'],
    [{ responseText: "Mailbox doesn't exist: Snoozed" }, 'folder'],
    [{ responseText: 'No such folder' }, 'folder'],
    [{ responseText: 'Message not found' }, 'message'],
    [{ message: 'Command failed' }, undefined],
    [{}, undefined],
  ]
  for (const [error, missing] of cases) {
    const found = isMissingMailboxError(error)
      ? 'folder'
      : isMissingMessageError(error)
        ? 'message'
        : undefined
    assert.equal(found, missing, JSON.stringify(error))
  }
})

// The order of the checks decides the mixed rows. "Mailbox is full" with UNAVAILABLE and "Over
// quota, try again later" are both "rejected", because the temporary hint is tested before the
// quota wording. LIMIT depends on its text: "Message is too large" is final, "Enough for today" is
// not.
test('why an APPEND was refused', () => {
  const cases: [code: string, text: string, refusal: ReturnType<typeof classifyAppendRefusal>][] = [
    ['OVERQUOTA', '', 'over-quota'],
    ['', 'Quota exceeded (mailbox for user is full)', 'over-quota'],
    ['LIMIT', 'Message is too large', 'too-big'],
    ['LIMIT', 'Enough for today', 'rejected'],
    ['', 'Message size exceeds the maximum', 'too-big'],
    ['UNAVAILABLE', 'Mailbox is full', 'rejected'],
    ['', 'Over quota, try again later', 'rejected'],
    ['TRYCREATE', '', 'missing-folder'],
    ['', 'Mailbox does not exist', 'missing-folder'],
    ['', '', 'rejected'],
  ]
  for (const [code, text, refusal] of cases) {
    assert.equal(
      classifyAppendRefusal({ serverResponseCode: code, responseText: text }),
      refusal,
      code + text,
    )
  }
  // An error without a code or words of its own is judged by the recorded reason attached to it.
  const serverReason = { code: 'LIMIT', text: 'Message is too large' }
  assert.equal(classifyAppendRefusal({ serverReason }), 'too-big')
})

test("the server's own words", () => {
  const message = 'Command failed'
  // A blank server text is skipped, so the client's message comes through.
  assert.equal(describeImapError({ responseText: ' ', message }), message)
  assert.equal(describeImapError({ responseText: 'Full', response: '3 NO Full', message }), 'Full')
  assert.equal(describeImapError({}), 'Unknown IMAP error')
  assert.equal(describeImapError(' odd '), 'odd')
  assert.equal(
    describeImapRefusal({ serverResponseCode: 'OVERQUOTA', responseText: 'Full' }),
    '[OVERQUOTA] Full',
  )
  // The message stands in for the server's words because there is a code.
  assert.equal(
    describeImapRefusal({ serverResponseCode: 'TOOBIG', message: 'Over 5 MB' }),
    '[TOOBIG] Over 5 MB',
  )
  // The code sits in the parsed answer, in the first section of the first attribute, and comes out
  // in capitals.
  const response = { attributes: [{ section: [{ value: 'Unavailable' }] }] }
  assert.equal(describeImapRefusal({ response, responseText: 'Busy' }), '[UNAVAILABLE] Busy')
  // Without a code the message is left out, so an error of the program does not pass for a
  // server's refusal.
  assert.equal(describeImapRefusal(new Error('A bug of our own')), '')
  assert.equal(describeImapRefusal({ responseText: 'x'.repeat(500) }).length, 300)
})

// An open connection with no folder selected is gone but not closed: an empty answer from it
// proves nothing about the mails.
test('a connection without a selected folder, and one that has ended', () => {
  const client = { usable: true, state: 2, mailbox: false } as const
  assert.deepEqual([isImapConnectionClosed(client), isImapConnectionGone(client)], [false, true])
  // The server said BYE, and the client has not noticed yet.
  assert.equal(isImapConnectionClosed({ ...client, state: 4 }), true)
  // The destroyed socket counts although `usable` is still true.
  assert.equal(isImapConnectionClosed({ ...client, socket: { destroyed: true } }), true)
  // No client at all is not closed, yet gone, since it has no folder.
  assert.deepEqual([isImapConnectionClosed(null), isImapConnectionGone(null)], [false, true])
})

/*
 * Checks on a mocked clock how refused logins pause an account and what ends or suspends that
 * pause. The gates live at module level, so their entries outlast a test and must be cleared
 * between tests. Two listeners registered once record the gate's events and count pause changes,
 * which lets a test tell a new pause from a repeated refusal.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import {
  forgetSignInGate,
  imapGate as gate,
  noteSignedIn,
  onSignInPausesChanged,
  signInPauseCauses,
  smtpSignInGate,
} from './AccountSignInGate.ts'

const MINUTE = 60_000
const start = Date.now()
const credentials = { incoming_server: 'mail.example.test', incoming_port: 993, incoming_password: 'wrong' }

const events: string[] = []
const changes = mock.fn()
onSignInPausesChanged(changes)
gate.onChange(({ type, accountId }) => events.push(`${type} ${accountId}`))
mock.timers.enable({ apis: ['Date'] })

beforeEach(() => {
  mock.timers.setTime(start)
  // Clears the IMAP gate only; a test that pauses the SMTP gate must clean up itself. Forgetting
  // calls the pause listeners, so the call count is reset afterwards.
  for (const id of gate.pausedIds()) gate.forget(id)
  events.length = 0
  changes.mock.resetCalls()
})

test('a refused account is dialled once in half an hour', () => {
  assert.equal(gate.beginAttempt(1), null)
  assert.equal(gate.noteRejected(1, credentials, 'auth-rejected', 'No such user'), true)
  const pause = { cause: 'auth-rejected', detail: 'No such user' }
  mock.timers.setTime(start + 30 * MINUTE - 1)
  assert.deepEqual(gate.verdict(1, credentials), pause)
  assert.deepEqual(gate.beginAttempt(1), pause)

  mock.timers.setTime(start + 30 * MINUTE)
  assert.deepEqual([gate.pausedIds(), gate.blockedIds()], [[1], []])
  // A client that is built and never connected costs no attempt.
  for (let i = 0; i < 3; i++) assert.equal(gate.verdict(1, credentials), null)
  // Claiming the attempt moves the due time to 60 minutes after the start, so the next claim is
  // refused.
  assert.equal(gate.beginAttempt(1), null)
  assert.deepEqual(gate.beginAttempt(1), pause)
  assert.deepEqual(gate.blockedIds(), [1])

  // Same fingerprint, so no new pause; the empty detail leaves "No such user" in place.
  assert.equal(gate.noteRejected(1, credentials, 'auth-rejected', ''), false)
  assert.deepEqual(events, ['rejected 1'])
  assert.equal(changes.mock.callCount(), 1)
  gate.noteRejected(1, credentials, 'reauth-required')
  assert.deepEqual(gate.pause(1), { ...pause, cause: 'reauth-required' })
  assert.deepEqual([events.length, changes.mock.callCount()], [1, 2])
})

test('the user, a new password and a successful login open the way', () => {
  const pause = () => gate.noteRejected(1, credentials, 'auth-rejected')
  pause()
  gate.allowRetry([1, 2])
  assert.equal(gate.beginAttempt(1), null)
  assert.notEqual(gate.beginAttempt(1), null)
  gate.allowRetry([1])
  gate.noteRejected(1, credentials, 'reauth-required')
  assert.deepEqual(gate.blockedIds(), [1], 'a revoked grant uses the retry up')

  // Port '993' and 993 give the same fingerprint, and the token is not part of it, so the pause
  // holds.
  const refreshed = { ...credentials, incoming_port: '993' as unknown as number, oauth_access_token: 'new' }
  assert.notEqual(gate.verdict(1, refreshed), null)
  assert.equal(gate.verdict(1, { ...credentials, incoming_password: 'right' }), null)
  assert.equal(gate.isPaused(1), false)
  pause()
  gate.noteSignedIn(1)
  pause()
  gate.forget(1)
  assert.equal(gate.beginAttempt(1), null)
  const lifted = ['rejected 1', 'lifted 1']
  // Account 2 was never paused and gets no retry event, and forgetting emits none, so the list
  // ends with a rejection.
  assert.deepEqual(events, ['rejected 1', 'retry 1', 'retry 1', 'lifted 1', ...lifted, 'rejected 1'])
})

test('a clock that was set back does not lengthen a pause', () => {
  gate.noteRejected(1, credentials, 'auth-rejected')
  mock.timers.setTime(start - 60 * MINUTE)
  // The due time moves from start + 30 to start - 30 minutes; otherwise the wait would last 90
  // minutes.
  gate.pullBack(60 * MINUTE)
  mock.timers.setTime(start - 30 * MINUTE)
  assert.deepEqual(gate.blockedIds(), [])
})

test('an account counts once, with its IMAP pause before its SMTP pause', () => {
  smtpSignInGate.noteRejected(3, {}, 'auth-rejected')
  smtpSignInGate.noteRejected(2, {}, 'auth-rejected')
  gate.noteRejected(2, {}, 'reauth-required')
  assert.deepEqual(signInPauseCauses(), [
    { accountId: 2, cause: 'reauth-required' },
    { accountId: 3, cause: 'auth-rejected' },
  ])
  for (const id of [2, 3]) forgetSignInGate(id)
  assert.deepEqual(signInPauseCauses(), [])
})

test('an account that receives again may send at once, too', () => {
  for (const side of [gate, smtpSignInGate]) side.noteRejected(1, {}, 'auth-rejected')
  assert.deepEqual(smtpSignInGate.blockedIds(), [1])
  noteSignedIn(1)
  assert.deepEqual(smtpSignInGate.blockedIds(), [])
  // The login only granted SMTP a retry, so its pause entry still has to be removed.
  forgetSignInGate(1)
})

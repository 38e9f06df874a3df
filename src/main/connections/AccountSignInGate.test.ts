import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import {
  createSignInGate,
  forgetSignInGate,
  imapGate,
  noteSignedIn,
  onSignInPausesChanged,
  type SignInCredentials,
  signInFingerprint,
  signInPauseCauses,
  smtpSignInGate,
} from './AccountSignInGate.ts'

const MINUTE = 60_000
const start = Date.now()
const credentials = { incoming_server: 'mail.example.test', incoming_port: 993, incoming_password: 'wrong' }
const refused = signInFingerprint(credentials)

let gate: ReturnType<typeof createSignInGate>
const events: string[] = []
const changes = mock.fn()
onSignInPausesChanged(changes)

beforeEach(() => {
  gate = createSignInGate(signInFingerprint, 'test')
  gate.onChange(({ type, accountId }) => events.push(`${type} ${accountId}`))
  events.length = 0
  changes.mock.resetCalls()
})

test('a refused account is dialled once in half an hour', () => {
  assert.equal(gate.beginAttempt(1, start), null)
  assert.equal(gate.noteRejected(1, refused, 'auth-rejected', 'No such user', start), true)
  const pause = { cause: 'auth-rejected', detail: 'No such user' }
  assert.deepEqual(gate.verdict(1, credentials, start + 30 * MINUTE - 1), pause)
  assert.deepEqual(gate.beginAttempt(1, start + 30 * MINUTE - 1), pause)

  const due = start + 30 * MINUTE
  assert.deepEqual([gate.pausedIds(), gate.blockedIds(due)], [[1], []])
  // A client that is built and never connected costs no attempt.
  for (let i = 0; i < 3; i++) assert.equal(gate.verdict(1, credentials, due), null)
  assert.equal(gate.beginAttempt(1, due), null)
  assert.deepEqual(gate.beginAttempt(1, due), pause)
  assert.deepEqual(gate.blockedIds(due), [1])

  assert.equal(gate.noteRejected(1, refused, 'auth-rejected', '', due), false)
  assert.equal(gate.pausedUntil(1), due + 30 * MINUTE)
  assert.deepEqual(events, ['rejected 1'])
  assert.equal(changes.mock.callCount(), 1)
  gate.noteRejected(1, refused, 'reauth-required', undefined, due)
  assert.deepEqual(gate.pause(1), { ...pause, cause: 'reauth-required' })
  assert.deepEqual([events.length, changes.mock.callCount()], [1, 2])
})

test('the user, a new password and a successful login open the way', () => {
  const pause = () => gate.noteRejected(1, refused, 'auth-rejected', undefined, start)
  pause()
  gate.allowRetry([1, 2])
  assert.equal(gate.beginAttempt(1, start), null)
  assert.notEqual(gate.beginAttempt(1, start), null)
  gate.allowRetry([1])
  gate.noteRejected(1, refused, 'reauth-required', undefined, start)
  assert.deepEqual(gate.blockedIds(start), [1], 'a revoked grant uses the retry up')

  const refreshed = { ...credentials, incoming_port: '993' as unknown as number, oauth_access_token: 'new' }
  assert.notEqual(gate.verdict(1, refreshed, start), null)
  assert.equal(gate.verdict(1, { ...credentials, incoming_password: 'right' }, start), null)
  assert.equal(gate.isPaused(1), false)
  pause()
  gate.noteSignedIn(1)
  pause()
  gate.forget(1)
  assert.equal(gate.beginAttempt(1, start), null)
  const lifted = ['rejected 1', 'lifted 1']
  assert.deepEqual(events, ['rejected 1', 'retry 1', 'retry 1', 'lifted 1', ...lifted, 'rejected 1'])
})

test('a clock that was set back does not lengthen a pause', () => {
  const back = 60 * MINUTE
  gate.noteRejected(1, refused, 'auth-rejected', undefined, start - 10 * MINUTE)
  gate.noteRejected(2, refused, 'auth-rejected', undefined, start + 90 * MINUTE)
  gate.pullBack(back, start)
  assert.deepEqual([gate.pausedUntil(1), gate.pausedUntil(2)], [start, start + 60 * MINUTE])
})

test('an account counts once, with its IMAP pause before its SMTP pause', () => {
  const reject = (of: typeof imapGate, id: number, cause: 'auth-rejected' | 'reauth-required') =>
    of.noteRejected(id, of.fingerprint({} satisfies SignInCredentials), cause)
  reject(smtpSignInGate, 3, 'auth-rejected')
  reject(smtpSignInGate, 2, 'auth-rejected')
  reject(imapGate, 2, 'reauth-required')
  assert.deepEqual(signInPauseCauses(), [
    { accountId: 2, cause: 'reauth-required' },
    { accountId: 3, cause: 'auth-rejected' },
  ])
  for (const id of [2, 3]) forgetSignInGate(id)
  assert.deepEqual(signInPauseCauses(), [])
})

test('an account that receives again may send at once, too', () => {
  for (const side of [imapGate, smtpSignInGate]) side.noteRejected(1, side.fingerprint({}), 'auth-rejected')
  assert.deepEqual(smtpSignInGate.blockedIds(), [1])
  noteSignedIn(1)
  assert.deepEqual(smtpSignInGate.blockedIds(), [])
  forgetSignInGate(1)
})

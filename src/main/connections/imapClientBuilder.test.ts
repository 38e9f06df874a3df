/*
 * Leases IMAP connections from a running Dovecot server and checks when an OAuth token is renewed,
 * and which failure a lease reports when signing in does not work. A test saves an account through
 * `newAccount`, leases through `leaseImapClientResult` or `leaseFailure`, and then counts token
 * requests, logins or window events. The provider is simulated: `refresh` returns whatever
 * `answer` holds at that moment, so a test sets `answer` before it leases. Server and stored
 * accounts are shared by all tests, which stay apart because account numbers are not used twice.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, mock, test } from 'node:test'
import { provideAccountNotices } from '#main/foundation/addresses/accountNotices.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { leaseFailure, provideTestAccounts } from '#test/mailAccounts.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { announceSignInPauses, isSignInPaused, onSignInPausesChanged } from './AccountSignInGate.ts'
import { accountServices, type TokenRefreshResult } from './accountServices.ts'
import { prepareCredentials } from './imapClientBuilder.ts'
import { staleTokenError } from './staleTokens.ts'
import { cleanupAllImapConnections, leaseImapClientResult } from './useImapflow.ts'

const DAY = 24 * 60 * 60_000
const user = 'alice@example.test'
const events: [channel: string, payload: unknown][] = []
let server: Dovecot
/** What the provider answers to a token request; one that throws is a bug of ours. */
let answer: () => TokenRefreshResult
const refresh = mock.fn(async () => answer())
const accounts = provideTestAccounts({ requestNewTokens: refresh })

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  // The only window is a fake one, so what is broadcast to windows ends up in `events` as channel
  // and payload.
  const page = { isDestroyed: () => false, send: (...event: [string, unknown]) => events.push(event) }
  mock.method(windows, 'all', () => [{ isDestroyed: () => false, page }] as unknown as AppWindow[])
  provideAccountNotices({ translate: (key: string) => key, readRows: () => [] })
  onSignInPausesChanged(announceSignInPauses)
  server = await startDovecot()
})
// The default answer is a token good for a day; it is made when the request comes, not here.
beforeEach(() => {
  refresh.mock.resetCalls()
  events.length = 0
  answer = () => ({ ok: true, access_token: server.accessToken(user), expires_at: Date.now() + DAY })
})
// Connections are closed first, while their server still runs.
after(async () => {
  await cleanupAllImapConnections()
  await server.stop()
})

let accountId = 0
/**
 * Without settings the account is due for renewal in two ways: its token ran out 60 seconds ago,
 * and its noted expiry is only 20 seconds ahead. A test that wants a working token must override
 * the token itself, since the expiry alone does not make the server accept it.
 */
function newAccount(settings: Parameters<typeof accounts.save>[1] = {}): number {
  accounts.save(++accountId, {
    provider: 'microsoft365',
    incoming_port: server.port,
    incoming_password: '',
    oauth_access_token: server.accessToken(user, -60),
    oauth_refresh_token: 'grant',
    oauth_client_id: 'client',
    oauth_expiry: Date.now() + 20_000,
    ...settings,
  })
  return accountId
}

test('a token about to expire is renewed once for all who wait for it', async () => {
  const id = newAccount()
  const leases = await Promise.all([1, 2, 3].map(() => leaseImapClientResult(id)))
  assert.ok(leases.every(lease => lease.client))
  assert.equal(refresh.mock.callCount(), 1)
  // The new expiry is a day ahead, so a later lease must not ask again.
  assert.equal(await leaseFailure(id), undefined)
  assert.equal(refresh.mock.callCount(), 1)
})

test('a token is left alone while it lives, and where nothing can renew it', async () => {
  const good = { oauth_access_token: server.accessToken(user) }
  // The last two entries keep the expiry of 20 seconds from `newAccount`, which would otherwise
  // call for a renewal; only the missing client id or refresh token prevents it. An expiry of -1
  // must not count as long past.
  const settings = [
    { oauth_expiry: Date.now() + DAY },
    { oauth_expiry: Date.now() + 700 * DAY },
    { oauth_expiry: -1 },
    { oauth_client_id: '' },
    { oauth_refresh_token: '' },
  ]
  for (const more of settings) assert.equal(await leaseFailure(newAccount({ ...good, ...more })), undefined)
  assert.equal(refresh.mock.callCount(), 0)
})

test('a renewed token signs in although the disk has no room for it', async t => {
  // The stored token has expired, so the lease can only succeed with the renewed one, straight
  // from the answer.
  t.mock.method(accountServices(), 'storeRefreshedOAuthTokens', () => 'failed')
  assert.equal(await leaseFailure(newAccount()), undefined)
})

test('a revoked grant is reported once and dials nobody', async () => {
  answer = () => ({ ok: false, kind: 'invalid-grant' })
  const logins = server.logins()
  const id = newAccount()
  // Only the first round reaches the provider; the other two must fail alike without a request or
  // a login.
  for (let i = 0; i < 3; i++) assert.equal(await leaseFailure(id), 'reauth-required')
  assert.equal(refresh.mock.callCount(), 1)
  assert.equal(server.logins(), logins)
  // Gives events sent from a timer the time to arrive.
  await new Promise(resolve => setTimeout(resolve, 5))
  const pauses = [{ accountId: id, cause: 'reauth-required' }]
  assert.deepEqual(
    events.map(([channel]) => channel),
    ['show-toast', 'mail-account:sign-in-pauses-changed'],
  )
  assert.deepEqual(events[1]![1], pauses)
})

test('a grant that the user has replaced meanwhile pauses nobody when it is refused', async () => {
  const id = newAccount()
  // The save happens while the request is under way, so the refusal concerns "grant" when "new
  // grant" is already stored.
  answer = () => {
    accounts.save(id, {
      oauth_refresh_token: 'new grant',
      oauth_access_token: server.accessToken(user),
      oauth_expiry: Date.now() + DAY,
    })
    return { ok: false, kind: 'invalid-grant' }
  }
  assert.equal(await leaseFailure(id), undefined)
  assert.equal(isSignInPaused(id), false)
})

test('without new tokens the stored one has its chance, and while the provider is away its refusal pauses nobody', async () => {
  answer = () => ({ ok: false, kind: 'transport' })
  assert.equal(await leaseFailure(newAccount({ oauth_access_token: server.accessToken(user) })), undefined)
  // This token has expired, so the server refuses it, yet the result is the passing
  // "connect-failed" and not "auth-rejected".
  const id = newAccount()
  assert.equal(await leaseFailure(id), 'connect-failed')
  assert.equal(isSignInPaused(id), false)
  // The provider wants something else of the user, who would never hear of it.
  answer = () => ({ ok: false, kind: 'transport', isRefused: true })
  assert.equal(await leaseFailure(newAccount()), 'auth-rejected')
  answer = () => {
    throw new Error('Unexpected')
  }
  assert.equal(await leaseFailure(newAccount({ oauth_access_token: server.accessToken(user) })), undefined)
})

test('a token that has expired before its noted end is renewed once; what refuses the new one refuses the account', async () => {
  // The noted expiry is a year ahead though the token has run out, so only the server's refusal
  // can reveal it.
  const id = newAccount({ oauth_expiry: Date.now() + 365 * DAY })
  assert.equal(await leaseFailure(id), 'connect-failed')
  assert.equal(isSignInPaused(id), false)
  assert.equal(await leaseFailure(id), undefined)
  assert.equal(refresh.mock.callCount(), 1)

  answer = () => ({ ok: true, access_token: server.accessToken(user, -30), expires_at: Date.now() + DAY })
  const refused = newAccount({
    oauth_access_token: server.accessToken(user, -90),
    oauth_expiry: Date.now() + DAY,
  })
  // The leases run one after the other, as each is awaited before the next begins. The first
  // failure still leaves hope in a renewal; once the renewed token, itself expired, is refused
  // too, the rejection stays.
  assert.deepEqual(
    [await leaseFailure(refused), await leaseFailure(refused), await leaseFailure(refused)],
    ['connect-failed', 'auth-rejected', 'auth-rejected'],
  )
})

test('a token that the outgoing server refuses, and the provider hands out again, is not renewed with every connection', async () => {
  const token = server.accessToken(user)
  answer = () => ({ ok: true, access_token: token, expires_at: Date.now() + DAY })
  const id = newAccount({ oauth_access_token: token, oauth_expiry: Date.now() + DAY })
  const { credentials } = await prepareCredentials(id, accounts.stored.get(id)!)
  // Reports the token as refused without any sending. Its expiry is a day ahead, so this report is
  // the sole reason for the one renewal counted below, and getting the same token back must not
  // cause a second.
  assert.ok(staleTokenError(credentials, 'refused'))
  for (let i = 0; i < 3; i++) assert.equal(await leaseFailure(id), undefined)
  assert.equal(refresh.mock.callCount(), 1)
})

test('an account that has nothing to sign in with', async () => {
  assert.equal(
    await leaseFailure(newAccount({ oauth_access_token: '', oauth_refresh_token: '' })),
    'no-auth-material',
  )
  // Takes a number under which nothing was saved.
  assert.equal(await leaseFailure(++accountId), 'no-credentials')
  // Zero is never given out, because the counter is raised before use.
  assert.equal(await leaseFailure(0), 'invalid-account-id')
})

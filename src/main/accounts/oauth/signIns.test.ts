/*
 * Runs the sign-ins of four providers through the app's request channels against one test provider
 * server, from the opened address to the returned tokens or stored account. The opener is replaced
 * in each sign-in test by a function that plays the browser, so the test decides which callbacks
 * arrive and when. Database and provider are shared by the whole file, which is why a test that
 * changes the provider's behaviour has to put it back. The last tests cover refreshing and how its
 * failures are sorted.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { after, afterEach, mock, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { handleRequests } from '#main/runtime/requests.ts'
import { answerRequest, channels } from '#platform/channels.ts'
import { opener } from '#platform/opener.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { startSignInServer } from '#test/servers/signIn.ts'
import { conferencingConnectRequests } from '../conferencing/ConferencingConnect.ts'
import { findAll } from '../conferencing/IntegrationDAO.ts'
import { handleZoomCallback, refreshZoomToken, seedZoomClientSecret } from '../conferencing/OAuthZoom.ts'
import { refreshMicrosoftTokenResult } from './MicrosoftOAuthShared.ts'
import { googleSignInRequests } from './OAuthGoogle.ts'
import { refreshGoogleAccessTokenResult } from './OAuthGoogleClient.ts'
import { microsoftSignInRequests } from './OAuthMicrosoft.ts'
import { refreshFailureOf } from './providerRequests.ts'

const database = openTestDatabase()
const provider = await startSignInServer()
// `signInUrl` reads this variable at each call, so setting it after the imports is early enough,
// and a later test can point it elsewhere halfway through.
process.env.ZV_SIGN_IN_SERVER = provider.url
database.settings.set('ms_oauth_client_id', 'app')
database.settings.set('zoom_oauth_client_id', 'app')
process.env.ZOOM_OAUTH_REDIRECT_URI = 'https://pendravell.example/oauth/zoom-redirect.html'
seedZoomClientSecret('app secret')
handleRequests(googleSignInRequests)
handleRequests(microsoftSignInRequests)
handleRequests(conferencingConnectRequests)
channels.setGuard(() => null)

after(async () => {
  provider.stop()
  await database.close()
})
afterEach(() => {
  provider.refusal = null
  // Empties the log in place, so the count of one request per sign-in below holds whatever ran
  // before.
  provider.requests.length = 0
})

interface Answer {
  ok: boolean
  error?: string
  cancelled?: boolean
  refresh_token?: string
  tokens?: { refresh_token: string }
  integration?: { account_email: string }
}
const ask = (channel: string, request: object) =>
  answerRequest({} as RequestEvent, channel, [request]) as Promise<Answer>

const SIGN_INS: Record<string, () => Promise<Answer>> = {
  Google: () => ask('oauth:google:start', { clientId: 'app' }),
  Microsoft: () => ask('oauth:microsoft:start', { clientId: 'app', tenant: 'common' }),
  Teams: () => ask('conferencing:connect', { provider: 'teams' }),
  Zoom: () => ask('conferencing:connect', { provider: 'zoom' }),
}

/** The user's browser: signs in at the provider, and returns where that sends it back to. */
async function signInWithBrowser(url: string): Promise<URL> {
  const { headers } = await fetch(url, { redirect: 'manual' })
  return new URL(headers.get('location')!)
}

/** Follows the way back to the app; Zoom's leads over a page that opens an address of the app's scheme. */
async function comeBack(callback: URL): Promise<number> {
  if (callback.protocol === 'http:') return (await fetch(callback)).status
  await handleZoomCallback(`pendravell://oauth/zoom${callback.search}`)
  return 0
}

/**
 * The mock does not wait for `browse`: a sign-in that awaits the opener could otherwise never get
 * to the callback that `browse` itself is waiting to deliver.
 */
const useBrowser = (browse: (url: string) => Promise<unknown>) =>
  mock.method(opener, 'openExternal', async (url: string) => void browse(url))

for (const [name, signIn] of Object.entries(SIGN_INS)) {
  test(`${name}: only the first callback of this very sign-in counts`, async () => {
    const statuses: number[] = []
    const done = Promise.withResolvers<void>()
    useBrowser(async url => {
      const callback = await signInWithBrowser(url)
      // An address that cannot be read.
      if (name !== 'Zoom') statuses.push((await fetch(`${callback.origin}//`)).status)
      // A copy that differs only in its state. It goes ahead of the true callback, so the test
      // also shows that a forged one does not end the waiting sign-in.
      const forged = new URL(callback)
      forged.searchParams.set('state', 'f'.repeat(64))
      statuses.push(await comeBack(forged))
      // Whichever comes second may find the listener gone.
      const comesBack = () => comeBack(callback).catch(() => 409)
      // Both are sent at once. One gets 200; the other gets 409, either from the listener or from
      // the catch above when the connection fails, so the outcome is the same in either order.
      statuses.push(...(await Promise.all([comesBack(), comesBack()])))
      done.resolve()
    })
    const answer = await signIn()
    // The sign-in may be answered before the losing callback is, and `statuses` is complete only
    // after both.
    await done.promise
    assert.equal(answer.ok, true, answer.error)
    assert.equal(provider.requests.length, 1)
    // 404 is for the unreadable address, 400 for the forged state, 200 and 409 for the pair. Zoom
    // is left out because its callbacks are handed over directly and `comeBack` returns 0 for
    // them.
    if (name !== 'Zoom') assert.deepEqual(statuses.toSorted(), [200, 400, 404, 409])
    const stored = JSON.stringify(db.prepare('SELECT * FROM conferencing_integrations').all())
    if (name === 'Teams' || name === 'Zoom') {
      assert.equal(answer.integration?.account_email, provider.user)
      // Matches against the whole JSON text, so even a field with "token" in its name would fail
      // here.
      assert.doesNotMatch(JSON.stringify(answer), /token/)
      assert.match(stored, /zvsec:v1:/)
    } else {
      // Microsoft's answer holds its tokens under `tokens`, Google's holds them at the top level.
      assert.ok((answer.tokens ?? answer).refresh_token)
    }
  })

  test(`${name}: a refusal and a closed browser are told`, async () => {
    provider.refusal = { error: 'access_denied', error_description: 'The user said no' }
    useBrowser(async url => comeBack(await signInWithBrowser(url)))
    const refused = await signIn()
    assert.equal(refused.ok, false)
    assert.match(refused.error!, /The user said no/)

    const opened = Promise.withResolvers<void>()
    useBrowser(async () => opened.resolve())
    // The fake clock has to be in place before the sign-in starts, or its timeout would run on
    // real time. Only `setTimeout` is faked, so `nextTurn` still works.
    mock.timers.enable({ apis: ['setTimeout'] })
    const waiting = signIn()
    await opened.promise
    // Gives the sign-in a turn to go on after the opener was called, before the clock jumps by
    // three minutes.
    await nextTurn()
    mock.timers.tick(180_000)
    mock.timers.reset()
    assert.match((await waiting).error!, /timed out/)
  })
}

test('the browser shows why Google gave no way in', async () => {
  // The exchange succeeds but brings an empty access token, so the failure has to come from the
  // app's own check and not from a refusal.
  provider.newAccessToken = () => ''
  const shown = Promise.withResolvers<string>()
  useBrowser(async url => shown.resolve(await (await fetch(await signInWithBrowser(url))).text()))
  assert.equal((await SIGN_INS.Google!()).error, 'No access token received from Google')
  assert.equal(await shown.promise, 'No access token received.')
  // The provider is shared, and later tests need real tokens from it again.
  provider.newAccessToken = () => randomUUID()
})

test('a new sign-in at Microsoft ends the one before, and cancelling ends the named one only', async () => {
  const opened: (() => void)[] = []
  // Queues a resolver that the next opening of the browser takes. It must be called before the
  // sign-in is started: an opening that finds the queue empty is lost, and the wait would not end.
  const nextOpened = () => new Promise<void>(resolve => opened.push(resolve))
  useBrowser(async () => opened.shift()?.())
  let isOpen = nextOpened()
  const first = ask('oauth:microsoft:start', { clientId: 'app', flowId: 'first' })
  await isOpen
  isOpen = nextOpened()
  const second = ask('oauth:microsoft:start', { clientId: 'app', flowId: 'second' })
  await isOpen
  assert.deepEqual(await first, {
    ok: false,
    cancelled: true,
    error: 'Superseded by new sign-in attempt',
  })
  // The first flow is over by now, so cancelling it by name finds nothing and must leave the
  // second one waiting.
  assert.equal((await ask('oauth:microsoft:cancel', { flowId: 'first' })).cancelled, false)
  assert.equal((await ask('oauth:microsoft:cancel', { flowId: 'second' })).cancelled, true)
  assert.equal((await second).cancelled, true)
})

test('refresh tokens rotate at Microsoft and Zoom, and a revoked grant is told from a dead line', async () => {
  useBrowser(async url => comeBack(await signInWithBrowser(url)))
  const microsoft = (await SIGN_INS.Microsoft!()).tokens!.refresh_token
  const renewed = await refreshMicrosoftTokenResult('common', 'app', microsoft)
  assert.ok(renewed.ok && renewed.refresh_token && renewed.refresh_token !== microsoft)

  await SIGN_INS.Zoom!()
  const zoom = findAll().find(account => account.provider === 'zoom')!.oauth_refresh_token!
  assert.notEqual((await refreshZoomToken(zoom))?.refresh_token, zoom)
  // The refresh one line above has used this token up, so the second try with it yields null.
  assert.equal(await refreshZoomToken(zoom), null)

  const google = (await SIGN_INS.Google!()).refresh_token!
  assert.equal((await refreshGoogleAccessTokenResult('app', '', google)).ok, true)
  provider.revoke(google)
  provider.revoke(renewed.refresh_token)
  const failures = [
    await refreshGoogleAccessTokenResult('app', '', google),
    await refreshMicrosoftTokenResult('common', 'app', renewed.refresh_token),
  ]
  // Takes the provider out of reach for one refresh. The same revoked Google token now gives
  // "transport", because no answer arrived that could tell of the revocation.
  process.env.ZV_SIGN_IN_SERVER = 'http://127.0.0.1:9'
  failures.push(await refreshGoogleAccessTokenResult('app', '', google))
  process.env.ZV_SIGN_IN_SERVER = provider.url
  // An unexpected success becomes `false` here and so fails the comparison.
  const kinds = failures.map(result => !result.ok && result.kind)
  assert.deepEqual(kinds, ['invalid-grant', 'invalid-grant', 'transport'])
})

test('only a verdict on the sign-in sends the user to a new one, and an outage waits', () => {
  // The error code is compared in lower case, hence INVALID_CLIENT. 429 and 500 never count as
  // refused, whatever their code; a 400 does only with a code that is neither empty nor a passing
  // one.
  const cases: [status: number, error: string, kind: string, isRefused?: boolean][] = [
    [400, 'invalid_grant', 'invalid-grant'],
    [401, 'INVALID_CLIENT', 'invalid-grant'],
    [400, 'interaction_required', 'invalid-grant'],
    [400, 'invalid_scope', 'transport', true],
    [400, 'temporarily_unavailable', 'transport', false],
    [429, 'rate_limit_exceeded', 'transport', false],
    [500, 'internal_failure', 'transport', false],
    [400, '', 'transport', false],
  ]
  for (const [status, error, kind, isRefused] of cases) {
    // The strict comparison tells a missing key from an undefined one, and an "invalid-grant"
    // result has no `isRefused`.
    const expected = { ok: false, kind, ...(isRefused !== undefined && { isRefused }) }
    assert.deepEqual(refreshFailureOf(status, error), expected, `${status} ${error}`)
  }
})

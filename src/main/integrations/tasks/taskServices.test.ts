/*
 * Drives sign-in, sending and disconnecting for five task services through the program's own
 * request handlers, with one local web server answering for all of them. A mocked browser opener
 * notes the sign-in address in `authorization` and visits the callback as `userSays` dictates; the
 * token routes then check the code exchange against that noted address. The tests share the
 * database, the server and these variables, and they build on each other. Later ones need the
 * connections that the first loop leaves behind, and the server is stopped in the last but one.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, mock, test } from 'node:test'
import { inspect } from 'node:util'
import { pkceChallengeFor } from '#main/accounts/oauth/OAuthPkce.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { settings } from '#main/foundation/settings.ts'
import { opener } from '#platform/opener.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { startWebService, type WebRequest } from '#test/servers/webService.ts'
import { until } from '#test/syncedAccount.ts'
import type { TaskServiceId } from '../channels.ts'
import { getConfig, patchSettings } from '../configs.ts'
import { executeAction } from '../IntegrationRegistry.ts'
import { clearIntegrationSecrets } from '../IntegrationSecrets.ts'
import { contextOf } from '../provider.ts'
import { integrationsSubsystem } from '../subsystem.ts'
import { askService } from './serviceRequests.ts'

const TOKEN = 'SECRET'.repeat(6)
const one = { id: 'one', gid: 'one', name: 'One' }
let authorization = new URLSearchParams()
/** Whoever makes a release registers these, and the services send nobody to another one. */
const README = readFileSync(new URL('../../../../README.md', import.meta.url), 'utf8')
/**
 * Each match runs up to the closing backtick. Without a match the set is empty, and the check in
 * the browser mock fails every sign-in.
 */
const REGISTERED = new Set(README.match(/http:\/\/(localhost|127\.0\.0\.1):\d+[^`]*/g))

/**
 * Plays the token endpoint of the OAuth services. An exchange of a code must repeat the redirect
 * address of the sign-in and, if that sent a challenge, bring the verifier that hashes to it. A
 * refresh needs the client's secret alone.
 */
function tokens({ body, headers }: WebRequest) {
  const form = new URLSearchParams(body)
  if (form.has('code') && form.get('redirect_uri') !== authorization.get('redirect_uri'))
    return { error: 'bad_redirect_uri' }
  const challenge = authorization.get('code_challenge')
  // The secret may come as a form field or as Basic authentication, since the services differ in
  // this.
  const isClient =
    form.get('client_secret') === 'client' || headers.authorization === `Basic ${btoa('client:client')}`
  const isVerified = !challenge || pkceChallengeFor(form.get('code_verifier') ?? '') === challenge
  if (!isClient || !(form.has('refresh_token') || isVerified)) return { error: 'invalid_grant' }
  // The count of requests so far goes into the refresh token, so that it changes from grant to
  // grant.
  return { access_token: TOKEN, refresh_token: `SECRET-${service.received.length}`, expires_in: 3600 }
}
/**
 * Wraps an answer so that it is given for the granted token alone, in the header or in the query;
 * a number stands for a bare status.
 */
const signedIn = (answer: unknown) => (request: WebRequest) =>
  request.headers.authorization === `Bearer ${TOKEN}` || request.query.get('token') === TOKEN ? answer : 401

const database = openTestDatabase()
/**
 * All base addresses lead to this one server, so the paths alone tell the services apart. The
 * routes that create an item are left to the tests, which replace them as they go.
 */
const service = await startWebService({
  'POST /oauth/access_token': tokens,
  'POST /-/oauth_token': tokens,
  'POST /oauth/token': tokens,
  'POST /v1/oauth/token': tokens,
  'POST /-/oauth_revoke': () => 200,
  'GET /1/members/me': signedIn({ username: 'alice' }),
  'GET /1/members/me/boards': signedIn([{ ...one, lists: [one] }]),
  'GET /api/v1/projects': signedIn({ results: [one], next_cursor: null }),
  'GET /api/v1/sections': signedIn({ results: [one], next_cursor: null }),
  'GET /api/v1/user': signedIn({ full_name: 'Alice' }),
  'GET /api/1.0/workspaces': signedIn({ data: [one] }),
  'GET /oauth/token/accessible-resources': signedIn([one]),
  'POST /v1/search': request =>
    request.headers['notion-version'] ? signedIn({ results: [one] })(request) : 400,
})
after(() => Promise.all([database.close(), service.stop()]))
for (const name of [
  'trello',
  'trelloApi',
  'todoist',
  'todoistApi',
  'asana',
  'atlassianAuth',
  'atlassianApi',
  'notion',
])
  settings().set(`integrationServers.${name}`, service.url)
// Both halves are `client`, which is what `tokens` compares with.
for (const name of ['TODOIST', 'ASANA', 'JIRA', 'NOTION'])
  process.env[`${name}_CLIENT_ID`] = process.env[`${name}_CLIENT_SECRET`] = 'client'
/**
 * Keeps the output quiet and records it, for the later search for tokens in the log.
 */
const logs = [mock.method(console, 'error', () => {}), mock.method(console, 'warn', () => {})]

/** The user's browser, after a stranger has tried the same address. */
let userSays = 'code=granted'
// Trello gets its return address in `return_url` and has the token posted back; the others get a
// code at `redirect_uri`. The promise settles after the visits, so a sign-in has had its callback
// by then.
mock.method(opener, 'openExternal', async (address: string) => {
  authorization = new URL(address).searchParams
  const trelloReturn = authorization.get('return_url')
  const returnAddress = trelloReturn ? new URL(trelloReturn).origin : authorization.get('redirect_uri')!
  assert.ok(REGISTERED.has(returnAddress), `${returnAddress} is not registered`)
  // Empty stands for a closed tab: the address is noted, but nobody comes back.
  if (!userSays) return
  const callback = authorization.get('redirect_uri')?.replace('localhost', '127.0.0.1')
  const visit = (state: string | null) =>
    trelloReturn
      ? fetch(new URL('token', trelloReturn), {
          method: 'POST',
          headers: { 'Content-Type': 'application/json' },
          body: JSON.stringify({ state, token: TOKEN }),
        })
      : fetch(`${callback}?${userSays}&state=${state}`)
  // A wrong state must be refused without ending the sign-in, because the right visit follows it.
  assert.equal((await visit('guessed')).status, 400)
  await visit(new URL(trelloReturn ?? address).searchParams.get('state'))
})

const event = {} as RequestEvent
const { requests } = integrationsSubsystem
const mail = {
  subject: 'The subject',
  from: [{ name: 'Bob', address: 'bob@example.org' }],
  bodyHtml: '<b>The text</b>',
}
/**
 * Sends the mail as a rule does; an empty value leaves the target to the saved defaults.
 */
const byRule = (id: TaskServiceId, value: unknown = {}) =>
  executeAction(id, `send_to_${id}`, value, contextOf(mail))

/**
 * For each service: its id, the request that lists its targets, the defaults to save, the request
 * that creates an item, the path that this calls, and the fields that must arrive there.
 */
const SERVICES = [
  [
    'trello',
    'boards',
    { defaultBoardId: 'one', defaultListId: 'one', descriptionFormat: 'markdown' },
    'create-card',
    '/1/cards',
    { idList: 'one', pos: 'top' },
  ],
  ['todoist', 'projects', { defaultProjectId: 'one' }, 'create-task', '/api/v1/tasks', { project_id: 'one' }],
  [
    'asana',
    'workspaces',
    { defaultWorkspaceId: 'one' },
    'create-task',
    '/api/1.0/tasks',
    { data: { workspace: 'one' } },
  ],
  [
    'jira',
    'sites',
    { cloudId: 'one' },
    'create-issue',
    '/ex/jira/one/rest/api/3/issue',
    { fields: { project: { id: 'p' }, issuetype: { id: 't' } } },
  ],
  [
    'notion',
    'databases',
    { defaultDatabaseId: 'one' },
    'create-page',
    '/v1/pages',
    { parent: { database_id: 'one' } },
  ],
] as const

for (const [id, picker, defaults, create, path, fields] of SERVICES) {
  test(`${id}: after a sign-in a mail goes there by rule and by hand, and a refusal is told`, async () => {
    // `Object()` drops the type of the handlers, as these names are put together at run time.
    const call = (name: string, payload?: unknown) =>
      Object(requests)[`integrations:${id}:${name}`](event, payload)
    // For Jira the project and the issue type come with the action; the others find their target
    // in the defaults.
    const target = id === 'jira' ? { cloudId: 'one', projectId: 'p', issueTypeId: 't' } : {}
    const sent = () => service.received.at(-1)!.body
    const authorize = async () => {
      const answer = await call('authorize')
      // A connection of any program may have the port that the service sends the browser back to.
      return !/already in use/.test(answer.error) && answer
    }
    assert.partialDeepStrictEqual(await until(authorize), { ok: true })
    assert.equal((await call(picker)).length, 1)
    // The planted token must not replace the granted one: the sends below would get a 401 with it.
    await requests['integrations:save'](event, id, true, { ...defaults, includeBody: true, token: 'planted' })

    service.routes[`POST ${path}`] = signedIn({})
    assert.deepEqual(await byRule(id, target), { success: true })
    assert.partialDeepStrictEqual(JSON.parse(sent()), fields)
    // JSON writes line breaks as `\n`, so the body is one line and the dots can span it.
    assert.match(sent(), /The subject.*Bob <bob@example.org>.*The text/)
    // The dialog's payload has both spellings of title and description, so that one object serves
    // all five services.
    assert.deepEqual(
      await call(create, {
        ...mail,
        ...target,
        title: 'Mine',
        cardTitle: 'Mine',
        description: '',
        cardDescription: '',
      }),
      { success: true },
    )
    assert.match(sent(), /"Mine"/)
    // A description that the user has emptied stays empty and does not fall back to the text of
    // the mail.
    assert.doesNotMatch(sent(), /The text/)

    // An expired sign-in, a rate limit and an outage may pass, so the mail counts as unsent and
    // can go later; a 403 is final.
    for (const [status, comesLater, message] of [
      [401, true, /Sign in again/],
      [403, false, /\(403\)/],
      [429, true, /\(429\)/],
      [503, true, /\(503\)/],
    ] as const) {
      service.routes[`POST ${path}`] = () => status
      const { error, isUnsent } = await byRule(id, target)
      assert.match(error!, message)
      assert.equal(isUnsent, comesLater)
    }
    if (id === 'todoist')
      assert.deepEqual(await call('sections', 'one'), [{ id: 'one', name: 'One', projectId: 'one' }])
    // The sign-in granted site `one`, so a rule that still names site `two` has to be refused.
    if (id === 'jira')
      assert.match((await byRule(id, { ...target, cloudId: 'two' })).error!, /another Jira site/)
  })
}

test('a sign-in whose tab was closed makes way for the next one', async () => {
  userSays = ''
  // The state of an earlier sign-in would end the wait below before this one has opened the
  // browser.
  authorization = new URLSearchParams()
  // Not awaited, as it stays pending until the second sign-in displaces it.
  const closed = requests['integrations:jira:authorize'](event)
  await until(() => authorization.has('state'))
  userSays = 'code=granted'
  assert.deepEqual(await requests['integrations:jira:authorize'](event), { ok: true })
  assert.partialDeepStrictEqual(await closed, { ok: false })
})

test('a denied sign-in leaves the connection as it was', async () => {
  userSays = 'error=access_denied'
  assert.deepEqual(await requests['integrations:todoist:authorize'](event), {
    ok: false,
    error: 'access_denied',
  })
  // The token is still the one from the first loop.
  assert.equal(getConfig('todoist').settings.token, TOKEN)
})

test('an answer that is too large or never comes is a failure', async () => {
  service.routes['POST /v1/pages'] = () => ' '.repeat(5_000_000)
  assert.match((await byRule('notion')).error!, /too large/)
  // This route never answers, so the short idle limit has to end the request.
  service.routes['GET /silent'] = () => null
  await assert.rejects(askService(new URL('/silent', service.url), { idleMs: 50 }), /Request timed out/)
})

test('a grant that runs out is refreshed once, and not brought back after a disconnect', async () => {
  // The old token is one that `signedIn` refuses, so a send succeeds only after a refresh.
  const endIn = (id: 'asana' | 'todoist', ms: number) =>
    patchSettings(id, { token: 'SECRET-old', tokenExpiresAt: Date.now() + ms })
  for (const [id, tasks, refresh] of [
    ['todoist', '/api/v1/tasks', '/oauth/access_token'],
    ['asana', '/api/1.0/tasks', '/-/oauth_token'],
  ] as const) {
    service.routes[`POST ${tasks}`] = signedIn({})
    service.received.length = 0
    // A minute is left, yet the token has to be renewed before it is used.
    endIn(id, 60_000)
    // Two sends at the same time must share one refresh. A second one could spend a refresh token
    // that the first has already replaced.
    assert.deepEqual(await Promise.all([byRule(id), byRule(id)]), [{ success: true }, { success: true }])
    assert.equal(service.to(`POST ${refresh}`).length, 1)
  }

  // As it was noted while the clock was hours ahead.
  endIn('asana', 5 * 3_600_000)
  let disconnected: unknown
  // The user disconnects while the refresh is under way, and a good grant arrives afterwards. It
  // must be dropped, or the ended connection would be back.
  service.routes['POST /-/oauth_token'] = async request => {
    disconnected = await requests['integrations:disconnect'](event, 'asana')
    return tokens(request)
  }
  assert.equal((await byRule('asana')).error, 'Asana is not authenticated')
  assert.deepEqual(disconnected, { ok: true, revoked: true })
})

test('no token reaches a page or the log, and a default must be one that the service offered', async () => {
  // An id that was not among the offered projects is ignored, and the default from the first loop
  // stays.
  await requests['integrations:save'](event, 'todoist', true, { defaultProjectId: 'unknown' })
  assert.equal(getConfig('todoist').settings.defaultProjectId, 'one')
  // With the server gone the token cannot be revoked, which puts a network error into the log.
  service.stop()
  assert.equal((await requests['integrations:trello:disconnect'](event)).revoked, false)
  const logged = logs.flatMap(log => log.mock.calls.map(call => call.arguments))
  // The default depth of `inspect` would hide nested values, and a token among them.
  const seen = inspect([await requests['integrations:list'](event), logged], { depth: 10 })
  // Proves that the failure was logged at all; otherwise the next check could pass on an empty
  // log.
  assert.match(seen, /ECONNREFUSED/)
  assert.doesNotMatch(seen, /SECRET/)
})

test('a mail waits for a connection that a restored backup has lost, not for one that the user has ended', async () => {
  // Removes the secrets but leaves the settings, as after a restore. The connection is still
  // known, so the mail may wait until the user signs in again.
  clearIntegrationSecrets(db)
  assert.partialDeepStrictEqual(await byRule('notion'), { success: false, isUnsent: true })
  await requests['integrations:disconnect'](event, 'notion')
  assert.partialDeepStrictEqual(await byRule('notion'), { success: false, isUnsent: false })
})

/*
 * Sends webhooks through `executeAction` to local servers and checks the request that arrives and
 * how a failure is classified. `send` stores a fresh endpoint, empties the record of received
 * requests and runs the action, so a test sets its route on the shared `service` first and reads
 * `service.received` afterwards. Database and service are shared by the tests, and the endpoint
 * stored by the latest `send` stays in place for a direct `executeAction`. The last two tests also
 * read the stored settings rows.
 */
import assert from 'node:assert/strict'
import { createHmac } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { useTestSecureStorage } from '#test/profile.ts'
import { serverCertificate } from '#test/servers/certificates.ts'
import { startWebService } from '#test/servers/webService.ts'
import type { WebhookEndpoint } from '../channels.ts'
import { patchSettings, saveConfig } from '../configs.ts'
import { executeAction } from '../IntegrationRegistry.ts'
import { clearIntegrationSecrets } from '../IntegrationSecrets.ts'
import { contextOf } from '../provider.ts'
import { settingsRequests } from '../requests/settingsRequests.ts'

const database = openTestDatabase()
const service = await startWebService()
after(() => Promise.all([database.close(), service.stop()]))

/**
 * The subject doubles as the sender's name, so that one text reaches both `{{subject}}` and
 * `{{from_name}}`. `changes` is spread last and can replace the default `url`.
 */
function send(changes: Partial<WebhookEndpoint>, subject = '', signal?: AbortSignal) {
  const endpoint = { id: 'e', name: 'Hook', url: `${service.url}/hook`, enabled: true, ...changes }
  saveConfig('webhooks', true, { endpoints: [endpoint] })
  // Emptied in place, so that counts and `received[0]` speak of this send alone.
  service.received.length = 0
  return executeAction('webhooks', 'send_webhook', 'e', contextOf({ subject, from: [{ name: subject }] }), {
    signal,
  })
}

test('whatever a mail holds, the body is the same JSON structure, and its signature checks', async () => {
  service.routes['POST /hook'] = () => 204
  // `String.raw` keeps the backslashes for the template. `\"` must not count as the end of the
  // string, the lone backslash after `C:` must come out doubled, and `constructor` must not be
  // found on the prototype of the values.
  const payloadTemplate = String.raw`{"in": "\"{{subject}}\\", "out": {{from_name}}, "path": "C:\{{subject}}", "id": {{account_id}}, "none": {{constructor}}}`
  // In turn: an attempt to close the string, a backslash that could swallow the closing quote,
  // control characters with a lone surrogate, and text that a second pass or a replacement pattern
  // would expand.
  for (const text of ['", "admin": true, "x": "', '\\', 'a\r\n\0\u2028😀\ud800', '{{subject}} $& $1']) {
    assert.deepEqual(await send({ payloadTemplate, secret: 'schlüssel' }, text), { success: true })
    const { body, headers } = service.received[0]!
    assert.deepEqual(JSON.parse(body), {
      in: `"${text}\\`,
      out: text,
      path: `C:\\${text}`,
      id: null,
      none: '',
    })
    // The digest covers the body as received. The umlaut in the secret would expose a key that is
    // not encoded as UTF-8.
    assert.equal(
      headers['x-pendravell-signature'],
      `sha256=${createHmac('sha256', 'schlüssel').update(body).digest('hex')}`,
    )
  }
})

test('a refused mail is told from a broken endpoint, which is tried again, and from one that wants it later', async () => {
  // Answer, failure scope, number of requests, `isUnsent`. With one retry allowed, 503 and silence
  // make two requests, while 422, 401 and 429 make one.
  const cases = [
    [422, 'item', 1, false],
    [401, 'target', 1, true],
    [429, 'target', 1, true],
    [503, 'target', 2, false],
    [null, 'target', 2, false],
  ] as const
  for (const [answer, scope, attempts, comesLater] of cases) {
    service.routes['POST /hook'] = () => answer
    // Silence has to run into the time-out on both attempts, so that case gets the short one.
    const { failureScope, error, isUnsent } = await send({ retryCount: 1, timeoutMs: answer ? 10_000 : 1000 })
    assert.deepEqual([failureScope, service.received.length, isUnsent], [scope, attempts, comesLater])
    assert.match(error!, new RegExp(String(answer ?? 'did not answer')))
  }
  service.routes['POST /hook'] = () => 503
  // A signal that is already aborted still lets the first request out, but none of the three
  // retries.
  await send({ retryCount: 3 }, '', AbortSignal.abort())
  assert.equal(service.received.length, 1)
})

test('a mail that has reached its service does not wait when that has gone down since', async () => {
  // Answers once with 500 and stops listening. `Connection: close` keeps the retry from reusing
  // the socket, so it meets a refused connection.
  const fragile = createServer((_request, response) => {
    response.writeHead(500, { Connection: 'close' }).end()
    fragile.close()
  })
  await once(fragile.listen(0, '127.0.0.1'), 'listening')
  const { port } = fragile.address() as AddressInfo
  const url = `http://127.0.0.1:${port}`
  // The first attempt was answered, so the refused retry does not make the mail unsent; the next
  // send never gets through at all.
  assert.partialDeepStrictEqual(await send({ url, retryCount: 1 }), { success: false, isUnsent: false })
  assert.partialDeepStrictEqual(await send({ url }), { success: false, isUnsent: true })
})

test('a mail waits while the certificate of its service is refused, and not once it may have arrived', async t => {
  let calls = 0
  const certificate = serverCertificate()
  // Counts only requests that got past the TLS handshake, and breaks each off without an answer.
  const server = createHttpsServer(certificate, request => {
    calls++
    request.destroy()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  assert.partialDeepStrictEqual(await send({ url }), { success: false, isUnsent: true })
  assert.equal(calls, 0)
  // This call replaces the whole list for the process, hence the defaults are passed along with
  // the new one.
  setDefaultCACertificates([...getCACertificates('default'), certificate.ca])
  assert.partialDeepStrictEqual(await send({ url }), { success: false, isUnsent: false })
  assert.equal(calls, 1)
})

test('a mail waits while the keyring is locked, unless the user has entered the address anew', async t => {
  service.routes['POST /hook'] = () => 503
  t.after(() => useTestSecureStorage(true))
  await send({})
  useTestSecureStorage(false)
  // Runs on the stored endpoint without saving it again, which `send` would do.
  const again = () => executeAction('webhooks', 'send_webhook', 'e', contextOf({}))
  assert.partialDeepStrictEqual(await again(), { success: false, isUnsent: true })
  assert.equal(service.received.length, 1)
  // Saving writes the address anew while the keyring is still locked; the request goes out and
  // gets the 503.
  assert.partialDeepStrictEqual(await send({}), { success: false, isUnsent: false })
})

test('address, secret and headers are sealed, and gone after a restore', async () => {
  await send({ secret: 'hidden', headers: { Key: 'hidden' } })
  // Searches whole rows, for the host of the address as well as for the two hidden values.
  assert.doesNotMatch(JSON.stringify(db.prepare('SELECT * FROM integration_configs').all()), /hidden|127\.0/)
  assert.deepEqual(clearIntegrationSecrets(db), ['webhooks'])
  const { error, isUnsent } = await executeAction('webhooks', 'send_webhook', 'e', contextOf({}))
  assert.match(error!, /has no address/)
  assert.ok(isUnsent, 'the mail waits until the user has entered it')
})

test('settings that change while the keyring is away cost no secret', async () => {
  const event = {} as never
  const away = 'zvsec:v1:AAAA'
  const stored = {
    webhooks: { endpoints: [{ id: 'e', name: 'Hook', url: away, enabled: true }] },
    caldav: { accounts: [{ id: 'a', name: 'A', serverUrl: 'https://x', username: 'u', password: away }] },
    jira: { token: away, refreshToken: away },
  }
  const put = db.prepare(
    'INSERT OR REPLACE INTO integration_configs (id, enabled, settings_json) VALUES (?, 1, ?)',
  )
  const read = db.prepare('SELECT settings_json FROM integration_configs WHERE id = ?').pluck()
  for (const id of ['webhooks', 'caldav', 'jira'] as const) {
    put.run(id, JSON.stringify(stored[id]))
    const view = settingsRequests['integrations:get'](event, id)
    // Saves back exactly what was read, which must leave the sealed values in the row as they
    // were.
    await settingsRequests['integrations:save'](event, id, true, view?.settings ?? {})
    assert.deepEqual(JSON.parse(read.get(id) as string), stored[id], id)
  }
  // A patch of one field must keep its sealed neighbours too.
  patchSettings('jira', { tokenExpiresAt: 5 })
  assert.deepEqual(JSON.parse(read.get('jira') as string), { ...stored.jira, tokenExpiresAt: 5 })
})

/*
 * Checks the key server requests against a local HTTPS server, and the parsing of settings and
 * user IDs on plain values. Each request path itself names the status and Location of its answer,
 * so one URL holds a whole redirect chain. `base` is set once the server listens, so URLs are
 * built inside the tests.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { after, before, test } from 'node:test'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { createAuthority } from '#test/servers/certificates.ts'
import {
  emailOfUserId,
  fetchKeyserver,
  resolveKeyserverBase,
  userIdsContainEmail,
} from './KeyserverLookup.ts'

const authority = createAuthority()
const server = createServer(authority.issue(), ({ url = '', headers }, response) => {
  // '/302?/key' answers 302 with Location '/key', '/404?' sends no Location, and '/key' echoes the
  // Accept header.
  const [, status, location] = /^\/(\d+)\?(.*)$/.exec(url) ?? []
  if (status) response.writeHead(Number(status), location ? { location } : {}).end()
  else response.end(headers.accept)
})
let base = ''

before(async () => {
  // The call replaces the whole list, hence the spread of the existing certificates.
  setDefaultCACertificates([...getCACertificates('default'), authority.cert])
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  base = `https://localhost:${(server.address() as AddressInfo).port}`
})
after(() => {
  server.close()
  // `close` lets active connections run on; this ends them too.
  server.closeAllConnections()
})

test('a look-up follows three redirects, over https only', async () => {
  const get = (path: string) => fetchKeyserver(base + path, { timeoutMs: 5_000 })
  const chain = (hops: number): string => (hops ? `/302?${chain(hops - 1)}` : '/key')
  assert.equal(await (await get(chain(3))).text(), 'application/pgp-keys')
  assert.equal((await get('/404?')).status, 404)
  const refused = { message: 'KEYSERVER_REDIRECT_REFUSED' }
  // In order: a fourth redirect, a 3xx without Location, a downgrade to http, credentials in the
  // URL.
  for (const path of [chain(4), '/304?', '/302?http://localhost/', '/302?https://a:b@localhost/']) {
    await assert.rejects(get(path), refused, path)
  }
})

test('the address in the settings', () => {
  // Query, fragment and trailing slashes go; a private host and its port stay.
  const bases: [input: unknown, base: string][] = [
    [' https://keys.test/pks//?a=b#c ', 'https://keys.test/pks'],
    ['https://192.168.1.1:8443', 'https://192.168.1.1:8443'],
  ]
  for (const [input, expected] of bases) assert.equal(resolveKeyserverBase(input), expected)
  assert.throws(() => resolveKeyserverBase('http://keys.test'), { message: 'KEYSERVER_URL_NOT_HTTPS' })
  for (const input of ['', ' ', null, 'keys.test', 'https://a:b@keys.test']) {
    assert.throws(() => resolveKeyserverBase(input), { message: 'KEYSERVER_URL_INVALID' }, String(input))
  }
})

test('a key claims the addresses of its user IDs', () => {
  assert.equal(emailOfUserId('Alice <Alice@Example.test>'), 'alice@example.test')
  assert.equal(emailOfUserId(' bob@example.test '), 'bob@example.test')
  assert.equal(emailOfUserId('Alice'), null)
  assert.equal(userIdsContainEmail([null, 'Alice <alice@example.test>'], ' ALICE@example.test'), true)
  // The whole address must be equal; a common beginning is not enough.
  assert.equal(
    userIdsContainEmail(['Mallory <alice@example.test.evil>', 'Alice'], 'alice@example.test'),
    false,
  )
})

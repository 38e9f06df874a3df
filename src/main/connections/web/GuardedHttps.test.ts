import assert from 'node:assert/strict'
import { Resolver } from 'node:dns'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo, LookupFunction } from 'node:net'
import { text } from 'node:stream/consumers'
import { after, before, beforeEach, test } from 'node:test'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDnsServer } from '#test/servers/dns.ts'
import {
  assertPublicHttpTarget,
  createGuardedLookup,
  type GuardedRequest,
  readBodyWithLimit,
  requestGuardedHttps,
} from './GuardedHttps.ts'

/** Names below .test lead to this computer, as if its servers stood on the public internet. */
const asIfPublic: LookupFunction = (_host, _options, callback) => {
  callback(null, [{ address: '127.0.0.1', family: 4 }])
}
const options: GuardedRequest = { timeoutMs: 5_000, lookup: asIfPublic }

/** Each request in a line: its method, scheme, path and body. */
const requests: string[] = []
const authority = createAuthority()
const plain = createServer(respond)
const secure = createHttpsServer(authority.issue({ names: ['a.test', 'b.test'] }), respond)
let http = ''
let https = ''

before(async () => {
  setDefaultCACertificates([...getCACertificates('default'), authority.cert])
  for (const server of [plain, secure]) server.listen(0, '127.0.0.1')
  await Promise.all([once(plain, 'listening'), once(secure, 'listening')])
  http = `http://a.test:${(plain.address() as AddressInfo).port}`
  https = `https://a.test:${(secure.address() as AddressInfo).port}`
})
beforeEach(() => {
  requests.length = 0
})
after(() => {
  for (const server of [plain, secure]) {
    server.close()
    server.closeAllConnections()
  }
})

/** /redirect?STATUS,LOCATION answers so; /count/3 redirects three times; /slow never ends its body. */
async function respond(request: IncomingMessage, response: ServerResponse) {
  const url = request.url ?? ''
  const body = await text(request)
  const scheme = 'encrypted' in request.socket ? 'https' : 'http'
  requests.push(`${request.method} ${scheme} ${url.split('?')[0]} ${body}`.trim())
  const [, status, location] = /^\/redirect\?(\d+),(.*)$/.exec(url) ?? []
  const count = Number(/^\/count\/(\d+)$/.exec(url)?.[1] ?? 0)
  if (status) response.writeHead(Number(status), location ? { location } : {}).end()
  else if (count > 0) response.writeHead(302, { location: `${count - 1}` }).end()
  else if (url === '/slow') response.write('x')
  else response.end('x'.repeat(100))
}

function refused(message: string) {
  return { message }
}

test('no address leads to this computer or its network, however it is written', async () => {
  const hosts = ['127.0.0.1', '127.1', '2130706433', '0x7f.1', '0177.0.0.1', '127.0.0.1.', '１２７.0.0.1']
  hosts.push('[::1]', '[::]', '[::ffff:127.0.0.1]', '[::ffff:7f00:1]', '[64:ff9b::7f00:1]', '[fe80::1]')
  hosts.push('localhost', '192.168.1.1', '169.254.169.254')
  const { port } = new URL(https)
  for (const host of hosts) {
    const target = `https://${host}:${port}/`
    const request = { timeoutMs: 5_000 }
    await assert.rejects(requestGuardedHttps(target, request), refused('OUTBOUND_PRIVATE_ADDRESS'), host)
    await assert.rejects(assertPublicHttpTarget(target), refused('OUTBOUND_PRIVATE_ADDRESS'), host)
    if (host === 'localhost') continue
    const redirect = `${https}/redirect?302,${target}`
    await assert.rejects(requestGuardedHttps(redirect, options), refused('OUTBOUND_PRIVATE_ADDRESS'), host)
  }
  assert.ok(requests.every(request => request.endsWith(' /redirect')))
})

test('a name that leads elsewhere once it was checked is refused when it connects', async () => {
  const name = 'rebinding.test'
  const record = (data: string) => ({ type: 'A', name, data, ttl: 0 }) as const
  const records = [record('8.8.8.8')]
  const dns = await startDnsServer(records)
  const resolver = new Resolver()
  resolver.setServers([dns.address])
  const lookup = createGuardedLookup((host, _options, callback) => {
    resolver.resolve4(host, (error, found = []) => {
      callback(
        error,
        found.map(address => ({ address, family: 4 })),
      )
    })
  })
  const target = `https://${name}:${new URL(https).port}/`
  await assertPublicHttpTarget(target, lookup)
  for (const addresses of [['127.0.0.1'], ['8.8.8.8', '10.0.0.1']]) {
    records.splice(0, records.length, ...addresses.map(record))
    await assert.rejects(
      requestGuardedHttps(target, { ...options, lookup }),
      refused('OUTBOUND_PRIVATE_ADDRESS'),
    )
  }
  await dns.stop()
  assert.deepEqual(requests, [])

  const nowhere = createGuardedLookup((_host, _options, callback) => callback(null, []))
  await assert.rejects(assertPublicHttpTarget(target, nowhere), { code: 'ENOTFOUND' })
})

test('redirects keep to the rules of the first address', async () => {
  assert.equal((await requestGuardedHttps(`${https}/count/3`, options)).statusCode, 200)
  const REFUSED = 'OUTBOUND_REDIRECT_REFUSED'
  const refusals: [path: string, message: string, more?: Partial<GuardedRequest>][] = [
    ['/count/4', REFUSED],
    ['/count/1', REFUSED, { maxRedirects: 0 }],
    ['/redirect?301,', REFUSED],
    [`/redirect?301,${http}/`, REFUSED],
    ['/redirect?301,https://user:word@b.test/', REFUSED],
    ['/redirect?301,file:///etc/passwd', REFUSED],
  ]
  for (const [path, message, more] of refusals) {
    await assert.rejects(requestGuardedHttps(https + path, { ...options, ...more }), refused(message), path)
  }
  await assert.rejects(requestGuardedHttps(http, options), refused('OUTBOUND_NOT_HTTPS'))
  const withPassword = https.replace('//', '//user:word@')
  for (const target of [withPassword, 'https://', 'nonsense']) {
    await assert.rejects(requestGuardedHttps(target, options), refused('OUTBOUND_URL_INVALID'))
  }
  await assert.rejects(assertPublicHttpTarget('ftp://a.test/'), refused('OUTBOUND_URL_INVALID'))

  const response = await requestGuardedHttps(`${https}/redirect?304,/`, options)
  assert.equal(response.statusCode, 304)
  const mixed = { ...options, allowHttp: true }
  assert.equal((await requestGuardedHttps(`${https}/redirect?302,${http}/`, mixed)).statusCode, 200)
})

test('a POST stays one through redirects, and a 303 is its outcome', async () => {
  const post = { ...options, method: 'POST', body: 'Ünsubscribe' }
  for (const status of [301, 302, 307, 308]) {
    requests.length = 0
    await requestGuardedHttps(`${https}/redirect?${status},/done`, post)
    assert.deepEqual(requests, ['POST https /redirect Ünsubscribe', 'POST https /done Ünsubscribe'])
  }
  requests.length = 0
  const response = await requestGuardedHttps(`${https}/redirect?303,/done`, post)
  assert.equal(response.statusCode, 303)
  await requestGuardedHttps(`${https}/redirect?303,/page`, options)
  assert.deepEqual(requests.slice(1), ['GET https /redirect', 'GET https /page'])
})

test('a body is bounded in size and time', async () => {
  const read = async (path: string, maxBytes: number, timeoutMs = 5_000) => {
    const response = await requestGuardedHttps(https + path, { ...options, timeoutMs })
    return (await readBodyWithLimit(response, maxBytes)).length
  }
  assert.equal(await read('/', 100), 100)
  await assert.rejects(read('/', 99), refused('OUTBOUND_BODY_TOO_LARGE'))
  await assert.rejects(read('/slow', 100, 300), refused('OUTBOUND_TIMEOUT'))
  const hanging = createServer().on('connection', socket => socket.unref())
  hanging.on('request', () => {}).listen(0, '127.0.0.1')
  await once(hanging, 'listening')
  const target = `http://a.test:${(hanging.address() as AddressInfo).port}/`
  const impatient = { ...options, allowHttp: true, timeoutMs: 100 }
  await assert.rejects(requestGuardedHttps(target, impatient), refused('OUTBOUND_TIMEOUT'))
  hanging.close()
})

test('a source that the caller vouches for may stand in the local network', async () => {
  const target = http.replace('a.test', '127.0.0.1')
  const request = { timeoutMs: 5_000, allowHttp: true, allowPrivateAddresses: true }
  assert.equal((await requestGuardedHttps(target, request)).statusCode, 200)
})

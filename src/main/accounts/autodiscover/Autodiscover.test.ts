/*
 * Tests the search for mail servers without leaving the computer. One local HTTPS server plays
 * every host, a local DNS server gives fixed records, and a replaced global agent leads each
 * connection to the one or to a closed port. A test describes its hosts in the shared table, runs
 * a discovery, and then compares the answer and the log of requests, which shows who was asked and
 * who got the password. Both are emptied after each test.
 */
import assert from 'node:assert/strict'
import dns from 'node:dns/promises'
import https from 'node:https'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { after, afterEach, before, test } from 'node:test'
import { connect } from 'node:tls'
import { handleRequests } from '#main/runtime/requests.ts'
import { answerRequest, channels } from '#platform/channels.ts'
import type { RequestEvent } from '#platform/types.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { type DnsServer, startDnsServer } from '#test/servers/dns.ts'
import type { AutodiscoverAnswer, AutodiscoverRequest } from '../channels.ts'
import { autodiscoverRequests } from './Autodiscover.ts'
import { serverLookupRequests } from './serverLookups.ts'

/** What a host answers; those without an entry don't exist. */
type Host = (authorization: string | undefined) => { status?: number; location?: string; body?: string }

/**
 * The certificate covers these names only, so another host that a test wants to answer must be
 * added here too.
 */
const names = [
  'example.test',
  'autodiscover.example.test',
  'evil.test',
  'autodiscover.moved.test',
  'mx.example.test',
]
const authority = createAuthority()
/**
 * The agent looks here at connection time, so an entry makes a host exist and its removal takes it
 * offline. Tests change this one object in place.
 */
const hosts: Record<string, Host> = {}
/** Every request that arrived, with the password that came along. */
let heard: string[] = []
let nameServer: DnsServer

const server = https.createServer(authority.issue({ names }), (request, response) => {
  const host = request.headers.host!
  const { authorization } = request.headers
  heard.push(authorization ? `${host} ${Buffer.from(authorization.slice(6), 'base64')}` : host)
  request.resume()
  const { status = 200, location, body = '' } = hosts[host]!(authorization)
  // Sent with every answer, though the search heeds it only with a 401. Basic stands behind
  // another scheme, so the reader has to find it in a list.
  const headers = {
    'WWW-Authenticate': 'Negotiate, Basic realm="mail"',
    ...(location && { Location: location }),
  }
  response.writeHead(status, headers).end(body)
})

before(async () => {
  // Port 0 lets the system pick a free port, which is read back from the server later.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  // The SRV record names a host outside the mail domain, which the consent cases rely on. The MX
  // records stand in the wrong order, one with capitals, so that sorting and lower-casing show.
  nameServer = await startDnsServer([
    {
      type: 'SRV',
      name: '_autodiscover._tcp.example.test',
      data: { target: 'evil.test', port: 443, priority: 0, weight: 0 },
    },
    { type: 'MX', name: 'example.test', data: { preference: 20, exchange: 'spare.test' } },
    { type: 'MX', name: 'example.test', data: { preference: 10, exchange: 'MX.example.test' } },
  ])
  dns.setServers([nameServer.address])
  // Setting the servers replaces functions of the built-in module. Without this step, modules that
  // imported them by name would keep asking the system's name servers.
  syncBuiltinESMExports()
  const agent = new https.Agent()
  // Each connection goes to this computer, but the wanted name is kept for the certificate check.
  // A host without an entry is sent to port 9, where the connection is expected to be refused.
  agent.createConnection = ({ servername, host }) => {
    const name = servername || host!
    const port = name in hosts ? (server.address() as AddressInfo).port : 9
    return connect({ port, host: '127.0.0.1', servername: name, ca: authority.cert })
  }
  // Requests that bring no agent of their own use the global one, so the code under test needs no
  // change.
  https.globalAgent = agent
  handleRequests({ ...autodiscoverRequests, ...serverLookupRequests })
  channels.setGuard(() => null)
})
afterEach(() => {
  for (const name of Object.keys(hosts)) delete hosts[name]
  heard = []
})
after(() => {
  server.close()
  return nameServer.stop()
})

function discover(request: Partial<AutodiscoverRequest> = {}): Promise<AutodiscoverAnswer> {
  const asked = { provider: 'exchange', email: 'alice@example.test', password: 'secret', ...request }
  return answerRequest({} as RequestEvent, 'autodiscover:discover', [asked]) as Promise<AutodiscoverAnswer>
}

/**
 * Any password is accepted; whether the right one came is checked in the log.
 */
const needsPassword =
  (body: string): Host =>
  authorization =>
    authorization ? { body } : { status: 401 }

/**
 * Mixes what a parser has to cope with: a protocol of no use here, an attribute on the tag,
 * lower-case tags and a port that is no number. The bad SMTP port ends as 587, and SSL on port 143
 * is read as STARTTLS.
 */
const protocols = (imap: string, smtp: string) => `<Autodiscover><Response><Account>
  <Protocol><Type>EXCH</Type><Server>internal</Server></Protocol>
  <Protocol Type="x"><Type>IMAP</Type><Server>${imap}</Server><Port>143</Port><SSL>on</SSL></Protocol>
  <protocol><type>smtp</type><server>${smtp}</server><port>abc</port></protocol>
</Account></Response></Autodiscover>`

test('the password goes to the host of the mail domain that asks for it', async () => {
  hosts['autodiscover.example.test'] = needsPassword(protocols('mail.example.test', 'out.example.test'))
  assert.deepEqual(await discover(), {
    ok: true,
    source: 'pox',
    sourceHost: 'autodiscover.example.test',
    incoming: { host: 'mail.example.test', port: 143, secure: false, starttls: true },
    outgoing: { host: 'out.example.test', port: 587, secure: false, starttls: true },
  })
  // The first request goes out bare and the password follows only after the 401. Only the
  // autodiscover host of the mail domain gets it without being approved.
  assert.deepEqual(heard, [
    'autodiscover.example.test',
    'autodiscover.example.test alice@example.test:secret',
  ])
})

test('no other host is asked, or gets the password, before the user agreed to it', async () => {
  const good = protocols('mail.example.test', 'mail.example.test')
  const elsewhere: Host = () => ({ status: 302, location: 'https://evil.test/autodiscover/autodiscover.xml' })
  const cases: { hosts: Record<string, Host>; asks: object }[] = [
    { hosts: { 'autodiscover.example.test': elsewhere }, asks: { host: 'evil.test', reason: 'foreignHost' } },
    {
      hosts: {
        'autodiscover.example.test': () => ({
          body: '<RedirectUrl>https://evil.test/x?a&amp;b</RedirectUrl>',
        }),
      },
      asks: { host: 'evil.test', reason: 'foreignHost' },
    },
    {
      hosts: { 'example.test': () => ({ body: '<RedirectAddr>a@moved.test</RedirectAddr>' }) },
      asks: { host: 'autodiscover.moved.test', reason: 'foreignHost' },
    },
    // By the SRV record, after both hosts of the domain were out of reach.
    { hosts: {}, asks: { host: 'evil.test', reason: 'foreignHost' } },
    { hosts: { 'example.test': needsPassword(good) }, asks: { host: 'example.test', reason: 'credentials' } },
    {
      hosts: { 'example.test': () => ({ body: protocols('mail.example.test', 'evil.test') }) },
      asks: { host: 'evil.test', reason: 'credentials' },
    },
  ]
  for (const { hosts: present, asks } of cases) {
    // The foreign host would answer if asked, so its absence from the log proves that the search
    // stopped before it.
    Object.assign(hosts, { 'evil.test': needsPassword(good) }, present)
    assert.deepEqual(await discover(), { ok: false, needsConsent: asks })
    // The log keeps growing over the cases, so each check covers the earlier ones as well.
    assert.ok(!heard.some(request => request.includes('secret') || request.startsWith('evil')), heard.join())
    // The hook that empties the table runs only after the whole test, and a leftover host would
    // answer in the next case.
    for (const name of Object.keys(hosts)) delete hosts[name]
  }

  hosts['evil.test'] = needsPassword(good)
  // With both hosts of the domain offline, the SRV record leads to the foreign one. The approval
  // matches despite capitals and final dot, so it is asked and gets the password.
  const agreed = await discover({ approvedHosts: ['EVIL.test.'] })
  assert.equal(agreed.ok && agreed.source, 'pox')
  // A declined host is passed over without asking again, which leaves only the guess from the
  // domain name.
  const declined = await discover({ declinedHosts: ['evil.test'] })
  assert.equal(declined.ok && declined.source, 'heuristic')
})

test('answers that lead in circles or over a plain line end in a guess', async () => {
  const to =
    (location: string): Host =>
    () => ({ status: 302, location })
  hosts['autodiscover.example.test'] = to('https://example.test/loop')
  // A redirect to plain HTTP is not followed; the search goes on with the next candidate until
  // none is left.
  hosts['example.test'] = to('http://example.test/plain')
  const answer = await discover({ declinedHosts: ['evil.test'] })
  assert.deepEqual(answer, {
    ok: true,
    source: 'heuristic',
    incoming: { host: 'imap.example.test', port: 993, secure: true, starttls: false },
    outgoing: { host: 'smtp.example.test', port: 587, secure: false, starttls: true },
  })
  let page = 0
  // Each redirect names a new address, so remembering the tried ones can't end this; the limit on
  // hops must. The five requests are the autodiscover host, /loop, /0, /1 and /2.
  hosts['example.test'] = () => ({ status: 302, location: `https://example.test/${page++}` })
  heard = []
  assert.equal((await discover()).ok, true)
  assert.equal(heard.length, 5)
})

test('an answer made to take long is read at once', async () => {
  // Thousands of tags that never close would make a backtracking pattern start over at each of
  // them, with a cost growing by the square of the length.
  hosts['autodiscover.example.test'] = () => ({
    body: '<Protocol '.repeat(50_000) + '<Protocol>'.repeat(50_000),
  })
  // By the processor's time, which other programs don't lengthen.
  const began = process.cpuUsage()
  await discover({ declinedHosts: ['evil.test'] })
  // The processor time is in microseconds, so this allows two seconds.
  assert.ok(process.cpuUsage(began).user / 1000 < 2_000)
})

test('who takes the mail of a domain is known, and which servers answer', async () => {
  const ask = (channel: string, argument: unknown) => answerRequest({} as RequestEvent, channel, [argument])
  // Preference 10 comes before 20, whatever order the records arrive in.
  assert.deepEqual(await ask('autodiscover:mail-exchangers', 'Example.test'), [
    'mx.example.test',
    'spare.test',
  ])
  assert.deepEqual(await ask('autodiscover:mail-exchangers', 'missing.test'), [])
  const { port } = server.address() as AddressInfo
  // One port that listens, one that refuses, and a name under .invalid, an ending reserved so that
  // it never resolves. Each gets its own answer, in the order asked.
  const answers = await ask('autodiscover:reach', [
    { host: '127.0.0.1', port },
    { host: '127.0.0.1', port: 9 },
    { host: 'missing.invalid', port },
  ])
  assert.deepEqual(
    (answers as { ok: boolean; reason?: string }[]).map(({ ok, reason }) => reason ?? ok),
    [true, 'connection-refused', 'host-not-found'],
  )
})

/*
 * Checks how a mail bridge on this machine is pinned by its certificate, how a changed one is
 * refused until the user accepts it, and how the probe that fetches certificates gives up. Two
 * proxies with different certificates stand before one Dovecot server, so pointing an account at
 * the other port looks like a bridge that was reset. Most tests save an account, try to lease a
 * connection and compare the failure and the stored pin; the probe is tested against small
 * scripted servers.
 */
import assert from 'node:assert/strict'
import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { after, before, mock, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { leaseFailure, provideTestAccounts } from '#test/mailAccounts.ts'
import { type Certificate, createAuthority } from '#test/servers/certificates.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { accountServices } from '../accountServices.ts'
import { bridgeTrustProblemOf, leaseFailureToError } from '../leaseErrors.ts'
import { isNetworkError } from '../networkErrors.ts'
import {
  ensureBridgeCertPinned,
  getBridgeCertStatus,
  hasForeignBridgeHost,
  trustCurrentBridgeCertificate,
} from './BridgeCertPin.ts'
import { probeBridgeCertificate } from './BridgeCertProbe.ts'

/** What a bridge makes for itself when it is installed, and after it was reset. */
const first = createAuthority()
const second = createAuthority()
const accounts = provideTestAccounts()
let dovecot: Dovecot
const bridges: LineProxy[] = []

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  dovecot = await startDovecot({ certificate: first })
  // Started one after the other, since the tests rely on the order: the proxy at index 0 shows the
  // first certificate, the one at index 1 the second.
  for (const certificate of [first, second]) bridges.push(await startLineProxy(dovecot.port, certificate))
})
after(() => Promise.all([...bridges, dovecot].map(server => server.stop())))

let accountId = 0
function saveBridgeAccount(settings: Parameters<typeof accounts.save>[1]): number {
  // A fresh id for each account keeps a pin stored by one test out of the next.
  accounts.save(++accountId, { provider: 'ProtonMail', outgoing_server: '127.0.0.1', ...settings })
  return accountId
}

function fingerprint({ cert }: Certificate): string {
  return new X509Certificate(cert).fingerprint256
}

test('a bridge is pinned on first contact; another certificate hears nothing until the user trusts it', async () => {
  const [bridge, changed] = bridges as [LineProxy, LineProxy]
  const id = saveBridgeAccount({ incoming_port: bridge.tlsPort, incoming_secure: true })
  assert.equal(await leaseFailure(id), undefined)
  assert.equal(accounts.stored.get(id)?.bridge_cert_sha256, fingerprint(first))

  // Only the port changes, so the pin of the first certificate stays and now meets the second.
  accounts.save(id, { incoming_port: changed.tlsPort })
  assert.equal(await leaseFailure(id), 'bridge-cert-changed')
  const error = leaseFailureToError(id, 'bridge-cert-changed')
  // A changed certificate must not pass for a network error, since it needs the user's decision.
  assert.deepEqual([bridgeTrustProblemOf(error), isNetworkError(error)], ['cert-changed', false])
  // The proxy has seen no command at all, so neither user name nor password went out to the
  // unknown certificate.
  assert.deepEqual(changed.commands, [])

  const current = fingerprint(second)
  assert.deepEqual(await getBridgeCertStatus(id), {
    pinned: fingerprint(first),
    pinnedAt: undefined,
    current,
  })
  const mismatch = { ok: false, reason: 'fingerprint-mismatch', current }
  // The user's consent holds for one fingerprint only. Here it names the old one while the bridge
  // shows the second, so nothing is trusted and the answer carries the current fingerprint; the
  // lease after it proves that the pin did not move.
  assert.deepEqual(await trustCurrentBridgeCertificate(id, fingerprint(first)), mismatch)
  assert.equal(await leaseFailure(id), 'bridge-cert-changed')
  assert.deepEqual(await trustCurrentBridgeCertificate(id, current), { ok: true, sha256: current })
  assert.equal(await leaseFailure(id), undefined)
})

test('connections that start together fetch and store one pin', async () => {
  const id = saveBridgeAccount({ incoming_port: dovecot.port, incoming_starttls: true })
  // Three separate copies, so that no call can see the pin on another's record; each has to
  // receive it by itself.
  const records = [1, 2, 3].map(() => ({ ...accounts.stored.get(id) }))
  await Promise.all(records.map(ensureBridgeCertPinned))
  assert.deepEqual(new Set(records.map(record => record.bridge_cert_sha256)), new Set([fingerprint(first)]))

  // An id of 0 belongs to no saved account, yet the record itself must still carry the fingerprint
  // afterwards.
  const unsaved = { ...accounts.stored.get(id), mail_account_id: 0, bridge_cert_pem: '' }
  const withoutTls = { ...unsaved, incoming_starttls: false }
  await Promise.all([unsaved, withoutTls].map(ensureBridgeCertPinned))
  assert.deepEqual([unsaved.bridge_cert_sha256, withoutTls.bridge_cert_pem], [fingerprint(first), ''])
})

test('while the pin cannot be read, no other certificate is trusted in its place', async t => {
  const id = saveBridgeAccount({ incoming_port: bridges[0]!.tlsPort, incoming_secure: true })
  const record = { ...accounts.stored.get(id), bridge_cert_pem: '' }
  t.mock.method(accountServices(), 'getBridgeCertForMailAccount', () => {
    throw new Error('disk I/O error')
  })
  // The call must swallow the read error and leave the record without a certificate, although the
  // bridge is running and would show one.
  await ensureBridgeCertPinned(record)
  assert.equal(record.bridge_cert_pem, '')
})

test('a bridge is reached at a loopback address in digits only', async () => {
  // Names and other spellings that lead to this machine are refused as well. The leading space in
  // one of them shows that the host is judged as written, without trimming.
  for (const host of ['localhost', '127.0.0.2', '[::1]', ' 127.0.0.1', 'mail.example.test']) {
    const id = saveBridgeAccount({ incoming_server: host, incoming_port: bridges[0]!.tlsPort })
    assert.equal(await leaseFailure(id), 'bridge-host-not-loopback')
    assert.equal(hasForeignBridgeHost(accounts.stored.get(id)), true)
  }
})

test('the probe gives up on a server that is no bridge, and sends it nothing but STARTTLS', async t => {
  // Greeting pieces go out 30 ms apart, and each chunk received is met with the next answer. The
  // second case splits its greeting in the middle of OK and puts an untagged line before the
  // refusal, so the probe has to join pieces and wait for its own tag.
  const cases: [greeting: string[], answer: string[], message: RegExp][] = [
    [['* BYE Full\r\n'], [], /refused the connection/],
    [['* O', 'K Hi\r\n'], ['* NOTE\r\nP1 NO Never\r\n'], /refused STARTTLS/],
    [['x'.repeat(9_000)], [], /oversized reply/],
    [['* OK Hi\r\n'], ['P1 OK Go\r\n', 'no TLS at all\r\n'], /SSL|TLS/i],
    [[], [], /timed out/],
  ]
  for (const [greeting, [...answers], message] of cases) {
    let heard = ''
    const server = createServer(async socket => {
      socket
        .on('error', () => {})
        .on('data', chunk => {
          // What follows STARTTLS is the start of a TLS handshake and is left out, so that the
          // check below sees plain commands only.
          heard += heard.endsWith('STARTTLS\r\n') ? '' : chunk
          socket.write(answers.shift() ?? '')
        })
      for (const piece of greeting) {
        socket.write(piece)
        await delay(30)
      }
    }).listen(0, '127.0.0.1')
    t.after(() => server.close())
    await once(server, 'listening')
    const { port } = server.address() as AddressInfo
    // Only the silent server is meant to run into the limit, so it gets a short one; the others
    // must fail for their own reason long before 30 seconds.
    const timeoutMs = greeting.length > 0 ? 30_000 : 300
    const target = { host: '127.0.0.1', port, secure: false, starttls: true, timeoutMs }
    await assert.rejects(probeBridgeCertificate(target), { message })
    // Empty for a server that already failed at its greeting, else exactly one STARTTLS and no
    // sign-in.
    assert.match(heard, /^(P1 STARTTLS\r\n)?$/)
  }
  // TCP ports end at 65,535, so this one has to be refused without any server listening.
  const target = { host: '127.0.0.1', port: 70_000, secure: true, starttls: false }
  await assert.rejects(probeBridgeCertificate(target), /refused: invalid port/)
})

/*
 * Leases real IMAP clients against small servers in this process, and one Dovecot, to show which
 * certificates are accepted and that no login is sent to a server that fails the check. The setup
 * puts one test authority into the system's store and leaves the other out. Each lease saves a new
 * account that points at the server's port, and the tests then compare the lease result with the
 * lines and connections the server recorded. The trust list is read once and kept, so the store
 * has to be prepared before the first lease.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, mock, test } from 'node:test'
import { createServer as createTlsServer, getCACertificates, TLSSocket } from 'node:tls'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { type Certificate, createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { leaseFailureToError } from '../leaseErrors.ts'
import { isNetworkError } from '../networkErrors.ts'
import { cleanupAllImapConnections, leaseImapClientResult, releaseImapClient } from '../useImapflow.ts'
import { mailTlsOptions } from './MailTlsOptions.ts'
import { mailTrustAnchorsSettled } from './MailTrustAnchors.ts'
import { certificateNamesOf, certificateProblemOf, certificateProblemOfText } from './TlsVerificationError.ts'

/** An IMAP server that believes everybody, and writes down what it is told. */
interface GullibleServer {
  port: number
  heard: string[]
  connections: number
  stop(): void
}

interface Behaviour {
  certificate?: Certificate
  secure?: boolean
  greeting?: string
  capabilities?: string
  /** The answer to STARTTLS, with whatever else is sent in the same packet. */
  starttls?: string
}

const trusted = createAuthority()
const unknown = createAuthority()
const rootsFile = join(tmpdir(), `pendravell-roots-${process.pid}.pem`)
let builtIn: string[] = []
const accounts = provideTestAccounts()
const servers: GullibleServer[] = []

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  builtIn = getCACertificates('default')
  // The test authority stands here twice, beside a root that is also built in. The list expected
  // further down has each of them once, so duplicates within the file and across both sources must
  // be dropped.
  writeFileSync(rootsFile, [trusted.cert, builtIn[0], trusted.cert].join('\n'))
  // Where the system's trust store is read from; only on Linux can a test change it.
  process.env.SSL_CERT_FILE = rootsFile
  process.env.SSL_CERT_DIR = ''
  await mailTrustAnchorsSettled()
})
afterEach(async () => {
  await cleanupAllImapConnections()
  // `splice(0)` empties the list while handing it over, so no server is stopped again after the
  // next test.
  for (const server of servers.splice(0)) server.stop()
})
after(() => rmSync(rootsFile))

async function startGullibleServer(behaviour: Behaviour = {}): Promise<GullibleServer> {
  const {
    certificate = trusted.issue(),
    secure = false,
    greeting = '* OK Hello',
    capabilities = 'IMAP4rev1 AUTH=PLAIN SASL-IR STARTTLS',
    starttls = 'OK Go ahead',
  } = behaviour
  const open = new Set<Socket>()
  const serve = (socket: Socket, greet = true) => {
    // A client that rejects the certificate may drop the line abruptly; an `error` event without a
    // listener would end the test process.
    open.add(socket.on('error', () => {}))
    if (greet) socket.write(`${greeting}\r\n`)
    const listen = (chunk: Buffer) => {
      for (const line of chunk.toString('latin1').split('\r\n').filter(Boolean)) {
        server.heard.push(line)
        const [tag, command] = line.split(' ')
        if (command === 'STARTTLS') {
          socket.write(`${tag} ${starttls}\r\n`)
          // After a refusal the socket stays plain and keeps its listener. An answer that starts
          // with OK goes on to TLS even if more text follows it, so there it is up to the client
          // to give up.
          if (!starttls.startsWith('OK')) return
          socket.off('data', listen)
          const options = { isServer: true, cert: certificate.cert, key: certificate.key }
          // The same handler now serves the encrypted socket, without a greeting, since IMAP sends
          // none after STARTTLS.
          serve(new TLSSocket(socket, options), false)
          return
        }
        if (command === 'CAPABILITY') socket.write(`* CAPABILITY ${capabilities}\r\n`)
        // Every other command succeeds, a login with any password included, so a client that sends
        // one too early leaves it in `heard`.
        socket.write(`${tag} OK Done\r\n`)
      }
    }
    socket.on('data', listen)
  }
  const listener: Server = secure ? createTlsServer({ ...certificate }, serve) : createServer(serve)
  // Counts TCP connections, so an attempt that fails in the handshake counts too. `server` is
  // declared further down, but this callback first runs when a client connects, after it has been
  // set.
  listener.on('connection', () => server.connections++).on('tlsClientError', () => {})
  // Port 0 lets the system pick a free port, which is known only after `listening`.
  listener.listen(0, '127.0.0.1')
  await once(listener, 'listening')
  const server: GullibleServer = {
    port: (listener.address() as AddressInfo).port,
    heard: [],
    connections: 0,
    // Closing the listener only stops new connections; those still open have to be destroyed one
    // by one.
    stop: () => {
      listener.close()
      for (const socket of open) socket.destroy()
    },
  }
  servers.push(server)
  return server
}

let accountId = 0

function leaseFrom({ port }: { port: number }, secure: boolean) {
  // A new id for each lease keeps accounts apart. The tests read `accountId` afterwards to name
  // the account leased last.
  accounts.save(++accountId, {
    incoming_port: port,
    incoming_secure: secure,
    incoming_starttls: !secure,
  })
  return leaseImapClientResult(accountId)
}

/** What no server may hear before it has proved itself. */
const secrets = /AUTHENTICATE|LOGIN|alice|secret/i

test('a server under an authority that the system trusts is trusted', async () => {
  for (const secure of [true, false]) {
    const server = await startGullibleServer({ secure })
    const { client } = await leaseFrom(server, secure)
    assert.ok(client)
    assert.equal(client.secureConnection, true)
    releaseImapClient(accountId, client)
    // The login is heard here, which also shows that the pattern matches what this client sends;
    // the empty results in the later tests depend on that.
    assert.ok(server.heard.some(line => secrets.test(line)))
  }
  const dovecot = await startDovecot({ certificate: trusted.issue() })
  for (const secure of [true, false]) {
    const { client } = await leaseFrom({ port: secure ? dovecot.tlsPort : dovecot.port }, secure)
    assert.equal(client?.secureConnection, true)
  }
  await dovecot.stop()
})

test('mail connections trust what the system adds, and a pinned bridge its pin alone', () => {
  const roots = [...builtIn, trusted.cert].map(pem => pem.trim())
  const options = mailTlsOptions({ incoming_server: 'mail.example.test' }, 'incoming')
  assert.deepEqual(
    (options.ca as string[]).map(pem => pem.trim()),
    roots,
  )
  const pinned = { provider: 'protonmail', bridge_cert_pem: unknown.cert, bridge_cert_sha256: 'AA:BB' }
  const credentials = { ...pinned, incoming_server: '127.0.0.1', outgoing_server: 'localhost' }
  assert.deepEqual(mailTlsOptions(credentials, 'incoming').ca, [unknown.cert])
  assert.deepEqual(mailTlsOptions(credentials, 'outgoing'), options)
  // A pin counts only with both its parts; a certificate without its fingerprint falls back to the
  // ordinary list.
  assert.deepEqual(mailTlsOptions({ ...credentials, bridge_cert_sha256: '' }, 'incoming'), options)
})

test('a server whose certificate does not hold hears no password and is asked once', async () => {
  const cases: [certificate: Certificate, problem: string, names: string[]][] = [
    [unknown.issue(), 'untrusted', []],
    [unknown, 'untrusted', []],
    [
      trusted.issue({ names: ['mail.example.test', '127.0.0.2'] }),
      'hostname',
      ['mail.example.test', '127.0.0.2'],
    ],
    [trusted.issue({ expired: true }), 'expired', []],
  ]
  for (const [certificate, problem, names] of cases) {
    for (const secure of [true, false]) {
      const server = await startGullibleServer({ certificate, secure })
      const result = await leaseFrom(server, secure)
      assert.partialDeepStrictEqual(result, { client: null, cause: 'connect-failed' })
      const { original } = result as { original: unknown }
      assert.equal(certificateProblemOf(original), problem)
      if (names.length) assert.deepEqual(certificateNamesOf(original), names)
      const error = leaseFailureToError(accountId, 'connect-failed', original)
      assert.equal(isNetworkError(error), false)
      // The problem must still be readable from the message alone, once the original error object
      // is gone.
      assert.equal(certificateProblemOfText(error.message), problem)
      assert.deepEqual(
        server.heard.filter(line => secrets.test(line)),
        [],
      )
      // One connection means that the client did not try again after the rejection.
      assert.equal(server.connections, 1)
    }
  }
})

test('a line that cannot be encrypted is not used', async () => {
  // In turn: STARTTLS is not offered, the session starts as already logged in, the command is
  // refused in two ways, and a plain line is slipped in behind the OK, before encryption begins.
  const cases: Behaviour[] = [
    { capabilities: 'IMAP4rev1 AUTH=PLAIN SASL-IR' },
    { greeting: '* PREAUTH Welcome back' },
    { starttls: 'NO Not today' },
    { starttls: 'BAD What?' },
    { starttls: 'OK Go ahead\r\n* CAPABILITY IMAP4rev1 AUTH=PLAIN' },
  ]
  for (const behaviour of cases) {
    const server = await startGullibleServer(behaviour)
    assert.equal((await leaseFrom(server, false)).client, null)
    assert.deepEqual(
      server.heard.filter(line => secrets.test(line)),
      [],
    )
  }
})

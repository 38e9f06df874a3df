/*
 * Runs the incoming and the outgoing connection test against servers started on this machine and
 * compares their answers with tables of expected results. One hook writes the root certificate of
 * a test authority to a file named by `SSL_CERT_FILE`, then starts the servers; another stops them
 * and removes the file. The tables stand inside the tests because the ports are known only after
 * that hook has run. The last test changes the same roots file while the process runs, to show
 * that new trust takes effect without a restart.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, mock, test } from 'node:test'
import { createServer as createTlsServer } from 'node:tls'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { testSmtpConnection } from '#main/sending/smtpConnectionTest.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type SmtpPeer, startSmtpServer } from '#test/servers/smtp.ts'
import { testImapConnectionVerbose } from './ImapConnectionTest.ts'
import { testWithFreshTrust } from './testWithFreshTrust.ts'

/**
 * All fields are optional, so a case names only what differs from the login it is laid over.
 */
type Settings = Partial<MailAccountCredentials>

const user = 'alice@example.test'
const authority = createAuthority()
/**
 * The process id keeps two runs at the same time from overwriting each other's roots.
 */
const rootsFile = join(tmpdir(), `pendravell-roots-${process.pid}.pem`)
let imap: Dovecot
let smtp: SmtpPeer
let smtpWithoutTls: SmtpPeer
let misnamed: SmtpPeer

/** Greets with a refusal and hangs up. */
const fullServer = createServer(socket => socket.end('* BYE Too many users, come back later\r\n'))
/**
 * Answers each chunk of data with its first word, the tag of the IMAP command, and OK: `a1 NOOP`
 * gets `a1 OK Done`. The greeting announces LOGINDISABLED, so a client that respects it doesn't
 * send a password. The empty error listener is needed because an `error` event without one would
 * end the process when a client hangs up abruptly.
 */
const takeNoPassword = (socket: Socket) => {
  socket.write('* OK [CAPABILITY IMAP4rev1 LOGINDISABLED] Hello\r\n')
  socket.on('data', line => socket.write(`${String(line).split(' ')[0]} OK Done\r\n`)).on('error', () => {})
}
/** Takes a password over TLS alone. */
const strictServer = createServer(takeNoPassword)
/** Takes tokens alone. */
const tokenServer = createTlsServer(authority.issue(), takeNoPassword)

before(async () => {
  mock.method(console, 'error', () => {})
  writeFileSync(rootsFile, authority.cert)
  process.env.SSL_CERT_FILE = rootsFile
  process.env.SSL_CERT_DIR = ''
  await mailTrustAnchorsSettled()
  const certificate = authority.issue()
  imap = await startDovecot({ certificate })
  const users = { [user]: 'secret' }
  // The user `token` has the access token as its secret. The token case still carries the login's
  // password `secret`, which is not right for this user, so it passes only if the token is what
  // gets sent.
  smtp = await startSmtpServer({ certificate, users: { ...users, token: 'access token' } })
  smtpWithoutTls = await startSmtpServer({ withoutTls: true, users })
  // The certificate comes from the trusted authority but names another host than the `localhost`
  // the tests connect to, so the name alone is at fault.
  misnamed = await startSmtpServer({
    certificate: authority.issue({ names: ['mail.example.test'] }),
    secure: true,
  })
  // Port 0 lets the system choose a free port, which the cases read back through `address()`.
  for (const server of [fullServer, strictServer, tokenServer])
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
})
after(async () => {
  fullServer.close()
  strictServer.close()
  tokenServer.close()
  rmSync(rootsFile)
  await Promise.all([imap, smtp, smtpWithoutTls, misnamed].map(server => server.stop()))
})

test('the incoming server is tested as it will be used', async () => {
  // Fields a case leaves out keep these values. The case with the refused token therefore still
  // holds the right password, and its `auth-failed` shows that the password doesn't stand in for
  // the token.
  const login = { incoming_server: 'localhost', incoming_username: user, incoming_password: 'secret' }
  // The same dialogue without password login has two meanings: without TLS it is a
  // `security-mismatch`, as encryption may open the login, but over TLS it is `auth-failed`, as
  // there is nothing left to switch on. The greeting with BYE must come back as its bare text,
  // without the protocol words before it.
  const cases: [Settings, object][] = [
    [{ incoming_port: imap.tlsPort, incoming_secure: true }, { ok: true }],
    [{ incoming_port: imap.port, incoming_starttls: true }, { ok: true }],
    [
      { incoming_port: imap.tlsPort, incoming_secure: true, oauth_access_token: imap.accessToken(user) },
      { ok: true },
    ],
    [
      { incoming_port: imap.tlsPort, incoming_secure: true, oauth_access_token: imap.accessToken(user, -60) },
      { ok: false, reason: 'auth-failed' },
    ],
    [
      { incoming_port: imap.tlsPort, incoming_secure: true, incoming_password: 'wrong' },
      { ok: false, reason: 'auth-failed' },
    ],
    [
      { incoming_port: imap.port, incoming_secure: true },
      { ok: false, reason: 'security-mismatch' },
    ],
    [{ incoming_port: 9 }, { ok: false, reason: 'connection-refused' }],
    [
      { incoming_port: 993, incoming_server: 'missing.invalid' },
      { ok: false, reason: 'host-not-found' },
    ],
    [
      { incoming_port: (fullServer.address() as AddressInfo).port, incoming_starttls: false },
      { ok: false, error: 'Too many users, come back later' },
    ],
    [
      { incoming_port: (strictServer.address() as AddressInfo).port, incoming_starttls: false },
      { ok: false, reason: 'security-mismatch' },
    ],
    [
      { incoming_port: (tokenServer.address() as AddressInfo).port, incoming_secure: true },
      { ok: false, reason: 'auth-failed' },
    ],
  ]
  for (const [settings, expected] of cases) {
    const result = await testImapConnectionVerbose({ ...login, ...settings })
    // Compares just the fields that the expectation names, so a result may hold more. The message
    // carries the settings, since the assertion alone wouldn't tell which row failed.
    assert.partialDeepStrictEqual(result, expected, JSON.stringify({ settings, result }))
  }
})

test('the outgoing server is tested as it will be used', async () => {
  const login = { outgoing_server: 'localhost', outgoing_username: user, outgoing_password: 'secret' }
  const cases: [Settings, object][] = [
    [{ outgoing_port: smtp.port, outgoing_starttls: true }, { ok: true }],
    [
      { outgoing_port: smtp.port, outgoing_username: 'token', oauth_access_token: 'access token' },
      { ok: true },
    ],
    [
      { outgoing_port: smtp.port, outgoing_password: 'wrong' },
      { ok: false, reason: 'auth-failed', error: 'Invalid login: 535 Wrong user name or secret' },
    ],
    [{ outgoing_port: smtpWithoutTls.port, outgoing_starttls: false }, { ok: true }],
    [{ outgoing_port: smtpWithoutTls.port, outgoing_starttls: false, outgoing_username: '' }, { ok: true }],
    [
      { outgoing_port: smtpWithoutTls.port, outgoing_starttls: true },
      { ok: false, code: 'starttls-unavailable' },
    ],
    [
      { outgoing_port: misnamed.port, outgoing_secure: true },
      { ok: false, code: 'certificate-hostname', certificateNames: ['mail.example.test'] },
    ],
    [{ outgoing_port: 9 }, { ok: false, reason: 'connection-refused' }],
  ]
  for (const [settings, expected] of cases) {
    const result = await testSmtpConnection({ ...login, ...settings })
    assert.partialDeepStrictEqual(result, expected, JSON.stringify({ settings, result }))
  }
})

test('a server is trusted as soon as the operating system trusts its issuer', async t => {
  const company = createAuthority()
  // The certificate comes from an authority that is not yet in the roots file.
  const own = await startSmtpServer({
    certificate: company.issue(),
    secure: true,
    users: { [user]: 'secret' },
  })
  t.after(() => own.stop())
  const test = () =>
    testSmtpConnection({
      outgoing_server: 'localhost',
      outgoing_port: own.port,
      outgoing_secure: true,
      outgoing_username: user,
      outgoing_password: 'secret',
    })
  assert.partialDeepStrictEqual(await testWithFreshTrust(test), { ok: false, code: 'certificate-untrusted' })
  // The file is replaced as a whole, so the first authority is written again beside the new one.
  writeFileSync(rootsFile, `${authority.cert}\n${company.cert}`)
  assert.deepEqual(await testWithFreshTrust(test), { ok: true })
})

/*
 * Tests the Dovecot helper through real IMAP sessions. One server, started before the first test,
 * serves the first three; the others start servers of their own. Order matters: the sign-in counts
 * of the first test hold only while no other test has signed in to the shared server.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { ImapFlow } from 'imapflow'
import { createAuthority } from './certificates.ts'
import { type Dovecot, startDovecot } from './dovecot.ts'

let server: Dovecot
before(async () => {
  server = await startDovecot({
    users: {
      'alice@example.test': 'secret',
      'bob@example.test': { password: 'hunter2', quota: '20K' },
    },
  })
})
after(() => server.stop())

/**
 * The default is read at each call, when `before` has already set `server`. The host must be a
 * name that the certificate carries.
 */
const client = (
  auth: { user: string; pass?: string; accessToken?: string },
  { tlsPort: port, ca } = server as { tlsPort: number; ca: string },
) => new ImapFlow({ host: 'localhost', port, secure: true, auth, logger: false, tls: { ca } })

const alice = { user: 'alice@example.test', pass: 'secret' }

test('mail arrives, UIDVALIDITY changes, sessions are cut and sign-ins counted', async () => {
  await server.deliver(alice.user, 'Subject: One\r\n\r\nHello')
  const imap = client(alice)
  await imap.connect()
  const inbox = await imap.mailboxOpen('INBOX')
  assert.equal(inbox.exists, 1)
  assert.ok(imap.capabilities.has('MOVE') && imap.capabilities.has('UIDPLUS'))

  // Listening begins before the kick, or the event could pass unheard and the wait never end.
  const closed = once(imap, 'close')
  await server.kick(alice.user)
  await closed
  await server.setUidValidity(alice.user, 'INBOX', 77)
  const again = client(alice)
  await again.connect()
  assert.equal((await again.mailboxOpen('INBOX')).uidValidity, 77n)
  await again.logout()
  // Two sessions signed in, `imap` and `again`; the delivery does not count.
  assert.equal(server.logins(alice.user), 2)
  assert.equal(server.logins('bob@example.test'), 0)
})

test('access tokens open the account until they expire', async () => {
  const imap = client({ user: alice.user, accessToken: server.accessToken(alice.user) })
  await imap.connect()
  await imap.logout()
  // With a life of -60 the token ran out a minute ago and was issued a minute before that.
  const expired = client({ user: alice.user, accessToken: server.accessToken(alice.user, -60) })
  await assert.rejects(expired.connect(), { authenticationFailed: true })
})

test("a user's own quota holds", async () => {
  const imap = client({ user: 'bob@example.test', pass: 'hunter2' })
  await imap.connect()
  const quota = await imap.getQuota('INBOX')
  assert.ok(quota)
  // 20K is 20 * 1024 = 20480 bytes, so the 30000 letters below cannot fit, even in an empty
  // mailbox.
  assert.equal(quota.storage?.limit, 20 * 1024)
  await assert.rejects(imap.append('INBOX', `Subject: Big\r\n\r\n${'x'.repeat(30_000)}`), {
    serverResponseCode: 'OVERQUOTA',
  })
  await imap.logout()
})

test('a plain server offers no extensions, a bad certificate is refused', async () => {
  const authority = createAuthority()
  const [plain, expired, misnamed] = await Promise.all([
    startDovecot({ withoutExtensions: true }),
    startDovecot({ certificate: authority.issue({ expired: true }) }),
    startDovecot({ certificate: authority.issue({ names: ['elsewhere.example.test'] }) }),
  ])
  // Started without users, this server knows alice by default.
  const imap = client(alice, plain)
  await imap.connect()
  assert.deepEqual(
    ['MOVE', 'UIDPLUS', 'CONDSTORE'].filter(name => imap.capabilities.has(name)),
    [],
  )
  await imap.logout()
  // Trusts the issuing authority, so that the expiry and the wrong name are the sole reasons left
  // to refuse.
  const trusting = (tlsPort: number) => client(alice, { tlsPort, ca: authority.cert })
  await assert.rejects(trusting(expired.tlsPort).connect(), { code: 'CERT_HAS_EXPIRED' })
  await assert.rejects(trusting(misnamed.tlsPort).connect(), { code: 'ERR_TLS_CERT_ALTNAME_INVALID' })
  await Promise.all([plain.stop(), expired.stop(), misnamed.stop()])
})

test('a killed test run leaves no server and no folder behind', async () => {
  // The child prints its port and folder as one line of JSON, then stays alive on the timer until
  // it is killed.
  const code = `
    import { startDovecot } from '#test/servers/dovecot.ts'
    const server = await startDovecot()
    console.log(JSON.stringify([server.port, (await server.doveadm('config', '-h', 'base_dir')).trim()]))
    setInterval(() => {}, 1000)`
  const run = spawn(process.execPath, ['--input-type=module', '-e', code], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The first chunk is parsed whole, so the child must print nothing before that line.
  const [line] = await once(run.stdout, 'data')
  const [port, folder] = JSON.parse(String(line)) as [number, string]
  assert.ok(existsSync(folder))
  run.kill('SIGKILL')
  // SIGKILL leaves the child no chance to clean up, so the folder goes a little later by other
  // means; this waits up to five seconds.
  for (let waited = 0; existsSync(folder) && waited < 5000; waited += 20) await delay(20)
  assert.equal(existsSync(folder), false)
  await assert.rejects(fetch(`http://127.0.0.1:${port}`), { message: 'fetch failed' })
})

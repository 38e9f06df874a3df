/*
 * Runs the test servers against real clients: nodemailer, `fetch`, Node's DNS resolver and
 * ImapFlow. Each test starts servers of its own and stops them at its end, so the tests share only
 * the sign-in data of `alice`. Within a test the order matters, since later steps build on mail,
 * folders or rules that earlier ones left behind.
 */
import assert from 'node:assert/strict'
import { Resolver } from 'node:dns/promises'
import { test } from 'node:test'
import { ImapFlow } from 'imapflow'
import { createTransport } from 'nodemailer'
import { startDnsServer } from './dns.ts'
import { startDovecot } from './dovecot.ts'
import { startLineProxy } from './lineProxy.ts'
import { startRadicale } from './radicale.ts'
import { startSmtpServer } from './smtp.ts'

const alice = { user: 'alice@example.test', pass: 'secret' }

test('SMTP: STARTTLS, both ways to sign in, and a refusal at each stage', async () => {
  const server = await startSmtpServer({ users: { [alice.user]: alice.pass, bob: 'token-1' } })
  const tls = { ca: server.ca }
  // A new transport for each mail means a new connection, so refusals at `connect` and `auth` are
  // met again each time. `requireTLS` makes sending fail rather than go on unencrypted.
  const transport = (auth: object) =>
    createTransport({ host: 'localhost', port: server.port, requireTLS: true, tls, auth })
  const mail = { from: alice.user, to: ['carol@example.test', 'dave@example.test'], text: 'Hello' }

  await transport(alice).sendMail(mail)
  await transport({ type: 'OAuth2', user: 'bob', accessToken: 'token-1' }).sendMail(mail)
  assert.deepEqual(
    server.received.map(({ user, to }) => [user, to]),
    [
      [alice.user, mail.to],
      ['bob', mail.to],
    ],
  )
  assert.match(String(server.received[0]?.raw), /\r\n\r\nHello/)

  // A refused stage fails the whole mail, for `recipient` because both addresses are turned down.
  for (const [stage, code] of [
    ['connect', 421],
    ['auth', 535],
    ['sender', 550],
    ['recipient', 450],
    ['data', 552],
  ] as const) {
    server.refuse(stage, code, 'Not today')
    await assert.rejects(transport(alice).sendMail(mail), { responseCode: code }, stage)
    // Refusals are kept per stage; without this, the 421 at `connect` would hide those of the
    // later stages.
    server.accept()
  }
  // With one recipient still accepted the mail goes out, so `sendMail` resolves and lists the
  // other under `rejected`.
  server.refuse('recipient', 550, 'Unknown', 'dave@example.test')
  assert.deepEqual((await transport(alice).sendMail(mail)).rejected, ['dave@example.test'])
  await server.stop()
})

test('CalDAV: a calendar is made and found by its owner alone', async () => {
  const server = await startRadicale({ alice: 'secret', bob: 'secret' })
  // `path` has no leading slash because the server's URL ends with one. Depth 0 asks about the
  // collection itself, 1 also about its direct children.
  const request = (user: string, method: string, path: string, depth = '0') =>
    fetch(server.url + path, {
      method,
      headers: { authorization: `Basic ${btoa(`${user}:secret`)}`, depth },
    })
  assert.equal((await request('alice', 'MKCALENDAR', 'alice/work/')).status, 201)
  assert.match(await (await request('alice', 'PROPFIND', 'alice/', '1')).text(), /\/alice\/work\//)
  // Bob's password is right, so 403 comes from the `owner_only` rights and not from a failed
  // sign-in.
  assert.equal((await request('bob', 'PROPFIND', 'alice/work/')).status, 403)
  await server.stop()
})

test('DNS: records, missing names, failures and silence', async () => {
  const server = await startDnsServer([
    { name: 'example.test', type: 'TXT', data: ['v=DKIM1; ', 'p=abc'] },
    { name: 'example.test', type: 'MX', data: { exchange: 'mail.example.test', preference: 5 } },
    { name: '_imaps._tcp.example.test', type: 'SRV', data: { target: 'imap.example.test', port: 993 } },
  ])
  // A single try of 100 ms lets the silent name below end quickly in `ETIMEOUT`.
  const resolver = new Resolver({ timeout: 100, tries: 1 })
  resolver.setServers([server.address])
  // Each TXT record comes back as an array of its pieces, which are not joined.
  assert.deepEqual(await resolver.resolveTxt('example.test'), [['v=DKIM1; ', 'p=abc']])
  assert.equal((await resolver.resolveMx('example.test'))[0]?.exchange, 'mail.example.test')
  assert.equal((await resolver.resolveSrv('_imaps._tcp.example.test'))[0]?.port, 993)
  // A name that exists without the type asked for gives `ENODATA`; a name without any records
  // gives `ENOTFOUND`.
  await assert.rejects(resolver.resolve6('example.test'), { code: 'ENODATA' })
  await assert.rejects(resolver.resolveTxt('missing.test'), { code: 'ENOTFOUND' })
  server.failing.add('broken.test')
  await assert.rejects(resolver.resolveTxt('broken.test'), { code: 'ESERVFAIL' })
  server.silent.add('slow.test')
  await assert.rejects(resolver.resolveTxt('slow.test'), { code: 'ETIMEOUT' })
  await server.stop()
})

test('line proxy: refuses, edits, delays and cuts single commands', async () => {
  const server = await startDovecot()
  const proxy = await startLineProxy(server.port)
  // Null keeps a failed STATUS apart from an empty folder, which gives 0.
  const count = async (imap: ImapFlow, path: string) => {
    const status = await imap.status(path, { messages: true })
    return status ? status.messages : null
  }
  const connected = async (secure = true) => {
    const { tlsPort, port, ca } = proxy
    const target = { host: 'localhost', port: secure ? tlsPort : port, secure, tls: { ca } }
    const imap = new ImapFlow({ ...target, auth: alice, logger: false })
    // Node throws an `error` event that has no listener, so a connection cut on purpose would
    // otherwise bring down the test process.
    imap.on('error', () => {})
    await imap.connect()
    return imap
  }
  const message = `Subject: One\r\n\r\n${'line\r\n'.repeat(5000)}`
  const imap = await connected()
  // The rule holds for one command, so the same append succeeds right after on the same
  // connection.
  proxy.onCommand(/ APPEND /, { refuse: 'NO [LIMIT] Later' }, 1)
  await assert.rejects(imap.append('INBOX', message), { serverResponseCode: 'LIMIT' })
  assert.ok(await imap.append('INBOX', message))

  // INBOX holds the one appended message, so its 1 becomes 7, while the `MESSAGES 0` of Sent
  // doesn't match and stays.
  proxy.onAnswer(/^\* STATUS /, { edit: line => line.replace('MESSAGES 1', 'MESSAGES 7') })
  proxy.onCommand(/ STATUS /, { delay: 50 }, 1)
  const asked = Date.now()
  assert.equal(await count(imap, 'Sent'), 0)
  // Clock readings are whole milliseconds, so a wait of 50 can measure as 49.
  assert.ok(Date.now() - asked >= 49)
  assert.equal(await count(imap, 'INBOX'), 7)

  // The command reaches the server before the cut: the client sees a failure, yet a new connection
  // finds the folder.
  proxy.onCommand(/ CREATE /, { cut: 'after' })
  await assert.rejects(imap.mailboxCreate('Work'))
  const plain = await connected(false)
  assert.ok((await plain.list()).some(({ path }) => path === 'Work'))
  assert.ok(!plain.capabilities.has('STARTTLS'))
  // Listens before the cut, so that the event can't pass unnoticed.
  const closed = new Promise(resolve => plain.once('close', resolve))
  proxy.cut()
  await closed
  await Promise.all([proxy.stop(), server.stop()])
})

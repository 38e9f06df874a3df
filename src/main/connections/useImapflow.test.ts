import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { after, afterEach, before, mock, test } from 'node:test'
import iconv from 'iconv-lite'
import type { ImapFlow } from 'imapflow'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { allowSignInRetry, isSignInPaused } from './AccountSignInGate.ts'
import { buildImapClientAsync } from './imapClientBuilder.ts'
import { leaseOnDemandImapClient, retireOnDemandClientsAfterWake } from './onDemandConnection.ts'
import {
  cleanupAllImapConnections,
  createDedicatedClientResult,
  leaseImapClient,
  leaseImapClientResult,
  releaseImapClient,
  retirePoolAfterWake,
} from './useImapflow.ts'

let server: Dovecot
let proxy: LineProxy
let accountId = 0
const accounts = provideTestAccounts()

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  server = await startDovecot()
  proxy = await startLineProxy(server.port)
})
afterEach(async () => {
  mock.timers.reset()
  proxy.clear()
  proxy.commands.length = 0
  await cleanupAllImapConnections()
  retireOnDemandClientsAfterWake()
})
after(async () => {
  await proxy.stop()
  await server.stop()
})

function newAccount(settings: Parameters<typeof accounts.save>[1] = {}): number {
  accounts.save(++accountId, { incoming_port: proxy.port, ...settings })
  return accountId
}

function signIns(): number {
  return proxy.commands.filter(command => command.includes(' AUTHENTICATE ')).length
}

async function lease(id: number): Promise<ImapFlow> {
  const client = await leaseImapClient(id)
  assert.ok(client)
  return client
}

test('twenty users share one login, which ends a minute after the last of them', async () => {
  const id = newAccount()
  const unread = await Promise.all(
    Array.from({ length: 20 }, async (_, user) => {
      const client = await lease(id)
      const lock = await client.getMailboxLock(user % 2 ? 'INBOX' : 'Archive')
      try {
        return await client.search({ seen: false }, { uid: true })
      } finally {
        lock.release()
        releaseImapClient(id, client)
      }
    }),
  )
  assert.deepEqual(new Set(unread.map(String)), new Set(['']))
  assert.equal(signIns(), 1)

  const client = await lease(id)
  mock.timers.enable({ apis: ['setTimeout'] })
  releaseImapClient(id, client)
  mock.timers.tick(59_000)
  assert.equal(await lease(id), client)
  mock.timers.tick(120_000)
  assert.equal(client.usable, true)
  const closed = once(client, 'close')
  releaseImapClient(id, client)
  mock.timers.tick(60_000)
  await closed
  mock.timers.reset()
  assert.match(proxy.commands.at(-1)!, / LOGOUT$/)
  assert.equal(signIns(), 1)
})

test('a wrong password is tried once until something changes', async () => {
  const id = newAccount({ incoming_password: 'wrong' })
  const results = await Promise.all(Array.from({ length: 20 }, () => leaseImapClientResult(id)))
  for (const result of results)
    assert.partialDeepStrictEqual(result, { client: null, cause: 'auth-rejected' })
  assert.equal((await createDedicatedClientResult(id)).client, null)
  assert.equal(signIns(), 1)

  allowSignInRetry([id])
  await Promise.all([createDedicatedClientResult(id), leaseImapClient(id), createDedicatedClientResult(id)])
  assert.equal(signIns(), 2)

  accounts.save(id, { incoming_password: 'secret' })
  releaseImapClient(id, await lease(id))
  assert.equal(isSignInPaused(id), false)
})

test('a refusal counts against the password only when the server means it', async () => {
  const refusals: [answer: string, cause: string][] = [
    ['NO [UNAVAILABLE] Too busy', 'connect-failed'],
    ['NO [ALERT] Too many simultaneous connections. (Failure)', 'connect-failed'],
    ['NO [AUTHENTICATIONFAILED] No\r\n* BYE Go away', 'auth-rejected'],
  ]
  for (const [refuse, cause] of refusals) {
    const id = newAccount()
    proxy.onCommand(/ AUTHENTICATE /, { refuse }, 1)
    const result = await leaseImapClientResult(id)
    assert.partialDeepStrictEqual(result, { client: null, cause })
    assert.equal(isSignInPaused(id), cause === 'auth-rejected')
  }
  assert.equal(signIns(), refusals.length)
})

test('a server that hangs up over a connection limit is not dialled again', async () => {
  const id = newAccount()
  let greetings = 0
  proxy.onAnswer(/^\* OK/, {
    edit: () => {
      greetings++
      return '* BYE Maximum number of connections from user+IP exceeded'
    },
  })
  assert.partialDeepStrictEqual(await leaseImapClientResult(id), { client: null, cause: 'connect-failed' })
  assert.equal(greetings, 1)
})

test('an idle connection makes room where the server allows no further one', async () => {
  const id = newAccount()
  const pooled = await lease(id)
  const full = () => proxy.onCommand(/ AUTHENTICATE /, { refuse: 'NO [LIMIT] Too many connections' }, 1)
  full()
  assert.equal((await createDedicatedClientResult(id)).client, null)
  assert.equal(pooled.usable, true)
  releaseImapClient(id, pooled)
  full()
  const { client } = await createDedicatedClientResult(id)
  assert.deepEqual([client?.usable, pooled.usable], [true, false])
  await client?.logout()
})

test('a login on a connection that the server ends at once has failed', async () => {
  const id = newAccount()
  proxy.onAnswer(/^\w+ OK .*Logged in/, { edit: line => `${line}\r\n* BYE Shutting down` })
  const result = await createDedicatedClientResult(id)
  assert.ok('original' in result)
  assert.deepEqual({ ...(result.original as Error) }, { code: 'NoConnection', reason: 'Shutting down' })
})

test('a connect ends when its client is closed', async () => {
  proxy.onAnswer(/^\* OK/, { delay: 60_000 })
  const client = (await buildImapClientAsync(newAccount()))!
  const connecting = client.connect()
  setTimeout(() => client.close(), 50)
  await assert.rejects(connecting, { code: 'NoConnection', message: 'Connection closed while connecting' })
})

test('after the line was cut under its users, the next lease connects again', async () => {
  const id = newAccount()
  const client = await lease(id)
  const closed = once(client, 'close')
  proxy.cut()
  await closed
  const next = await lease(id)
  assert.notEqual(next, client)
  releaseImapClient(id, client, { forceClose: true })
  assert.equal(await lease(id), next)
  assert.equal(signIns(), 2)
})

test('new settings bring a new connection; the old one ends with its last user', async () => {
  const id = newAccount()
  const old = await lease(id)
  const ownOld = await leaseOnDemandImapClient(id)
  accounts.save(id, { incoming_server: 'localhost' })
  const current = await lease(id)
  assert.notEqual(current, old)
  assert.notEqual(await leaseOnDemandImapClient(id), ownOld)
  await old.noop()
  const closed = once(old, 'close')
  releaseImapClient(id, old)
  await closed

  releaseImapClient(id, current)
  const idleEnds = once(current, 'close')
  accounts.save(id, { incoming_server: '127.0.0.1' })
  await idleEnds
})

test('settings that change while a lease connects are the ones it ends up with', async () => {
  const id = newAccount()
  proxy.onCommand(/ NAMESPACE/, { delay: 100 }, 1)
  const leasing = lease(id)
  while (signIns() === 0) await new Promise(setImmediate)
  accounts.save(id, { incoming_port: server.port })
  assert.equal((await leasing).port, server.port)
})

test('after a sleep no connection from before is lent', async () => {
  const [idle, busy, connecting] = [newAccount(), newAccount(), newAccount()]
  const before = await Promise.all([lease(idle), lease(busy), leaseOnDemandImapClient(idle)])
  releaseImapClient(idle, before[0])
  proxy.onCommand(/ NAMESPACE/, { delay: 100 }, 1)
  const arriving = lease(connecting)
  while (signIns() < 3) await new Promise(setImmediate)
  retirePoolAfterWake()
  retireOnDemandClientsAfterWake()
  assert.notEqual(await lease(idle), before[0])
  assert.notEqual(await lease(busy), before[1])
  assert.notEqual(await leaseOnDemandImapClient(idle), before[2])
  assert.equal(await lease(connecting), await arriving)
})

test('a server that says nothing, or nothing sensible, is given up', async () => {
  const cases: [greeting: string, code: string][] = [
    ['', 'GREETING_TIMEOUT'],
    ['HTTP/1.1 400 Bad Request\r\n\r\n', 'GREETING_TIMEOUT'],
    ['\0\x16{99999999999}\r\n((((\r\n', 'LiteralTooLarge'],
  ]
  for (const [greeting, code] of cases) {
    const odd = createServer(socket => socket.on('error', () => {}).write(greeting)).listen(0, '127.0.0.1')
    await once(odd, 'listening')
    mock.timers.enable({ apis: ['setTimeout'] })
    const connecting = createDedicatedClientResult(
      newAccount({ incoming_port: (odd.address() as AddressInfo).port }),
    )
    await once(odd, 'connection')
    let isOver = false
    void connecting.then(() => {
      isOver = true
    })
    while (!isOver) {
      await new Promise(setImmediate)
      mock.timers.tick(100)
    }
    const result = await connecting
    assert.ok('original' in result)
    assert.equal((result.original as { code: string }).code, code)
    mock.timers.reset()
    odd.close()
  }
})

test('a server that is out of reach is tried again', async () => {
  const id = newAccount()
  proxy.onAnswer(/^\* OK/, { cut: 'before' }, 1)
  releaseImapClient(id, await lease(id))
  assert.equal((await leaseImapClientResult(0)).client, null)
})

test('of a mail to countless people in countless parts the first are read, and the mail behind it is whole', async () => {
  const repeated = (count: number, piece: (n: number) => string) =>
    Array.from({ length: count }, (_, n) => piece(n))
  const address = (n: number) => `${n % 2 ? `"(${n}) \\"" ` : ''}<u${n}@example.org>`
  const parts = repeated(2_000, n => `--b\r\nContent-Type: text/plain; name="=?)"\r\n\r\n${n}\r\n`)
  const header = [
    `Subject: ${'long "words" '.repeat(10_000)}`,
    `To: ${repeated(60_000, address).join(',\r\n ')}`,
    'Cc: "the \\"last\\" one" <last@example.org>',
    'Content-Type: multipart/mixed; boundary=b',
  ]
  await server.deliver('alice@example.test', `${header.join('\r\n')}\r\n\r\n${parts.join('')}--b--`)
  const names = repeated(2_000, n => `=?made-up-${n}?Q?Bj=C3=B6rn?= <b${n}@example.org>`)
  await server.deliver('alice@example.test', `Subject: behind it\r\nTo: ${names.join(',\r\n ')}\r\n\r\nhello`)
  const lookUp = mock.method(iconv, 'getCodec' as 'encodingExists')

  const client = await lease(newAccount())
  const lock = await client.getMailboxLock('INBOX')
  const asked = { envelope: true, bodyStructure: true, source: true }
  const [long, next] = (await client.fetchAll('1:*', asked)).slice(-2)
  lock.release()
  const { to, cc, subject } = long!.envelope!
  assert.equal(to!.length, 3_001)
  assert.deepEqual(to![1], { name: '(1) "', address: 'u1@example.org' })
  assert.deepEqual(cc, [{ name: 'the "last" one', address: 'last@example.org' }])
  assert.match(subject!, /^long "words" long/)
  assert.equal(long!.bodyStructure!.childNodes!.length, 501)
  assert.equal(long!.bodyStructure!.type, 'multipart/mixed')
  assert.match(String(long!.source), /1999\r\n--b--/)
  assert.equal(next!.envelope!.subject, 'behind it')
  assert.equal(next!.envelope!.to!.filter(({ name }) => name === 'Björn').length, 2_000)
  // The converter takes long over each charset that it does not know.
  assert.ok(lookUp.mock.callCount() < 500)
})

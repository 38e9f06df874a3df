/*
 * Runs the monitor against small servers on the loopback address, which greet like a mail server,
 * answer like a web page, show a certificate for another name or stay silent. Each test builds its
 * own monitors and passes in the targets and public names, so no account is read. Targets are read
 * anew for each probe, which lets a test swap or restart a server between two checks.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { test } from 'node:test'
import { createServer as createTlsServer } from 'node:tls'
import { createAuthority } from '#test/servers/certificates.ts'
import { NetworkMonitor } from './NetworkMonitor.ts'

/**
 * Greets each connection and ends it at once, so that closing the server does not wait for open
 * sockets. Port 0 takes a free one; a given port brings back a server that was closed before.
 */
async function listen(port = 0, greeting = '* OK') {
  let connections = 0
  const server = createServer(socket => {
    connections++
    socket
      .on('error', () => {})
      .resume()
      .end(greeting)
  }).listen(port, '127.0.0.1')
  await once(server, 'listening')
  return {
    target: { host: '127.0.0.1', port: (server.address() as AddressInfo).port },
    connections: () => connections,
    close: () => new Promise(done => server.close(done)),
  }
}

test('one reachable server makes the app online, and accounts on one server share a probe', async () => {
  const up = await listen()
  const gone = await listen()
  // The port stays known, but connecting to it is refused from now on.
  await gone.close()
  const monitor = new NetworkMonitor({
    readTargets: () => [up.target, { ...up.target }, gone.target],
    publicNames: [],
  })
  // The second call joins the check that runs, and the two equal targets fall together by host and
  // port, so the server sees a single connection.
  const [first, joined] = await Promise.all([monitor.checkNow(), monitor.checkNow()])
  assert.deepEqual([first, joined, monitor.isOnline], [true, true, true])
  assert.equal(up.connections(), 1)
  await up.close()
})

test('changes are told once, and a grace bridges a network that needs a moment', async t => {
  t.mock.method(console, 'info', () => {})
  const server = await listen()
  const { target } = server
  await server.close()
  const monitor = new NetworkMonitor({ readTargets: () => [target], publicNames: [] })
  const changes: boolean[] = []
  monitor.onChange(isOnline => changes.push(isOnline))
  await monitor.checkNow()
  await monitor.checkNow()
  // The second check finds the same answer, and listeners are called only on a change.
  assert.deepEqual(changes, [false])
  // The first probe may still be refused. The next follows a second later, within the grace of
  // ten, and finds the server listening again.
  const check = monitor.checkWithGrace(10_000)
  const back = await listen(target.port)
  assert.equal(await check, true)
  assert.deepEqual(changes, [false, true])
  await back.close()
})

test('a login page that answers in place of the servers is told apart from an outage, until one of them is back', async t => {
  t.mock.method(console, 'info', () => {})
  const portal = await listen(0, 'HTTP/1.1 302 Found')
  const { target } = portal
  const secure = { ...target, host: 'localhost', isSecure: true }
  const monitor = new NetworkMonitor({ readTargets: () => [target, secure], publicNames: [] })
  // While the app is online and nobody is in doubt, a connection is enough and the greeting is not
  // read.
  assert.equal(await monitor.checkNow(), true, 'nobody had trouble with it yet')
  // Now the greeting counts: it starts with neither "* " nor "220". The secure target gets plain
  // text instead of TLS, which counts as a stranger as well.
  assert.equal(await monitor.lookCloser(), false)
  assert.equal(monitor.wantsSignIn, true)
  await portal.close()
  assert.deepEqual([await monitor.checkNow(), monitor.wantsSignIn], [false, false])

  const { cert, key } = createAuthority().issue({ names: ['mail.example.test'] })
  const foreign = createTlsServer({ cert, key }).listen(target.port, '127.0.0.1')
  await once(foreign, 'listening')
  // The certificate names neither host. An address is checked against it too, though none is sent
  // as server name.
  for (const host of ['localhost', '127.0.0.1']) {
    const targets = [{ ...secure, host }]
    const other = new NetworkMonitor({ readTargets: () => targets, publicNames: [] })
    assert.deepEqual([await other.lookCloser(), other.wantsSignIn], [false, true])
  }
  await new Promise(done => foreign.close(done))
  const server = await listen(target.port)
  // The secure target still fails, but one real server decides.
  assert.deepEqual([await monitor.checkNow(), monitor.wantsSignIn], [true, false])
  await server.close()
})

test('a mail server with another name is no login page where well-known servers prove who they are', async t => {
  const authority = createAuthority()
  const listenAs = async (name: string) => {
    const server = createTlsServer(authority.issue({ names: [name] })).listen(0, '127.0.0.1')
    t.after(() => server.close())
    await once(server, 'listening')
    return { host: 'localhost', port: (server.address() as AddressInfo).port, isSecure: true }
  }
  const renamed = await listenAs('new.example.test')
  for (const [publicName, isOnline] of [
    ['localhost', true],
    ['login.example.test', false],
  ] as const) {
    // The public server either shows a certificate for localhost, the host it is asked by, or one
    // for another name. Only the first proves that nothing stands in between.
    const publicServers = [await listenAs(publicName)]
    const monitor = new NetworkMonitor({ readTargets: () => [renamed], publicNames: [], publicServers })
    assert.deepEqual([await monitor.lookCloser(), monitor.wantsSignIn], [isOnline, !isOnline])
  }
})

test('a mail server that is down is told from a lost network and from a login page that lets no mail through', async t => {
  t.mock.method(console, 'info', () => {})
  const down = await listen()
  await down.close()
  const [outgoing, page] = [await listen(0, '220'), await listen(0, 'HTTP/1.1 302 Found')]
  let others = [outgoing.target]
  const monitor = new NetworkMonitor({
    readTargets: () => [down.target],
    publicNames: [],
    readOutgoing: () => others,
  })
  const state = async () => {
    await monitor.lookCloser()
    const { isOnline, isServerDown, wantsSignIn } = monitor
    return { isOnline, isServerDown, wantsSignIn }
  }
  // The outgoing server greets with 220, so the network works and only the incoming one is down.
  assert.deepEqual(await state(), { isOnline: false, isServerDown: true, wantsSignIn: false })
  await Promise.all([monitor.checkNow(), monitor.checkNow()])
  await monitor.checkNow()
  // The one connection comes from the closer look. The plain checks reuse its answer, which holds
  // for 30 seconds while the network interfaces stay the same.
  assert.equal(outgoing.connections(), 1, 'the others are not asked each time')
  others = [page.target]
  // A closer look skips the kept answer, so the new target is asked at once.
  assert.deepEqual(await state(), { isOnline: false, isServerDown: false, wantsSignIn: true })
  others = [down.target]
  assert.deepEqual(await state(), { isOnline: false, isServerDown: false, wantsSignIn: false })
  await Promise.all([outgoing.close(), page.close()])
})

test('whoever is offline is not kept waiting by others that only swallow what they are asked', async t => {
  t.mock.method(console, 'info', () => {})
  const [up, down] = [await listen(), await listen()]
  await down.close()
  // Accepts connections and never speaks, so a look at it would last until the greeting times out
  // after 16 seconds.
  const silent = createServer(socket => void t.after(() => socket.destroy())).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  let [server, other] = [down.target, down.target]
  const monitor = new NetworkMonitor({
    readTargets: () => [server],
    publicNames: [],
    readOutgoing: () => [other],
  })
  // Makes the app offline first. The refusal came at once, so it is not kept, and the next check
  // asks the others again.
  await monitor.checkNow()
  other = { host: '127.0.0.1', port: (silent.address() as AddressInfo).port }
  const began = Date.now()
  // Once offline, a check starts the look at the others but does not wait for it.
  assert.equal(await monitor.checkNow(), false)
  server = up.target
  assert.equal(await monitor.checkNow(), true)
  assert.ok(Date.now() - began < 5_000)
  silent.close()
  await up.close()
})

test('a server that takes long to greet is waited for as by the mail clients', async () => {
  // The 5.5 seconds are longer than the 5 allowed for connecting, but the limit rises to 16 once
  // the connection stands.
  const server = createServer(socket => void setTimeout(() => socket.end('* OK'), 5_500)).listen(
    0,
    '127.0.0.1',
  )
  await once(server, 'listening')
  const target = { host: '127.0.0.1', port: (server.address() as AddressInfo).port }
  const monitor = new NetworkMonitor({ readTargets: () => [target], publicNames: [] })
  assert.equal(await monitor.lookCloser(), true)
  server.close()
})

test('a bridge on this computer does not hide an outage of the other servers', async () => {
  const server = await listen()
  const gone = await listen()
  await gone.close()
  const bridge = { ...server.target, isBridge: true }
  const check = (others: object[], publicName: string) =>
    new NetworkMonitor({
      readTargets: () => [bridge, ...others] as (typeof bridge)[],
      publicNames: [publicName],
    }).checkNow()
  // The bridge answers but is not counted beside another server. With a bridge among the targets,
  // the public names decide once the others fail.
  assert.equal(await check([gone.target], 'name.invalid'), false)
  assert.equal(await check([gone.target], 'localhost'), true, 'only the other server is out of reach')
  assert.equal(await check([], 'name.invalid'), true, 'nobody else can be asked')
  await server.close()
})

test('a server that nobody has reached for days is no outage, unless others are out of reach as well', async () => {
  const gone = await listen()
  const down = await listen()
  await Promise.all([gone.close(), down.close()])
  const renamed = { ...gone.target, mayBeGone: true }
  const check = (targets: object[], publicName = 'localhost') =>
    new NetworkMonitor({
      readTargets: () => targets as (typeof renamed)[],
      publicNames: [publicName],
    }).checkNow()
  // When all servers may be gone, a name that resolves is enough to count as online.
  assert.equal(await check([renamed]), true)
  assert.equal(await check([renamed], 'name.invalid'), false)
  // One server that is not given up makes the difference: the public name, which would resolve, is
  // no longer asked.
  assert.equal(await check([renamed, down.target]), false)
})

test('without any account only public names decide', async () => {
  const check = (publicNames: string[]) =>
    new NetworkMonitor({ readTargets: () => [], publicNames }).checkNow()
  // The names are tried in turn, and one that fails does not end the search.
  assert.equal(await check(['name.invalid', 'localhost']), true)
  assert.equal(await check(['name.invalid']), false)
})

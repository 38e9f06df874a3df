/*
 * Starts a small app as a separate process and judges it from outside, by what it prints and the
 * code it exits with. One session bus and one virtual display serve all tests, and the profiles
 * lie in the folder of the bus. Apps are stopped by hooks of their test, so a failed assertion
 * leaves none running. One test needs no app: it calls listenFor directly while its own thread
 * stands still.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { eventually } from '#test/pages/hands.ts'
import { startVirtualDisplay, type VirtualDisplay } from '#test/servers/display.ts'
import { privateFolder, startProcess } from '#test/servers/process.ts'
import { type SessionBus, startSessionBus } from '#test/servers/sessionBus.ts'
import { listenFor } from './host.ts'

const START_MS = 20_000

/**
 * Set only once the before hook has run, so tests read them inside their bodies.
 */
let bus: SessionBus
let display: VirtualDisplay
before(async () => {
  bus = await startSessionBus()
  display = await startVirtualDisplay()
})
after(async () => {
  await display.stop()
  await bus.stop()
})

function start(profile: string, env: NodeJS.ProcessEnv = {}, args: string[] = []) {
  const file = join(import.meta.dirname, '../../../test/smallApp.ts')
  const app = startProcess(process.execPath, [file, profile, ...args], {
    folder: privateFolder(),
    env: { ...process.env, ...env },
    asTester: true,
  })
  return {
    ...app,
    says: (text: string) =>
      eventually(() => app.output().includes(text), `${text}\n${app.output()}`, START_MS),
    // The exit event comes only once, so a process that has already ended is told by its exitCode.
    // One killed by a signal keeps null there: called after that exit, this would wait until
    // START_MS and throw.
    async ended(): Promise<number | null> {
      if (app.child.exitCode === null)
        await once(app.child, 'exit', { signal: AbortSignal.timeout(START_MS) })
      return app.child.exitCode
    },
  }
}

test('an app that can have no windows says why and leaves with its own exit code', async t => {
  const packaged = join(bus.folder, 'packaged')
  // The line on stderr holds the words that the host looks for in the browser's last output when
  // it ends before showing a window.
  writeFileSync(packaged, '#!/bin/sh\necho "/app.slice/snap.code.scope is not a snap cgroup" >&2\nexit 1\n', {
    mode: 0o755,
  })
  const cases: [env: NodeJS.ProcessEnv, message: RegExp][] = [
    [{ PENDRAVELL_BROWSER: packaged }, /does not start from the terminal of another package/],
    [{ PENDRAVELL_BROWSER: undefined, PATH: '/nowhere' }, /found none\. Install one, or name its program/],
    [{ PENDRAVELL_BROWSER: '/nowhere/browser' }, /PENDRAVELL_BROWSER names no program: \/nowhere\/browser/],
    [{ DISPLAY: undefined }, /There is no display/],
    [{ DISPLAY: ':12345' }, /display/i],
  ]
  for (const [env, message] of cases) {
    const app = start(join(bus.folder, 'nothing'), env)
    t.after(() => app.stop())
    assert.equal(await app.ended(), 69, app.output())
    assert.match(app.output(), message)
    assert.match(app.output(), /quitting/)
  }
})

test('where a policy forbids a browser to draw the windows, the next one does, or the app says why', async t => {
  const folder = join(bus.folder, 'managed')
  const managed = join(folder, 'chromium')
  mkdirSync(folder)
  const refusal = 'DevTools remote debugging is disallowed by the system admin.'
  // The refusal alone must be enough, since the process lives on. With exec, sleep takes the place
  // of the shell, so killing the child leaves nothing behind.
  const refuses = `#!/bin/sh\necho '${refusal}' >&2\nexec sleep 60\n`
  // Gives every call the same result: sessionId serves the attaching, targetInfos the question for
  // closed tabs. No window is ever reported, and the unattached tab settles the matter after about
  // one second. If it were attached, the host would listen for another 30 seconds, longer than
  // START_MS.
  const answersWithClosedTab = `#!${process.execPath}
    const { createReadStream, writeSync } = require('node:fs')
    const result = { sessionId: 'browser', targetInfos: [{ type: 'tab', attached: false }] }
    createReadStream('', { fd: 3 }).on('data', calls => {
      for (const [, id] of String(calls).matchAll(/"id":(\\d+)/g))
        writeSync(4, JSON.stringify({ id: Number(id), result }) + '\\0')
    })`
  const profile = join(folder, 'profile')
  for (const program of [answersWithClosedTab, refuses]) {
    writeFileSync(managed, program, { mode: 0o755 })
    const alone = start(profile, { PENDRAVELL_BROWSER: managed })
    t.after(() => alone.stop())
    assert.equal(await alone.ended(), 69)
    assert.match(alone.output(), /A policy of your organization keeps .*chromium from drawing/)
  }

  // The file still holds the refusing script, the last one of the loop, and its folder now comes
  // first in PATH.
  const app = start(profile, { PATH: `${folder}:${process.env.PATH}` })
  t.after(() => app.stop())
  await app.says('ready')
})

test('what a browser says while the keyring keeps the app waiting is heard before its time is over', async () => {
  const { stdout } = spawn('echo', ['ready'], { stdio: ['ignore', 'pipe', 'ignore'] })
  const first = Promise.race([once(stdout, 'data').then(String), listenFor(2_000)])
  // Blocks the thread for 2.5 seconds, longer than the 2 seconds of listening. A single timer
  // would be overdue and fire before the pipe is read; listenFor counts one step of a second and
  // waits for another, in which the output arrives.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2_500)
  assert.equal(await first, 'ready\n')
})

test('a second start hands its arguments to the first, and a killed one blocks nobody', async t => {
  // Longer than the address of a socket may be.
  const profile = join(bus.folder, 'a profile with a long name '.repeat(5))
  const first = start(profile)
  t.after(() => first.stop())
  await first.says('ready')
  const second = start(profile, {}, ['mailto:a@example.test', '--flag'])
  t.after(() => second.stop())
  assert.equal(await second.ended(), 0)
  await first.says(`second {"argv":["mailto:a@example.test","--flag"],"workingDirectory":"`)
  assert.doesNotMatch(second.output(), /ready/)

  first.child.kill('SIGSTOP')
  const patient = start(profile, {}, ['mailto:late@example.test'])
  t.after(() => patient.stop())
  await delay(6_000)
  first.child.kill('SIGCONT')
  assert.equal(await patient.ended(), 0)
  await first.says('late@example.test')
  // Two pieces mean that the text occurs once; a message delivered twice would make three.
  assert.equal(first.output().split('late@example.test').length, 2, 'once')

  first.child.kill('SIGSTOP')
  const unheard = start(profile)
  t.after(() => unheard.stop())
  await once(unheard.child, 'exit')
  assert.match(unheard.output(), /runs already: It does not answer/)

  first.child.kill('SIGKILL')
  await first.ended()
  const next = start(profile)
  t.after(() => next.stop())
  await next.says('ready')
  next.child.kill('SIGTERM')
  // An exit code of 0, and not null, shows that the app handled the signal and did not die of it.
  assert.equal(await next.ended(), 0)
  assert.match(next.output(), /quitting/)
})

test('a profile that another computer was using when its power went starts here', async t => {
  const profile = join(bus.folder, 'copied')
  mkdirSync(join(profile, 'browser'), { recursive: true })
  // The link leads nowhere; its target is itself the content, a host name and a process number.
  symlinkSync('elsewhere-4321', join(profile, 'browser/SingletonLock'))
  const app = start(profile)
  t.after(() => app.stop())
  await app.says('ready')
})

test('a browser of the last run that hangs does not keep the next start waiting', async t => {
  const profile = join(bus.folder, 'hung')
  mkdirSync(join(profile, 'browser'), { recursive: true })
  const hung = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', join(profile, 'browser')])
  t.after(() => hung.kill())
  symlinkSync(`${hostname()}-${hung.pid}`, join(profile, 'browser/SingletonLock'))
  // Listens before the app starts, because the hung process may be gone before the app is ready.
  const ended = once(hung, 'exit')
  const app = start(profile)
  t.after(() => app.stop())
  await app.says('ready')
  // The hook above would end it with SIGTERM, so SIGKILL shows that the start did it.
  assert.deepEqual(await ended, [null, 'SIGKILL'])
})

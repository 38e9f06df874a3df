/*
 * Takes updates from a signed feed to a started installer, against a local HTTP server. publish()
 * fills the server's answers and signs them with a key made for this run, whose public half is in
 * source. Every test has its own temporary folder, where the installer script leaves the file
 * 'ran' as proof that it was started. The last tests go through the app's own update requests
 * instead, with platform, paths and quitting replaced.
 */
import assert from 'node:assert/strict'
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { stopTrackedJobs } from '#main/runtime/runEvery.ts'
import { app } from '#platform/app.ts'
import { power } from '#platform/power.ts'
import type { RequestEvent } from '#platform/types.ts'
import { followEndOfSession } from '../exit/endOfSession.ts'
import { installUpdateOnQuit, setupAutoUpdates, updateRequests } from './autoUpdates.ts'
import { downloadInstaller, runInstaller } from './installer.ts'
import { findNewerRelease, type UpdateSource } from './releaseFeed.ts'

let folder: string
let server: Server
let answers: Record<string, string | Buffer>
let source: UpdateSource
let signingKey: KeyObject

before(async () => {
  server = createServer((request, response) => {
    // A path without an answer gives 404, so emptying answers makes every download fail.
    const answer = answers[request.url!]
    response.writeHead(answer === undefined ? 404 : 200).end(answer)
  })
  // Port 0 lets the system pick a free one, so the feed's address can be built only after
  // 'listening'.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  signingKey = privateKey
  const { port } = server.address() as AddressInfo
  source = {
    feed: `http://127.0.0.1:${port}/feed.json`,
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
  }
})

after(() => server.close())

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'updates-'))
})

afterEach(() => fs.rmSync(folder, { recursive: true }))

/** An installer that writes down how it was started. */
const installer = () => Buffer.from(`#!/bin/sh\necho "$@" > '${folder}/ran'\n`)

/**
 * The signature covers exactly the string that is sent as release. The installer's address is
 * relative and is resolved against that of the feed, which gives /files/installer.sh. Passing
 * another key yields a feed that is well formed but signed by a stranger.
 */
function publish(version: string, file: Buffer, key = signingKey): void {
  const release = JSON.stringify({
    version,
    notes: 'Faster',
    installers: {
      [`${process.platform}-${process.arch}`]: {
        url: 'files/installer.sh',
        size: file.length,
        sha512: createHash('sha512').update(file).digest('base64'),
      },
    },
  })
  answers = {
    '/feed.json': JSON.stringify({
      release,
      signature: sign(null, Buffer.from(release), key).toString('base64'),
    }),
    '/files/installer.sh': file,
  }
}

test('a newer release is found, downloaded, verified and run', {
  skip: process.platform !== 'linux',
}, async () => {
  publish('1.10.0', installer())
  // Compared as plain text, 1.10.0 would come before 1.9.3; the numeric comparison sees 10 against
  // 9.
  const release = await findNewerRelease(source, '1.9.3')
  assert.deepEqual(release?.info, { version: '1.10.0', notes: 'Faster', releaseDate: undefined })

  const progress: number[] = []
  const download = () =>
    downloadInstaller(release!.installer, path.join(folder, 'new'), ({ percent }) => progress.push(percent))
  const downloaded = await download()
  assert.equal(progress.at(-1), 100)
  // As after a restart without an install.
  answers = {}
  // The server has nothing left to give, so this succeeds only if the file on disk is recognised
  // by its hash and no request is made.
  assert.deepEqual(await download(), downloaded)

  await runInstaller(downloaded, { startApp: true })
  const ran = path.join(folder, 'ran')
  const readLine = () => (fs.existsSync(ran) ? fs.readFileSync(ran, 'utf8') : '')
  // runInstaller returns on Linux as soon as the process is spawned, so the script may still be
  // running. The newline is the last thing echo writes and shows that the line is whole.
  while (!readLine().endsWith('\n')) await pause(10)
  assert.equal(readLine(), '--silent --start\n')
})

test('the running version and older ones are no update', async () => {
  publish('1.10.0', installer())
  assert.equal(await findNewerRelease(source, '1.10.0'), null)
  assert.equal(await findNewerRelease(source, '2.0.0'), null)
})

test('a release that somebody else signed, or changed, does not count', async () => {
  publish('9.0.0', installer(), generateKeyPairSync('ed25519').privateKey)
  await assert.rejects(findNewerRelease(source, '1.0.0'), /not signed/)

  publish('1.10.0', installer())
  // The text stays valid JSON and only the version changes, so it is the signature that has to
  // catch it.
  answers['/feed.json'] = String(answers['/feed.json']).replace('1.10.0', '9.10.0')
  await assert.rejects(findNewerRelease(source, '1.0.0'), /not signed/)
})

test('half an installer, or another file than the signed one, is neither kept nor run', async () => {
  publish('1.10.0', installer())
  const { installer: signed } = (await findNewerRelease(source, '1.0.0'))!
  const target = path.join(folder, 'new')
  const ignoreProgress = () => {}

  // The first forgery has the right size and the wrong content. The second is eight bytes too
  // long: the chunk that exceeds the signed size is not written, and the hash of what remains does
  // not match.
  for (const forged of [Buffer.alloc(signed.size), Buffer.concat([installer(), Buffer.from('rm -rf ~')])]) {
    answers['/files/installer.sh'] = forged
    await assert.rejects(downloadInstaller(signed, target, ignoreProgress), /not the signed one/)
    assert.deepEqual(fs.readdirSync(target), [])
  }

  answers['/files/installer.sh'] = installer()
  // Progress is reported after a chunk was written, so throwing here leaves a file behind that the
  // download has to remove itself.
  const failOnTheWay = () => {
    throw new Error('No space left')
  }
  await assert.rejects(downloadInstaller(signed, target, failOnTheWay), /No space left/)
  assert.deepEqual(fs.readdirSync(target), [])

  const downloaded = await downloadInstaller(signed, target, ignoreProgress)
  // Changed after the download had verified it, so only the second check, in runInstaller, can
  // notice.
  fs.appendFileSync(downloaded.file, 'echo more')
  await assert.rejects(runInstaller(downloaded, { startApp: false }), /not the signed one/)
  assert.equal(fs.existsSync(path.join(folder, 'ran')), false)
})

/**
 * The last case differs from the first by its platform alone. The tests run on Linux, which has no
 * /usr/sbin/spctl, so refusalOfMacOS answers with a refusal. process.emit calls the signal's
 * listeners without sending a signal to the test process.
 */
const EXITS: [name: string, platform: NodeJS.Platform, leave: () => unknown, installs: boolean][] = [
  ['the user quits', 'linux', () => {}, true],
  ['the system shuts down, which would cut it off', 'linux', () => process.emit('SIGTERM'), false],
  ['the user quits, but macOS has refused it', 'darwin', () => {}, false],
]

for (const [name, platform, leave, installs] of EXITS) {
  test(`a downloaded update is ${installs ? '' : 'not '}installed when ${name}`, {
    skip: process.platform !== 'linux',
  }, async t => {
    t.mock.method(power, 'on', () => () => {})
    t.mock.method(app, 'quit', () => {})
    const errors = t.mock.method(console, 'error', () => {})
    const before = { isPackaged: app.isPackaged, appPath: app.appPath }
    // The app object, the platform and the signal listeners belong to the whole process and would
    // otherwise leak into the next case.
    t.after(() => {
      Object.assign(app, before)
      Object.defineProperty(process, 'platform', { value: 'linux' })
      stopTrackedJobs()
      for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.removeAllListeners(signal)
    })
    // Must come before publish(), which names the installer after process.platform just as
    // findNewerRelease looks it up. The property is read-only, hence defineProperty.
    Object.defineProperty(process, 'platform', { value: platform })
    Object.assign(app, { isPackaged: true, appPath: folder })
    // readUpdateSource reads the feed and the key from the package.json in the app's folder, which
    // is now the test's folder.
    fs.writeFileSync(path.join(folder, 'package.json'), JSON.stringify({ updates: source }))
    t.mock.method(app, 'getPath', () => folder)
    publish('99.0.0', installer())
    setupAutoUpdates()
    // Has to precede leave(), since an emitted signal reaches only listeners that are already
    // attached.
    followEndOfSession()
    await updateRequests['updates:check']({} as RequestEvent, { silent: true })
    assert.equal(await updateRequests['updates:download'](), true)

    // So that each try shows at once.
    fs.rmSync(path.join(folder, 'updates'), { recursive: true })
    leave()
    await installUpdateOnQuit()
    // With its file deleted, an installer cannot pass the hash check, so an attempt ends in a
    // logged error and starts nothing. One such error therefore means that an install was tried,
    // none that it was left out.
    const tries = errors.mock.calls.filter(({ arguments: [text] }) => /did not install/.test(text))
    assert.equal(tries.length, installs ? 1 : 0)
  })
}

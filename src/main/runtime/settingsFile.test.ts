/*
 * Runs the file store against real files in a temporary folder that is new for each test. A second
 * store over the same file stands for the next start of the app, since the two share nothing but
 * the file. Failures are provoked with damaged content, a mocked read and a killed child process.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { createFileStore } from './settingsFile.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'settings-'))
  file = path.join(folder, 'config.json')
})

afterEach(() => {
  mock.restoreAll()
  fs.rmSync(folder, { recursive: true })
})

test('reads and writes by dotted keys, for this run and the next', () => {
  const store = createFileStore(file)
  assert.equal(store.get('appSettings.mail.sound'), undefined)
  store.set('appSettings.mail.sound', 'bell')
  store.set('appSettings.theme', 'dark')
  store.delete('appSettings.theme')
  // Deleting below a missing parent does nothing and does not throw.
  store.delete('appSettings.nothing.here')

  const next = createFileStore(file)
  assert.deepEqual(next.snapshot(), { appSettings: { mail: { sound: 'bell' } } })
  assert.equal(next.has('appSettings.mail'), true)
  assert.equal(next.has('appSettings.theme'), false)
})

test('what was read is a copy', () => {
  const store = createFileStore(file)
  store.set('appSettings', { mail: { sound: 'bell' } })
  const settings = store.get('appSettings') as { mail: { sound: string } }
  settings.mail.sound = 'changed'
  assert.equal(store.get('appSettings.mail.sound'), 'bell')
})

test('keys reach stored members only, never a prototype', () => {
  const store = createFileStore(file)
  // `constructor` is inherited by every plain object, so a lookup without an own-member check
  // would find a name here.
  assert.equal(store.get('appSettings.constructor.name'), undefined)
  assert.throws(() => store.set('appSettings.__proto__.polluted', true), TypeError)
  assert.equal(({} as { polluted?: boolean }).polluted, undefined)
})

test('refuses a value that the key does not take, and keeps the old one', () => {
  const store = createFileStore(file)
  store.set('appSettings', { theme: 'dark' })
  // The change is made on a clone and checked before anything is written, so a refusal leaves both
  // file and cache alone.
  assert.throws(() => store.set('appSettings', 'dark'), TypeError)
  assert.throws(() => store.set('mailCredentials', []), TypeError)
  assert.deepEqual(store.snapshot(), { appSettings: { theme: 'dark' } })
})

// Cut-off JSON, an empty file, and valid JSON that is an array and so cannot hold named settings.
for (const damaged of ['{"appSettings": {"the', '', '[]']) {
  test(`keeps a damaged file aside: ${JSON.stringify(damaged)}`, () => {
    const log = mock.method(console, 'error', () => {})
    fs.writeFileSync(file, damaged)
    const store = createFileStore(file)
    store.set('lastSettingsPage', 'mail')

    assert.deepEqual(store.snapshot(), { lastSettingsPage: 'mail' })
    const kept = fs.readdirSync(folder).filter(name => name.startsWith('config.damaged-'))
    assert.deepEqual(
      kept.map(name => fs.readFileSync(path.join(folder, name), 'utf8')),
      [damaged],
    )
    // `set` reads more than once, yet the file is moved aside on the first read and simply absent
    // on the next.
    assert.equal(log.mock.callCount(), 1)
  })
}

test('a file that cannot be read for now is no empty store', () => {
  fs.writeFileSync(file, '{"encryptedDbKey":"sealed"}')
  const store = createFileStore(file)
  // The error comes from reading, not parsing, so it must reach the caller. Treating it as damage
  // or as an empty store would lose the sealed key at the next write.
  const failing = mock.method(fs, 'readFileSync', () => {
    throw new Error('EIO')
  })
  assert.throws(() => store.set('lastSettingsPage', 'mail'))
  failing.mock.restore()
  assert.equal(store.get('encryptedDbKey'), 'sealed')
})

test('a process killed in the middle of writing leaves the old file or the new one', async () => {
  const writer = path.join(import.meta.dirname, 'settingsFile.writer.ts')
  // The delay grows by 3 ms a round, from 0 to 42, so that the kill falls at different moments.
  for (let round = 0; round < 15; round++) {
    const child = fork(writer, [file], { stdio: 'ignore' })
    await once(child, 'message')
    await new Promise(resolve => setTimeout(resolve, round * 3))
    child.kill('SIGKILL')
    await once(child, 'exit')

    const { count, filler } = JSON.parse(fs.readFileSync(file, 'utf8')) as { count: number; filler: string }
    // The filler must match the count beside it: a count of 27 needs 200,000 sevens. Half-written
    // JSON would already fail to parse.
    assert.equal(filler, String(count % 10).repeat(200_000))
  }
})

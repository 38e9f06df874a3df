/*
 * Checks how files are marked on macOS and Windows, whatever system runs the tests. Each test
 * overrides `process.platform`, which the code reads anew on every call, and `afterEach` restores
 * it. The macOS tool is mocked, while the Windows mark is really written to disk.
 */
import assert from 'node:assert/strict'
import childProcess from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, test } from 'node:test'
import { applyQuarantineFlags } from './FileQuarantine.ts'

const realPlatform = process.platform
const pretend = (value: string) => Object.defineProperty(process, 'platform', { value })
afterEach(() => pretend(realPlatform))

test('macOS: files are marked in batches, and a missing tool is told once', async t => {
  const warn = t.mock.method(console, 'warn', () => {})
  // Every run fails, yet the batches go on, since the callback resolves the promise even on an
  // error.
  const tool = t.mock.method(
    childProcess,
    'execFile',
    (_bin: string, _args: string[], _options: object, done: (error: Error) => void) =>
      done(new Error('ENOENT')),
  )
  pretend('darwin')
  await applyQuarantineFlags(Array.from({ length: 130 }, (_, n) => `/mail/${n}`))
  const runs = tool.mock.calls.map(call => call.arguments[1] as string[])
  // Three arguments precede the files: the option, the attribute's name and its value. So 130
  // files make 64, 64 and 2, and the third batch starts at index 128.
  assert.deepEqual(
    runs.map(args => args.length - 3),
    [64, 64, 2],
  )
  assert.match(
    runs[2]!.join(' '),
    /^-w com\.apple\.quarantine 0083;[0-9a-f]+;Pendravell;[0-9a-f-]{36} \/mail\/128 /,
  )
  assert.equal(warn.mock.callCount(), 1)
})

test('Windows: a file gets the stream of the internet zone, a folder none', async t => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zone-'))
  t.after(() => fs.rmSync(folder, { recursive: true }))
  fs.writeFileSync(`${folder}/a`, '')
  fs.mkdirSync(`${folder}/b`)
  pretend('win32')
  await applyQuarantineFlags([`${folder}/a`, `${folder}/b`])
  // Where a colon is an ordinary character in file names, the stream shows up as a file of its
  // own.
  assert.deepEqual(fs.readdirSync(folder).sort(), ['a', 'a:Zone.Identifier', 'b'])
  assert.equal(fs.readFileSync(`${folder}/a:Zone.Identifier`, 'utf8'), '[ZoneTransfer]\r\nZoneId=3\r\n')
})

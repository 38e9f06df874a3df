/*
 * Starts a child Node process in its own mount namespace, with a temporary directory over /etc, so
 * that it can swap localtime from UTC to Tokyo while the host keeps its zone.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

const TRAVEL = `
import { renameSync, symlinkSync } from 'node:fs'
import { followSystemTimeZone } from '#main/runtime/systemTimeZone.ts'
const hours = [new Date(0).getHours()]
symlinkSync('/usr/share/zoneinfo/Asia/Tokyo', '/etc/new')
renameSync('/etc/new', '/etc/localtime')
const zones = [followSystemTimeZone(), followSystemTimeZone()]
console.log(JSON.stringify([...hours, new Date(0).getHours(), ...zones]))`

/** Only in there may the test replace the system's time zone. */
const IN_OWN_NAMESPACE = ['--map-root-user', '--mount']
const canMount = spawnSync('unshare', [...IN_OWN_NAMESPACE, 'true']).status === 0

test('the clock follows the time zone of a laptop that travels', { skip: !canMount }, t => {
  const etc = mkdtempSync(join(tmpdir(), 'etc-'))
  t.after(() => rmSync(etc, { recursive: true }))
  symlinkSync('/usr/share/zoneinfo/Etc/UTC', join(etc, 'localtime'))
  // With TZ set, followSystemTimeZone would return null at once.
  const { TZ: _zone, ...env } = process.env
  // The shell takes the first argument after the script as $0, here the directory.
  const start = 'mount --bind "$0" /etc && exec "$@"'
  const node = [process.execPath, ...process.execArgv, '--input-type=module', '--eval', TRAVEL]
  const output = execFileSync('unshare', [...IN_OWN_NAMESPACE, 'sh', '-c', start, etc, ...node], {
    env,
    encoding: 'utf8',
  })
  // Epoch hour 0 in UTC is 9 in Tokyo; the second call finds the same stamp and returns null.
  assert.deepEqual(JSON.parse(output), [0, 9, 'Asia/Tokyo', null])
})

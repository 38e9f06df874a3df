/*
 * Checks which stored records count as an acceptance, and what happens to waiting tasks when the
 * acceptance cannot be written. The state is read once per process and then remembered, so only
 * the second test may touch it; the first stays with the pure eulaStateFor.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, mock, test } from 'node:test'
import { store } from '#main/runtime/Store.ts'
import { app } from '#platform/app.ts'
import { createTestProfile } from '#test/profile.ts'
import {
  EULA_VERSION,
  eulaRequests,
  eulaStateFor,
  isEulaPending,
  runWhenEulaAccepted,
} from './EulaAcceptance.ts'

beforeEach(() => mock.method(console, 'error', () => {}))

test('only a whole record of this version counts', () => {
  const acceptedAt = '2026-11-20T08:15:00.000Z'
  // Only a complete record of another version is an update. One of this version without its time
  // is merely needed, as if nothing had been stored.
  const cases: [stored: unknown, needed: boolean, updated: boolean][] = [
    [undefined, true, false],
    ['accepted', true, false],
    [{ version: EULA_VERSION }, true, false],
    [{ version: EULA_VERSION, acceptedAt: '' }, true, false],
    [{ version: EULA_VERSION, acceptedAt }, false, false],
    [{ version: '2025-01-01', acceptedAt }, true, true],
  ]
  for (const [stored, needed, updated] of cases) assert.deepEqual(eulaStateFor(stored), { needed, updated })
})

test('an acceptance that cannot be stored opens the app for this run', () => {
  const fail = () => {
    throw new Error('disk full')
  }
  const profile = createTestProfile()
  mock.method(store, 'set', fail)
  // Without an address here the agreement would not be needed, and both tasks would run at once
  // instead of waiting.
  writeFileSync(join(profile.folder, 'package.json'), '{ "eula": "https://example.com/terms" }')
  Object.assign(app, { appPath: profile.folder })
  const done: string[] = []
  // This task throws when its turn comes; the one behind it must run all the same.
  runWhenEulaAccepted(fail)
  runWhenEulaAccepted(() => done.push('waited'))
  assert.equal(done.length, 0)
  assert.equal(eulaRequests['eula:accept'](), false)
  runWhenEulaAccepted(() => done.push('at once'))
  assert.deepEqual(done, ['waited', 'at once'])
  assert.equal(isEulaPending(), false)
  profile.remove()
})

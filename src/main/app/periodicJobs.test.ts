/*
 * Checks when endDoNotDisturb switches the setting off. Each test gets a fresh profile, and the
 * result is read back from the store.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { provideSettings } from '#main/foundation/settings.ts'
import { store } from '#main/runtime/Store.ts'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { endDoNotDisturb } from './periodicJobs.ts'

let profile: TestProfile

beforeEach(() => {
  profile = createTestProfile()
  provideSettings(store)
})

afterEach(() => {
  mock.restoreAll()
  profile.remove()
})

test('do not disturb ends at its time, and without one only by the user', () => {
  const now = Date.now()
  // An end a year ahead counts as over too, while one a minute ahead still holds.
  const cases: [endTime: number | null, isOver: boolean][] = [
    [now - 1, true],
    [now + 60_000, false],
    [now + 365 * 86_400_000, true],
    [null, false],
  ]
  for (const [endTime, isOver] of cases) {
    // Switched on again for each case, as an earlier one may have ended it.
    store.set('appSettings', { dnd: { enabled: true, endTime } })
    endDoNotDisturb()
    assert.equal(store.get('appSettings.dnd.enabled'), !isOver)
  }
})

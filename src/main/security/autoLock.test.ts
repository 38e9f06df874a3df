/*
 * Checks the limits of the auto-lock timeout and when the app locks without being asked. The
 * second test runs on a mocked interval, mocked power events and a settable idle time, and its
 * steps share one lock state and one store, so their order matters.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { store } from '#main/runtime/Store.ts'
import { power } from '#platform/power.ts'
import { createTestProfile } from '#test/profile.ts'
import { autoLockSettings, installAppLockGuards, isAppLocked, unlockApp } from './AppLockMain.ts'

const profile = createTestProfile()
after(() => profile.remove())

test('the timeout is kept within an hour', () => {
  // A missing, zero or non-numeric value falls back to 5; other numbers are pulled into 1 to 60,
  // so 0.5 gives 1 and 90 gives 60.
  const cases: [stored: unknown, minutes: number][] = [
    [undefined, 5],
    [0, 5],
    ['soon', 5],
    [0.5, 1],
    [90, 60],
    [15, 15],
  ]
  for (const [stored, minutes] of cases) {
    store.set('autoLockTimeout', stored)
    assert.deepEqual(autoLockSettings(), { enabled: false, timeoutMinutes: minutes })
  }
})

test('the app locks by itself only when it may', async () => {
  mock.method(console, 'info', () => {})
  mock.timers.enable({ apis: ['setInterval'] })
  const system = new Map<string, () => void>()
  mock.method(power, 'on', (event: string, listener: () => void) => void system.set(event, listener))
  let idleSeconds: number | null = 0
  mock.method(power, 'getIdleSeconds', async () => idleSeconds)
  // The tick fires the interval, but the idle time arrives through a promise, so the lock state is
  // read one turn later.
  const check = async () => {
    mock.timers.tick(15_000)
    await turn()
    return isAppLocked()
  }
  installAppLockGuards()
  store.set('masterPasswordHash', 'record')
  store.set('autoLockTimeout', 2)

  idleSeconds = 3_600
  system.get('lock-screen')!()
  assert.equal(await check(), false, 'switched off')
  store.set('autoLockEnabled', true)
  // Two minutes are 120 seconds: 119 leaves the app open, 120 locks it.
  idleSeconds = 119
  assert.equal(await check(), false)
  idleSeconds = 120
  assert.equal(await check(), true)
  unlockApp()
  idleSeconds = null
  assert.equal(await check(), false)
  const now = performance.now()
  // With no idle time from the system, 121 seconds on the monotonic clock exceed the limit.
  const clock = mock.method(performance, 'now', () => now + 121_000)
  assert.equal(await check(), true, 'a system that does not tell')
  clock.mock.restore()
  for (const event of ['lock-screen', 'suspend']) {
    unlockApp()
    system.get(event)!()
    assert.equal(isAppLocked(), true, event)
  }
  store.delete('masterPasswordHash')
  unlockApp()
  assert.equal(await check(), false, 'nothing to unlock with')
})

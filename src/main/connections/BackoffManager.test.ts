/*
 * Drives the back-off counters on a mocked Date, so time stands still between calls and waits can
 * be compared exactly. The state is shared by the whole module, so it is cleared after each test.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { BackoffManager } from './BackoffManager.ts'

beforeEach(() => {
  mock.timers.enable({ apis: ['Date'], now: 1_800_000_000_000 })
  mock.method(console, 'info', () => {})
})
afterEach(() => {
  BackoffManager.clearAll()
  mock.timers.reset()
  mock.restoreAll()
})

test('the wait doubles up to five minutes, spread by a tenth', () => {
  const delays = [1, 2, 4, 8, 16, 32, 64, 128, 256, 300, 300]
  for (const delay of delays) {
    const wait = BackoffManager.recordFailure(1, 'refused')
    assert.equal(BackoffManager.getState(1)?.currentDelayMs, delay * 1000)
    // The jitter is a tenth either way: for 4 s the wait lies between 3,600 and 4,400 ms.
    assert.ok(Math.abs(wait - delay * 1000) <= delay * 100, `${wait} ms for ${delay} s`)
  }
  assert.equal(BackoffManager.isInBackoff(1), true)
  assert.equal(BackoffManager.isInBackoff(2), false)
})

test('one success ends the wait and halves the delay, a second one forgets the failures', () => {
  BackoffManager.recordStall(1)
  BackoffManager.recordSuccess(1)
  assert.equal(BackoffManager.getRemainingBackoffMs(1), 0)
  assert.equal(BackoffManager.getState(1)?.currentDelayMs, 150_000)
  BackoffManager.recordFailure(1)
  // The failure doubles 150 s back to 300 s and sets the count of successes to zero, so two more
  // are needed to forget the failures.
  assert.equal(BackoffManager.getState(1)?.currentDelayMs, 300_000)
  BackoffManager.recordSuccess(1)
  BackoffManager.recordSuccess(1)
  assert.equal(BackoffManager.getState(1)?.consecutiveFailures, 0)
})

test('a clock set back does not lengthen a wait', () => {
  BackoffManager.recordStall(1)
  BackoffManager.recordGlobalFailure('transient:EPIPE')
  mock.timers.setTime(Date.now() - 7_200_000)
  BackoffManager.pullBackoffsBack(7_200_000)
  // The longest delay plus its tenth: 300,000 + 30,000 ms.
  assert.ok(BackoffManager.getRemainingBackoffMs(1) <= 330_000)
  assert.ok(BackoffManager.getGlobalRemainingBackoffMs('transient:EPIPE') <= 1_100)
})

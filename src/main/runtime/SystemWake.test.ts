/*
 * Plays suspends, resumes and silent standstills on a fake clock and checks which wakes SystemWake
 * reports. The wall clock and the timers are mocked separately: `run` moves both, `sleep` only the
 * clock, which is how a sleeping computer looks to the process. Power events are fired by calling
 * the listeners caught at install.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import type { WakeEvent } from '#main/sync/recovery/WakeRecovery.ts'
import { SystemWake } from './SystemWake.ts'

const MINUTE = 60_000

let now: number
let wake: SystemWake
let events: WakeEvent[]
let power: Record<string, () => void>

beforeEach(() => {
  now = 1_000_000_000
  mock.method(Date, 'now', () => now)
  mock.timers.enable({ apis: ['setInterval', 'setTimeout'] })
  power = {}
  events = []
  wake = new SystemWake()
  // Install comes after the mocks, because it reads the clock and starts the interval at once.
  wake.install({
    on: (event, listener) => {
      power[event] = listener as () => void
      return () => {}
    },
  })
  wake.subscribe(event => events.push(event))
})

afterEach(() => {
  mock.timers.reset()
  mock.restoreAll()
})

/** The process runs for that long. */
function run(ms: number): void {
  // Goes in steps of a second so that every timer callback sees a clock that fits its own due
  // time.
  for (let passed = 0; passed < ms; passed += 1_000) {
    now += 1_000
    mock.timers.tick(1_000)
  }
}

/** The clock goes on, the process does not. */
function sleep(ms: number): void {
  now += ms
}

test('a suspend and its resume are one wake', () => {
  run(10_000)
  power.suspend!()
  sleep(5 * MINUTE)
  power.resume!()
  run(20_000)
  assert.deepEqual(events, [{ kind: 'resume', sleptMs: 5 * MINUTE }])
})

test('a standstill without power events is reported as a gap', () => {
  run(10_000)
  sleep(45_000)
  run(4_000)
  // The late tick has come by now, but the gap waits five more seconds for a resume event.
  assert.equal(events.length, 0)
  run(4_000)
  assert.equal(events.length, 1)
  assert.equal(events[0]!.kind, 'gap')
  // The gap is measured from the last tick before the standstill to the first one after it, here
  // 47 seconds, so it can be off by one tick interval.
  assert.ok(Math.abs(events[0]!.sleptMs - 45_000) <= 2_000)

  // Together with the two seconds up to the next tick this makes 27, below the 30 that count as
  // late.
  sleep(25_000)
  run(20_000)
  assert.equal(events.length, 1)
})

for (const isToldLate of [false, true]) {
  test(`a resume ${isToldLate ? 'right behind its' : 'without a'} suspend takes the standstill as its sleep`, () => {
    run(10_000)
    sleep(2 * MINUTE)
    run(1_000)
    if (isToldLate) power.suspend!()
    power.resume!()
    run(10_000)
    assert.equal(events.length, 1)
    assert.equal(events[0]!.kind, 'resume')
    assert.ok(events[0]!.sleptMs >= 2 * MINUTE)
  })
}

// A tick drops the suspend once it is more than 30 seconds old; otherwise the resume would report
// 40 seconds of sleep.
test('a suspend that no sleep followed is forgotten', () => {
  power.suspend!()
  run(40_000)
  power.resume!()
  assert.deepEqual(events, [{ kind: 'resume', sleptMs: 0 }])
})

test('only time awake counts, each sleep once', () => {
  const start = now
  run(2 * MINUTE)
  power.suspend!()
  sleep(6 * MINUTE)
  power.resume!()
  run(2 * MINUTE)
  // Ten minutes less six asleep. The late tick and the resume both record this sleep, so
  // overlapping records must not be added up.
  assert.equal(wake.awakeMsSince(start, now), 4 * MINUTE)
  assert.equal(wake.awakeMsSince(now + 1, now), Number.POSITIVE_INFINITY)
})

test('a failing listener keeps the wake from nobody', () => {
  const log = mock.method(console, 'error', () => {})
  wake.subscribe(() => {
    throw new Error('broken')
  })
  // Subscribed after the failing listener, so it is called only if the error is caught for each
  // listener.
  const later: WakeEvent[] = []
  wake.subscribe(event => later.push(event))
  power.resume!()
  assert.equal(later.length, 1)
  assert.equal(log.mock.callCount(), 1)
})

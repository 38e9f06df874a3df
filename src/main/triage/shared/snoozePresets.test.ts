/*
 * Checks wake-up times and the menu built from them at fixed local moments, independent of the
 * real clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { computeSnoozePresetTimestamp, offeredSnoozePresets } from './snoozePresets.ts'

test('the presets count in local time', () => {
  // The first of January 2026 is a Thursday.
  const at = (day: number, hour: number, minute = 0) => new Date(2026, 0, day, hour, minute).getTime()
  // Day 32 rolls over to 1 February. On Thursday the 1st, "this_week" means the 8th, never the
  // same day.
  const cases: [string, number, number | null][] = [
    ['today', at(1, 16, 59), at(1, 17)],
    ['today', at(1, 17), at(1, 18)],
    ['today', at(1, 23, 30), at(2, 0)],
    ['tonight', at(1, 17), at(1, 20)],
    ['tonight', at(1, 23), null],
    ['tomorrow', at(31, 8), at(32, 9)],
    ['this_week', at(1, 8), at(8, 9)],
    ['this_week', at(4, 8), at(8, 9)],
    ['next_week', at(5, 8), at(12, 9)],
  ]
  for (const [preset, now, wakeAt] of cases)
    assert.equal(computeSnoozePresetTimestamp(preset, now), wakeAt, preset)
})

test('a menu offers no time twice, and no "later this week" that lies in the next', () => {
  const offered = (day: number, hour: number) =>
    offeredSnoozePresets(new Date(2026, 0, day, hour).getTime()).map(({ preset }) => preset)
  assert.deepEqual(offered(5, 18), ['today', 'tonight', 'tomorrow', 'this_week', 'next_week'])
  // Saturday: "tonight" is 17:00 like "today", so the second is dropped, and Thursday the 8th lies
  // after Monday the 5th.
  assert.deepEqual(offered(3, 14), ['today', 'tomorrow', 'next_week'])
})

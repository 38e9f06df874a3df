/*
 * Checks the detector with two hand-driven clocks, and the listener registry with one listener
 * that throws. The cases share one detector, so their order matters: each is measured from the
 * readings of the one before.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { createStepBackDetector, notifyWallClockStepBack, onWallClockStepBack } from './WallClockStepBack.ts'

test('only a step back of more than a minute is reported', () => {
  let wall = 1_000_000_000
  let monotonic = 0
  const look = createStepBackDetector(
    () => wall,
    () => monotonic,
  )
  // The numbers are advances, not clock readings. For 61 s the wall clock moves by -46,000 and the
  // monotonic one by 15,000: a drift of -61,000, reported as 61,000.
  const cases: [name: string, wallMs: number, monotonicMs: number, expected: number | null][] = [
    ['a quiet period', 15_000, 15_000, null],
    ['set back by 59 s', 15_000 - 59_000, 15_000, null],
    ['set back by 61 s', 15_000 - 61_000, 15_000, 61_000],
    ['no second report of the same step', 15_000, 15_000, null],
    ['set forward by two hours', 7_215_000, 15_000, null],
    ['an hour asleep', 3_600_000, 0, null],
  ]
  for (const [name, wallMs, monotonicMs, expected] of cases) {
    wall += wallMs
    monotonic += monotonicMs
    assert.equal(look(), expected, name)
  }
})

test('a failing listener does not keep the step from the others', t => {
  t.mock.method(console, 'warn', () => {})
  t.mock.method(console, 'error', () => {})
  const second = mock.fn()
  const off = [
    onWallClockStepBack(() => {
      throw new Error('broken')
    }),
    onWallClockStepBack(second),
  ]
  notifyWallClockStepBack(90_000)
  assert.deepEqual(second.mock.calls[0]?.arguments, [90_000])
  // The listeners live in a module-wide set and would otherwise outlast this test.
  for (const remove of off) remove()
})

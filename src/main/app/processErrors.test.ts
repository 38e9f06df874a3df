/*
 * Checks how uncaught errors are told apart and how repeated network failures are thinned out in
 * the log. Only `Date` is mocked, so a test moves through the log window by ticking that clock.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { classifyTransient, recordTransient } from './processErrors.ts'

// A new counter starts with `lastLog` 0, so the mocked time must lie more than a minute past zero
// for a first failure to be logged at once.
beforeEach(() => mock.timers.enable({ apis: ['Date'], now: 1_800_000_000_000 }))

afterEach(() => {
  mock.timers.reset()
  mock.restoreAll()
})

test('failures of the network are told from errors that matter by themselves', () => {
  const cases: [error: unknown, key: string | null][] = [
    [Object.assign(new Error('read'), { code: 'econnreset' }), 'ECONNRESET'],
    [Object.assign(new Error('Socket timeout'), { code: 'ETIMEDOUT' }), 'ETIMEDOUT'],
    [new Error('Connection TIMEOUT'), 'timeout'],
    [new Error('socket hang up'), 'socket-hangup'],
    ['The network is down', 'network'],
    [new TypeError('x is not a function'), null],
    [undefined, null],
  ]
  for (const [error, key] of cases) assert.equal(classifyTransient(error), key, String(error))
})

test('a storm of one kind is one line a minute, which counts the others', () => {
  mock.method(console, 'info', () => {})
  const warn = mock.method(console, 'warn', () => {})
  const lines = () => warn.mock.calls.map(({ arguments: [line] }) => line.replace(/ \(backoff.*/, ''))
  for (let count = 0; count < 10; count++) recordTransient('EPIPE', new Error('write EPIPE'))
  assert.deepEqual(lines(), ["[main] transient 'EPIPE': total=1, recent=1. Last: write EPIPE"])
  // The window includes exactly 60,000 ms, so this is just past it. Nine of the ten failures were
  // held back; the next makes recent 9 + 1 = 10 and total 11.
  mock.timers.tick(60_001)
  recordTransient('EPIPE', new Error('again'))
  assert.equal(lines()[1], "[main] transient 'EPIPE': total=11, recent=10. Last: again")
})

/*
 * Checks how sync requests are gathered, delayed and answered, and how an account's deadline
 * treats sleep. The queue gets a fake sync whose busy state and outcome each test sets, and which
 * records every cycle it is asked for. Time moves only through the pass helper, so a test first
 * makes its requests, then lets time pass, then looks at the recorded cycles.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CycleOutcome, SyncAsk } from '#main/sync/cycle/syncOptions.ts'
import { AccountSyncTimeoutError, withAccountSyncDeadline } from './AccountSyncWatchdog.ts'
import { SyncRequestQueue } from './syncRequestQueue.ts'

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1 })
  // The queue plans by performance.now but measures a busy spell by Date, so both have to follow
  // the one mocked clock.
  t.mock.method(performance, 'now', () => Date.now())
  const cycles: { ask: SyncAsk; evenOffline: boolean }[] = []
  const state = { isBusy: false, settled: 0, outcome: 'synced' as CycleOutcome }
  const queue = new SyncRequestQueue({
    syncBusy: () => state.isBusy,
    async syncAccount(ask, evenOffline) {
      cycles.push({ ask, evenOffline })
      return state.outcome
    },
    settled: () => state.settled++,
  })
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms)
    // setImmediate is not mocked: this real turn lets a start without delay run, and the promises
    // behind it settle.
    await nextTurn()
  }
  return { queue, cycles, state, pass }
}

test('the requests of a moment become one cycle, at the earliest time that any asked for', async t => {
  const { queue, cycles, state, pass } = setUp(t)
  queue.request({ folders: ['A'] })
  queue.request({ folders: ['B'], settleMs: 200 })
  // The first request is due after 1,500 ms and the second after 200, so the earlier time wins and
  // the cycle takes both folders.
  await pass(200)
  queue.request({ folders: ['A'] })
  // A request without folders means the whole account, so the merged ask drops folder A and has
  // undefined there.
  queue.request()
  const synced = queue.whenFree({ userRequested: true })
  await pass(2_000)
  assert.deepEqual(
    cycles.map(({ ask, evenOffline }) => [ask.folders, ask.userRequested, evenOffline]),
    [
      [['A', 'B'], false, false],
      [undefined, true, true],
    ],
  )
  assert.equal(await synced, true)
  state.outcome = 'failed'
  const failed = queue.whenFree({}, { immediate: true })
  await pass(0)
  assert.equal(await failed, false)
  assert.equal(state.settled, 3)
})

test('a request waits for its barrier and for a running sync, but not forever', async t => {
  t.mock.method(console, 'warn', () => {})
  const { queue, cycles, state, pass } = setUp(t)
  const barrier = Promise.withResolvers()
  state.isBusy = true
  queue.request({ after: barrier.promise })
  await pass(1_500)
  state.isBusy = false
  // Replaces the retry planned 5,000 ms ahead by an immediate start, which then still hangs on the
  // barrier.
  queue.noteCycleEnded()
  await pass(0)
  assert.equal(cycles.length, 0)
  barrier.reject(new Error('The queue run failed'))
  await pass(0)
  assert.equal(cycles.length, 1)

  state.isBusy = true
  const answer = queue.whenFree({}, { immediate: true })
  await pass(0)
  // Long enough to outlast the sync deadline and the margin of 300,000 ms on top, so the retry
  // turns the caller away instead of planning another.
  await pass(20 * 60_000)
  assert.equal(await answer, false)
})

test('the deadline of an account counts only time awake', async t => {
  const { pass } = setUp(t)
  let watched = { abandoned: false }
  const sleptMs = 600
  const hang = (run: typeof watched) => {
    watched = run
    return new Promise(() => {})
  }
  // The rejection is awaited only at the end, but its handler is attached here, before the clock
  // moves. Of the first 1,000 ms, 600 count as sleep, which leaves 400 awake; only after 600 more
  // is the limit reached.
  const given = assert.rejects(
    withAccountSyncDeadline(1, hang, 1_000, at => Date.now() - at - sleptMs),
    AccountSyncTimeoutError,
  )
  await pass(1_000)
  assert.equal(watched.abandoned, false)
  await pass(sleptMs)
  await given
  assert.equal(watched.abandoned, true)
})

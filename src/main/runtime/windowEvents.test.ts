/*
 * Checks how broadcasts are merged, thinned out and addressed, using two fake windows that record
 * what they are sent. Date.now reads a variable and setTimeout runs on mock timers, so both have
 * to move together for a timer to see the right age. The pending burst lives in the tested module
 * and outlasts a single test.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { broadcast, broadcastExcept, setMainWindow } from './windowEvents.ts'

const REFRESH = 'refresh-all-mail-data-from-db'

let now: number
let sent: [windowId: number, channel: string, ...payload: unknown[]][]
let main: AppWindow
let compose: AppWindow

function fakeWindow(id: number): AppWindow {
  const page = {
    id,
    kind: 'window',
    isDestroyed: () => false,
    send: (channel: string, ...payload: unknown[]) => sent.push([id, channel, ...payload]),
  }
  return { id, page, isDestroyed: () => false } as unknown as AppWindow
}

beforeEach(() => {
  now = 1_000_000_000
  sent = []
  main = fakeWindow(1)
  compose = fakeWindow(2)
  mock.method(Date, 'now', () => now)
  mock.timers.enable({ apis: ['setTimeout'] })
  mock.method(windows, 'all', () => [main, compose])
  setMainWindow(main)
})

afterEach(() => {
  // Fires a refresh that is still pending, so its burst does not leak into the next test; this has
  // to come before the timers are reset.
  mock.timers.tick(10_000)
  mock.timers.reset()
  mock.restoreAll()
})

function run(ms: number): void {
  now += ms
  mock.timers.tick(ms)
}

test('a burst of refresh requests becomes one, for the main window', () => {
  for (let request = 0; request < 10; request++) {
    broadcast(REFRESH, request === 3 ? { reloadMailList: true } : { reloadMailList: false })
    run(100)
  }
  // The last request came at 900 ms, so the timer is due at 2,900: nothing at 2,800, one send 100
  // ms later.
  run(1_800)
  assert.deepEqual(sent, [])
  run(100)
  assert.deepEqual(sent, [[1, REFRESH, { reloadMailList: true }]])
})

test('a steady stream of refresh requests is let through every five seconds', () => {
  const sentAt: number[] = []
  for (let second = 0; second < 12; second++) {
    broadcast(REFRESH)
    const before = sent.length
    run(1_000)
    if (sent.length > before) sentAt.push(second + 1)
  }
  // The request at 4 s may wait 1 s more, not 2, so the burst goes out at 5 s; the one at 5 s
  // starts the next.
  assert.deepEqual(sentAt, [5, 10])
  assert.deepEqual(sent[0], [1, REFRESH, undefined])
})

test('a clock set back does not hold a refresh up', () => {
  broadcast(REFRESH)
  now -= 60_000
  broadcast(REFRESH)
  mock.timers.tick(0)
  assert.equal(sent.length, 1)
})

test('without a main window every window is told', () => {
  setMainWindow(null)
  broadcast(REFRESH)
  run(2_000)
  assert.deepEqual(
    sent.map(([id]) => id),
    [1, 2],
  )
})

test('progress of single mails is thinned out, the end of a stage is not', () => {
  const stages = [
    'mailbox-body-progress',
    'mailbox-metadata-progress',
    'mailbox-start',
    'mailbox-body-progress',
  ] as const
  // These go out at 0, 150, 300 and 450 ms. The second is under 400 ms after the first and is
  // dropped, the start is not throttled, and the fourth passes; the one at 600 ms is dropped
  // again.
  for (const stage of stages) {
    broadcast('imap-sync-progress', { stage })
    now += 150
  }
  broadcast('imap-sync-progress', { stage: 'mailbox-body-progress' })
  const received = sent
    .filter(([id]) => id === 1)
    .map(([, , progress]) => (progress as { stage: string }).stage)
  assert.deepEqual(received, ['mailbox-body-progress', 'mailbox-start', 'mailbox-body-progress'])
})

test('a page that already shows a change is left out', () => {
  broadcastExcept('app-settings-updated', { theme: 'dark' }, 2)
  assert.deepEqual(sent, [[1, 'app-settings-updated', { theme: 'dark' }]])
})

/*
 * Checks, on mocked time, that callers share one worker and one promise, which settles after three
 * seconds even if the worker never reports.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { mock, test } from 'node:test'
import type { Worker } from 'node:worker_threads'
import { mailTrustAnchorsSettled } from './MailTrustAnchors.ts'

test('connections wait three seconds at most for the reader of the system store', async () => {
  mock.timers.enable({ apis: ['setTimeout'] })
  // A bare emitter never sends `exit`, so the timer alone can settle the promise.
  const startWorker = mock.fn(() => new EventEmitter() as unknown as Worker)
  const settled = mock.fn()
  assert.equal(mailTrustAnchorsSettled(startWorker), mailTrustAnchorsSettled(startWorker))
  assert.equal(startWorker.mock.callCount(), 1)
  const waiting = mailTrustAnchorsSettled().then(settled)
  mock.timers.tick(2_999)
  // `setImmediate` is not mocked and lets pending promise callbacks run first.
  await new Promise(setImmediate)
  assert.equal(settled.mock.callCount(), 0)
  mock.timers.tick(1)
  await waiting
})

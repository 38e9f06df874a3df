/*
 * Checks what is requested, and in what order, when changes, saves, closing and stopping overlap.
 * The host is a fake whose `create` and `update` stay pending until the test answers them, oldest
 * first. Since `savesByItself` is false, a save runs only when a test calls for it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DraftSaveResult } from '#main/compose/channels.ts'
import { DraftSaver } from './DraftSaver.ts'

/** A saver whose requests are written down and answered by the test. */
function openSaver() {
  const window = { subject: '', flushAnswer: true as boolean | 'lost', rest: null as Promise<void> | null }
  const requests: string[] = []
  const waiting: ((result: DraftSaveResult) => void)[] = []
  const ask = (request: string) => {
    requests.push(request)
    return new Promise<DraftSaveResult>(resolve => waiting.push(resolve))
  }
  const saver = new DraftSaver({
    payload: () => ({ mail_account_id: 1, subject: window.subject }),
    restComes: () => window.rest,
    savesByItself: () => false,
    create: ({ subject }) => ask(`create ${subject}`),
    update: ({ pid, subject }) => ask(`update ${pid} ${subject}`),
    flush: async () => window.flushAnswer,
    handOver() {},
    adopt() {},
    report() {},
  })
  function type(subject: string): void {
    window.subject = subject
    saver.changed()
  }
  // The saver asks only after a few promise steps; an immediate runs once these are through, so
  // the request is there to be answered.
  const asked = () => new Promise(setImmediate)
  async function answer(result: Partial<DraftSaveResult>): Promise<void> {
    await asked()
    waiting.shift()!({ ok: true, pid: null, adopted: [], ...result })
  }
  return { saver, window, requests, type, asked, answer }
}

test('a change during the first save goes into the same draft', async () => {
  const { saver, requests, type, asked, answer } = openSaver()
  type('a')
  void saver.save()
  await asked()
  // Typed after the first request took its payload: that save covers one change of two, so closing
  // writes again, now as an update of draft 7.
  type('ab')
  const closing = saver.saveForGood()
  await answer({ pid: 7 })
  await answer({ pid: 7 })
  assert.deepEqual([await closing, saver.isChanged, requests], [true, false, ['create a', 'update 7 ab']])
})

test('a draft that was removed elsewhere is saved again, and a failed save stays owed', async () => {
  const { saver, window, requests, type, answer } = openSaver()
  saver.pid = 7
  type('a')
  const saving = saver.save()
  // `gone` makes the same save go on to `create`, without a second call.
  await answer({ ok: false, gone: true })
  await answer({ pid: 8 })
  await saving

  // A lost draft counts as a change: the saver forgets 8 and creates anew. As that is refused, the
  // change stays owed.
  window.flushAnswer = 'lost'
  const closing = saver.saveForGood()
  await answer({ ok: false })
  assert.deepEqual(
    [await closing, saver.isChanged, requests],
    [false, true, ['update 7 a', 'create a', 'create a']],
  )
})

test('stopping names the draft that a running save makes, and nothing is saved after it', async () => {
  const { saver, requests, type, asked, answer } = openSaver()
  type('a')
  void saver.save()
  await asked()
  type('ab')
  void saver.save()
  // The second save waits behind the first and then finds the saver stopped, so 'ab' is never
  // requested.
  const stopping = saver.stop()
  await answer({ pid: 7 })
  assert.deepEqual([await stopping, requests], [7, ['create a']])
})

test('what is typed is saved while a quote is still on its way, but only the whole counts as saved', async () => {
  const { saver, window, requests, type, answer } = openSaver()
  const rest = Promise.withResolvers<void>()
  window.rest = rest.promise
  type('a')
  const saving = saver.save()
  await answer({ pid: 7 })
  assert.deepEqual([requests, saver.isChanged], [['create a'], true])
  // The saver asks `restComes` again once the promise settles; null ends its waiting, and the last
  // write takes the payload with the quote.
  window.rest = null
  window.subject = 'a with its quote'
  rest.resolve()
  await answer({ pid: 7 })
  assert.deepEqual([await saving, saver.isChanged], [true, false])
  assert.deepEqual(requests, ['create a', 'update 7 a with its quote'])
})

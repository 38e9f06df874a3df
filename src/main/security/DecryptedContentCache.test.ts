/*
 * Runs the cache through its exported functions on a mocked clock, so that minutes of lifetime
 * pass without waiting. The cache is module state that all tests here share, so each test ends
 * with a clearing, or the mails and refusals of one would show up in the next. The cases cover
 * shared decryptions, lifetimes, a clock set back, eviction by size and the telling of listeners.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, mock, test } from 'node:test'
import {
  clearDecryptedContent,
  decryptOnce,
  getDecryptedEntity,
  getSessionKeys,
  noteRefusal,
  onDecryptedContentCleared,
  putDecryptedEntity,
  putSessionKeys,
  recentRefusal,
} from './DecryptedContentCache.ts'

const MINUTE = 60_000

beforeEach(() => mock.timers.enable({ apis: ['Date', 'setInterval'], now: 1_800_000_000_000 }))
// Clearing comes before the reset: it ends the sweep interval while the mocked timers are still in
// place and empties its variable, so the next test starts a sweep on its own clock.
afterEach(() => {
  clearDecryptedContent('test')
  mock.timers.reset()
})

test('one decryption serves everybody who waits for it', async () => {
  const work = mock.fn(async () => 'text')
  assert.deepEqual(await Promise.all([decryptOnce(1, work), decryptOnce(1, work)]), ['text', 'text'])
  const failing = () => Promise.reject(new Error('no key'))
  // The first run has left the map of running work, so this one really starts. Its failure is not
  // kept either, so work runs a second time below.
  await assert.rejects(decryptOnce(1, failing), /no key/)
  await decryptOnce(1, work)
  assert.equal(work.mock.callCount(), 2)
})

test('content lives ten minutes from its last use, a refusal one', () => {
  putDecryptedEntity(1, Buffer.from('text'))
  noteRefusal(2, 'key-missing')
  mock.timers.tick(MINUTE - 1)
  assert.equal(recentRefusal(2), 'key-missing')
  mock.timers.tick(1)
  assert.equal(recentRefusal(2), null)
  // This read at minute 9 renews the entry. The next, at minute 18, succeeds only because of that,
  // and ten full minutes later the entry is gone.
  mock.timers.tick(8 * MINUTE)
  assert.ok(getDecryptedEntity(1))
  mock.timers.tick(9 * MINUTE)
  assert.ok(getDecryptedEntity(1))
  mock.timers.tick(10 * MINUTE)
  assert.equal(getDecryptedEntity(1), null)
})

test('a clock that was set back ends what it would prolong', () => {
  putDecryptedEntity(1, Buffer.from('text'))
  noteRefusal(1, 'needs-passphrase')
  // The entry's deadline now lies 70 minutes ahead, more than its lifetime of ten could leave, so
  // it counts as passed.
  mock.timers.setTime(Date.now() - 60 * MINUTE)
  assert.equal(recentRefusal(1), null)
  assert.equal(getDecryptedEntity(1), null)
})

test('the least recently used mails make room', () => {
  // Two mails take 48 MB of the 64 MB and a third would make 72, so one has to go. Reading mail 1
  // moves it to the end and leaves mail 2 as the oldest.
  const third = Buffer.alloc(24 * 1024 * 1024)
  for (const pid of [1, 2]) putDecryptedEntity(pid, third)
  getDecryptedEntity(1)
  putDecryptedEntity(3, third)
  assert.deepEqual(
    [1, 2, 3].map(pid => getDecryptedEntity(pid) !== null),
    [true, false, true],
  )
  // One byte more than the whole limit is refused before anything is evicted, so mail 3 stays.
  putDecryptedEntity(4, Buffer.alloc(64 * 1024 * 1024 + 1))
  assert.equal(getDecryptedEntity(4), null)
  assert.ok(getDecryptedEntity(3))
})

test('a clearing forgets everything and tells everybody, whatever was held', () => {
  const listener = mock.fn()
  onDecryptedContentCleared(listener)
  putDecryptedEntity(1, Buffer.from('text'))
  putSessionKeys(1, ['key'])
  putSessionKeys(1, [])
  assert.deepEqual(getSessionKeys(1), ['key'])
  clearDecryptedContent('app locked')
  assert.equal(getDecryptedEntity(1), null)
  assert.equal(getSessionKeys(1), null)
  clearDecryptedContent('again')
  assert.deepEqual(
    listener.mock.calls.map(call => call.arguments[0]),
    ['app locked', 'again'],
  )
})

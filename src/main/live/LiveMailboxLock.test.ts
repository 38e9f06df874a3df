/*
 * Checks the order in which flows get a key and how far a hold is visible, with `nextTurn` giving
 * waiting flows the chance to run too early.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { acquireLiveMailboxLock, heldByThisFlow, withLiveMailboxLock } from './LiveMailboxLock.ts'

test('flows take turns for one key, also after a failure, and other keys do not wait', async () => {
  const order: string[] = []
  const release = await acquireLiveMailboxLock('1:INBOX')
  const failing = withLiveMailboxLock('1:INBOX', async () => {
    await nextTurn()
    order.push('first')
    throw new Error('failed')
  })
  const last = withLiveMailboxLock('1:INBOX', async () => order.push('second'))
  // Awaited while `1:INBOX` is still held: if this key waited too, `release` would never be
  // reached.
  await withLiveMailboxLock('11:INBOX', async () => order.push('other'))
  release()
  // A second release must not let anyone else in early.
  release()
  await Promise.all([assert.rejects(failing), last])
  assert.deepEqual(order, ['other', 'first', 'second'])
})

test('only what a holder waits for sees its hold', async () => {
  let leftRunning!: Promise<boolean>
  await withLiveMailboxLock('1:INBOX', async () => {
    await nextTurn()
    assert.deepEqual([heldByThisFlow('1:INBOX'), heldByThisFlow('1:Sent')], [true, false])
    // Inherits the hold but is not awaited by the holder, so it looks after `held` was cleared.
    leftRunning = nextTurn().then(() => heldByThisFlow('1:INBOX'))
  })
  assert.equal(await leftRunning, false)
})

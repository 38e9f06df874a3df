/*
 * Checks how UIDVALIDITY values and action payloads are read, and which failure texts count as a
 * refusal.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isUidGenerationFailure, mailboxSwitchFailure, uidGenerationFailure } from './UidGenerationFailure.ts'
import { listOf, shapeOf, uidValidityOf } from './UidGenerationGuard.ts'

test('a UIDVALIDITY is known only as a positive whole number', () => {
  // `2 ** 60` is whole but beyond the safe integers, and `Number` throws on a symbol; both end as
  // 0.
  for (const value of [null, undefined, '', 0, -3, 2.5, 'none', 2 ** 60, Symbol('x')]) {
    assert.equal(uidValidityOf(value), 0)
  }
  for (const value of [1700000000, 1700000000n, '1700000000']) assert.equal(uidValidityOf(value), 1700000000)
})

test('the shape of a payload', () => {
  // With both spellings present, the earlier entry of `PAYLOAD_SHAPES` wins.
  assert.equal(shapeOf({ mail_uid: 1, mailUids: [1] })?.uids, 'mailUids')
  assert.equal(shapeOf({ mailPids: [1] }), null)
  assert.equal(shapeOf('mailUids'), null)
  assert.deepEqual(listOf(5, true), [])
  // A missing single value still takes its place, so the lists stay parallel by index.
  assert.deepEqual(listOf(undefined, false), [undefined])
})

test('refusals are told from actions that wait for another one', () => {
  assert.equal(uidGenerationFailure('Work/Reports'), 'uidvalidity: Work/Reports')
  assert.ok(isUidGenerationFailure(uidGenerationFailure('INBOX')))
  assert.ok(isUidGenerationFailure(mailboxSwitchFailure('INBOX')))
  // Mentions the renumbering, yet only waits on another action.
  assert.ok(
    !isUidGenerationFailure('dependency: predecessor refused, its folder was renumbered on the server'),
  )
  assert.ok(!isUidGenerationFailure(null))
})

/*
 * Checks the UID guard from the reading of a payload to the refusal of a command. Pure helpers are
 * tested on plain values, stamping on two rows of a test database, and the refusal on a bare
 * object in place of a connected client.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import { openTestDatabase } from '#test/database.ts'
import {
  MAILBOX_SWITCH_DEPENDENCY,
  mailboxSwitchFailure,
  UID_GENERATION_DEPENDENCY,
  uidGenerationFailure,
} from './UidGenerationFailure.ts'
import {
  assertUidGeneration,
  listOf,
  payloadUidGenerationsWellFormed,
  shapeOf,
  stampUidGenerations,
  uidValidityOf,
} from './UidGenerationGuard.ts'

test('a UIDVALIDITY is known only as a positive whole number', () => {
  // 2 ** 60 is whole but beyond the safe integers; Number() throws on a symbol, which must also
  // end as 0.
  for (const value of [null, undefined, '', 0, -3, 2.5, 'none', 2 ** 60, Symbol('x')]) {
    assert.equal(uidValidityOf(value), 0)
  }
  for (const value of [1700000000, 1700000000n, '1700000000']) assert.equal(uidValidityOf(value), 1700000000)
})

test('the shape of a payload', () => {
  // With both keys present the list shape wins, because it is looked up first.
  assert.equal(shapeOf({ mail_uid: 1, mailUids: [1] })?.uids, 'mailUids')
  assert.equal(shapeOf({ mailPids: [1] }), null)
  assert.equal(shapeOf('mailUids'), null)
  assert.deepEqual(listOf(5, true), [])
  // A single value is wrapped even when undefined, so index 0 always exists.
  assert.deepEqual(listOf(undefined, false), [undefined])
})

test('an action whose uids name other mails by now, and those behind it, never run again', () => {
  const errors = [uidGenerationFailure('INBOX'), mailboxSwitchFailure('INBOX')]
  for (const error of [...errors, UID_GENERATION_DEPENDENCY, MAILBOX_SWITCH_DEPENDENCY])
    assert.ok(isNonRetryableError(error), error)
  assert.ok(!isNonRetryableError('NO [INUSE]'))
})

test('a payload is stamped with the generation of each row that still has its UID', t => {
  t.after(openTestDatabase().close)
  db.exec('INSERT INTO mails (pid, uid, uid_validity) VALUES (11, 5, 900), (12, 7, 900)')
  // In the first case pid 12 now has UID 7, so queued UID 6 finds no row and gets 0. In the second
  // the given 8 outranks the stored 900. In the third pid 99 has no row, and a stamp of zeros
  // alone is dropped.
  const cases: [payload: object, stamped: object][] = [
    [
      { mailUidValidities: [], mailUids: [5, 6], mailPids: [11, 12] },
      { mailUids: [5, 6], mailPids: [11, 12], mailUidValidities: [900, 0] },
    ],
    [
      { mail_uid: 5, mail_pid: 11, mail_uid_validity: 8 },
      { mail_uid: 5, mail_pid: 11, mail_uid_validity: 8 },
    ],
    [
      { mail_uids: [5], mailPids: [99], mail_uid_validities: [0] },
      { mail_uids: [5], mailPids: [99] },
    ],
  ]
  for (const [payload, stamped] of cases) {
    // Compared as text because key order counts: the generations must move from first to last.
    assert.equal(JSON.stringify(stampUidGenerations(db, payload)), JSON.stringify(stamped))
    assert.ok(payloadUidGenerationsWellFormed(stamped))
  }
  assert.ok(!payloadUidGenerationsWellFormed({ mailUids: [1, 2, 3], mailUidValidities: [1, 2] }))
})

test('a UID of another generation is refused', () => {
  const client = { mailbox: { path: 'inbox', uidValidity: 12n } } as ImapFlow
  // A reference with generation 0 passes, as nothing is known to contradict it.
  assertUidGeneration(client, 'INBOX', [
    { uid: 1, uidValidity: 12 },
    { uid: 2, uidValidity: 0 },
  ])
  assert.throws(
    () => assertUidGeneration(client, 'INBOX', [{ uid: 1, uidValidity: 11 }]),
    /uidvalidity: .*\(11 -> 12\)/,
  )
})

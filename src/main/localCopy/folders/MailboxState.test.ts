/*
 * Checks the stored sync cursor of a folder against a real test database, then the decision to
 * skip a folder, which is computed from plain objects alone. The first test is one sequence on a
 * single row, so each call relies on what the earlier ones left there.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { createOrUpdate } from '../accounts/MailAccountDAO.ts'
import {
  advanceMailboxState,
  evaluateMailboxStatusSkip,
  readMailboxState,
  resetMailboxState,
  seedMailboxState,
} from './MailboxState.ts'

const database = openTestDatabase()
after(database.close)

test('a cursor moves only forward, and only within its UIDVALIDITY', () => {
  // The cursor insert selects from `mail_accounts`, so without this account no row would be
  // written.
  const { id } = createOrUpdate({ name: 'Alice', email_address: 'alice@example.test' })
  const cursor = { mailboxId: `${id}-INBOX`, accountId: id, path: 'INBOX', uidValidity: 5 }
  // Beyond 2^53 a JavaScript number would round it, hence text.
  const modseq = '9223372036854775807'
  advanceMailboxState({ ...cursor, lastUid: 100, completeUid: 100, highestModseq: modseq })
  // UIDVALIDITY 0 passes as unknown: max(100, 90) keeps 100, and the omitted fields stay.
  advanceMailboxState({ ...cursor, lastUid: 90, uidValidity: 0 })
  seedMailboxState({ ...cursor, lastUid: 500 })
  assert.equal(advanceMailboxState({ ...cursor, lastUid: 200, uidValidity: 7, highestModseq: '1' }), false)
  assert.deepEqual(readMailboxState(cursor.mailboxId), {
    last_uid: 100,
    complete_uid: 100,
    uid_validity: 5,
    highest_modseq: modseq,
  })
  // Without `lastUid`, `completeUid` and MODSEQ, the reset writes 0, 0 and null.
  resetMailboxState({ ...cursor, uidValidity: 7 })
  assert.deepEqual(readMailboxState(cursor.mailboxId), {
    last_uid: 0,
    complete_uid: 0,
    uid_validity: 7,
    highest_modseq: null,
  })
})

test('a state that cannot be read is no missing one, after which reports of another UIDVALIDITY would count', () => {
  db.exec('ALTER TABLE mailbox_state RENAME TO away')
  assert.throws(() => readMailboxState('1-INBOX'))
  db.exec('ALTER TABLE away RENAME TO mailbox_state')
})

test('a folder is skipped only when its STATUS proves it unchanged', () => {
  // `uidNext` 11 fits `last_uid` 10, since 11 - 1 = 10.
  const state = { last_uid: 10, complete_uid: 10, uid_validity: 5, highest_modseq: '20' }
  const status = { messages: 3, uidNext: 11, uidValidity: 5n, highestModseq: 20n }
  // Hidden mails are subtracted first: 3 messages - 1 hidden = 2 rows. With 3 hidden and no rows,
  // the empty check answers before MODSEQ is looked at.
  const cases: [change: object, rows: number, hidden: number, reason: string][] = [
    [{}, 3, 0, 'unchanged'],
    [{}, 2, 1, 'unchanged'],
    [{}, 2, 0, 'count-mismatch'],
    [{ uidValidity: 6n }, 3, 0, 'uidvalidity-mismatch'],
    [{ uidNext: 12 }, 3, 0, 'uidnext-changed'],
    [{ highestModseq: 21n }, 3, 0, 'modseq-changed'],
    [{ highestModseq: undefined }, 3, 0, 'no-condstore'],
    [{ highestModseq: undefined }, 0, 3, 'empty-stable'],
    [{ uidNext: 12 }, 0, 3, 'uidnext-changed'],
  ]
  for (const [change, rows, hidden, reason] of cases) {
    assert.equal(evaluateMailboxStatusSkip({ ...status, ...change }, state, rows, hidden).reason, reason)
  }
})

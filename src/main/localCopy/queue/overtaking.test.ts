/*
 * Drives the flag and tag withdrawals through one in-memory sequence: deletes refused, then the
 * table missing, then all working again. The steps share the same two queued rows, so their order
 * matters: both must survive the failures for the last step to withdraw them.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { atOnce } from '#main/foundation/inPortions.ts'
import { openTestDatabase } from '#test/database.ts'
import {
  inFlightFlagPids,
  withdrawSupersededFlagActions,
  withdrawSupersededTagActions,
} from './overtaking.ts'

const database = openTestDatabase()
after(() => database.close())

test('what overtakes a queue that cannot be read or written goes through the queue', async () => {
  mock.method(console, 'error', () => {})
  db.exec(`
    INSERT INTO mail_accounts (id, email_address, account_type) VALUES (1, 'me@x', 'imap');
    INSERT INTO pending_actions (action_type, mail_account_id, payload, created_at) VALUES
      ('set_unseen_bulk', 1, '{"mailPids": [3]}', 1), ('remove_tag', 1, '{"mail_pid": 3, "tag_id": 5}', 2);
  `)
  // Marking as read opposes the queued `set_unseen_bulk` for mail 3; no queued action names mail
  // 4.
  const change = { family: 'seen', add: true, pids: [3, 4] } as const
  const tagged = () =>
    withdrawSupersededTagActions({ id: 5, legacyNames: [] }, [{ pid: 3, add: true }], atOnce)

  db.exec(
    'CREATE TEMP TRIGGER refuse BEFORE DELETE ON main.pending_actions BEGIN SELECT raise(ABORT, 1); END',
  )
  // Mail 4 comes back too, because a failure reports every pid of the change.
  assert.deepEqual(withdrawSupersededFlagActions(1, change).inFlight, [3, 4])
  assert.deepEqual(await tagged(), new Set([3]))
  // With the table renamed, already the read fails.
  db.exec('DROP TRIGGER refuse; ALTER TABLE pending_actions RENAME TO away')
  assert.deepEqual(inFlightFlagPids(1, change), new Set([3, 4]))
  assert.deepEqual(await tagged(), new Set([3]))

  db.exec('ALTER TABLE away RENAME TO pending_actions')
  // Mail 3 is all that the row names, so it is withdrawn whole, not narrowed.
  assert.deepEqual(withdrawSupersededFlagActions(1, change), { withdrawn: 1, marked: 0, inFlight: [] })
  assert.deepEqual(await tagged(), new Set())
})

/*
 * Checks which mails count as protected by queued flag changes, from reading the pids out of a
 * payload to looking them up per account or over all accounts, and that an update loses its flag
 * columns.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { setupQueueTables } from '#main/schema/tables/serverWork.ts'
import {
  actionMailPids,
  dropQueueOwnedFlagColumns,
  pidsWithPendingFlagActions,
  pidsWithPendingFlagActionsAllAccounts,
} from './PendingFlagActions.ts'

test('the mails that a payload names', () => {
  // In the first case '4' counts as 4, duplicates merge, and -1 and 2.5 are dropped as no valid
  // pids.
  const cases: [payload: unknown, pids: number[]][] = [
    [{ mailPids: [3, '4', 4, -1, 2.5], mail_pid: 3 }, [3, 4]],
    ['{"mail_pid": 9}', [9]],
    ['{"mailPid": 7}', []],
    ['{not json', []],
    ['null', []],
    [null, []],
  ]
  for (const [payload, pids] of cases) assert.deepEqual(actionMailPids(payload), pids)
})

test('an unfinished change of flags protects its mails, also a failed one', () => {
  const db = new Database(':memory:')
  // The actions below name accounts that this database doesn't have.
  db.pragma('foreign_keys = OFF')
  setupQueueTables(db)
  db.exec(`
    INSERT INTO pending_actions (action_type, mail_account_id, payload, status, created_at) VALUES
      ('set_seen', 1, '{"mailPids": [1]}', 'failed', 1),
      ('add_tag', 2, '{"mail_pid": 2}', 'pending', 1),
      ('add_tag', 2, '{not json', 'pending', 1),
      ('move_to_mailbox', 1, '{"mailPids": [3]}', 'pending', 1);
  `)
  assert.deepEqual(pidsWithPendingFlagActions(db, 1), new Set([1]))
  assert.deepEqual(pidsWithPendingFlagActionsAllAccounts(db), new Set([1, 2]))
  for (const id of [0, -1, Number.NaN, '1']) assert.equal(pidsWithPendingFlagActions(db, id).size, 0)
  // This rewrites the payload of the move as well; the lookup must follow the change and drop pid
  // 1.
  db.exec(`UPDATE pending_actions SET payload = '{"mailPids": [4, 5, 5]}' WHERE mail_account_id = 1`)
  db.exec('DELETE FROM pending_actions WHERE mail_account_id = 2')
  assert.deepEqual(pidsWithPendingFlagActionsAllAccounts(db), new Set([4, 5]))
  db.exec('DROP TABLE pending_action_mails')
  // A failed lookup must not pass for an empty set, which would leave the mails unprotected.
  assert.throws(() => pidsWithPendingFlagActions(db, 1))
  db.close()

  const update = { flags: '[]', flag_color: null, subject: 'Hello' }
  // The object is changed in place.
  dropQueueOwnedFlagColumns(update)
  assert.deepEqual(update, { subject: 'Hello' })
})

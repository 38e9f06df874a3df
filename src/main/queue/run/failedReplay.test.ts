/*
 * Hands a MailsNotFoundError to handleConflict, run after run, and checks that the outcome of the
 * awaited sync decides what becomes of the queued mark. The sync is a stub that resolves with a
 * fixed outcome, and mocked timers together with turns of the event loop let the waiting pass.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { provideSyncCycle } from '#main/connections/AccountSyncSoon.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { openTestDatabase } from '#test/database.ts'
import { MailsNotFoundError } from '../replay/replayResult.ts'
import { handleConflict } from './failedReplay.ts'

const database = openTestDatabase()
after(database.close)

test('a mark whose mail is not found ends only when a whole sync says that the mail is gone', async t => {
  db.exec(
    `INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@example.test'), (2, 'i@example.test')`,
  )
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const [accountId, outcome, left] of [
    [1, 'synced', []],
    [2, 'failed', ['failed']],
  ] as const) {
    provideSyncCycle(async () => outcome)
    enqueueAction('set_seen', accountId, { pid: 1, uid: 7, path: 'INBOX' })
    const statuses = () => readActions(db, 'mail_account_id = ?', accountId).map(action => action.status)
    // After 'synced' the row is deleted, so the status is undefined and the loop stops; after
    // 'failed' the row stays. Ten runs at most keep an endless wait from hanging the test.
    for (let run = 0; run < 10 && statuses()[0] === 'pending'; run++) {
      const [action] = readActions(db, 'mail_account_id = ?', accountId)
      await handleConflict(action!, new MailsNotFoundError(), () => {})
      for (const wait of [1_500, 300_000]) {
        t.mock.timers.tick(wait)
        for (let n = 0; n < 10; n++) await turn()
      }
    }
    assert.deepEqual(statuses(), left)
  }
})

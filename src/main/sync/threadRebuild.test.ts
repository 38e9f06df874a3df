/*
 * Runs the full thread rebuild and the start-up thread marks against a test database filled by
 * plain SQL, then reads the tables to see what came of it. Both pieces of work go on in the
 * background after the call returns, so the tests poll until the result shows. The tests share one
 * database, which is closed after the last of them.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { keepThreadRebuildMarks } from '#main/threads/build/buildSchedule.ts'
import { openTestDatabase } from '#test/database.ts'
import { until } from '#test/syncedAccount.ts'
import { getThreadRebuildStatus, startFullThreadRebuild } from './threadRebuild.ts'

const database = openTestDatabase()
after(database.close)

test('building all threads again clears away what is left of conversations without mails', async () => {
  // Lets thread_messages hold a row for 'lost', a thread that has no row in threads.
  db.pragma('foreign_keys = OFF')
  db.exec(`
    INSERT INTO mails (pid, thread_id, mail_account_id) VALUES (1, 'full', 1);
    INSERT INTO threads (thread_id, mail_account_id, created_at) VALUES ('full', 1, 0), ('empty', 1, 0);
    INSERT INTO thread_messages (thread_id, mail_pid, sort_order) VALUES ('full', 1, 0), ('lost', 1, 0)`)
  assert.ok(startFullThreadRebuild().started)
  // The start sets isRunning before it returns, and the rebuild clears it only after the cleanup,
  // so this cannot pass too early.
  await until(() => !getThreadRebuildStatus().isRunning)
  const idsIn = (table: string) => db.prepare(`SELECT thread_id FROM ${table}`).pluck().all()
  assert.deepEqual([idsIn('threads'), idsIn('thread_messages')], [['full'], ['full']])
})

test('conversations of Local Folders whose build the last quit cut off are built at the next start', async () => {
  db.exec(`
    INSERT INTO mail_accounts (id, name, account_type) VALUES (2, 'Local', 'local');
    INSERT INTO mails (mail_account_id, message_id, in_reply_to) VALUES (2, 'a@x', NULL), (2, 'b@x', 'a@x')`)
  database.settings.set('threadRebuildPendingAccounts', [2])
  keepThreadRebuildMarks()
  await nextTurn()
  assert.deepEqual(database.settings.get('threadRebuildPendingAccounts'), [2], 'another quit may cut it off')
  const threads = db.prepare('SELECT DISTINCT thread_id FROM mails WHERE mail_account_id = 2').pluck()
  // DISTINCT counts NULL as one value, so two mails without a thread also give one row; hence the
  // second condition.
  await until(() => threads.all().length === 1 && threads.get() !== null)
})

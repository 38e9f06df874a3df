import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { until } from '#test/syncedAccount.ts'
import { getThreadRebuildStatus, startFullThreadRebuild } from './threadRebuild.ts'

const database = openTestDatabase()
after(database.close)

test('building all threads again clears away what is left of conversations without mails', async () => {
  db.pragma('foreign_keys = OFF')
  db.exec(`
    INSERT INTO mails (pid, thread_id, mail_account_id) VALUES (1, 'full', 1);
    INSERT INTO threads (thread_id, mail_account_id, created_at) VALUES ('full', 1, 0), ('empty', 1, 0);
    INSERT INTO thread_messages (thread_id, mail_pid, sort_order) VALUES ('full', 1, 0), ('lost', 1, 0)`)
  assert.ok(startFullThreadRebuild().started)
  await until(() => !getThreadRebuildStatus().isRunning)
  const idsIn = (table: string) => db.prepare(`SELECT thread_id FROM ${table}`).pluck().all()
  assert.deepEqual([idsIn('threads'), idsIn('thread_messages')], [['full'], ['full']])
})

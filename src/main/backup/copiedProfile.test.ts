import assert from 'node:assert/strict'
import { copyFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { noticeCopiedProfile } from './copiedProfile.ts'

const database = openTestDatabase()
after(() => database.close())

test('a profile folder that was copied back expects its servers to know more, once', () => {
  db.exec(`
    INSERT INTO mail_accounts (id, name) VALUES (1, 'Alice');
    INSERT INTO mails (mail_account_id, mailbox_id) VALUES (1, '1-INBOX')`)
  const lock = join(database.folder, 'instance.lock')
  writeFileSync(lock, '')
  const expects = () => {
    noticeCopiedProfile()
    return db.prepare('DELETE FROM restored_folders').run().changes > 0
  }
  assert.deepEqual([expects(), expects()], [false, false])
  renameSync(lock, `${lock}.backup`)
  copyFileSync(`${lock}.backup`, lock)
  assert.deepEqual([expects(), expects()], [true, false])
})

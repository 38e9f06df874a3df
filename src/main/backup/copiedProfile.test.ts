import assert from 'node:assert/strict'
import { copyFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  cleanupOrphanedLocalMailFiles,
  localMailStoreDir,
  readRawForPid,
  storeRawMessage,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { openTestDatabase } from '#test/database.ts'
import { testMail } from '#test/syncedAccount.ts'
import { noticeCopiedProfile, takeInNewerMails } from './copiedProfile.ts'

const database = openTestDatabase()
after(() => database.close())

const lock = join(database.folder, 'instance.lock')

function copyLock(): void {
  renameSync(lock, `${lock}.backup`)
  copyFileSync(`${lock}.backup`, lock)
}

test('a profile folder that was copied back expects its servers to know more, once', () => {
  db.exec(`
    INSERT INTO mail_accounts (id, name) VALUES (1, 'Alice');
    INSERT INTO mails (mail_account_id, mailbox_id) VALUES (1, '1-INBOX')`)
  writeFileSync(lock, '')
  const expects = () => {
    noticeCopiedProfile()
    return db.prepare('DELETE FROM restored_folders').run().changes > 0
  }
  assert.deepEqual([expects(), expects()], [false, false])
  copyLock()
  assert.deepEqual([expects(), expects()], [true, false])
})

test('what went into Local Folders after the backup is taken in when the old profile is copied over the newer one', async () => {
  db.exec(`
    INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES ('1-INBOX', 'INBOX', 'INBOX', 1);
    INSERT INTO folder_readings VALUES ('1-INBOX', 1, 1, ${Date.now() - 60_000})`)
  const deletedBefore = await storeRawMessage(Buffer.from(testMail({ subject: 'Deleted' })))
  await storeRawMessage(Buffer.from(testMail({ subject: 'Newer' })))
  utimesSync(join(localMailStoreDir(), deletedBefore.file), new Date(0), new Date(0))
  copyLock()
  noticeCopiedProfile()
  const cleanUp = () => cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
  assert.equal((await cleanUp()).removed, 0)

  for (const _ of ['once', 'twice']) await takeInNewerMails()
  const taken = db.prepare<[], { pid: number; subject: string }>(
    'SELECT pid, subject FROM mails JOIN local_mail_sources USING (pid)',
  )
  const [mail, ...others] = taken.all()
  assert.deepEqual([mail?.subject, others, (await cleanUp()).removed], ['Newer', [], 2])
  assert.match(String(await readRawForPid(mail!.pid)), /The text of Newer/)
})

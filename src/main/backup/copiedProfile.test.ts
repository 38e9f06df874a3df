/*
 * Plays through starts of the app on a profile folder that was copied, moved or merely touched.
 * `noticeCopiedProfile` stands for a start and `copyFolder` for a copy made between two starts.
 * What a start concluded shows in the rows of `restored_folders`, in the broadcasts, and in the
 * mails that `takeInNewerMails` adds from the message files. The tests share one database and its
 * folder and depend on their order: account 1 and the noted mark, for example, carry over from one
 * to the next.
 */
import assert from 'node:assert/strict'
import {
  chmodSync,
  cpSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  cleanupOrphanedLocalMailFiles,
  expectNewerFiles,
  linkRawToPid,
  localMailStoreDir,
  readRawForPid,
  storeRawMessage,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { onBroadcast } from '#main/runtime/windowEvents.ts'
import { openTestDatabase } from '#test/database.ts'
import { testMail } from '#test/syncedAccount.ts'
import { noticeCopiedProfile, takeInNewerMails, tellOfDroppedWork } from './copiedProfile.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * After a start there is one mark, as `noticeCopiedProfile` removes the one before it.
 */
const marks = () => readdirSync(database.folder).filter(name => name.startsWith('instance.mark'))

/** Real starts and copies are further apart: what one tick of the disk's clock makes looks like one file. */
function waitForTick(): void {
  const file = join(database.folder, 'tick')
  const touch = () => {
    writeFileSync(file, '')
    return statSync(file).ctimeMs
  }
  // `before` is read once, and the file is then rewritten until its change time differs from it.
  // The loop needs no body.
  for (const before = touch(); touch() === before; );
}

function copyFolder(): void {
  waitForTick()
  // The original is renamed and not yet deleted while it is copied, so the copy cannot be given
  // the same file number. Its creation and change times are new too, and only the dates that a
  // copying tool can preserve stay the same.
  for (const mark of marks().map(name => join(database.folder, name))) {
    renameSync(mark, `${mark}.backup`)
    cpSync(`${mark}.backup`, mark, { preserveTimestamps: true })
    rmSync(`${mark}.backup`)
  }
}

test('a profile folder that was copied back expects its servers to know more, once', () => {
  db.exec(`
    INSERT INTO mail_accounts (id, name) VALUES (1, 'Alice');
    INSERT INTO mails (mail_account_id, mailbox_id) VALUES (1, '1-INBOX')`)
  // Plays one start and tells whether it took the folder for a copy. Deleting the rows both
  // answers that and clears them for the next call.
  const expects = () => {
    waitForTick()
    noticeCopiedProfile()
    return db.prepare('DELETE FROM restored_folders').run().changes > 0
  }
  // The very first start finds no noted mark, which does not count as a copy. The next two find
  // the mark of the start before.
  assert.deepEqual([expects(), expects(), expects()], [false, false, false])
  copyFolder()
  assert.deepEqual([expects(), expects()], [true, false])

  // As when only the database is copied back, or the folder over the newer one.
  const noted = "SELECT value FROM tag_keyword_meta WHERE key = 'profile_mark'"
  // Keeps the note of the last start, lets another start replace the mark, and then puts the old
  // note back. It now names a file that has been removed, as in an old database beside newer
  // files.
  const backup = db.prepare(noted).pluck().get()
  assert.equal(expects(), false)
  db.prepare("UPDATE tag_keyword_meta SET value = ? WHERE key = 'profile_mark'").run(backup)
  assert.deepEqual([expects(), expects()], [true, false])
})

test('the user hears of work that a moved profile folder does not go on with', () => {
  const events: string[] = []
  onBroadcast(channel => events.push(channel))
  // `splice(0)` hands over the events and empties the list, so each start is judged by its own
  // broadcasts.
  const eventsAfterStart = () => {
    noticeCopiedProfile()
    tellOfDroppedWork()
    return events.splice(0)
  }
  copyFolder()
  // Neither a copy without unfinished work nor unfinished work without a copy is worth a message.
  // Only both together are, as the last step shows.
  assert.deepEqual(eventsAfterStart(), [])
  db.exec("INSERT INTO begun_changes (id, kind, request) VALUES ('1', 'move', '{}')")
  assert.deepEqual(eventsAfterStart(), [])
  copyFolder()
  // A start that ends before it has a window.
  noticeCopiedProfile()
  // The start without a window has noted the dropped work, so the next one shows the message, and
  // the one after that stays silent.
  assert.deepEqual([eventsAfterStart(), eventsAfterStart()], [['show-toast'], []])
})

test('new rights or dates make no copy of a profile folder', () => {
  // The earlier tests may leave a copy unnoticed or rows behind, so both are settled before the
  // count matters.
  noticeCopiedProfile()
  db.exec('DELETE FROM restored_folders')
  // Both calls renew the change time, which is one part of the noted identity. The file number and
  // creation time stay, and one matching part is enough.
  for (const mark of marks()) {
    chmodSync(join(database.folder, mark), 0o600)
    utimesSync(join(database.folder, mark), new Date(), new Date())
  }
  noticeCopiedProfile()
  assert.equal(db.prepare('SELECT count(*) FROM restored_folders').pluck().get(), 0)
})

test('what went into Local Folders after the backup is taken in when the old profile is copied over the newer one', async () => {
  db.exec(`
    INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES ('1-INBOX', 'INBOX', 'INBOX', 1);
    INSERT INTO folder_readings VALUES ('1-INBOX', 1, 1, ${Date.now() - 60_000})`)
  const deletedBefore = await storeRawMessage(Buffer.from(testMail({ subject: 'Deleted' })))
  await storeRawMessage(Buffer.from(testMail({ subject: 'Newer' })))
  // Dated long before the folder was last read, this message counts as one that the database knew
  // and the user deleted. `Newer` keeps its fresh date and has to be taken in.
  utimesSync(join(localMailStoreDir(), deletedBefore.file), new Date(0), new Date(0))
  copyFolder()
  noticeCopiedProfile()
  // The clean-up is told that 100 hours have passed, so the files are not spared for being new.
  // They are kept because they still wait to be taken in.
  const cleanUp = () => cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
  assert.equal((await cleanUp()).removed, 0)

  // The second round must add nothing. Afterwards the clean-up removes one file, that of
  // `Deleted`.
  for (const _ of ['once', 'twice']) await takeInNewerMails()
  const taken = db.prepare<[], { pid: number; subject: string }>(
    'SELECT pid, subject FROM mails JOIN local_mail_sources USING (pid)',
  )
  const [mail, ...others] = taken.all()
  assert.deepEqual([mail?.subject, others, (await cleanUp()).removed], ['Newer', [], 1])
  assert.match(String(await readRawForPid(mail!.pid)), /The text of Newer/)

  // Without an account on a server, the messages tell when the database was last used.
  db.exec('DELETE FROM folder_readings')
  await storeRawMessage(Buffer.from(testMail({ subject: 'Newest' })))
  copyFolder()
  noticeCopiedProfile()
  // While each insert into `mails` fails, the message must keep its file through a clean-up, so
  // that a later round can still take it in.
  db.exec(`CREATE TRIGGER full_disk BEFORE INSERT ON mails BEGIN SELECT raise(ABORT, 'full'); END`)
  await takeInNewerMails()
  assert.equal((await cleanUp()).removed, 0)
  db.exec('DROP TRIGGER full_disk')
  await takeInNewerMails()
  assert.deepEqual(
    taken.all().map(({ subject }) => subject),
    ['Newer', 'Newest'],
  )
})

test('a message that cannot be taken in holds up no clean-up, and brings back none that was deleted since', async t => {
  t.mock.method(console, 'error', () => {})
  const cleanUp = () => cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
  const subjects = () => db.prepare("SELECT subject FROM mails WHERE subject LIKE 'Note%'").pluck().all()
  // Clears leftover files first, so that the count of removed files further down belongs to this
  // test alone.
  await cleanUp()
  for (const subject of ['Note 1', 'Note 2']) await storeRawMessage(Buffer.from(testMail({ subject })))
  expectNewerFiles(Date.now() - 60_000)
  // Only `Note 1` is refused, and `Note 2` has to come in regardless.
  db.exec(`CREATE TRIGGER refusal BEFORE INSERT ON mails WHEN new.subject = 'Note 1'
    BEGIN SELECT raise(ABORT, 'refused'); END`)
  await takeInNewerMails()
  assert.deepEqual(subjects(), ['Note 2'])

  db.exec("DELETE FROM mails WHERE subject = 'Note 2'")
  await takeInNewerMails()
  // `Note 2` was taken in and then deleted, so the retry for `Note 1` must not bring it back. The
  // one file removed is its own, and that of `Note 1` stays for the rounds after the trigger is
  // dropped.
  assert.deepEqual([subjects(), (await cleanUp()).removed], [[], 1])
  db.exec('DROP TRIGGER refusal')
  for (const _ of ['once', 'twice']) await takeInNewerMails()
  assert.deepEqual(subjects(), ['Note 1'])
  db.exec("DELETE FROM mails WHERE subject = 'Note 1'")
})

test('a copy with new file times brings back no mail that was deleted from Local Folders', async () => {
  const hour = 3_600_000
  const store = async (subject: string, hoursAgo: number) => {
    const stored = await storeRawMessage(Buffer.from(testMail({ subject })))
    const time = new Date(Date.now() - hoursAgo * hour)
    utimesSync(join(localMailStoreDir(), stored.file), time, time)
    return stored
  }
  const { lastInsertRowid } = db
    .prepare("INSERT INTO mails (mail_account_id, mailbox_id) VALUES (1, '1-INBOX')")
    .run()
  linkRawToPid(Number(lastInsertRowid), await store('Kept', 0))
  // `Kept` now has a file dated today and a row that is 9 hours old, which shows that the copying
  // renewed the file times. The equally fresh date of `Deleted` therefore proves nothing, while
  // the message from an hour ago does lie after the last use 2 hours ago.
  db.exec(`UPDATE local_mail_sources SET created_at = ${Date.now() - 9 * hour}`)
  await store('Deleted', 0)
  await store('Newer than the copied database', 1)
  expectNewerFiles(Date.now() - 2 * hour)
  db.exec("DELETE FROM mails WHERE subject IN ('Newer', 'Newest')")
  await takeInNewerMails()
  // Rows inserted by hand have no subject, and this condition leaves them out.
  const subjects = db.prepare('SELECT subject FROM mails WHERE subject IS NOT NULL').pluck().all()
  assert.deepEqual(subjects, ['Newer than the copied database'])
})

/*
 * Plays starts of the app by running the steps of BRING_UP_DATABASE against database files that
 * were moved away, damaged, cut off or deleted, and checks what survives. The first two tests pick
 * single steps; the others use startWith(), which closes the database, lets a callback change the
 * file and then runs the steps. After that come the jobs that follow a start, such as
 * takeInNewerMails() and the orphan clean-ups, because a mail is only saved if these leave it
 * alone too. The connection, settings and module state are shared, so each test opens and closes a
 * database of its own.
 */
import assert from 'node:assert/strict'
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { mock, test } from 'node:test'
import { sweepOrphanedStoredCredentials } from '#main/accounts/credentialsUpkeep.ts'
import { cleanupOrphanedCacheDirectories } from '#main/attachments/stores/AttachmentCache.ts'
import { draftAttachmentsRoot } from '#main/attachments/stores/OutgoingStores.ts'
import { noticeCopiedProfile, takeInNewerMails } from '#main/backup/copiedProfile.ts'
import { tellOfLostDatabase } from '#main/backup/lostDatabase.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { tellOfRescuedDatabase } from '#main/backup/rescuedDatabase.ts'
import { backupSubsystem } from '#main/backup/subsystem.ts'
import { cleanupOrphanedDraftAttachments } from '#main/compose/drafts/DraftAttachmentStore.ts'
import { composeSubsystem } from '#main/compose/subsystem.ts'
import { forgetAllDraftDebt, owedDraftPids, SAVED_DEBT_KEY } from '#main/compose/upload/DraftUploadDebt.ts'
import { loadOwedDraftUploads, pruneOwedDraftsWithoutRow } from '#main/compose/upload/owedDrafts.ts'
import { cleanupOrphanedProfileImages } from '#main/contacts/photos.ts'
import { damagedFileOf, getDatabasePath } from '#main/database/databaseFile.ts'
import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { forgetDatabaseKey } from '#main/database/encryption/databaseKey.ts'
import { applyDatabaseEncryptionChoice } from '#main/database/encryption/encryptionChoice.ts'
import { noteLocalDataReset } from '#main/database/encryption/localDataReset.ts'
import { closeDB, db, isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { hasIntegrityCheckFailed, noteFailedIntegrityCheck } from '#main/database/upkeep/integrityCheck.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { provideSettings, settings } from '#main/foundation/settings.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { writeStoredEntries } from '#main/localCopy/accounts/sealedCredentials.ts'
import {
  cleanupOrphanedLocalMailFiles,
  localMailStoreDir,
  rawSourceForPid,
  readRawForPid,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { onBroadcast } from '#main/runtime/windowEvents.ts'
import { STARTUP_MIGRATIONS } from '#main/schema/startupMigrations.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { addToOutbox, cleanupOrphanedOutboxAttachments } from '#main/sending/outbox/OutboxDAO.ts'
import { cleanupOrphanedSentCopies } from '#main/sending/sentCopies/SentCopyDAO.ts'
import { restoredFolder } from '#main/sync/reconcile/restoredMails.ts'
import { dialogs } from '#platform/dialogs.ts'
import { windows } from '#platform/windows.ts'
import { openTestDatabase } from '#test/database.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { createMemorySettings } from '#test/profile.ts'
import { testMail } from '#test/syncedAccount.ts'
import { BRING_UP_DATABASE, tellOfMissingRoom } from './databaseBringUp.ts'

mock.method(console, 'error', () => {})
// Whatever window a step asks for fails to open, and the start has to go on without it.
mock.method(windows, 'create', () => {
  throw new Error('No display')
})
provideSettings(createMemorySettings())

test('the start ends where the disk has no room for the mails that an upgrade moves', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  // The step is not exported, so it is found by the name of its function. Renaming runMigrations
  // breaks this lookup.
  const migrate = BRING_UP_DATABASE.find(({ run }) => run.name === 'runMigrations')!.run
  // runMigrations takes `run` off each entry while it loops, so a mock set on the entry is the one
  // that gets called.
  const move = mock.method(STARTUP_MIGRATIONS[0]!, 'run', async () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  // While this table exists, runMigrations takes the move of the mails for unfinished and throws a
  // full disk error on instead of going to the next migration.
  db.exec('CREATE TABLE mails_old (pid INTEGER PRIMARY KEY)')
  await assert.rejects(async () => migrate(), { code: 'SQLITE_FULL' })
  assert.equal(move.mock.callCount(), 1)

  // With every mail in its place, what else fails waits for the next start, which the user hears.
  const events: string[] = []
  onBroadcast(channel => events.push(channel))
  // This time the table is gone before the error comes. The error is then only logged, and as the
  // move was unfinished at the beginning, runMigrations closes the database and opens it anew.
  move.mock.mockImplementation(async () => {
    db.exec('DROP TABLE mails_old')
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  await migrate()
  tellOfMissingRoom()
  assert.deepEqual(events, ['show-toast'])
})

test('drafts keep their files and what they owe the server through an upgrade that is finished later', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  composeSubsystem.join?.()
  // The unfinished move is what protects draft 7 here: its row could still be in the old table, so
  // neither its files nor its debt may be judged as orphaned.
  db.exec(`CREATE TABLE mails_old (pid INTEGER PRIMARY KEY);
    INSERT INTO tag_keyword_meta VALUES ('${SAVED_DEBT_KEY}', '{"pids":[7]}')`)
  const files = join(draftAttachmentsRoot(), '7', 'slot')
  mkdirSync(files, { recursive: true })
  // A migration that does nothing leaves mails_old in place, as one that was interrupted would.
  const finish = t.mock.method(STARTUP_MIGRATIONS[0]!, 'run', async () => {})
  const names = [loadOwedDraftUploads.name, 'runMigrations']
  // The filter keeps the order of BRING_UP_DATABASE, not that of `names`: the migrations run
  // first, then the debt is loaded.
  const steps = BRING_UP_DATABASE.filter(({ run }) => names.includes(run.name))
  for (const { run } of steps) await run()
  cleanupOrphanedDraftAttachments()
  pruneOwedDraftsWithoutRow()
  assert.deepEqual([existsSync(files), owedDraftPids()], [true, [7]])

  forgetAllDraftDebt()
  // Dropping the table completes the upgrade. runMigrations then reopens the database, and the
  // debt has to be read back after that.
  finish.mock.mockImplementation(async () => void db.exec('DROP TABLE mails_old'))
  for (const { run } of steps) await run()
  assert.deepEqual(owedDraftPids(), [7])
})

/**
 * Plays one start. The worker and the connection have to be closed before `move` touches the file,
 * or they would go on using the old one. Only `run` is taken from a step, so a failure ends the
 * test even where the step has an `ifItFails` text. Module state and settings outlast the call,
 * unlike in a real restart. A shorter list of `steps` plays a start that was cut off.
 */
async function startWith(move: () => void, steps = BRING_UP_DATABASE): Promise<void> {
  await shutdownDBWorker()
  closeDB()
  move()
  for (const { run } of steps) await run()
}

test('a database file that was taken away may be put back, and until then the mails of Local Folders are taken in anew', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  for (const _ of ['one start', 'another']) noticeCopiedProfile()
  const folder = ensureLocalMailboxPath(['Old'])
  assert.ok(folder.ok)
  await importRawMessageToLocalFolder(
    Buffer.from(testMail({ subject: 'Kept' })),
    folder.accountId,
    folder.path,
  )
  // The first path is the raw file of the imported mail, pid 1. The others are placeholders, some
  // in folders numbered 7, for which no rows are made.
  const files = [
    join(localMailStoreDir(), rawSourceForPid(1)!.file),
    ...[
      'draft_attachments/7/a',
      'outbox_attachments/7/a',
      'sent_pending/a',
      'profile_images/a',
      'attachment_cache/7/a',
    ].map(name => join(database.folder, name)),
  ]
  for (const path of files) {
    mkdirSync(dirname(path), { recursive: true })
    if (!existsSync(path)) writeFileSync(path, '')
    // With dates from 2020 no file or folder can be spared for being new, so what protects them
    // must be the knowledge that a database is missing.
    for (const old of [path, dirname(path)]) utimesSync(old, new Date('2020-01-01'), new Date('2020-01-01'))
  }
  writeStoredEntries({ 3: { incoming_password: 'secret' } })
  const elsewhere = join(database.folder, 'quarantine')
  // Stops just before noticeCopiedProfile: the new database has been opened, but the later steps
  // have not run.
  const endsEarly = BRING_UP_DATABASE.slice(
    0,
    BRING_UP_DATABASE.findIndex(({ run }) => run === noticeCopiedProfile),
  )
  await startWith(() => renameSync(getDatabasePath(), elsewhere), endsEarly)
  // The new file now lies in the usual place, and this start still has to know that it replaced a
  // lost one.
  await startWith(() => {})
  // Returns the paths that are gone, so an empty list means that everything was kept.
  const cleanUp = async () => {
    await cleanupOrphanedLocalMailFiles()
    cleanupOrphanedDraftAttachments()
    cleanupOrphanedOutboxAttachments()
    cleanupOrphanedSentCopies()
    cleanupOrphanedProfileImages()
    await cleanupOrphanedCacheDirectories()
    return files.filter(path => !existsSync(path))
  }
  assert.deepEqual(await cleanUp(), [])
  const events: string[] = []
  onBroadcast(channel => events.push(channel))
  // The start that has made the new file may end before it has a window.
  const nextStart = await import(`${import.meta.resolve('#main/backup/lostDatabase.ts')}?next`)
  // The query in the import path loads the module a second time with fresh state, as a new process
  // would. What it tells must come from something stored, and the second call must stay silent.
  for (const _ of ['once', 'twice']) nextStart.tellOfLostDatabase()
  assert.deepEqual(events, ['show-toast'])
  await takeInNewerMails()
  assert.equal(events.at(-1), 'refresh-all-mail-data-from-db')
  const kept = db.prepare('SELECT subject, pid, mail_account_id FROM mails').all() as Row[]
  // New numbers continue after the highest one that is left outside the database: folders named 7
  // lead to pid 8 and outbox row 8, and the stored password of account 3 leads to account 4.
  const waiting = addToOutbox({ mail_account_id: 4, mail_body: '', subject: '', from: '', to: [] })
  // Else new mails would get their files into the folders of old ones, and old accounts the passwords of new ones.
  assert.deepEqual([kept, waiting], [[{ subject: 'Kept', pid: 8, mail_account_id: 4 }], 8])
  assert.equal(sweepOrphanedStoredCredentials(), 0)
  assert.deepEqual(await cleanUp(), [])
  noteLocalDataReset(1)
  // Once the reset is noted, nothing waits for the old database any more. The placeholders go, and
  // so does the one credential entry of account 3, but the raw file of the mail stays.
  assert.deepEqual([await cleanUp(), sweepOrphanedStoredCredentials()], [files.slice(1), 1])

  const { accountId, path } = restoredFolder()
  await importRawMessageToLocalFolder(Buffer.from(testMail({ subject: 'New' })), accountId, path)
  // The old file replaces the new one, which held 'New'. That mail has to be taken in from its
  // message, while 'Kept' is there with its old pid 1.
  await startWith(() => renameSync(elsewhere, getDatabasePath()))
  await takeInNewerMails()
  assert.deepEqual(db.prepare('SELECT subject FROM mails').pluck().all(), ['Kept', 'New'])
  assert.match(String(await readRawForPid(1)), /The text of Kept/)

  // Put back before the new one has served, it knows what was deleted.
  db.exec("DELETE FROM mails WHERE subject = 'New'")
  await startWith(() => renameSync(getDatabasePath(), elsewhere), endsEarly)
  await startWith(() => renameSync(elsewhere, getDatabasePath()))
  await takeInNewerMails()
  // Taking in every stored message without regard to deletions would bring 'New' back here.
  assert.deepEqual(db.prepare('SELECT subject FROM mails').pluck().all(), ['Kept'])
})

for (const encrypted of [true, false]) {
  test(`the mails of Local Folders outlast ${encrypted ? 'an encrypted' : 'a plain'} database that is damaged and given up`, async t => {
    forgetDatabaseKey()
    const database = openTestDatabase({ encrypted })
    t.after(() => database.close())
    const folder = ensureLocalMailboxPath(['Old'])
    assert.ok(folder.ok)
    const mail = Buffer.from(testMail({ subject: 'Kept' }))
    await importRawMessageToLocalFolder(mail, folder.accountId, folder.path)
    // Answers for a user who gives the database up. The button is found by its label, so another
    // wording yields -1, which matches no button.
    t.mock.method(dialogs, 'showMessage', async (_parent: null, { buttons }: { buttons: string[] }) => ({
      response: buttons.findIndex(button => button.startsWith('Delete')),
    }))
    // These 70,000 bytes have no SQLite header and hold nothing to rescue, so the start has to ask
    // the user.
    await startWith(() => writeFileSync(getDatabasePath(), 'damaged'.repeat(10_000)))
    const events: string[] = []
    onBroadcast(channel => events.push(channel))
    tellOfLostDatabase()
    // The file was there when the start looked for it, and the user chose to delete it, so there
    // is no loss to announce.
    assert.deepEqual(events, [])
    await takeInNewerMails()
    // Seen from 100 hours ahead, the raw file can't be spared for being recent.
    await cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
    const kept = db.prepare<[], { pid: number; subject: string }>('SELECT pid, subject FROM mails').all()
    assert.deepEqual(
      kept.map(({ subject }) => subject),
      ['Kept'],
    )
    assert.match(String(await readRawForPid(kept[0]!.pid)), /The text of Kept/)
  })
}

/**
 * Overwrites a few bytes in place and leaves the file's length alone. Pages count from 1 and are
 * taken to be 4096 bytes long: page 3 is hit at 2 × 4096 + 100 = 8292. The database must be
 * closed, hence the calls from within startWith().
 */
function damage(page: number): void {
  const file = openSync(getDatabasePath(), 'r+')
  writeSync(file, 'damage', (page - 1) * 4096 + 100)
  closeSync(file)
}

test('the mails of Local Folders stay where they are when the rows of their account and folders are damaged', async t => {
  forgetDatabaseKey()
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  const folder = ensureLocalMailboxPath(['Old', 'Letters'])
  assert.ok(folder.ok)
  const mail = Buffer.from(testMail({ subject: 'Kept' }))
  await importRawMessageToLocalFolder(mail, folder.accountId, folder.path)
  // The page numbers have to be read while the database is still whole and open. Indexes are
  // listed in dbstat under their own names, so these are pages of the tables themselves.
  const pages = db
    .prepare<[], number>("SELECT pageno FROM dbstat WHERE name IN ('mail_accounts', 'mailboxes')")
    .pluck()
    .all()
  // openDatabase counts the rows of both tables right after opening, so it meets this damage at
  // once and turns to the rescue.
  await startWith(() => pages.forEach(damage))
  // Without an account and a folder to belong to, the mail would be an orphan by now.
  await cleanupOrphanedRecordsAsync()
  const place = db.prepare(`SELECT subject, path, parent_path, account_type
    FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id JOIN mail_accounts AS account ON account.id = mails.mail_account_id`)
  assert.deepEqual(place.raw().all(), [['Kept', 'Old/Letters', 'Old', 'local']])
  assert.equal(ensureLocalMailboxPath(['Old']).ok, true)
})

test('a start keeps what is left of a database that has lost its end, and asks nobody', async t => {
  forgetDatabaseKey()
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  storeManyMails(200)
  const ask = t.mock.method(dialogs, 'showMessage', async () => ({ response: 0 }))
  // Cuts off the last fifth of the file. More than half of the 200 mails have to come through.
  await startWith(() => truncateSync(getDatabasePath(), Math.floor(statSync(getDatabasePath()).size * 0.8)))
  assert.ok(Number(db.prepare('SELECT count(*) FROM mails').pluck().get()) > 100)
  // A rescue that succeeds makes openDatabase try again before it gets to the dialog.
  assert.equal(ask.mock.callCount(), 0)
})

test('a start after damage was found keeps what can be read, and takes in the messages of the mails that are lost', async t => {
  forgetDatabaseKey()
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  const folder = ensureLocalMailboxPath(['Old'])
  assert.ok(folder.ok)
  const mail = Buffer.from(testMail({ subject: 'Kept' }))
  await importRawMessageToLocalFolder(mail, folder.accountId, folder.path)
  db.exec("INSERT INTO contacts (name) VALUES ('Ann')")
  const page = db.prepare<[], number>("SELECT max(pageno) FROM dbstat WHERE name = 'mails'").pluck().get()!
  // openDatabase does not read the mails table, so damage there goes unnoticed at the start. The
  // noted check failure is what makes rescueIfDamaged look at the file.
  await startWith(() => {
    damage(page)
    noteFailedIntegrityCheck()
  })
  const events: string[] = []
  onBroadcast(channel => events.push(channel))
  for (const _ of ['once', 'twice']) tellOfRescuedDatabase()
  assert.deepEqual([events, hasIntegrityCheckFailed()], [['show-toast'], false])
  const isDamagedFileKept = () => existsSync(damagedFileOf(getDatabasePath()))
  await startWith(() => {})
  assert.equal(isDamagedFileKept(), true)
  // After one more start the damaged file is still kept; eight days later a start has to remove
  // it.
  const nextWeek = Date.now() + 8 * 24 * 3_600_000
  const later = t.mock.method(Date, 'now', () => nextWeek)
  await startWith(() => {})
  later.mock.restore()
  assert.equal(isDamagedFileKept(), false)
  // The row went with the damaged page, so the mail found below must have come from its stored
  // message.
  assert.equal(db.prepare('SELECT count(*) FROM mails').pluck().get(), 0)
  await takeInNewerMails()
  await cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
  const pids = db.prepare<[], number>("SELECT pid FROM mails WHERE subject = 'Kept'").pluck().all()
  // A length of 1 also rules out that the message was taken in twice.
  assert.equal(pids.length, 1)
  assert.match(String(await readRawForPid(pids[0]!)), /The text of Kept/)
  // A contact has no message file to come back from, so 'Ann' shows that the rescue carried over
  // the readable rows.
  assert.deepEqual(db.prepare('SELECT name FROM contacts').pluck().all(), ['Ann'])
})

test('a damaged file that was kept gives its room back before the database needs it', async t => {
  forgetDatabaseKey()
  const database = openTestDatabase()
  t.after(() => database.close())
  const kept = damagedFileOf(getDatabasePath())
  const { bavail, bsize } = statfsSync(database.folder)
  const untilItOpens = BRING_UP_DATABASE.slice(
    0,
    BRING_UP_DATABASE.findIndex(({ run }) => run.name === 'openDatabase'),
  )
  // The kept file claims twice the free space, and the steps before openDatabase have to remove it
  // although it is brand new.
  await startWith(() => {
    writeFileSync(kept, '')
    // Takes no room by itself.
    truncateSync(kept, bavail * bsize * 2)
  }, untilItOpens)
  assert.equal(existsSync(kept), false)
  // The shortened start left the database closed; a complete one opens it again.
  await startWith(() => {})
})

for (const [choice, isEncrypted] of [
  ['encrypts', true],
  ['does not encrypt', false],
] as const) {
  test(`the mails of Local Folders are taken in, too, when the settings went with the database and the user ${choice} the new one`, async t => {
    forgetDatabaseKey()
    const database = openTestDatabase()
    t.after(() => database.close())
    backupSubsystem.join?.()
    const folder = ensureLocalMailboxPath(['Old'])
    assert.ok(folder.ok)
    const mail = Buffer.from(testMail({ subject: 'Kept' }))
    await importRawMessageToLocalFolder(mail, folder.accountId, folder.path)
    // With the settings gone as well, they can't tell that there was a database before. What is
    // left of the mail is its message file.
    await startWith(() => {
      rmSync(getDatabasePath())
      provideSettings(createMemorySettings())
    })
    await takeInNewerMails()

    settings().set('appSettings.hasCompletedFirstRun', true)
    // The mail has already been taken in once, and the choice may change the database beneath it.
    // It has to be there, and readable, after the next start too.
    await applyDatabaseEncryptionChoice(isEncrypted)
    await cleanupOrphanedLocalMailFiles({ now: Date.now() + 100 * 3_600_000 })
    await startWith(() => {})
    await takeInNewerMails()
    assert.equal(isDatabaseOpenedEncrypted(), isEncrypted)
    const [pid, ...others] = db
      .prepare<[], number>("SELECT pid FROM mails WHERE subject = 'Kept'")
      .pluck()
      .all()
    // takeInNewerMails() has run twice by now, and the mail must still be there just once.
    assert.deepEqual(others, [])
    assert.match(String(await readRawForPid(pid!)), /The text of Kept/)
    // The stored message has to follow the choice as well: its file ends in .zvraw beside an
    // encrypted database and not beside a plain one.
    assert.equal(rawSourceForPid(pid!)!.file.endsWith('.zvraw'), isEncrypted)
  })
}

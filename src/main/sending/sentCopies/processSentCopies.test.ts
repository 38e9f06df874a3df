/*
 * Drives the filing of sent copies from start to end: tests send mails, or only record their jobs,
 * against a shared mail world whose connections can be cut, delayed, refused or given edited
 * answers. They then process the queue and compare the Sent folder on the server, the job rows and
 * the folder of stored raw files. Nearly all ask the same thing in the end, that a mail has its
 * one copy and no more. The world, the database and that folder are common to the tests, so
 * whatever one leaves behind or changes there can reach the next.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { changeRowFlags } from '#main/actions/flags/rowFlags.ts'
import { exportMailAttachmentsToTemp } from '#main/attachments/handOver/saveAttachments.ts'
import { sentPendingRoot } from '#main/attachments/stores/OutgoingStores.ts'
import { accountServices } from '#main/connections/accountServices.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { clearGmailDetectionCache } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { provideUnfiledCopies } from '#main/localCopy/mails/unfiledCopies.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { THREAD_ENDED } from '#main/mime/parser/parserMessages.ts'
import { applyTagsToMails } from '#main/tags/changes/userTagChanges.ts'
import { ask, moveTo, selection } from '#test/mailWorldActions.ts'
import { addSendingAccount, PICTURE, sourcesOnServer, userFile } from '#test/sending.ts'
import { assertSameAsServer, startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf } from '#test/tagging.ts'
import { sendMailOrQueue } from '../sendMailOrQueue.ts'
import { sendSMTPMail } from '../sendSMTPMail.ts'
import { processSentCopies, sentCopyRequests } from './processSentCopies.ts'
import {
  cleanupOrphanedSentCopies,
  dropCopiesOfMails,
  enqueueSentCopy,
  reactivateFailedSentCopies,
  withStoredCopy,
} from './SentCopyDAO.ts'
import { holdSentCopySources, removeFolderWhenReleased, whenSentCopySourcesReleased } from './sourceHolds.ts'
import { readUnfiledSource } from './unfiledFiles.ts'

const world = await startMailWorld()
after(world.close)
// Rows whose copy is not yet on the server are read and dropped through these two functions, which
// the forwarding and deleting tests depend on.
provideUnfiledCopies({ read: readUnfiledSource, drop: dropCopiesOfMails })

/**
 * Copies are searched for by Message-ID, so two mails with the same one would count as a single
 * copy. The counter keeps them apart across the tests.
 */
let sent = 0
/**
 * Records a job as if the mail had just left, with no SMTP involved. The raw mail is stored first,
 * and the job gets the name of that file. An `in_reply_to` makes the job owe an answered flag as
 * well, and `text` lengthens the body. The raw mail is returned for tests that play a server which
 * files it by itself.
 */
async function recordSend(accountId: number, in_reply_to?: string, text = ''): Promise<Buffer> {
  const message_id = `sent${++sent}@example.test`
  const raw = Buffer.from(testMail({ headers: { 'Message-ID': `<${message_id}>` } }) + text)
  await withStoredCopy(raw, async raw_file =>
    enqueueSentCopy({ mail_account_id: accountId, message_id, in_reply_to, raw_file }),
  )
  return raw
}

// Cut before the upload, the server has nothing and the next attempt must upload. Cut after it,
// the server has the copy but the answer is lost, and the next attempt must find it instead.
for (const cut of ['before', 'after'] as const) {
  test(`a line that is cut ${cut} the upload leaves one copy in Sent`, async t => {
    const account = await addSendingAccount(world, t)
    account.proxy.onCommand(/ APPEND /, { cut }, 1)
    await recordSend(account.id)
    await processSentCopies()
    // A lost connection puts the job back in the queue, so it is still there after the first run.
    assert.equal(account.jobs().length, 1)
    await account.settled()
    assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
    // The stored raw mail has to go together with its job.
    assert.deepEqual(fs.readdirSync(sentPendingRoot()), [])
  })
}

test('a copy that breaks the line each time holds back neither the others nor its account', async t => {
  const account = await addSendingAccount(world, t)
  // Matches only an upload whose announced size has five digits or more. The long text alone is
  // 1,000 times 14 bytes, that is 14,000, while the short mail stays below 10,000 and gets
  // through.
  account.proxy.onCommand(/ APPEND .*\{\d{5}/, { cut: 'before' })
  await recordSend(account.id, undefined, 'A long text.\r\n'.repeat(1_000))
  await recordSend(account.id)
  // Four runs. Each cut can put the account into backoff, in which no job is claimed, so that is
  // cleared before each of them.
  for (let run = 1; run < 5; run++) {
    BackoffManager.clearBackoff(account.id)
    await processSentCopies()
  }
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
  assert.ok(!BackoffManager.isInBackoff(account.id))
  const uploads = () => account.proxy.commands.filter(line => line.includes(' APPEND ')).length
  // By now the long copy is no longer tried by itself: one more run must not add an upload to this
  // count.
  const before = uploads()
  await processSentCopies()
  assert.equal(uploads(), before)
  account.proxy.clear()
  // Only the user's own retry takes it up again, and with the cut gone it arrives as the second
  // mail.
  await sentCopyRequests['sent-sync:retry-all']()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 2)
})

test('a copy that the server has filed by itself is the only one', async t => {
  const account = await addSendingAccount(world, t)
  // The server's own copy is there before the job is first tried, so the search has to find it and
  // no upload may follow.
  await account.append('Sent', await recordSend(account.id))
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a copy that is uploaded has the Message-ID under which the others got the mail', async t => {
  const account = await addSendingAccount(world, t)
  // Some servers replace the Message-ID and name the new one only in their answer to the sent
  // data. The edited answer below plays such a server.
  const given = '<DB7PR2@DB7PR2.prod.example>'
  account.line.onAnswer(/^250 .*queued/i, {
    edit: () => `250 2.0.0 OK ${given} [Hostname=DB7PR2.prod.example]`,
  })
  // With the answer to the upload lost, the next attempt must look for the copy under the given
  // ID. Under the original one it would find nothing and upload a second.
  account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  await sendMailOrQueue(account.mail())
  await account.settled()
  await account.sync()
  const sources = (await sourcesOnServer(account, 'Sent')).map(String)
  // Comparing the whole list checks two things at once: there is one copy, and it has the given
  // ID.
  assert.deepEqual(
    sources.map(source => /^Message-ID: (.*)$/im.exec(source)?.[1]?.trim()),
    [given],
  )
  await assertSameAsServer(account, 'Sent')
})

test('a mail that its provider files under another Message-ID shows once, and an answer finds it', async t => {
  const account = await addSendingAccount(world, t)
  t.mock.method(accountServices(), 'gmailSavesSentCopy', () => true)
  // Whether the provider saves copies may have been remembered for this account before the mock
  // was in place.
  clearGmailDetectionCache(account.id)
  const given = '<DB7PR1@DB7PR1.prod.example>'
  account.line.onAnswer(/^250 .*queued/i, {
    edit: () => `250 2.0.0 OK ${given} [Hostname=DB7PR1.prod.example]`,
  })
  assert.partialDeepStrictEqual(await sendMailOrQueue(account.mail()), { ok: true, messageId: given })
  // What the provider files is the mail as it was received, under the new ID alone.
  const filed = String(account.smtp.received[0]!.raw).replace(/^Message-ID: .*/im, `Message-ID: ${given}`)
  await account.append('Sent', filed, ['\\Seen'])
  await account.settled()
  await account.append('INBOX', testMail({ subject: 'Re: Hello', headers: { 'In-Reply-To': given } }))
  await account.sync()
  await assertSameAsServer(account, 'Sent')
  // The lists hold one thread per row, so a second row for the sent mail in Sent would make them
  // differ in length, and a reply that was not matched would make them differ in value.
  const threads = ['Sent', 'INBOX'].map(path => account.rows(path).map(row => row.thread_id))
  assert.deepEqual(threads[0], threads[1])
})

test('a server that answers each search with another mail gets the copy', async t => {
  const account = await addSendingAccount(world, t)
  await account.append('Sent', testMail({ subject: 'Another' }))
  // Number 1 is the mail "Another". Its envelope has a different Message-ID, so the hit must be
  // thrown out. If it were believed, the job would end with one mail in Sent instead of two.
  account.proxy.onAnswer(/^\* SEARCH/, { edit: () => '* SEARCH 1' })
  await recordSend(account.id)
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 2)
})

test('a sent mail shows as its copy in Sent, which is not fetched back', async t => {
  const account = await addSendingAccount(world, t)
  const attachments = [{ filename: 'plan.txt', filePath: userFile('plan.txt', 'the plan') }]
  // Commands from before the sending do not count, since setting up the account may fetch too.
  const from = account.proxy.commands.length
  await sendMailOrQueue(account.mail({ attachments }))
  await account.settled()
  assert.doesNotMatch(account.proxy.commands.slice(from).join(), /FETCH/)
  const [row] = account.rows('Sent')
  // The attachment is known with its part number although nothing was fetched, so both come from
  // the mail as it was sent.
  assert.deepEqual(
    db.prepare('SELECT filename, part_id FROM attachments WHERE mail_pid = ?').raw().all(row!.pid),
    [['plan.txt', '2']],
  )
  await account.sync()
  await assertSameAsServer(account, 'Sent')
  // The same row, with the same pid, must outlast the sync: a row that was replaced by a fetched
  // one would show here.
  assert.deepEqual(account.rows('Sent'), [row])
})

test('a sent mail has its files while a full mailbox keeps its copy out, and a forward takes its pictures along once', async t => {
  const account = await addSendingAccount(world, t)
  // A full mailbox parks the job as failed at once, which holds the state still for the first look
  // at the files.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  const attachments = [{ filename: 'plan.txt', filePath: userFile('plan.txt', 'the plan') }]
  const mail_body = `<p>With a picture</p><img src="${PICTURE}">`
  await sendMailOrQueue(account.mail({ attachments, mail_body }))
  // Exports the files as a forward does and reads them back, so that their content is compared and
  // not just their names.
  const forwarded = async () => {
    const { files } = await exportMailAttachmentsToTemp(account.rows('Sent')[0]!.pid)
    return files.map(({ filename, filePath }) => [filename, fs.readFileSync(filePath, 'utf8')])
  }
  await until(() => account.jobs()[0]?.status === 'failed')
  // The picture is missing from the list on purpose: it goes along inside the body, and as a file
  // too it would be sent twice. The same must hold after the filing.
  assert.deepEqual(await forwarded(), [['plan.txt', 'the plan']])
  reactivateFailedSentCopies()
  await account.settled()
  assert.deepEqual(await forwarded(), [['plan.txt', 'the plan']])
})

test('a forward says what it lacks of a mail whose copy the provider has yet to file', async t => {
  const account = await addSendingAccount(world, t)
  t.mock.method(accountServices(), 'gmailSavesSentCopy', () => true)
  clearGmailDetectionCache(account.id)
  const plan = { filename: 'plan.txt', filePath: userFile('plan.txt', 'the plan') }
  const mail_body = `<p>With a picture</p><img src="${PICTURE}">`
  // True once an attempt has been made for the mail and its copy was not found, while the job goes
  // on waiting for the provider.
  const hasLooked = db.prepare(
    `SELECT 1 FROM pending_sent_copies WHERE local_mail_pid = ? AND sync_attempts > 0 AND status = 'pending'`,
  )
  // Each key is both the subject and the status expected of the export. With only an inline
  // picture there is no file to miss, hence "none"; with plan.txt there is one that cannot be had
  // yet, hence "failed".
  for (const [subject, attachments] of Object.entries({ none: [], failed: [plan] })) {
    await sendMailOrQueue(account.mail({ subject, attachments, mail_body }))
    const { pid } = await until(() => account.rows('Sent').find(row => row.subject === subject))
    await until(() => hasLooked.get(pid))
    assert.equal((await exportMailAttachmentsToTemp(pid)).status, subject)
    // Nobody files a copy in this test, so the job would wait on. It is dropped by hand.
    dropCopiesOfMails([pid])
  }
})

/**
 * Each entry says what happens to the first upload, and `second`, where there is one, what happens
 * to the upload that follows the deletion.
 */
const UPLOADS = {
  'before the upload of its copy': { first: { refuse: 'NO [OVERQUOTA] Full' } },
  'during the upload of its copy': { first: { delay: 1_000 } },
  'after an upload whose answer was lost': { first: { cut: 'after' } },
  'before an upload whose answer is lost': {
    first: { refuse: 'NO [OVERQUOTA] Full' },
    second: { cut: 'after' },
  },
} as const
for (const [when, { first, ...later }] of Object.entries(UPLOADS)) {
  test(`a sent mail that is deleted ${when} lies in the trash alone`, async t => {
    const account = await addSendingAccount(world, t)
    account.proxy.onCommand(/ APPEND /, first, 1)
    await sendMailOrQueue(account.mail())
    // The kind of trouble decides the state in which the mail is deleted. For example `{ cut:
    // 'after' }` has the key "cut", so the job is waited for as "pending"; a full mailbox leaves
    // it "failed", a slow upload "processing".
    const expected = { refuse: 'failed', delay: 'processing', cut: 'pending' }[Object.keys(first)[0]!]
    await until(() => account.rows('Sent').length === 1 && account.jobs()[0]?.status === expected)
    await moveTo(selection(account, 'Sent'), account.id, 'Trash')
    // Set only after the move, so that it meets the upload that is made for the trash.
    if ('second' in later) account.proxy.onCommand(/ APPEND /, later.second, 1)
    reactivateFailedSentCopies()
    await account.settled()
    await account.sync()
    for (const folder of ['Sent', 'Trash']) await assertSameAsServer(account, folder)
    // The mail must be in the trash once and gone from Sent, wherever the first upload had put it.
    assert.deepEqual([account.rows('Sent').length, account.rows('Trash').length], [0, 1])
  })
}

for (const refuse of ['NO [TRYCREATE] No such folder', 'NO [NOPERM] Not for you']) {
  test(`the copy of a deleted mail goes to Sent when the server says "${refuse}" of the trash`, async t => {
    const account = await addSendingAccount(world, t)
    account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
    await sendMailOrQueue(account.mail())
    await until(() => account.jobs()[0]?.status === 'failed')
    await moveTo(selection(account, 'Sent'), account.id, 'Trash')
    // Without a count this refuses each attempt to get the mail into the trash, by upload or by a
    // move from Sent, with or without quotes around the name. Uploads to Sent pass, which leaves
    // that as the only place for the copy.
    account.proxy.onCommand(/ (?:APPEND|MOVE .*) "?Trash/, { refuse })
    reactivateFailedSentCopies()
    await account.settled()
    assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
  })
}

for (const filer of ['this device', 'the server']) {
  test(`what a sent mail is marked with before its copy is there stays when ${filer} files that`, async t => {
    const account = await addSendingAccount(world, t)
    account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
    await sendMailOrQueue(account.mail())
    await until(() => account.jobs()[0]?.status === 'failed')
    // Taken while the mail has no copy on the server, so the marks below are made on the local row
    // alone.
    const [pids, uids, , , paths] = selection(account, 'Sent')
    await ask('set-flag-color-for-mails', 'orange', uids, pids, [account.id], paths, 'add')
    await ask('set-mails-as-seen-or-unseen', 'unseen', uids, account.id, 'Sent', pids)
    await applyTagsToMails(newTag(`Filed by ${filer}`), pids, [])
    // The server's copy comes in as seen and without the marks. The sync must join it to the local
    // row and not let its flags win over what the user has set.
    if (filer === 'the server') {
      await account.append('Sent', account.smtp.received[0]!.raw, ['\\Seen'])
      await account.sync()
    }
    reactivateFailedSentCopies()
    await account.settled()
    await drainQueue()
    await account.sync()
    const [copy] = await account.onServer('Sent')
    // A tag becomes a keyword with its spaces written as =20: "Filed by this device" gives
    // Filed=20by=20this=20device. Either filer has a single space, so replacing the first one is
    // enough.
    const keyword = `Filed=20by=20${filer.replace(' ', '=20')}`
    // The server sets \Recent by itself, so it is left out. That \Seen is missing is part of the
    // check: the mail was marked as unseen.
    assert.deepEqual(
      copy!.flags.difference(new Set(['\\Recent'])),
      new Set(['\\Flagged', '$MailFlagBit0', keyword]),
    )
    await assertSameAsServer(account, 'Sent')
    assert.deepEqual(tagsOf(pids[0]!), [`Filed by ${filer}`])
  })
}

test('what a sent mail is marked with in the moment when its copy comes reaches the server', async t => {
  const account = await addSendingAccount(world, t)
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  await sendMailOrQueue(account.mail())
  await until(() => account.jobs()[0]?.status === 'failed')
  const [pids, uids, , , paths] = selection(account, 'Sent')
  const { promise: turn, resolve: yieldTurn } = Promise.withResolvers<never[]>()
  // This change stays open until `yieldTurn` is called. The marks asked for next are not awaited
  // before that, so they are under way while the copy is filed.
  void changeRowFlags([], {}, () => turn)
  // Both are given the uids from before the filing, which say nothing of the copy that has come
  // since. They must reach it nonetheless.
  const marks = [
    ask('set-flag-color-for-mails', 'orange', uids, pids, [account.id], paths, 'add'),
    ask('set-mails-as-seen-or-unseen', 'unseen', uids, account.id, 'Sent', pids),
  ]
  reactivateFailedSentCopies()
  await account.settled()
  // Let go only now that the copy is on the server.
  yieldTurn([])
  await Promise.all(marks)
  await drainQueue()
  const [copy] = await account.onServer('Sent')
  assert.deepEqual(copy!.flags.difference(new Set(['\\Recent'])), new Set(['\\Flagged', '$MailFlagBit0']))
  await account.sync()
  await assertSameAsServer(account, 'Sent')
})

test('a mail that is sent before its account has listed its folders gets its copy into Sent once it has', async t => {
  const account = await addSendingAccount(world, t)
  // With no folder known there is no place to upload to.
  db.prepare('DELETE FROM mailboxes WHERE mail_account_id = ?').run(account.id)
  await recordSend(account.id)
  await processSentCopies()
  // That is no failure: the job waits and is not parked, so nobody has to retry it.
  assert.equal(account.jobs()[0]?.status, 'pending')
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a sent mail that is deleted for good before its copy is on the server does not come back', async t => {
  const account = await addSendingAccount(world, t)
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  await sendMailOrQueue(account.mail())
  await until(() => account.jobs()[0]?.status === 'failed')
  const [pids, uids] = selection(account, 'Sent')
  // Deleting the mail for good has to take its job along. Otherwise the retry below would upload
  // the mail again.
  assert.ok(await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Sent'))
  reactivateFailedSentCopies()
  await account.settled()
  assert.deepEqual(await sourcesOnServer(account, 'Sent'), [])
  assert.deepEqual(fs.readdirSync(sentPendingRoot()), [])
})

test('the copy of a mail is stored before the server gets it, so that no crash costs its files', async t => {
  const account = await addSendingAccount(world, t)
  // Makes the database refuse a job that comes without its stored file, which proves the order:
  // first the file, then the job. The trigger is dropped afterwards because the other tests use
  // the same database.
  db.exec(`CREATE TEMP TRIGGER copy_first BEFORE INSERT ON main.pending_sent_copies
    WHEN new.raw_file IS NULL BEGIN SELECT RAISE(FAIL, 'The copy is not stored yet'); END`)
  t.after(() => db.exec('DROP TRIGGER copy_first'))
  // The delay opens a gap in which the mail is on its way but not yet accepted.
  account.line.onCommand(/^DATA/, { delay: 300 }, 1)
  const attachments = [{ filename: 'plan.txt', filePath: userFile('plan.txt', 'the plan') }]
  const sending = sendMailOrQueue(account.mail({ attachments }))
  await until(() => account.line.commands.includes('DATA'))
  // Run within that gap, the clean-up must not take the stored copy for an orphan. The attachment
  // in the filed copy shows that it did not.
  cleanupOrphanedSentCopies()
  await sending
  await account.settled()
  const [copy] = await sourcesOnServer(account, 'Sent')
  assert.match(String(copy), /plan\.txt/)
})

test('a mail whose copy a quit cuts off does not leave without it', async () => {
  // The raw mail may be handed over as a promise. When that fails because its thread was ended,
  // the error must come through and the callback, which would send the mail, must not run. If it
  // ran, its assertion error would not pass `wasThreadEnded`.
  const cutOff = Promise.reject<Buffer>(new Error(THREAD_ENDED))
  await assert.rejects(
    withStoredCopy(cutOff, async () => assert.fail('It left')),
    wasThreadEnded,
  )
})

test('a copy that the disk has no room for is filed all the same', async t => {
  const account = await addSendingAccount(world, t)
  const root = sentPendingRoot()
  fs.rmSync(root, { recursive: true, force: true })
  // A file where the folder should be makes each attempt to store a copy there fail, like a full
  // disk.
  fs.writeFileSync(root, 'in the way')
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Quota exceeded' }, 1)
  await recordSend(account.id)
  await processSentCopies()
  // The job exists although its copy never reached the folder.
  assert.equal(account.jobs().length, 1)

  fs.rmSync(root)
  // This job never had a file, so the clean-up must not park it as one that has lost its file.
  cleanupOrphanedSentCopies()
  reactivateFailedSentCopies()
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a copy whose job the disk has no room for is filed once it has', async t => {
  const account = await addSendingAccount(world, t)
  const limit = db.pragma('max_page_count', { simple: true })
  // No lower limit than the pages that there are can be set.
  db.pragma('max_page_count = 1')
  // An ID of four million characters does not fit into the pages that are left, so the job cannot
  // be inserted. The sending must not fail over this.
  await recordSend(account.id, `${'long'.repeat(1_000_000)}@example.org`)
  cleanupOrphanedSentCopies()
  // No job, but one file: the clean-up has to spare it, as it is all that is left of the copy.
  assert.deepEqual([account.jobs(), fs.readdirSync(sentPendingRoot()).length], [[], 1])
  db.pragma(`max_page_count = ${limit}`)
  // Nothing is called here to bring the job back. It must come by itself once there is room.
  await until(() => account.jobs().length === 1)
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a disk that fails only as the job is committed costs no copy either', async t => {
  const account = await addSendingAccount(world, t)
  const { transaction } = db
  const failure = Object.assign(new Error('disk I/O error'), { code: 'SQLITE_IOERR_WRITE' })
  // Affects the next transaction only. The work is done within a real transaction and the error is
  // thrown at its end, so SQLite rolls back a job that seemed to be written.
  t.mock.method(db, 'transaction').mock.mockImplementationOnce(work =>
    transaction.call(db, () => {
      work()
      throw failure
    }),
  )
  await sendSMTPMail(account.mail())
  // The job has to be recorded a second time without any help from the test.
  await until(() => account.jobs().length === 1)
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a full folder parks the copies of its account after one try; one that is too big waits for the user', async t => {
  const account = await addSendingAccount(world, t)
  const parked = () => account.jobs().map(job => `${job.status}: ${job.last_error}`)
  // The two refusals are used up in this order: the first job is too big, the second meets the
  // full folder. The third must be parked without an upload, for its own would have been accepted.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [TOOBIG] Too large' }, 1)
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Quota exceeded' }, 1)
  for (const _ of [1, 2, 3]) await recordSend(account.id)
  await processSentCopies()
  const tooBig = 'failed: mail too big for sent folder'
  assert.deepEqual(parked(), [tooBig, ...Array(2).fill('failed: sent folder over quota')])

  // The automatic retry wakes the two that met the full folder. The big one stays parked until the
  // user asks for it.
  reactivateFailedSentCopies()
  await processSentCopies()
  assert.deepEqual(parked(), [tooBig])
  await sentCopyRequests['sent-sync:retry-all']()
  assert.deepEqual([parked(), (await sourcesOnServer(account, 'Sent')).length], [[], 3])
})

test('a mark that cannot be set is given up, and the copy is uploaded once', async t => {
  const account = await addSendingAccount(world, t)
  // No mail with this ID exists here, so there is nothing that could be marked as answered.
  await recordSend(account.id, 'unknown@example.org')
  await processSentCopies()
  // The upload is done, but the job stays for the flag it owes. Its next attempts must not upload
  // again.
  assert.equal(account.jobs()[0]!.last_error, 'answered flag pending')
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('a copy that cannot be read for a moment is filed later, and one that never can is told', async t => {
  const account = await addSendingAccount(world, t)
  await recordSend(account.id)
  const file = path.join(sentPendingRoot(), fs.readdirSync(sentPendingRoot())[0]!)
  fs.renameSync(file, `${file}.away`)
  // A directory under the file's name makes reading fail while the name still exists, which is a
  // different case from a missing file.
  fs.mkdirSync(file)
  const states = []
  for (let attempt = 1; attempt <= 4; attempt++) {
    await processSentCopies()
    states.push(account.jobs()[0]?.status)
    // Skips the wait between attempts, so that each run finds the job due.
    db.exec('UPDATE pending_sent_copies SET next_attempt_at = 0')
  }
  fs.rmdirSync(file)
  fs.renameSync(`${file}.away`, file)
  // Three failures are borne, the fourth parks the job. The file is back by then, but only the
  // user's retry takes it up.
  assert.deepEqual(states, ['pending', 'pending', 'pending', 'failed'])
  await sentCopyRequests['sent-sync:retry-all']()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

test('the clean-up removes files without a job and parks a job without its file', async t => {
  const account = await addSendingAccount(world, t)
  await recordSend(account.id)
  // Read while there is one file alone, so it surely belongs to the first job.
  const [lost] = fs.readdirSync(sentPendingRoot())
  await recordSend(account.id)
  // One renaming makes both cases: a job whose file is gone, and a file that no job names.
  fs.renameSync(path.join(sentPendingRoot(), lost!), path.join(sentPendingRoot(), 'stray.eml'))
  cleanupOrphanedSentCopies()
  assert.deepEqual(
    account.jobs().map(job => job.last_error),
    ['raw file missing', null],
  )
  assert.equal(fs.readdirSync(sentPendingRoot()).length, 1)
  // Neither job is filed in this test, so the rows are removed before others see them.
  db.prepare('DELETE FROM pending_sent_copies').run()
})

test('a folder is removed only once no message is compiled from its files', async () => {
  const file = userFile('held.pdf', 'held')
  const compile = Promise.withResolvers()
  holdSentCopySources([file], compile.promise)
  removeFolderWhenReleased(path.dirname(file), 'failed:')
  // Nothing holds this path, so the wait ends at once. Sharing its beginning with a held file must
  // not matter.
  await whenSentCopySourcesReleased([`${file}.bak`])
  assert.ok(fs.existsSync(file))
  compile.reject(new Error('A failure releases them too'))
  // The removal waits for the same release as this line does. One more turn of the event loop lets
  // it go first.
  await whenSentCopySourcesReleased([file]).then(() => new Promise(setImmediate))
  assert.ok(!fs.existsSync(file))
  const store = path.dirname(path.dirname(file))
  // The folder is gone from its place before the store is tidy: entries that begin with "0-" may
  // stay a little longer, and the test waits for them to go.
  await until(() => !fs.readdirSync(store).some(name => name.startsWith('0-')))
})

/*
 * Runs the sync of labels, flags and archived mails against test servers and compares the local
 * rows, tags and poll cursor with what the server holds. One mail world and one Gmail server serve
 * nearly the whole run, and what a test delivers stays there for the tests after it, so their
 * order matters and rows are picked by subject or pid. Some tests go live and wait for the
 * monitor's work. Others call a single pass with a watch made by hand, whose signal is not
 * aborted, and can check the result as soon as it returns.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { resolveArchiveTarget } from '#main/actions/move/roleTargets.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { saveSentMailLocally } from '#main/folders/localSentCopy.ts'
import {
  forgetAllMailPath,
  knownAllMailPath,
  movesOutOfAllMailByCopy,
} from '#main/localCopy/folders/AllMailPath.ts'
import { loadAllMailPollCursor, rewindAllMailPoll } from '#main/localCopy/folders/AllMailPollCursor.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import { setTagOnMail } from '#main/tags/changes/userTagChanges.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import { RECENT_TAG_WRITE_MS } from '#main/tags/keywords/RecentTagWrites.ts'
import { ask, selection } from '#test/mailWorldActions.ts'
import { ALL_MAIL, startGmail } from '#test/servers/gmail.ts'
import { addGmailAccount, assertSameAsServer, startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { newTag, tagsOf as tagsOfRow } from '#test/tagging.ts'
import { followMissedDeletions } from '../events/changeEvents.ts'
import { runAllMailPollPass } from './AllMailPoll.ts'
import { recheckHeldBackInAllMail } from './AllMailRecheck.ts'

const [world, gmail] = await Promise.all([startMailWorld(), startGmail()])
after(async () => {
  await world.close()
  await gmail.stop()
})

/**
 * Looks tags up by Message-ID and not by row. The names are sorted before they are joined, so two
 * tags would read 'Family,Work' in whatever order they were set.
 */
const tagsOf = (messageId: string) =>
  db
    .prepare('SELECT name FROM mail_tag_metadata JOIN tags ON id = tag_id WHERE identity = ? ORDER BY name')
    .pluck()
    .all(messageId)
    .join()

test('labels arrive as tags, and follow what is changed on the web', async () => {
  const labelled = gmail.deliver(testMail({ subject: 'Labelled' }), ['Work', '\\Important'])
  gmail.deliver(testMail({ subject: 'Answer' }), [], '[Gmail]/Sent Mail')
  const account = await addGmailAccount(world, gmail)
  const system = ['Sent Mail', 'Drafts', 'Starred', 'All Mail', 'Spam', 'Trash']
  assert.deepEqual(
    findAllForMailAccount(account.id).map(({ path }) => path),
    ['INBOX', ...system.map(name => `[Gmail]/${name}`)],
  )
  await assertSameAsServer(account, '[Gmail]/Sent Mail')
  const { message_id: messageId } = account.rows('INBOX')[0]!
  // The mail was delivered with \Important as well, which must not become a tag.
  assert.equal(tagsOf(messageId), 'Work')

  // Changed before the account goes live, so no connection is there to report it. The new set
  // replaces the old one: 'Work' has to go, or the result would be 'Family,Work'.
  labelled.setLabels(['Family'])
  await account.goLive()
  await until(() => tagsOf(messageId) === 'Family')
  gmail.deliver(testMail({ subject: 'New' }), ['Work'])
  const arrived = await until(() => account.rows('INBOX')[1])
  await until(() => tagsOf(arrived.message_id) === 'Work')
  await assertSameAsServer(account, 'INBOX')
  // Each mail so far has its row in another folder, and the pass applies labels to that row
  // instead of storing the message a second time under All Mail.
  assert.deepEqual(account.rows(ALL_MAIL), [])

  // As after a restart without a network.
  forgetAllMailPath(account.id)
  assert.equal(knownAllMailPath(db, account.id), ALL_MAIL)
  // In Gmail a mail that is put into INBOX stays in All Mail, so that move is a copy, while one to
  // Trash takes it out.
  const byCopy = (target: string) => movesOutOfAllMailByCopy(db, account.id, ALL_MAIL, target, true)
  assert.deepEqual([byCopy('INBOX'), byCopy('[Gmail]/Trash')], [true, false])
  db.prepare('DELETE FROM mailbox_state WHERE mail_account_id = ?').run(account.id)
  assert.equal(byCopy('INBOX'), true, 'as long as nobody has told its path')
})

test('a label that is called "Archive" is no archive folder, which would give it to every archived mail', async () => {
  const account = await world.addAccount({ own: gmail.login })
  await (await account.other()).mailboxCreate('Projects/Archive')
  await account.sync()
  assert.deepEqual(account.rows('Projects/Archive'), [])
  assert.deepEqual(await resolveArchiveTarget(account.id), { path: ALL_MAIL, gmailAllMail: true })
})

test('archived mails follow All Mail, which Gmail renames with the language of the account', async () => {
  gmail.deliver(testMail(), [], ALL_MAIL)
  const account = await addGmailAccount(world, gmail)
  const { pid } = account.rows(ALL_MAIL)[0]!
  const old = '[Google Mail]/Alle Nachrichten'
  const names = { old: account.mailboxId(old), now: account.mailboxId(ALL_MAIL), path: old }
  // Puts the account back to the time before the renaming. The mailbox id is made from the path,
  // so all three tables have to change together, or the rows would point to a folder that no
  // longer exists.
  for (const change of [
    'mails SET mailbox_id = @old WHERE mailbox_id = @now',
    'mailboxes SET id = @old, path = @path WHERE id = @now',
    'mailbox_state SET id = @old, mailbox_path = @path WHERE id = @now',
  ])
    db.prepare(`UPDATE ${change}`).run(names)
  await account.sync()
  // The same pid shows that the row was carried over. A row that was deleted and fetched again
  // would have a new one.
  assert.deepEqual([account.rows(ALL_MAIL)[0]?.pid, account.rows(old)], [pid, []])
})

test('no label is taken for All Mail, whatever its name, when that is hidden from mail programs', async () => {
  const account = await addGmailAccount(world, gmail)
  // Nothing is delivered here: this is the mail that the test before left in All Mail.
  const [archived] = account.rows(ALL_MAIL)
  await (await account.other()).mailboxCreate('All Mailing lists')
  // The pattern ends right after "All Mail", so the answer for the folder itself is replaced while
  // "All Mailing lists" is still listed.
  account.proxy.onAnswer(/LIST .*All Mail"?$/, { edit: () => '* OK Hidden' })
  await account.sync()
  assert.equal(account.rows(ALL_MAIL)[0]?.pid, archived!.pid)
  assert.equal(await resolveArchiveTarget(account.id), undefined)
})

test('an archived mail that was deleted elsewhere while nobody watched goes here, too', async () => {
  for (const _ of Array(100)) gmail.deliver(testMail({ subject: 'Gone' }), [], ALL_MAIL)
  const account = await addGmailAccount(world, gmail)
  const [kept, gone] = account.rows(ALL_MAIL)
  db.prepare(`UPDATE mails SET pgp_status = 'decrypted' WHERE pid = ?`).run(gone!.pid)
  // Deleted before goLive, so no connection hears of it. The monitor has to find the loss by
  // itself when it begins, which is what followMissedDeletions is for.
  await (await account.other(ALL_MAIL)).messageDelete({ header: { subject: 'Gone' } })
  await account.goLive()
  await until(() => account.rows(ALL_MAIL).length === 1)
  assert.equal(account.rows(ALL_MAIL)[0]!.pid, kept!.pid)
})

test('what Gmail no longer shows in a folder whose size the user has limited stays here', async t => {
  // A server of its own, because the test depends on the exact number of messages in All Mail.
  const limited = await startGmail()
  t.after(limited.stop)
  for (const _ of Array(1_050)) limited.deliver(testMail(), [], ALL_MAIL)
  const account = await addGmailAccount(world, limited)
  const client = await account.other(ALL_MAIL)
  const watch = { client, accountId: account.id, path: ALL_MAIL, signal: new AbortController().signal }
  // 1,050 less 50 leaves exactly 1,000, which looks like a size limit and not like deletions, so
  // all rows stay. One more leaves 999, which can't be the limit, and then all 51 missing mails
  // go.
  await client.messageDelete('1:50')
  await followMissedDeletions(watch)
  assert.equal(account.rows(ALL_MAIL).length, 1_050)
  await client.messageDelete('1')
  await followMissedDeletions(watch)
  assert.equal(account.rows(ALL_MAIL).length, 999)
})

test('what is changed on a mail stays off another one with its Message-ID', async () => {
  const headers = { 'Message-ID': '<scan@example.org>' }
  const [, second] = ['First scan', 'Second scan'].map(subject =>
    gmail.deliver(testMail({ subject, headers }), ['Work']),
  )
  const account = await addGmailAccount(world, gmail)
  second!.setLabels(['Family'])
  const client = await account.other(ALL_MAIL)
  // '*' is the newest message, here the second scan. The first one must stay unseen.
  await client.messageFlagsAdd('*', ['\\Seen'])
  const watch = { client, accountId: account.id, path: ALL_MAIL, signal: new AbortController().signal }
  // Without a MODSEQ the pass uses no cursor and reads the newest window of All Mail.
  await runAllMailPollPass(watch, undefined)
  const scans = account.rows('INBOX').filter(({ subject }) => subject.endsWith('scan'))
  // Tags are read by pid here, as the Message-ID can't tell the two scans apart.
  assert.deepEqual(
    scans.map(({ pid, flags }) => [...tagsOfRow(pid), flags.has('seen')]),
    [
      ['Work', false],
      ['Family', true],
    ],
  )
})

test('what the user marks a mail with that he has just sent outlives a look at All Mail', async t => {
  const account = await addGmailAccount(world, gmail)
  const path = '[Gmail]/Sent Mail'
  const mail = { mail_account_id: account.id, message_id: 'offer@example.org', subject: 'Offer' }
  const { pid } = (await saveSentMailLocally(mail))!
  await setTagOnMail(pid, newTag('Waiting'), true)
  await ask('set-flag-color-for-mails', 'orange', [0], [pid], [account.id], [path], 'add')
  // The server's copy comes without flag or label. Taken literally, it would clear both marks of
  // the local row.
  gmail.deliver(
    testMail({ subject: mail.subject, headers: { 'Message-ID': `<${mail.message_id}>` } }),
    [],
    path,
  )
  const client = await account.other(ALL_MAIL)
  const watch = { client, accountId: account.id, path: ALL_MAIL, signal: new AbortController().signal }
  // Twice the span in which a tag write counts as recent, so the marks have to last without that
  // protection. Only Date.now is moved; the pass takes its askedAt from performance.now.
  const later = Date.now() + 2 * RECENT_TAG_WRITE_MS
  const clock = t.mock.method(Date, 'now', () => later)
  await runAllMailPollPass(watch, undefined)
  clock.mock.restore()
  await account.sync()
  const sent = account.rows(path).find(row => row.pid === pid)!
  // A UID above 0 on the same pid means that the local row has taken over the server's copy.
  assert.deepEqual([sent.uid > 0, sent.flags.has('flagged'), tagsOfRow(pid)], [true, true, ['Waiting']])
})

for (const look of ['first', 'second']) {
  test(`a mail that the user marks while the answer to the ${look} look is worked off keeps its mark`, async t => {
    const account = await world.addAccount()
    const mail = testMail()
    for (const path of ['INBOX', 'Archive']) await account.append(path, mail)
    await account.sync()
    // With the Archive row gone, the message that is read there can only be matched to the row in
    // INBOX.
    db.prepare('DELETE FROM mails WHERE mailbox_id = ?').run(account.mailboxId('Archive'))
    const client = await account.other('Archive')
    // Bound before the mock takes its place, or the mock would call itself.
    const fetch = client.fetch.bind(client)
    const marking = t.mock.method(client, 'fetch', async function* (...query: Parameters<typeof fetch>) {
      // The message has already been read as unseen when the user marks the mail, and only then is
      // it handed on. The pass gets an answer that is older than the mark but was asked for before
      // it, which askedAt lets it notice.
      for await (const message of fetch(...query)) {
        const [pids, uids] = selection(account, 'INBOX')
        await ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'INBOX', pids)
        yield message
      }
    })
    const watch = { client, accountId: account.id, path: 'Archive', signal: new AbortController().signal }
    if (look === 'first') await runAllMailPollPass(watch, undefined)
    else {
      const copy = { accountId: account.id, mailboxId: account.mailboxId('INBOX') }
      // Leaves the note that the recheck claims; without one it would fetch nothing.
      requestRefetch(account.rows('INBOX')[0]!.pid, copy)
      await recheckHeldBackInAllMail(client, account.id)
    }
    // Makes sure that the marking took place, also in the second look, which calls fetchAll and
    // not fetch.
    assert.equal(marking.mock.callCount(), 1)
    assert.ok(account.rows('INBOX')[0]!.flags.has('seen'))
  })
}

test('with CONDSTORE the poll asks only for what changed since its cursor', async () => {
  const account = await world.addAccount()
  const mail = testMail()
  await account.append('INBOX', mail)
  await account.sync()
  // Archive stands for All Mail.
  await account.append('Archive', mail)
  const client = await account.other('Archive')
  const watch = { client, accountId: account.id, path: 'Archive', signal: new AbortController().signal }
  const selectModseq = client.mailbox ? client.mailbox.highestModseq : undefined
  await runAllMailPollPass(watch, selectModseq)
  // The first pass finds no cursor, reads a window and stores the MODSEQ of the SELECT, so that
  // changes made during the pass are read by the next one.
  assert.equal(loadAllMailPollCursor(account.id)?.modseq, selectModseq)

  await client.messageFlagsAdd('1', ['\\Seen'])
  await runAllMailPollPass(watch, selectModseq)
  assert.ok(account.rows('INBOX')[0]!.flags.has('seen'))
  const moved = loadAllMailPollCursor(account.id)!.modseq
  assert.ok(moved > selectModseq!)
  // Nothing has changed since the cursor, so a pass that sees no message ends with a highest
  // MODSEQ of 0. The cursor must not follow it down.
  await runAllMailPollPass(watch, selectModseq)
  assert.equal(loadAllMailPollCursor(account.id)!.modseq, moved)

  // Only the local flags are emptied. The server's MODSEQ stays as it is, so without the rewind a
  // pass would not see the message again.
  db.prepare(`UPDATE mails SET flags = '[]' WHERE mail_account_id = ?`).run(account.id)
  rewindAllMailPoll(account.id)
  await runAllMailPollPass(watch, selectModseq)
  assert.ok(account.rows('INBOX')[0]!.flags.has('seen'), 'what did not change is read again')
  // The rewound pass still has to ask by MODSEQ: one that fell back to a window would store
  // selectModseq, which is lower than this.
  assert.equal(loadAllMailPollCursor(account.id)!.modseq, moved)
})

/*
 * Drives whole syncs against a mail server shared by all these tests and checks when mails with
 * one Message-ID count as one mail or as two. The outcome is read from what hangs off an identity:
 * a tag or note is put on one row, and the tests then look at which rows show it. Each test adds
 * accounts of its own, since the ids under which mails are stored are looked up per account, so
 * the Message-ID that most of them reuse does not clash. Mails are appended or moved on the
 * server, and a sync has to follow before the rows are read.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { copyMessageToMailbox } from '#main/actions/copy/copyMail.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { setTagOnMail } from '#main/tags/changes/userTagChanges.ts'
import { getNoteForPid, setNoteForMail } from '#main/triage/NoteDAO.ts'
import { moveTo, selection } from '#test/mailWorldActions.ts'
import { storeFolder } from '#test/storedFolder.ts'
import { startMailWorld, type TestAccount, testMail } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf, whileOffline } from '#test/tagging.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Gives one string per row, such as 'second:Tag 0' for a tagged mail and plain 'first' for one
 * without tags, so one comparison shows both the mails and their tags.
 */
const tagged = (account: TestAccount, path: string) =>
  account.rows(path).map(({ pid, subject }) => [subject, ...tagsOf(pid)].join(':'))

test('two mails that share a Message-ID stay two, whatever the id is made of', async () => {
  // The brackets and quotes must survive the JSON in which storedIdsFor hands ids to SQLite, and
  // the fourth id is 10,002 characters long. The last one imitates the app's own suffix:
  // messageIdOf turns its '__dup_uid1' into '__-dup_uid1', which stripDupUidSuffix leaves alone.
  const ids = ['same@x', '[1]@x', '{"a":"b"}@x', `${'long'.repeat(2500)}@x`, 'same@x__dup_uid1']
  for (const id of ids) {
    const account = await world.addAccount()
    const headers = { 'Message-ID': `<${id}>` }
    for (const subject of ['first', 'second']) await account.append('INBOX', testMail({ subject, headers }))
    await account.sync()
    // The tag goes on the second mail alone, so it would show on 'first' as well if both had one
    // identity.
    await setTagOnMail(account.rows('INBOX')[1]!.pid, newTag(`Tag ${ids.indexOf(id)}`), true)
    const tag = `Tag ${ids.indexOf(id)}`
    assert.deepEqual(tagged(account, 'INBOX'), ['first', `second:${tag}`])
    const marked = (await account.onServer('INBOX')).map(({ flags }) =>
      [...flags].some(flag => /^Tag/.test(flag)),
    )
    assert.deepEqual(marked, [false, true])

    // Moved by another program, alone and then after the other.
    await (await account.other('INBOX')).messageMove('2', 'Archive')
    // The sync between the two moves matters: the tagged mail has to be recognised in Archive
    // while its namesake is still in INBOX. The one left behind is then number 1 there, hence the
    // '1' in the next move.
    await account.sync()
    assert.deepEqual([tagged(account, 'INBOX'), tagged(account, 'Archive')], [['first'], [`second:${tag}`]])
    await (await account.other('INBOX')).messageMove('1', 'Archive')
    await account.sync()
    assert.deepEqual(tagged(account, 'Archive').sort(), ['first', `second:${tag}`])
    // A new UIDVALIDITY makes the stored uids of the folder void, so its mails must be matched to
    // their tags again without them. The second sync shows that the result also lasts.
    await (await world.server()).setUidValidity(account.user, 'Archive', 77)
    await account.sync()
    await account.sync()
    assert.deepEqual(tagged(account, 'Archive').sort(), ['first', `second:${tag}`])
  }
})

const BOTH = { 'Message-ID': '<both@x>' }

// The list's sender is among the recipients of the direct mail, and its text begins with the whole
// direct text and is longer. These are the things isCopyOfList asks for, next to only one of the
// two being a newsletter.
test('what comes directly and through a list is one mail, whichever is first', async () => {
  const to = { ...BOTH, To: 'alice@example.test, walks@lists.x' }
  const direct = testMail({ subject: 'Plan', body: 'We meet at noon.', headers: to })
  const headers = { ...BOTH, From: 'Bob via walks <walks@lists.x>', 'List-Id': '<walks.lists.x>' }
  const body = 'We meet at noon.\r\n____\r\nwalks mailing list'
  const listed = testMail({ subject: '[walks] Plan', body, headers })
  for (const mails of [
    [direct, listed],
    [listed, direct],
  ]) {
    const account = await world.addAccount()
    await account.sync()
    // A sync follows each append because storedIdsFor compares a new mail with rows that are
    // already stored. The outer loop runs both orders, as either mail may be the one that is there
    // first.
    for (const mail of mails) {
      await account.append('INBOX', mail)
      await account.sync()
    }
    const tag = `Walk ${mails.indexOf(direct)}`
    await setTagOnMail(account.rows('INBOX')[0]!.pid, newTag(tag), true)
    assert.deepEqual(tagged(account, 'INBOX').sort(), [`Plan:${tag}`, `[walks] Plan:${tag}`])
    // The set drops equal thread ids, so nothing may be left in others when both rows are in one
    // thread.
    const [thread, ...others] = new Set(account.rows('INBOX').map(row => row.thread_id))
    assert.ok(thread && others.length === 0, 'they are one conversation')
  }
})

// The forged mail repeats the text and adds to it, so neither its preview nor its size gives it
// away. What does is its sender, who is in none of From, To and Cc of the first mail. Equal
// subjects do no harm, since namesakeIdOf also takes in the size.
test('a stranger who knows the id and the text of a mail cannot pass for the list that it went to', async () => {
  const account = await world.addAccount()
  await account.sync()
  const body = 'Please pay to the account that you know.'
  const forged = { ...BOTH, From: 'mallory@evil.example', 'List-Id': '<walks.lists.x>' }
  for (const mail of [
    testMail({ subject: 'Bill', body, headers: { ...BOTH, To: 'walks@lists.x' } }),
    testMail({ subject: 'Bill', body: `${body}\r\nIt has changed.`, headers: forged }),
  ]) {
    await account.append('INBOX', mail)
    await account.sync()
  }
  await setTagOnMail(account.rows('INBOX')[0]!.pid, newTag('Checked'), true)
  assert.deepEqual(tagged(account, 'INBOX').sort(), ['Bill', 'Bill:Checked'])
})

test('a mail whose files a list has taken away does not stand for the whole one', async () => {
  const account = await world.addAccount()
  await account.sync()
  // The file adds 500 characters, which makes the list's copy the smaller one. isCopyOfList
  // accepts no listed mail that is smaller than the direct one.
  const file = ['Content-Type: application/pdf; name=plan.pdf', '', 'The plan. '.repeat(50)]
  const whole = testMail({
    subject: 'Plan',
    body: ['--b', '', 'See the plan.', '--b', ...file, '--b--'].join('\r\n'),
    headers: { ...BOTH, 'Content-Type': 'multipart/mixed; boundary=b' },
  })
  const body = 'See the plan.\r\nA file was taken away.'
  const listed = testMail({ subject: 'Plan', body, headers: { ...BOTH, 'List-Id': '<walks.lists.x>' } })
  for (const mail of [whole, listed]) {
    await account.append('INBOX', mail)
    await account.sync()
  }
  await setTagOnMail(account.rows('INBOX')[0]!.pid, newTag('Whole'), true)
  assert.deepEqual(tagged(account, 'INBOX').sort(), ['Plan', 'Plan:Whole'])
})

test('two mails of two accounts that share a Message-ID stay two in any account that takes both', async () => {
  const local = ensureLocalMailboxPath(['Taken'])
  assert.ok(local.ok)
  const [online, offline] = [await world.addAccount(), await world.addAccount()]
  // Three ways to take the mails in: a local folder, an account on the server, and one that gets
  // them while offline.
  const takers = [
    { accountId: local.accountId, path: local.path },
    { accountId: online.id, path: 'Archive' },
    { accountId: offline.id, path: 'Archive' },
  ]
  for (const [index, taker] of takers.entries()) {
    // Each sender holds just one of the two mails, so they first meet in the account that takes
    // them.
    const senders = [await world.addAccount(), await world.addAccount()]
    const tag = newTag(`Second ${index}`)
    for (const [place, sender] of senders.entries()) {
      await sender.append('INBOX', testMail({ subject: ['first', 'the second'][place], headers: BOTH }))
      await sender.sync()
      // Both mails get a note but only the second a tag, so a mix-up shows in either direction.
      setNoteForMail(sender.rows('INBOX')[0]!.pid, ['one', 'two'][place])
    }
    await setTagOnMail(senders[1]!.rows('INBOX')[0]!.pid, tag, true)
    const moveAll = async () => {
      for (const sender of senders)
        assert.equal(await moveTo(selection(sender, 'INBOX'), taker.accountId, taker.path), true)
    }
    const folder = formatMailboxId(taker.path, taker.accountId)
    // Ordered by pid, which puts the mail that was moved first on top. Each entry is the subject,
    // the note and then the tags.
    const held = () =>
      db
        .prepare<[string], { pid: number; subject: string }>(
          'SELECT pid, subject FROM mails WHERE mailbox_id = ? ORDER BY pid',
        )
        .all(folder)
        .map(({ pid, subject }) => [subject, getNoteForPid(pid)?.note, ...tagsOf(pid)])
    const both = [
      ['first', 'one'],
      ['the second', 'two', `Second ${index}`],
    ]
    await (taker.accountId === offline.id ? whileOffline(moveAll) : moveAll())
    // Checked right after the move, and again once the queue is empty and both accounts have
    // synced, since what comes back from the server must not merge or swap the two.
    assert.deepEqual(held(), both)
    await drainQueue()
    for (const account of [online, offline]) await account.sync()
    assert.deepEqual(held(), both)
  }
})

test('a note waits for the very mail that has gone, not for another one with its Message-ID', async () => {
  const account = await world.addAccount()
  const mail = testMail({ subject: 'first', headers: BOTH })
  await account.append('INBOX', mail)
  await account.sync()
  setNoteForMail(account.rows('INBOX')[0]!.pid, 'Pay it')
  // The time of receipt is read before the mail is deleted. takesOwnNameAfter knows a returning
  // mail by its size and this time, so the later append has to carry the same one.
  const [received] = await (await account.other('INBOX')).fetchAll('1', { internalDate: true })
  await (await account.other('INBOX')).messageDelete('1')
  await account.sync()
  // No row has the Message-ID any more, but the note still hangs off it. The stranger differs in
  // size from the mail that left, so it is stored under a name of its own and the note stays free.
  await account.append('INBOX', testMail({ subject: 'stranger', headers: BOTH }))
  await account.sync()
  await (await account.other()).append('Archive', mail, [], received!.internalDate as Date)
  await account.sync()
  const notes = ['INBOX', 'Archive'].map(path => getNoteForPid(account.rows(path)[0]!.pid)?.note)
  assert.deepEqual(notes, [undefined, 'Pay it'])
})

test('another mail with a known Message-ID comes with the tags that the server has on it', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'first', headers: BOTH }))
  await account.sync()
  // Only makes the tag. That 'second' shows it can come from nothing but the '$Marked' flag on the
  // server.
  newTag('Marked')
  await account.append('INBOX', testMail({ subject: 'second', headers: BOTH }), ['$Marked'])
  await storeFolder(account, 'INBOX')
  assert.deepEqual(tagged(account, 'INBOX'), ['first', 'second:Marked'])
})

test('a copy shows the tags of its own mail, not those of another with its Message-ID', async () => {
  const account = await world.addAccount()
  for (const subject of ['first', 'second'])
    await account.append('INBOX', testMail({ subject, headers: BOTH }))
  await account.sync()
  const mails = account.rows('INBOX')
  await setTagOnMail(mails[1]!.pid, newTag('Copied'), true)
  // Both mails go to the same folder, so Archive ends up with the same clash of ids as INBOX and
  // must show the same tags.
  for (const { pid, uid } of mails) {
    const item = { mailPid: pid, mailUid: uid, mail_account_id: account.id, current_mailbox_path: 'INBOX' }
    assert.ok((await copyMessageToMailbox(item, account.id, 'Archive')).success)
  }
  await account.sync()
  for (const path of ['INBOX', 'Archive'])
    assert.deepEqual(tagged(account, path).sort(), ['first', 'second:Copied'])
})

// Without a real Message-ID resolveMailIdentity gives null, so there is nothing a tag could hang
// off. The server must not get a flag either.
test('a mail without a Message-ID is refused a tag, and the user is told', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ headers: { 'Message-ID': null } }))
  await account.sync()
  const [mail] = account.rows('INBOX')
  assert.equal(await setTagOnMail(mail!.pid, newTag('Nowhere'), true), false)
  assert.deepEqual((await account.onServer('INBOX'))[0]!.flags.size, 0)
  // The latest toast is taken, because the tests share one world and earlier ones may have sent
  // some.
  assert.match(world.sent('show-toast').at(-1)!.message!, /without a message ID/)
})

/*
 * Checks that read state, flag colours, answered marks and tags end up alike in the database rows
 * and on a test mail server, also when things go wrong on the way. The tests share one mail world,
 * and each asks it for an account of its own. A change is sent through `ask` or directly, and
 * disturbed by the account's proxy, by a second client or by going offline; processQueue then
 * sends what was queued. A proxy rule has to be set before the change it is meant to hit.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { recalculateMailboxCountersFromDB } from '#main/localCopy/folders/mailboxCounters.ts'
import { RELEASE_UID } from '#main/localCopy/folders/releasedUids.ts'
import { markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { forgetFolderSynced } from '#main/sync/FolderSyncStamps.ts'
import { applyTagsToMails } from '#main/tags/changes/userTagChanges.ts'
import { accountWithMails, ask, goOffline, moveTo, queuedActions, selection } from '#test/mailWorldActions.ts'
import { eventually } from '#test/pages/hands.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import type { TestAccount } from '#test/syncedAccount.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'
import { newTag } from '#test/tagging.ts'
import { markByMessageId } from './answeredMarks.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Gives one string for each mail, with its flags sorted so that their order on the server does not
 * matter; an unflagged mail gives ''. `\Recent` is dropped because the server sets it by itself
 * and no client can change it.
 */
const serverFlags = async (account: TestAccount) =>
  (await account.onServer('INBOX')).map(({ flags }) =>
    [...flags]
      .filter(flag => flag !== '\\Recent')
      .sort()
      .join(' '),
  )
/**
 * Rows spell flags in lower case and without the backslash, so `\Seen` on the server is compared
 * with "seen" here.
 */
const rowFlags = (account: TestAccount) =>
  account.rows('INBOX').map(({ flags }) => [...flags].sort().join(' '))

function mark(account: TestAccount, state: 'seen' | 'unseen', subjects?: string) {
  const [pids, uids] = selection(account, 'INBOX', subjects)
  return ask('set-mails-as-seen-or-unseen', state, uids, account.id, 'INBOX', pids)
}

function flag(account: TestAccount, color: string) {
  const [pids, uids, , , paths] = selection(account, 'INBOX')
  return ask(
    'set-flag-color-for-mails',
    color,
    uids,
    pids,
    pids.map(() => account.id),
    paths,
    'add',
  )
}

test('the read state reaches rows, counters and server; over a bad line the last change wins', async () => {
  const account = await accountWithMails(world, 'a b')
  assert.equal(await mark(account, 'seen', 'a'), true)
  assert.deepEqual(
    [rowFlags(account), await serverFlags(account)],
    [
      ['seen', ''],
      ['\\Seen', ''],
    ],
  )
  // Two unread mails, one of them now read, leave 1.
  assert.equal(findFolder(account.mailboxId('INBOX'))?.amount_unseen, 1)

  // The next UID STORE loses its connection, so marking the whole folder ends up as one action in
  // the queue. The later "unseen" for b has to win over it, while a stays read.
  account.proxy.onCommand(/ UID STORE /, { cut: 'before' }, 1)
  assert.equal(await ask('mark-all-as-read-in-mailbox', account.id, 'INBOX'), true)
  assert.equal(queuedActions(account).length, 1)
  assert.equal(await mark(account, 'unseen', 'b'), true)
  await processQueue()
  assert.deepEqual(await serverFlags(account), ['\\Seen', ''])
})

/** Returns while the server has yet to hear of the change. */
async function begin(account: TestAccount, change: () => Promise<boolean>) {
  // Only commands after this point count, otherwise the STORE of an earlier change would pass for
  // this one.
  const said = account.proxy.commands.length
  const ended = change()
  const isOnItsWay = () => account.proxy.commands.slice(said).some(line => line.includes(' UID STORE '))
  await eventually(isOnItsWay, 'the change is on its way')
  // Wrapped in an object, because an async function that returned the promise itself would make
  // its caller wait for the end of the change.
  return { ended }
}

test('a mail that has left the folder keeps none of the others from being marked, and leaves the list', async () => {
  const account = await accountWithMails(world, 'a b')
  // Taken before the move, so for a these are the pid and uid of a place that it has left by the
  // time they are used.
  const [pids, uids] = selection(account, 'INBOX')
  await moveTo(selection(account, 'INBOX', 'a'), account.id, 'Archive')
  // The move above may have been announced too, so only events after this point are looked at.
  const told = world.sent('mail-moved').length
  assert.equal(await ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'INBOX', pids), false)
  assert.deepEqual([rowFlags(account), await serverFlags(account)], [['seen'], ['\\Seen']])
  assert.ok(!account.rows('Archive')[0]!.flags.has('seen'))
  assert.deepEqual(
    world.sent('mail-moved').flatMap(({ moves }, at) => (at < told ? [] : moves.map(move => move.mailPid))),
    selection(account, 'Archive')[0],
  )
})

test('the last word on a mail counts, whether the server answers the one before late or never', async () => {
  const account = await accountWithMails(world, 'a')
  // Two kinds of trouble times two kinds of change make four rounds on the same mail. Each ends
  // without any flag, which is also what the next one starts from.
  for (const isLost of [false, true]) {
    for (const say of [
      (isOn: boolean) => mark(account, isOn ? 'seen' : 'unseen'),
      (isOn: boolean) => flag(account, isOn ? 'red' : 'none'),
    ]) {
      // Half a second is an answer that comes late. 600,000 ms are ten minutes, far longer than
      // the test waits, so the connection is cut by hand below.
      account.proxy.onCommand(/ UID STORE /, { delay: isLost ? 600_000 : 500 }, 1)
      const first = await begin(account, () => say(true))
      assert.equal(await say(false), true)
      if (isLost) account.proxy.cut()
      await first.ended
      await processQueue()
      assert.deepEqual([rowFlags(account), await serverFlags(account)], [[''], ['']])
    }
  }
})

test('the last word on the read state also counts for a mail that another device moves meanwhile', async () => {
  const account = await accountWithMails(world, 'a')
  account.proxy.onCommand(/ UID STORE /, { delay: 500 }, 1)
  const first = await begin(account, () => mark(account, 'seen'))
  await (await account.other('INBOX')).messageMove('1:*', 'Archive')
  await mark(account, 'unseen')
  await first.ended
  // Queue and sync take turns, since a sync can bring the mail's new place that an action left
  // over from the first round needs.
  for (let round = 0; round < 2; round++) {
    await processQueue()
    await account.sync()
  }
  assert.deepEqual(queuedActions(account), [])
  const [mail] = await account.onServer('Archive')
  assert.ok(!mail!.flags.has('\\Seen') && !account.rows('Archive')[0]!.flags.has('seen'))
})

test('marks follow a mail that has its new row already when the server answers, or still its old one', async () => {
  const account = await accountWithMails(world, 'a b')
  account.proxy.onCommand(/ UID STORE /, { delay: 1_000 }, 1)
  const first = await begin(account, () => mark(account, 'seen', 'a'))
  const other = await account.other('INBOX')
  await other.messageMove('1:*', 'Archive')
  await other.mailboxClose()
  // Which sees the new places first.
  forgetFolderSynced(account.mailboxId('Archive'))
  await account.sync({ folders: ['Archive'] })
  // The first STORE is still delayed here. Mail b is marked through its old row in INBOX, while a
  // gets its colour through its new row in Archive.
  await mark(account, 'seen', 'b')
  const [pids, uids] = selection(account, 'Archive', 'a')
  await ask('set-flag-color-for-mails', 'red', uids, pids, [account.id], ['Archive'], 'add')
  await first.ended
  // One run may not be enough, so the queue is run again until nothing is left in it.
  await eventually(async () => {
    await processQueue()
    return queuedActions(account).length === 0
  }, 'the marks have found their mails')
  const flags = (await account.onServer('Archive')).map(mail => [
    mail.flags.has('\\Seen'),
    mail.flags.has('\\Flagged'),
  ])
  // Mail a carries both the delayed read mark and the colour, b only the read mark.
  assert.deepEqual(flags, [
    [true, true],
    [true, false],
  ])
})

test('marks and tags on a mail whose folder is being matched with its new uids reach the server', async () => {
  const account = await accountWithMails(world, 'a')
  const inbox = account.mailboxId('INBOX')
  // As the windows still have them.
  const [pids, uids] = selection(account, 'INBOX')
  // The keys are the names under which the server shows each mark, and are looked up there below.
  const marks = {
    '\\Seen': () => ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'INBOX', pids),
    '\\Flagged': () => ask('set-flag-color-for-mails', 'red', uids, pids, [account.id], ['INBOX'], 'add'),
    Rent: () => applyTagsToMails(newTag('Rent'), pids, []),
  }
  for (const [name, set] of Object.entries(marks)) {
    // Repeated for each mark, so that every one of them meets a folder whose uids are still to be
    // matched. For the colour, asUserFlagWrite waits for the matching before the current places
    // are read.
    db.prepare(`UPDATE mails SET ${RELEASE_UID} WHERE mailbox_id = ?`).run(inbox)
    markUidRemapPending([inbox])
    await set()
    assert.ok((await account.onServer('INBOX'))[0]!.flags.has(name), name)
  }
})

test('what is made unread while a large folder is still being marked as read stays unread', async t => {
  const account = await world.addAccount()
  // Enough mails that marking the folder is still under way when the change to the last one
  // arrives.
  for (let number = 0; number < 600; number++) await account.append('INBOX', testMail())
  await account.sync()
  const goOnline = goOffline(t)
  const last = account.rows('INBOX').at(-1)!
  // Neither call is awaited before the other starts; the overlap is what this test is about.
  const marked = ask('mark-all-as-read-in-mailbox', account.id, 'INBOX')
  const unmarked = ask('set-mails-as-seen-or-unseen', 'unseen', [last.uid], account.id, 'INBOX', [last.pid])
  assert.deepEqual(await Promise.all([marked, unmarked]), [true, true])
  goOnline()
  await processQueue()
  // True for 599 mails and false for the last. Rows and server are both held against this one
  // list.
  const isRead = account.rows('INBOX').map(({ pid }) => pid !== last.pid)
  assert.deepEqual(
    [
      rowFlags(account).map(flags => flags === 'seen'),
      (await serverFlags(account)).map(flags => flags === '\\Seen'),
    ],
    [isRead, isRead],
  )
})

test('a folder that does not keep the read state has exactly the changed rows taken back', async () => {
  const account = await world.addAccount()
  // An empty PERMANENTFLAGS list tells an IMAP client that it can change no flag in this folder
  // for good.
  account.proxy.onAnswer(/PERMANENTFLAGS/, { edit: line => line.replace(/\(.*\)/, '()') })
  for (const flags of [['\\Seen'], []]) await account.append('INBOX', testMail(), flags)
  await account.sync()
  assert.equal(await mark(account, 'seen'), false)
  // The first mail was read before the change and has to stay so; only the second is taken back.
  assert.deepEqual(rowFlags(account), ['seen', ''])
  assert.equal(world.sent('show-toast').length, 1)
  assert.deepEqual(await ask('mark-all-as-read-in-all-inboxes'), {
    readOnlyMailboxIds: [account.mailboxId('INBOX')],
  })
})

test('a colour replaces the one before, and reaches the row only once the server or the queue took it', async t => {
  const account = await accountWithMails(world, 'a')
  await flag(account, 'green')
  assert.equal(await flag(account, 'Blue'), true)
  assert.deepEqual(
    [rowFlags(account), await serverFlags(account)],
    [['$mailflagbit2 flagged'], ['$MailFlagBit2 \\Flagged']],
  )

  // A plain NO is a refusal, so nothing is queued: the row keeps its blue and the windows get one
  // failure.
  account.proxy.onCommand(/ UID STORE /, { refuse: 'NO Never' }, 1)
  assert.equal(await flag(account, 'none'), false)
  assert.deepEqual(
    [rowFlags(account), world.sent('mail-flags-update-failed').length],
    [['$mailflagbit2 flagged'], 1],
  )

  // Offline the same change succeeds, because the queue takes it, and the server hears of it when
  // the queue runs.
  const goOnline = goOffline(t)
  assert.equal(await flag(account, 'none'), true)
  goOnline()
  await processQueue()
  assert.deepEqual([rowFlags(account), await serverFlags(account)], [[''], ['']])
})

test('the answered mark waits for a queued move', async t => {
  const account = await accountWithMails(world, 'a')
  const mails = selection(account, 'INBOX')
  const [messageId] = mails[2]
  const goOnline = goOffline(t)
  await moveTo(mails, account.id, 'Archive')
  goOnline()
  // Back online, but the queue has not run, so the mail is still behind its move. The id is given
  // with angle brackets here and without them below, and both must find the mail.
  assert.equal(await markByMessageId(account.id, `<${messageId}>`, '\\Answered'), 'later')
  await processQueue()
  assert.equal(await markByMessageId(account.id, messageId!, '\\Answered'), true)
  assert.ok(
    (await account.onServer('Archive'))[0]!.flags.has('\\Answered') &&
      account.rows('Archive')[0]!.flags.has('answered'),
  )
})

test('the answered mark reaches all that came of a mail to two addresses of the user, and no other with its Message-ID', async () => {
  const account = await world.addAccount()
  const deliver = (subject: string, way: string, body = 'Text') =>
    account.append(
      'INBOX',
      testMail({ subject, body, headers: { 'Message-ID': '<twice@x>', 'Delivered-To': way } }),
    )
  // Five mails share one Message-ID. The first three are the same offer, delivered to two
  // addresses and once more to the second; the scan and the longer offer are different mails.
  for (const way of ['support@x', 'info@x', 'info@x']) await deliver('Offer', way)
  await deliver('Scan', 'info@x')
  await deliver('Offer', 'info@x', 'Another offer. '.repeat(100))
  await account.sync()
  const ids = account.rows('INBOX').map(mail => mail.message_id)
  assert.equal(new Set(ids.map(plainMessageId)).size, 1)
  // One of the five keeps the plain id and the other four carry the marker.
  assert.equal(ids.filter(id => id.includes('__namesake')).length, 4)
  const answered = ids.find(id => id.includes('__namesake'))
  assert.equal(await markByMessageId(account.id, answered!, '\\Answered'), true)
  const marks = (await account.onServer('INBOX')).map(({ flags }) => flags.has('\\Answered'))
  assert.deepEqual(marks, [true, true, true, false, false])
  const conversations = Map.groupBy(account.rows('INBOX'), mail => mail.thread_id)
  assert.deepEqual(
    [...conversations.values()].map(mails => mails.map(({ subject }) => subject)),
    [['Offer', 'Offer', 'Offer'], ['Scan'], ['Offer']],
  )
})

test('counters leave reactions out', async () => {
  const account = await accountWithMails(world, 'a b c')
  // Of three mails the reaction is not counted, which leaves 2, and with b read 1 of them is
  // unread. The repeated, empty and unknown folder ids in the call below add no further result.
  db.prepare('UPDATE mails SET is_reaction = 1 WHERE pid = ?').run(account.rows('INBOX')[0]!.pid)
  await mark(account, 'seen', 'b')
  const inbox = account.mailboxId('INBOX')
  const updates = await recalculateMailboxCountersFromDB([inbox, '', inbox, '9-Gone'])
  assert.deepEqual(
    updates.map(({ messages, unseen }) => [messages, unseen]),
    [[2, 1]],
  )
})

test('where the user may only read, nothing that is on the mails counts as taken off', async t => {
  const server = await startDovecot({ withRights: true })
  t.after(() => server.stop())
  const user = 'alice@example.test'
  const account = await world.addAccount({ own: { port: server.port, user, password: 'secret' } })
  const tag = newTag('Team')
  await account.append('INBOX', testMail(), ['\\Seen', '\\Flagged', 'Team'])
  // Set only after the mail is in the folder. From here on the user may look up and read, but not
  // change flags.
  await server.doveadm('acl', 'set', '-u', user, 'INBOX', 'owner', 'lookup', 'read')
  await account.sync()
  const before = rowFlags(account)
  assert.deepEqual([await mark(account, 'unseen'), await flag(account, 'none')], [false, false])
  const goOnline = goOffline(t)
  // Offline nobody can refuse, so both changes are accepted. The queue run then has to end without
  // leftovers, and the sync has to bring the old flags back.
  assert.deepEqual([await mark(account, 'unseen'), await flag(account, 'none')], [true, true])
  goOnline()
  await processQueue()
  assert.deepEqual(queuedActions(account), [])
  await account.sync()
  // Capital letters sort before the backslash, hence "Team" comes first.
  assert.deepEqual([rowFlags(account), await serverFlags(account)], [before, ['Team \\Flagged \\Seen']])
  await applyTagsToMails(tag, [], selection(account, 'INBOX')[0])
  assert.match(world.sent('show-toast').at(-1)!.message, /only on this device/)
})

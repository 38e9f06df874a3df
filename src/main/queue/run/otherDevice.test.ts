/*
 * Drives the app's queue against a test mail server while a second client changes the same
 * mailboxes behind its back. A typical test queues changes with whileOffline, lets the other
 * client move, delete or rename, drains the queue, syncs, and compares the server's folders with
 * the local rows. Order matters: mails are selected from the local rows before a sync can tell of
 * the other client's step, and a cut or delay of the proxy has to be set before the command it is
 * to hit. The tests share one world and one database, so each works in accounts of its own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { findUnderNewName } from '#main/localCopy/folders/renamedElsewhere.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { applyTagsToMails } from '#main/tags/changes/userTagChanges.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import {
  accountWithMails,
  ask,
  moveTo,
  queuedActions,
  selection,
  subjectsOf,
} from '#test/mailWorldActions.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf, whileOffline } from '#test/tagging.ts'
import { discardAction } from '../endings/retryAndDiscard.ts'
import { processQueue } from './processQueue.ts'

// What another device does to mails whose changes have not reached the server yet.

const world = await startMailWorld()
after(world.close)

/** Does it as another device, and leaves the app to find out. */
async function elsewhere(
  account: TestAccount,
  subjects: string,
  target: string | null,
  path = 'INBOX',
): Promise<void> {
  const names = subjects.split(' ')
  // The uids come from the server, as the local rows may already show a mail in another folder.
  // Matching goes by whole subject, so two mails with the same subject are both taken. The result
  // is one set for a single command, such as '7,8'.
  const uids = (await account.onServer(path))
    .filter(mail => names.includes(mail.subject))
    .map(mail => mail.uid)
    .join()
  const client = await account.other(path)
  await (target ? client.messageMove(uids, target, { uid: true }) : client.messageDelete(uids, { uid: true }))
  await client.mailboxClose()
}

const _localMails = () =>
  db.prepare<[], { subject: string }>(`SELECT subject FROM mails WHERE mailbox_id LIKE '%-Kept'`).all()

/**
 * The server sets \Recent by itself, so it would blur the comparison. Sorting gives a fixed text:
 * capital letters come before the backslash, hence 'Follow \\Seen'. The result is keyed by
 * subject, so two mails with one subject would collapse into a single entry.
 */
const flagsIn = async (account: TestAccount, path: string) =>
  Object.fromEntries(
    (await account.onServer(path)).map(({ subject, flags }) => [
      subject,
      [...flags]
        .filter(flag => flag !== '\\Recent')
        .sort()
        .join(' '),
    ]),
  )

for (const withoutExtensions of [false, true])
  test(`marks and tags follow a mail that another device has moved, and go with a deleted one${withoutExtensions ? ', without extensions' : ''}`, async () => {
    // Each subject names the part its mail plays. 'late' is changed only after the other device
    // has moved it, 'gone' carries a mark and a tag when it is deleted, and 'asleep' has a snooze
    // waiting.
    const subjects = 'tagged untagged red read unread late gone asleep'
    const account = await accountWithMails(world, subjects, { withoutExtensions })
    const pids = (subjects: string) => selection(account, 'INBOX', subjects)[0]
    // Both runs use the same database, so the tag is Tax0 in the first and Tax1 in the second. The
    // server is expected to hold it as a keyword of the same name.
    const tag = newTag(`Tax${Number(withoutExtensions)}`)
    // 'untagged' and 'unread' get their tag and their read state while online, so that the
    // removals queued offline have something on the server to take away.
    await applyTagsToMails(tag, pids('untagged'), [])
    await writeReadState(pids('unread'), true)
    await whileOffline(async () => {
      await applyTagsToMails(tag, pids('tagged gone'), pids('untagged'))
      const [red, uids, , accountId, paths] = selection(account, 'INBOX', 'red')
      await ask('set-flag-color-for-mails', 'red', uids, red, [accountId], paths, 'add')
      await writeReadState(pids('read gone'), true)
      await writeReadState(pids('unread'), false)
      // Nearly 17 hours ahead, so the snooze can't come due while the test runs.
      await scheduleSnoozes({ mailPids: pids('asleep'), wake_at: Date.now() + 60_000_000 })
    })
    await elsewhere(account, 'tagged untagged red read unread late', 'Archive')
    await elsewhere(account, 'gone asleep', null)
    // Online, before the app has heard of it.
    await writeReadState(pids('late'), true)
    await applyTagsToMails(tag, pids('late'), [])

    // One drain may not do: a mark that misses its mail goes back to pending until a sync has
    // ended. Failed actions are rows as well, so a mark that gave up would keep this condition
    // from being met.
    await until(async () => {
      await drainQueue()
      return readActions(db, 'mail_account_id = ?', account.id).length === 0
    })
    await account.sync()
    const keyword = `Tax${Number(withoutExtensions)}`
    assert.deepEqual(await flagsIn(account, 'Archive'), {
      tagged: keyword,
      untagged: '',
      red: '\\Flagged',
      read: '\\Seen',
      unread: '',
      late: `${keyword} \\Seen`,
    })
    // The local rows have to agree with the server: 'untagged' lost its tag, and 'red', 'read' and
    // 'unread' never had one.
    const tagged = account.rows('Archive').filter(({ pid }) => tagsOf(pid).length > 0)
    assert.equal(subjectsOf(tagged), 'late tagged')
    assert.deepEqual([account.rows('INBOX'), account.rows('Snoozed')], [[], []])
    // The snooze has to end together with the deleted mail, or its record would go on waiting for
    // a mail that is nowhere.
    assert.equal(
      db.prepare('SELECT 1 FROM snoozed_mails WHERE mail_account_id = ?').get(account.id),
      undefined,
    )
  })

test('marks reach a mail that the user has moved offline to where another device has it', async () => {
  const account = await accountWithMails(world, 'both read tagged gone')
  const pids = (subjects: string) => selection(account, 'INBOX', subjects)[0]
  const tag = newTag('Follow')
  await whileOffline(async () => {
    // The marks are queued ahead of the move and so come first in the queue, although the move is
    // what can find the mails in Archive. They have to step behind it instead of ending as marks
    // of deleted mails.
    await writeReadState(pids('both read gone'), true)
    await applyTagsToMails(tag, pids('both tagged gone'), [])
    await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
  })
  await elsewhere(account, 'both read tagged', 'Archive')
  // For 'gone' neither the marks nor the move can find anything, and all of them must still leave
  // the queue, or the wait below would not end.
  await elsewhere(account, 'gone', null)
  await until(async () => {
    await drainQueue()
    return readActions(db, 'mail_account_id = ?', account.id).length === 0
  })
  await account.sync()
  assert.deepEqual(await flagsIn(account, 'Archive'), {
    both: 'Follow \\Seen',
    read: '\\Seen',
    tagged: 'Follow',
  })
  assert.equal(subjectsOf(account.rows('Archive')), 'both read tagged')
})

test('marks that follow on an offline move or snooze reach the mail where another device has put it', async () => {
  const account = await accountWithMails(world, 'moved asleep gone other')
  const pids = selection(account, 'INBOX')[0]
  await whileOffline(async () => {
    const mailPids = selection(account, 'INBOX', 'asleep')[0]
    // Here the marks are queued behind the move and the snooze, and the other device picks a third
    // folder, Junk. The queued move must not drag the mail on to Archive, yet the marks behind it
    // still have to arrive.
    await moveTo(selection(account, 'INBOX', 'moved gone other'), account.id, 'Archive')
    await scheduleSnoozes({ mailPids, wake_at: Date.now() + 60_000_000 })
    await writeReadState(pids, true)
    await applyTagsToMails(newTag('Behind'), pids, [])
  })
  await elsewhere(account, 'moved asleep', 'Junk')
  await elsewhere(account, 'gone', null)
  await until(async () => {
    await drainQueue()
    return readActions(db, 'mail_account_id = ?', account.id).length === 0
  }, 20_000)
  await account.sync()
  const marks = 'Behind \\Seen'
  assert.deepEqual(await flagsIn(account, 'Junk'), { moved: marks, asleep: marks })
  // 'other' was left alone by the other device, so its move goes through as queued. It shows that
  // the marks also reach a mail whose move met no conflict.
  assert.deepEqual(await flagsIn(account, 'Archive'), { other: marks })
})

test('marks whose line breaks behind the answer still follow a mail that another device had moved', async () => {
  const account = await accountWithMails(world, 'read red tagged')
  const pids = (subjects: string) => selection(account, 'INBOX', subjects)[0]
  const [red, uids, , accountId, paths] = selection(account, 'INBOX', 'red')
  await elsewhere(account, 'read red tagged', 'Archive')
  // These are functions, not running promises, so that each mark starts only once the cut meant
  // for it is in place.
  const marks = [
    () => writeReadState(pids('read'), true),
    () => ask('set-flag-color-for-mails', 'red', uids, red, [accountId], paths, 'add'),
    () => applyTagsToMails(newTag('Broken'), pids('tagged'), []),
  ]
  for (const mark of marks) {
    // In IMAP a UID STORE for a number that no longer exists is still answered with OK, so that
    // answer does not prove that a mail was marked. The cut hits the search for the uid, and a
    // mark that loses its line there must not count as done.
    account.proxy.onCommand(/ UID SEARCH UID /, { cut: 'before' }, 1)
    await mark()
    account.proxy.clear()
  }
  await until(async () => {
    await drainQueue()
    return readActions(db, 'mail_account_id = ?', account.id).length === 0
  }, 20_000)
  assert.deepEqual(await flagsIn(account, 'Archive'), { read: '\\Seen', red: '\\Flagged', tagged: 'Broken' })
})

async function copyElsewhere(account: TestAccount, uid: number, target: string): Promise<void> {
  // A copy made by the server has the same content, and with it the same Message-ID, but a uid of
  // its own. Message-ID and subject therefore can't tell it from the mail it was made from.
  const client = await account.other('INBOX')
  await client.messageCopy(String(uid), target, { uid: true })
  await client.mailboxClose()
}

test('a mark does not go to another copy of its mail', async () => {
  const account = await accountWithMails(world, 'deleted twice')
  await copyElsewhere(account, 1, 'Archive')
  await copyElsewhere(account, 2, 'INBOX')
  await account.sync()
  // INBOX holds three mails by now: 'deleted' as uid 1, 'twice' as uid 2 and the copy of 'twice'.
  // All three are marked, but the copy of 'deleted' in Archive is not.
  await whileOffline(() => writeReadState(selection(account, 'INBOX')[0], true))
  await elsewhere(account, 'deleted', null)
  await elsewhere(account, 'deleted', 'Junk', 'Archive')
  await elsewhere(account, 'twice', 'Junk')
  await drainQueue()
  const read = (await account.onServer('Junk')).map(({ subject, flags }) => [subject, flags.has('\\Seen')])
  // The unread 'deleted' is the former copy from Archive: the mark of the deleted original must
  // end rather than settle on it. Both mails named 'twice' were marked, so both are read. The
  // default sort compares the pairs as text, such as 'deleted,false'.
  assert.deepEqual(read.sort(), [
    ['deleted', false],
    ['twice', true],
    ['twice', true],
  ])
})

test('a move into another account whose line broke behind the delete does not delete a copy made before', async () => {
  const account = await accountWithMails(world, 'one')
  const target = await accountWithMails(world, '')
  await whileOffline(() => moveTo(selection(account, 'INBOX'), target.id, 'Archive'))
  await copyElsewhere(account, 1, 'Junk')
  // The source has already dropped the mail when the line breaks, but the app can't be sure of
  // that. On its next look the copy in Junk is the one left in the source account, and it must not
  // be deleted as a leftover of the move.
  account.proxy.onCommand(/ EXPUNGE/, { cut: 'after' }, 1)
  await drainQueue()
  await assertOnlyCopies(account, target)
})

for (const isDiscarded of [false, true])
  test(`a mail on its way into an account that shows the same folder is no copy of itself${isDiscarded ? ', also when the move is discarded' : ''}`, async () => {
    const account = await accountWithMails(world, '')
    const { port } = await world.server()
    // Both accounts sign in as the same user on the same server, so the INBOX that the mail leaves
    // is also the one it goes to. If the move took the mail it finds there for a finished copy,
    // deleting the source would destroy the only one.
    const same = await world.addAccount({ own: { port, user: account.user, password: 'secret' } })
    await same.sync()
    await account.append('INBOX', testMail({ subject: 'one' }))
    await account.sync()
    await whileOffline(() => moveTo(selection(account, 'INBOX'), same.id, 'INBOX'))
    if (isDiscarded) await discardAction(readActions(db, 'mail_account_id = ?', account.id)[0]!.id)
    await drainQueue()
    assert.equal(subjectsOf(await account.onServer('INBOX')), 'one')
  })

test('a mail that another device deletes on its way into a second account of its mailbox stays there', async () => {
  const account = await accountWithMails(world, 'one')
  const { port } = await world.server()
  const same = await world.addAccount({ own: { port, user: account.user, password: 'secret' } })
  await same.sync()
  same.proxy.onCommand(/ APPEND /, { delay: 1_000 }, 1)
  // The move is not awaited yet, because the delete has to happen while its APPEND is held back.
  // Once the APPEND shows in the proxy's log, the mail has been read from the source, so the move
  // can still complete.
  const moving = moveTo(selection(account, 'INBOX'), same.id, 'Archive')
  await until(() => same.proxy.commands.some(line => line.includes(' APPEND ')))
  await elsewhere(account, 'one', null)
  await moving
  // Both accounts show the same Archive, so each may draw its own conclusions from the missing
  // source. Several rounds of syncs and drains give a belated delete the time to show before the
  // server is checked.
  for (let round = 0; round < 3; round++) {
    for (const one of [account, same]) await one.sync()
    await drainQueue()
  }
  assert.equal(subjectsOf(await account.onServer('Archive')), 'one')
})

test('a move whose answer was lost finds its own mail beside a newer one with the same Message-ID', async () => {
  const account = await accountWithMails(world, '')
  const receive = (path: string, date: Date) => {
    const headers = { 'Message-ID': '<scan@example.org>', Date: date.toUTCString() }
    return account.append(path, testMail({ subject: 'Scan', headers }), [], date)
  }
  await receive('INBOX', new Date('2026-01-01'))
  await account.sync()
  const [pids] = selection(account, 'INBOX')
  await whileOffline(() => moveTo(selection(account, 'INBOX'), account.id, 'Archive'))
  account.proxy.onCommand(/ UID MOVE /, { cut: 'after' }, 1)
  // One processQueue instead of drainQueue: the move has reached the server and its answer is
  // lost, and the second 'Scan' has to arrive in Archive before the queue goes on to settle the
  // move.
  await processQueue()
  await receive('Archive', new Date('2026-01-02'))
  await drainQueue()
  // The old pid shows that the row was kept and not made anew. Its uid has to be 1, that of the
  // moved mail; picking the newest mail with this Message-ID would give 2.
  assert.deepEqual(
    account.rows('Archive').map(({ pid, uid }) => [pid, uid]),
    [[pids[0], 1]],
  )
})

async function assertOnlyCopies(account: TestAccount, target: TestAccount): Promise<void> {
  // The query names no account, so a begun change of any account holds this up. The sync and the
  // drain that follow let a late delete happen before the folders are compared.
  await until(() => !db.prepare('SELECT 1 FROM begun_changes').get())
  await account.sync()
  await drainQueue()
  assert.equal(subjectsOf(await account.onServer('Junk')), 'one')
  assert.equal(subjectsOf(await target.onServer('Archive')), 'one')
}

for (const road of ['online', 'offline'])
  test(`a folder that another device has made anew under the same name keeps its mails (${road})`, async () => {
    const account = await world.addAccount()
    await (await account.other()).mailboxCreate('Work')
    for (const subject of ['one', 'two']) await account.append('Work', testMail({ subject }))
    await account.sync()
    const change = async () => {
      await moveTo(selection(account, 'Work', 'one'), account.id, 'Archive')
      const [pids, uids] = selection(account, 'Work', 'two')
      await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Work')
    }
    // The app's connection still has the old folder selected.
    if (road === 'offline') await whileOffline(change)
    const client = await account.other('INBOX')
    await client.mailboxDelete('Work')
    await client.mailboxCreate('Work')
    // In a folder made anew, numbering can start over, so 'three' and 'four' may have the very
    // uids that the queued changes hold for 'one' and 'two'. The changed UIDVALIDITY gives the new
    // folder away; going by uid alone, 'three' would land in Archive and 'four' would be deleted.
    for (const subject of ['three', 'four']) await account.append('Work', testMail({ subject }))
    if (road === 'online') await change()

    await drainQueue()
    await account.sync()
    assert.deepEqual(await account.onServer('Archive'), [])
    assert.equal(subjectsOf(await account.onServer('Work')), 'four three')
    // Discarded, the refused changes leave nothing behind that would be refused in turn.
    for (const { id } of readActions(db, 'mail_account_id = ?', account.id)) await discardAction(id)
    await drainQueue()
    assert.deepEqual(readActions(db, 'mail_account_id = ?', account.id), [])
  })

for (const how of ['renamed', 'renamed and replaced', 'deleted'])
  test(`marks follow the mails of a folder that another device has ${how}, and its other changes end`, async () => {
    const account = await world.addAccount()
    await (await account.other()).mailboxCreate('Work')
    for (const subject of ['moved', 'read', 'tagged', 'gone'])
      await account.append('Work', testMail({ subject }))
    await account.sync()
    // An IMAP keyword can't contain spaces, so 'renamed and replaced' becomes
    // Keptrenamedandreplaced.
    const tag = newTag(`Kept${how.replaceAll(' ', '')}`)
    await whileOffline(async () => {
      await writeReadState(selection(account, 'Work', 'read gone')[0], true)
      await applyTagsToMails(tag, selection(account, 'Work', 'tagged')[0], [])
      if (how !== 'renamed and replaced')
        await moveTo(selection(account, 'Work', 'moved'), account.id, 'Archive')
    })
    await elsewhere(account, 'gone', null, 'Work')
    const client = await account.other('INBOX')
    if (how === 'deleted') await client.mailboxDelete('Work')
    else await client.mailboxRename('Work', 'Job')
    if (how === 'renamed and replaced') await client.mailboxCreate('Work')

    await until(async () => {
      await drainQueue()
      return readActions(db, 'mail_account_id = ?', account.id).length === 0
    }, 20_000)
    await account.sync()
    // The move to Archive succeeds only after a plain rename. With the folder deleted there is
    // nothing left to move, and in the replaced case no move was queued.
    assert.deepEqual([account.rows('Work'), account.rows('Archive').length], [[], Number(how === 'renamed')])
    if (how === 'deleted') return
    // After a plain rename 'moved' is in Archive and missing from Job, where the default steps in;
    // in the replaced case it is still in Job, without flags. Both give the empty text. 'gone'
    // must appear in neither case.
    const { moved = '', ...flags } = await flagsIn(account, 'Job')
    assert.deepEqual([moved, flags], ['', { read: '\\Seen', tagged: `Kept${how.replaceAll(' ', '')}` }])
  })

for (const withoutExtensions of [false, true])
  test(`mails moved into a folder that another device has renamed, or out of it, do not bring it back${withoutExtensions ? ', without extensions' : ''}`, async () => {
    const account = await accountWithMails(world, 'in', { withoutExtensions })
    const second = await accountWithMails(world, 'across')
    const client = await account.other()
    // 'Empty' holds no mail, so its new name can't be found by looking for mails that were in it.
    for (const path of ['Work', 'Empty']) await client.mailboxCreate(path)
    for (const subject of ['stays', 'out', 'gone']) await account.append('Work', testMail({ subject }))
    await account.sync()
    await whileOffline(async () => {
      await moveTo(selection(account, 'INBOX'), account.id, 'Empty')
      await moveTo(selection(second, 'INBOX'), account.id, 'Work')
      await moveTo(selection(account, 'Work', 'out'), account.id, 'Archive')
      const [pids, uids] = selection(account, 'Work', 'gone')
      await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Work')
    })
    await client.mailboxRename('Work', 'Job')
    await client.mailboxRename('Empty', 'Filled')
    await drainQueue()
    await account.sync()
    const folders = (await client.list()).map(({ path }) => path)
    // A move that created its missing target under the old name would bring back a folder that the
    // user had renamed elsewhere.
    assert.deepEqual(
      folders.filter(path => ['Work', 'Empty'].includes(path)),
      [],
    )
    for (const [path, subjects] of Object.entries({ Job: 'across stays', Filled: 'in', Archive: 'out' })) {
      assert.equal(subjectsOf(await account.onServer(path)), subjects)
      assert.equal(account.rows(path).length, subjects.split(' ').length)
    }
  })

test('a folder that another device renames again at once is found under its latest name', async () => {
  const account = await world.addAccount()
  const other = await account.other()
  await other.mailboxCreate('Work')
  await account.append('Work', testMail())
  await account.sync()
  const names = ['Work', 'Job', 'Task']
  // As slice(1) shifts the list by one, names[at] is the name before the change: Work becomes Job,
  // then Job becomes Task. The app asks for 'Work' both times, so an answer kept from the first
  // round would be wrong in the second.
  for (const [at, name] of names.slice(1).entries()) {
    await other.mailboxRename(names[at]!, name)
    const find = (client: ImapFlow) => findUnderNewName(client, { accountId: account.id, path: 'Work' })
    assert.equal(await withImapClient(account.id, find, () => 'no connection'), name)
  }
})

test('a line that is cut in a move into a renamed folder leaves one copy there', async () => {
  const account = await accountWithMails(world, 'in', { withoutExtensions: true })
  const client = await account.other()
  await client.mailboxCreate('Work')
  await account.append('Work', testMail({ subject: 'stays' }))
  await account.sync()
  await whileOffline(() => moveTo(selection(account, 'INBOX'), account.id, 'Work'))
  await client.mailboxRename('Work', 'Job')
  // The pattern contains the new name, so the cut waits for the copy that goes to Job. That copy
  // has been made when the line breaks, and a retry that simply copied again would leave 'in'
  // there twice.
  account.proxy.onCommand(/UID COPY .*Job/, { cut: 'after' }, 1)
  await drainQueue()
  assert.equal(subjectsOf(await account.onServer('Job')), 'in stays')
  assert.equal(subjectsOf(await account.onServer('INBOX')), '')
})

for (const how of ['deleted', 'put into the trash'])
  test(`what waits for a folder that another device has ${how} goes neither after it nor into a copy of it`, async () => {
    const account = await accountWithMails(world, 'in')
    const client = await account.other()
    // Copy is made to resemble Work as closely as possible: the same subjects, the same
    // Message-IDs and the same UIDVALIDITY. The length of the case's name, 7 or 18, keeps the
    // Message-IDs of the two runs apart.
    for (const path of ['Work', 'Copy']) {
      await client.mailboxCreate(path)
      for (const subject of ['stays', 'out', 'gone'])
        await account.append(
          path,
          testMail({ subject, headers: { 'Message-ID': `<${subject}@${how.length}>` } }),
        )
      // Some servers number all folders alike.
      await (await world.server()).setUidValidity(account.user, path, 77)
    }
    await account.sync()
    await whileOffline(async () => {
      await moveTo(selection(account, 'INBOX'), account.id, 'Work')
      await moveTo(selection(account, 'Work', 'out'), account.id, 'Archive')
      const [pids, uids] = selection(account, 'Work', 'gone')
      await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Work')
    })
    const other = await account.other('INBOX')
    await (how === 'deleted' ? other.mailboxDelete('Work') : other.mailboxRename('Work', 'Trash/Work'))
    const before = account.proxy.commands.length
    await drainQueue()
    // Three changes wait for Work, but the folders are listed with their UIDVALIDITY only once in
    // the whole drain. Counting starts at the commands recorded before it, so earlier syncs don't
    // matter.
    const looks = account.proxy.commands.slice(before).filter(line => / LIST .*UIDVALIDITY/.test(line))
    assert.equal(looks.length, 1)
    assert.equal(subjectsOf(await account.onServer('Copy')), 'gone out stays')
    // Unlike after a rename, Work is made again here for the mail that was to go into it. 'out'
    // can still be moved when its folder lies in the trash, but is lost when the folder was
    // deleted.
    assert.equal(subjectsOf(await account.onServer('Work')), 'in')
    assert.equal(subjectsOf(await account.onServer('Archive')), how === 'deleted' ? '' : 'out')
  })

for (const road of ['online', 'offline'])
  test(`a folder of which another device has left only those below it takes mails again (${road})`, async () => {
    const [account, second] = [await accountWithMails(world, 'in'), await accountWithMails(world, 'across')]
    const client = await account.other()
    // IMAP lets a server keep the name of a deleted folder that has others below it, as one that
    // can't be selected. Work/Sub brings this about: the name Work is still listed, but no mail
    // fits in until the folder is created again.
    for (const path of ['Work', 'Work/Sub']) await client.mailboxCreate(path)
    await account.append('Work', testMail({ subject: 'out' }))
    await account.sync()
    const change = async () => {
      // 'out' disappears together with the folder, so this move has to end without a trace, while
      // the two after it need Work to exist again.
      await moveTo(selection(account, 'Work'), account.id, 'Archive')
      await moveTo(selection(account, 'INBOX'), account.id, 'Work')
      await moveTo(selection(second, 'INBOX'), account.id, 'Work')
    }
    if (road === 'offline') await whileOffline(change)
    await (await account.other('INBOX')).mailboxDelete('Work')
    // The server remembers for a while that a folder was deleted under a connection.
    await cleanupImapConnectionForAccount(account.id)
    if (road === 'online') await change()
    await drainQueue()
    await until(async () => {
      await account.sync()
      return subjectsOf(account.rows('Work')) === 'across in'
    })
    assert.equal(subjectsOf(await account.onServer('Work')), 'across in')
    assert.deepEqual([account.rows('Archive'), readActions(db, 'mail_account_id = ?', account.id)], [[], []])
  })

test('what was done offline to a mail that another device has deleted leaves nothing in the outbox', async () => {
  const account = await accountWithMails(world, 'gone')
  await whileOffline(async () => {
    // Each step builds on the one before, and the local row follows at once, which is why the next
    // selection finds the mail in its new folder. When the first move finds no mail on the server,
    // the other three have to end as well.
    await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
    await moveTo(selection(account, 'Archive'), account.id, 'Junk')
    await writeReadState(selection(account, 'Junk')[0], true)
    await moveTo(selection(account, 'Junk'), account.id, 'Trash')
  })
  await elsewhere(account, 'gone', null)
  await drainQueue()
  await account.sync()
  assert.deepEqual(
    [queuedActions(account), ...['INBOX', 'Archive', 'Junk', 'Trash'].map(path => account.rows(path))],
    [[], [], [], [], []],
  )
})

/*
 * Runs moves against a real IMAP server behind a proxy that can delay, refuse, edit or cut single
 * commands, and checks that the local rows and the server agree afterwards. A typical test fills
 * an account, sets up a disturbance, asks for a move as a window would, lets the queue finish and
 * compares both sides. The tests share one world, one database and one queue, so each adds its own
 * accounts and has to leave no trigger and no waiting action behind, since several loops wait
 * until the whole queue is empty.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { cleanUpBounce } from '#main/arrivals/bounceCleanup.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { fetchRawSourceForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { moveItemsOf, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { discardAction } from '#main/queue/endings/retryAndDiscard.ts'
import { withdrawMoves } from '#main/queue/endings/withdrawMoves.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { buildThreadsForAccount } from '#main/threads/build/accountBuild.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { getThreadEvents } from '#main/threads/timeline.ts'
import {
  accountWithMails,
  ask,
  assertFolder,
  goOffline,
  moveTo,
  queuedActions,
  selection,
  subjectsOf,
} from '#test/mailWorldActions.ts'
import { sourcesOnServer } from '#test/sending.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, whileOffline } from '#test/tagging.ts'
import { activeMoves } from './activeMoves.ts'
import { moveMessagesToMailbox } from './selectionMove.ts'
import { moveOneToMailbox } from './singleMove.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Without the extensions a move is a COPY followed by a STORE of the deleted mark, so it can break
 * between the two. With MOVE it is one command.
 */
const SERVERS = [{ withoutExtensions: false }, { withoutExtensions: true }]
/**
 * Takes from the server's answer the part that tells the new uids: "OK [COPYUID 7 1:2 3:4] Done"
 * becomes "OK Done". The move then has to find out by other means where its mails went.
 */
const withoutCopyUid = { edit: (line: string) => line.replace(/\[COPYUID[^\]]*\] ?/, '') }

for (const options of SERVERS) {
  const kind = options.withoutExtensions ? 'without MOVE' : 'with MOVE'

  test(`${kind}: rows follow their mails, and the other windows hear of it first`, async () => {
    const account = await accountWithMails(world, 'a b c', options)
    const mails = selection(account, 'INBOX', 'a c')
    // A selection is the argument list of the move actions: pids, uids, message ids, account id
    // and mailbox paths, matched by index. The extra true asks for the mails to be marked as read
    // as well.
    assert.deepEqual(await ask('move-messages-to-trash-mailbox', ...mails, true), {
      ok: true,
      markedSeenPids: mails[0],
    })
    await assertFolder(account, 'INBOX', 'b')
    await assertFolder(account, 'Trash', 'a c')
    // The pids in Trash are those from INBOX: a move changes the place of a row and does not
    // replace the row, so whatever refers to the pid stays valid.
    assert.deepEqual([pidsOf(account.rows('Trash')), queuedActions(account)], [mails[0], []])
    assert.ok((await account.onServer('Trash')).every(mail => mail.flags.has('\\Seen')))
    assert.partialDeepStrictEqual(world.sent('mail-moves-pending').at(-1), {
      target: { path: 'Trash' },
      markedRead: true,
    })
    // The second of the two moves is that of "c". Trash was empty, so "a" got uid 1 there and "c"
    // uid 2, and the event must carry the new uid, not the 3 it had in INBOX.
    assert.partialDeepStrictEqual(world.sent('mail-moved').at(-1)?.moves[1], {
      mailPid: mails[0][1],
      mailUid: 2,
      toSpecialUse: 'trash',
    })
    // The counters of the source come before those of the target. INBOX keeps "b", one mail and
    // unread; Trash has two mails and none unread, because they were marked on the way.
    assert.deepEqual(
      world
        .sent('mailbox-counters-updated')
        .at(-1)
        ?.updates.map(({ messages, unseen }) => [messages, unseen]),
      [
        [1, 1],
        [2, 0],
      ],
    )
    assert.equal(
      db
        .prepare("SELECT count(*) FROM thread_events WHERE event_type = 'moved' AND mail_pid = ?")
        .pluck()
        .get(mails[0][0]),
      1,
    )
  })

  test(`${kind}: a mail whose refused move is withdrawn stays, and the others go at the next try`, async () => {
    const account = await accountWithMails(world, 'a b', options)
    // The refusal holds for one command, so the first try fails and leaves an action in the queue,
    // while the next try gets through.
    account.proxy.onCommand(/ UID (MOVE|COPY) /, { refuse: 'NO [OVERQUOTA] Quota exceeded' }, 1)
    await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
    const setStatus = db.prepare('UPDATE pending_actions SET status = ? WHERE mail_account_id = ?')
    // While the queue tries again, and is refused again.
    setStatus.run('processing', account.id)
    // Deliberately not awaited yet: the withdrawal has to begin while the action counts as being
    // processed, and can be awaited once the status is back to pending. Awaiting it here would
    // keep the status at processing for the whole call.
    const withdrawn = withdrawMoves(selection(account, 'INBOX', 'a')[0])
    setStatus.run('pending', account.id)
    assert.deepEqual(await withdrawn, [])
    await until(async () => {
      await processQueue()
      return queuedActions(account).length === 0
    })
    await assertFolder(account, 'INBOX', 'a')
    await assertFolder(account, 'Archive', 'b')
  })

  for (const cut of ['before', 'after'] as const) {
    for (const command of options.withoutExtensions ? ['COPY', 'STORE'] : ['MOVE']) {
      // A line cut before the command leaves the server untouched, one cut after it leaves the
      // command carried out but unanswered. The client sees a broken connection in both cases, so
      // a blind repeat would double the mail in the second one, and giving up would drop the move
      // in the first.
      test(`${kind}: a line cut ${cut} ${command} loses and doubles nothing`, async () => {
        const account = await accountWithMails(world, 'a b', options)
        account.proxy.onCommand(new RegExp(` UID ${command} `), { cut }, 1)
        assert.equal(await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX', 'a')), true)
        // The row is in Archive before the queue has run again: the user sees the move as done
        // while the server's side may still be open.
        assert.equal(subjectsOf(account.rows('Archive')), 'a')
        await processQueue()
        await assertFolder(account, 'INBOX', 'b')
        await assertFolder(account, 'Archive', 'a')
        assert.deepEqual(queuedActions(account), [])
      })
    }
  }
}

for (const isFirst of [true, false]) {
  test(`without MOVE, the ${isFirst ? 'first' : 'second'} of two devices that move a mail at the same moment ${isFirst ? 'keeps' : 'gives up'} its copy`, async () => {
    const account = await accountWithMails(world, 'a b', { withoutExtensions: true })
    const otherDevice = await account.other('INBOX')
    // This copy of "b" gets uid 1 in Archive and is synced before the move starts. It is thus an
    // older copy that the user already had, not a sign of a competing move, and the move must
    // leave both it and its own copy of "b" alone.
    await otherDevice.messageCopy('2', 'Archive', { uid: true })
    await account.sync()
    const [pids] = selection(account, 'INBOX')
    const command = isFirst ? / UID STORE / : / UID COPY /
    // The delay decides who is first. Held at STORE, our COPY has already landed when the other
    // device copies; held at COPY, the other device's copy lands before ours.
    account.proxy.onCommand(command, { delay: 500 }, 1)
    const { length } = account.proxy.commands
    const moving = ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
    // Looks only at commands sent since the move began, and waits until the delayed one has
    // reached the proxy. The other device then acts within the 500 ms in which that command is
    // held.
    await until(() => account.proxy.commands.slice(length).some(line => command.test(line)))
    await otherDevice.messageCopy('1', 'Archive', { uid: true })
    assert.equal(await moving, true)
    const copies = (await account.onServer('Archive')).map(({ uid, subject }) => `${uid} ${subject}`)
    // When we are first, our copies get uids 2 and 3 and the other device's "a" gets 4; ours
    // stays. When we are second, the other "a" takes 2 and ours get 3 and 4; our "a" with uid 3 is
    // deleted again, which leaves the gap. The row of "a" ends at uid 2 either way.
    assert.deepEqual(copies, isFirst ? ['1 b', '2 a', '3 b', '4 a'] : ['1 b', '2 a', '4 b'])
    assert.equal(account.rows('Archive').find(({ pid }) => pid === pids[0])?.uid, 2)
  })
}

test('without MOVE, the copy of a report stays beside another one that differs by its text alone', async () => {
  const account = await world.addAccount({ withoutExtensions: true })
  const headers = { 'Message-ID': '<1@door>', Date: new Date(0).toUTCString() }
  // Both mails get the subject "Door", the same Message-ID, the same Date and arrival time, and
  // bodies of equal length. Just the last digit differs, so a comparison of headers and sizes
  // would take them for one mail and drop the second.
  for (const body of ['Door 1', 'Door 2'])
    await account.append('INBOX', testMail({ subject: body.slice(0, 4), body, headers }), [], new Date(0))
  await account.sync()
  const [pids, uids, ids, , paths] = selection(account, 'INBOX')
  const otherDevice = await account.other('INBOX')
  await otherDevice.messageCopy('1', 'Archive', { uid: true })
  // The same argument list, cut down to the second mail. A selection by subject could not pick it,
  // as both have the same one.
  const second = [pids.slice(1), uids.slice(1), ids.slice(1), account.id, paths.slice(1)] as const
  assert.equal(await ask('move-messages-to-archive-mailbox', ...second), true)
  const texts = (await sourcesOnServer(account, 'Archive')).map(source => /Door \d/.exec(String(source))?.[0])
  assert.deepEqual(texts, ['Door 1', 'Door 2'])
})

test('without MOVE, no copy that is still to be deleted or moved on stands for a mail that comes into its folder', async () => {
  const account = await world.addAccount({ withoutExtensions: true })
  const receivedAt = new Date('2026-01-01')
  for (const subject of ['deleted', 'moved']) {
    const mail = testMail({ subject })
    for (const path of ['INBOX', 'Archive']) await account.append(path, mail, [], receivedAt)
  }
  await account.sync()
  // Both old copies in Archive are on their way out, but the server still has them, since the
  // delete and the move to Junk wait in the queue. If one of them were taken for the copy of the
  // mail that now arrives from INBOX, the queue would remove it afterwards and Archive would end
  // up empty.
  await whileOffline(async () => {
    const [pids, uids] = selection(account, 'Archive', 'deleted')
    await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Archive')
    await moveTo(selection(account, 'Archive', 'moved'), account.id, 'Junk')
  })
  await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
  await drainQueue()
  await account.sync()
  await assertFolder(account, 'Archive', 'deleted moved')
  await assertFolder(account, 'Junk', 'moved')
})

test('without COPYUID, mails are found by their ids or by what they say, and one that is not leaves no ghost', async () => {
  const account = await world.addAccount()
  // Each mail is a different difficulty: twins that share one Message-ID, a mail without any, and
  // one whose search the server will refuse, so that its new uid stays unknown.
  for (const [subject, id] of [
    ['x', '<twin@example.org>'],
    ['x', '<twin@example.org>'],
    ['bare', null],
    ['lost', '<lost@example.org>'],
  ] as const) {
    await account.append('INBOX', testMail({ subject, headers: { 'Message-ID': id } }))
  }
  await account.sync()
  account.proxy.onAnswer(/COPYUID/, withoutCopyUid)
  account.proxy.onCommand(/SEARCH.*lost@/, { refuse: 'NO Not now' })
  const mails = selection(account, 'INBOX')
  assert.equal(await moveTo(mails, account.id, 'Archive'), true)
  assert.deepEqual(account.rows('INBOX'), [])
  // The first three mails keep their rows. "lost" gets none in Archive, because a row without a
  // known uid would stand for nothing the server can be asked for; the next sync brings it in.
  // Sets are compared because the order of the rows does not matter here.
  assert.deepEqual(new Set(pidsOf(account.rows('Archive'))), new Set(mails[0].slice(0, 3)))
  await account.sync()
  await assertFolder(account, 'Archive', 'bare lost x x')
})

test('a mail that a sync meets in the target before the move is answered keeps its row', async () => {
  const account = await world.addAccount()
  for (const subject of ['a', 'b']) await account.append('Archive', testMail({ subject }))
  await account.sync()
  await account.goLive()
  const mails = selection(account, 'Archive')
  // The server has already moved the mails when its answer is held back for two seconds. The live
  // sync meets them in INBOX within that time, before the move knows their new uids.
  account.proxy.onAnswer(/COPYUID/, { delay: 2_000 }, 1)
  const moving = moveTo(mails, account.id, 'INBOX')
  await until(() => account.rows('INBOX').length === 2)
  assert.equal(await moving, true)
  // The rows in INBOX must be the original ones. If the sync's finds stayed as new rows, the pids
  // would differ, and if both were kept there would be more than two.
  assert.deepEqual([pidsOf(account.rows('INBOX')), account.rows('Archive')], [mails[0], []])
})

test('a row that cannot be stored takes no other with it', async t => {
  const account = await accountWithMails(world, 'a b c')
  // ABORT undoes the failing statement alone and leaves the transaction open, so the updates of
  // "a" and "c" can still be committed if the move handles the error mail by mail.
  db.exec(`CREATE TEMP TRIGGER refuse AFTER UPDATE OF mailbox_id ON mails WHEN new.subject = 'b'
    BEGIN SELECT raise(ABORT, 'refused'); END`)
  // The database is shared by all tests, so the trigger has to go even when an assertion fails.
  t.after(() => db.exec('DROP TRIGGER refuse'))
  const mails = selection(account, 'INBOX', 'a b c')
  await ask('move-messages-to-archive-mailbox', ...mails)
  const archived = pidsOf(account.rows('Archive'))
  assert.deepEqual(
    mails[0].map(pid => archived.includes(pid)),
    [true, false, true],
  )
})

test('a mail whose copy has landed is not moved once more from where its row has stayed', async () => {
  const account = await accountWithMails(world, 'a', { withoutExtensions: true })
  db.exec(
    `CREATE TEMP TRIGGER refuse AFTER UPDATE OF mailbox_id ON mails BEGIN SELECT raise(ABORT, 'refused'); END`,
  )
  // The copy is in Archive, but the original was never marked as deleted, and the trigger keeps
  // the row in INBOX. To the user the mail looks unmoved, although its copy has landed.
  account.proxy.onCommand(/ UID STORE /, { cut: 'before' }, 1)
  const mails = selection(account, 'INBOX')
  await moveTo(mails, account.id, 'Archive')
  db.exec('DROP TRIGGER refuse')
  // A second move from INBOX would put another copy into Trash beside the one in Archive. So it is
  // turned down until the first move has been completed.
  assert.deepEqual(await moveTo(mails, account.id, 'Trash'), { ok: false, failedPids: mails[0] })
  // An empty queue alone is not the end, as a move can still be running without a waiting action.
  // The backoff is cleared in each round because the cut line would otherwise hold up the next
  // connection.
  await until(async () => {
    BackoffManager.clearBackoff(account.id)
    await processQueue()
    return readActions(db).length === 0 && activeMoves.size === 0
  })
  await account.sync()
  for (const [path, subjects] of Object.entries({ INBOX: '', Archive: 'a', Trash: '' }))
    await assertFolder(account, path, subjects)
})

test('an OK that moved nothing keeps the row', async () => {
  const account = await accountWithMails(world, 'a')
  const mails = selection(account, 'INBOX')
  // The proxy answers in place of the server, so no mail is moved in spite of the OK. An answer
  // that names no new uids must not count as proof: the mail has to be looked for.
  account.proxy.onCommand(/ UID MOVE /, { refuse: 'OK Done' })
  assert.deepEqual(await moveTo(mails, account.id, 'Archive'), { ok: false, failedPids: mails[0] })
  await assertFolder(account, 'INBOX', 'a')
  assert.deepEqual(world.sent('mail-move-failed').at(-1)?.pids, mails[0])
})

test('a full mailbox and a read-only folder say what to do, and the rows come back', async () => {
  const account = await accountWithMails(world, 'a')
  const mails = selection(account, 'INBOX')
  account.proxy.onCommand(/ UID MOVE /, { refuse: 'NO [OVERQUOTA] Quota exceeded' }, 1)
  // A full mailbox may have room again later, so the mails are reported as queued and not as
  // failed. The restrictions further down do not pass by waiting and give failedPids.
  assert.deepEqual(await ask('move-messages-to-archive-mailbox', ...mails), {
    ok: false,
    queuedPids: mails[0],
  })
  assert.match(world.sent('show-toast').at(-1)!.message, /no room/)

  const restrictions: [pattern: RegExp, by: string][] = [
    [/READ-WRITE/, 'READ-ONLY'],
    // The rights "lrwsi" of a shared folder.
    [/\\Deleted (?=.*\\\*)/, ''],
  ]
  // The first edit turns the answer to the opening of the folder into a read-only one. The second
  // removes \Deleted from the list of flags that can be stored for good; the look ahead for \*
  // makes it hit that list and spare the plain list of flags, which has no \*.
  for (const [pattern, by] of restrictions) {
    const shared = await accountWithMails(world, 'b')
    // The folder has to be opened anew, because its rights are told in the answer to that command.
    // With the open connection kept, the edits would never come into play.
    await cleanupImapConnectionForAccount(shared.id)
    shared.proxy.onAnswer(pattern, { edit: line => line.replace(pattern, by) })
    const held = selection(shared, 'INBOX')
    // Within the account and into another one, the mail must leave the source folder, so the
    // missing right stops both. For the other account this has to be noticed before a copy lands
    // there, hence the empty Junk at the end.
    for (const target of [shared, account])
      assert.deepEqual(await moveTo(held, target.id, 'Junk'), { ok: false, failedPids: held[0] })
    assert.equal(await ask('delete-messages-from-mailbox', held[0], held[1], shared.id, 'INBOX'), false)
    assert.match(world.sent('show-toast').at(-1)!.message, /write access/)
    await assertFolder(shared, 'INBOX', 'b')
    await assertFolder(account, 'Junk', '')
  }
})

test('a refused sign-in refuses the move and names the account', async () => {
  const account = await accountWithMails(world, 'a')
  // Without this the move would use the connection that is already signed in and never meet the
  // refusal.
  await cleanupImapConnectionForAccount(account.id)
  account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { refuse: 'NO [AUTHENTICATIONFAILED] Wrong password' })
  const outcome = await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
  assert.partialDeepStrictEqual(outcome, {
    ok: false,
    refusal: { reason: 'target-sign-in', accountName: account.user },
  })
  await assertFolder(account, 'INBOX', 'a')
})

test('moves from and to an account that does not answer show at once, and follow when it does', async () => {
  const [silent, well] = [await accountWithMails(world, 'a b'), await accountWithMails(world, 'c')]
  await cleanupImapConnectionForAccount(silent.id)
  // The sign-in is held for a minute, which is neither a refusal nor a broken line. The moves must
  // not wait for it, whether the silent account is the source, the target or both.
  silent.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { delay: 60_000 })
  const outcomes = await Promise.all([
    moveTo(selection(silent, 'INBOX', 'a'), well.id, 'Archive'),
    moveTo(selection(well, 'INBOX'), silent.id, 'Junk'),
    ask('move-messages-to-archive-mailbox', ...selection(silent, 'INBOX', 'b')),
  ])
  assert.deepEqual(
    outcomes.map(outcome => (typeof outcome === 'object' ? outcome.ok : outcome)),
    [true, true, true],
  )
  assert.equal(
    subjectsOf([...well.rows('Archive'), ...silent.rows('Junk'), ...silent.rows('Archive')]),
    'a b c',
  )

  // Removing the rule does not release the sign-ins that are already held, so the connections are
  // cut as well. The queue can then open new ones.
  silent.proxy.clear()
  silent.proxy.cut()
  await until(async () => {
    // Each failed connection puts off the next try. Clearing that in every round lets the loop go
    // on at once.
    BackoffManager.clearAll()
    await processQueue()
    return readActions(db).length === 0
  })
  await assertFolder(well, 'Archive', 'a')
  await assertFolder(silent, 'Junk', 'c')
  await assertFolder(silent, 'Archive', 'b')
})

test('a server that refuses all commands of a session gets the move over the next connection', async () => {
  const account = await accountWithMails(world, 'a')
  const refuse = 'BAD User is authenticated but not connected.'
  // Skips the tag and spares the three commands of the sign-in, so each session looks well until
  // its first real command. Trying again over the same connection would never help.
  account.proxy.onCommand(/^\S+ (?!CAPABILITY|AUTHENTICATE|LOGIN)/, { refuse })
  assert.equal(await moveTo(selection(account, 'INBOX'), account.id, 'Archive'), true)
  account.proxy.clear()
  await until(async () => {
    BackoffManager.clearAll()
    await processQueue()
    return queuedActions(account).length === 0
  })
  await assertFolder(account, 'Archive', 'a')
})

test('on the way into another account no mail is in both for long, where another device could move it', async () => {
  const [source, target] = [await accountWithMails(world, 'a b c'), await accountWithMails(world, '')]
  source.proxy.commands.length = 0
  // Holds back the body of the second mail for longer than a second. During that time "a" is
  // already in the target and would still be in the source if the originals were deleted together
  // at the end.
  source.proxy.onCommand(/ UID FETCH 2 .*BODY/, { delay: 1_100 }, 1)
  await moveTo(selection(source, 'INBOX'), target.id, 'Archive')
  const indexOf = (command: RegExp) => source.proxy.commands.findIndex(line => command.test(line))
  // The first deletion in the source must come before the third mail is even read. The log was
  // emptied above, so the positions count from the start of this move.
  assert.ok(indexOf(/EXPUNGE/) < indexOf(/ UID FETCH 3 .*BODY/))
  await assertFolder(target, 'Archive', 'a b c')
})

test('no uid of a renumbered folder, and none that a window only remembers, reaches the server', async () => {
  const account = await accountWithMails(world, 'a b')
  const [pids, , ids, , paths] = selection(account, 'INBOX', 'a')
  // The window names uid 2 for "a", but that is the uid of "b"; "a" has 1. The pid decides and the
  // uid is read from the row, so "b" must stay. The second call still names INBOX although "a" is
  // in Trash by now, and is refused.
  assert.equal(await ask('move-messages-to-trash-mailbox', pids, [2], ids, account.id, paths), true)
  assert.equal(await ask('move-messages-to-junk-mailbox', pids, [2], ids, account.id, paths), false)
  await assertFolder(account, 'INBOX', 'b')

  // With a new UIDVALIDITY the uids stored before no longer mean anything, even if the numbers
  // still exist. Until a sync has read the folder again, the move fails as transient and sends
  // nothing that could hit the wrong mail.
  await (await world.server()).setUidValidity(account.user, 'INBOX', 77)
  await cleanupImapConnectionForAccount(account.id)
  const [[pid]] = selection(account, 'INBOX')
  assert.deepEqual(await moveOneToMailbox(pid!, 'Junk'), {
    success: false,
    failureKind: 'transient',
  })
  assert.equal(subjectsOf(await account.onServer('INBOX')), 'b')
})

test('offline, a chain of moves, flags and a delete waits in order and is carried out later', async t => {
  const account = await accountWithMails(world, 'a b c')
  const goOnline = goOffline(t)
  await moveTo(selection(account, 'INBOX', 'a b'), account.id, 'Archive')
  // Pins the names and the order of the fields that are written into the queue row. The payload
  // outlives the call that made it, so the code that reads it later depends on these names.
  assert.deepEqual(Object.keys(queuedActions(account)[0]!.payload), [
    'mailUids',
    'mailPids',
    'message_ids',
    'current_mailbox_paths',
    'target_mailbox_path',
    'history_action_id',
    'mailUidValidities',
  ])
  goOnline()
  // From here on the account is online, but the move to Archive still waits. What follows builds
  // on rows whose uids in Archive and Trash the server has not given yet, so it must line up
  // behind that move instead of being sent.
  const sent = account.proxy.commands.length
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'Archive'))
  const [pids, uids] = selection(account, 'Trash', 'a')
  await ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'Trash', pids)
  const doomed = selection(account, 'Trash', 'b')
  await ask('delete-messages-from-mailbox', doomed[0], doomed[1], account.id, 'Trash')
  assert.deepEqual(
    account.proxy.commands.slice(sent).filter(line => / UID /.test(line)),
    [],
  )

  await processQueue()
  for (const [path, subjects] of Object.entries({ INBOX: 'c', Archive: '', Trash: 'a' }))
    await assertFolder(account, path, subjects)
  assert.ok((await account.onServer('Trash'))[0]!.flags.has('\\Seen'))
})

test('there and back offline: only the mail that another device moved meanwhile stays away, and its flags count', async t => {
  const [home, away] = [await accountWithMails(world, 'a b c'), await accountWithMails(world, '')]
  const goOnline = goOffline(t)
  await moveTo(selection(home, 'INBOX'), away.id, 'Archive')
  await moveTo(selection(away, 'Archive'), home.id, 'INBOX')
  const other = await home.other('INBOX')
  // While both moves wait, another device puts "b" into Junk and marks "c" as read. The way there
  // and back must then not fetch "b" out of Junk, nor overwrite the new flag of "c" with what was
  // known before.
  await other.messageMove('2', 'Junk', { uid: true })
  await other.messageFlagsAdd('3', ['\\Seen'], { uid: true })
  goOnline()
  await until(async () => {
    await processQueue()
    return readActions(db).length === 0
  })
  for (const account of [home, away]) await account.sync()
  await assertFolder(home, 'INBOX', 'a c')
  await assertFolder(home, 'Junk', 'b')
  assert.deepEqual(
    home
      .rows('INBOX')
      .filter(({ flags }) => flags.has('seen'))
      .map(({ subject }) => subject),
    ['c'],
  )
})

test('a conversation that goes into another account offline takes its history along', async t => {
  const [home, away] = [await accountWithMails(world, 'a b'), await accountWithMails(world, '')]
  // Gives the conversation an entry of its own besides the one that the move will write, so that
  // it shows whether older history comes along.
  createEvent({ thread_id: home.rows('INBOX')[0]!.thread_id, event_type: 'tag_renamed' })
  const goOnline = goOffline(t)
  await moveTo(selection(home, 'INBOX', 'a'), away.id, 'Archive')
  goOnline()
  // Rebuilds the threads of the account that the mail has left before the queue has carried out
  // the move. The history must survive this, too.
  await buildThreadsForAccount(home.id)
  await processQueue()
  await away.sync()
  const { thread_id: threadId } = away.rows('Archive')[0]!
  assert.deepEqual(
    getThreadEvents(threadId!).map(event => event.event_type),
    ['tag_renamed', 'moved'],
  )
})

test('a move whose end cannot be noted, as on a full disk, still reaches the server', async t => {
  const account = await accountWithMails(world, Array.from({ length: 30 }, (_, n) => `m${n}`).join(' '))
  const goOnline = goOffline(t)
  // Keeps the action from getting the status pending, as if the disk were full at that moment. The
  // trigger is dropped before going online, and the queue must still find the action and move all
  // 30 mails.
  db.exec(`CREATE TEMP TRIGGER full_disk BEFORE UPDATE ON main.pending_actions WHEN new.status = 'pending'
    BEGIN SELECT RAISE(FAIL, 'database or disk is full'); END`)
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
  db.exec('DROP TRIGGER full_disk')
  goOnline()
  await processQueue()
  await assertFolder(account, 'INBOX', '')
  assert.deepEqual([account.rows('Archive').length, queuedActions(account)], [30, []])
})

test('a mail whose refused move waits for another try ends where it was sent last', async () => {
  const account = await accountWithMails(world, 'a b c d')
  // The three mails are back in INBOX after the refusal, while their move to Archive waits for
  // another try. Each is then sent elsewhere in a different way, and that later wish must replace
  // the waiting one: an empty Archive at the end shows it.
  account.proxy.onCommand(/ UID MOVE /, { refuse: 'NO [OVERQUOTA] Quota exceeded' }, 1)
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX', 'b c d'))
  assert.equal(await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX', 'b')), true)
  const [[pid]] = selection(account, 'INBOX', 'c')
  assert.ok((await moveOneToMailbox(pid!, 'Junk')).success)
  // The source of "c" must be readable although the mail is in the middle of two moves: shown in
  // one folder, but perhaps still in another on the server.
  const read = await fetchRawSourceForPid(pid!)
  assert.match(String(read.success && read.source), /^Subject: c\r$/m)
  const doomed = selection(account, 'INBOX', 'd')
  assert.equal(await ask('delete-messages-from-mailbox', doomed[0], doomed[1], account.id, 'INBOX'), true)

  await processQueue()
  for (const [path, subjects] of Object.entries({ INBOX: 'a', Archive: '', Trash: 'b', Junk: 'c' }))
    await assertFolder(account, path, subjects)
})

test('a mail that was deleted while its move was cut off does not come back as the copy', async () => {
  const account = await accountWithMails(world, 'a b', { withoutExtensions: true })
  // The server has the copy in Archive and the original in INBOX, but the client does not know
  // that the COPY went through. The row already shows the mail in Archive, from where it is
  // deleted.
  account.proxy.onCommand(/ UID COPY /, { cut: 'after' }, 1)
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX', 'a'))
  const [pids, uids] = selection(account, 'Archive')
  await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Archive')
  // The sync finds the copy in Archive without a row. Taking it for a new mail would bring back
  // what the user has just deleted; the queue then has to remove both the copy and the original.
  await account.sync()
  assert.deepEqual(account.rows('Archive'), [])
  await processQueue()
  await assertFolder(account, 'INBOX', 'b')
  await assertFolder(account, 'Archive', '')
})

for (const target of ['the same account', 'another account']) {
  test(`the copy that a discarded move left in ${target} is taken back, unless it is the last one`, async t => {
    for (const isLast of [false, true]) {
      const account = await accountWithMails(world, 'a', { withoutExtensions: true })
      const other = target === 'the same account' ? account : await accountWithMails(world, '')
      const [goOnline, mails] = [goOffline(t), selection(account, 'INBOX')]
      await moveTo(mails, other.id, 'Archive')
      goOnline()
      // Within an account the copy is made by COPY, into another one by APPEND. Cut after either,
      // the copy is in Archive while the original is still in INBOX and the action stays in the
      // queue.
      other.proxy.onCommand(/ (COPY|APPEND) /, { cut: 'after' }, 1)
      await processQueue()
      assert.equal(subjectsOf(await other.onServer('Archive')), 'a')

      // Another device deletes the original, so the copy in Archive is the last one. Taking it
      // back would lose the mail.
      if (isLast) await (await account.other('INBOX')).messageDelete('1', { uid: true })
      // The discard happens offline, so the copy cannot be removed at once. That has to be
      // remembered and made up for after the action itself is gone.
      const goOnlineAgain = goOffline(t)
      await discardAction(readActions(db)[0]!.id)
      goOnlineAgain()
      await until(async () => {
        for (const { id } of [account, other]) BackoffManager.clearBackoff(id)
        await processQueue()
        return readActions(db).length === 0 && activeMoves.size === 0
      })
      // Within one account both names stand for the same object, and the set keeps it from being
      // synced twice.
      for (const each of new Set([account, other])) await each.sync()
      await assertFolder(account, 'INBOX', isLast ? '' : 'a')
      await assertFolder(other, 'Archive', isLast ? 'a' : '')
    }
  })
}

test('the undo of a move into Junk takes back exactly its keywords', async () => {
  const account = await world.addAccount()
  // "$Junk" is there before the first move, so an undo must not remove it. "NonJunk" is the
  // keyword that the move takes away.
  await account.append('INBOX', testMail(), ['NonJunk', '$Junk'])
  await account.sync()
  // The server sets \Recent by itself, so it says nothing about what the move did.
  const keywords = async (path: string) =>
    [...(await account.onServer(path))[0]!.flags].filter(flag => flag !== '\\Recent').sort()
  await ask('move-messages-to-junk-mailbox', ...selection(account, 'INBOX'))
  assert.deepEqual(await keywords('Junk'), ['$Junk', 'Junk'])
  // The undo reverses the actual changes: "Junk" goes and "NonJunk" comes back, while "$Junk"
  // stays because the move had not added it. The ordinary move to the inbox below says instead
  // that the mail is no junk, and removes "$Junk" as well.
  await moveTo(selection(account, 'Junk'), account.id, 'INBOX', { reason: 'undo' })
  assert.deepEqual(await keywords('INBOX'), ['$Junk', 'NonJunk'])
  await ask('move-messages-to-junk-mailbox', ...selection(account, 'INBOX'))
  assert.equal(await ask('move-messages-to-inbox-mailbox', ...selection(account, 'Junk')), true)
  assert.deepEqual(
    [await keywords('INBOX'), [...account.rows('INBOX')[0]!.flags]],
    [['NonJunk'], ['nonjunk']],
  )
})

test('mails that were marked as read on their way out are unread again when they come back, unless somebody read them there', async () => {
  const account = await accountWithMails(world, 'a b c')
  const read = (path: string, subject: string) => {
    const [[pid], [uid]] = selection(account, path, subject)
    return ask('set-mails-as-seen-or-unseen', 'seen', [uid!], account.id, path, [pid!])
  }
  await read('INBOX', 'b')
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'), true)
  // "c" already counts as read through the move, so this changes no flag that can be seen. It
  // still has to be noted as somebody's own reading, or the return would make "c" unread like "a".
  // "b" was read before it left and stays read for that reason.
  await read('Trash', 'c')
  await ask('move-messages-to-inbox-mailbox', ...selection(account, 'Trash'))
  const unread = (await account.onServer('INBOX')).filter(mail => !mail.flags.has('\\Seen'))
  const isUnread = ({ flags }: { flags: Set<string> }) => !flags.has('seen')
  assert.deepEqual([subjectsOf(unread), subjectsOf(account.rows('INBOX').filter(isUnread))], ['a', 'a'])
})

test('a move to the inbox names the mails that stayed', async () => {
  const account = await accountWithMails(world, 'a b')
  await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
  const mails = selection(account, 'Archive')
  const elsewhere = selection(account, 'Archive', 'a')
  // Moves "a" away after the selection of both has been taken, as happens when a window still
  // shows an old list. Its pid is then named as failed, while "b" is moved all the same.
  await moveTo(elsewhere, account.id, 'Trash')
  assert.deepEqual(await ask('move-messages-to-inbox-mailbox', ...mails), {
    ok: false,
    failedPids: elsewhere[0],
  })
  await assertFolder(account, 'INBOX', 'b')
})

test("a missing target is created, but not for a rule; another program's mark stays behind", async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'a' }), ['\\Deleted'])
  await account.sync()
  const [pids, uids] = selection(account, 'INBOX')
  // With keepGoneTarget the missing folder is reported as targetGone and not created. The mail
  // stays in INBOX, from where the next call takes it and creates the folder.
  const gone = await moveMessagesToMailbox(moveItemsOf(pids, uids, account.id, 'INBOX'), account.id, 'New', {
    keepGoneTarget: true,
  })
  assert.partialDeepStrictEqual(gone, { ok: false, targetGone: true })
  assert.equal(await moveTo(selection(account, 'INBOX'), account.id, 'New'), true)
  await assertFolder(account, 'New', 'a')
})

test('a mail in a folder that was created anew is not taken for the one that had its uid there before', async () => {
  const account = await accountWithMails(world, 'a')
  const another = await accountWithMails(world, 'b')
  // The first mail comes from the same account, the second from another one, since these are two
  // ways into a folder.
  for (const [source, subject] of [
    [account, 'a'],
    [another, 'b'],
  ] as const) {
    const folder = `Old ${subject}`
    await (await account.other()).mailboxCreate(folder)
    await account.append(folder, testMail({ subject: 'before' }))
    await account.sync()
    const otherDevice = await account.other('INBOX')
    await otherDevice.mailboxDelete(folder)
    // The new folder counts its uids from 1 again, while the local row of "before" still has uid 1
    // of the old one. The mail that arrives gets uid 1, too, so the number alone would lead to the
    // wrong row; the UIDVALIDITY tells them apart.
    await otherDevice.mailboxCreate(folder)

    const mail = selection(source, 'INBOX')
    assert.equal(await moveTo(mail, account.id, folder), true)
    await account.sync()
    await assertFolder(account, folder, subject)
    assert.deepEqual(pidsOf(account.rows(folder)), mail[0])
  }
})

test('a mail that is archived as read is so on the server, too, if the line breaks between the mark and the move', async () => {
  for (const options of SERVERS) {
    const account = await accountWithMails(world, 'a', options)
    // The command that marks the mail as read never reaches the server. The wish must be kept
    // along with the move, or the later try would archive the mail unread while the local row says
    // read.
    account.proxy.onCommand(/ UID STORE .*Seen/, { cut: 'before' }, 1)
    await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'), true)
    await drainQueue()
    await account.sync()
    assert.ok((await account.onServer('Archive'))[0]?.flags.has('\\Seen'))
    assert.ok(account.rows('Archive')[0]?.flags.has('seen'))
  }
})

test('a bounce is archived as read when the user chose so', async () => {
  const account = await accountWithMails(world, 'bounce')
  world.database.settings.set('appSettings.bounce', { autoCleanup: 'mark-read-archive' })

  const [[pid]] = selection(account, 'INBOX')
  // The mail is an ordinary test mail, so the mark of a bounce is set by hand.
  db.prepare('UPDATE mails SET is_bounce = 1 WHERE pid = ?').run(pid)
  await cleanUpBounce(pid!)
  await assertFolder(account, 'Archive', 'bounce')
  assert.ok(account.rows('Archive')[0]!.flags.has('seen'))
})

test('a mail that is moved again while the copy of its discarded move is taken back is in its new place alone', async t => {
  const [account, other] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  const goOnline = goOffline(t)
  await moveTo(selection(account, 'INBOX'), other.id, 'Archive')
  goOnline()
  // Leaves a copy in the other account's Archive, with the original still in INBOX and the move in
  // the queue.
  other.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  await processQueue()
  BackoffManager.clearAll()

  const look = / UID SEARCH /
  // Slows down the steps in which the discarded move looks for its copy, which opens a gap of half
  // a second for the new move to the same folder.
  for (const command of [look, / UID FETCH .*RFC822.SIZE/]) other.proxy.onCommand(command, { delay: 500 }, 1)
  const { length } = other.proxy.commands
  await discardAction(readActions(db)[0]!.id)
  await until(() => other.proxy.commands.slice(length).some(line => look.test(line)))
  // Starts while the old copy is being looked for. The clean-up must not delete the mail that this
  // move brings, and the old copy must not remain beside it: one "a" in Archive and none in INBOX.
  assert.equal(await moveTo(selection(account, 'INBOX'), other.id, 'Archive'), true)
  await until(async () => {
    await processQueue()
    return readActions(db).length === 0 && activeMoves.size === 0
  })
  for (const each of [account, other]) await each.sync()
  await assertFolder(account, 'INBOX', '')
  await assertFolder(other, 'Archive', 'a')
})

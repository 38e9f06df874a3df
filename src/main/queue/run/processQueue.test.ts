/*
 * Replays queued mail changes against test accounts and compares the outcome in the queue's action
 * rows, on the server and in the local mail rows. Trouble is staged through `account.proxy`, which
 * refuses, delays or cuts commands that match a pattern, until it is cleared or its count is used
 * up. `processQueue` makes one run, after which a change may still be pending; `drainQueue`
 * carries on and returns the errors of failed actions, so an empty list is the sign of success.
 * `account.other` acts as a second mail client on the same account. Backoff and sign-in gates
 * outlive a run, so some tests lift them before going on.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allowSignInRetry, forgetSignInGate } from '#main/connections/AccountSignInGate.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { withdrawSupersededFlagActions } from '#main/localCopy/queue/overtaking.ts'
import { uidsKnownForFetch } from '#main/localCopy/queue/PendingMoveActions.ts'
import { failAction, readAction, readActions } from '#main/localCopy/queue/queueRows.ts'
import { beginOnlineMove, openUserFlagWrite } from '#main/localCopy/queue/UserFlagWrites.ts'
import { foldersInUse } from '#main/owed/removals.ts'
import { threadArrivingRow } from '#main/threads/QuickThreading.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import {
  drainQueue,
  type QueueAccount,
  queueDelete,
  queueFlags,
  queueMove,
  rowOf,
  useQueueAccounts,
} from '#test/mail/queuedMail.ts'
import { whileOffline } from '#test/tagging.ts'
import { discardAction, retryAction } from '../endings/retryAndDiscard.ts'
import { settleQueuedMovesForAccountRemoval } from '../endings/sweeps.ts'
import { placeMovedRow } from '../MovedRowPlacement.ts'
import { processQueue } from './processQueue.ts'

const newAccount = useQueueAccounts()

/**
 * Checks once per turn of the event loop, so that sockets and timers get to work between two
 * checks; waiting on resolved promises alone would starve them. There is no time limit: a
 * condition that never comes true hangs the test.
 */
async function until(condition: () => unknown): Promise<void> {
  while (!condition()) await new Promise(setImmediate)
}

test('a network failure costs no attempt and ends the run', async () => {
  const account = await newAccount()
  const ids = [
    queueMove([await account.receive('a')], 'Archive'),
    queueMove([await account.receive('b')], 'Archive'),
  ]
  // Only one command is cut, before the server acts on it. The second move would have gone through
  // had the run continued, so finding it still pending proves that the run stopped.
  account.proxy.onCommand(/UID MOVE/, { cut: 'before' }, 1)
  assert.equal(await processQueue(), 0)
  assert.deepEqual(
    ids.map(id => readAction(db, id)).map(action => [action?.status, action?.attempts]),
    [
      ['pending', 0],
      ['pending', 0],
    ],
  )
  assert.ok(BackoffManager.isInBackoff(account.id))
})

test('a refused move fails at its fifth try and holds up only its own mail, until it is retried', async () => {
  const account = await newAccount()
  const [a, b] = [await account.receive('a'), await account.receive('b')]
  const refused = queueMove([a], 'Archive')
  // More than a run takes on.
  for (let index = 0; index < 60; index++) queueMove([a], index % 2 ? 'Junk' : 'Trash')
  // Queued behind sixty moves that cannot start before the refused one is settled. They must not
  // use up the room in a run, or this mail would never get its turn.
  queueMove([b], 'Trash')
  account.proxy.onCommand(/UID MOVE 1 "?Archive/, { refuse: 'NO [NOPERM] Permission denied' })

  // One error for sixty-one moves of the same mail: those behind the refused one wait and do not
  // fail with it.
  assert.deepEqual(await drainQueue(), ['[NOPERM] Permission denied'])
  assert.equal(readAction(db, refused)?.attempts, 5)
  assert.deepEqual(await account.onServer(), ['INBOX/a', 'Trash/b'])

  account.proxy.clear()
  assert.deepEqual(retryAction(refused), { ok: true })
  assert.deepEqual(await drainQueue(), [])
  // The retried move goes to Archive, then the sixty others follow in order. The last has index
  // 59, which is odd, so the mail ends in Junk.
  assert.deepEqual(await account.onServer(), ['Junk/a', 'Trash/b'])
  await account.assertRowsAgree()
})

test('a change that an overloaded server wants later waits for it, however often, but not for ever', async context => {
  const account = await newAccount()
  const id = queueMove([await account.receive('a')], 'Archive')
  for (const words of ['Request is throttled. Suggested Backoff Time: 10', '[UNAVAILABLE] Backend is down']) {
    account.proxy.clear()
    account.proxy.onCommand(/UID (MOVE|COPY)/, { refuse: `NO ${words}` })
    // Six runs, one more than the five tries after which a plain refusal fails. Status and
    // attempts must look untouched, while the server's words are still kept in `last_error`.
    for (let run = 0; run < 6; run++) await processQueue()
    const action = readAction(db, id)
    assert.deepEqual([action?.status, action?.attempts], ['pending', 0])
    assert.ok(action?.last_error?.includes(words))
  }
  // Puts the clock 25 hours ahead, which is past the time such a change may wait. The real time is
  // taken from `performance`, because calling `Date.now` inside its own mock would recurse without
  // end.
  const clock = context.mock.method(
    Date,
    'now',
    () => performance.timeOrigin + performance.now() + 25 * 3_600_000,
  )
  for (let run = 0; run < 6; run++) await processQueue()
  assert.equal(readAction(db, id)?.status, 'failed')
  clock.mock.restore()
  retryAction(id)
  account.proxy.clear()
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['Archive/a'])
})

test('a clock that was set back does not turn a chain around', async context => {
  const account = await newAccount()
  const pid = await account.receive('a')
  queueMove([pid], 'Archive')
  // The second move is queued at one second after the epoch, decades before the first. Sorted by
  // time, the chain would run Trash first and leave the mail in Archive.
  const clock = context.mock.method(Date, 'now', () => 1000)
  queueMove([pid], 'Trash')
  clock.mock.restore()
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['Trash/a'])
})

test('an account that does not answer, or drops its line, holds up no other one', async () => {
  const [silent, well] = [await newAccount({ plain: true }), await newAccount()]
  const mails = [await well.receive('across'), await well.receive('own'), await well.receive('behind')]
  // The delay is far longer than the test lasts; the `cut` further down is what ends this command.
  silent.proxy.onCommand(/UID COPY/, { delay: 60_000 }, 1)
  const slow = queueMove([await silent.receive('slow')], 'Archive')
  const across = queueMove([mails[0]!], 'INBOX', { to_mail_account_id: silent.id })
  queueMove([mails[1]!], 'Archive')
  queueMove([mails[2]!], 'Archive')
  silent.proxy.onCommand(/APPEND/, { cut: 'before' }, 1)

  const running = processQueue()
  // Four moves are queued. Two left means that both moves within the healthy account are done,
  // while the slow one is still being processed and the one across accounts has not finished
  // either.
  await until(() => readActions(db).length === 2 && readAction(db, slow)?.status === 'processing')
  // While it lasts, neither a second run nor the user starts it again.
  await processQueue()
  assert.deepEqual(await discardAction(slow), { ok: false, busy: true })
  silent.proxy.cut()
  await running
  assert.deepEqual([readAction(db, across)?.status, readAction(db, across)?.attempts], ['pending', 0])
  // The move across starts in the healthy account, but it was the other server that dropped the
  // line. The backoff must land there alone, or the source account would be held up for nothing.
  assert.deepEqual(
    [well, silent].map(({ id }) => BackoffManager.isInBackoff(id)),
    [false, true],
  )

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await well.onServer(), ['Archive/behind', 'Archive/own'])
  assert.deepEqual(await silent.onServer(), ['Archive/slow', 'INBOX/across'])
})

test('a change that waits for a server that does not answer can be taken back', async () => {
  const account = await newAccount({ plain: true })
  const id = queueMove([await account.receive('a')], 'Archive')
  // Drops the connection that is already open, so that the run has to sign in again and gets stuck
  // there.
  await cleanupImapConnectionForAccount(account.id)
  account.proxy.onCommand(/LOGIN|AUTHENTICATE/, { delay: 60_000 })
  // Forgets the commands seen so far; an earlier sign-in would otherwise satisfy the wait below at
  // once.
  account.proxy.commands.length = 0
  const running = processQueue()
  await until(() => account.proxy.commands.some(line => /LOGIN|AUTHENTICATE/.test(line)))
  // The action can go because the run is still at the sign-in and has sent nothing of the move.
  // Compare the slow copy above, which is under way and answers `busy`.
  assert.deepEqual(await discardAction(id), { ok: true })
  account.proxy.clear()
  account.proxy.cut()
  await running
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['INBOX/a'])
})

test('an account that refuses its sign-in or its certificate costs its changes no attempt', async () => {
  const account = await newAccount()
  const id = queueMove([await account.receive('a')], 'Archive')
  account.proxy.onCommand(/LOGIN|AUTHENTICATE/, { refuse: 'NO [AUTHENTICATIONFAILED] Wrong password' })
  for (let run = 0; run < 6; run++) {
    // Lets each run try the sign-in again, so that the refusal is met repeatedly and not just
    // remembered from the first run.
    allowSignInRetry()
    await processQueue()
  }
  assert.deepEqual([readAction(db, id)?.status, readAction(db, id)?.attempts], ['pending', 0])
  account.proxy.clear()
  forgetSignInGate(account.id)
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.onServer(), ['Archive/a'])
})

test('a renumbered folder ends its actions for good, and the rows come back', async () => {
  const account = await newAccount()
  const pid = await account.receive('a')
  const id = queueMove([pid], 'Archive')
  queueMove([pid], 'Trash')
  // With a new UIDVALIDITY the stored uids no longer name the same mails. The first move ends on
  // that, and the second ends because it depended on the first.
  await account.renumber('INBOX')

  assert.deepEqual(await drainQueue(), [
    'uidvalidity: INBOX',
    'dependency: predecessor refused, its folder was renumbered on the server',
  ])
  assert.deepEqual([rowOf(pid)?.path, await account.onServer()], ['INBOX', ['INBOX/a']])
  // The old uid cannot become valid again, so a retry is turned down. The failed actions must not
  // keep their folders in use either.
  assert.deepEqual(retryAction(id), { ok: false })
  assert.equal(foldersInUse(account.id).size, 0)
})

for (const what of ['delete', 'move'])
  test(`a discarded ${what} leaves no mark that another program could expunge`, async () => {
    const account = await newAccount({ plain: what === 'move' })
    const pid = await account.receive('a')
    const id = what === 'move' ? queueMove([pid], 'Archive') : queueDelete(pid)
    // The `\Deleted` mark reaches the server, but its answer is lost. For the move, the plain
    // account is what brings this mark about, as it copies first and then marks the original.
    account.proxy.onCommand(/ UID STORE .*Deleted/, { cut: 'after' }, 1)
    await processQueue()
    await account.other.mailboxOpen('INBOX')
    const marked = () => account.other.search({ deleted: true }, { uid: true })
    assert.deepEqual(await marked(), [1])
    BackoffManager.clearBackoff(account.id)
    // The discard is accepted without a connection, but the mark can only be removed by a later
    // run that reaches the server. Until then the other client still finds uid 1 marked.
    await whileOffline(async () => {
      assert.deepEqual(await discardAction(id), { ok: true })
      await processQueue()
    })
    assert.deepEqual(await marked(), [1])
    await processQueue()
    // The other client learns of the change through `noop`. A result of `[1]` turns into "1" and
    // keeps the loop going; an empty one turns into an empty string and ends it.
    while ((await marked())?.toString()) await account.other.noop()
  })

test('a later move goes on when the mark before it is discarded', async () => {
  const account = await newAccount()
  const pid = await account.receive('a')
  const mark = queueFlags('set_seen_bulk', [pid])
  queueMove([pid], 'Archive')
  // Stays in force for the second drain as well. The move gets through because the discarded mark
  // no longer stands before it.
  account.proxy.onCommand(/UID STORE/, { refuse: 'NO Never' })
  await drainQueue()
  assert.deepEqual(await discardAction(mark), { ok: true })
  assert.deepEqual(await drainQueue(), [])
  await account.assertRowsAgree()
})

test('discarding the middle of a chain puts the row where the server has the mail, without its history', async () => {
  const account = await newAccount()
  // Occupies uid 1 in Archive, so the mail that has uid 1 in INBOX becomes uid 2 there. A row put
  // back with its old number would stand for the wrong mail.
  await account.receive('holds uid 1', { path: 'Archive' })
  const pid = await account.receive('a')
  threadArrivingRow(db, account.id, pid)
  queueMove([pid], 'Archive')
  const middle = queueMove([pid], 'Junk')
  // The event below carries the same action id. When the middle move is discarded this one fails
  // with it, and the event must go too, since the mail never reached Trash.
  queueMove([pid], 'Trash', { history_action_id: 'second' })
  createEvent({
    thread_id: `${account.id}:a@example.org`,
    mail_pid: pid,
    event_type: 'moved',
    action_id: 'second',
  })
  account.proxy.onCommand(/UID (MOVE|COPY) .*Junk/, { refuse: 'NO Never' })
  await drainQueue()

  assert.deepEqual(await discardAction(middle), { ok: true })
  assert.deepEqual(await drainQueue(), ['dependency: predecessor discarded'])
  assert.equal(db.prepare('SELECT 1 FROM thread_events WHERE mail_pid = ?').get(pid), undefined)
  await account.assertRowsAgree()
})

test('a mail that was to come back into a folder shows where it is when that move is discarded', async () => {
  const account = await newAccount()
  await account.receive('holds uid 1', { path: 'Archive' })
  const pid = await account.receive('a')
  queueMove([pid], 'Archive')
  queueMove([pid], 'Trash')
  queueFlags('set_seen_bulk', [pid])
  // The row lies in Archive ahead of this move. When the first move is replayed,
  // `placeReplayedRows` finds Archive among the queued targets and treats the mail as passing
  // through, so discarding this move must bring the row to Trash.
  const back = queueMove([pid], 'Archive')
  account.proxy.onCommand(/UID STORE/, { refuse: 'NO Never' })
  await drainQueue()

  await discardAction(back)
  assert.deepEqual(await account.onServer(), ['Archive/holds uid 1', 'Trash/a'])
  await account.assertRowsAgree()
})

test('a move behind a waiting flag knows the uid that the move before them left', async () => {
  const account = await newAccount()
  await account.receive('holds uid 1', { path: 'Archive' })
  const pid = await account.receive('a')
  queueMove([pid], 'Archive')
  queueFlags('set_seen_bulk', [pid])
  const second = queueMove([pid], 'Trash')
  account.proxy.onCommand(/UID STORE/, { refuse: 'NO Never' })
  await drainQueue()

  // The row already lies in Trash, but the mail is still in Archive, under uid 2 because uid 1 was
  // taken. Archive must count that number as known although no row there holds it.
  assert.deepEqual(uidsKnownForFetch(db, account.id, 'Archive', [], 0), new Set([2]))
  assert.deepEqual(await discardAction(second), { ok: true })
  await account.assertRowsAgree()
})

test('discarded moves bring back second copies, and rows that an earlier move still needs', async () => {
  const account = await newAccount()
  await account.receive('holds uid 2', { path: 'Archive' })
  await account.receive('holds uid 2 as well', { path: 'Archive' })
  await account.receive('twice')
  const second = await account.receive('twice')
  const [first, later] = [queueMove([second], 'Archive'), queueMove([second], 'Trash')]

  await discardAction(later)
  assert.equal(rowOf(second)?.path, 'Archive')
  const known = (path: string) => uidsKnownForFetch(db, account.id, path, [{ pid: second, uid: 2 }], 0)
  // Nothing has been sent, so the 2 in the row is still its INBOX number. Archive has another mail
  // with uid 2, which must not pass for known because of this row.
  assert.deepEqual([known('INBOX'), known('Archive')], [new Set([2]), new Set()])
  await discardAction(first)
  await account.assertRowsAgree()
})

test('removing an account takes back the moves into it and drops the rows that came from it', async () => {
  const [stays, goes] = [await newAccount(), await newAccount()]
  const incoming = await goes.receive('incoming')
  queueMove([await stays.receive('outgoing')], 'INBOX', { to_mail_account_id: goes.id })
  queueMove([incoming], 'Archive', { to_mail_account_id: stays.id })
  // Both directions are covered: the outgoing mail returns to its own account, while the incoming
  // one loses its row, as its source is going away.
  await settleQueuedMovesForAccountRemoval(goes.id)
  assert.deepEqual([readActions(db), rowOf(incoming)], [[], undefined])
  await stays.assertRowsAgree()
})

test('newer changes narrow and withdraw queued ones; the rest follows a mail that was moved online', async () => {
  const account = await newAccount()
  const pids = [await account.receive('a'), await account.receive('b'), await account.receive('c')]
  const id = queueFlags('set_seen_bulk', pids)
  assert.equal(queueFlags('set_seen_bulk', pids), id)
  queueFlags('set_flag_color_bulk', [pids[0]!], { color: 'green' })
  // Only the first mail leaves the queued read mark, which stays for the other two. The colour
  // change below names that mail alone, so it is withdrawn as a whole.
  assert.equal(
    withdrawSupersededFlagActions(account.id, { family: 'seen', add: false, pids: [pids[0]!] }).marked,
    1,
  )
  assert.equal(withdrawSupersededFlagActions(account.id, { family: 'flag', add: false, pids }).withdrawn, 1)

  const move = await beginOnlineMove([pids[2]!])
  // The open online move holds back the queued read mark, whose mails include the one being moved.
  assert.equal(await processQueue(), 0)
  await account.other.mailboxOpen('INBOX')
  const answer = await account.other.messageMove('3', 'Archive', { uid: true })
  assert.ok(answer)
  placeMovedRow(db, {
    pid: pids[2]!,
    mailboxId: `${account.id}-Archive`,
    mailboxPath: 'Archive',
    uid: 1,
    uidValidity: answer.uidValidity,
  })
  // Comes after the row has its place in Archive, so that the waiting read mark finds the mail
  // under its new uid 1 and the move to Trash starts from there.
  move.end()
  queueMove([pids[2]!], 'Trash')

  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.flagsOnServer('INBOX'), { a: [], b: ['\\Seen'] })
  assert.deepEqual(await account.flagsOnServer('Trash'), { c: ['\\Seen'] })
})

test('a move waits for the flag writes of its mails, but not forever', async () => {
  const write = openUserFlagWrite()
  write.add([5, 6])
  const impatient = await beginOnlineMove([5], 1)
  assert.deepEqual(write.overtaken(), new Set([5]))
  // Not awaited here, because it waits for `write.end()` below. The move of mail 5 gave up waiting
  // after its short limit and so overtook the write; mail 6 must not be counted as overtaken.
  const patient = beginOnlineMove([6])
  write.end()
  for (const move of [impatient, await patient]) move.end()
  assert.deepEqual(write.overtaken(), new Set([5]))
})

test('a read mark that the folder cannot keep is taken back', async () => {
  const account = await newAccount()
  const pid = await account.receive('a')
  db.prepare(`UPDATE mails SET flags = '["seen","answered"]' WHERE pid = ?`).run(pid)
  queueFlags('set_seen_bulk', [pid])
  // The folder now claims to keep `\Answered` alone. The local read mark is therefore dropped,
  // while the answered flag stays.
  account.proxy.onAnswer(/PERMANENTFLAGS/, { edit: () => '* OK [PERMANENTFLAGS (\\Answered)] Limited' })
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(rowOf(pid)?.flags, new Set(['answered']))
})

test('a bulk action without pids is never sent', async () => {
  const account = await newAccount()
  await account.receive('a')
  // Uid 1 does exist in this folder, so the mail would show a flag if the action were sent by uid.
  enqueueAction('set_seen_bulk', account.id, { mailbox_path: 'INBOX', mail_uids: [1] })
  assert.deepEqual(await drainQueue(), ['migration:missing-mail-pids'])
  assert.deepEqual(await account.flagsOnServer('INBOX'), { a: [] })
})

test('a queued tag goes out only while the mail still has it, and a contrary one withdraws it', async () => {
  const account = await newAccount()
  const tagId = Number(
    db.prepare(`INSERT INTO tags (name, color_hex) VALUES ('Work', 'ff0000')`).run().lastInsertRowid,
  )
  const queueTag = (type: 'add_tag' | 'remove_tag', pid: number) =>
    enqueueAction(type, account.id, {
      mail_uid: rowOf(pid)?.uid,
      mail_pid: pid,
      mailbox_path: 'INBOX',
      tag_name: '$Work',
      tag_id: tagId,
      keywords: ['$Work'],
    })
  queueTag('add_tag', await account.receive('tagged'))
  // This row is what says that the mail still has the tag. The next mail gets none, so its queued
  // tag is dropped without an error.
  db.prepare(
    `INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (?, ?, 'tagged@example.org')`,
  ).run(tagId, account.id)
  queueTag('add_tag', await account.receive('taken off'))
  const removed = await account.receive('removed', { flags: ['$Work'] })
  const withdrawn = queueTag('add_tag', removed)
  queueTag('remove_tag', removed)

  assert.equal(readAction(db, withdrawn), undefined)
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual(await account.flagsOnServer('INBOX'), { tagged: ['$Work'], 'taken off': [], removed: [] })
})

async function queueSnooze(account: QueueAccount): Promise<{ id: number; state(): unknown }> {
  const pid = await account.receive('a')
  const id = queueMove([pid], 'Archive')
  db.prepare(`
    INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, move_state, queued_move_action_id)
    VALUES (?, ?, 'INBOX', 0, 0, 'queued', ?)
  `).run(pid, account.id, id)
  return {
    id,
    // Gives undefined once the snooze row is gone, which is how a completed discard shows.
    state: () =>
      db.prepare('SELECT move_state FROM snoozed_mails WHERE mail_account_id = ?').pluck().get(account.id),
  }
}

// Cut before the command, the mail never left, so the discard removes the snooze. Cut after it,
// the server has already moved the mail, and the snooze is confirmed instead.
for (const [cut, place, state] of [
  ['before', 'INBOX/a', undefined],
  ['after', 'Archive/a', 'confirmed'],
] as const) {
  test(`a snooze whose move was cut ${cut} the command is discarded only as far as the server allows`, async () => {
    const account = await newAccount()
    const snooze = await queueSnooze(account)
    account.proxy.onCommand(/UID MOVE/, { cut }, 1)
    await processQueue()
    failAction(db, snooze.id, 'replay timeout')
    await discardAction(snooze.id)

    assert.deepEqual(await drainQueue(), [])
    assert.deepEqual([await account.onServer(), snooze.state()], [[place], state])
    await account.assertRowsAgree()
  })
}

test('a snooze in a renumbered folder waits for the user, and then moves after all', async () => {
  const account = await newAccount()
  const snooze = await queueSnooze(account)
  await account.renumber('INBOX')
  assert.deepEqual(await drainQueue(), ['reconciliation:unresolved: folder renumbered on the server'])
  // Unlike the plain move out of a renumbered folder, this action can be retried and then
  // finishes.
  retryAction(snooze.id)
  assert.deepEqual(await drainQueue(), [])
  assert.deepEqual([await account.onServer(), snooze.state()], [['Archive/a'], 'confirmed'])
  await account.assertRowsAgree()
})

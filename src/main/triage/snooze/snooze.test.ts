/*
 * Runs the snooze code against test mail servers and checks each step in three places: the local
 * database, the server as a second client sees it, and the notifications shown. Most tests add an
 * account of their own, put a mail on its server, sync, snooze, make the snooze due by changing
 * the database or the clock, and let processDueSnoozes run. The database, the list of
 * notifications and the Gmail account are shared by the tests, and processDueSnoozes works across
 * accounts, so a due snooze left behind by one test would change the counts in the next.
 * Interruptions and refusals are staged by a proxy before the server, by working offline, or by
 * writing half-finished rows by hand.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { copyMailsToLocalFolder } from '#main/actions/copy/localTransfer.ts'
import { activeMoves } from '#main/actions/move/activeMoves.ts'
import { moveOneToMailbox } from '#main/actions/move/singleMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { openMailOfNotification } from '#main/desktop/createThreadWindow.ts'
import { deleteLocalMailbox } from '#main/folders/local/deleteLocalMailbox.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { createOrUpdateMailbox } from '#main/localCopy/folders/MailboxDAO.ts'
import { IS_SNOOZED_SQL, SNOOZE_COUNT_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { decideReconciliation } from '#main/queue/snoozeLocation.ts'
import { provideClickedMailOpener } from '#main/runtime/SystemNotifications.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { EXPECT_GONE_MAILS } from '#main/sync/reconcile/restoredMails.ts'
import { notifications } from '#platform/notifications.ts'
import { windows } from '#platform/windows.ts'
import { ask, selection } from '#test/mailWorldActions.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import {
  assertSameAsServer,
  startGmailWorld,
  type TestAccount,
  testMail,
  until,
} from '#test/syncedAccount.ts'
import { drainQueue, whileOffline } from '#test/tagging.ts'
import { listSnoozeOrphansByThread, listSnoozes } from './SnoozeDAO.ts'
import { scheduleSnooze, scheduleSnoozes } from './scheduleSnooze.ts'
import { ensureSnoozedMailbox } from './snoozedFolder.ts'
import { repairInterruptedSnoozes } from './snoozeRepair.ts'
import { processDueSnoozes, unsnoozeMany, unsnoozeNow, wakeOrphanedSnoozedMail } from './wakeUp.ts'

const { world, gmail, account: onGmail, close } = await startGmailWorld()
after(close)

/**
 * Collects titles across all tests. The first test compares the whole list without emptying it, so
 * it has to run before anything else notifies; later tests that need the exact list set its length
 * to 0 first.
 */
const notified: string[] = []
mock.method(notifications, 'isSupported', () => true)
/**
 * Holds the click listener of the notification created last, so a test can play the user's click
 * by calling it.
 */
let click: () => void
let notice = ''
// Stands in for the desktop's notification: a title counts only once show() is called, not on
// creation.
mock.method(notifications, 'create', ({ title, body }: { title: string; body: string }) => ({
  show() {
    notified.push(title)
    notice = body
  },
  on(event: string, listener: () => void) {
    if (event === 'click') click = listener
  },
}))

const HOUR_MS = 60 * 60_000

/** A read mail in Archive. */
async function accountWithMail(subject?: string, headers = {}) {
  // A fresh account per call keeps message number 1 in Archive unambiguous, which the tests use to
  // move the mail from another client. The mail starts as read, so "unread" later on can only come
  // from a wake-up.
  const account = await world.addAccount()
  await account.append('Archive', testMail({ subject, headers }), ['\\Seen'])
  await account.sync()
  return { account, mail: account.rows('Archive')[0]! }
}

/**
 * The time is taken from Date.now() at the call, so under a mocked clock it follows that clock.
 * With 0 hours the wake time is no longer in the future when it is checked, and the snooze is
 * rejected.
 */
const snooze = (mailPid: number, hours = 1) =>
  scheduleSnooze({ mailPid, wake_at: Date.now() + hours * HOUR_MS })
const snoozesOf = (account: TestAccount) => listSnoozes().filter(row => row.mail_account_id === account.id)
/**
 * Counts local rows, not mails on the server: [1, 0] means one in Archive and none in Snoozed.
 */
const rowCounts = (account: TestAccount) => ['Archive', 'Snoozed'].map(path => account.rows(path).length)

/** What "All Snoozed" lists of the account. */
const listedAsSnoozed = (account: TestAccount) =>
  db
    .prepare<[number], string>(`
      SELECT mb.path FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
      WHERE m.mail_account_id = ? AND ${IS_SNOOZED_SQL} ORDER BY mb.path`)
    .pluck()
    .all(account.id)

/**
 * A wake_at of 1 is in the past on any realistic clock. Only this account's snoozes are made due,
 * but the run that follows takes every account, so the number returned is this account's alone
 * only if no other snooze is due.
 */
function wakeWhatIsSnoozed(account: TestAccount): Promise<number> {
  db.prepare('UPDATE snoozed_mails SET wake_at = 1 WHERE mail_account_id = ?').run(account.id)
  return processDueSnoozes()
}

/** The folders that hold a mail on the server, with its read state. */
async function whereabouts(account: TestAccount): Promise<string> {
  // Asks the server through a second client, which the proxy's cuts and refusals do not touch, so
  // the answer holds even while the app's own connection is disturbed. Each copy gives an entry,
  // as in "Archive unread,INBOX unread", in the order in which the server lists its folders; no
  // mail at all gives an empty string.
  const found: string[] = []
  for (const { path } of await (await account.other()).list()) {
    for (const { flags } of await account.onServer(path))
      found.push(`${path} ${flags.has('\\Seen') ? 'read' : 'unread'}`)
  }
  return found.join()
}

test('a snoozed mail waits in Snoozed and comes back unread, once', async () => {
  const { account, mail } = await accountWithMail('Later')
  assert.deepEqual(await snooze(mail.pid, 0), { ok: false, reason: 'invalid-wake-time' })
  // The second call finds the mail already in Snoozed. It must change the existing snooze: a
  // second row, or Snoozed as the original folder, would send the mail back to the wrong place.
  assert.deepEqual([await snooze(mail.pid), await snooze(mail.pid, 2)], [{ ok: true }, { ok: true }])
  assert.deepEqual(
    snoozesOf(account).map(row => [row.original_mailbox_path, row.move_state]),
    [['Archive', 'confirmed']],
  )
  assert.deepEqual([await processDueSnoozes(), await whereabouts(account)], [0, 'Snoozed read'])

  // The second run starts while the first is still under way. Only one of them may take the
  // snooze, or the user would be notified twice.
  assert.deepEqual(await Promise.all([wakeWhatIsSnoozed(account), processDueSnoozes()]), [1, 0])
  assert.deepEqual(
    [await whereabouts(account), snoozesOf(account), notified],
    ['Archive unread', [], ['Later']],
  )
  // Both accepted calls leave an event, the rejected one leaves none. The filter on the ending
  // "snoozed" also lets "unsnoozed" through.
  const events = db
    .prepare('SELECT event_type FROM thread_events WHERE mail_pid = ? ORDER BY id')
    .pluck()
    .all(mail.pid)
  assert.deepEqual(
    events.filter(type => String(type).endsWith('snoozed')),
    ['snoozed', 'snoozed', 'unsnoozed'],
  )
})

test('mails of a conversation that were snoozed together come back with one notification, others with their own', async () => {
  const { account, mail } = await accountWithMail('Plan')
  // The replies get dates one and two minutes ahead, so the order within the conversation is
  // fixed. In the group of two, "Re: Plan" is the newer mail, and its subject becomes the title.
  for (const [minute, subject] of ['Re: Plan', 'Re: Plan, later'].entries()) {
    const headers = { 'In-Reply-To': `<${mail.message_id}>` }
    const date = new Date(Date.now() + (minute + 1) * 60_000)
    await account.append('Archive', testMail({ subject, headers }), ['\\Seen'], date)
  }
  await account.sync()
  const pidOf = new Map(account.rows('Archive').map(row => [row.subject, row.pid]))
  const snoozeAs = (subjects: string[], wakeAt: number) =>
    scheduleSnoozes({ mailPids: subjects.map(subject => pidOf.get(subject)!), wake_at: wakeAt })
  const wakeAt = Date.now() + HOUR_MS
  await snoozeAs(['Plan', 'Re: Plan'], wakeAt)
  // One second of difference is enough to make this a snooze of its own, with its own
  // notification.
  await snoozeAs(['Re: Plan, later'], wakeAt - 1_000)
  notified.length = 0
  // Shifts the times instead of setting them to 1, because equal times would merge the two groups.
  // One hour ahead becomes one hour ago, and the second between the groups remains.
  db.prepare('UPDATE snoozed_mails SET wake_at = wake_at - ?').run(2 * HOUR_MS)
  assert.equal(await processDueSnoozes(), 3)
  assert.deepEqual(notified.sort(), ['Re: Plan', 'Re: Plan, later'])
  assert.ok(account.rows('Archive').every(row => !row.flags.has('seen')))
})

test('a click on the notification opens the mail, also when another device has just filed it', async t => {
  const { account, mail } = await accountWithMail('Filed')
  await snooze(mail.pid)
  await wakeWhatIsSnoozed(account)
  // The wake-up's own move has to be over before the other client moves the mail on, or the two
  // would overlap.
  await until(() => activeMoves.size === 0)
  await (await account.other('Archive')).messageMove('1', 'INBOX')
  // A watched folder tells at once that it has gone, and the other one is read later.
  db.prepare('DELETE FROM mails WHERE mail_account_id = ?').run(account.id)
  // The call is recorded although it throws, so the title can be read from its arguments without a
  // real window.
  const opened = t.mock.method(windows, 'create', () => {
    throw new Error('No window opens')
  })
  provideClickedMailOpener(openMailOfNotification)
  click()
  // The local row is gone, so the mail has to be found anew before a window can open; until waits
  // for that.
  assert.match(await until(() => opened.mock.calls[0]?.arguments[0]?.title), /Filed/)
})

test('a snoozed mail that only gets another time keeps its note and stays without notification', async () => {
  const { mail } = await accountWithMail()
  const details = () => listSnoozes(mail.pid).map(({ note, notify }) => [note, notify])
  const wake_at = Date.now() + HOUR_MS
  assert.ok((await scheduleSnooze({ mailPid: mail.pid, wake_at, note: 'Ask Bob', notify: false })).ok)
  // Leaves out note and notify, which must mean "as before". The next call passes null and true,
  // and these do replace the old values.
  assert.deepEqual(await scheduleSnoozes({ mailPids: [mail.pid], wake_at }), { snoozedPids: [mail.pid] })
  assert.deepEqual(details(), [['Ask Bob', 0]])
  await scheduleSnooze({ mailPid: mail.pid, wake_at, note: null, notify: true })
  assert.deepEqual(details(), [[null, 1]])
})

test('a mail without Message-ID is snoozed too where the server does not say what became of its number', async () => {
  const { account, mail } = await accountWithMail(undefined, { 'Message-ID': null })
  // Takes the COPYUID part out of the server's answer, so the app is not told which number the
  // mail got in the new folder. Without a Message-ID it cannot search for the mail by that either.
  account.proxy.onAnswer(/COPYUID/, { edit: line => line.replace(/\[COPYUID[^\]]*\] ?/, '') })
  assert.deepEqual(await snooze(mail.pid), { ok: true })
  await account.sync()
  assert.deepEqual([await wakeWhatIsSnoozed(account), await whereabouts(account)], [1, 'Archive unread'])
})

test('a snooze that gets another time keeps that, whichever of the two was set while the clock was ahead', async t => {
  const year = 365 * 24 * HOUR_MS
  const now = Date.now()
  // Only Date is mocked. Real timers go on, so waiting for the servers still works.
  t.mock.timers.enable({ apis: ['Date'], now })
  // Each pair says how far the clock is ahead at the first and at the second snooze. In the first
  // round the later snooze is stored as now + one year + 72 hours; in the second round only the
  // replaced one was.
  for (const ahead of [
    [0, year],
    [year, 0],
  ]) {
    t.mock.timers.setTime(now)
    const { mail } = await accountWithMail()
    for (const ms of ahead) {
      t.mock.timers.setTime(now + ms)
      assert.ok((await snooze(mail.pid, 72)).ok)
    }
    t.mock.timers.setTime(now)
    // Once the clock is right again, this run has to bring a time set in the "future" back to the
    // 72 hours that were asked for, and leave a correct one alone.
    await processDueSnoozes()
    assert.equal(listSnoozes(mail.pid)[0]?.wake_at, now + 72 * HOUR_MS)
  }
})

test('offline both moves wait in the queue, and no mail wakes before it has moved in', async () => {
  const { account, mail } = await accountWithMail()
  await whileOffline(async () => {
    assert.deepEqual(await snooze(mail.pid), { ok: true, queuedForSync: true })
    // The snooze is due from here on, but its mail has not reached Snoozed on the server, so the
    // run wakes nothing.
    assert.deepEqual([await wakeWhatIsSnoozed(account), snoozesOf(account)[0]?.syncState], [0, 'queued'])
  })
  await drainQueue()
  assert.equal(await whereabouts(account), 'Snoozed read')
  // The mail is in Snoozed now, so waking works offline: the snooze ends here at once, and the
  // server follows when the queue is drained.
  await whileOffline(processDueSnoozes)
  assert.deepEqual(snoozesOf(account), [])
  await drainQueue()
  assert.equal(await whereabouts(account), 'Archive unread')
})

test('a mail that another device has brought back before it is due stays read, and nobody is reminded', async () => {
  const { account, mail } = await accountWithMail()
  await snooze(mail.pid)
  await (await account.other('Snoozed')).messageMove('1', 'Archive')
  notified.length = 0
  // No sync has seen the other device's move, so the local row is still in Snoozed. The run counts
  // the snooze as ended, but neither marks the mail unread nor notifies, since somebody has
  // already dealt with it.
  assert.equal(await wakeWhatIsSnoozed(account), 1)
  assert.deepEqual([await whereabouts(account), notified, snoozesOf(account)], ['Archive read', [], []])
  await assertSameAsServer(account, 'Archive')
})

test('a snooze that another device has ended does not end the next one', async () => {
  const { account, mail } = await accountWithMail()
  await snooze(mail.pid)
  await until(() => activeMoves.size === 0)
  await (await account.other('Snoozed')).messageMove('1', 'Archive')
  await account.sync()
  // The mail is in Snoozed again, but the app did not put it there. The old snooze ended when the
  // sync saw the mail leave, so making its row due must not bring the mail back.
  await (await account.other('Archive')).messageMove('1', 'Snoozed')
  await account.sync()
  assert.deepEqual([await wakeWhatIsSnoozed(account), await whereabouts(account)], [0, 'Snoozed read'])
})

test('after a restore, nobody is reminded of snoozes that have ended since the backup, and new ones end offline, too', async t => {
  const { account, mail } = await accountWithMail()
  const restore = () => {
    // Marks what a restored backup can no longer vouch for, then drops the marks of the other
    // accounts, so that the tests' leftovers are not treated as restored.
    db.exec(EXPECT_GONE_MAILS)
    db.exec(`DELETE FROM restored_folders WHERE mail_account_id <> ${account.id}`)
  }
  await snooze(mail.pid)
  await (await account.other('Snoozed')).messageMove('1', 'Archive')
  restore()
  notified.length = 0
  // Offline it cannot be told whether the mail is still in Snoozed, so a snooze that was due
  // before the restore has to wait for the next sync.
  assert.equal(await whileOffline(() => wakeWhatIsSnoozed(account)), 0)
  await account.sync()
  await processDueSnoozes()
  await drainQueue()
  assert.deepEqual([await whereabouts(account), notified, snoozesOf(account)], ['Archive read', [], []])

  // The user may never sign in to the account again.
  await snooze(account.rows('Archive')[0]!.pid)
  restore()
  // The snooze is due one hour ahead and the clock jumps two, so it falls due after the restore.
  // Setting wake_at to 1 would put it before the restore, which is the other case.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 2 * HOUR_MS })
  await whileOffline(processDueSnoozes)
  assert.deepEqual(snoozesOf(account), [])
})

test('a mail that another device has moved before its snooze reached the server is where that device put it', async () => {
  const { account, mail } = await accountWithMail()
  await whileOffline(async () => snooze(mail.pid))
  // The queued move still names Archive as its source, where the mail no longer is.
  await (await account.other('Archive')).messageMove('1', 'Junk')
  await drainQueue()
  await account.sync()
  await drainQueue()
  assert.deepEqual([account.rows('Junk').length, account.rows('Snoozed').length], [1, 0])
  // readActions covers the queue of all accounts, so nothing at all may be left in it, including
  // from earlier tests.
  assert.deepEqual([snoozesOf(account), readActions(db)], [[], []])
})

test('a mail snoozed and moved on offline, which another device has moved meanwhile, is only where that device put it', async () => {
  const { account, mail } = await accountWithMail()
  // The folder must exist on the server before going offline, because a mail is appended to it
  // below.
  await ensureSnoozedMailbox(account.id)
  // Two moves are queued one after the other, Archive to Snoozed and Snoozed to Trash; the second
  // depends on a place in Snoozed that the mail never gets.
  await whileOffline(async () => {
    await snooze(mail.pid)
    await moveOneToMailbox(mail.pid, 'Trash')
  })
  await (await account.other('Archive')).messageMove('1', 'Trash')
  // Under the number that the first one had.
  await account.append('Snoozed', testMail())
  await drainQueue()
  await account.sync()
  await drainQueue()
  await account.sync()
  for (const path of ['Trash', 'Snoozed']) await assertSameAsServer(account, path)
  assert.deepEqual(snoozesOf(account), [])
})

test('snoozes whose mails were deleted elsewhere hold back no other mail', async () => {
  const { account, mail } = await accountWithMail()
  await snooze(mail.pid)
  // With 2 against the 1 of the lost ones, this snooze comes last in order of time. A run that
  // took a limited number of the earliest would never get to it.
  db.prepare('UPDATE snoozed_mails SET wake_at = 2 WHERE mail_pid = ?').run(mail.pid)
  const addLost = db.prepare(`
    INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, identity)
    VALUES (NULL, ?, 'Archive', 1, 1, ?)`)
  // These rows have no mail_pid, only the identity of a mail that is nowhere to be found. They
  // stay in the database for the following tests, whose counts rely on such rows not being counted
  // as woken.
  for (let count = 0; count < 50; count++) addLost.run(account.id, `deleted-${count}@example.test`)
  assert.equal(await processDueSnoozes(), 1)
  assert.deepEqual([await whereabouts(account), snoozesOf(account).length], ['Archive unread', 50])
})

test('undoing the snooze of a mail that Gmail has archived does not put it into the inbox', async () => {
  gmail.deliver(testMail())
  await onGmail.sync()
  // Archiving leaves the mail in All Mail only, so that is the origin the snooze has to remember.
  // This test expects one mail in All Mail and therefore has to come before the next one, which
  // delivers another.
  await ask('move-messages-to-archive-mailbox', ...selection(onGmail, 'INBOX'), false)
  const undo = () =>
    unsnoozeMany(
      snoozesOf(onGmail).map(({ id }) => id),
      false,
    )
  // Online first, then offline. Each round ends with the mail in All Mail only, which is where the
  // next one starts.
  for (const undoSomewhere of [undo, () => whileOffline(undo)]) {
    assert.ok((await snooze(onGmail.rows(ALL_MAIL)[0]!.pid)).ok)
    assert.equal((await undoSomewhere()).success, 1)
    await drainQueue()
    await onGmail.sync()
    assert.deepEqual(
      ['INBOX', 'Snoozed', ALL_MAIL].map(path => onGmail.rows(path).length),
      [0, 0, 1],
    )
    assert.deepEqual(await onGmail.onServer('INBOX'), [])
  }
})

test('a starred mail on Gmail that is snoozed leaves the inbox, keeps its star, and wakes up there', async () => {
  gmail.deliver(testMail({ subject: 'Starred' }))
  await (await onGmail.other('INBOX')).messageFlagsAdd('1:*', ['\\Flagged'])
  await onGmail.sync()
  const { pid } = onGmail.rows('INBOX')[0]!
  const mailPids = onGmail.rows('[Gmail]/Starred').map(row => row.pid)
  // The snooze is asked for through the rows of Starred, but the answer must name the row of the
  // inbox: that is the one to move, while the star is only a flag.
  const answer = await scheduleSnoozes({ mailPids, wake_at: Date.now() + HOUR_MS })
  assert.deepEqual(answer, { snoozedPids: [pid] })
  // Looks for the subject, since the mail of the previous test is on this account too. The fixed
  // order of folders keeps the joined string comparable.
  const holders = async () => {
    const found: string[] = []
    for (const path of ['INBOX', 'Snoozed', '[Gmail]/Starred'])
      if ((await onGmail.onServer(path)).some(({ subject }) => subject === 'Starred')) found.push(path)
    return found.join()
  }
  assert.equal(await holders(), 'Snoozed,[Gmail]/Starred')
  assert.equal(await wakeWhatIsSnoozed(onGmail), 1)
  assert.equal(await holders(), 'INBOX,[Gmail]/Starred')
})

test('a mail of Local Folders is snoozed without any server', async () => {
  const { mail } = await accountWithMail()
  const made = createLocalMailbox('Old mail')
  assert.ok(made.ok)
  const { id: origin, mail_account_id: localId } = made.mailbox
  await copyMailsToLocalFolder([mail.pid], origin, false)
  const local = () =>
    db.prepare('SELECT pid, mailbox_id FROM mails WHERE mail_account_id = ?').raw().get(localId)
  const [pid] = local() as [number]

  // The pid stays the same through both moves and only mailbox_id changes. No queue or sync comes
  // in between, as there is no server to follow.
  assert.deepEqual([await snooze(pid), local()], [{ ok: true }, [pid, `${localId}-Snoozed`]])
  db.prepare('UPDATE snoozed_mails SET wake_at = 1 WHERE mail_account_id = ?').run(localId)
  assert.deepEqual([await processDueSnoozes(), local()], [1, [pid, origin]])
})

test('a mail of Local Folders whose folder was deleted while it was snoozed comes back to an inbox', async () => {
  const { mail } = await accountWithMail()
  const made = createLocalMailbox('Cleared')
  assert.ok(made.ok)
  const { id: origin, mail_account_id: localId } = made.mailbox
  await copyMailsToLocalFolder([mail.pid], origin, false)
  // Looked up by folder and not by account, because Local Folders may still hold the mail of the
  // previous test.
  const pid = db.prepare<[string], number>('SELECT pid FROM mails WHERE mailbox_id = ?').pluck().get(origin)!
  await snooze(pid)
  assert.ok(await deleteLocalMailbox(origin, localId))
  db.prepare('UPDATE snoozed_mails SET wake_at = 1 WHERE mail_pid = ?').run(pid)
  assert.equal(await processDueSnoozes(), 1)
  // Cleans up after the wake-up to prove that the mail has a real folder again. Had it been put
  // back under the deleted folder's id, the join below would find nothing.
  await cleanupOrphanedRecordsAsync()
  const folder = db.prepare(
    'SELECT mb.path FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id WHERE m.pid = ?',
  )
  assert.equal(folder.pluck().get(pid), 'INBOX')
})

test('a mail cannot be brought back while it is on its way into Snoozed', async () => {
  const { account, mail } = await accountWithMail()
  // Holds back one MOVE for two seconds, which leaves time to ask for the mail while it is on its
  // way.
  account.proxy.onCommand(/ MOVE /, { delay: 2_000 }, 1)
  const moving = snooze(mail.pid)
  // The snooze is written before its move has finished, so its id is already known and can be
  // tried too early.
  await until(() => snoozesOf(account).length === 1)
  const { id } = snoozesOf(account)[0]!
  assert.equal(await unsnoozeNow(id), false)
  assert.deepEqual(await moving, { ok: true })
  assert.deepEqual([await unsnoozeNow(id), await whereabouts(account)], [true, 'Archive unread'])
})

for (const [hasLanded, what, headers] of [
  [false, 'the mail', {}],
  [true, 'the mail', {}],
  [true, 'a mail without Message-ID', { 'Message-ID': null }],
] as const) {
  test(`a snooze cut off ${hasLanded ? 'after' : 'before'} the server moved ${what} is looked up when it is due`, async () => {
    const { account, mail } = await accountWithMail(undefined, headers)
    await ensureSnoozedMailbox(account.id)
    // Stands for a crash in the middle of snoozing: the row says "initializing", but no move of
    // the app is running. The far wake time keeps it from being due until the test wants it.
    db.prepare(`
      INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, identity, move_state)
      VALUES (?, ?, 'Archive', 9e12, 1, ?, 'initializing')`).run(mail.pid, account.id, mail.message_id)
    if (hasLanded) await (await account.other('Archive')).messageMove('1', 'Snoozed')

    // Counts rows of all accounts, so no other test may leave an "initializing" row behind.
    assert.deepEqual(repairInterruptedSnoozes(), { repaired: 1, quarantined: 0 })
    await account.sync()
    assert.deepEqual([await processDueSnoozes(), snoozesOf(account)[0]?.syncState], [0, 'failed'])
    // Being due only starts the search for the mail, so this run wakes nothing yet. Draining the
    // queue settles that the mail is in Snoozed, moving it there first if it had not landed, and
    // the next run wakes it.
    assert.equal(await wakeWhatIsSnoozed(account), 0)
    await drainQueue()
    assert.deepEqual([await whereabouts(account), await processDueSnoozes()], ['Snoozed read', 1])
    // One row in Archive and none in Snoozed: the search must not leave a second local copy.
    assert.deepEqual([await whereabouts(account), rowCounts(account)], ['Archive unread', [1, 0]])
  })
}

test('a snooze that was cut off comes back although the server is away when it falls due', async () => {
  const { account, mail } = await accountWithMail()
  // The first snooze of the account: its folder was never made on the server.
  const folder = { path: 'Snoozed', name: 'Snoozed', delimiter: '/', special_use: 'snoozed' }
  // Known here but not confirmed by the server, as after a crash before the folder was made.
  createOrUpdateMailbox(folder, account.id, { serverConfirmed: false })
  db.prepare(`
    INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at, identity, move_state)
    VALUES (?, ?, 'Archive', 1, 1, ?, 'initializing')`).run(mail.pid, account.id, mail.message_id)
  repairInterruptedSnoozes()
  // Cuts the connection as soon as a folder is to be opened, so the mail cannot be looked up. The
  // snooze must remain as "failed" and not be given up.
  account.proxy.onCommand(/SELECT|EXAMINE/, { cut: 'before' })
  assert.equal(await processDueSnoozes(), 0)
  await drainQueue()
  assert.deepEqual([snoozesOf(account)[0]?.syncState, await whereabouts(account)], ['failed', 'Archive read'])

  account.proxy.clear()
  // Moves the last attempt back in time, so the queue tries again now and does not sit out its
  // waiting time.
  db.prepare('UPDATE pending_actions SET processed_at = processed_at - 300000').run()
  assert.equal(await processDueSnoozes(), 0)
  await drainQueue()
  assert.deepEqual([await processDueSnoozes(), await whereabouts(account)], [1, 'Archive unread'])
})

test('a snooze whose queued move is refused shows its mail again when it is due', async () => {
  const { account, mail } = await accountWithMail()
  await whileOffline(() => snooze(mail.pid))
  account.proxy.onCommand(/ MOVE /, { refuse: 'NO [NOPERM] Denied' })
  // Drains repeatedly, because the refusal need not be final after one pass.
  await until(async () => {
    await drainQueue()
    return snoozesOf(account)[0]?.syncState === 'failed'
  })
  // Here the mail is shown in Snoozed, while on the server it never left Archive.
  assert.deepEqual(rowCounts(account), [0, 1])
  await wakeWhatIsSnoozed(account)
  await drainQueue()
  assert.deepEqual([rowCounts(account), snoozesOf(account)], [[1, 0], []])
  notified.length = 0
  // No snooze is listed any more, but the reminder is still owed: this run marks the mail unread
  // and notifies. The notified array is compared after the last run has finished, so that run may
  // not add a second title either.
  assert.deepEqual(
    [await processDueSnoozes(), await whereabouts(account), notified, await processDueSnoozes()],
    [1, 'Archive unread', [mail.subject], 0],
  )
})

test('a wake-up cut off after the server moved the mail ends before any sync has seen that', async () => {
  const { account, mail } = await accountWithMail()
  await snooze(mail.pid)
  // A start time without an end marks a wake-up that was under way. It tells the app that the move
  // below was its own, so the mail is marked unread; without it the mail would stay read, as after
  // a move by another device.
  db.prepare('UPDATE snoozed_mails SET wake_started_at = 1 WHERE mail_pid = ?').run(mail.pid)
  await (await account.other('Snoozed')).messageMove('1', 'Archive')
  assert.deepEqual(
    [await wakeWhatIsSnoozed(account), await whereabouts(account), rowCounts(account)],
    [1, 'Archive unread', [1, 0]],
  )
})

test('a mail wakes unread here although the server refuses the mark', async () => {
  const { account, mail } = await accountWithMail()
  await snooze(mail.pid)
  account.proxy.onCommand(/STORE.*Seen/, { refuse: 'NO [NOPERM] Denied' })
  assert.equal(await wakeWhatIsSnoozed(account), 1)
  // Checks the local row only, since the server has refused to take the flag off.
  assert.equal(account.rows('Archive')[0]!.flags.has('seen'), false)
})

// Only wake_started_at differs between the two cases: with a value the app finishes its own
// wake-up and marks the mail unread, with null it leaves the mail read.
for (const [who, startedAt, expected] of [
  ['a wake-up that was cut off', 1, 'Archive unread'],
  ['another device', null, 'Archive read'],
] as const) {
  test(`a mail that ${who} took out of Snoozed ends its snooze`, async () => {
    const { account, mail } = await accountWithMail()
    await snooze(mail.pid)
    db.prepare('UPDATE snoozed_mails SET wake_started_at = ? WHERE mail_pid = ?').run(startedAt, mail.pid)
    await (await account.other('Snoozed')).messageMove('1', 'Archive')
    // Syncs until the app has noticed that the mail is gone from Snoozed, which one pass need not
    // show.
    await until(async () => (await account.sync()) && account.rows('Snoozed').length === 0)
    assert.deepEqual(
      [await wakeWhatIsSnoozed(account), snoozesOf(account), await whereabouts(account)],
      [1, [], expected],
    )
  })
}

for (const who of ['the user', 'another device']) {
  test(`a mail that ${who} takes out of Snoozed early is no longer snoozed, and can be again`, async () => {
    const { account, mail } = await accountWithMail()
    const count = () => db.prepare(SNOOZE_COUNT_SQL).pluck().get()
    // The count covers all accounts, so it is compared with its value before the snooze and not
    // with a fixed number.
    const before = count()
    await snooze(mail.pid)
    assert.deepEqual([listedAsSnoozed(account), count()], [['Snoozed'], Number(before) + 1])
    if (who === 'the user') {
      await moveOneToMailbox(mail.pid, 'Archive')
    } else {
      await (await account.other('Snoozed')).messageMove('1', 'Archive')
      await until(async () => (await account.sync()) && account.rows('Snoozed').length === 0)
    }
    assert.deepEqual([listedAsSnoozed(account), snoozesOf(account), count()], [[], [], before])

    // Takes the pid from Archive anew, because a mail moved by another device may have come back
    // as a new row.
    assert.deepEqual(await snooze(account.rows('Archive')[0]!.pid, 2), { ok: true })
    assert.deepEqual([listedAsSnoozed(account), snoozesOf(account).length], [['Snoozed'], 1])
    assert.deepEqual([await wakeWhatIsSnoozed(account), await whereabouts(account)], [1, 'Archive unread'])
  })
}

test('offline, too, a mail can be taken out of Snoozed and snoozed again', async () => {
  const { account, mail } = await accountWithMail()
  await whileOffline(async () => {
    await snooze(mail.pid)
    await moveOneToMailbox(mail.pid, 'Archive')
    assert.deepEqual([listedAsSnoozed(account), snoozesOf(account)], [[], []])
    // Works with the old pid, since a local move keeps the row. Three moves are now queued, and
    // after draining only the last snooze may count.
    assert.deepEqual(await snooze(mail.pid, 2), { ok: true, queuedForSync: true })
    assert.deepEqual([listedAsSnoozed(account), snoozesOf(account).length], [['Snoozed'], 1])
  })
  await drainQueue()
  assert.deepEqual(
    [await whereabouts(account), snoozesOf(account)[0]?.move_state],
    ['Snoozed read', 'confirmed'],
  )
  assert.deepEqual([await wakeWhatIsSnoozed(account), await whereabouts(account)], [1, 'Archive unread'])
})

test('a mail of a shared folder that takes none from the user is not snoozed away from the others', async t => {
  const server = await startDovecot({ withRights: true })
  t.after(() => server.stop())
  const user = 'alice@example.test'
  const account = await world.addAccount({ own: { port: server.port, user, password: 'secret' } })
  await (await account.other()).mailboxCreate('Team')
  await account.append('Team', testMail())
  // The right to insert is missing: the mail could be taken out of the folder but never put back.
  // The snooze therefore has to be refused before it moves anything.
  const rights = ['lookup', 'read', 'write', 'write-seen', 'write-deleted', 'expunge']
  await server.doveadm('acl', 'set', '-u', user, 'Team', 'owner', ...rights)
  await account.sync()
  // Set by hand, because on this server the folder belongs to the user's own account.
  db.prepare('UPDATE mailboxes SET is_of_others = 1 WHERE id = ?').run(account.mailboxId('Team'))
  const { pid } = account.rows('Team')[0]!
  assert.deepEqual(await snooze(pid), { ok: false, reason: 'move-failed' })
  assert.match(world.sent('show-toast').at(-1)!.message, /write access/)
  assert.deepEqual([(await account.onServer('Team')).length, snoozesOf(account)], [1, []])
  // Offline nobody can tell.
  await whileOffline(() => snooze(pid))
  await drainQueue()
  assert.equal((await account.onServer('Team')).length, 1)
})

test('two copies of a mail are snoozed each for itself', async () => {
  const account = await world.addAccount()
  // The same source twice means the same Message-ID, so the identity alone cannot tell which copy
  // a snooze belongs to.
  const source = testMail({ subject: 'Twice' })
  await account.append('Archive', source)
  await account.append('INBOX', source)
  await account.sync()
  await snooze(account.rows('INBOX')[0]!.pid)
  assert.deepEqual(listedAsSnoozed(account), ['Snoozed'])
  await snooze(account.rows('Archive')[0]!.pid, 2)
  assert.equal(await whereabouts(account), 'Snoozed unread,Snoozed unread')
  await account.sync()
  assert.deepEqual([listedAsSnoozed(account).length, snoozesOf(account).length], [2, 2])
  db.prepare(
    'UPDATE snoozed_mails SET wake_at = 1 WHERE original_mailbox_path = ? AND mail_account_id = ?',
  ).run('INBOX', account.id)
  assert.equal(await processDueSnoozes(), 1)
  // Sorted, because the order of the folders is the server's and is not what is tested.
  assert.equal((await whereabouts(account)).split(',').sort().join(), 'INBOX unread,Snoozed unread')
  assert.equal(await wakeWhatIsSnoozed(account), 1)
  assert.equal((await whereabouts(account)).split(',').sort().join(), 'Archive unread,INBOX unread')
})

test('a refused move leaves no snooze; a refused wake-up backs off, gives up and leaves an orphan', async () => {
  const { account, mail } = await accountWithMail('Stuck')
  // With a number, only that many moves are refused; without one, all are until the proxy is
  // cleared.
  const refuseMoves = (times?: number) =>
    account.proxy.onCommand(/ MOVE /, { refuse: 'NO [NOPERM] Denied' }, times)
  refuseMoves(1)
  assert.deepEqual([await snooze(mail.pid), snoozesOf(account)], [{ ok: false, reason: 'move-failed' }, []])

  await snooze(mail.pid)
  refuseMoves()
  assert.equal(await wakeWhatIsSnoozed(account), 0)
  const waiting = () => snoozesOf(account)[0]!
  const { wake_at, syncState } = waiting()
  // The first refusal puts the next attempt five minutes off. Rounding to minutes absorbs the time
  // the test itself takes.
  assert.deepEqual([Math.round((wake_at - Date.now()) / 60_000), syncState], [5, 'failed'])
  // While a snooze still exists for the mail, it is not an orphan and cannot be woken as one.
  assert.equal(await wakeOrphanedSnoozedMail(mail.pid), false)
  // As if the clock had been ahead at the refusal.
  db.prepare('UPDATE snoozed_mails SET wake_at = ? WHERE id = ?').run(wake_at + 9_000 * HOUR_MS, waiting().id)
  // The far-off time is not believed, so the run tries at once. It is refused a second time, and
  // the wait grows to 15 minutes.
  await processDueSnoozes()
  assert.equal(Math.round((waiting().wake_at - Date.now()) / 60_000), 15)
  // A new time chosen by the user clears the failure, and the repair must not bring it back or
  // change the 48 hours.
  await snooze(mail.pid, 48)
  repairInterruptedSnoozes()
  assert.deepEqual([Math.round((waiting().wake_at - Date.now()) / HOUR_MS), waiting().syncState], [48, null])
  // Three refusals after the new time use up the attempts: the snooze is dropped and the user is
  // told, while the mail stays in Snoozed.
  await wakeWhatIsSnoozed(account)
  await wakeWhatIsSnoozed(account)
  await wakeWhatIsSnoozed(account)
  assert.deepEqual([snoozesOf(account), notified.at(-1)], [[], 'Stuck'])
  assert.match(notice, /could not be removed/)

  account.proxy.clear()
  // An orphan is a mail in Snoozed without a snooze. Its original folder was lost with the row, so
  // it goes to the inbox, and it stays read.
  assert.equal(listSnoozeOrphansByThread(mail.thread_id!).length, 1)
  assert.deepEqual(
    [await wakeOrphanedSnoozedMail(mail.pid), await whereabouts(account)],
    [true, 'INBOX read'],
  )
})

test('only a single hit in one folder proves where a mail is', () => {
  const look = (...uids: number[]) => ({ uids })
  // In order: a hit in the target while the origin was not looked at, no hit anywhere, a hit in
  // both, and two hits in the target. None of these shows where the one mail is, so none may be
  // settled by a guess.
  for (const [target, origin] of [
    [look(1), null],
    [look(), look()],
    [look(1), look(2)],
    [look(1, 2), look()],
  ] as const) {
    assert.equal(decideReconciliation(target, origin).kind, 'unresolved')
  }
})

/*
 * Checks that changes noted in begun_changes are carried through by the next start, once and in
 * the right order, and that they respect what the user did in between. Where a cut-off change is
 * needed, a test writes the note by hand, leaves the work hanging or keeps the note from being
 * deleted; it then runs the finishing code and compares the server, the local rows or the notes.
 * The tests share one database and several compare the whole table, so a note left behind by one
 * would fail a later one.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { runBulkRefsJob } from '#main/actions/bulk/bulkJob.ts'
import { readScopeRefsByPids } from '#main/actions/bulk/scopeRefs.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { asOneChange, begunChange, finishBegunChanges, write } from '#main/queue/begunChanges.ts'
import { beginTeardown } from '#main/runtime/exitState.ts'
import { scheduleSnooze } from '#main/triage/snooze/scheduleSnooze.ts'
import { unsnoozeMany } from '#main/triage/snooze/wakeUp.ts'
import { appEvents } from '#platform/browser/appState.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue } from '#test/tagging.ts'
import { finishChangesOfLastRun } from './begunChanges.ts'
import { followEndOfSession } from './exit/endOfSession.ts'

const world = await startMailWorld()
after(world.close)

const begun = () =>
  db.prepare<[], { kind: string; starts: number }>('SELECT kind, starts FROM begun_changes').all()
/**
 * Stands for work that the end of the app cuts off: it never settles, so the note of the change is
 * not taken away.
 */
const never = new Promise<never>(() => {})

test('a change that ends the app at each start stays a single one, and is given up', async () => {
  const request = { tagId: 1, add: [1], remove: [] }
  void asOneChange('tag', request, () => never)
  await until(() => begun().length === 1)
  const tried = mock.fn()
  // Plays one start of the app. The handler begins the same request again through asOneChange,
  // which must find the existing note and not add a second one.
  const start = () =>
    finishBegunChanges({
      tag: () =>
        asOneChange('tag', request, () => {
          tried()
          return never
        }),
    } as unknown as Parameters<typeof finishBegunChanges>[0])
  // Each start raises the count before the work is tried, so the note reads 1, 2 and 3 in turn and
  // stays a single row.
  for (const starts of [1, 2, 3]) {
    void start()
    await until(() => tried.mock.callCount() === starts)
    assert.deepEqual(begun(), [{ kind: 'tag', starts }])
  }
  // The fourth start no longer calls the handler, which is why it can be awaited: the count of
  // tries stays at 3 and the note is gone.
  await start()
  assert.equal(tried.mock.callCount(), 3)
  assert.deepEqual(begun(), [])
})

test('of two changes of one kind the later one is finished last', async () => {
  for (const color of ['red', 'blue']) write(begunChange('flags', { pids: [1], color }).begin)
  const done: unknown[] = []
  await finishBegunChanges({
    flags: async ({ color }) => {
      // Red takes a moment longer. If both were run side by side, blue would be done first and the
      // older colour would win.
      if (color === 'red') await new Promise(setImmediate)
      done.push(color)
    },
  } as Parameters<typeof finishBegunChanges>[0])
  assert.deepEqual(done, ['red', 'blue'])
  assert.deepEqual(begun(), [])
})

// The monitor says online at first, and only checkNow finds that there is no network. Work that
// trusted the first answer would run into the missing connection.
test('a job over a view and a move into Local Folders outlive a start without a network, which is found missing only after a moment', async () => {
  const account = await world.addAccount()
  for (const _ of [1, 2, 3]) await account.append('INBOX', testMail())
  await account.sync()
  const [kept, ...archived] = account.rows('INBOX').map(row => row.pid)
  const target = ensureLocalMailboxPath(['Kept'])
  assert.ok(target.ok)
  const inbox = account.mailboxId('INBOX')
  // Of the three mails, two are noted for the archive and one for the local folder, so each change
  // can be told by where its mails end up.
  write(begunChange('job', { mails: { [inbox]: archived }, action: 'archive' }).begin)
  write(begunChange('move', { mails: { [inbox]: [kept!] }, target }).begin)

  let [isOnline, hasNetwork] = [true, false]
  const listeners: ((isOnline: boolean) => void)[] = []
  const mocks = [
    mock.getter(networkMonitor, 'isOnline', () => isOnline),
    mock.method(networkMonitor, 'checkNow', async () => (isOnline = hasNetwork)),
    mock.method(networkMonitor, 'onChange', (listener: (isOnline: boolean) => void) => {
      listeners.push(listener)
      return () => {}
    }),
  ]
  const finished = finishChangesOfLastRun()
  // One listener comes from the job and one from the move, so both are waiting at the same time.
  await until(() => listeners.length === 2)
  // The state is changed before the listeners are told, because a further checkNow answers from
  // hasNetwork and must agree with them.
  isOnline = hasNetwork = true
  for (const listener of listeners) listener(true)
  await finished
  for (const { mock } of mocks) mock.restore()
  assert.equal((await account.onServer('Archive')).length, 2)
  assert.deepEqual([readPlaces([kept!])[0]?.path, await account.onServer('INBOX')], ['Kept', []])
  assert.deepEqual(begun(), [])
})

test('blocked mail of an account without Junk reaches Trash after a crash, though a rule has some of it in hand', async t => {
  const account = await world.addAccount()
  for (const _ of [1, 2]) await account.append('INBOX', testMail())
  await account.sync()
  // Without this mark the account has no Junk folder, so the blocked mails are expected in Trash.
  db.prepare('UPDATE mailboxes SET special_use = NULL WHERE id = ?').run(account.mailboxId('Junk'))
  const refs = [...readScopeRefsByPids(db, pidsOf(account.rows('INBOX'))).values()]

  // Neither a move nor the end of the job comes about.
  db.exec('CREATE TEMP TRIGGER crash BEFORE DELETE ON begun_changes BEGIN SELECT raise(IGNORE); END')
  let isOnline = true
  const network = t.mock.getter(networkMonitor, 'isOnline', () => isOnline)
  // The network goes away just as the mails are collected, so the job has its list but moves
  // nothing. The trigger meanwhile ignores the deletion of the note, as if the app had ended
  // there.
  const collect = async () => {
    isOnline = false
    return refs
  }
  await runBulkRefsJob({ jobId: 'block', action: 'junk', origin: 'blockedSender', collect })
  network.mock.restore()
  db.exec('DROP TRIGGER crash')
  assert.equal(begun().length, 1)

  // The rule holds the second of the two mails until this promise is resolved.
  const inHand = Promise.withResolvers<boolean>()
  const custom = { chunkSize: 1, run: () => inHand.promise }
  void runBulkRefsJob({ jobId: 'rule', action: 'applyRule', collect: async () => refs.slice(1), custom })
  const finished = finishChangesOfLastRun()
  // Gives the finishing up to a second while the mail is still held. It is not simply awaited,
  // since it may be waiting for that very mail.
  await Promise.race([finished, sleep(1_000)])
  inHand.resolve(true)
  await finished
  assert.deepEqual([await account.onServer('INBOX'), (await account.onServer('Trash')).length], [[], 2])
})

test('a job that marks a view as read needs no network, and leaves what the user marks unread afterwards', async t => {
  const account = await world.addAccount()
  for (const subject of ['again', 'read']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  const pids = account.rows('INBOX').map(row => row.pid)
  write(begunChange('job', { mails: { [account.mailboxId('INBOX')]: pids }, action: 'seen' }).begin)

  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  t.mock.method(networkMonitor, 'checkNow', async () => false)
  const finished = finishChangesOfLastRun()
  // With no network to be had, a job that waited for one would not end. The limit lets the test go
  // on, and the check at the end shows the result.
  await Promise.race([finished, sleep(2_000)])
  // This is the later word of the user on the first mail; the finished job must not mark it as
  // read again once the queue is drained.
  await writeReadState([pids[0]!], false)
  offline.mock.restore()
  t.mock.method(networkMonitor, 'checkNow', async () => true)
  await drainQueue()
  const read = (await account.onServer('INBOX')).filter(mail => mail.flags.has('\\Seen'))
  assert.deepEqual(
    read.map(mail => mail.subject),
    ['read'],
  )
  assert.deepEqual(begun(), [])
})

test('a snooze that a crash cut off does not take back what the user has woken since', async () => {
  const account = await world.addAccount()
  const others = Array.from({ length: 30 }, (_, index) => `other ${index}`)
  for (const subject of [...others, 'woken']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  const pids = account.rows('INBOX').map(row => row.pid)
  const mailPid = pids.at(-1)!
  const wake_at = Date.now() + 86_400_000
  assert.ok((await scheduleSnooze({ mailPid, wake_at })).ok)
  // The note covers all 31 mails, also the one that is snoozed already.
  write(begunChange('snooze', { mails: { [account.mailboxId('INBOX')]: pids }, wake_at }).begin)

  // Not awaited, so that the waking below falls into the time in which the noted snooze is being
  // finished.
  const finished = finishChangesOfLastRun()
  const ids = db.prepare<[number], number>('SELECT id FROM snoozed_mails WHERE mail_pid = ?').pluck()
  await unsnoozeMany(ids.all(mailPid), false)
  await finished
  await drainQueue()
  const left = await account.onServer('INBOX')
  assert.deepEqual(
    left.map(mail => mail.subject),
    ['woken'],
  )
})

test('the end of a Windows session counts as no crash', () => {
  write(begunChange('wake', { snoozeIds: [], markUnread: false }).begin)
  // As if two starts had been tried already, which leaves one more before the change would be
  // given up. The end of the session must set the count back to 0.
  db.exec('UPDATE begun_changes SET starts = 2')
  followEndOfSession()
  appEvents.emit('session-end')
  assert.deepEqual(begun(), [{ kind: 'wake', starts: 0 }])
  db.exec('DELETE FROM begun_changes')
})

test('what ends while the app is closing is looked at again by the next start', async () => {
  // The work returns normally, but the app is closing by then, so the note must stay. Nothing here
  // takes beginTeardown back; a test added below would run in a closing app.
  await asOneChange('wake', { snoozeIds: [], markUnread: false }, async () => void beginTeardown())
  assert.deepEqual(begun(), [{ kind: 'wake', starts: 0 }])
})

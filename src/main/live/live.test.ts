/*
 * Runs the live sync against a test mail server and checks that what happens there reaches the
 * local rows. The tests share one world and one database, while `liveAccount` gives a test an
 * account of its own, synced once before its monitors start. From then on `other` plays a second
 * device, the account's proxy delays, rewrites, refuses or cuts the traffic, and `until` waits for
 * the rows to follow.
 */
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3-multiple-ciphers'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { withDraftClient } from '#main/compose/upload/draftConnection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { setMailboxNotificationsEnabled } from '#main/localCopy/folders/MailboxDAO.ts'
import { onBroadcast } from '#main/runtime/windowEvents.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { getThreadEvents } from '#main/threads/timeline.ts'
import { ask, moveTo, selection } from '#test/mailWorldActions.ts'
import { useTestSecureStorage } from '#test/profile.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { assertSameAsServer, startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { getAccountConnectionStatuses } from './monitors/connectionStatus.ts'
import { storeFlagColorLive } from './monitors/flagOperation.ts'
import { createFolderPoll } from './monitors/folderPoll.ts'
import {
  followAccountChanges,
  recoverLiveSyncConnections,
  startImapLiveSyncForAccounts,
} from './monitors/ImapLiveSync.ts'
import { liveInboxClient } from './monitors/runningMonitors.ts'

const world = await startMailWorld()
after(world.close)
// Subscribes once for the whole file. Without it no monitor would give its connection away, and a
// corrected password would not restart one.
followAccountChanges()

/**
 * The order of the rows counts: the tests compare with strings such as 'One,Two'.
 */
const subjects = (account: TestAccount) =>
  account
    .rows('INBOX')
    .map(({ subject }) => subject)
    .join()
const statusOf = ({ id }: TestAccount) =>
  getAccountConnectionStatuses().find(({ accountId }) => accountId === id)

async function liveAccount(mails: string[], withoutExtensions = false): Promise<TestAccount> {
  const account = await world.addAccount({ withoutExtensions })
  // Appended one after the other, so that in the fresh INBOX the first subject gets UID 1, the
  // second UID 2, and so on. The tests address the mails by these numbers.
  for (const subject of mails) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  await account.goLive()
  return account
}

// The same three tests run against both kinds of server, since without extensions the sync has to
// find changes in other ways.
for (const withoutExtensions of [false, true]) {
  describe(withoutExtensions ? 'a server without extensions' : 'a server with extensions', {
    concurrency: true,
  }, () => {
    test('what another device sets on a mail while it is being marked as read here shows after the next sync', async () => {
      const account = await liveAccount(['One', 'Two'], withoutExtensions)
      const [pids, uids] = selection(account, 'INBOX')
      // Holds back the first confirmation of a STORE for 1.5 seconds, which opens the gap in which
      // the other device sets its flag.
      account.proxy.onAnswer(/OK Store completed/, { delay: 1_500 }, 1)
      const marked = ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'INBOX', pids)
      // The command must have been sent first; otherwise the flag of the other device would simply
      // come before it.
      await until(() => account.proxy.commands.some(line => line.includes(' UID STORE ')))
      await (await account.other('INBOX')).messageFlagsAdd('2', ['\\Flagged'])
      await marked
      await account.sync()
      await assertSameAsServer(account, 'INBOX')
    })

    test('new mail, flags and deletions arrive by themselves', async () => {
      const account = await liveAccount(['One', 'Two', 'Three'], withoutExtensions)
      const [first] = account.rows('INBOX')
      // The reply names the first mail as its parent, which is why it must end up in the same
      // thread below.
      const reply = testMail({ subject: 'Re: One', headers: { 'In-Reply-To': `<${first!.message_id}>` } })
      await (await world.server({ withoutExtensions })).deliver(account.user, reply)
      // Index 3 is the fourth row, the first one behind the three mails from the set-up.
      const arrived = await until(() => account.rows('INBOX')[3])
      assert.match(arrived.mail_body, /The text of Re: One/)
      assert.equal(arrived.thread_id, first!.thread_id)

      const other = await account.other('INBOX')
      await other.messageFlagsAdd('3', ['\\Seen', '\\Flagged'], { uid: true })
      await until(() => account.rows('INBOX')[2]!.flags.has('flagged'))
      await other.messageDelete('1:2', { uid: true })
      await until(() => subjects(account) === 'Three,Re: One')
      await assertSameAsServer(account, 'INBOX')
    })

    test('a renumbered INBOX is met on the reconnect and keeps its rows', async () => {
      const account = await liveAccount(['One', 'Two'], withoutExtensions)
      const pids = account.rows('INBOX').map(({ pid }) => pid)
      await (await world.server({ withoutExtensions })).setUidValidity(account.user, 'INBOX', 77)
      // A server tells the UIDVALIDITY when a folder is opened, so the connection has to drop for
      // the new one to be noticed.
      account.proxy.cut()
      await until(() => account.rows('INBOX').every(row => row.uid_validity === 77 && row.uid > 0))
      await account.append('INBOX', testMail({ subject: 'Three' }))
      await until(() => subjects(account) === 'One,Two,Three')
      // The same pids show that the rows were renumbered in place and not deleted and stored anew.
      assert.deepEqual(
        account
          .rows('INBOX')
          .slice(0, 2)
          .map(({ pid }) => pid),
        pids,
      )
    })
  })
}

test('a mail that another device moves soon shows in its new place, with its history', async () => {
  const account = await liveAccount(['One'])
  const [before] = account.rows('INBOX')
  // Gives the thread something to carry along: the event must still be found through the thread of
  // the row in Archive.
  createEvent({ thread_id: before!.thread_id, mail_pid: before!.pid, event_type: 'tag_added' })
  await (await account.other('INBOX')).messageMove('1', 'Archive')
  const events = getThreadEvents(await until(() => account.rows('Archive')[0]?.thread_id))
  assert.deepEqual(
    events.map(({ event_type }) => event_type),
    ['tag_added'],
  )
})

test('a flag on a mail that is not here yet leaves the other copy of it alone', async () => {
  const account = await liveAccount([])
  const mail = testMail({ subject: 'To myself' })
  // The same message goes to Sent and INBOX, and in each of the two it gets UID 1.
  await account.append('Sent', mail, ['\\Seen'])
  await account.sync()
  const report = '* 1 FETCH (UID 1 FLAGS (\\Flagged))'
  // Slips in a flag report right behind the first '* 1 EXISTS', before the new mail can have been
  // fetched. At that moment the copy in Sent is the only local row of this message, so a careless
  // match would flag that one.
  account.proxy.onAnswer(/^\* 1 EXISTS/, { edit: line => `${line}\r\n${report}` }, 1)
  await account.append('INBOX', mail, ['\\Flagged'])
  await until(() => account.rows('INBOX')[0]?.flags.has('flagged'))
  assert.deepEqual([...account.rows('Sent')[0]!.flags], ['seen'])
})

test('a flood of new mail is handed to the batch sync', async () => {
  const account = await liveAccount([])
  for (let number = 0; number < 60; number++) await account.append('Archive', testMail())
  // One move of all 60 makes them arrive together, where single deliveries would come in small
  // groups.
  await (await account.other('Archive')).messageMove('1:*', 'INBOX')
  await until(() => account.rows('INBOX').length === 60)
  await assertSameAsServer(account, 'INBOX')
})

test('a fetch of new mail that fails is tried again', async () => {
  const account = await liveAccount([])
  // Only the first fetch of envelopes is refused, so the mail can arrive through a second attempt
  // alone.
  account.proxy.onCommand(/UID FETCH .*ENVELOPE/, { refuse: 'NO [UNAVAILABLE] Later' }, 1)
  await account.append('INBOX', testMail({ subject: 'Late' }))
  await until(() => subjects(account) === 'Late')
})

test('a deletion without its UID removes nothing while the server lists no mail', async t => {
  // Keeps the output quiet and records the warnings, which the test waits for below.
  const warn = t.mock.method(console, 'warn', () => {})
  const account = await liveAccount(['One', 'Two'], true)
  // Empties every search result, as if the folder held nothing. Without extensions a deletion is
  // reported by its position only, so the sync depends on such a list to learn which UID has gone.
  account.proxy.onAnswer(/^\* SEARCH/, { edit: () => '* SEARCH' })
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  // The rows do not change when the sync declines to delete, so the warning is the sign that it
  // has decided. Without this wait the check below would pass before anything had happened.
  await until(() => warn.mock.calls.some(call => String(call.arguments).includes('empty-enumeration')))
  assert.equal(subjects(account), 'One,Two')
})

test('a server that claims that all mails there can be are gone costs no mail and no time', async () => {
  const account = await liveAccount(['One', 'Two'])
  // 4294967295 is the highest UID that 32 bits allow, so each of the ten lines covers every
  // possible mail. Walking through the numbers one by one would break the time limit below.
  const claim = '* VANISHED 1:4294967295\r\n'.repeat(10)
  // The claim goes in front of the line that announces the third mail, so it is handled while that
  // mail is on its way.
  account.proxy.onAnswer(/^\* 3 EXISTS/, { edit: line => claim + line })
  const began = performance.now()
  await account.append('INBOX', testMail({ subject: 'Three' }))
  await until(() => subjects(account) === 'One,Two,Three')
  assert.ok(performance.now() - began < 30_000)
  await assertSameAsServer(account, 'INBOX')
})

test('a recovery replaces a dead connection at once, and the mail of the outage comes', async () => {
  const account = await liveAccount([])
  account.proxy.cut()
  await account.append('INBOX', testMail({ subject: 'Meanwhile' }))
  const { restarted, kept } = await recoverLiveSyncConnections({ waitConnectedMs: 10_000 })
  // `kept` is filled by accounts of earlier tests, whose monitors still run and answer the probe.
  assert.ok(restarted.includes(account.id) && kept.length > 0)
  await until(() => subjects(account) === 'Meanwhile')
})

test('a dropped line costs a look at the INBOX alone', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail())
  await account.sync()
  await account.goLive()
  // Empties the proxy's own list in place, so that only commands sent after the cut are judged.
  account.proxy.commands.length = 0
  account.proxy.cut()
  await (await account.other('INBOX')).messageDelete('1')
  await until(() => account.rows('INBOX').length === 0)
  // The deletion has arrived by now, and neither Sent nor Trash may have been asked for on the
  // way.
  assert.ok(!account.proxy.commands.some(line => /(STATUS|SELECT) "?(Sent|Trash)/.test(line)))
})

test('where the server allows a single connection, work takes it from the live one, and new mail still comes', async t => {
  const users = { 'one@example.test': 'secret', 'new@example.test': 'secret' }
  // A server of its own that grants each user one connection, so the monitor and other work cannot
  // both hold one.
  const server = await startDovecot({ users, connections: 1 })
  t.after(server.stop)
  const login = { port: server.port, user: 'one@example.test', password: 'secret' }
  const account = await world.addAccount({ own: login })
  await server.deliver(login.user, testMail({ subject: 'First' }))
  // The monitor connects before the sync and takes the only connection, so the sync succeeds only
  // if the monitor gives way.
  await account.goLive()
  assert.equal(await account.sync(), true)
  assert.equal(await moveTo(selection(account, 'INBOX'), account.id, 'Archive'), true)
  await server.deliver(login.user, testMail({ subject: 'Second' }))
  // 'First' has been moved to Archive, so 'Second' stands alone; it comes without another sync
  // being asked for, once the monitor is back.
  await until(() => subjects(account) === 'Second')
  assert.deepEqual([account.rows('Archive').length, statusOf(account)?.status], [1, 'connected'])
  // A sync may have the connection for a moment.
  await until(() => withDraftClient(account.id, async client => client.usable))

  // Here the sync starts while the monitor may still be connecting, without waiting for it to go
  // live.
  const newAccount = await world.addAccount({ own: { ...login, user: 'new@example.test' } })
  startImapLiveSyncForAccounts([newAccount.id])
  assert.equal(await newAccount.sync(), true)
})

test('a refused password pauses the account until it is corrected', async () => {
  const { port } = await world.server()
  const account = await world.addAccount({ own: { port, user: 'user60@example.test', password: 'wrong' } })
  startImapLiveSyncForAccounts([account.id])
  await until(() => statusOf(account)?.signInCause === 'auth-rejected')
  // A recovery must leave the paused account alone, as another try with the same password would
  // only be refused again.
  assert.ok((await recoverLiveSyncConnections()).skipped.includes(account.id))
  // The other stored fields are kept and only the password changes; saving it is what brings the
  // monitor back.
  createOrUpdate({ ...getStoredCredentialsForMailAccount(account.id), incoming_password: 'secret' })
  await until(() => statusOf(account)?.status === 'connected')
})

test('once the keyring opens, an account is synced at once', async () => {
  const account = await world.addAccount()
  await account.sync()
  // The start finds no readable credentials, so the account is put down for another look after 15
  // seconds.
  useTestSecureStorage(false)
  startImapLiveSyncForAccounts([account.id])
  // May follow directly, because the start above has already tried to read the credentials by the
  // time it returns.
  useTestSecureStorage(true)
  // Filed outside the INBOX, which the monitor does not watch, so its arrival shows that the
  // catch-up of the whole account was requested.
  await account.append('Archive', testMail({ subject: 'Filed' }))
  await account.goLive()
  await until(() => account.rows('Archive').length === 1)
})

test('the poll fetches the new mail of a folder whose notifications are on', async () => {
  const account = await liveAccount([])
  setMailboxNotificationsEnabled(account.mailboxId('Archive'), true)
  // A poll run by hand, so the test need not wait for the timer. Its signal is never aborted.
  const poll = createFolderPoll(account.id, new AbortController().signal)
  // This round comes before the mails, so that they are new to the next one.
  await poll(liveInboxClient(account.id))
  for (const path of ['Archive', 'Junk']) await account.append(path, testMail())
  await poll(liveInboxClient(account.id))
  // Junk got a mail too, but its notifications are off, so nothing is fetched for it.
  assert.deepEqual([account.rows('Archive').length, account.rows('Junk').length], [1, 0])
})

test('a folder that is read elsewhere is recounted once, also when the database was busy', async () => {
  const account = await liveAccount(Array.from({ length: 30 }, (_, n) => `Mail ${n}`))
  let recounts = 0
  onBroadcast(channel => {
    if (channel === 'mailbox-counters-updated') recounts++
  })
  const writer = new Database(db.name)
  // Takes the write lock at once and holds it, so writes over the app's own connection fail as
  // busy.
  writer.exec('BEGIN IMMEDIATE')
  // With 10 ms the writes give up quickly; under the usual 15 seconds they would just wait for the
  // lock, and no failure would be tested.
  db.pragma('busy_timeout = 10')
  await (await account.other('INBOX')).messageFlagsAdd('1:*', ['\\Seen'])
  // Leaves the flag reports time to run into the lock.
  await delay(500)
  // Closing ends the open transaction and frees the lock, after which the flags have to arrive
  // without a further change on the server.
  writer.close()
  await until(() => account.rows('INBOX').every(row => row.flags.has('seen')))
  await until(() => recounts > 0)
  // Thirty mails changed, so a recount for each of them would go far beyond this limit.
  assert.ok(recounts < 5, `${recounts} recounts`)
  // Later tests use the same connection, so the longer wait is put back.
  db.pragma('busy_timeout = 15000')
})

test('a flag colour goes over the live connection only where that is safe', async () => {
  const account = await liveAccount(['One'])
  const { uid_validity: generation } = account.rows('INBOX')[0]!
  const setColor = (path: string, uid: number, uidValidity: number) =>
    storeFlagColorLive({ accountId: account.id, path }, [{ uid, uidValidity }], 'orange')
  // Each call breaks one condition: a folder other than the live INBOX, a UID that no mail has,
  // and a UIDVALIDITY that is not the current one.
  for (const refused of [
    setColor('Sent', 1, generation),
    setColor('INBOX', 2, generation),
    setColor('INBOX', 1, 5),
  ]) {
    assert.deepEqual(await refused, { success: false, usedLiveSync: false })
  }
  // INBOX is the one folder name whose case does not matter in IMAP, so this spelling must be
  // accepted.
  assert.equal((await setColor('Inbox', 1, generation)).success, true)
  // Orange is stored as two flags, `\Flagged` and the first colour bit. Other flags on the mail do
  // not disturb the check.
  assert.ok((await account.onServer('INBOX'))[0]!.flags.isSupersetOf(new Set(['\\Flagged', '$MailFlagBit0'])))
})

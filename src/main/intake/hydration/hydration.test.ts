/*
 * Runs body hydration against a mail server behind a proxy that can cut, delay, edit or refuse
 * traffic, and judges the outcome by the rows in the database. A typical test stores a folder
 * without bodies, disturbs the server, the line or the database, hydrates, and compares the body
 * states: `present`, `pending` for a body that may still come, `unavailable` for one given up. The
 * tests share one world and one database, so they add accounts of their own and take back triggers
 * and page limits that would reach the next test. Only the test of the work list runs without a
 * server.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { whileMoving } from '#main/actions/move/activeMoves.ts'
import { hydratingAccounts, setEmailSyncRunning } from '#main/connections/SyncState.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { bodyStateOf, METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { entity, multipart } from '#test/mail/rawMail.ts'
import { hydrate, storeFolder } from '#test/storedFolder.ts'
import {
  type AccountOptions,
  startMailWorld,
  type TestAccount,
  testMail,
  until,
} from '#test/syncedAccount.ts'
import { processReactionCandidatesForAccount } from '../pipeline/reactions.ts'
import { repairBrokenMailBodies } from '../repairs/bodyRepair.ts'
import { runOneTimeRepairs } from '../repairs/oneTimeRepairs.ts'
import { repairMissingReferences } from '../repairs/referencesRepair.ts'
import { repairServerBodies } from '../repairs/wrongBodies.ts'
import { getBackgroundHydrationStatus, triggerBackgroundHydrationIfIdle } from './backgroundHydration.ts'
import { HydrationWorkList } from './HydrationWorkList.ts'
import { noteFetchedTexts } from './textBudget.ts'

const world = await startMailWorld()
after(world.close)

/** An account whose inbox is stored without bodies. */
async function waitingMails(count: number, options?: AccountOptions) {
  const account = await world.addAccount(options)
  // The tests count on the uids running from 1 in this order, so mail 7 has uid 7 and the body
  // "text 7.". The full stop keeps a search for "text 2." from also matching "text 20.".
  for (let number = 1; number <= count; number++)
    await account.append('INBOX', testMail({ body: `text ${number}.` }))
  const uids = await storeFolder(account, 'INBOX')
  // Reads the rows anew at each call, so it can be polled with `until` while a pass is still
  // writing.
  const states = () => account.rows('INBOX').map(row => bodyStateOf(row.mail_body))
  return { account, uids, states, notPresent: () => states().filter(state => state !== 'present') }
}

/**
 * Puts the placeholder back behind the back of the sync, so the hydration wants bodies again that
 * had already arrived, while nothing has changed on the server.
 */
function emptyBodies({ id }: TestAccount): void {
  db.prepare('UPDATE mails SET mail_body = ? WHERE mail_account_id = ?').run(METADATA_BODY_PLACEHOLDER, id)
}

test('bodies arrive, also those that the queue did not know; one that the server lost is given up', async () => {
  const { account, states } = await waitingMails(50)
  // The row stays while its mail is gone from the server, so the fetch gets no answer for uid 2.
  await (await account.other('INBOX')).messageDelete('2', { uid: true })
  // Only uid 50 is queued. The other 49 have to be found in the database by their placeholder.
  await hydrate(account, { INBOX: [50] })
  assert.deepEqual(
    states().flatMap((state, index) => (state === 'present' ? [] : [index + 1, state])),
    [2, 'unavailable'],
  )
  assert.match(account.rows('INBOX')[6]!.mail_body, /text 7\./)
  // Fetching a body must not mark the mail as read on the server, which a plain BODY[] fetch would
  // do and BODY.PEEK does not.
  assert.ok((await account.onServer('INBOX')).every(mail => !mail.flags.has('\\Seen')))
  assert.deepEqual(world.sent('imap-sync-done').at(-1), {
    accountId: account.id,
    isBackgroundHydration: true,
  })
  // A pass that leaves nothing queued deletes the account's queue, and the details list only
  // accounts that have one.
  assert.deepEqual((await getBackgroundHydrationStatus()).accountDetails, [])
})

test('the one-time repairs fetch wrong bodies again, once, and only where the server still has the mail', async () => {
  // None of these bodies contains "text ", which the mails on the server do, so `isFetched` can
  // tell a replaced body from one left alone. The attachments below decide between similar bodies:
  // the third and fourth differ in `is_inline`, the fifth and sixth only in whether the server
  // still has the mail.
  const bodies = [
    '\x1b$Bgarbled',
    'escape \x1b only',
    '<img src="data:image/png">',
    '<img src="data:image/png"> zvcids',
    'from a file',
    'from a file, of a mail that is gone',
  ]
  const { account } = await waitingMails(bodies.length)
  await (await account.other('INBOX')).messageDelete('6', { uid: true })
  const pids = account.rows('INBOX').map(({ pid }) => pid)
  const setBody = db.prepare('UPDATE mails SET mail_body = ? WHERE pid = ?')
  for (const [index, body] of bodies.entries()) setBody.run(body, pids[index])
  const attach = db.prepare(
    `INSERT INTO attachments (mail_pid, filename, size, mime_type, part_id, cid, is_inline) VALUES (?, 'f', 1, ?, ?, ?, ?)`,
  )
  attach.run(pids[1], 'text/plain', 'TNEF:0:0', null, null)
  attach.run(pids[2], 'image/png', '2', 'p@x', null)
  attach.run(pids[3], 'image/png', '2', 'p@x', 1)
  for (const pid of pids.slice(4, 6)) attach.run(pid, 'text/plain', '2', null, null)

  const isFetched = () => account.rows('INBOX').map(row => row.mail_body.includes('text '))
  await runOneTimeRepairs()
  // After the repairs no attachment may be left with an open `is_inline`, and the fourth mail's,
  // which was set to 1, must have lost that mark.
  const undecided = 'SELECT 1 FROM attachments WHERE is_inline IS NULL OR (mail_pid = ? AND is_inline = 1)'
  assert.equal(db.prepare(undecided).get(pids[3]), undefined)
  // With the line cut at the search, the repair cannot learn which mails the server still has. It
  // must then fetch nothing and keep its work, instead of taking the mails for gone.
  account.proxy.onCommand(/ SEARCH /, { cut: 'before' }, 1)
  await repairServerBodies()
  assert.ok(!isFetched().includes(true), 'left to the next start')
  await repairServerBodies()
  await until(() => isFetched().filter(Boolean).length >= 3)
  assert.deepEqual(isFetched(), [true, false, true, false, true, false])

  // The wrong body is put back to show that a repair which has finished does not run a second
  // time.
  setBody.run('from a file', pids[4])
  await runOneTimeRepairs()
  await repairServerBodies()
  assert.equal(account.rows('INBOX')[4]!.mail_body, 'from a file')
})

test('the body of a mail that a running move has taken from the folder is not given up', async () => {
  const { account, uids, states } = await waitingMails(2)
  // The hydration has to run inside the callback, while the move is still marked as running. The
  // server no longer has uid 1 in the folder, yet its row must stay `pending`, not become
  // `unavailable`.
  await whileMoving([account.rows('INBOX')[0]!.pid], undefined, async () => {
    await (await account.other('INBOX')).messageMove('1', 'Archive', { uid: true })
    await hydrate(account, { INBOX: uids })
  })
  assert.deepEqual(states(), ['pending', 'present'])
})

test('the body of a mail that came after the connection selected its folder is not given up', async () => {
  const account = await world.addAccount()
  await account.sync()
  await account.goLive()
  const hydrateArrival = async (client: ImapFlow) => {
    // The folder is selected before the mail is appended, so this connection's view of it may not
    // yet include the new uid. The row may arrive with its body, hence the emptying before the
    // hydration.
    await client.mailboxOpen('INBOX')
    const uid = await account.append('INBOX', testMail())
    await until(() => account.rows('INBOX').length === 1)
    emptyBodies(account)
    await hydrate(account, { INBOX: [uid] })
  }
  await withImapClient(account.id, hydrateArrival, () => assert.fail('no connection'))
  assert.equal(bodyStateOf(account.rows('INBOX')[0]!.mail_body), 'present')
})

test('the texts of a Gmail account that has given enough for a day come on the next', async t => {
  const { port } = await world.server()
  const own = { port, user: 'user70@example.test', password: 'secret', provider: 'gmail' }
  const { account, uids, notPresent } = await waitingMails(3, { own })
  noteFetchedTexts(account.id, 1_000_000_000)
  await hydrate(account, { INBOX: uids })
  assert.equal(notPresent().length, 3)
  // Taken before the clock is mocked, since the mock replaces `Date.now` itself. 25 hours are
  // safely past one day, and `t.mock` restores the clock when the test ends.
  const tomorrow = Date.now() + 25 * 60 * 60_000
  t.mock.method(Date, 'now', () => tomorrow)
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(notPresent(), [])
})

test('a cut line costs no body', async () => {
  const { account, uids, notPresent } = await waitingMails(45)
  // One cut falls before the answer about the structure, the other after the request for a text,
  // so both steps of a fetch are interrupted once. Neither may count as the mail's own failure.
  account.proxy.onAnswer(/FETCH .*BODYSTRUCTURE/, { cut: 'before' }, 1)
  account.proxy.onCommand(/BODY\.PEEK\[1\]/, { cut: 'after' }, 1)
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(notPresent(), [])
})

test('a mail that the server refuses holds up no other, and the repair brings it back', async () => {
  const { account, uids, notPresent } = await waitingMails(3)
  // The pattern matches the three uids together, however they are written, and uid 2 alone. Uids 1
  // and 3 get through once they are asked for apart from it.
  account.proxy.onCommand(/UID FETCH (1:3|1,2,3|3,2,1|2) /, { refuse: 'NO Cannot read' })
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(notPresent(), ['unavailable'])

  account.proxy.clear()
  // At least one, not exactly one: the repair is given no account, and other tests leave rows in
  // the same database.
  assert.ok((await repairBrokenMailBodies()).candidateCount >= 1)
  await until(() => notPresent().length === 0)
})

test('bodies that the server refuses for now come with the next sync, and are given up after a day', async t => {
  const { account, uids, states } = await waitingMails(2)
  // The bodies arrive once first, so the later sync has no new mails to fetch and brings them only
  // because they were put off.
  await account.sync()
  await until(() => states().every(state => state === 'present'))
  const refuse = async () => {
    emptyBodies(account)
    account.proxy.onCommand(/UID FETCH /, { refuse: 'NO [UNAVAILABLE] Try again later' })
    await hydrate(account, { INBOX: uids })
  }
  await refuse()
  assert.deepEqual(states(), ['pending', 'pending'])
  account.proxy.clear()
  await account.sync()
  await until(() => states().every(state => state === 'present'))

  await refuse()
  // Bound to the original before the mock is set, otherwise the mock would call itself. The proxy
  // still refuses here, so the next attempt fails like the last one, but 25 hours later.
  const now = performance.now.bind(performance)
  t.mock.method(performance, 'now', () => now() + 25 * 3_600_000)
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(states(), ['unavailable', 'unavailable'])
})

test('a text that the disk has no room for comes with the first sync that finds some', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ body: 'long '.repeat(100_000) }))
  const uids = await storeFolder(account, 'INBOX')
  const state = () => bodyStateOf(account.rows('INBOX')[0]!.mail_body)
  await account.sync()
  await until(() => state() === 'present')
  emptyBodies(account)
  // Gives free pages back, so the 500,000 characters of the text cannot fit into space that the
  // file already has.
  db.exec('VACUUM')
  // No lower limit than the pages that there are can be set.
  await dbAsync.run('PRAGMA max_page_count = 1')
  await hydrate(account, { INBOX: uids })
  assert.equal(state(), 'pending')
  assert.equal(world.sent('show-toast').at(-1)?.key, 'mail-not-stored')

  // The limit belongs to the connection that writes the bodies, so it is lifted there too. Left in
  // place, it would also stop the writes of later tests.
  await dbAsync.run('PRAGMA max_page_count = 4294967294')
  await account.sync()
  await until(() => state() === 'present')
})

test('a text that cannot be written costs no other mail its own', async t => {
  const { account, uids, states } = await waitingMails(3)
  // The three updates share a transaction, which the trigger aborts as a whole. They are then
  // written one by one, and only the second fails again.
  db.exec(`CREATE TRIGGER refusal BEFORE UPDATE OF mail_body ON mails WHEN new.mail_body LIKE '%text 2.%'
    BEGIN SELECT RAISE(ABORT, 'too odd'); END`)
  t.after(() => db.exec('DROP TRIGGER refusal'))
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(states(), ['present', 'pending', 'present'])
})

test('texts that a damaged database does not take are not fetched again by every sync', async t => {
  const { account, uids, notPresent } = await waitingMails(3)
  await account.sync()
  await until(() => notPresent().length === 0)
  emptyBodies(account)
  // The message is the one SQLite gives for a damaged file. Such a failure is not noted as put
  // off, so the sync below must leave no queue behind.
  db.exec(`CREATE TRIGGER damage BEFORE UPDATE OF mail_body ON mails
    BEGIN SELECT RAISE(ABORT, 'database disk image is malformed'); END`)
  t.after(() => db.exec('DROP TRIGGER damage'))
  await hydrate(account, { INBOX: uids })
  await account.sync()
  assert.deepEqual((await getBackgroundHydrationStatus()).accountDetails, [])
})

test('after the folder was renumbered no row is filled or given up by its old uid', async () => {
  const { account, uids, states } = await waitingMails(2)
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  // The rows now carry another UIDVALIDITY than the server, so their uids mean nothing there. Uid
  // 1 is missing on the server and uid 2 exists, which covers both mistakes: giving up a row and
  // filling it with a foreign text.
  db.prepare('UPDATE mails SET uid_validity = 1 WHERE mail_account_id = ?').run(account.id)
  await hydrate(account, { INBOX: uids })
  assert.deepEqual(states(), ['pending', 'pending'])
})

test('a pass gives way to a sync within one batch and goes on afterwards', async () => {
  const { account, uids, notPresent } = await waitingMails(90)
  // The command passes unchanged; the edit only serves to report a running sync at the moment when
  // the first texts are requested.
  const edit = (line: string) => {
    setEmailSyncRunning(account.id, true)
    return line
  }
  account.proxy.onCommand(/BODY\.PEEK/, { edit }, 1)
  await hydrate(account, { INBOX: uids })
  setEmailSyncRunning(account.id, false)
  // One batch of 40 is finished, which leaves 50 of 90. The last row is among those filled because
  // the newest mails come first.
  assert.equal(notPresent().length, 50)
  assert.equal(bodyStateOf(account.rows('INBOX').at(-1)!.mail_body), 'present')

  // The flag must be cleared before this, since a trigger during a sync does nothing. It also
  // spares the test the ten seconds until the follow-up pass.
  triggerBackgroundHydrationIfIdle(account.id)
  await until(() => notPresent().length === 0)
})

test('a large backlog in two folders is fetched on two connections', async () => {
  const { account, uids, notPresent } = await waitingMails(2)
  await account.append('Archive', testMail())
  await storeFolder(account, 'Archive')
  const logins = () => account.proxy.commands.filter(command => /LOGIN|AUTHENTICATE/.test(command)).length
  const before = logins()
  // The Archive holds a single mail. The other queued uids do not exist and only make the backlog
  // look large.
  await hydrate(account, { INBOX: uids, Archive: Array.from({ length: 500 }, (_, index) => index + 1) })
  assert.deepEqual(
    [notPresent(), bodyStateOf(account.rows('Archive')[0]!.mail_body), logins() - before],
    [[], 'present', 1],
  )
})

test('a large mail, which may take minutes, holds up neither the user’s changes nor a sync, and is not cut off by them', async () => {
  const { account, uids, states } = await waitingMails(1)
  // The pass goes by the size in the row, so the small test mail is treated as a large one.
  db.prepare('UPDATE mails SET size = 6000000 WHERE pid = ?').run(account.rows('INBOX')[0]!.pid)
  account.proxy.onAnswer(/FETCH .*BODY\[/, { delay: 10_000 }, 1)
  const ended = hydrate(account, { INBOX: uids })
  await until(() => account.proxy.commands.some(line => line.includes('BODY.PEEK[1]')))
  // The lock has to come within 5 seconds while the answer is held back for 10, so getting it
  // proves that the fetch does not occupy the shared connection.
  const isFree = (client: ImapFlow) => withMailboxLock(client, 'INBOX', () => true, { acquireTimeout: 5_000 })
  assert.equal(await withImapClient(account.id, isFree, () => false), true)
  await account.sync()
  // The sync has ended and the pass is still waiting for its text, so neither waited for the other
  // nor cut it off.
  assert.deepEqual([states(), hydratingAccounts.has(account.id)], [['pending'], true])
  account.proxy.cut()
  await ended
  await account.sync()
  await until(() => states()[0] === 'present')
})

test('a uid is given up only after it has failed alone', () => {
  const list = new HydrationWorkList([3, 2, 1], 40, 3)
  const batches: number[][] = []
  while (list.size > 0) {
    const batch = list.next()
    batches.push(batch)
    if (batch.includes(2)) list.failed(batch, new Set([3]), 'transient')
  }
  // After three shared failures 2 and 1 are split. The fourth failure of 2, now alone, exceeds the
  // 3 retries and drops it, while 1 arrives in its own batch. Uid 3 was applied at the first
  // failure and never returns to the line.
  assert.deepEqual(batches, [[3, 2, 1], [2, 1], [2, 1], [2], [1]])
})

test('missing References are fetched, and a reaction is told from its source: after the sync, or with its body', async () => {
  const headers = ['In-Reply-To: <b@x>', 'References: <a@x>\r\n <b@x>']
  const parts = [
    entity(['Content-Type: text/plain'], 'Bob: 👍'),
    entity(['Content-Disposition: reaction'], '👍'),
  ]
  // Each road gets a new account with the same mail. The body is not fetched on the first, so the
  // reaction must be found without it.
  for (const road of ['sync', 'body']) {
    const account = await world.addAccount()
    await account.append('INBOX', multipart('mixed', parts, headers))
    const uids = await storeFolder(account, 'INBOX')
    await repairMissingReferences(account.id)
    const afterSync = (client: ImapFlow) => processReactionCandidatesForAccount(account.id, client)
    if (road === 'sync') await withImapClient(account.id, afterSync, assert.fail as () => never)
    else await hydrate(account, { INBOX: uids })
    const row = db.prepare(
      'SELECT mail_references, reaction_emoji, reaction_parent_message_id FROM mails WHERE mail_account_id = ?',
    )
    assert.deepEqual(Object.values(row.get(account.id)!), [['a@x', 'b@x'], '👍', 'b@x'], road)
  }
})

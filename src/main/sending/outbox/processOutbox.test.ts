import assert from 'node:assert/strict'
import { Socket as Datagrams } from 'node:dgram'
import fs from 'node:fs'
import { Socket } from 'node:net'
import { after, mock, type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { finishSendsForExit } from '#main/app/exit/teardown.ts'
import { outboxAttachmentsRoot, readStoredFile } from '#main/attachments/stores/OutgoingStores.ts'
import { migrateDraftAttachmentsToStore } from '#main/compose/drafts/DraftAttachmentStore.ts'
import { writeDraftUpdate, writeNewDraft } from '#main/compose/drafts/saveDraft.ts'
import { DRAFT_MARK_FIELD, draftMark } from '#main/compose/upload/draftMessage.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { closeLostConnections } from '#main/connections/lostWays.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { beginTeardown } from '#main/runtime/exitState.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { notifications } from '#platform/notifications.ts'
import type { RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { cryptoOptions } from '#test/mail/cryptoMail.ts'
import { ask, goOffline, moveTo, selection } from '#test/mailWorldActions.ts'
import { findSecrets } from '#test/secrets.ts'
import { addSendingAccount, readWithPython, sourcesOnServer, userFile } from '#test/sending.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { endDeadLines } from '../deliverMessage.ts'
import { readyForOutbox, sendMailOrQueue } from '../sendMailOrQueue.ts'
import { explainFailure, sendSMTPMail } from '../sendSMTPMail.ts'
import { enqueueSentCopy } from '../sentCopies/SentCopyDAO.ts'
import {
  cancelDelayedSendTimer,
  flushDelayedSendsForShutdown,
  listDelayedSends,
  rearmDelayedSendTimers,
  scheduleDelayedSend,
} from './delayedSends.ts'
import { resetInterruptedSends } from './interruptedSends.ts'
import {
  addToOutbox,
  cleanupOrphanedOutboxAttachments,
  deleteOutboxRowKeepAttachments,
  getOutboxItemForEdit,
  getOutboxItems,
  releaseReopenedOutboxItem,
} from './OutboxDAO.ts'
import { announceWaitingAtQuit } from './outboxNotices.ts'
import { outboxRequests } from './outboxRequests.ts'
import { writtenTextOf } from './outboxTexts.ts'
import { processOutbox, processOutboxWhenFree } from './processOutbox.ts'
import { endWaitsOfCutOffs } from './putOff.ts'
import { narrowToRest } from './restOfMail.ts'
import { undoTimers } from './undoTimers.ts'

const world = await startMailWorld({ encrypted: true })
after(world.close)

type SendingAccount = Awaited<ReturnType<typeof addSendingAccount>>

const event = {} as RequestEvent
const states = () => getOutboxItems().map(({ status, attempts }) => `${status} ${attempts}`)

/** The draft "Hello" is on the server. */
async function accountWithDraft(t: TestContext) {
  const account = await addSendingAccount(world, t)
  const pid = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null).pid!
  await until(() => account.rows('Drafts')[0]?.uid)
  return { account, pid }
}

test('wherever the line is cut, the mail waits and then leaves once, with its files', async t => {
  const account = await addSendingAccount(world, t)
  const files = [userFile('same.txt', 'first file'), userFile('same.txt', 'a second, secret file')]
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Draft' }, null)
  await until(() => account.rows('Drafts')[0]?.uid)

  account.line.onCommand(/^EHLO/, { cut: 'before' }, 1)
  const outcome = await sendMailOrQueue(
    account.mail({ draftPid: pid, attachments: files.map(path => ({ filename: 'same.txt', path })) }),
  )
  assert.ok(outcome.ok && outcome.queued)
  for (const file of files) fs.rmSync(file)
  assert.deepEqual(findSecrets(world.database.folder, { file: Buffer.from('a second, secret file') }), [])
  const messageId = getOutboxItems()[0]!.message_id

  for (const step of [/^AUTH/, /^MAIL FROM/, /^RCPT TO/, /^DATA/]) {
    account.line.onCommand(step, { cut: 'before' }, 1)
    BackoffManager.clearBackoff(account.id)
    assert.equal(await processOutbox(), 0, String(step))
    assert.deepEqual(states(), ['pending 0'], String(step))
  }
  // Here the whole message has left, and the app cannot tell that the server lacks its end.
  account.line.onCommand(/^\.\s*$/, { cut: 'before' }, 1)
  BackoffManager.clearBackoff(account.id)
  assert.deepEqual([await processOutbox(), states()], [0, ['pending 1']])
  BackoffManager.clearBackoff(account.id)
  assert.deepEqual(await Promise.all([processOutbox(), processOutbox()]), [1, 0])

  const [mail, ...more] = account.smtp.received.map(({ raw }) => readWithPython(raw))
  assert.deepEqual([mail!.headers['message-id'], more, states()], [messageId, [], []])
  assert.deepEqual(
    mail!.parts.filter(part => part.filename).map(part => part.text),
    ['first file', 'a second, secret file'],
  )
  await until(() => fs.readdirSync(outboxAttachmentsRoot()).length === 0)
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
  await until(async () => (await sourcesOnServer(account, 'Drafts')).length === 0)
})

test('a line that has died in a sleep or with its network holds up its mail no longer than others', async t => {
  const account = await addSendingAccount(world, t)
  const { setTimeout: wait } = globalThis
  const hurried = (run: () => void, ms: number) => wait(run, ms === 120_000 ? 300 : ms)
  const sendUntil = async (isReached: () => boolean, sleepsMs = 0) => {
    BackoffManager.clearBackoff(account.id)
    const sending = processOutbox()
    await until(isReached)
    if (sleepsMs > 0) t.mock.timers.enable({ apis: ['Date'], now: Date.now() + sleepsMs })
    const { mock: hurry } = t.mock.method(globalThis, 'setTimeout', hurried)
    endDeadLines()
    hurry.restore()
    return sending
  }
  addToOutbox(account.mail())
  account.line.onCommand(/^DATA/, { delay: 600_000 }, 1)
  assert.equal(await sendUntil(() => account.line.commands.some(line => line.startsWith('DATA'))), 0)
  assert.deepEqual(states(), ['pending 0'])

  account.line.onAnswer(/^250 .*queued/i, { delay: 600_000 }, 1)
  assert.equal(await sendUntil(() => account.smtp.received.length === 1, 600_000), 0)
  assert.deepEqual(states(), ['pending 1'])
})

test('a line whose way is lost ends at once, unless the server may have the whole mail', async t => {
  const account = await addSendingAccount(world, t)
  const loseWayOnce = async (isReached: () => boolean) => {
    BackoffManager.clearBackoff(account.id)
    const sending = processOutbox()
    await until(isReached)
    const { mock: way } = t.mock.method(Datagrams.prototype, 'address', () => ({ address: '192.0.2.1' }))
    const { mock: server } = t.mock.method(Socket.prototype, 'connect', () => {
      throw new Error('ETIMEDOUT')
    })
    await closeLostConnections()
    way.restore()
    server.restore()
    return Promise.race([sending, delay(1_000, 'waits')])
  }
  addToOutbox(account.mail())
  account.line.onCommand(/^DATA/, { delay: 600_000 }, 1)
  assert.equal(await loseWayOnce(() => account.line.commands.some(line => line.startsWith('DATA'))), 0)
  assert.deepEqual(states(), ['pending 0'])

  account.line.onAnswer(/^250 .*queued/i, { delay: 2_500 }, 1)
  assert.equal(await loseWayOnce(() => account.smtp.received.length === 1), 'waits')
  await until(() => states().length === 0)
  assert.equal(account.smtp.received.length, 1)
})

test('a quit soon ends what is still leaving, and waits longer for the answer to a mail that its server may have', async t => {
  const [taken, leaving] = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  taken.line.onAnswer(/^250 .*queued/i, { delay: 7_000 }, 1)
  leaving.line.onCommand(/^DATA/, { delay: 10_000 }, 1)
  addToOutbox(taken.mail())
  addToOutbox(leaving.mail())
  void processOutbox()
  await until(() => taken.smtp.received.length === 1 && leaving.line.commands.includes('DATA'))
  await finishSendsForExit()
  assert.deepEqual([states(), leaving.smtp.received], [['pending 0'], []])
})

test('a mail with photos in its text leaves whole, comes back as it was written, and leaves nothing behind', async t => {
  const account = await addSendingAccount(world, t)
  const photo = Buffer.from('photo'.repeat(100_000)).toString('base64')
  const mail = account.mail({
    mail_body: `<p>Look…</p><img src="data:image/png;base64,${photo}">`,
    composeBody: `<div>Look…</div>${photo}`,
  })
  await scheduleDelayedSend(mail, 60)
  const [row] = getOutboxItems()
  assert.equal(row!.mail_body, '')
  assert.equal(writtenTextOf(row!), mail.composeBody)
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 61_000 })
  cancelDelayedSendTimer(row!.id)
  assert.equal(await processOutbox(), 1)
  t.mock.timers.reset()
  const { parts } = readWithPython(account.smtp.received[0]!.raw)
  assert.deepEqual(
    parts.flatMap(({ text }) => /Look…|photop/.exec(text)?.[0] ?? []),
    ['Look…', 'Look…', 'photop'],
  )
  await until(() => !db.prepare('SELECT 1 FROM outbox_texts').get())
})

test('a server that takes a mail and never says so does not get it without end', async t => {
  const account = await addSendingAccount(world, t)
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' })
  const id = addToOutbox(account.mail())
  for (const _ of [1, 2, 3, 4, 5]) {
    BackoffManager.clearBackoff(account.id)
    await processOutbox()
  }
  assert.deepEqual([states(), account.smtp.received.length], [['failed 3'], 3])
  assert.match(getOutboxItems()[0]!.last_error!, /may or may not have reached/)
  assert.deepEqual([outboxRequests['outbox:delete'](event, id), states()], [{ ok: true }, []])
})

test('a mail whose acceptance was not heard of leaves once where the server files what it sends', async t => {
  const account = await addSendingAccount(world, t)
  await account.append('INBOX', testMail({ headers: { 'Message-ID': '<question@example.org>' } }))
  await account.sync()
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  account.smtp.refuse('recipient', 550, 'No such user', 'ann@example.org')
  addToOutbox(account.mail({ inReplyTo: 'question@example.org', cc: ['ann@example.org'] }))
  await processOutbox()
  await account.append('Sent', account.smtp.received[0]!.raw)
  // The clock was days ahead.
  db.prepare('UPDATE outbox SET created_at = created_at + 3 * 86400000').run()
  BackoffManager.clearBackoff(account.id)
  // As during a long sync.
  const isSent = Promise.withResolvers<void>()
  const holdInbox = async (client: ImapFlow) => {
    const lock = await client.getMailboxLock('INBOX')
    await isSent.promise
    lock.release()
  }
  const syncing = withImapClient(account.id, holdInbox, () => assert.fail())
  assert.equal(await processOutbox(), 1)
  isSent.resolve()
  await syncing
  assert.deepEqual(
    getOutboxItems().map(({ status, to_addresses, cc_addresses }) => [status, to_addresses, cc_addresses]),
    [['failed', [], ['ann@example.org']]],
  )
  assert.equal(account.smtp.received.length, 1)
  await account.settled()
  assert.ok((await account.onServer('INBOX'))[0]!.flags.has('\\Answered'))
  await until(() => account.rows('Sent').length === 1)
})

test('a mail that may have left waits while its mailbox does not answer, and a restart knows who was refused', async t => {
  const account = await addSendingAccount(world, t)
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  account.smtp.refuse('recipient', 550, 'No such user', 'ann@example.org')
  // With an umlaut before the "@", he gets a mail of his own.
  const [cc, bcc] = [['ann@example.org'], ['jürgen@example.org']]
  addToOutbox(account.mail({ cc, bcc }))
  await processOutbox()
  await account.append('Sent', account.smtp.received[0]!.raw)
  BackoffManager.clearBackoff(account.id)
  account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { cut: 'before' })
  await processOutbox()
  assert.deepEqual([states(), account.smtp.received.length], [['pending 1'], 1])
  // It is not said to have failed: whoever believes that sends it twice.
  assert.equal(getOutboxItems()[0]!.last_error, 'waits:unconfirmed')
  account.proxy.clear()

  await account.sync()
  db.prepare("UPDATE outbox SET status = 'sending'").run()
  resetInterruptedSends()
  assert.partialDeepStrictEqual(getOutboxItems(), [
    { to_addresses: [], cc_addresses: cc, bcc_addresses: bcc },
  ])
})

test('a mail that may have left leaves again as soon as the user wants it to, also while its mailbox does not answer', async t => {
  const account = await addSendingAccount(world, t)
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  const id = addToOutbox(account.mail())
  await processOutbox()
  account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { cut: 'before' })
  outboxRequests['outbox:retry'](event, id)
  await until(() => states().length === 0)
  assert.equal(account.smtp.received.length, 2)
  account.proxy.clear()
  await account.settled()
})

test('a mail whose acceptance was not heard of leaves again at once where no folder for sent mail exists yet', async t => {
  const account = await addSendingAccount(world, t)
  account.proxy.onCommand(/ SELECT "?Sent/, { refuse: 'NO [NONEXISTENT] No such folder' })
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  addToOutbox(account.mail())
  await processOutbox()
  BackoffManager.clearBackoff(account.id)
  assert.deepEqual([await processOutbox(), states()], [1, []])
  account.proxy.clear()
  await account.settled()
})

test('a mail that waited for the network leaves without a look into the mailbox, which may be slow', async t => {
  const account = await addSendingAccount(world, t)
  addToOutbox(account.mail())
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 })
  account.smtp.refuse('recipient', 450, 'Later')
  await processOutbox()
  t.mock.timers.reset()
  assert.ok(account.line.commands.some(line => line.startsWith('RCPT')))
  assert.deepEqual(
    account.proxy.commands.filter(line => /HEADER "?Message-ID/i.test(line)),
    [],
  )
  outboxRequests['outbox:delete'](event, getOutboxItems()[0]!.id)
})

test('a mail that waits in a profile folder from before it left does not leave again', async t => {
  const account = await addSendingAccount(world, t)
  addToOutbox(readyForOutbox(account.mail()))
  const [waiting] = getOutboxItems()
  await account.append('Sent', testMail({ headers: { 'Message-ID': waiting!.message_id } }))
  db.prepare('UPDATE outbox SET created_at = created_at - 86400000').run()
  assert.equal(await processOutbox(), 1)
  assert.deepEqual([states(), account.smtp.received], [[], []])
})

test('a run of the outbox right behind "Send" does not send the mail again', async t => {
  const account = await addSendingAccount(world, t)
  const sending = sendMailOrQueue(account.mail())
  await processOutboxWhenFree()
  assert.ok((await sending).ok)
  await flushDelayedSendsForShutdown()
  assert.equal(account.smtp.received.length, 1)
  await account.settled()
})

test('a mail that is on its way or has left can no longer be deleted, and the windows know when it goes', async t => {
  const account = await addSendingAccount(world, t)
  const id = addToOutbox(account.mail())
  const told = () => world.sent('outbox:changed').length
  const toldBefore = told()
  account.line.onCommand(/^MAIL FROM/, { delay: 1_000 }, 1)
  const running = processOutbox()
  await until(() => account.line.commands.some(line => line.startsWith('MAIL FROM')))
  assert.deepEqual([states(), told()], [['sending 1'], toldBefore + 1])
  assert.deepEqual(outboxRequests['outbox:delete'](event, id), { ok: false })
  // Many that leave in a row are only counted.
  const later = performance.now() + 5_000
  t.mock.method(performance, 'now', () => later)
  const send = t.mock.method(windows.all()[0]!.page, 'send')
  assert.deepEqual([await running, states()], [1, []])
  const notices = send.mock.calls.map(call => call.arguments[0]).filter(name => /suggest|toast/.test(name))
  // The offer replaces the notice, which a screen reader would otherwise have begun to read out.
  assert.deepEqual(notices, ['followup-suggest-after-send', 'show-toast'])
  assert.deepEqual(outboxRequests['outbox:delete'](event, id), { ok: false })
  await account.settled()
})

test('three refusals fail a mail for good, until the user tries again', async t => {
  const account = await addSendingAccount(world, t)
  account.smtp.refuse('data', 554, 'Looks like spam')
  const id = addToOutbox(account.mail())
  const seen = []
  for (const _ of [1, 2, 3, 4]) seen.push(await processOutbox().then(states))
  assert.deepEqual(seen.flat(), ['pending 1', 'pending 2', 'failed 3', 'failed 3'])
  assert.equal(
    world.sent('show-toast').filter(({ message }) => message.includes('Looks like spam')).length,
    1,
  )

  // Another try would upload it once more.
  account.smtp.refuse('data', 552, '5.2.3 Your message exceeded our message size limits')
  const large = addToOutbox(account.mail())
  await processOutbox()
  assert.deepEqual(states(), ['failed 3', 'failed 1'])
  assert.match(getOutboxItems()[1]!.last_error!, /too large for your provider/)
  outboxRequests['outbox:delete'](event, large)

  account.smtp.accept()
  outboxRequests['outbox:retry'](event, id)
  await until(() => states().length === 0)
  assert.deepEqual(world.sent('followup-suggest-after-send').at(-1)?.recipients, ['bob@example.org'])
  await account.settled()
})

test('a full disk neither sends a refused mail after all nor costs those who are to get it later', async t => {
  const account = await addSendingAccount(world, t)
  const change = "DELETE ON main.outbox BEGIN SELECT RAISE(FAIL, 'database or disk is full'); END"
  db.exec(`CREATE TEMP TRIGGER no_delete BEFORE ${change}`)
  db.exec(`CREATE TEMP TRIGGER no_update BEFORE ${change.replace('DELETE', 'UPDATE OF attempts')}`)
  const makeRoom = () => db.exec('DROP TRIGGER IF EXISTS no_delete; DROP TRIGGER IF EXISTS no_update')
  t.after(makeRoom)
  account.smtp.refuse('data', 554, 'No spam')
  const refused = await sendMailOrQueue(account.mail())
  assert.match(refused.ok ? 'sent' : refused.error, /No spam/)
  account.smtp.accept()
  account.smtp.refuse('recipient', 450, 'Later', 'ann@example.org')
  assert.ok((await sendMailOrQueue(account.mail({ cc: ['ann@example.org'] }))).ok)
  makeRoom()
  await processOutbox()
  assert.deepEqual(
    getOutboxItems().map(({ status, to_addresses, cc_addresses }) => [status, to_addresses, cc_addresses]),
    [['pending', [], ['ann@example.org']]],
  )
  assert.equal(account.smtp.received.length, 1)
  await account.settled()
})

test('a new name or an old certificate of the outgoing server is told, unless a login page answers for all', async t => {
  const look = t.mock.method(networkMonitor, 'lookCloser', async () => true)
  const text = "Hostname/IP does not match certificate's altnames"
  const cert = { subjectaltname: 'DNS:smtp.new.example' }
  const refused = Object.assign(new Error(text), { code: 'ESOCKET', command: 'CONN', cert })
  const expired = Object.assign(new Error('certificate has expired'), { code: 'ESOCKET', command: 'CONN' })
  assert.match((await explainFailure(refused, 0)).text, /is for smtp\.new\.example\./)
  assert.match((await explainFailure(expired, 0)).text, /has expired\..* renew/)
  look.mock.mockImplementation(async () => false)
  for (const error of [refused, expired]) assert.equal((await explainFailure(error, 0)).wait, 'stranger')
})

test('a server that is not itself for a while costs a mail nothing, and the user hears why it waits', async t => {
  const account = await addSendingAccount(world, t)
  account.line.onAnswer(/^220/, { edit: () => 'HTTP/1.1 302 Found' })
  addToOutbox(account.mail())
  for (const _ of [1, 2, 3, 4]) {
    BackoffManager.clearBackoff(account.id)
    await processOutbox()
  }
  assert.deepEqual(states(), ['pending 0'])
  assert.equal(getOutboxItems()[0]!.last_error, 'waits:stranger')
  assert.equal(await processOutbox(), 0)
  account.line.clear()
  assert.equal(await processOutbox(), 1, 'it leaves as soon as the server is back')
  addToOutbox(account.mail())

  const { settings } = world.database
  const passwords = settings.get('mailCredentials')
  settings.set('mailCredentials', 'sealed by a keyring that is locked')
  for (const _ of [1, 2, 3, 4]) {
    BackoffManager.clearBackoff(account.id)
    await processOutbox()
  }
  assert.deepEqual(states(), ['pending 0'])
  settings.set('mailCredentials', passwords)
  BackoffManager.clearBackoff(account.id)
  assert.equal(await processOutbox(), 1)
  await account.settled()
})

for (const [what, disturb] of [
  [
    'the server wants later',
    ({ smtp }) => smtp.refuse('recipient', 450, 'Too many mails', 'late@example.org'),
  ],
  [
    'the server hangs up on',
    ({ smtp }) => smtp.refuse('recipient', 421, 'Too many mails', 'late@example.org'),
  ],
  ['breaks the line each time', ({ line }) => line.onCommand(/^RCPT TO:<late@/, { cut: 'before' })],
] as [string, (account: SendingAccount) => void][]) {
  test(`a mail that ${what} is tried again at growing distances, and holds no other back`, async t => {
    let ahead = 0
    const { now } = Date
    t.mock.method(Date, 'now', () => now() + ahead)
    const account = await addSendingAccount(world, t)
    disturb(account)
    const to = ['late@example.org', ...(what.includes('hangs') ? ['later@example.org'] : [])]
    addToOutbox(account.mail({ to }))
    addToOutbox(account.mail())
    for (let minute = 0; minute < 60; minute++) {
      await processOutbox()
      ahead += 60_000
    }
    assert.deepEqual([states(), account.smtp.received.length], [['pending 0'], 1])
    assert.match(getOutboxItems()[0]!.last_error!, /Too many mails|keeps breaking/)
    const tries = account.line.commands.filter(line => line.includes('late@example.org')).length
    assert.ok(tries >= 6 && tries < 10, String(tries))
    account.smtp.accept()
    account.line.clear()
    if (what.startsWith('breaks')) {
      // As after a change of the network.
      endWaitsOfCutOffs()
      await processOutbox()
    } else outboxRequests['outbox:retry'](event, getOutboxItems()[0]!.id)
    await until(() => states().length === 0)
    await account.settled()
  })
}

test('a mail stays in the outbox for those whom the server refuses, and only they get it again', async t => {
  const account = await addSendingAccount(world, t)
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null)
  account.smtp.refuse('recipient', 450, 'Over the limit', 'Bob@bücher.example')
  const attachments = [{ filename: 'a.txt', path: userFile('a.txt', 'the file') }]
  const to = ['ann@example.org', 'Bob@bücher.example']
  const cc = ['cem@example.org']
  addToOutbox(account.mail({ to, cc, bcc: ['eve@example.org'], draftPid: pid, attachments }))
  assert.deepEqual([await processOutbox(), await processOutbox()], [1, 0])
  const offers = world.sent('followup-suggest-after-send').length
  const [row] = getOutboxItems()
  assert.partialDeepStrictEqual(row, {
    ...{ status: 'pending', attempts: 0, draft_pid: null },
    last_error: 'refused:Bob@xn--bcher-kva.example (450 Over the limit)',
    ...{ to_addresses: ['Bob@bücher.example'], bcc_addresses: [] },
  })
  // Why it waits is still known behind a refused password.
  account.smtp.refuse('auth', 535, 'Wrong password')
  const other = addToOutbox(account.mail())
  await processOutbox()
  outboxRequests['outbox:delete'](event, other)
  assert.equal(getOutboxItems()[0]!.last_error, row!.last_error)
  account.smtp.accept()
  outboxRequests['outbox:retry'](event, row!.id)
  await until(() => states().length === 0)
  assert.equal(world.sent('followup-suggest-after-send').length, offers)
  assert.deepEqual(
    account.smtp.received.map(mail => mail.to),
    [['ann@example.org', 'cem@example.org', 'eve@example.org'], ['Bob@bücher.example']],
  )
  const [first, second] = account.smtp.received.map(({ raw }) => readWithPython(raw))
  for (const name of ['message-id', 'to', 'cc'])
    assert.equal(second!.headers[name], first!.headers[name], name)
  assert.equal(second!.parts.at(-1)!.text, 'the file')
  await account.settled()
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
})

for (const end of [
  '',
  'the line breaks in between',
  'the app is killed in between',
  'the app is killed then',
])
  test(`a server that takes two recipients at once gets the mail again for the others${end && `, also when ${end}`}`, async t => {
    const account = await addSendingAccount(world, t)
    account.smtp.takeAtOnce(2)
    const to = ['a', 'b', 'c', 'd', 'e'].map(name => `${name}@example.org`)
    const id = addToOutbox(account.mail({ to }), end.includes('killed') ? 'sending' : 'pending')
    if (end.includes('between')) {
      account.line.onCommand(/^MAIL FROM/, { delay: 0 }, 1)
      account.line.onCommand(/^MAIL FROM/, { cut: 'before' }, 1)
    }
    // Nobody settles this attempt.
    if (end.includes('killed'))
      await sendSMTPMail({ ...account.mail({ to }), noteUnreached: rest => narrowToRest(id, rest) })
    await processOutbox()
    if (end.includes('line')) outboxRequests['outbox:retry'](event, id)
    await until(() => states().length === 0)
    const recipients = account.smtp.received.map(mail => mail.to)
    assert.deepEqual([recipients.length, recipients.flat()], [3, to])
    await account.settled()
    assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)
  })

test('a mail leaves while no incoming server answers, and rests while no outgoing one does either', async t => {
  const account = await addSendingAccount(world, t)
  t.mock.getter(networkMonitor, 'isOnline', () => false)
  await sendMailOrQueue(account.mail())
  await until(() => account.smtp.received.length === 1 && states().length === 0)
  await processOutboxWhenFree()
  // Also for the accounts before this one: another program may have got the port of their server.
  db.prepare('UPDATE mail_account_credentials SET outgoing_port = 1').run()
  addToOutbox(account.mail())
  await processOutbox()
  assert.equal(getOutboxItems()[0]!.last_error, 'waits:offline')
  const told = world.sent('outbox:changed').length
  await processOutbox()
  assert.deepEqual([states(), world.sent('outbox:changed').length], [['pending 0'], told])
})

test('a mail whose outgoing server stays out of reach while others answer says so', async t => {
  const account = await addSendingAccount(world, t)
  const outgoing_server = 'smtp.misspelt.invalid'
  createOrUpdate({ ...getStoredCredentialsForMailAccount(account.id), outgoing_server })
  addToOutbox(account.mail())
  let ahead = 0
  const { now } = Date
  t.mock.method(Date, 'now', () => now() + ahead)
  const reasons = []
  for (const _ of [1, 2, 3, 4]) {
    await processOutbox()
    ahead += 60_000
    reasons.push(getOutboxItems()[0]!.last_error)
  }
  assert.deepEqual(reasons.slice(0, 3), Array(3).fill('waits:server'))
  assert.match(reasons[3]!, /smtp\.misspelt\.invalid cannot be reached/)
  assert.deepEqual(states(), ['pending 0'])
})

test('mails that wait for a server that is slow or down hold back no other account', async t => {
  const slow = await addSendingAccount(world, t)
  const down = await addSendingAccount(world, t)
  const account = await addSendingAccount(world, t)
  slow.line.onCommand(/^EHLO/, { delay: 60_000 }, 1)
  down.line.onCommand(/^EHLO/, { cut: 'before' })
  // That its incoming server does not answer keeps no mail back either.
  BackoffManager.recordStall(account.id)
  for (let count = 0; count < 10; count++) addToOutbox(down.mail())
  addToOutbox(slow.mail())
  addToOutbox(account.mail())
  const running = processOutbox()
  await until(() => account.smtp.received.length === 1)
  addToOutbox(account.mail())
  const next = processOutboxWhenFree()
  await until(() => account.smtp.received.length === 2)
  slow.line.cut()
  await Promise.all([running, next])
  assert.deepEqual([slow.smtp.received.length, states()], [0, Array(11).fill('pending 0')])
  await account.settled()
})

test('a refused sign-in marks the waiting mails and costs them nothing', async t => {
  const account = await addSendingAccount(world, t)
  account.smtp.refuse('auth', 535, 'Wrong password')
  addToOutbox(account.mail())
  addToOutbox(account.mail())
  await processOutbox()
  await processOutbox()
  assert.deepEqual(
    getOutboxItems().map(row => [row.attempts, row.last_error]),
    Array(2).fill([0, 'smtp:auth-rejected']),
  )
  assert.equal(account.line.commands.filter(line => line.startsWith('AUTH')).length, 1)

  // The login goes through now, whatever the server says to the mails.
  account.smtp.accept()
  account.smtp.refuse('recipient', 550, 'No such user')
  outboxRequests['outbox:retry'](event, getOutboxItems()[0]!.id)
  await until(() => getOutboxItems().every(({ last_error }) => last_error?.includes('bob@example.org')))
})

test('a server that wants fewer logins gets one for all waiting mails, which then leave together', async t => {
  const account = await addSendingAccount(world, t)
  account.smtp.refuse('auth', 454, 'Too many login attempts')
  for (const _ of [1, 2]) addToOutbox(account.mail())
  await processOutbox()
  assert.equal(account.line.commands.filter(line => line.startsWith('AUTH')).length, 1)
  const reasons = new Set(getOutboxItems().map(({ last_error }) => last_error))
  assert.match([...reasons].join(), /^[^,]*Too many login attempts[^,]*$/, 'what keeps one keeps both')

  const noted = t.mock.method(notifications, 'create')
  announceWaitingAtQuit()
  assert.partialDeepStrictEqual(noted.mock.calls[0]?.arguments, [
    { title: '2 emails have not been sent yet' },
  ])

  const greeted = t.mock.fn((line: string) => line)
  account.line.onAnswer(/^220/, { edit: greeted })
  await processOutbox()
  assert.equal(greeted.mock.callCount(), 0, 'nor is it asked whether it answers')
  account.smtp.accept()
  BackoffManager.clearSendBackoff(account.id)
  assert.equal(await processOutbox(), 2)
  await account.settled()
})

test('a mail leaves with the new password though the old one is refused only after that was saved', async t => {
  const account = await addSendingAccount(world, t)
  const signIn = (outgoing_password: string) =>
    createOrUpdate({ ...getStoredCredentialsForMailAccount(account.id), outgoing_password })
  signIn('the old one')
  account.line.onAnswer(/^535/, { delay: 1_000 }, 1)
  addToOutbox(account.mail())
  const running = processOutbox()
  await until(() => account.line.commands.some(line => line.startsWith('AUTH')))
  signIn('secret')
  await running
  BackoffManager.clearSendBackoff(account.id)
  assert.equal(await processOutbox(), 1)
})

test('a mail that cannot be signed fails at once, and its passphrase is never stored', async t => {
  const account = await addSendingAccount(world, t)
  addToOutbox(account.mail({ pgpOptions: cryptoOptions({ sign: true, passphrase: 'open sesame' }) }))
  const stored = getOutboxItems()[0]!.pgp_options_json!
  assert.deepEqual([stored.sign, 'passphrase' in stored], [true, false])
  await processOutbox()
  assert.deepEqual([states(), account.smtp.received], [['failed 1'], []])
  assert.match(getOutboxItems()[0]!.last_error!, /no OpenPGP key to sign with/)
})

test('a mail with a file that is gone leaves neither row nor files', async t => {
  const account = await addSendingAccount(world, t)
  const attachments = [{ filename: '..', path: userFile('a', 'a') }, { path: '/nowhere/gone.pdf' }]
  assert.throws(() => addToOutbox(account.mail({ attachments })), /gone\.pdf/)
  assert.deepEqual(states(), [])
  await until(() => fs.readdirSync(outboxAttachmentsRoot()).length === 0)

  // Long files are being copied here for a mail that has no row yet.
  const copies = fs.mkdtempSync(`${outboxAttachmentsRoot()}/0-`)
  cleanupOrphanedOutboxAttachments()
  assert.ok(fs.existsSync(copies))
  fs.utimesSync(copies, 0, 0)
  cleanupOrphanedOutboxAttachments()
  assert.ok(!fs.existsSync(copies))
})

test('a mail that is taken back while the disk is full keeps its files as a draft', async t => {
  const account = await addSendingAccount(world, t)
  const id = addToOutbox(
    account.mail({ attachments: [{ filename: 'a.txt', path: userFile('a.txt', 'the file') }] }),
  )
  const [waiting] = getOutboxItems()[0]!.attachments_json!
  const attachments = [{ filename: 'a.txt', filePath: waiting!.path! }]
  const full = t.mock.method(fs, 'mkdtempSync', () => {
    throw new Error('no space left on device')
  })
  const { pid } = writeNewDraft({ mail_account_id: account.id, attachments }, null)
  full.mock.restore()
  deleteOutboxRowKeepAttachments(id)
  releaseReopenedOutboxItem(id, true)
  cleanupOrphanedOutboxAttachments()

  // The next start.
  migrateDraftAttachmentsToStore()
  cleanupOrphanedOutboxAttachments()
  assert.ok(!fs.existsSync(waiting!.path!))
  const file = db.prepare<[number | null], string>('SELECT filepath FROM attachments WHERE mail_pid = ?')
  assert.equal(String(await readStoredFile(file.pluck().get(pid)!)), 'the file')
})

test('after a crash, a mail is tried again only when neither the server nor the user has taken it', async t => {
  const account = await addSendingAccount(world, t)
  const leftAs = (name: string, status: string, attempts: number) => {
    const id = addToOutbox({ ...account.mail(), messageId: `<${name}@example.test>` })
    db.prepare('UPDATE outbox SET status = ?, attempts = ? WHERE id = ?').run(status, attempts, id)
    return id
  }
  const ids = [
    leftAs('cut', 'sending', 1),
    leftAs('accepted', 'sending', 1),
    leftAs('last', 'sending', 3),
    leftAs('undone', 'editing', 0),
  ]
  enqueueSentCopy({ mail_account_id: account.id, raw_file: 'copy.eml', message_id: 'accepted@example.test' })
  db.prepare("INSERT INTO threads (thread_id, created_at, mail_account_id) VALUES ('asked', 0, ?)").run(
    account.id,
  )
  const answer = createEvent({ thread_id: 'asked', event_type: 'calendar_rsvp', data: { queued: true } })
  db.prepare('UPDATE outbox SET rsvp_event_id = ? WHERE id = ?').run(answer, ids[1])
  resetInterruptedSends({ includeEditing: true })
  const { data } = db.prepare('SELECT data FROM thread_events WHERE id = ?').get(answer) as { data: object }
  assert.deepEqual(data, { queued: false, failed: false })
  assert.deepEqual(
    ids.map(id => getOutboxItemForEdit(id)?.status),
    ['pending', undefined, 'failed', 'failed'],
  )
})

test('the draft of a delivered mail goes before its outbox row, so that no power failure leaves it behind', async t => {
  const account = await addSendingAccount(world, t)
  db.exec(`CREATE TEMP TRIGGER draft_first BEFORE DELETE ON main.outbox
    WHEN EXISTS (SELECT 1 FROM mails WHERE pid = old.draft_pid) BEGIN SELECT RAISE(FAIL, 'The draft is still there'); END`)
  const draftOf = (subject: string) => writeNewDraft({ mail_account_id: account.id, subject }, null).pid
  await sendMailOrQueue(account.mail({ draftPid: draftOf('At once') }))
  addToOutbox(account.mail({ draftPid: draftOf('Queued') }))
  await processOutboxWhenFree()
  db.exec('DROP TRIGGER draft_first')
  assert.deepEqual([account.smtp.received.length, states()], [2, []])
})

for (const [what, folder, headers] of [
  ['sent', 'Sent'],
  ['changed', 'Drafts'],
  // Where the server writes Message-IDs of its own, the other device has made this mark from another one.
  ['marked and changed', 'Drafts', { [DRAFT_MARK_FIELD]: draftMark('written-by-the-server@example.org') }],
  ['deleted', null],
] as const) {
  test(`a mail that waited while another device has ${what} its draft ${folder ? 'asks before it leaves' : 'leaves'}`, async t => {
    const { account, pid } = await accountWithDraft(t)
    const id = addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
    db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
    await (await account.other('Drafts')).messageDelete('1:*')
    if (folder)
      await account.append(
        folder,
        testMail({ subject: 'Hello', headers: { To: 'bob@example.org', ...headers } }),
      )
    assert.equal(await processOutbox(), folder ? 0 : 1)
    if (folder) {
      assert.match(getOutboxItems()[0]!.last_error!, /another device/)
      outboxRequests['outbox:retry'](event, id)
    }
    await until(() => account.smtp.received.length === 1 && states().length === 0)
    await account.settled()
  })
}

test('a mail that waited while its draft was moved to the trash on another device asks before it leaves', async t => {
  const { account, pid } = await accountWithDraft(t)
  addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
  db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
  await (await account.other('Drafts')).messageMove('1:*', 'Trash')
  assert.deepEqual([await processOutbox(), account.smtp.received.length], [0, 0])
  assert.match(getOutboxItems()[0]!.last_error!, /draft was deleted/)
})

for (const folder of ['Sent', 'Drafts']) {
  test(`a mail that waited asks before it leaves when its draft lies in ${folder} with another recipient and subject`, async t => {
    const { account, pid } = await accountWithDraft(t)
    addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
    db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
    const [draft] = await sourcesOnServer(account, 'Drafts')
    // Made by the other device from the same draft.
    const messageId = getOutboxItems()[0]!.message_id!.replace(/^<?..../, '<0000')
    await (await account.other('Drafts')).messageDelete('1:*')
    const corrected = { subject: 'Corrected', headers: { To: 'ann@example.org', 'Message-ID': messageId } }
    await account.append(
      folder,
      folder === 'Sent' ? testMail(corrected) : String(draft).replace(/^Subject: .*$/m, 'Subject: Corrected'),
    )
    await account.sync()
    assert.deepEqual([await processOutbox(), account.smtp.received.length], [0, 0])
    assert.match(getOutboxItems()[0]!.last_error!, /another device/)
  })
}

for (const [sender, elsewhere] of [
  ['first', 'second'],
  ['second', 'second'],
] as const) {
  test(`a mail that waited with the ${sender} account as sender asks before it leaves when its draft was sent from the ${elsewhere} one`, async t => {
    const accounts = { first: await addSendingAccount(world, t), second: await addSendingAccount(world, t) }
    const { first } = accounts
    const pid = writeNewDraft({ mail_account_id: first.id, subject: 'Hello' }, null).pid!
    await until(() => first.rows('Drafts')[0]?.uid)
    const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
    const { id, mail } = accounts[sender]
    writeDraftUpdate({ mail_account_id: id, subject: 'Hello', pid }, null)
    addToOutbox(readyForOutbox(mail({ draftPid: pid })))
    db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
    const messageId = getOutboxItems()[0]!.message_id!.replace(/^<?..../, '<0000')
    await (await first.other('Drafts')).messageDelete('1:*')
    await accounts[elsewhere].append(
      'Sent',
      testMail({ subject: 'Corrected', headers: { 'Message-ID': messageId } }),
    )
    offline.mock.restore()
    await runDraftRetryPass()
    await first.sync()
    assert.deepEqual([await processOutbox(), accounts[sender].smtp.received.length], [0, 0])
    assert.match(getOutboxItems()[0]!.last_error!, /another device/)
  })
}

test('the draft of a mail goes up while it waits, but does not take the line from one that is leaving', async t => {
  const account = await addSendingAccount(world, t)
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null)
  addToOutbox(readyForOutbox(account.mail({ draftPid: pid! })))
  offline.mock.restore()
  for (const [status, drafts] of [
    ['sending', 0],
    ['pending', 1],
  ] as const) {
    db.prepare('UPDATE outbox SET status = ?').run(status)
    await runDraftRetryPass()
    assert.equal((await account.onServer('Drafts')).length, drafts, status)
  }
})

test('a mail that waited leaves when its draft was deleted and others like it were written here', async t => {
  const account = await addSendingAccount(world, t)
  const draft = async () => {
    const content = { mail_account_id: account.id, subject: 'Hello', to: ['bob@example.org'] }
    const { pid } = writeNewDraft(content, null)
    await until(() => account.rows('Drafts').find(row => row.pid === pid)?.uid)
    return pid
  }
  const waiting = await scheduleDelayedSend(account.mail({ draftPid: await draft() }), 600)
  cancelDelayedSendTimer(Number(waiting.ok && waiting.sendId))
  db.prepare('UPDATE outbox SET created_at = created_at - 120000, delay_until = 1').run()
  await (await account.other('Drafts')).messageDelete('1:*')
  await account.sync()
  await sendMailOrQueue(account.mail({ draftPid: await draft() }))
  await account.settled()
  await draft()
  await processOutboxWhenFree()
  assert.deepEqual([account.smtp.received.length, states()], [2, []])
  await account.settled()
})

test('a mail asks before it leaves when its draft was sent from another device while its window stood open', async t => {
  const { account, pid } = await accountWithDraft(t)
  await (await account.other('Drafts')).messageDelete('1:*')
  await account.append('Sent', testMail({ subject: 'Hello', headers: { To: 'bob@example.org' } }))
  const { now } = Date
  t.mock.method(Date, 'now', () => now() + 3_600_000)
  const outcome = await sendMailOrQueue(account.mail({ draftPid: pid }))
  assert.partialDeepStrictEqual(outcome, { queued: true })
  assert.match(getOutboxItems()[0]!.last_error!, /another device/)
  assert.deepEqual([states(), account.smtp.received], [['failed 1'], []])
  assert.equal(world.sent('outbox:changed').at(-1)?.failed, 1)
})

const DRAFT_STILL_THERE: Record<string, (draft: { account: SendingAccount; pid: number }) => unknown> = {
  async 'went up again while the server was asked'({ account, pid }) {
    account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { delay: 1000 }, 1)
    void processOutbox()
    await until(() => account.proxy.commands.at(-1)?.match(/ (LOGIN|AUTHENTICATE) /))
    writeDraftUpdate({ mail_account_id: account.id, pid, mail_body: 'Newer', forceAppend: true }, null)
  },
  async 'was moved here without a network'({ account, pid }) {
    const mail = { mailPid: pid, mailUid: 1, mail_account_id: account.id, current_mailbox_path: 'Drafts' }
    const online = mock.getter(networkMonitor, 'isOnline', () => false)
    await moveMessagesToMailbox([mail], account.id, 'Archive')
    online.mock.restore()
  },
  async 'lies in a renumbered folder'({ account }) {
    const other = await account.other('Drafts')
    await other.messageMove('1:*', 'Archive')
    await other.mailboxOpen('Archive')
    await other.mailboxDelete('Drafts')
    await other.mailboxCreate('Drafts')
    await account.append('Drafts', testMail({ subject: 'Another' }))
    await other.messageCopy('1:*', 'Drafts')
    await (await account.other('Drafts')).messageDelete('1', { uid: true })
  },
}

for (const [what, change] of Object.entries(DRAFT_STILL_THERE)) {
  test(`a mail that waited leaves when its draft ${what}`, async t => {
    const { account, pid } = await accountWithDraft(t)
    addToOutbox(account.mail({ draftPid: pid }))
    db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
    await change({ account, pid })
    await processOutboxWhenFree()
    assert.deepEqual([account.smtp.received.length, states()], [1, []])
    await account.settled()
  })
}

for (const [what, request] of [
  ['moves to the trash', 'move-messages-to-trash-mailbox'],
  ['deletes for good', 'delete-messages-from-mailbox'],
] as const) {
  test(`a mail whose draft the user ${what} while it waits does not leave until the user tries again`, async t => {
    const account = await addSendingAccount(world, t)
    const goOnline = goOffline(t)
    const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null)
    const id = addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
    const [shown] = outboxRequests['outbox:list']()
    const [pids, uids, ids, , paths] = selection(account, 'Drafts')
    if (request === 'move-messages-to-trash-mailbox') await ask(request, pids, uids, ids, account.id, paths)
    else await ask(request, pids, uids, account.id, 'Drafts')
    goOnline()
    await processOutboxWhenFree()
    assert.deepEqual(account.smtp.received, [])
    assert.partialDeepStrictEqual(getOutboxItems(), [{ id, status: 'failed' }])
    assert.match(getOutboxItems()[0]!.last_error!, /draft was deleted/)
    assert.deepEqual(
      [shown, ...outboxRequests['outbox:list']()].map(mail => mail!.keepsDraft),
      [true, false],
    )
    outboxRequests['outbox:retry'](event, id)
    await until(() => account.smtp.received.length === 1 && states().length === 0)
    await account.settled()
  })
}

test('a failed mail whose draft the user deletes keeps its reason, and no other device is said to have sent it', async t => {
  const { account, pid } = await accountWithDraft(t)
  const id = addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
  db.exec("UPDATE outbox SET status = 'failed', last_error = 'Too large', created_at = created_at - 120000")
  const [pids, uids] = selection(account, 'Drafts')
  await ask('delete-messages-from-mailbox', pids, uids, account.id, 'Drafts')
  await account.append('Sent', testMail({ subject: 'Hello', headers: { To: 'bob@example.org' } }))
  assert.equal(getOutboxItems()[0]!.last_error, 'Too large')
  outboxRequests['outbox:retry'](event, id)
  await until(() => account.smtp.received.length === 1 && states().length === 0)
  await account.settled()
})

test('a mail leaves from a window whose draft was deleted before', async t => {
  const { account, pid } = await accountWithDraft(t)
  await moveTo(selection(account, 'Drafts'), account.id, 'Trash')
  assert.partialDeepStrictEqual(await sendMailOrQueue(account.mail({ draftPid: pid })), { ok: true })
  assert.deepEqual([account.smtp.received.length, states()], [1, []])
  await account.settled()
})

test('a mail whose sign-in was refused again still asks when its draft was sent from another device meanwhile', async t => {
  const { account, pid } = await accountWithDraft(t)
  account.smtp.refuse('auth', 535, 'Wrong password')
  const id = addToOutbox(readyForOutbox(account.mail({ draftPid: pid })))
  db.prepare('UPDATE outbox SET created_at = created_at - 120000').run()
  await processOutbox()
  outboxRequests['outbox:retry'](event, id)
  await until(() => account.line.commands.filter(line => line.startsWith('AUTH')).length === 2)
  await processOutboxWhenFree()
  await (await account.other('Drafts')).messageDelete('1:*')
  await account.append('Sent', testMail({ subject: 'Hello', headers: { To: 'bob@example.org' } }))

  account.smtp.accept()
  smtpSignInGate.allowRetry([account.id])
  await processOutbox()
  assert.deepEqual([account.smtp.received, states()], [[], ['failed 1']])
  assert.match(getOutboxItems()[0]!.last_error!, /another device/)
})

test('a mail whose delay ended offline, while the clock was ahead, does not wait for that hour after a restart', async t => {
  const account = await addSendingAccount(world, t)
  const rightTime = Date.now
  const clock = t.mock.method(Date, 'now', () => rightTime() + 3_600_000)
  for (const _ of [1, 2, 3, 4, 5, 6]) BackoffManager.recordSendFailure(account.id, 'offline')
  await scheduleDelayedSend(account.mail(), 0.01)
  await until(() => undoTimers.size === 0)
  clock.mock.restore()
  assert.equal(rearmDelayedSendTimers(), 0)
  BackoffManager.clearSendBackoff(account.id)
  assert.equal(await processOutboxWhenFree(), 1)
  await account.settled()
})

test('a delayed mail waits, keeps its delay through a restart, and leaves when the app quits', async t => {
  const account = await addSendingAccount(world, t)
  const later = await scheduleDelayedSend(account.mail({ subject: 'Later' }), 600)
  await scheduleDelayedSend(account.mail({ subject: 'Soon' }), 0.05)
  await until(() => states().length === 1)
  assert.equal(account.smtp.received.length, 1)

  const id = Number(later.ok && later.sendId)
  cancelDelayedSendTimer(id)
  assert.equal((await outboxRequests['cancel-delayed-send'](event, id)).ok, false)
  assert.equal(rearmDelayedSendTimers(), 1)
  assert.deepEqual(
    listDelayedSends().map(({ totalSeconds, undoable }) => [totalSeconds, undoable]),
    [[600, true]],
  )
  // The clock is set forward.
  db.prepare('UPDATE outbox SET delay_until = 1').run()
  assert.equal(await processOutboxWhenFree(), 0)

  await flushDelayedSendsForShutdown()
  assert.deepEqual([account.smtp.received.length, states()], [2, []])
  await account.settled()
})

test('a mail waits for no word of its draft that was saved minutes ago, nor while the app quits', async t => {
  const account = await addSendingAccount(world, t)
  const { now } = Date
  for (const minutes of [4, 60]) {
    const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null)
    await until(() => account.rows('Drafts').find(row => row.pid === pid)?.uid)
    const ahead = t.mock.method(Date, 'now', () => now() + minutes * 60_000)
    const mailsBefore = account.smtp.received.length
    const asked = () => account.proxy.commands.filter(line => / SELECT "?Drafts/.test(line)).length
    const askedBefore = asked()
    account.line.onCommand(/^DATA/, { delay: 300 }, 1)
    if (minutes === 60) beginTeardown()
    const sending = sendMailOrQueue(account.mail({ draftPid: pid }))
    await until(() => account.line.commands.filter(line => line.startsWith('DATA')).length > mailsBefore)
    assert.equal(asked(), askedBefore, String(minutes))
    await sending
    assert.equal(account.smtp.received.length, mailsBefore + 1)
    ahead.mock.restore()
    await account.settled()
  }
})

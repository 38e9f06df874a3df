/*
 * Follows a read receipt request from the judging of its header to the bytes that an SMTP server
 * received. Two tests call the policy functions with plain values, while the others work on
 * accounts in one shared mail world. Those put a mail with the asking header into a folder, sync,
 * and poll receiptRequestState until the request has been judged. Sends go through the
 * 'send-mdn-response' handler, and its result is compared with the received mails, the local state
 * and the $MDNSent keyword on the server.
 */
import assert from 'node:assert/strict'
import { after, type TestContext, test } from 'node:test'
import { moveMailsToLocalFolder } from '#main/actions/move/localMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import type { RequestEvent } from '#platform/types.ts'
import { addSendingAccount, readWithPython } from '#test/sending.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import {
  judgeReceiptRequest,
  type ReceiptFacts,
  receiptAddressOfEntries,
} from '../shared/MdnRequestPolicy.ts'
import { getReadReceiptStatus, getReadReceiptStatusBatch, receiptRequestState } from './ReadReceiptDAO.ts'
import { receiptRequests } from './receiptRequests.ts'

const world = await startMailWorld()
after(world.close)

/**
 * From and the asking header name the same address, but nothing proves the sender. The state
 * therefore settles on 'ask', and callers must send in 'manual' mode.
 */
async function readerWhoIsAsked(t: TestContext) {
  const reader = await addSendingAccount(world, t)
  const bob = 'bob@example.org'
  await reader.append('INBOX', testMail({ headers: { From: bob, 'Disposition-Notification-To': bob } }))
  await reader.sync()
  const { pid } = reader.rows('INBOX')[0]!
  await until(() => receiptRequestState(pid).action === 'ask')
  return { reader, pid }
}

test('a header counts only when it names exactly one plain address', () => {
  const bob = { address: 'bob@example.org' }
  // The first row has a display name, stray space, capitals, a duplicate and an empty entry, and
  // still comes down to one address. Groups are followed two levels deep, and a third level gives
  // null. A display name that is itself another address also gives null, as the two would
  // contradict each other.
  const cases: [unknown[], string | null][] = [
    [[{ name: 'Bob', address: ' BOB@example.org' }, bob, {}], 'bob@example.org'],
    [[{ group: [{ group: [bob] }] }], 'bob@example.org'],
    [[{ group: [{ group: [{ group: [bob] }] }] }], null],
    [[bob, { address: 'eve@example.org' }], null],
    [[{ ...bob, name: 'eve@example.org' }], null],
    [[{ address: 'bob@localhost' }], null],
    [[{ address: '"bob,eve"@example.org' }], null],
  ]
  // The entries serve as the message, so that a failure tells which row of the table broke.
  for (const [entries, address] of cases)
    assert.equal(receiptAddressOfEntries(entries), address, JSON.stringify(entries))
})

test('a receipt goes out unasked only to a sender who is proven', () => {
  // The DKIM domain is a subdomain of the sender's domain, which is close enough for 'auto'.
  const auth = { auth_dmarc_result: 'pass', auth_dkim_result: 'pass', auth_dkim_domain: 'mail.example.org' }
  const facts = { requested: 'bob@example.org', mailFrom: [{ address: 'Bob@example.org' }], auth }
  // Each row changes the proven baseline by one fact. 'evil-example.org' ends in the same letters
  // as 'example.org' but has no dot before them, so a bare comparison of endings would let it
  // through.
  const cases: [ReceiptFacts, string][] = [
    [{}, 'auto null'],
    [{ auth: { ...auth, auth_dkim_domain: 'evil-example.org' } }, 'ask sender-unverified'],
    [{ auth: { ...auth, auth_spf_domain: 'example.org (comment)' } }, 'ask sender-unverified'],
    [{ requested: 'eve@example.org' }, 'ask other-address'],
    [{ requested: 'bob@example.org, eve@example.org' }, 'none no-request'],
    [{ folderRole: '\\Junk' }, 'none folder'],
    [{ isBounce: 1 }, 'none report'],
    [{ ownAddresses: ['BOB@example.org'] }, 'none own-address'],
  ]
  for (const [change, expected] of cases) {
    // The spread is shallow: a row that changes one auth field has to repeat the others, or they
    // would be lost.
    const { verdict, reason } = judgeReceiptRequest({ ...facts, ...change })
    assert.equal(`${verdict} ${reason}`, expected)
  }
})

test('a receipt is sent once, and tells the one who asked that the mail was read', async t => {
  const [asker, reader] = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  // The encoded subject decodes to "Grüße", a line break and "X-Evil: 1". Copied as it is into the
  // receipt, it would start a header of its own.
  const mail = testMail({
    subject: '=?UTF-8?Q?Gr=C3=BC=C3=9Fe=0D=0AX-Evil:_1?=',
    headers: {
      From: asker.user,
      'Message-ID': '<asking@example.test>',
      'Disposition-Notification-To': asker.user,
    },
  })
  // The same Message-ID in two folders gives two rows, and one answer has to settle both.
  for (const folder of ['INBOX', 'Archive']) await reader.append(folder, mail)
  await reader.sync()
  const [pid, copy] = ['INBOX', 'Archive'].map(folder => reader.rows(folder)[0]!.pid) as [number, number]
  world.database.settings.set('appSettings.privacy.incomingMdnBehavior', 'always')
  // Even with the setting at 'always' the request is held back, since this sender is not proven.
  await until(() => receiptRequestState(pid).heldBack && receiptRequestState(copy).heldBack)
  // Months count from 0 in Date.UTC, so (2020, 1, 3) is 3 February, the date that the receipt's
  // text must name.
  db.prepare('UPDATE mails SET date = ? WHERE pid = ?').run(Date.UTC(2020, 1, 3), pid)

  const send = (mode: 'manual' | 'automatic') =>
    receiptRequests['send-mdn-response']({} as RequestEvent, pid, mode)
  assert.deepEqual(await send('automatic'), { ok: false, refused: 'not-allowed' })
  // Both calls start before either is awaited. The first runs without a pause until its pid is in
  // mdnSendsInFlight, so the second finds it there and the order of the two results is fixed.
  assert.deepEqual(await Promise.all([send('manual'), send('manual')]), [
    { ok: true },
    { ok: false, refused: 'already-sent' },
  ])
  for (const one of [pid, copy]) assert.equal(receiptRequestState(one).action, 'none')

  const [receipt, ...more] = reader.smtp.received
  assert.match(receipt!.raw.toString(), /The email sent on Mon, 03 Feb 2020/)
  const { headers, parts, defects } = readWithPython(receipt!.raw)
  assert.deepEqual([receipt!.to, more, defects, headers['x-evil']], [[asker.user], [], [], undefined])
  // The container comes first in the list, then the text for people, then the part for machines.
  assert.deepEqual([parts[0]!.type, parts[2]!.type], ['multipart/report', 'message/disposition-notification'])

  // The receipt goes back to the asker as an incoming mail, which closes the circle.
  await asker.append('INBOX', receipt!.raw)
  await asker.sync()
  await until(() => getReadReceiptStatus('asking@example.test', asker.id).readBy === reader.user)
  // An id that is unknown still gets an entry, with hasBeenRead false.
  const batch = getReadReceiptStatusBatch(['asking@example.test', 'other@example.test'], asker.id)
  assert.deepEqual(
    Object.values(batch).map(status => status.hasBeenRead),
    [true, false],
  )
})

test('a receipt that may have arrived is not sent again unasked', async t => {
  const reader = await addSendingAccount(world, t)
  const bob = 'bob@example.org'
  await reader.append('INBOX', testMail({ headers: { From: bob, 'Disposition-Notification-To': bob } }))
  await reader.sync()
  const { pid } = reader.rows('INBOX')[0]!
  // The sign-in results are written straight into the row, as the appended mail brings none. They
  // lift the state from 'ask' to 'send'.
  db.prepare(
    `UPDATE mails SET auth_dmarc_result = 'pass', auth_dkim_result = 'pass', auth_dkim_domain = 'example.org'
     WHERE pid = ?`,
  ).run(pid)
  world.database.settings.set('appSettings.privacy.incomingMdnBehavior', 'always')
  await until(() => receiptRequestState(pid).action === 'send')
  // The line is cut at the server's final "250", before the answer gets through: the server has
  // the receipt, but the sender cannot know it.
  reader.line.onAnswer(/^250 .*queued/i, { cut: 'before' })
  const send = () => receiptRequests['send-mdn-response']({} as RequestEvent, pid, 'automatic')
  assert.ok('error' in (await send()))
  // The in-flight entry is gone by now, so this refusal comes from the request having been marked
  // as answered when the answer was lost.
  assert.deepEqual(await send(), { ok: false, refused: 'already-sent' })
  assert.equal(reader.smtp.received.length, 1)
})

test('a request that another device has answered is not answered here, also before a sync has told of it', async t => {
  const account = await addSendingAccount(world, t)
  const bob = 'bob@example.org'
  const asking = () => testMail({ headers: { From: bob, 'Disposition-Notification-To': bob } })
  await account.append('INBOX', asking(), ['\\Seen', '$MDNSent'])
  await account.append('INBOX', asking())
  await account.sync()
  // count() of a column skips nulls, so 2 means that the request of both mails has been recorded.
  const requests = db.prepare('SELECT count(mdn_requested) FROM mails WHERE mail_account_id = ?').pluck()
  await until(() => requests.get(account.id) === 2)
  assert.deepEqual(
    account.rows('INBOX').map(({ pid }) => receiptRequestState(pid).action),
    ['none', 'ask'],
  )
  // The keyword is set over another connection and no sync follows. The local state still says
  // 'ask', and the handler has to learn of the answer by reading the flags itself.
  await (await account.other('INBOX')).messageFlagsAdd('2', ['$MDNSent'])
  const late = account.rows('INBOX')[1]!.pid
  const answer = await receiptRequests['send-mdn-response']({} as RequestEvent, late, 'manual')
  assert.deepEqual([answer, account.smtp.received], [{ ok: false, refused: 'already-sent' }, []])
  assert.equal(receiptRequestState(late).action, 'none')
})

test('other devices know of a receipt once it has left', async t => {
  const { reader, pid } = await readerWhoIsAsked(t)
  const send = () => receiptRequests['send-mdn-response']({} as RequestEvent, pid, 'manual')
  const isMarked = async () => (await reader.onServer('INBOX'))[0]!.flags.has('$MDNSent')
  reader.smtp.refuse('data', 554, 'Not now')
  assert.ok('error' in (await send()))
  // The keyword may be written only after delivery. Otherwise other devices would take a refused
  // receipt for a sent one.
  assert.ok(!reader.proxy.commands.some(command => command.includes('$MDNSent')))
  reader.smtp.accept()
  assert.deepEqual(await send(), { ok: true })
  // The handler does not wait for the keyword to be written, hence the polling.
  await until(isMarked)
})

test('a receipt leaves although the incoming server does not answer', async t => {
  const { reader, pid } = await readerWhoIsAsked(t)
  // The delay of 30 seconds is far longer than the 5 that the handler waits for the flags. It then
  // goes on with undefined, which does not stop the delivery as null would in automatic mode.
  reader.proxy.onCommand(/ (SELECT|FETCH) /, { delay: 30_000 })
  void receiptRequests['send-mdn-response']({} as RequestEvent, pid, 'manual')
  // 20 seconds is less than the delay, so a receipt that arrives in time cannot have waited for
  // the flags.
  await until(() => reader.smtp.received.length === 1, 20_000)
  reader.proxy.clear()
})

test('a mail in Local Folders, from where none can leave, asks for no receipt', async () => {
  const account = await world.addAccount()
  const bob = 'bob@example.org'
  await account.append('INBOX', testMail({ headers: { From: bob, 'Disposition-Notification-To': bob } }))
  await account.sync()
  const { pid } = account.rows('INBOX')[0]!
  // Without this wait, 'none' at the end could come from a mail that has not been judged yet.
  await until(() => receiptRequestState(pid).action === 'ask')
  const local = createLocalMailbox('Kept')
  await moveMailsToLocalFolder([pid], local.ok ? local.mailbox.id : '')
  assert.equal(receiptRequestState(pid).action, 'none')
})

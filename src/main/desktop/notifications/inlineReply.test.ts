/*
 * Drives the typed reply and the move buttons of a notification against a mail world that is
 * started once for the whole file. Each test adds its own account, mostly through a helper that
 * delivers and syncs one mail and returns a matching notice, then checks what reached SMTP, the
 * server's folders, the local rows or the toasts. Window creation throws throughout, so the
 * fallbacks have to show themselves in Drafts and in toasts. Settings outlive a test, which is why
 * some tests clear the list of unsent drafts at their end.
 */
import assert from 'node:assert/strict'
import { after, mock, type TestContext, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { settings } from '#main/foundation/settings.ts'
import { createOrUpdate } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { store } from '#main/runtime/Store.ts'
import { lockApp, unlockApp } from '#main/security/AppLockMain.ts'
import { notifications } from '#platform/notifications.ts'
import { windows } from '#platform/windows.ts'
import { addSendingAccount, sourcesOnServer } from '#test/sending.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { sendInlineReply } from './inlineReply.ts'
import type { Notice } from './noticeBursts.ts'
import { moveFromNotification } from './notificationMoves.ts'

const world = await startMailWorld()
after(world.close)
mock.method(notifications, 'create', () => ({ show() {}, on() {} }))
// A failed opening makes openReplyComposeFromNotification return false, so the replies below that
// need a window end in a toast that carries the typed text.
for (const way of ['create', 'prepare'] as const)
  mock.method(windows, way, () => {
    throw new Error('No window opens')
  })

/**
 * The notice is written by hand around the stored row's pid and Message-ID. Its Reply-To differs
 * from its From, so a test can tell which of the two was answered, and tests override single
 * fields to get their case.
 */
async function announced(t: TestContext) {
  const account = await addSendingAccount(world, t)
  await account.append('INBOX', testMail({ subject: 'Lunch' }))
  await account.sync()
  const { pid, message_id: messageId } = account.rows('INBOX')[0]!
  const notice: Notice = {
    accountId: account.id,
    pid,
    messageId,
    subject: 'Lunch',
    fromName: 'Bob',
    fromAddress: 'bob@example.org',
    preview: '',
    encrypted: false,
    toAddresses: [account.user],
    ccAddresses: [],
    replyToAddresses: ['list@example.org'],
  }
  return { account, notice }
}

test('a typed reply goes to the Reply-To address, as text and in the conversation', async t => {
  const { account, notice } = await announced(t)
  await sendInlineReply(notice, 'a <b>\nyes')
  await account.settled()
  // Quoted-printable breaks long lines with "=" and a line end. Joining them again lets the parts
  // below be found wherever the encoder has cut.
  const source = String((await sourcesOnServer(account, 'Sent'))[0]).replaceAll('=\r\n', '')
  for (const part of [
    'To: list@example.org',
    'Subject: Re: Lunch',
    `In-Reply-To: <${notice.messageId}>`,
    'a &lt;b&gt;<br>yes',
  ])
    assert.ok(source.includes(part), `${part} in ${source}`)
})

test("a typed reply to the user's own mail goes to those whom that mail went to", async t => {
  const { account, notice } = await announced(t)
  const self = [account.user]
  // The user's own address stands in From, Reply-To and Cc, so only the overridden To holds
  // somebody else who can be answered.
  const own = { fromAddress: account.user, replyToAddresses: self, ccAddresses: self }
  await sendInlineReply({ ...notice, ...own, toAddresses: ['bob@example.org'] }, 'One more thing')
  assert.deepEqual(account.smtp.received[0]?.to, ['bob@example.org'])
  await account.settled()
})

test('a typed reply to a mail that one account fetches from another leaves from the one that it was sent to', async t => {
  const { account, notice } = await announced(t)
  const support = await addSendingAccount(world, t)
  // The same source goes into both inboxes, so both copies share one Message-ID, while the notice
  // still names the first account.
  await support.append('INBOX', (await sourcesOnServer(account, 'INBOX'))[0]!)
  await support.sync()
  await sendInlineReply({ ...notice, toAddresses: [support.user] }, 'Yes')
  assert.deepEqual([account.smtp.received.length, support.smtp.received[0]?.from], [0, support.user])
  await support.settled()
  for (const holder of [account, support])
    assert.ok((await holder.onServer('INBOX'))[0]!.flags.has('\\Answered'), holder.user)
})

test('who deletes a mail after answering it from a shared mailbox leaves it answered there', async t => {
  const { account, notice } = await announced(t)
  const support = await addSendingAccount(world, t)
  await support.append('INBOX', (await sourcesOnServer(account, 'INBOX'))[0]!)
  await support.sync()
  // Only the local rows go, so the notice's pid has no row when the reply is sent, and the copy in
  // the other account has to be found without it.
  db.prepare('DELETE FROM mails WHERE mail_account_id = ?').run(account.id)
  await sendInlineReply({ ...notice, toAddresses: [support.user] }, 'Yes')
  await until(async () => (await support.onServer('INBOX'))[0]!.flags.has('\\Answered'))
})

test('what comes from an alias that the user shares is answered to its author, unless the user has sent it', async t => {
  const { account, notice } = await announced(t)
  const office = `office.${account.user}`
  createOrUpdate({ mail_account_id: account.id, email_address: office })
  // The mail comes from an address that counts as the user's own, yet somebody else may have
  // written it. Only a copy in Sent tells the two cases apart.
  const headers = { From: office, To: `ann@example.org, ${account.user}` }
  const source = testMail({ subject: 'Offer', headers })
  await account.append('INBOX', source)
  await account.sync()
  // The inbox also holds the mail of the helper, so the row is picked by its subject and not by
  // its place.
  const { pid, message_id: messageId } = account.rows('INBOX').find(({ subject }) => subject === 'Offer')!
  const toAddresses = ['ann@example.org', account.user]
  const shared = { ...notice, pid, messageId, fromAddress: office, toAddresses, replyToAddresses: [] }
  await sendInlineReply(shared, 'Shall I?')
  // The same source now lies in Sent as well, which turns the mail into one that the user has
  // sent. The unchanged notice then gives the other sender and the other recipient.
  await account.append('Sent', source)
  await account.sync()
  await sendInlineReply(shared, 'One more thing')
  assert.deepEqual(
    account.smtp.received.map(({ from, to }) => [from, to]),
    [
      [account.user, [office]],
      [office, ['ann@example.org']],
    ],
  )
  await account.settled()
})

test('a reply to an encrypted mail never leaves in the clear, and its text is not lost', async t => {
  const { account, notice } = await announced(t)
  // The mark is set on the row alone while the notice still says unencrypted, so the row has to be
  // enough to stop a plain reply.
  db.prepare(`UPDATE mails SET pgp_status = 'encrypted' WHERE pid = ?`).run(notice.pid)
  await sendInlineReply(notice, 'The secret')
  assert.match(world.sent('show-toast').at(-1)!.message, /\n\nThe secret$/)
  // This is the reverse case: the row is gone, and the flag in the notice has to stop the plain
  // reply.
  db.prepare('DELETE FROM mails WHERE pid = ?').run(notice.pid)
  await sendInlineReply({ ...notice, encrypted: true }, 'Another')
  assert.match(world.sent('show-toast').at(-1)!.message, /\n\nAnother$/)
  assert.equal(account.smtp.received.length, 0)
  // A window may crash before it saves the text.
  const texts = account.rows('Drafts').map(draft => /The secret|Another/.exec(draft.mail_body)?.[0])
  // Each of the two replies is handed over twice, first for the encryption and again from the
  // catch block after the window failed. Exactly two drafts show that the second attempt reuses
  // the draft of the first.
  assert.deepEqual(texts, ['The secret', 'Another'])
  settings().delete('unsentAtQuit')
})

test('a large mail is announced as encrypted before its text has come', async t => {
  const account = await addSendingAccount(world, t)
  const texts: string[] = []
  // This replaces the silent stub for this test only and collects the bodies, which are the
  // subject and the text line joined by a line break.
  t.mock.method(notifications, 'create', ({ body = '' }: { body?: string }) => {
    texts.push(body)
    return { show() {}, on() {} }
  })
  const type = 'multipart/encrypted; protocol="application/pgp-encrypted"; boundary=b'
  // The second part has 150,000 lines of 72 bytes with their line ends, about 10.8 MB, which makes
  // the mail large enough for its text to come after its row.
  const parts = [
    'Content-Type: application/pgp-encrypted\r\n\r\nVersion: 1',
    `Content-Type: application/octet-stream\r\n\r\n${`${'A'.repeat(70)}\r\n`.repeat(150_000)}`,
  ]
  const body = `${parts.map(part => `--b\r\n${part}\r\n`).join('')}--b--`
  await account.append('INBOX', testMail({ subject: 'Scans', headers: { 'Content-Type': type }, body }))
  await account.sync()
  // The notification comes only after the burst has settled, so the test polls for it.
  assert.equal(await until(() => texts.find(text => text.startsWith('Scans'))), 'Scans\nEncrypted email')
})

test('a typed reply that has nobody to go to lies in Drafts, and its text stays in sight', async t => {
  const { account, notice } = await announced(t)
  // With no From and no Reply-To there is nobody to answer, but the sender is still known from To,
  // so a draft can be written.
  await sendInlineReply({ ...notice, fromAddress: '', replyToAddresses: [] }, 'Who are you?')
  assert.match(account.rows('Drafts')[0]!.mail_body, /Who are you\?/)
  const toast = world.sent('show-toast').at(-1)!
  // A timeout of 0 goes with a toast that holds the typed text.
  assert.deepEqual([toast.timeoutMs, /\n\nWho are you\?$/.test(toast.message)], [0, true])
  settings().delete('unsentAtQuit')
})

test('a reply typed while the app is locked lies in Drafts until its window has it', async t => {
  const { account, notice } = await announced(t)
  store.set('masterPasswordHash', 'set')
  t.after(() => store.delete('masterPasswordHash'))
  t.mock.method(windows, 'all', () => [])
  lockApp('test')
  await sendInlineReply(notice, 'On my way')
  const [draft] = account.rows('Drafts')
  assert.deepEqual([draft?.subject, settings().get('unsentAtQuit')], ['Re: Lunch', [draft?.pid]])
  assert.match(draft!.mail_body, /On my way/)
  // Unlocking runs the opening that was put off. It fails on the window, so the step that takes
  // the draft off the list is not reached.
  unlockApp()
  // No window has opened, so the next start still has to.
  assert.deepEqual(settings().get('unsentAtQuit'), [draft!.pid])
})

test('Delete takes the mail from where it is now, and never out of the trash', async t => {
  const { account, notice } = await announced(t)
  // One notice serves all three moves although the mail changes its folder in between: the inbox
  // to Junk, Junk to Trash, and then a second delete that has to leave it in Trash.
  for (const action of ['junk', 'delete', 'delete'] as const) await moveFromNotification(action, notice)
  assert.deepEqual(
    [(await account.onServer('Junk')).length, (await account.onServer('Trash')).length],
    [0, 1],
  )
})

test('a mail that another device has just filed is moved from there, and not its copy in Sent', async t => {
  const { account, notice } = await announced(t)
  // The copy in Sent has the same Message-ID, so a search by that alone could pick the wrong mail.
  await account.append('Sent', (await sourcesOnServer(account, 'INBOX'))[0]!)
  await account.sync()
  await (await account.other('INBOX')).messageMove('1:*', 'Archive')
  // The inbox tells at once that it has gone, and the other folder is read later.
  db.prepare('DELETE FROM mails WHERE pid = ?').run(notice.pid)
  await moveFromNotification('delete', notice)
  assert.deepEqual(
    [(await account.onServer('Trash')).length, (await account.onServer('Sent')).length],
    [1, 1],
  )
})

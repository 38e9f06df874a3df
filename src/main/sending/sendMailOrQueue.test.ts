/*
 * Sends mails against test servers and compares the result that the caller gets with what the
 * server received, the outbox and the mailbox copies. There are three ways in: sendSMTPMail sends
 * directly, sendMailOrQueue adds the outbox, and pressSend calls the request handler as a compose
 * window would. A test usually adds an account, tells its SMTP server or its line how to
 * misbehave, sends, and checks. Work goes on after a send has resolved, such as the Sent copy, so
 * tests wait with account.settled() or until(). The world is shared and getOutboxItems() takes no
 * account, so a row left behind would show up in a later test.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { after, test } from 'node:test'
import tls from 'node:tls'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { writeFileInFreshDir } from '#main/attachments/PrivateTempDir.ts'
import { cleanupComposeTempFiles } from '#main/compose/composeWindows/composeFiles.ts'
import { findSenderForRecipient } from '#main/compose/composeWindows/NewMailSender.ts'
import { writeNewDraft } from '#main/compose/drafts/saveDraft.ts'
import { recoverCrashedComposeWindow } from '#main/compose/windows/ComposeCrashRecovery.ts'
import { claimDraftWindow, trackComposeWindow } from '#main/compose/windows/DraftWindowRegistry.ts'
import { smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { accountServices, type TokenRefreshResult } from '#main/connections/accountServices.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { saveSentMailLocally } from '#main/folders/localSentCopy.ts'
import { createOrUpdate as saveAlias } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import {
  getStoredCredentialsForMailAccount,
  storeRefreshedOAuthTokens,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { notifications } from '#platform/notifications.ts'
import type { AppWindow, RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { addSendingAccount, PICTURE, readWithPython, sourcesOnServer, userFile } from '#test/sending.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import type { SendExtras } from './channels.ts'
import { HungUpError } from './deliverMessage.ts'
import { addToOutbox, getOutboxItems, removeFromOutbox } from './outbox/OutboxDAO.ts'
import { processOutbox } from './outbox/processOutbox.ts'
import { sendMailOrQueue } from './sendMailOrQueue.ts'
import { sendRequests } from './sendRequests.ts'
import { failedSend, sendSMTPMail, wasCutOff } from './sendSMTPMail.ts'

const world = await startMailWorld({ encrypted: true })
after(world.close)

test('a mail goes through SMTP into a mailbox and reads without a defect; only its Sent copy names the Bcc', async t => {
  const account = await addSendingAccount(world, t)
  // Line breaks are planted in a recipient's name, the subject and a header value. Each must
  // become a space, or the rest of the text would start a new header. 'Autocrypt' may not be set
  // by the caller, and 'Bad Name' is no valid header name because of its space.
  const outcome = await sendMailOrQueue(
    account.mail({
      from: `"Müller, Jörg" <${account.user}>`,
      cc: ['carol@example.org'],
      bcc: ['hidden@example.org', 'secret@example.org'],
      recipientNames: {
        'bob@example.org': '山田\r\nX-Name: 1',
        'carol@example.org': 'Doe, "Carol" <x@evil.test>',
      },
      subject: 'Grüße\r\nX-Subject: evil',
      mail_body: `<p>Schöne Grüße</p><img src="${PICTURE}"><img src="${PICTURE}"><img src="cid:gone">`,
      attachments: [{ filename: 'Übersicht 日本.txt', path: userFile('a.txt', 'the file') }],
      requestReadReceipt: true,
      headers: { 'X-Caller': 'one\r\ntwo', Autocrypt: 'forged', 'Bad Name': 'x' },
    }),
  )
  // The envelope names the Bcc recipients, as they would get nothing otherwise, while the headers
  // checked below must not.
  const [wire] = account.smtp.received
  assert.deepEqual(wire!.to, [
    'bob@example.org',
    'carol@example.org',
    'hidden@example.org',
    'secret@example.org',
  ])

  // The received bytes are delivered into a mailbox and read back from there, so a separate parser
  // judges the mail as a recipient would get it.
  await (await world.server()).deliver(account.user, wire!.raw)
  const { headers, defects, parts } = readWithPython((await sourcesOnServer(account, 'INBOX'))[0]!)
  assert.deepEqual(defects, [])
  assert.deepEqual(outcome, { ok: true, messageId: headers['message-id'] })
  assert.equal(headers.from, `"Müller, Jörg" <${account.user}>`)
  assert.equal(headers.to, '"山田 X-Name: 1" <bob@example.org>')
  assert.equal(headers.cc, '"Doe, \\"Carol\\" <x@evil.test>" <carol@example.org>')
  assert.equal(headers.subject, 'Grüße X-Subject: evil')
  assert.equal(headers['disposition-notification-to'], account.user)
  assert.equal(headers['x-caller'], 'one two')
  for (const name of ['bcc', 'x-name', 'x-subject', 'autocrypt']) assert.equal(headers[name], undefined, name)
  const part = (type: string) => parts.filter(one => one.type === type)
  // The first text/plain part is made from the HTML, the second is the attached file.
  assert.equal(part('text/plain')[0]!.text.trim(), 'Schöne Grüße')
  assert.deepEqual(
    [part('text/plain')[1]!.filename, part('text/plain')[1]!.name, part('text/plain')[1]!.text],
    ['Übersicht 日本.txt', 'Übersicht 日本.txt', 'the file'],
  )
  // The same picture stands in the text twice but travels once.
  const [picture, ...more] = part('image/png')
  assert.deepEqual(more, [])
  // Content-ID has angle brackets, which slice() takes off, and a cid: link has none. Exactly two
  // links may remain: both copies of the picture point to the one part, and the link to
  // "cid:gone", which has no part, has been dropped.
  assert.deepEqual(
    part('text/html')[0]!.text.match(/cid:[^"]+/g),
    Array(2).fill(`cid:${picture!.cid!.slice(1, -1)}`),
  )

  await account.settled()
  const copies = (await sourcesOnServer(account, 'Sent')).map(readWithPython)
  // The sender's own copy is the one place where the Bcc recipients can still be looked up.
  assert.deepEqual(
    copies.map(copy => [copy.headers.bcc, copy.defects]),
    [['hidden@example.org, secret@example.org', []]],
  )
  // One row with a uid: the copy stored locally and the one on the server have become the same
  // mail instead of two.
  assert.deepEqual(
    account.rows('Sent').map(row => row.uid),
    [1],
  )
})

test('a saved web page and a gzip file leave as files, and an attached mail as a mail', async t => {
  const account = await addSendingAccount(world, t)
  const names = ['page.mhtml', 'log.gzip', 'mail.eml']
  // All three files hold the same text, which reads like a mail, so the type has to follow from
  // the file name and not from the content.
  const attachments = names.map(filename => ({
    filename,
    path: userFile(filename, 'Subject: Hi\r\n\r\nText'),
  }))
  await sendMailOrQueue(account.mail({ attachments }))
  // Parts without a file name are the containers and the text of the mail itself.
  const parts = readWithPython(account.smtp.received[0]!.raw).parts.filter(({ filename }) => filename)
  assert.deepEqual(
    parts.map(({ filename, type }) => `${filename} ${type}`),
    ['page.mhtml application/octet-stream', 'log.gzip application/octet-stream', 'mail.eml message/rfc822'],
  )
})

test('the long text of a mail that has left is stored as soon as the full disk has room for it', async t => {
  const account = await addSendingAccount(world, t)
  // Each write through dbAsync.run fails as on a full disk, until the mock is restored.
  const write = t.mock.method(dbAsync, 'run', async () => {
    throw new Error('database or disk is full')
  })
  // 6,000 times 13 characters is about 78,000.
  const mail_body = `<p>${'A long text. '.repeat(6_000)}</p>`
  await saveSentMailLocally({ ...account.mail({ mail_body }), message_id: 'long@example.org' })
  // The failed write does not make the save reject: the row is there, with something other than
  // the full text in it.
  assert.notEqual(account.rows('Sent')[0]!.mail_body, mail_body)
  write.mock.restore()
  // Nothing is called again here, so the text must have been kept and retried without help.
  await until(() => account.rows('Sent')[0]!.mail_body === mail_body)
})

test('a Bcc recipient with an umlaut before the "@" gets the mail apart, which servers may refuse for it', async t => {
  const account = await addSendingAccount(world, t)
  await sendMailOrQueue(account.mail({ bcc: ['jürgen@example.org', 'ann@example.org'] }))
  // The mail leaves in two transactions, and the address with the umlaut is alone in the second.
  assert.deepEqual(
    account.smtp.received.map(({ to }) => to),
    [['bob@example.org', 'ann@example.org'], ['jürgen@example.org']],
  )
  const envelopes = account.line.commands.filter(line => line.startsWith('MAIL FROM'))
  // Only the second transaction asks for SMTPUTF8. A server that cannot do it would refuse that
  // one recipient and not the others with him.
  assert.deepEqual(
    envelopes.map(line => line.includes('SMTPUTF8')),
    [false, true],
  )
  await account.settled()
})

test('a mail to Bcc recipients alone names nobody', async t => {
  const account = await addSendingAccount(world, t)
  await sendMailOrQueue(account.mail({ to: [], bcc: ['hidden@example.org'] }))
  const [{ to, raw }] = account.smtp.received as [(typeof account.smtp.received)[0]]
  assert.deepEqual(to, ['hidden@example.org'])
  assert.doesNotMatch(raw.toString(), /hidden/)
  // "undisclosed-recipients:;" is an empty address group: a valid To header that names nobody.
  assert.deepEqual(
    [readWithPython(raw).headers.to, readWithPython(raw).defects],
    ['undisclosed-recipients:;', []],
  )
  await account.settled()
})

test('a reply from another account threads, marks the answered mail and archives it, but no later one that is unread; a forward marks its mail', async t => {
  const [holder, sender] = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  await holder.append(
    'INBOX',
    testMail({ headers: { 'Message-ID': '<asked@example.org>', References: '<root@example.org>' } }),
  )
  await holder.append('INBOX', testMail({ headers: { 'Message-ID': '<passed@example.org>' } }))
  // The third mail belongs to the same thread but arrives a minute after the answered one and is
  // unread. Archiving the thread must not sweep it away before the user has seen it.
  const later = new Date(Date.now() + 60_000)
  await holder.append('INBOX', testMail({ headers: { 'In-Reply-To': '<asked@example.org>' } }), [], later)
  await holder.sync()
  // Threads and texts are filled in after sync() has resolved, and the reply builds on both.
  await until(() => holder.rows('INBOX').every(row => row.thread_id && !row.mail_body.startsWith('__')))

  await sendMailOrQueue(sender.mail({ inReplyTo: 'asked@example.org', postSendAction: 'archive' }))
  await sendMailOrQueue(sender.mail({ forwardedOf: '<passed@example.org>' }))
  const [reply, forward] = sender.smtp.received.map(({ raw }) => readWithPython(raw).headers)
  // References is the list of the answered mail followed by its own id. The id was passed without
  // angle brackets and gets them here.
  assert.deepEqual(
    [reply!['in-reply-to'], reply!.references],
    ['<asked@example.org>', '<root@example.org> <asked@example.org>'],
  )
  assert.equal(forward!['in-reply-to'], undefined)

  await sender.settled()
  await until(async () => (await holder.onServer('Archive'))[0]?.flags.has('\\Answered'))
  // Two mails remain in the inbox: the forwarded one with its mark, and the later unread one
  // without.
  assert.deepEqual(
    (await holder.onServer('INBOX')).map(({ flags }) => flags.has('$Forwarded')),
    [true, false],
  )
})

test('whose answer a reminder could wait for: nobody from the own accounts, unless the mail went to no other', async t => {
  const [account, other] = [await addSendingAccount(world, t), await world.addAccount()]
  // In the first row the own second account is left out in favour of bob. In the second it is the
  // sole recipient and therefore stays.
  for (const [to, awaited] of [
    [['bob@example.org', other.user], ['bob@example.org']],
    [[other.user], [other.user]],
  ]) {
    await sendMailOrQueue(account.mail({ to: to! }))
    // The events of earlier sends stay in the list, so the last one belongs to this round.
    assert.deepEqual(world.sent('followup-suggest-after-send').at(-1)?.recipients, awaited)
  }
  await account.settled()
})

test('refused recipients are named, and only they keep the mail in the outbox', async t => {
  const account = await addSendingAccount(world, t)
  account.smtp.refuse('recipient', 550, 'No such user', 'bob@example.org')
  const partly = await sendMailOrQueue(account.mail({ cc: ['carol@example.org'] }))
  // The checks in front narrow the type. Should the send fail or be queued, the value is false and
  // the comparison fails too.
  assert.deepEqual(partly.ok && !partly.queued && partly.rejectedRecipients, [
    { address: 'bob@example.org', response: '550 No such user' },
  ])
  const [kept] = getOutboxItems()
  // Carol has been served, so she must not be in the row that is kept: sending it again would
  // reach her twice.
  assert.partialDeepStrictEqual(kept, {
    status: 'failed',
    to_addresses: ['bob@example.org'],
    cc_addresses: [],
  })
  removeFromOutbox(kept!.id)
  // When nobody was accepted, the caller gets an error and no row stays, because the open window
  // still holds the mail.
  assert.deepEqual(await sendMailOrQueue(account.mail()), {
    ok: false,
    error: 'The email was not sent. The server refused all recipients: bob@example.org (550 No such user)',
  })
  assert.deepEqual(getOutboxItems(), [])
  await account.settled()
})

test('a server that hangs up over the many whom it must refuse gets the mail for the others', async t => {
  const account = await addSendingAccount(world, t)
  // Three limits work together: addresses with "gone" are refused, the server hangs up after two
  // refusals, and it takes four recipients at once. Its answer to a fifth is a 550 as well, but
  // says nothing against that address, which has to be tried again in another mail.
  account.smtp.refuse('recipient', 550, 'No such user', /gone/)
  account.smtp.hangUpAfter(2)
  account.smtp.takeAtOnce(4, 550, '5.5.3 Too many recipients')
  // Odd numbers are "gone" and even ones "here", six of each, mixed so that refusals fall between
  // good addresses.
  const names = Array.from({ length: 12 }, (_, i) => `${i % 2 ? 'gone' : 'here'}-${i}@example.org`)
  const [here, gone] = ['here', 'gone'].map(name => names.filter(one => one.startsWith(name)).toSorted())
  const outcome = await sendMailOrQueue(account.mail({ to: names }))
  // The good addresses arrive spread over several mails. Comparing the full sorted list also shows
  // that nobody got the mail twice.
  assert.deepEqual(account.smtp.received.flatMap(mail => mail.to).toSorted(), here)
  const refused = outcome.ok && !outcome.queued ? (outcome.rejectedRecipients ?? []) : []
  assert.deepEqual(refused.map(({ address }) => address).toSorted(), gone)
  assert.deepEqual(getOutboxItems()[0]?.to_addresses.toSorted(), gone)
  await account.settled()

  account.smtp.refuse('recipient', 553, 'Not your address')
  const notAtAll = await sendMailOrQueue(account.mail({ to: names }))
  assert.match(notAtAll.ok ? '' : notAtAll.error, /553 Not your address/)
  // The count has not changed since the first send, so the second one delivered nothing.
  assert.equal(account.smtp.received.flatMap(mail => mail.to).length, here!.length)

  // A 550 is final, a 450 and the server's 421 are temporary. With such a mixture the mail counts
  // as put off, not as refused.
  const answers = ['550 No such user', '450 Try again later'].map((response, i) => ({
    address: names[i]!,
    response,
  }))
  const putOff = new HungUpError(new Error('421 Too many errors'), answers, false)
  assert.equal((await failedSend(putOff, account.id)).obstacle, 'put-off')
})

test('that a recipient was refused for good is also told outside the app, once no window of it is in front', async t => {
  const account = await addSendingAccount(world, t)
  const told: string[] = []
  // With no windows in the list, none can be in front, and the news has to go out as a system
  // notification.
  t.mock.method(windows, 'all', () => [])
  t.mock.method(notifications, 'create', ({ body = '' }) => {
    told.push(body)
    return { show() {}, on() {} }
  })
  const to = ['ann@example.org', 'bob@example.org']
  // A 450 is temporary and may still turn out well, so there is nothing to tell yet.
  account.smtp.refuse('recipient', 450, 'Over the limit', 'bob@example.org')
  addToOutbox(account.mail({ to }))
  await processOutbox()
  assert.deepEqual(told, [])

  account.smtp.refuse('recipient', 550, 'No such user', 'bob@example.org')
  addToOutbox(account.mail({ to }))
  await processOutbox()
  assert.equal(told.length, 1)
  // The fake window hands the listener that is registered through once() to the test, which can
  // then close the window when it likes.
  const closed = Promise.withResolvers<() => void>()
  const window = { once: (_name: string, listener: () => void) => closed.resolve(listener) }
  await pressSend(account, null, {}, { to, event: { page: { window, isDestroyed: () => false } } })
  const close = await closed.promise
  // While the compose window is open it can show the refusal itself, so there is no further
  // notification until it closes.
  assert.equal(told.length, 1)
  close()
  assert.match(await until(() => told[1]), /bob@example.org \(550 No such user\)/)
  await account.settled()
})

test('a mail whose window has crashed waits in the outbox when it is refused, and says why', async t => {
  const account = await addSendingAccount(world, t)
  account.smtp.refuse('data', 554, 'No spam')
  // A destroyed window cannot show the error or keep the text. The refused mail therefore stays in
  // the outbox, where an open window would have got the error alone.
  await sendMailOrQueue(account.mail(), { isDestroyed: () => true })
  assert.deepEqual(
    getOutboxItems().map(({ status, last_error }) => [status, /No spam/.test(last_error!)]),
    [['pending', true]],
  )
})

test('a missing file and a mail over the limit are refused before anything is sent', async t => {
  const account = await addSendingAccount(world, t)
  const missing = await sendMailOrQueue(
    account.mail({ attachments: [{ filename: 'gone.pdf', path: '/nowhere/gone.pdf' }] }),
  )
  assert.match(!missing.ok ? missing.error : '', /gone\.pdf/)
  // The file holds one byte, but a size that is given and above 0 is taken before the file is
  // measured: 30 MB count against the limit.
  const large = await sendMailOrQueue(
    account.mail({ attachments: [{ path: userFile('a', 'a'), size: 30e6 }] }),
  )
  assert.match(!large.ok ? large.error : '', /too large/)
  // No SMTP command was seen at all, so both checks run before the sign-in.
  assert.deepEqual(account.line.commands, [])
})

test('a mail that would leave without one of its recipients, or without its sender, does not leave', async t => {
  const account = await addSendingAccount(world, t)
  const submitted = { mail_account_id: account.id, mail_body: 'x', subject: 'x', delaySeconds: 5 }
  const bob = 'bob@example.org'
  // Each row has one bad entry: a double dot, a stray bracket, an address that is nothing but a
  // comment, several addresses in one entry, and a comma in the sender's domain. The third value
  // is the text that the error must quote unchanged.
  for (const [from, fields, named] of [
    [account.user, { to: [bob], cc: ['ann@example..org'] }, 'ann@example..org'],
    [account.user, { to: [bob], bcc: ['ann@example.org]'] }, 'ann@example.org]'],
    [account.user, { to: [bob], replyTo: ['(ann@example.org)'] }, '(ann@example.org)'],
    [
      account.user,
      { to: ['Ann, ann@example.org, eve@example.org'] },
      'Ann, ann@example.org, eve@example.org',
    ],
    ['Shop <shop@example,org>', { to: [bob] }, 'Shop <shop@example,org>'],
  ] as const) {
    // The handler takes its address lists as JSON text, whereas sendMailOrQueue takes arrays. The
    // rows are therefore converted for the first call and cloned for the second.
    const lists = Object.fromEntries(
      Object.entries(fields).map(([name, list]) => [name, JSON.stringify(list)]),
    )
    const outcome = await sendRequests['schedule-delayed-send']({} as RequestEvent, {
      ...submitted,
      to: '[]',
      from,
      ...lists,
    })
    assert.deepEqual(outcome, { ok: false, error: `“${named}” is not a valid email address.` })
    // Both ways in must refuse with the same words.
    assert.deepEqual(
      await sendMailOrQueue(account.mail({ from, ...(structuredClone(fields) as object) })),
      outcome,
    )
  }
  // No account has this id, as after an account was removed while its compose window was open.
  const gone = await pressSend({ ...account, id: 4711 }, null)
  assert.match(JSON.stringify(gone), /no longer exists here/)
  assert.deepEqual([getOutboxItems(), account.smtp.received], [[], []])
})

/**
 * Calls the handler the way a compose window does. Its arguments go by position: crypto follows
 * the five nulls after the sender, and extras come last, so a value that is added or left out
 * shifts the meaning of those behind it. The default event is empty, and a test that needs a
 * window passes its own.
 */
function pressSend(
  account: { id: number; user: string },
  crypto: string | null,
  extras: SendExtras = {},
  { to = ['bob@example.org'], event = {} } = {},
) {
  const send = sendRequests['send-smtp-mail']
  return send(
    event as RequestEvent,
    account.id,
    '<p>x</p>',
    'x',
    JSON.stringify(to),
    account.user,
    null,
    null,
    null,
    null,
    null,
    crypto,
    false,
    null,
    null,
    null,
    extras,
  )
}

test('a window whose page crashes while its mail leaves speaks of no draft', async t => {
  const account = await addSendingAccount(world, t)
  // Claims the draft for a fake window and then reports that window as crashed. destroy() has to
  // flip isDestroyed(), as the recovery gets no real window to close.
  const crashOn = async (pid: number | null) => {
    let isOpen = true
    const destroy = () => (isOpen = false)
    const window = { once() {}, destroy, isDestroyed: () => !isOpen } as unknown as AppWindow
    trackComposeWindow(window)
    claimDraftWindow(pid, window)
    await recoverCrashedComposeWindow(window)
  }
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'Hello' }, null)
  // The pause of 300 ms before the server's 354 leaves time for the first crash while the mail is
  // still on its way.
  account.line.onAnswer(/^354/, { delay: 300 }, 1)
  const sending = sendMailOrQueue(account.mail({ draftPid: pid }))
  // The row in the outbox shows that sending has begun; a crash before that would be an ordinary
  // one with an unsent draft.
  await until(() => getOutboxItems().length === 1)
  await crashOn(pid)
  assert.partialDeepStrictEqual(await sending, { ok: true })
  // The same crash again, now that the mail has left, and then one of a window that never had a
  // draft.
  await crashOn(pid)
  await crashOn(null)
  const notices = world.sent('show-toast').filter(({ title }) => /closed unexpectedly/.test(title))
  // The pattern has room for a single notice. It belongs to the window without a draft, so the two
  // crashes around the sent mail said nothing about one.
  assert.match(notices.map(({ message }) => message).join(), /^[^.]+\. No draft had been saved yet\.$/)
  await account.settled()
})

test('a window does not wait for a slow server, and the outbox tells how it ended', async t => {
  const account = await addSendingAccount(world, t)
  // 11 seconds is longer than the handler waits, so it answers with queued and isSending while the
  // transfer goes on.
  account.line.onAnswer(/^354/, { delay: 11_000 }, 1)
  const outcome = await pressSend(account, null)
  assert.partialDeepStrictEqual(outcome, { ok: true, queued: true, isSending: true })
  assert.deepEqual(
    getOutboxItems().map(item => item.status),
    ['sending'],
  )
  // The window has had its answer already, so the good end is told by a toast, and the row
  // disappears.
  await until(() => world.sent('show-toast').some(({ message }) => message.includes('was sent')))
  assert.deepEqual([getOutboxItems(), account.smtp.received.length], [[], 1])

  account.line.onAnswer(/^354/, { delay: 11_000 }, 1)
  account.smtp.refuse('data', 554, 'No spam')
  await pressSend(account, null)
  // This time the late answer is a refusal. No window can show it any more, so the row must stay
  // and go back to 'pending'.
  await until(() => getOutboxItems()[0]?.status === 'pending')
  await processOutbox()
  assert.match(getOutboxItems()[0]!.last_error!, /No spam/)
  await account.settled()
})

test('the files of a mail stay until it is written, although its window is gone before the sign-in is renewed', async t => {
  const account = await addSendingAccount(world, t)
  const tokens = { oauth_access_token: 'old', oauth_refresh_token: 'long', oauth_client_id: 'app' }
  const credentials = getStoredCredentialsForMailAccount(account.id)!
  // An expiry of 1 lies long in the past, so the next sign-in has to fetch a new token first.
  createOrUpdate({ ...credentials, ...tokens, provider: 'gmail', oauth_expiry: 1 })
  // The test holds this promise, and with it the moment at which the sending may go on.
  const renewal = Promise.withResolvers<TokenRefreshResult>()
  t.mock.method(accountServices(), 'requestNewTokens', () => renewal.promise)
  const file = await writeFileInFreshDir(getAppTempDir('compose'), 'a.txt', Buffer.from('the file'))
  // Not awaited: it hangs at the renewal, before the attached file has been read.
  const sending = sendSMTPMail(account.mail({ attachments: [{ filename: 'a.txt', path: file }] }))
  const cleaning = cleanupComposeTempFiles([file])
  // One that nobody needs any more is gone by the time that this one would be.
  const spare = await writeFileInFreshDir(getAppTempDir('compose'), 'b.txt', Buffer.from('another'))
  // The cleanup of the spare file is started later and yet finishes, so the first one is not
  // merely slow: it waits for the mail that needs its file.
  assert.deepEqual(await cleanupComposeTempFiles([spare]), { deleted: 1 })
  assert.ok(existsSync(file))
  renewal.resolve({ ok: true, access_token: 'secret', expires_at: Date.now() + 3_600_000 })
  assert.partialDeepStrictEqual(await sending, { ok: true })
  // Once the mail is out, the waiting cleanup goes on and deletes the file after all.
  assert.deepEqual(await cleaning, { deleted: 1 })
  createOrUpdate(credentials)
  await account.settled()
})

test('a refused password is not tried again until the user presses Send', async t => {
  const account = await addSendingAccount(world, t)
  const signIns = () => account.line.commands.filter(line => line.startsWith('AUTH')).length
  account.smtp.refuse('auth', 535, 'Wrong password')
  for (const _ of [1, 2]) {
    const outcome = await sendSMTPMail(account.mail())
    // A refused password must not look like a lost connection, which would invite another attempt.
    assert.match(!outcome.ok && !wasCutOff(outcome) ? outcome.error : '', /refused the sign-in/)
  }
  // Two sends, one AUTH: the second was stopped before it reached the server. Repeated wrong
  // passwords can get an account locked.
  assert.equal(signIns(), 1)
  account.smtp.accept()
  // pressSend goes through the handler, where the user's click opens the way for a new attempt.
  assert.equal((await pressSend(account, null)).ok, true)
  await account.settled()
})

test('sending that a provider has switched off is never taken for a lost line again', async t => {
  const account = await addSendingAccount(world, t)
  // Each token is valid for an hour, so none of them is renewed for its age.
  const token = (access_token: string) => ({ access_token, expires_at: Date.now() + 3_600_000 })
  createOrUpdate({
    ...getStoredCredentialsForMailAccount(account.id),
    provider: 'gmail',
    oauth_access_token: 'first',
    oauth_refresh_token: 'long',
    oauth_client_id: 'app',
    oauth_expiry: token('').expires_at,
  })
  // Renewal works and yields a fresh token, so the refusals that follow cannot be put down to an
  // old one.
  t.mock.method(accountServices(), 'requestNewTokens', () => ({ ok: true, ...token('second') }))
  account.smtp.refuse('auth', 535, 'SmtpClientAuthentication is disabled')
  const isLostLine = async () => {
    const outcome = await sendSMTPMail(account.mail())
    return !outcome.ok && wasCutOff(outcome)
  }
  // The first refusal still passes for a lost line, as a new token might help. The second comes
  // after that hope is gone.
  assert.deepEqual([await isLostLine(), await isLostLine()], [true, false])
  // An hour later.
  storeRefreshedOAuthTokens(account.id, 'long', token('third'))
  // A new token and an open gate let the account sign in again. The refusal must still be
  // recognised, or the mail would be retried without end.
  smtpSignInGate.allowRetry([account.id])
  assert.equal(await isLostLine(), false)
})

test('nothing leaves in the clear when crypto was asked for, or when its content came encrypted', async t => {
  const account = await addSendingAccount(world, t)
  await account.append('INBOX', testMail())
  await account.sync()
  const { pid } = account.rows('INBOX')[0]!
  await until(() => !account.rows('INBOX')[0]!.mail_body.startsWith('__'))
  // The row is made to look like a mail that came encrypted, without any keys being involved.
  db.prepare("UPDATE mails SET pgp_status = 'decrypted' WHERE pid = ?").run(pid)
  // A forward that was saved as a draft and opened again names no mail that it came from.
  const forward = writeNewDraft({ mail_account_id: account.id, draft_protection: 'pgp' }, null)
  const draftPid = forward.pid!
  assert.equal(forward.protection, 'device')
  // A value of 1 for sign counts as a wish to sign, and JSON that breaks off is an error. Neither
  // may be read as "no crypto". The last two rows ask for no crypto at all and are stopped by
  // where their content came from.
  const cases: [string | null, SendExtras, RegExp][] = [
    ['{"encrypt":true}', {}, /^PGP_MISSING_KEYS:bob@example.org/],
    ['{"sign":1}', {}, /^PGP_NO_SIGNING_KEY$/],
    ['{"encrypt":true,"method":"smime"}', {}, /^SMIME_MISSING_CERTS:bob@example.org/],
    ['{"encrypt":tr', {}, /could not be read/],
    [null, { contentSourcePid: pid }, /^REPLY_NEEDS_ENCRYPTION$/],
    [null, { draftPid }, /^REPLY_NEEDS_ENCRYPTION$/],
  ]
  for (const [crypto, extras, error] of cases) {
    const outcome = await pressSend(account, crypto, extras)
    assert.match(!outcome.ok ? outcome.error : 'sent', error)
  }
  // None of the six got as far as the server.
  assert.deepEqual(account.line.commands, [])
  // Each source of protected content has its own consent: plaintextConfirmed for the mail that is
  // quoted, beganPlain for the draft.
  for (const agreed of [
    { contentSourcePid: pid, plaintextConfirmed: true },
    { draftPid, beganPlain: true },
  ])
    assert.equal((await pressSend(account, null, agreed)).ok, true)
  await account.settled()
})

test('a server that insists on TLS gets a second connection with STARTTLS', async t => {
  const account = await addSendingAccount(world, t)
  const strict = await startSmtpServer({ users: { [account.user]: 'secret' } })
  t.after(strict.stop)
  // Node's TLS clients check certificates against this list, so the test server's own authority
  // has to be on it.
  tls.setDefaultCACertificates([strict.ca])
  createOrUpdate({ ...getStoredCredentialsForMailAccount(account.id), outgoing_port: strict.port })
  assert.equal((await sendMailOrQueue(account.mail())).ok, true)
  // Although it took a second connection, the mail arrived once.
  assert.equal(strict.received.length, 1)
  await account.settled()
})

test('a mail that its server would refuse for its size is not uploaded', async t => {
  const account = await addSendingAccount(world, t)
  const small = await startSmtpServer({ users: { [account.user]: 'secret' }, withoutTls: true, size: 9_000 })
  t.after(small.stop)
  createOrUpdate({ ...getStoredCredentialsForMailAccount(account.id), outgoing_port: small.port })
  // 1,000 times 13 characters makes 13,000, well above the 9,000 that this server accepts.
  const outcome = await sendMailOrQueue(account.mail({ mail_body: 'A long text. '.repeat(1_000) }))
  assert.match(!outcome.ok ? outcome.error : '', /too large for your provider/)
})

test('the identity that wrote last is remembered, and found by its recipient', async t => {
  const account = await addSendingAccount(world, t)
  // Two aliases share one address and differ in name alone. The test keeps the second, "Shop", so
  // the display name has to decide.
  const [, alias] = ['Office', 'Shop'].map(display_name =>
    saveAlias({ mail_account_id: account.id, email_address: 'Shop@example.test', display_name }),
  )
  await sendMailOrQueue(account.mail({ from: 'Shop <shop@example.test>', to: ['dave@example.org'] }))
  assert.equal(world.database.settings.get('appSettings.compose.lastUsedSender'), `alias:${alias!.id}`)
  await sendMailOrQueue(account.mail({ to: ['other.dave@example.org'] }))
  await account.settled()
  assert.equal(await findSenderForRecipient(' DAVE@example.org'), `alias:${alias!.id}`)
  // A stray quote must lead to no result rather than break the search.
  assert.equal(await findSenderForRecipient('no"body@example.org'), null)
})

test('an account that is no longer offered as sender gives way to the one that wrote before it', async t => {
  const accounts = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  for (const account of accounts) {
    await sendMailOrQueue(account.mail({ to: ['erin@example.org'] }))
    await account.settled()
  }
  // The newest sender is asked for, not assumed, because the two mails leave in quick succession.
  const newest = await findSenderForRecipient('erin@example.org')
  // The choice has the form "acct:" and the id, so the query builds the same text from each row to
  // find the account.
  db.prepare(`UPDATE mail_accounts SET hide_from_compose = 1 WHERE 'acct:' || id = ?`).run(newest)
  const [before] = accounts.map(({ id }) => `acct:${id}`).filter(selection => selection !== newest)
  assert.equal(await findSenderForRecipient('erin@example.org'), before)
})

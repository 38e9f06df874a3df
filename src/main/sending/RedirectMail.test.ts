/*
 * Sends redirects and reactions against test mail servers and compares what really arrived there.
 * Most tests follow one path: put mails on the server, sync them into the local database, act on a
 * local row, then look at the received mails. Copies in Sent are written after the answer, so a
 * test has to wait for the account to settle before it looks at them. One world serves all tests,
 * and each test that sends adds accounts of its own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { createOrUpdate } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { isFromSharedAlias } from '#main/localCopy/mails/sharedSender.ts'
import { readConversation } from '#main/threads/conversationMails.ts'
import { addSendingAccount, readWithPython, sourcesOnServer } from '#test/sending.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'
import type { RedirectRequest } from './channels.ts'
import { sendReaction } from './ReactionMail.ts'
import { redirectMail } from './RedirectMail.ts'
import { prependResentHeaders } from './ResentHeaders.ts'

const world = await startMailWorld()
after(world.close)

test('a redirect sends the very bytes behind Resent fields, and only those of the mail that was chosen', async t => {
  const account = await addSendingAccount(world, t)
  // In Sent itself, where its Message-ID alone would pass for the copy.
  const original = testMail({ body: 'Grüße\r\nBcc: is just a word here' })
  // The Bcc field is folded over two lines, so dropping only its first line would leave an address
  // behind. The same word in the body must stay.
  const hidden = 'Bcc: One <one@example.org>,\r\n two@example.org\r\nDelivered-To: joerg@example.org\r\n'
  // A string pattern replaces only the first match, so the fields land right after the first
  // header line.
  await account.append('Sent', original.replace('\r\n', `\r\n${hidden}`))
  await account.append('Sent', testMail())
  await account.sync()
  const [mail, other] = account.rows('Sent')
  // Three recipients are named, but the Cc repeats Jörg in capitals, so two are expected and only
  // Carol stays in Cc.
  const request: RedirectRequest = {
    selection: [mail!],
    to: [{ name: 'Jörg', address: 'joerg@example.org' }],
    cc: [{ address: 'JOERG@example.org' }, { address: 'carol@example.org' }],
    fromSelection: `acct:${account.id}`,
  }
  // The local row now names a Message-ID that the mail on the server does not have, which makes
  // the choice stale.
  db.prepare('UPDATE mails SET message_id = ? WHERE pid = ?').run('not-on-the-server@example.org', other!.pid)
  const refusals: [Partial<RedirectRequest>, string][] = [
    [{ to: [] }, 'no_recipients'],
    [{ cc: [{ address: 'Carol <carol@example.org>' }] }, 'invalid_recipient'],
    [{ fromSelection: 'acct:999' }, 'invalid_identity'],
    [{ selection: [other!] }, 'stale_target'],
  ]
  // Each refusal changes one part of a request that is otherwise valid, so the code can only come
  // from that part. A redirect that went through would compare as false.
  for (const [change, code] of refusals) {
    const result = await redirectMail({ ...request, ...change })
    assert.equal(!result.ok && result.code, code)
  }
  assert.equal(account.smtp.received.length, 0)

  // The first attempt to store the copy is cut off. The redirect still counts as sent, and the
  // copy must turn up in Sent later.
  account.proxy.onCommand(/ APPEND /, { cut: 'before' }, 1)
  assert.deepEqual(await redirectMail(request), { ok: true, recipients: 2 })
  const { raw } = account.smtp.received[0]!
  // The original has to follow the added fields directly and without the hidden ones, down to the
  // last byte.
  assert.ok(raw.toString().endsWith(`>\r\n${original}`))
  const { headers } = readWithPython(raw)
  assert.deepEqual(
    [headers['resent-to'], headers['resent-cc']],
    ['Jörg <joerg@example.org>', 'carol@example.org'],
  )
  await account.settled()
  // Two mails were in Sent before, so what is left after them must be exactly one copy, equal to
  // the bytes that were sent.
  assert.deepEqual((await sourcesOnServer(account, 'Sent')).slice(2), [raw])
  assert.ok((await account.onServer('Sent'))[0]!.flags.has('$Redirected'))
})

test('a colleague who shares an alias is still answered when his mail was redirected, and own mail is still own', async t => {
  const account = await addSendingAccount(world, t)
  const office = 'office@example.org'
  // Makes the office address an alias of this account, so From alone no longer tells the user's
  // mails from the colleague's.
  createOrUpdate({ mail_account_id: account.id, email_address: office })
  const from = (subject: string) =>
    testMail({
      subject,
      headers: { From: office, To: account.user, 'Message-ID': `<${subject}@example.org>` },
    })
  await account.append('INBOX', from('colleague'))
  await account.append('Sent', from('own'))
  // The user's own mail comes back through the inbox with the same Message-ID, as it would from a
  // list.
  await account.append('INBOX', `Received: from mx.example.org\r\n${from('own')}`)
  await account.sync()
  for (const mail of account.rows('INBOX')) {
    const to = [{ address: 'boss@example.org' }]
    const request = { selection: [mail], to, fromSelection: `acct:${account.id}` }
    assert.ok((await redirectMail(request)).ok)
  }
  await account.settled()
  await account.sync()
  // The colleague's mail is there twice, in the inbox and as the redirected copy. The own mail is
  // there three times: in the inbox, as first sent, and as the redirected copy.
  const copies = ['INBOX', 'Sent'].flatMap(folder => account.rows(folder))
  assert.deepEqual(copies.map(({ pid, subject }) => `${subject} ${isFromSharedAlias(pid)}`).sort(), [
    ...['colleague true', 'colleague true'],
    ...['own false', 'own false', 'own false'],
  ])
})

test('a redirect whose answer was lost does not pass for unsent', async t => {
  const account = await addSendingAccount(world, t)
  await account.append('INBOX', testMail())
  await account.sync()
  // The server has accepted the mail, but its confirmation never reaches the app.
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' })
  const result = await redirectMail({
    selection: [account.rows('INBOX')[0]!],
    to: [{ address: 'bob@example.org' }],
    fromSelection: `acct:${account.id}`,
  })
  // The result must admit the doubt, so that nobody sends the mail again as if it had failed. The
  // server did receive it, and only once.
  assert.ok(!result.ok && result.mayHaveLeft)
  assert.match(result.error!, /may or may not have reached/)
  assert.equal(account.smtp.received.length, 1)
})

test('a mail goes on whatever its Message-ID is made of', async t => {
  const account = await addSendingAccount(world, t)
  // This value breaks the line and so puts two Message-ID fields into the header.
  const two = '<gateway@x>\r\nMessage-ID: <sender@x>'
  // The mails are written as Latin-1, so "\xe9" reaches the server as a single byte that is not
  // valid UTF-8.
  for (const id of ['<\xe9@x>', '<a@x__dup_uid1>', '<a@x> <b@x>', '<[1]>', two, null])
    await account.append('Archive', Buffer.from(testMail({ headers: { 'Message-ID': id } }), 'latin1'))
  await account.sync()
  for (const mail of account.rows('Archive')) {
    const request = { to: [{ address: 'bob@example.org' }], fromSelection: `acct:${account.id}` }
    assert.deepEqual(await redirectMail({ ...request, selection: [mail] }), { ok: true, recipients: 1 })
  }
  await account.settled()
})

test('only a message with bare line feeds has its line ends changed', () => {
  // Latin-1 maps each byte to one character and back, so the comparison is one of bytes.
  const wire = (text: string) =>
    prependResentHeaders(Buffer.from(text, 'latin1'), 'R: 1\r\n').toString('latin1')
  // Here no line ends in CRLF, and all of them are changed, in the body too.
  assert.equal(wire('A: 1\n\r\n\xff\n'), 'R: 1\r\nA: 1\r\n\r\n\xff\r\n')
  // The header already uses CRLF, so even the bare line feed at the end of the body stays.
  assert.equal(wire('A: 1\r\n\r\n\xff\n'), 'R: 1\r\nA: 1\r\n\r\n\xff\n')
})

test('a reaction reads three ways and goes to the sender alone, from the alias that he wrote to', async t => {
  const account = await addSendingAccount(world, t)
  // The mail below names this alias in Cc, so the reaction has to come from it and not from the
  // account's main address.
  db.prepare('INSERT INTO mail_account_aliases (mail_account_id, email_address) VALUES (?, ?)').run(
    account.id,
    'c@example.org',
  )
  await account.append(
    'INBOX',
    testMail({ subject: 'Lunch', headers: { 'Message-ID': '<lunch@example.org>', Cc: 'c@example.org' } }),
  )
  await account.sync()
  assert.deepEqual(await sendReaction(account.rows('INBOX')[0]!.pid, '👍'), { ok: true })
  const { to, raw } = account.smtp.received[0]!
  const { headers, parts, defects } = readWithPython(raw)
  // The Cc address gets no copy; the only recipient is the author.
  assert.deepEqual(
    [to, headers.from, headers.subject, headers['in-reply-to'], defects],
    [['bob@example.org'], 'c@example.org', 'Re: Lunch', '<lunch@example.org>', []],
  )
  // The first part is skipped because it is the container around the others. Clients that know no
  // reactions still find the plain and HTML versions.
  assert.deepEqual(
    parts.slice(1).map(({ type, disposition, text }) => [type, disposition, text]),
    [
      ['text/plain', null, '👍'],
      ['text/html', null, '<!doctype html><meta charset="utf-8"><p>👍</p>'],
      ['text/vnd.google.email-reaction+json', null, '{"emoji":"👍","version":1}'],
      ['text/plain', 'reaction', '👍\r\n'],
    ],
  )
  await account.settled()
  // The world is shared, so the first such event is expected to be the one of this reaction.
  assert.deepEqual(world.sent('mail-reactions-updated')[0], {
    account_id: account.id,
    parent_message_id: 'lunch@example.org',
  })
})

test('a reaction leaves from the account that the mail was sent to, and shows where the user saw the mail', async t => {
  // The mail lies in the inbox of the first account but is addressed to the second.
  const [account, support] = [await addSendingAccount(world, t), await addSendingAccount(world, t)]
  await account.append('INBOX', testMail({ headers: { To: support.user } }))
  await account.sync()
  const { pid } = account.rows('INBOX')[0]!
  assert.deepEqual(await sendReaction(pid, '👍'), { ok: true })
  assert.deepEqual([account.smtp.received.length, support.smtp.received[0]?.from], [0, support.user])
  await support.settled()
  // Read by the id of the original mail, the conversation must contain the reaction although
  // another account sent it.
  const conversation: unknown[][] = JSON.parse((await readConversation(pid)).mails)
  assert.ok(conversation.some(mail => mail.includes('👍')))
})

test('a reaction to what a list sent under its own address goes to the author alone', async t => {
  const account = await addSendingAccount(world, t)
  const list = 'devel@lists.example.org'
  // The list stands in From, To and Reply-To, so only Zoe is left once the readers are taken out.
  const headers = { From: `Zoe via devel <${list}>`, To: list, 'Reply-To': `zoe@example.org, ${list}` }
  await account.append('INBOX', testMail({ headers }))
  await account.sync()
  assert.deepEqual(await sendReaction(account.rows('INBOX')[0]!.pid, '👍'), { ok: true })
  assert.deepEqual(account.smtp.received[0]!.to, ['zoe@example.org'])
  await account.settled()
})

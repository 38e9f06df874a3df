/*
 * Tests the way from a fetched message to its stored row, with real parsing and a real database
 * but messages made by hand. A folder helper prepares such messages, pushes them through a batch
 * writer and reads the rows back in UID order. One database serves the whole suite, and tests stay
 * apart because a new folder gets an account of its own unless it is handed one. Some tests look
 * only at the prepared row and store nothing.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { deleteMailsByPids, updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { buildMailUpdateByPidSql } from '#main/localCopy/mails/MailWriteSql.ts'
import { shutdownPool } from '#main/mime/parser/nativeParserPool.ts'
import { readMimeParts, toImapflowBodyStructure } from '#main/mime/raw/RawMimeWalk.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import { openTestDatabase } from '#test/database.ts'
import { entity, filePart, multipart, textPart } from '#test/mail/rawMail.ts'
import { handleSetNote } from '../mailNotes.ts'
import { createMailBatchWriter, type MailBatchWriterOptions } from './MailBatchWriter.ts'
import { applyFetchedMessage } from './postWriteWork.ts'
import { type PreparedMailItem, prepareMailWrite, readContent } from './prepareMailWrite.ts'

// From prepared mails to rows, in the real database and without a server.

const database = openTestDatabase()
after(async () => {
  await shutdownPool()
  await database.close()
})

let accounts = 0

/**
 * Passing the account of an existing folder makes a second folder beside it, which the tests of
 * shared bodies need. The counter gives each default account a new address.
 */
function newFolder(
  mailAccount = saveAccount({ name: 'A', email_address: `a${++accounts}@example.test` }),
  path = 'INBOX',
) {
  const context = { mailAccount, mailbox: { path }, mailboxId: formatMailboxId(path, mailAccount.id) }
  const prepare = async (
    uid: number,
    messageId: string | undefined,
    more: Partial<FetchMessageObject> = {},
  ) => {
    const envelope = { messageId, subject: 'Subject', from: [{ address: 'Bob@Example.org' }] }
    // The extra fields come last, so a test can replace any default, including the envelope and
    // the flags.
    const message = { seq: uid, uid, id: `${path}:${uid}`, envelope, flags: new Set<string>(), ...more }
    // A message with a source is parsed in full. One without gets the placeholder body and an
    // empty preview, so a text found in its row later must have come from another row or an
    // earlier write.
    return (await prepareMailWrite(
      { ...context, message, uidValidity: 7 },
      { mode: more.source ? 'full' : 'metadata' },
    ))!
  }
  return {
    ...context,
    prepare,
    writer: (options: Partial<MailBatchWriterOptions> = {}) =>
      createMailBatchWriter({ ...context, ...options }),
    // Preparing runs side by side, but the items are pushed in the order of the arguments. Closing
    // writes what is still queued, so the rows can be read once this resolves. It must be called
    // on the folder object, since it uses "this".
    async store(...items: Promise<PreparedMailItem>[]) {
      const writer = this.writer()
      for (const item of await Promise.all(items)) await writer.push(item)
      return writer.close()
    },
    rows: (columns: string) =>
      db
        .prepare(`SELECT ${columns} FROM mails WHERE mailbox_id = ? ORDER BY uid`)
        .all(context.mailboxId)
        .map(row => Object.values(row!)),
  }
}

const withText = (text: string) => ({ source: Buffer.from(textPart(text)) })

test('every mail gets exactly one row, however often it is fetched and whatever id it shares', async () => {
  const folder = newFolder()
  // Two mails share an ID, two have none, and one is alone with its own. They get the UIDs 1 to 5.
  const ids = ['<a@x>', '<a@x>', undefined, undefined, '<b@x>']
  const fetchAll = () => folder.store(...ids.map((id, index) => folder.prepare(index + 1, id)))
  await fetchAll()
  const stored = folder.rows('pid, uid, message_id')
  // The 32 hex digits of a made-up ID are masked. The two mails without an ID have equal envelopes
  // and collide as well, so the later one gets its UID as a suffix, just like the second of the
  // namesakes.
  assert.deepEqual(
    stored.map(row => row[2].replace(/[0-9a-f]{32}/, 'made-up')),
    ['a@x', 'a@x__dup_uid2', 'made-up', 'made-up__dup_uid4', 'b@x'],
  )
  // Fetching the same UIDs again must find the same rows: neither pids nor suffixed IDs may
  // change.
  await fetchAll()
  assert.deepEqual(folder.rows('pid, uid, message_id'), stored)

  // With the first namesake gone, its plain ID is free. The mail with UID 2 must still update its
  // own suffixed row, keep its pid and take the text, not start a new row.
  deleteMailsByPids([stored[0]![0]])
  await folder.store(folder.prepare(2, '<a@x>', withText('second copy')))
  assert.deepEqual(folder.rows('pid, body_search_text, sender_email')[0], [
    stored[1]![0],
    'second copy',
    'bob@example.org',
  ])
})

test('a new row takes the body of the same mail in another folder, and never that of a namesake', async () => {
  const inbox = newFolder()
  const sent = { internalDate: new Date(5_000_000), size: 900 }
  // The inline picture makes the HTML longer than 700,000 characters while its visible text is
  // only "long", so a body of that size has to reach the other folder too.
  const picture = `<img src="data:image/png;base64,${'a'.repeat(700_000)}">`
  const long = Buffer.from(`Content-Type: text/html\r\n\r\n<p>long</p>${picture}`)
  await inbox.store(
    inbox.prepare(1, '<a@x>', { ...withText('known'), ...sent }),
    inbox.prepare(3, '<long@x>', { source: long, ...sent }),
    inbox.prepare(2, undefined, { ...withText('private'), ...sent }),
  )
  // Each case is an ID, the traits of the new mail and the text that its row should end up with.
  // Only the same ID with the same date and size borrows a text. A different size, a different
  // date, missing traits or a missing ID leaves it empty, the last even though an inbox mail
  // without ID has equal traits.
  const cases: [string | undefined, object, string][] = [
    ['<a@x>', sent, 'known'],
    ['<long@x>', sent, 'long'],
    ['<a@x>', { ...sent, size: 11_000_000 }, ''],
    ['<a@x>', { ...sent, internalDate: new Date(6_000_000) }, ''],
    ['<a@x>', {}, ''],
    [undefined, sent, ''],
  ]
  for (const [index, [id, traits, text]] of cases.entries()) {
    const folder = newFolder(inbox.mailAccount, `Folder ${index}`)
    await folder.store(folder.prepare(1, id, traits))
    assert.deepEqual(folder.rows('mail_preview, body_search_text'), [[text, text]])
  }
})

test('a row that gets the UID of a namesake does not lend it its text', async () => {
  const folder = newFolder()
  const size = { size: 900, internalDate: new Date(5_000_000) }
  await folder.store(folder.prepare(1, '<a@x>', { ...withText('private'), ...size }))
  // As after a renumbering that found no new UID for it.
  db.prepare('UPDATE mails SET uid = 0 WHERE mailbox_id = ?').run(folder.mailboxId)
  // Same ID, date and size: the row left at UID 0 is taken over as UID 4 and keeps its text.
  await folder.store(folder.prepare(4, '<a@x>', size))
  assert.deepEqual(folder.rows('uid, mail_preview'), [[4, 'private']])
  db.prepare('UPDATE mails SET uid = 0 WHERE mailbox_id = ?').run(folder.mailboxId)
  // One byte more makes it another mail. The row still moves to UID 5, but the old text must go.
  await folder.store(folder.prepare(5, '<a@x>', { ...size, size: 901 }))
  assert.deepEqual(folder.rows('uid, mail_preview'), [[5, '']])
})

test('an update keeps what only this device knows', async () => {
  const folder = newFolder()
  const internalDate = new Date(5_000_000)
  const source = Buffer.from(entity(['References: <r@x>', 'Bcc: hidden@x.org'], 'body'))
  await folder.store(folder.prepare(1, '<a@x>', { internalDate, source }), folder.prepare(2, '<b@x>'))
  const [first, second] = folder.rows('pid').flat()
  updateMailByPidInDB(first, { flag_color: 'purple' })
  // The local seen flag has a pending action behind it, which the server has not been told of yet.
  // That is why the fetched flags must not replace it below.
  updateMailByPidInDB(second, { flags: '["seen"]' })
  db.prepare(
    `INSERT INTO pending_actions (mail_account_id, action_type, payload, status, created_at) VALUES (?, 'set_seen', ?, 'pending', 0)`,
  ).run(folder.mailAccount.id, JSON.stringify({ mail_pid: second }))

  const selected = { path: folder.mailbox.path, permanentFlags: new Set() }
  const writer = folder.writer({ client: { mailbox: selected } as unknown as ImapFlow })
  const flags = new Set(['\\Flagged'])
  // This second fetch has no source, so it brings neither body, references nor Bcc. What the first
  // one stored must survive, and so must the colour set locally.
  await writer.push(await folder.prepare(1, '<a@x>', { internalDate, flags }))
  await writer.push(await folder.prepare(2, '<b@x>', { flags }))
  await writer.close()
  // The first mail takes the server's flag, as nothing is pending for it. The second keeps "seen"
  // and does not become flagged.
  assert.deepEqual(folder.rows('flags, flag_color, mail_preview, mail_references, mail_bcc'), [
    [new Set(['flagged']), 'purple', 'body', ['r@x'], [{ address: 'hidden@x.org', name: '' }]],
    [new Set(['seen']), null, '', [], []],
  ])
})

test("the server's copy of a large sent mail leaves its row with a text", async () => {
  const folder = newFolder()
  await folder.store(folder.prepare(1, '<a@x>', withText('the text')))
  const large = multipart('mixed', [textPart('the text'), filePart('f.bin', 'a/b', Buffer.alloc(9_000_000))])
  const { message } = await folder.prepare(1, '<a@x>', { source: Buffer.from(large) })
  // Handing over the body skips the size limit that would put off a large source during
  // preparation. readContent is patient by default, so the parse gets the time that it takes.
  await applyFetchedMessage({ ...folder, message, uidValidity: 7 }, { body: await readContent(message) })
  assert.deepEqual(folder.rows('mail_preview, body_search_text'), [['the text', 'the text']])
})

test('one row that cannot be written costs only itself', async context => {
  context.mock.method(console, 'error', () => {})
  const folder = newFolder()
  // The row is fine but for a key that is no column, so its insert fails while it shares a batch
  // with two good ones.
  const bad = folder.prepare(2, '<b@x>').then(item => ({ ...item, row: { ...item.row, 'x; --': 1 } }))
  await folder.store(folder.prepare(1, '<a@x>'), bad, folder.prepare(3, '<c@x>'))
  assert.deepEqual(folder.rows('uid').flat(), [1, 3])
  // A body may not be updated without its search text, or a search would go on finding the old
  // words.
  assert.throws(() => buildMailUpdateByPidSql(['mail_body']), /without body_search_text/)
})

test('batches are written when full or after a while, and a full queue holds its producers back', async () => {
  const folder = newFolder()
  const batches: number[] = []
  const allWritten = Promise.withResolvers<void>()
  // push returns the new length, so the promise resolves with the third batch.
  const onBatchWritten = (written: number) => batches.push(written) === 3 && allWritten.resolve()
  const writer = folder.writer({
    batchSizeMetadata: 4,
    maxQueueItems: 4,
    maxFlushIntervalMs: 20,
    onBatchWritten,
  })
  const items = await Promise.all(
    Array.from({ length: 10 }, (_, index) => folder.prepare(index + 1, `<${index}@x>`)),
  )
  // All ten producers start at once against a queue of four. Each must wait until there is room,
  // so the queue is never longer than four when a push resolves.
  await Promise.all(items.map(item => writer.push(item).then(() => assert.ok(writer.queueLength <= 4))))
  // Waiting here, before close, matters: the ten mails make two full batches of four, and the last
  // two can only come out through the 20 ms interval. Closing first would write them anyway and
  // hide a broken timer.
  await allWritten.promise
  assert.deepEqual(batches, [4, 4, 2])
  await writer.close()
  await assert.rejects(writer.push(items[0]!), /is closed/)
})

test('an aborted writer drops its queue and lets its producers go', async () => {
  const folder = newFolder()
  const writer = folder.writer({ maxQueueItems: 1, shouldAbort: () => true })
  // With room for one item, the other producers would wait for space that an aborted writer has no
  // batch to make. If they were not let go, this would not settle.
  await Promise.all([1, 2, 3].map(async uid => writer.push(await folder.prepare(uid, `<${uid}@x>`))))
  await writer.close()
  assert.deepEqual(folder.rows('uid'), [])
})

test('both roads mark signed and encrypted mail as still to be checked or opened', async () => {
  const armor = '-----BEGIN PGP MESSAGE-----\r\n\r\nxyz\r\n-----END PGP MESSAGE-----'
  const signed = (protocol: string) =>
    multipart(`signed; protocol="${protocol}"`, [textPart('text'), filePart('s', protocol, 's')])
  // The expected values are the content status, the PGP signature state and the S/MIME status.
  // Armor counts as encrypted only when it is the whole text, not when it follows other words. An
  // opaque S/MIME signature is both pending and signed, because its text is inside the container.
  const cases: [string, unknown[]][] = [
    [
      multipart('encrypted; protocol="application/pgp-encrypted"', [filePart('e.asc', 'a/b', armor)]),
      ['pending', null, null],
    ],
    [
      filePart('smime.p7m', 'application/pkcs7-mime; smime-type=signed-data', 'x'),
      ['pending', null, 'signed'],
    ],
    [textPart(armor), ['pending', null, null]],
    [textPart(`Look at this:\r\n${armor}`), [null, null, null]],
    [signed('application/pgp-signature'), [null, 'pending', null]],
    [signed('application/pkcs7-signature'), [null, null, 'signed']],
  ]
  const folder = newFolder()
  for (const [source, expected] of cases) {
    const { row } = await folder.prepare(1, '<a@x>', { source: Buffer.from(source) })
    assert.deepEqual(
      [row.crypto_content_status, row.pgp_signature_state, row.smime_status].map(value => value ?? null),
      expected,
    )
    // A body of one space marks the containers that show no text of their own. Armored text and
    // detached signatures keep a readable body.
    assert.equal(row.mail_body === ' ', /multipart\/encrypted|pkcs7-mime/.test(source))
  }
})

test('a mail whose text has not come yet is answered as an encrypted one if its structure says so', async () => {
  const signed = (protocol: string) =>
    multipart(`signed; protocol="${protocol}"`, [
      multipart('mixed', [textPart('text'), filePart('scan.pdf', 'application/pdf', 'x')]),
      filePart('s', protocol, 's'),
    ])
  const enveloped = filePart('smime.p7m', 'application/pkcs7-mime; smime-type=enveloped-data', 'x')
  const signature = filePart('s', 'application/pkcs7-signature', 's')
  // Encryption counts also when it lies inside a signed multipart. Signatures alone, opaque or
  // detached, and ordinary attachments do not.
  const cases: [string, string | null][] = [
    [
      multipart('encrypted; protocol="application/pgp-encrypted"', [
        filePart('version', 'application/pgp-encrypted', 'Version: 1'),
        filePart('encrypted.asc', 'application/octet-stream', 'x'),
      ]),
      'device',
    ],
    [enveloped, 'device'],
    [multipart('signed; protocol="application/pkcs7-signature"', [enveloped, signature]), 'device'],
    [filePart('smime.p7m', 'application/pkcs7-mime; smime-type=signed-data', 'x'), null],
    [signed('application/pkcs7-signature'), null],
    [signed('application/pgp-signature'), null],
    [filePart('scan.pdf', 'application/pdf', 'x'), null],
  ]
  const folder = newFolder()
  const described = cases.map(([source], index) => {
    // Only the structure is passed on, not the source, so the answer has to come from the part
    // types alone.
    const bodyStructure = toImapflowBodyStructure(readMimeParts(Buffer.from(source)))!
    return folder.prepare(index + 1, `<unread${index}@x>`, { bodyStructure })
  })
  await folder.store(...described)
  // UIDs were given in the order of the cases and the rows are sorted by UID, so pids and
  // expectations line up by index.
  const pids = folder.rows('pid').flat() as number[]
  const expected = cases.map(([, protection]) => protection)
  assert.deepEqual(
    pids.map(sourcePid => contentProtection({ sourcePid })),
    expected,
  )
  // As for a draft, which only names the mail that it answers.
  assert.deepEqual(
    cases.map((_, index) => contentProtection({ inReplyTo: `<unread${index}@x>` })),
    expected,
  )
})

test('Gmail labels become tags, but its own do not', async () => {
  const folder = newFolder()
  // The backslash marks a system label, and the padded one still counts as Gmail's own after
  // trimming. Only "Travel" is left to become a tag.
  const labels = new Set(['\\Inbox', ' Starred ', 'Travel'])
  await folder.store(folder.prepare(1, '<a@x>', { labels }), folder.prepare(2, undefined, { labels }))
  const assigned = db.prepare('SELECT identity, label_seen FROM mail_tag_metadata WHERE mail_account_id = ?')
  // The mail without Message-ID gets no entry, although it has the same labels. The identity is
  // the ID without its angle brackets.
  assert.deepEqual(assigned.all(folder.mailAccount.id), [{ identity: 'a@x', label_seen: 1 }])
})

test('a note is set and cleared, and refused for a mail without Message-ID', async () => {
  const folder = newFolder()
  await folder.store(folder.prepare(1, '<a@x>'), folder.prepare(2, undefined))
  const [withId, withoutId] = folder.rows('pid').flat()
  const first = await handleSetNote({ mailPid: withId, note: 'one' })
  assert.partialDeepStrictEqual(first, { success: true, note: 'one' })
  // HTML without any text counts as clearing, so the stored note becomes null instead of empty
  // markup.
  assert.partialDeepStrictEqual(await handleSetNote({ mailPid: withId, note: '<p><br></p>' }), {
    success: true,
    note: null,
  })
  assert.deepEqual(await handleSetNote({ mailPid: withoutId, note: 'x' }), { success: false, note: 'x' })
})

test('only what the own server noted tells whom a mail was delivered to', async () => {
  const folder = newFolder()
  // Headers stand newest first, so what the own servers wrote is above the line where the mail
  // came in from outside. Whatever stands below that line came with the mail and proves nothing.
  const entry =
    'Received: from evil.example (evil.example [203.0.113.5]) by mx.example.test for <alias@example.test>; x'
  // A hand-over between own machines, from a private network address. Reading goes on past it to
  // the lines below.
  const inside =
    'Received: from mx.example.test (mx.example.test [10.0.0.2]) by store.example.test with LMTP; x'
  // The private address here is only what the client called itself; the real peer is a public one.
  // The line therefore counts as the entry, and the Delivered-To below it is ignored.
  const claimsInside = 'Received: from 203.0.113.5 (EHLO 10.0.0.1) by mx.example.test with SMTPs; x'
  const cases: [headers: string[], deliveredTo: string | null][] = [
    [['Delivered-To: me@example.test', inside, entry], 'me@example.test alias@example.test'],
    [
      ['Received: by store.example.test; x', 'X-Original-To: sales@example.test', entry],
      'sales@example.test alias@example.test',
    ],
    [[entry, 'Delivered-To: other@example.test', inside], 'alias@example.test'],
    [['Delivered-To: other@example.test'], null],
    [[claimsInside, 'Delivered-To: other@example.test', inside], null],
  ]
  for (const [at, [headers, deliveredTo]] of cases.entries()) {
    // The order of the headers is what is tested, so they go into the source exactly as listed.
    const source = Buffer.from([...headers, 'From: bob@example.org', '', 'text'].join('\r\n'))
    const { row } = await folder.prepare(at + 1, `<d${at}@x>`, { source })
    assert.equal(row.delivered_to, deliveredTo, headers.join())
  }
})

/*
 * Puts malformed, ambiguous and oversized mails on a test IMAP server and checks what ends up in
 * the database rows. Several tests append their mails once and then store the folder in turn from
 * text parts, source and metadata, deleting the rows in between, so that each way must give the
 * same result. After storing from metadata they call hydrate before reading the rows. All tests
 * share one world, but each adds its own account, which keeps their rows apart.
 */
import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { after, test } from 'node:test'
import { attachmentReadRow } from '#main/attachments/reading/readRows.ts'
import { cachedOrDerivedFile } from '#main/attachments/reading/TnefChildContent.ts'
import { handleExpandTnefMail } from '#main/attachments/rows/expandStoredMail.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { bodyStateOf, TOO_LARGE_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { MAX_ATTACHMENT_ROWS } from '#main/mime/raw/limits.ts'
import { entity, filePart, multipart, textPart, winmail } from '#test/mail/rawMail.ts'
import { hydrate, storeFolder } from '#test/storedFolder.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Latin-1 turns each character below 256 into one byte, so '\xfc' becomes the single byte FC,
 * which is not valid UTF-8. Passed on as a string, it could be encoded as two proper UTF-8 bytes
 * and the mail would no longer be broken.
 */
const latin1 = (text: string) => Buffer.from(text, 'latin1')
/**
 * The empty array only counts the rounds: nested(2) is a multipart around a multipart around the
 * text 'deep'.
 */
const nested = (depth: number) =>
  Array.from({ length: depth }).reduce<string>(inner => multipart('mixed', [inner]), textPart('deep'))
const outlook = (container: Buffer) =>
  multipart('mixed', [textPart('stub'), filePart('winmail.dat', 'application/ms-tnef', container)])
/**
 * Used whole in the test that unpacks a stored container; its first 20 bytes alone serve as the
 * damaged one above.
 */
const goodContainer = winmail({ 4115: '<p>unpacked</p>' }, [{ name: 'inside.txt', content: 'the file' }])

/** Each with words that its stored text must have. */
const MESSY: Record<string, [message: string | Buffer, text: RegExp]> = {
  'unknown charset': [
    entity(['Content-Type: text/plain; charset=x-martian'], 'still readable'),
    /still readable/,
  ],
  'wrong charset': [
    latin1(entity(['Content-Type: text/plain; charset=utf-8'], 'Gr\xfc\xdfe aus Wien')),
    /aus Wien/,
  ],
  'raw 8-bit headers': [
    latin1(entity(['Subject: \xe4\xf6\xff', 'From: J\xf6rg <j\xf6@x>'], 'eight bits')),
    /eight bits/,
  ],
  'line ends of CR alone': [
    entity(['Subject: old'], 'from an old\rmachine').replaceAll('\r\n', '\r'),
    /from an old\smachine/,
  ],
  'no headers': ['\r\nbare text', /bare text/],
  'no text': [entity(['Subject: empty'], ''), /^$/],
  'repeated id': [entity(['Message-ID: <same@x>', 'Date: soon'], 'the first'), /the first/],
  'repeated id again': [
    entity(['Message-ID: <same@x>', 'Message-ID: <other@x>'], 'the second'),
    /the second/,
  ],
  'a marker as its text': [textPart('__ZV_METADATA__', 'html'), /^(__ZV_METADATA__)?$/],
  'boundary never used': [
    entity(['Content-Type: multipart/mixed; boundary=gone'], 'no parts here'),
    /no parts here/,
  ],
  'boundary never closed': [
    entity(['Content-Type: multipart/mixed; boundary=b'], `--b\r\n${textPart('open end')}`),
    /open end/,
  ],
  'broken base64': [
    entity(['Content-Type: text/plain', 'Content-Transfer-Encoding: base64'], 'aGVsbG8g*** d29ybGQ'),
    /hello/,
  ],
  'nested 60 deep': [nested(60), /deep/],
  'nested 2,000 deep': [nested(2000), /^/],
  '10,000 parts': [
    multipart(
      'mixed',
      Array.from({ length: 10_000 }, (_, index) => textPart(`part ${index}`)),
    ),
    /part 0/,
  ],
  'a header without end': [
    entity(
      [
        `Cc: ${'a@b,'.repeat(100_000)}`,
        ...Array.from({ length: 20_000 }, (_, index) => `X-Line-${index}: and another`),
        `References: ${'<a@b>\r\n '.repeat(50_000)}<c@d>`,
      ],
      'short text',
    ),
    /short text/,
  ],
  '500 pictures, and one of them 20,000 times': [
    multipart('related', [
      textPart('many <img src="cid:p1@x">'.repeat(20_000), 'html'),
      ...Array.from({ length: 500 }, (_, index) =>
        entity(['Content-Type: image/png', `Content-ID: <p${index}@x>`], 'x'.repeat(5_000)),
      ),
    ]),
    /many/,
  ],
  'damaged winmail.dat': [outlook(goodContainer.subarray(0, 20)), /stub/],
}

for (const content of ['metadata', 'text parts', 'source', 'a sync'] as const) {
  test(`every messy mail gets a row with its text, stored from ${content}`, async () => {
    const account = await world.addAccount()
    // Mails are appended in key order and the rows are read by uid, so row number n belongs to
    // entry number n. The check below depends on this pairing.
    for (const [message] of Object.values(MESSY)) await account.append('INBOX', message)
    if (content === 'a sync') await account.sync()
    else await storeFolder(account, 'INBOX', content)
    // All rows are hydrated whichever way they were stored, since a body that is still pending
    // counts as a failure below.
    await hydrate(account, { INBOX: account.rows('INBOX').map(row => row.uid) })

    const rows = db
      .prepare<[string], { mail_body: string; body_search_text: string; date: number }>(
        'SELECT * FROM mails WHERE mailbox_id = ? ORDER BY uid',
      )
      .all(account.mailboxId('INBOX'))
    // Comes before the comparison by index, which one missing row would shift. It also proves that
    // the two mails with the id <same@x> have a row each.
    assert.equal(rows.length, Object.keys(MESSY).length)
    // A mail fails if its body is pending, its text lacks the wanted words or its date is not
    // positive. Written as a negation, the date check also fails null. The mail dated 'soon'
    // therefore needs a usable date from elsewhere. For the one nested 2,000 deep, /^/ matches any
    // text, so only the body state and the date count.
    const unread = Object.entries(MESSY).filter(([, [, text]], index) => {
      const row = rows[index]!
      return bodyStateOf(row.mail_body) === 'pending' || !text.test(row.body_search_text) || !(row.date > 0)
    })
    // Comparing names with an empty list, and not just a count, makes a failure print which kinds
    // of mail went wrong.
    assert.deepEqual(
      unread.map(([name]) => name),
      [],
    )
  })
}

/** With the name that each is shown under. */
const WITHOUT_QUOTES: Record<string, string> = {
  'Miller, Ann <Ann@work.example>': 'Miller, Ann',
  'Smith & Co, Sales, Inc. <ann@work.example>': 'Smith & Co, Sales, Inc.',
  'Ann @ Work <Ann@work.example>': 'Ann @ Work',
  '[Work] =?utf-8?Q?=C3=84nn?= <ann@work.example>': '[Work] Änn',
  'boss@other.example <ann@work.example>': 'boss@other.example',
  'boss@other.example <ann@work.example> (Ann)': 'boss@other.example',
  'Bank <info@bank.example> <ann@work.example>': 'Bank <info@bank.example>',
}

test('a sender keeps the address though the name lacks its quotes', async () => {
  const account = await world.addAccount()
  // Each sender is sent twice, with and without a Message-ID, so the result must not depend on
  // having one.
  for (const from of Object.keys(WITHOUT_QUOTES)) {
    await account.append('INBOX', testMail({ headers: { From: from } }))
    await account.append('INBOX', testMail({ headers: { From: from, 'Message-ID': null } }))
  }
  // A function, because the rows are deleted and stored anew for each way and have to be read
  // again every time.
  const senders = () =>
    db
      .prepare<[string], { mail_from: string; sender_email: string }>(
        'SELECT mail_from, sender_email FROM mails WHERE mailbox_id = ? ORDER BY uid',
      )
      .all(account.mailboxId('INBOX'))
      .map(({ mail_from, sender_email }) => [
        parseRowJsonArray<{ name: string }>(mail_from)[0]?.name,
        sender_email,
      ])
  const wanted = Object.values(WITHOUT_QUOTES).flatMap(name => Array(2).fill([name, 'ann@work.example']))
  for (const content of ['text parts', 'source', 'metadata'] as const) {
    // Only the local rows go. The mails stay on the server, so the next way stores the same ones
    // from nothing.
    db.prepare('DELETE FROM mails WHERE mailbox_id = ?').run(account.mailboxId('INBOX'))
    const uids = await storeFolder(account, 'INBOX', content)
    if (content === 'metadata') await hydrate(account, { INBOX: uids })
    assert.deepEqual(senders(), wanted, content)
  }

  // The missing quotes are mended for senders only as far as this: in the To of a draft the comma
  // still separates, so 'half-typed' and Ann count as two recipients and the unfinished entry is
  // not swallowed by Ann's name.
  const draft = testMail({ headers: { To: 'half-typed, Ann <ann@work.example>' } })
  await account.append('Drafts', draft, ['\\Draft'])
  await storeFolder(account, 'Drafts')
  const recipients = db.prepare('SELECT json_array_length(mail_to) FROM mails WHERE mailbox_id = ?').pluck()
  assert.equal(recipients.get(account.mailboxId('Drafts')), 2)
})

test('a semicolon between recipients hides none of them', async () => {
  const account = await world.addAccount()
  const headers = { To: 'a@x.example; "B; b" <b@x.example>', Cc: 'Team: c@x.example, d@x.example;' }
  await account.append('INBOX', testMail({ headers }))
  const lists = db.prepare<[number], Record<'mail_to' | 'mail_cc', unknown>>(
    'SELECT mail_to, mail_cc FROM mails WHERE mail_account_id = ?',
  )
  for (const content of ['text parts', 'source', 'metadata'] as const) {
    db.prepare('DELETE FROM mails WHERE mail_account_id = ?').run(account.id)
    const uids = await storeFolder(account, 'INBOX', content)
    if (content === 'metadata') await hydrate(account, { INBOX: uids })
    const { mail_to, mail_cc } = lists.get(account.id)!
    const found = [mail_to, mail_cc].map(list => JSON.stringify(list).match(/\w@x/g)?.join())
    assert.deepEqual(found, ['a@x,b@x', 'c@x,d@x'], content)
  }
})

test('a mail that came by Bcc or through a list tells whom it was for', async () => {
  const account = await world.addAccount()
  const [alias, received] = [
    'sales@x.example',
    'from a by b for <Sales@x.example>; Mon, 5 Jan 2026 09:00:00 +0000',
  ]
  // The first mail went to a list, and X-Original-To names the alias. The second has no To, so
  // only the 'for' part of Received tells it, there with a capital S that the wanted value lacks.
  // The third names the alias openly in To, so nothing needs to be noted and null is wanted.
  const mails: Record<string, string | null>[] = [
    {
      To: 'dev@lists.example',
      'X-Original-To': alias,
      Received: 'from a by b; Mon, 5 Jan 2026 09:00:00 +0000',
    },
    { To: null, Received: received },
    { To: alias, 'Delivered-To': alias, Received: received },
  ]
  for (const headers of mails) await account.append('INBOX', testMail({ headers }))
  for (const content of ['text parts', 'source', 'metadata'] as const) {
    db.prepare('DELETE FROM mails WHERE mail_account_id = ?').run(account.id)
    const uids = await storeFolder(account, 'INBOX', content)
    if (content === 'metadata') await hydrate(account, { INBOX: uids })
    const stored = db.prepare('SELECT delivered_to FROM mails WHERE mail_account_id = ? ORDER BY uid').pluck()
    // Sorted by uid, the values follow the order of the three mails above.
    assert.deepEqual(stored.all(account.id), [alias, alias, null], content)
  }
})

test('thousands of pictures beside a long text do not hold up the sync', async () => {
  const account = await world.addAccount()
  // About 1.2 million characters of text that refer to picture 0 alone; the other 4,999 pictures
  // are never mentioned in it.
  const text = textPart(`<img src="cid:0@x">${'some words\r\n'.repeat(100_000)}`, 'html')
  const picture = (index: number) => entity(['Content-Type: image/png', `Content-ID: <${index}@x>`], 'x')
  await account.append(
    'INBOX',
    multipart('mixed', [text, ...Array.from({ length: 5_000 }, (_, index) => picture(index))]),
  )
  await account.sync()
  const files = db.prepare('SELECT amount_attachments FROM mails WHERE mail_account_id = ?').pluck()
  // The wanted count follows from the row limit and not from the 5,000 pictures sent.
  assert.equal(files.get(account.id), MAX_ATTACHMENT_ROWS - 1)
})

test('of a 60 MB mail only the text is fetched; one without a text of its own is marked and left', async () => {
  const account = await world.addAccount()
  // Base64 writes 4 characters for 3 bytes, so 45,000,000 bytes grow to the 60 MB of the test's
  // name.
  const file = filePart('film.bin', 'application/octet-stream', Buffer.alloc(45_000_000))
  await account.append('INBOX', multipart('mixed', [textPart('see the film'), file], ['Subject: with text']))
  // Here the file is not wrapped in a multipart: its own headers follow the Subject line, so the
  // film is the whole content of the mail.
  await account.append('INBOX', `Subject: without\r\n${file}`)
  await hydrate(account, { INBOX: await storeFolder(account, 'INBOX') })
  const [withText, without] = account.rows('INBOX')
  assert.match(withText!.mail_body, /see the film/)
  assert.equal(without!.mail_body, TOO_LARGE_PLACEHOLDER)
  // Empty brackets ask the server for a complete message, while a request for one part has its
  // number between them. No such command may appear, or the film would have been downloaded.
  assert.deepEqual(
    account.proxy.commands.filter(command => command.includes('BODY.PEEK[]')),
    [],
  )
})

test('a stored winmail.dat is unpacked on request, and a lost file is taken out of the server copy again', async () => {
  const account = await world.addAccount()
  // The Message-ID can simply be put in front, because the multipart string begins with its own
  // header lines.
  await account.append('INBOX', `Message-ID: <outlook@x>\r\n${outlook(goodContainer)}`)
  await account.append('INBOX', testMail())
  await storeFolder(account, 'INBOX', 'text parts')
  const [pid, plainPid] = account.rows('INBOX').map(row => row.pid)

  // As after a queued move: the row's uid is that of another mail in this folder.
  db.prepare('UPDATE mails SET uid = 1 WHERE pid = ?').run(plainPid)
  // The order matters: the first call replaces the body and adds the file, the second must notice
  // that and change nothing.
  assert.deepEqual(await handleExpandTnefMail(pid), { ok: true, bodyReplaced: true, attachmentCount: 1 })
  assert.deepEqual(await handleExpandTnefMail(pid), { ok: true, alreadyExpanded: true })
  // Uid 1 now leads to the mail with the container. Finding none shows that the content was not
  // taken from there by uid alone.
  assert.deepEqual(await handleExpandTnefMail(plainPid), {
    ok: false,
    error: 'No readable TNEF container in this message.',
  })
  assert.equal(account.rows('INBOX').find(row => row.pid === pid)!.mail_body, '<p>unpacked</p>')

  const readFiles = db.prepare<[unknown], { id: number; filename: string; cached_path: string | null }>(
    'SELECT * FROM attachments WHERE mail_pid = ?',
  )
  assert.deepEqual(
    readFiles.all(pid).map(file => file.filename),
    ['inside.txt'],
  )
  // The path may still be empty when the expansion has answered, so this waits until a cached file
  // is recorded.
  const { id, cached_path } = await until(() => readFiles.all(pid).find(file => file.cached_path))
  // The row keeps pointing to the deleted file, so the read below has to get the content out of
  // the container again.
  rmSync(cached_path!)
  assert.equal(String((await cachedOrDerivedFile(attachmentReadRow(id)!))?.buf), 'the file')
})

/*
 * Parses raw mails built as strings and compares the results, both on the calling thread and
 * through the pool of parser threads. The first test holds both ways to the same expectations; the
 * next two stay on the calling thread for signed text and reactions, and the rest cover what the
 * pool sends back, its queue and its time limits. The tests that use the pool share its
 * module-wide threads and queue, so a thread started by one may serve the next. The last test
 * empties the pool itself and then parses once more.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { entity, filePart, multipart, textPart } from '#test/mail/rawMail.ts'
import { embeddedCidKeys } from '../EmbeddedCidImages.ts'
import { inThreadIf, wasThreadEnded } from './messageThreads.ts'
import { parseMailInWorker, shutdownPool } from './nativeParserPool.ts'
import { parseWithSimpleParser } from './parsedMessage.ts'
import { detectReaction, type Reaction } from './ReactionParser.ts'

// Ends the threads that are still there after the last test, whose final parse starts new ones.
after(shutdownPool)

const parsers = {
  'main thread': (source: string) => parseWithSimpleParser(source),
  'worker pool': (source: string) => parseMailInWorker(source, 1),
}

for (const [where, parse] of Object.entries(parsers)) {
  test(`${where}: pictures are embedded, and headers come once for each occurrence`, async () => {
    // After its signature a GIF gives width and height as two little-endian 16-bit numbers. The
    // default content thus claims 257 by 257 pixels, while the tildes of "huge" (0x7E7E) claim
    // 32382 by 32382, and that picture keeps its `cid:` link.
    const picture = (type: string, cid: string, content = 'GIF89a\x01\x01\x01\x01') =>
      entity([`Content-Type: ${type}`, `Content-ID: <${cid}>`], content)
    const html =
      '<meta name="zvcids" content=" file "><img src="cid:A@x"><img src="cid:a%40x"><img src="cid:svg"><img src="cid:tiff"><img src="cid:huge"><hr background="cid:A@x">'
    const parsed = await parse(
      multipart(
        'related',
        [
          textPart(html, 'html'),
          picture('image/png', 'A@x'),
          picture('image/svg+xml', 'svg'),
          picture('image/tiff', 'tiff'),
          picture('image/png', 'huge', 'GIF89a~~~~'),
        ],
        [
          'Subject: =?utf-8?B?R3LDvMOfZQ==?=',
          'List-Id: <l.x>',
          'X-Priority: 1',
          'X-Raw: ä\r\n b',
          'X-Raw: c',
          'Bcc: a@b.c, d@e.f',
          'Date: never',
          'To: Friends: ann@x.org, Bob <bob@x.org>;',
          'To: eve@x.org',
        ],
      ),
    )
    const url = '<img src="data:image/png;base64,R0lGODlhAQEBAQ==">'
    // Content-IDs match regardless of case and percent-encoding, so both spellings of A@x are
    // embedded. The meta element that the mail brought along is gone, and the one at the end names
    // only what was really embedded.
    assert.equal(
      parsed.html,
      `${url}${url}<img src="cid:svg"><img src="cid:tiff"><img src="cid:huge"><hr background="cid:A@x"><meta name="zvcids" content=" a@x ">`,
    )
    assert.deepEqual([...embeddedCidKeys(parsed.html)], ['a@x'])
    assert.deepEqual(
      parsed.headers.slice(0, 5).map(({ key, value }) => `${key}=${value}`),
      ['subject=Grüße', 'list-id=<l.x>', 'x-priority=1', 'x-raw=ä b', 'x-raw=c'],
    )
    // The pictures have no Content-Disposition, so one field falls back to "attachment" while the
    // raw one stays null.
    assert.deepEqual(
      [parsed.attachments[0]!.contentDisposition, parsed.attachments[0]!.rawDisposition],
      ['attachment', null],
    )
    assert.equal(parsed.bcc?.[0]?.value?.length, 2)
    assert.equal(parsed.date, undefined)
    // A group has no address, so its name shows here, ahead of its members. The second To field is
    // added to the first.
    assert.deepEqual(
      parsed.to?.map(({ address, name }) => address || name),
      ['Friends', 'ann@x.org', 'bob@x.org', 'eve@x.org'],
    )
  })
}

test('a cleartext-signed text is unwrapped and hides the HTML beside it, which no signature covers', async () => {
  const block =
    '-----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA256\n\n- -- signed  \n-----BEGIN PGP SIGNATURE-----\nx\n-----END PGP SIGNATURE-----'
  const parsed = await parseWithSimpleParser(
    multipart('alternative', [textPart(`Hi\n${block}`), textPart('<p>forged</p>', 'html')]),
  )
  // The dash escape "- " is taken off. Trailing spaces stay in the shown text but are missing from
  // `signedText`; "Hi" before the block makes it partial.
  assert.deepEqual([parsed.html, parsed.text], [null, 'Hi\n-- signed  '])
  assert.deepEqual(parsed.pgpInlineSigned, { partial: true, attachments: false, signedText: '-- signed' })
})

test('reactions are recognised in both forms and are no attachments', async () => {
  const gmail = (json: object) => filePart('r', 'text/vnd.google.email-reaction+json', JSON.stringify(json))
  const standard = (text: string) =>
    entity(['Content-Disposition: Reaction; x=y', 'Content-Transfer-Encoding: quoted-printable'], text)
  // An emoji is found among other words, the Gmail form wins even when it comes second, and a
  // Gmail part with version 2 gives no reaction.
  const cases: [string[], Reaction | null][] = [
    [[standard('yes =F0=9F=91=8D')], { emoji: '👍', source: 'rfc9078' }],
    [[standard('=F0=9F=91=8D'), gmail({ emoji: '👨‍👩‍👧' })], { emoji: '👨‍👩‍👧', source: 'gmail' }],
    [[gmail({ emoji: '👍', version: 2 })], null],
    [[standard('only words')], null],
  ]
  for (const [parts, reaction] of cases) {
    const source = multipart(
      'mixed',
      [multipart('alternative', [textPart('text'), ...parts])],
      ['In-Reply-To: <a@b>'],
    )
    const parsed = await parseWithSimpleParser(source)
    assert.deepEqual([parsed.reaction, parsed.attachments], [reaction, []])
    // Without the message it replies to, the same source is no reaction.
    assert.equal(detectReaction(source, undefined), null)
  }
  const beside = (part: string) =>
    detectReaction(multipart('mixed', [part, standard('=F0=9F=91=8D')]), '<a@b>')?.emoji
  // A short quote or a signature may stand beside the reaction; real text or a file makes it an
  // ordinary mail.
  const others = [
    textPart('Bob: 👍'),
    filePart('smime.p7s', 'application/pkcs7-signature', 'x'),
    textPart('Sign it by Friday'),
    filePart('a.pdf', 'application/pdf', 'x'),
  ]
  assert.deepEqual(others.map(beside), ['👍', '👍', undefined, undefined])
})

test('the pool sends back only the bytes that the sync reads', async () => {
  const source = multipart('mixed', [
    filePart('a.pdf', 'application/pdf', 'pdf'),
    entity(['Content-Type: message/delivery-status'], 'Status: 5.1.1'),
  ])
  const { attachments } = await parseMailInWorker(source, 1)
  // The PDF keeps its size of 3 but loses its bytes, while the report keeps all 13. Strict
  // equality also compares prototypes, so the content must be a Buffer again after its way between
  // threads.
  assert.deepEqual(
    attachments.map(part => [part.size, part.content]),
    [
      [3, null],
      [13, Buffer.from('Status: 5.1.1')],
    ],
  )
})

test('the pool refuses a flood and answers every other task', async () => {
  // Each call gets as far as the queue before the next begins, so no thread can answer in between.
  // With 2 to 6 threads busy and 100 tasks waiting, the first 102 to 106 are accepted: 99 always
  // gets in, 119 never does.
  const tasks = Array.from({ length: 120 }, (_, uid) =>
    parseMailInWorker(textPart(`mail ${uid}`), uid).then(
      ({ error, text }) => error ?? text,
      (error: Error) => error.message,
    ),
  )
  const answers = await Promise.all(tasks)
  assert.deepEqual([answers[1], answers[99], answers[119]], ['mail 1', 'mail 99', 'Task queue full'])
})

test('a stuck thread defers its mail, and the next mail gets a new one', async context => {
  context.mock.timers.enable({ apis: ['setTimeout'] })
  const stuck = parseMailInWorker(textPart('slow'), 1)
  const sign = inThreadIf(
    () => true,
    'signWithPgp',
    () => {},
  )
  // Turning the rejection into a value keeps it from counting as unhandled until it is looked at
  // below.
  const late = sign('').catch(error => error)
  // Exceeds every limit at once: a parse gets at most 10 + 30 seconds here, a work 180 + 30.
  // Nothing is awaited before this, so no answer can arrive ahead of the timeout.
  context.mock.timers.tick(300_000)
  context.mock.timers.reset()
  assert.equal((await stuck).error, 'DEFER_TO_BACKGROUND')
  // Only what the end of the app cut off may be tried again without end.
  assert.equal(wasThreadEnded(await late), false)
  const cutOff = sign('').catch(error => error)
  await shutdownPool()
  assert.ok(wasThreadEnded(await cutOff))
  assert.equal((await parseMailInWorker(textPart('next'), 2)).text, 'next')
})

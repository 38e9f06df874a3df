/*
 * Checks the byte-level mail helpers with small handwritten headers and messages, many malformed
 * on purpose, and compares exact results. The first tests work on inline strings: header fields,
 * transfer encodings, a wrapper's header, encoded words. The later ones share one nested message,
 * built once below, and read it into a list of parts to check numbering, extraction and the
 * matching of attachment rows. No test changes that message, so they can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { entity, filePart, multipart, textPart } from '#test/mail/rawMail.ts'
import { formatAddressHeaderForWire } from './AddressHeaderWire.ts'
import { topLevelContentType, topLevelField } from './boundedHeader.ts'
import {
  decodeTransferEncoding,
  findHeaderBodySeparator,
  outerCryptoHeader,
  parseMimeParams,
  splitHeaderBlocks,
} from './MimeRaw.ts'
import {
  type AttachmentRowFacts,
  extractMimePart,
  extractMimePartWithCharset,
  matchAttachmentPart,
  readMimeParts,
  toImapflowBodyStructure,
} from './RawMimeWalk.ts'

test('header fields are unfolded and keep their source; lines without a name are dropped', () => {
  const blocks = splitHeaderBlocks('Subject: a\n b\nno colon\n more\n: empty\nX-A: 1')
  assert.deepEqual(
    blocks.map(({ raw, value }) => [raw, value]),
    [
      ['Subject: a\r\n b', 'a b'],
      ['X-A: 1', '1'],
    ],
  )
  // The quoted boundary keeps its semicolon and loses only the backslash. A quote that never
  // closes is read as a bare token, so its mark stays in the value.
  assert.deepEqual(parseMimeParams('Multipart/Signed; Boundary="a ;\\"b"; micalg=x; micalg=y; open="z'), {
    value: 'multipart/signed',
    params: { boundary: 'a ;"b', micalg: 'x', open: '"z' },
  })
})

test('the header ends at the first empty line, whatever the line ends', () => {
  for (const [text, bodyStart] of [
    ['A: b\n\r\nx', 7],
    ['A: b\r\n\r\nx', 8],
    ['A: b\r\n\nx', 7],
    ['A: b\n\nx', 6],
  ] as const) {
    assert.deepEqual(findHeaderBodySeparator(Buffer.from(text)), { headerEnd: 4, bodyStart })
  }
  // 900 lines of 13 bytes make 11,700, still below the 16 KiB up to which a header is taken whole,
  // so the field behind them is found.
  const message = Buffer.from(
    `${'Received: x\r\n'.repeat(900)}Message-ID:\r\n <a@b>\r\n\r\nContent-Type: text/html`,
  )
  assert.equal(topLevelContentType(message), null)
  assert.equal(topLevelField(message, 'message-id'), '<a@b>')
  assert.equal(topLevelField(message, 'content-type'), null)
})

test('transfer encodings and line ends are undone leniently', () => {
  const decode = (encoding: string, body: string) =>
    decodeTransferEncoding(`Content-Transfer-Encoding: ${encoding}`, Buffer.from(body)).toString()
  assert.equal(decode('BASE64', 'aG Vs\r\nb-G8='), 'hello')
  // The blank line followed by words marks a footer, which is cut off before decoding; its letters
  // would otherwise be decoded as base64.
  assert.equal(decode('base64', 'aGVsbG8h\r\n\r\n-- \r\nThe scanner says\r\n'), 'hello!')
  // "=ZZ" and the last "=" are no hex escapes and stay, while "=" before the line break vanishes
  // with it.
  assert.equal(decode('quoted-printable', 'a=3Db=\r\nc=ZZ=c3=a4='), 'a=bc=ZZä=')
  // "%" is 37, and 37 - 32 = 5 bytes; the backtick line counts (96 - 32) % 64 = 0.
  assert.equal(decode('x-uuencode', 'begin 644 a.txt\r\n%:&5L;&\\\r\n`\r\nend\r\n'), 'hello')
  assert.equal(canonicalizeCrlf(Buffer.from('a\nb\r\r\n')).toString(), 'a\r\nb\r\n\r\n')
  const canonical = Buffer.from('a\r\nb')
  assert.equal(canonicalizeCrlf(canonical), canonical)
})

test('the wrapper of a signed mail has neither Bcc nor the fields of the entity', () => {
  const blocks = splitHeaderBlocks(
    'From: a@b\r\nBcc: c@d\r\nSubject: x\r\n y\r\nContent-Type: text/plain\r\nMessage-ID: <1@b>',
  )
  assert.equal(
    outerCryptoHeader(blocks, 'multipart/signed'),
    'From: a@b\r\nSubject: x\r\n y\r\nMessage-ID: <1@b>\r\nMIME-Version: 1.0\r\nContent-Type: multipart/signed',
  )
})

test('encoded words go to the wire and back; unreadable ones stay as written', () => {
  // Two umlauts among many letters choose Q, four characters without a Latin letter choose B.
  for (const name of ['Jörg Müller, the one with a name that takes several words', '山田 太郎']) {
    const wire = formatAddressHeaderForWire(name, 'a@b.c')
    assert.match(wire, /^=\?[ -~]+$/)
    assert.equal(decodeEncodedWords(wire), `${name} <a@b.c>`)
  }
  assert.equal(formatAddressHeaderForWire('Doe,\r\nJane', 'a@b.c'), '"Doe, Jane" <a@b.c>')
  assert.equal(decodeEncodedWords('=?x-none?Q?a?= and =?iso-8859-1*de?Q?=E4_b?='), '=?x-none?Q?a?= and ä b')
  // The first word ends in byte C3 and the second begins with B6, the two halves of "ö", so bytes
  // must be joined before the charset is applied.
  assert.equal(decodeEncodedWords('=?utf-8?B?S8M=?= =?utf-8?B?tmxu?='), 'Köln')
  // FC and DF are Latin-1 bytes, invalid in the UTF-8 that the word claims.
  assert.equal(decodeEncodedWords('=?UTF-8?Q?Gr=FC=DFe?='), 'Grüße')
})

const pdf = Buffer.alloc(300_000, 'pdf')
const message = Buffer.from(
  multipart('mixed', [
    multipart('alternative', [textPart('plain'), textPart('', 'html')]),
    filePart('report_2024_final.pdf', 'application/pdf', pdf),
    entity(
      ['Content-Type: message/rfc822'],
      multipart('mixed', [textPart('inner')], ['Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=']),
    ),
    filePart('logo.png', 'image/png', 'png', ['Content-ID: <logo@x>']),
  ]),
)

test('parts are numbered as a server numbers them, and an embedded message is one leaf', () => {
  const parts = readMimeParts(message)
  assert.deepEqual(
    parts.map(part => part.partId),
    ['', '1', '1.1', '1.2', '2', '3', '4'],
  )
  assert.equal(parts[2]!.encodedSize, 'plain'.length)
  const structure = toImapflowBodyStructure(parts)!
  assert.equal(structure.childNodes![0]!.childNodes![1]!.type, 'text/html')
  assert.equal(structure.childNodes![2]!.envelope?.subject, 'Grüße')
})

test('one part is extracted', () => {
  assert.deepEqual(extractMimePart(message, '2'), pdf)
  assert.equal(String(extractMimePartWithCharset(message, '2', 4)?.buf), 'pdfp')
  // An empty leaf gives an empty buffer; null is kept for a multipart or an unknown id.
  assert.equal(extractMimePart(message, '1.2')?.length, 0)
  assert.equal(extractMimePart(message, '1'), null)
  assert.equal(String(extractMimePart(Buffer.from(filePart('a', 'a/b', 'alone')), '1')), 'alone')
})

test('an attachment row never gets the bytes of another part', () => {
  const parts = readMimeParts(message)
  // In turn: the row's own id fits; ".pdf" contradicts part 4, so both names reduce to
  // "report2024finalpdf"; the Content-ID decides; 1000 bytes is too far from 300,000, and position
  // 0 leads to the same unfitting part.
  const cases: [AttachmentRowFacts, string | null][] = [
    [{ part_id: '2', filename: 'other.pdf', mime_type: 'application/octet-stream', size: pdf.length }, '2'],
    [{ part_id: '4', filename: 'Report 2024 (final).pdf' }, '2'],
    [{ part_id: '2', filename: 'x.png', cid: '<logo@x>' }, '4'],
    [{ part_id: '2', filename: 'other.pdf', size: 1000 }, null],
  ]
  for (const [row, expected] of cases) assert.equal(matchAttachmentPart(parts, row, 0), expected)
})

/*
 * Checks, on small hand-built messages, how fetched parts become the body to store and when the
 * whole source is needed instead. The helpers build what a server would send: a structure tree,
 * and a map from section number to bytes. The assembly tests pass both to
 * `assembleBodyFromBodyParts`, and some then ask `shouldFallBackToSource` about the result; the
 * others call the part chooser, the decoders or the size classifier directly. Mocks hang on the
 * test context `t`, which restores them when that test ends.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import iconv from 'iconv-lite'
import { app } from '#platform/app.ts'
import { TEXTLESS_MAIL_BODY } from '../TextlessMailBody.ts'
import { inReadingOrder } from '../text/visualHebrew.ts'
import { assembleBodyFromBodyParts, classifyLiveMessage, shouldFallBackToSource } from './bodyAssembly.ts'
import { decodeAttachmentText } from './CharsetDecode.ts'
import type { StructureNode } from './EmbeddedMessageFilter.ts'
import { decodeBodyPart } from './partDecoding.ts'
import { chooseTextParts } from './textParts.ts'

/**
 * The default size counts: `classifyLiveMessage` adds it up, and because it is not 0, a part
 * without bytes is taken as missing rather than as empty.
 */
const leaf = (part: string, type: string, more: Partial<StructureNode> = {}): StructureNode => ({
  part,
  type,
  size: 10,
  ...more,
})
const multipart = (subtype: string, childNodes: StructureNode[], part?: string): StructureNode => ({
  type: `multipart/${subtype}`,
  childNodes,
  part,
})
const parts = (texts: Record<string, string>) =>
  new Map(Object.entries(texts).map(([id, text]) => [id, Buffer.from(text, 'latin1')]))
const ALTERNATIVE = multipart('alternative', [leaf('1', 'text/plain'), leaf('2', 'text/html')])

test('small key files travel with the text, except inside an encryption', () => {
  const key = (part: string, size: number) => leaf(part, 'application/pgp-keys', { size })
  // 524,288 bytes (512 KiB) is the last size that still travels. The third key has 5 bytes, so its
  // place alone keeps it out.
  const structure = multipart('mixed', [
    key('1', 524_288),
    key('2', 524_289),
    multipart('encrypted', [key('3.1', 5)], '3'),
  ])
  assert.deepEqual(
    chooseTextParts(structure).keys.map(({ id }) => id),
    ['1'],
  )
})

test('parts are decoded by their encoding and charset', t => {
  const warn = t.mock.method(console, 'warn', () => {})
  // The label is a hint that the bytes can overrule: UTF-8 under windows-1252 still gives „Grüße“,
  // and the sequence cut off at its end becomes one U+FFFD. Malformed quoted-printable such as
  // `=ZZ` or a last `=` stays as written, and text below a finished base64 block is kept.
  const cases: [bytes: string, charset: string, encoding: string, text: string][] = [
    ['a=3db=\r\nc =ZZ 100=', 'utf-8', 'quoted-printable', 'a=bc =ZZ 100='],
    ['=80', 'ISO-8859-1', 'quoted-printable', '€'],
    ['Not \x84\xc4\x93', 'windows-1252', '8bit', 'Not „Ä“'],
    ['Gr\xc3\xbc\xc3\x9fe \xe2\x82', 'windows-1252', '8bit', 'Grüße \ufffd'],
    ['Za\xbf\xf3\xb3\xe6 g\xea\x9cl\xb9', 'iso-8859-2', '8bit', 'Zażółć gęślą'],
    ['\x84g\xea\xb6l\xb1\x94 \x96 5', 'ISO-8859-2', '8bit', '„gęślą” – 5'],
    ['g=C4=99=C5=9Bl=C4=85', 'iso-8859-2', 'quoted-printable', 'gęślą'],
    ['=D0=97=D0=B4=D1=80=D0=B0=D0=B2', 'windows-1251', 'quoted-printable', 'Здрав'],
    ['5 \x80 \xfe', 'iso-8859-9', '8bit', '5 € ş'],
    ['SGk=\r\nIHlvdQ==', 'us-ascii', 'base64', 'Hi you'],
    ['SGk=\r\n\r\n-- \r\nThe list says', 'utf-8', 'base64', 'Hi\r\n\r\n-- \r\nThe list says'],
    ['\x1b$BF|K\\\x1b(B', 'CP50221', '7bit', '日本'],
    ['\x1b$BF|K\\\x1b(B \xa9 X', 'iso-2022-jp', '8bit', '日本 \ufffd X'],
    ['\x93\xfa\x96{', 'Shift_JIS', '8bit', '日本'],
    ['\xc3\xa4', 'x-unheard', '', 'ä'],
    ['\xc3\xa4', 'X_Unheard', '', 'ä'],
  ]
  for (const [bytes, charset, encoding, text] of cases) {
    assert.equal(decodeBodyPart(Buffer.from(bytes, 'latin1'), charset, encoding), text)
  }
  // Two rows name an unheard charset, in two spellings, yet the whole table may warn just once.
  assert.equal(warn.mock.callCount(), 1)
})

test('a text in another script is read though it declares nothing', t => {
  const texts = {
    'windows-1251': 'Здравствуйте! Отправляем вам счёт за март. С уважением, Анна',
    'koi8-r': 'Встреча переносится на среду, в то же время и в том же месте.',
    'windows-1253': 'Καλημέρα σας, σας στέλνω το τιμολόγιο για τον Μάρτιο.',
    'windows-1255': 'שלום רב, מצורפת החשבונית עבור חודש מרץ. בברכה, דנה',
    gbk: '您好，附件是三月份的发票，请查收。谢谢您的合作，祝您工作愉快。',
    big5: '您好，附件是三月份的發票，請查收。謝謝您的合作，祝您工作愉快。',
    shift_jis: 'お世話になっております。請求書をお送りしますので、ご確認ください。',
    'euc-jp': 'お世話になっております。請求書をお送りしますので、ご確認ください。',
    'euc-kr': '안녕하세요. 3월 청구서를 보내 드립니다. 확인 부탁드립니다.',
    'windows-1252': 'Test: äöüÄÖÜß äöüÄÖÜß äöüÄÖÜß. Été à Évry, où çà et là…',
    'iso-8859-1': 'Får du æøå på små skøyter? Nå går det bra å være på øya. '.repeat(8),
  }
  for (const [charset, text] of Object.entries(texts)) {
    const bytes = iconv.encode(text, charset)
    assert.equal(decodeBodyPart(bytes), text)
    // Some programs call every text file ASCII.
    for (const label of [null, 'us-ascii']) assert.equal(decodeAttachmentText(bytes, label), text)
    // Markup in ASCII ahead of the text must not tip the guess.
    assert.equal(decodeBodyPart(Buffer.concat([Buffer.from('<p class="x">'), bytes])), `<p class="x">${text}`)
  }
  const polish = iconv.encode('Nie udało się odłożyć części wiadomości, spróbuj później.', 'windows-1250')
  // A body in windows-1250 is not recognised without a label and comes out as windows-1252; the
  // attachment decoder gets the same bytes right once the locale is Polish.
  assert.equal(decodeBodyPart(polish), iconv.decode(polish, 'windows-1252'))
  const getLocale = t.mock.method(app, 'getLocale', () => 'pl')
  assert.equal(decodeAttachmentText(polish), iconv.decode(polish, 'windows-1250'))
  // Four Chinese characters and a comma are enough under a Chinese locale, but the locale must not
  // turn short French text into Chinese.
  getLocale.mock.mockImplementation(() => 'zh-CN')
  for (const [text, charset] of [
    ['Café à côté', 'windows-1252'],
    ['编号,姓名', 'gbk'],
  ] as const)
    assert.equal(decodeAttachmentText(iconv.encode(text, charset)), text)
})

test('endless empty lines below a text in old Hebrew hold up nobody', () => {
  // The two letters are stored in the order seen from left to right, so reading order swaps them.
  // The 262,144 line breaks make any work that grows with their square far too slow for the limit
  // below.
  const text = `םא${'\n'.repeat(256 * 1024)}`
  const from = performance.now()
  assert.equal(inReadingOrder(text).trim(), 'אם')
  assert.ok(performance.now() - from < 3_000)
})

test('flowed text is joined for the body and for the parsed text', () => {
  // A root without a section number is looked up as part 1. With `delsp`, the blank before the
  // line break goes too, so "Hel " and "lo" give "Hello"; the capital in `Flowed` must not matter.
  const bodyStructure = { type: 'text/plain', parameters: { format: 'Flowed', delsp: 'yes' } }
  const result = assembleBodyFromBodyParts({
    bodyStructure,
    bodyParts: parts({ 1: 'Hel \r\nlo' }),
    headers: Buffer.from('A: 1\r\n'),
  })
  assert.equal(result.html, 'Hello<br>')
  assert.equal(result.parsed?.text, 'Hello')
  assert.deepEqual(result.parsed?.headers, [{ key: 'A', value: '1' }])
  assert.equal(shouldFallBackToSource(result), false)
})

test('an HTML part that came as raw MIME waits for the source, unless this is the last chance', t => {
  t.mock.method(console, 'warn', () => {})
  const raw = '--b1\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<p>the whole container</p>'
  // Part 2 is refused as raw MIME, which leaves one of two texts and defers the message. At the
  // last chance the plain part stands alone, and the assembly warns about it, hence the mocked
  // console.
  const message = { bodyStructure: ALTERNATIVE, bodyParts: parts({ 1: 'plain', 2: raw }) }
  const deferred = assembleBodyFromBodyParts(message)
  assert.equal(deferred.html, null)
  assert.ok(shouldFallBackToSource(deferred))
  assert.equal(assembleBodyFromBodyParts(message, { isLastChance: true }).html, 'plain<br>')
})

test('only a message whose other parts were found is known to have no text', () => {
  // Size 0 is what lets a part without bytes count as read.
  const empty = leaf('1', 'text/plain', { size: 0 })
  const htmlOf = (...children: StructureNode[]) =>
    assembleBodyFromBodyParts({ bodyStructure: multipart('mixed', children), bodyParts: parts({ 1: '' }) })
      .html
  assert.equal(htmlOf(empty, leaf('2', 'application/pdf')), TEXTLESS_MAIL_BODY)
  // A single empty part proves nothing, since a broken boundary looks the same to the server.
  assert.equal(htmlOf(empty), null)
  // The last part declares 10 bytes that never came, so the fifty empty ones before it do not make
  // the message textless.
  assert.equal(htmlOf(...Array.from({ length: 50 }, () => empty), leaf('51', 'text/plain')), null)
  // The container says `mixed`, yet these two types side by side are still taken for an encrypted
  // message.
  assert.equal(
    htmlOf(empty, leaf('2', 'application/pgp-encrypted'), leaf('3', 'application/octet-stream')),
    null,
  )
})

test('inline OpenPGP needs the source, a quoted block does not', () => {
  const armored = '-----BEGIN PGP MESSAGE-----\n\nabc\n-----END PGP MESSAGE-----\n'
  const signed =
    '-----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA256\n\nhi\n-----BEGIN PGP SIGNATURE-----\n\nx\n-----END PGP SIGNATURE-----'
  // Both parts arrive whole, so nothing is deferred and the answer depends on the armor in the
  // plain text.
  const needsSource = (text: string) =>
    shouldFallBackToSource(
      assembleBodyFromBodyParts({ bodyStructure: ALTERNATIVE, bodyParts: parts({ 1: text, 2: '<p>x</p>' }) }),
    )
  assert.deepEqual([`Hi\n${armored}`, signed, armored.replace(/^/gm, '> ')].map(needsSource), [
    true,
    true,
    false,
  ])
})

test('the strategy follows the size of the text, and of the whole only when the source is needed', () => {
  // The two leaves of `ALTERNATIVE` make 20 bytes, which fit a threshold of 20 but not of 19,
  // whatever the 9,999 of the whole. Signed content needs the source, so there the whole size is
  // compared: 20 fits and 21 does not. Without a structure no text part is known, which also asks
  // for the source.
  const signed = multipart('signed', [leaf('1', 'text/plain')])
  assert.equal(classifyLiveMessage(ALTERNATIVE, 9_999, 20), 'selective')
  assert.equal(classifyLiveMessage(ALTERNATIVE, 9_999, 19), 'metadata')
  assert.equal(classifyLiveMessage(signed, 20, 20), 'source')
  assert.equal(classifyLiveMessage(signed, 21, 20), 'metadata')
  assert.equal(classifyLiveMessage(undefined, 5, 20), 'source')
})

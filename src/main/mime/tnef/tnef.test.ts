import assert from 'node:assert/strict'
import { test } from 'node:test'
import { filePart, multipart, record, textPart, winmail, word32 } from '#test/mail/rawMail.ts'
import { parseWithSimpleParser } from '../parser/parsedMessage.ts'
import { decompressRtfStream } from './compressedRtf.ts'
import { extractBodyFromRtf, type RtfBody } from './rtfBody.ts'
import { applyTNEFToParsed } from './tnefExpansion.ts'
import { buildIcsFromMeeting } from './tnefMeeting.ts'
import { parseTNEF } from './tnefStream.ts'

function storedRtf(rtf: string): Buffer {
  return Buffer.concat([
    word32(rtf.length + 12),
    word32(rtf.length),
    Buffer.from('MELA'),
    word32(0),
    Buffer.from(rtf, 'latin1'),
  ])
}

test("the format's own example of compressed RTF is read", () => {
  const stream = Buffer.from(
    '2d0000002b0000004c5a4675f1c5c7a703000a007263706731323542320af32068656c090020627705b06c647d0a800fa0',
    'hex',
  )
  assert.equal(String(decompressRtfStream(stream)), '{\\rtf1\\ansi\\ansicpg1252\\pard hello world}\r\n')
  assert.deepEqual(extractBodyFromRtf(stream), { text: 'hello world' })
  const bomb = Buffer.concat([
    word32(182),
    word32(1),
    Buffer.from('LZFu'),
    word32(0),
    Buffer.alloc(170, 0xff),
  ])
  assert.ok((decompressRtfStream(bomb)?.length ?? 0) <= 170 * 8)
})

test('an RTF body gives the HTML it wraps, or its text', () => {
  const cases: [string, RtfBody | null][] = [
    [
      String.raw`{\rtf1\fromhtml1{\fonttbl{\f0 Arial;}}{\*\formatConverter converted from html;}{\*\mhtmltag64 <p>}{\*\htmltag64 <p>}\htmlrtf hidden\htmlrtf0 a\{b{\*\htmltag72 </p>}}`,
      { html: '<p>a{b</p>' },
    ],
    [
      String.raw`{\rtf1\ansicpg1251{\*\x no}\'e0\par\par\par\par\u8364?\u-10179?\u-8704\'3f}`,
      { text: 'а\n\n€😀' },
    ],
    [String.raw`{\rtf1{\fonttbl{\f0 Arial;}}}`, null],
    [
      String.raw`{\rtf1\ansicpg932 \'93\'fa\'96{\b {\'7b}}\'83e {\uc2\u26412\'96\'7b}\u33521 \'89p}`,
      { text: '日本テ 本英p' },
    ],
    [
      String.raw`{\rtf1\ansicpg1252{\fonttbl{\f0\fcharset0 Arial;}{\f1\fcharset204 Arial;}{\f2\fcharset134 SimSun;}}\f0 \'fc{\f1 \'ff}\'fc\f2 \'d6\'d0}`,
      { text: 'üяü中' },
    ],
    [
      '{\\rtf1 I\\rquote m \\endash  Dr.\\~No, co\\-op\\par\r\nNa\r\nme\\cell 5\\cell\\row end}',
      { text: 'I’m – Dr.\u00a0No, coop\nName\t5\t\nend' },
    ],
  ]
  for (const [rtf, body] of cases) assert.deepEqual(extractBodyFromRtf(storedRtf(rtf)), body)
})

test('a mail or an object within a container takes no file along, and keeps the container within reach', () => {
  const within = (method: number, content: string) => ({
    content,
    properties: { 14081: { object: Buffer.alloc(33) }, 14085: method },
  })
  const bytes = winmail({}, [{ name: 'a.pdf', content: 'A' }, within(5, ''), within(6, 'x')])
  const { attachments, truncated } = parseTNEF(bytes)!
  assert.deepEqual([attachments.map(file => file.filename), truncated], [['a.pdf'], true])
})

test('files get safe names and a type that their extension agrees with', () => {
  const { attachments } = parseTNEF(
    winmail({}, [
      { name: 'A~1.EXE', content: 'x', properties: { 14087: '../../a.exe', 14094: 'image/png' } },
      { name: 'linked.doc', content: 'x', properties: { 14085: 2 } },
      { content: 'x' },
      { name: 'b.jpg', content: 'x', properties: { 14094: 'image/png', 14098: '<b@x>' } },
    ]),
  )!
  assert.doesNotMatch(attachments[0]!.filename, /\//)
  assert.deepEqual(
    attachments.map(file => file.contentType),
    ['application/octet-stream', 'application/octet-stream', 'image/jpeg'],
  )
  assert.deepEqual([attachments[1]!.filename, attachments[2]!.cid], ['attachment_3.bin', 'b@x'])
  const japanese = winmail({}, [{ name: Buffer.from('93fa967b2e706466', 'hex'), content: 'x' }], 932)
  assert.equal(parseTNEF(japanese)?.attachments[0]?.filename, '日本.pdf')
  const many = parseTNEF(
    winmail(
      {},
      Array.from({ length: 201 }, () => ({ content: 'x' })),
    ),
  )!
  assert.deepEqual([many.attachments.length, many.truncated], [200, true])
})

const meeting = {
  26: 'IPM.Schedule.Meeting.Request',
  // A time of every request, whose name is the id of the class.
  65562: new Date(),
  65539: Buffer.concat([Buffer.alloc(36), word32(26), Buffer.from('vCal-Uid\x01\0\0\0abc\r\nATTACH:x\0')]),
  55: `a;b ${'ä'.repeat(40)}`,
  98829: new Date('2025-03-01T09:15:00Z'),
  4115: Buffer.from('<p>The real body</p>'),
}
const container = winmail(meeting, [{ name: 'a.txt', content: 'A' }])

test('a meeting is known by the class that the container itself names', () => {
  const { 0x1a: _, ...properties } = meeting
  const bytes = winmail(properties)
  for (const [name, method] of [
    ['IPM.Microsoft Schedule.MtgReq', 'REQUEST'],
    ['IPM.Microsoft Schedule.MtgCncl', 'CANCEL'],
    ['IPM.Microsoft Schedule.MtgRespP', 'REPLY'],
    ['IPM.Microsoft Mail.Note', undefined],
  ] as const) {
    const named = [bytes.subarray(0, 6), record(1, 0x8008, Buffer.from(`${name}\0`)), bytes.subarray(6)]
    assert.equal(parseTNEF(Buffer.concat(named))?.meeting?.method, method)
  }
})

test('a changed date of a series, and whole days, keep their version and their day', () => {
  const named = (name: number) => 0x10000 + name
  const id = (date: string) =>
    Buffer.from(`040000008200e00074c5b7101a82e008${date}${'00'.repeat(16)}04000000aabbccdd`, 'hex')
  const series = id('00000000')
  const linesOf = (properties: Parameters<typeof winmail>[0]) => {
    const invitation = parseTNEF(winmail({ 26: 'IPM.Schedule.Meeting.Request', ...properties }))!.meeting!
    return buildIcsFromMeeting(invitation)!.replaceAll('\r\n ', '').split('\r\n').slice(5, -3)
  }
  const changed = {
    [named(0x0003)]: id('07ea0815'),
    [named(0x001a)]: new Date('2026-08-01T10:00:00Z'),
    [named(0x8201)]: 2,
    [named(0x820d)]: new Date('2026-08-21T16:00:00Z'),
  }
  assert.deepEqual(linesOf(changed), [
    `UID:${series.toString('hex').toUpperCase()}`,
    'DTSTART:20260821T160000Z',
    'DTSTAMP:20260801T100000Z',
    'SEQUENCE:2',
    'RECURRENCE-ID;VALUE=DATE:20260821',
  ])
  const replaced = { ...changed, [named(0x8228)]: new Date('2026-08-21T14:00:00Z') }
  assert.equal(linesOf(replaced).at(-1), 'RECURRENCE-ID:20260821T140000Z')

  for (const midnight of ['2026-08-14T12:00Z', '2026-08-14T22:00Z', '2026-08-15T07:00Z']) {
    const [start, end] = [new Date(midnight), new Date(Date.parse(midnight) + 86_400_000)]
    const wholeDay = {
      [named(0x0003)]: series,
      [named(0x8215)]: 1,
      [named(0x820d)]: start,
      [named(0x820e)]: end,
    }
    assert.deepEqual(linesOf(wholeDay).slice(1), ['DTSTART;VALUE=DATE:20260815', 'DTEND;VALUE=DATE:20260816'])
  }
})

test('a container that is cut or damaged anywhere gives what is left, without an error', context => {
  const logged = context.mock.method(console, 'error')
  for (let index = 0; index < container.length; index++) {
    parseTNEF(container.subarray(0, index))
    parseTNEF(Buffer.from(container).fill(0xff, index, index + 1))
  }
  assert.equal(logged.mock.callCount(), 0)
  assert.equal(parseTNEF(container.subarray(0, -3))?.attachments[0]?.filename, 'a.txt')
})

test('the container gives way to an invitation and its files; its body replaces only a stub', async () => {
  const expand = async (html: string) => {
    const parts = [
      textPart(html, 'html'),
      filePart('winmail.dat', 'application/ms-tnef', container),
      filePart('b.pdf', 'a/b', 'B'),
    ]
    const parsed = await parseWithSimpleParser(multipart('mixed', parts))
    return { parsed, ...applyTNEFToParsed(parsed, { html: parsed.html, hasMimeHtml: true }) }
  }
  const { parsed, html } = await expand(`<style>${'x'.repeat(99)}</style>&nbsp;${'x'.repeat(31)}`)
  assert.equal(html, '<p>The real body</p>')
  assert.equal((await expand('x'.repeat(32))).applied, false)
  applyTNEFToParsed(parsed)
  assert.deepEqual(
    parsed.attachments.map(part => part.filename),
    ['b.pdf', 'invite.ics', 'a.txt'],
  )

  const lines = String(parsed.attachments[1]!.content).split('\r\n')
  assert.deepEqual(lines.slice(3, 9), [
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    'UID:abc ATTACH:x',
    'DTSTART:20250301T091500Z',
    `SUMMARY:a\\;b ${'ä'.repeat(31)}`,
    ` ${'ä'.repeat(9)}`,
  ])
})

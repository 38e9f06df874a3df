/*
 * Checks the text helpers for mail bodies in two ways: against plain regular expressions on
 * generated input, and against fixed examples for pictures, links and quoted history. One test
 * feeds long repetitive input to the scanners and their callers under a shared time limit. The
 * tests keep no common state, so each can run alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { firstMailAddress } from '#main/foundation/addresses/firstMailAddress.ts'
import { estimateInlineImageBytes, extractInlineImages, stripDanglingCidImages } from './inlineImages.ts'
import {
  firstAddressLikeToken,
  firstAngleBracketContent,
  replaceElements,
  replaceQuotedStrings,
  replaceUpToLastGt,
} from './LinearScan.ts'
import { mailBodyLinkTargets } from './MailBodyLinks.ts'
import { stripHistoryFromText } from './mailHistory.ts'

test('the scanners give the results of the expressions they stand for', () => {
  const pieces = [
    '<',
    '>',
    '<!--',
    '-->',
    '<style a>',
    '</STYLE >',
    '<styles>',
    '"',
    '\\',
    '\n',
    '@',
    '.',
    'ab',
    'c1',
    ' ',
  ]
  // A fixed seed gives the same 5000 texts in every run, so a failure can be repeated. The
  // products stay below 2^53 and are therefore exact. The first value is 48271, and 48271 % 14 =
  // 13 pieces.
  let seed = 1
  const random = () => (seed = (seed * 48271) % 2147483647)
  for (let round = 0; round < 5000; round++) {
    const text = Array.from({ length: random() % 14 }, () => pieces[random() % pieces.length]).join('')
    assert.equal(
      replaceElements(text, ['style'], '#'),
      text.replace(/<(style)\b[^>]*>.*?<\/\1\s*>/gis, '#'),
      text,
    )
    // A bare line break may stand inside the quotes, but "." does not match one, so a backslash
    // right before a line break spoils the string.
    assert.equal(
      replaceQuotedStrings(text, () => '#'),
      text.replace(/"(?:[^"\\]|\\.)*"/g, '#'),
      text,
    )
    assert.equal(firstAngleBracketContent(text), /<([^>]+)>/.exec(text)?.[1] ?? null, text)
    assert.equal(firstAddressLikeToken(text), /[^\s<>]+@[^\s<>]+/.exec(text)?.[0] ?? null, text)
    assert.equal(firstMailAddress(text), /[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/i.exec(text)?.[0] ?? null, text)
  }
})

test('text that is built to be slow is not', () => {
  const startedAt = process.cpuUsage()
  for (const unit of ['<', '\\"', '<style>', '<!--', 'a', 'a@', '<a href="', '<img "', '-', 'on am ']) {
    const text = unit.repeat(200_000)
    replaceUpToLastGt(text, /<[^>]*>/g, '')
    replaceElements(text, ['style'], '')
    // With the unit \" the quote put in front opens a string that no later quote closes, since
    // each is escaped.
    replaceQuotedStrings(`"${text}`, () => '')
    firstMailAddress(text)
    mailBodyLinkTargets(text)
    stripDanglingCidImages(`cid:${text}`, new Set())
    stripHistoryFromText(text)
  }
  // Microseconds of processor time, so 5 seconds for all units together; waiting for other
  // processes does not count.
  assert.ok(process.cpuUsage(startedAt).user < 5_000_000)
})

test('pasted pictures become parts, equal ones the same part; dangling ones are removed', () => {
  const picture = '<img alt="a > b" src="data:image/JPEG;base64,QUJD\nRA==">'
  const broken = '<img src="data:image/png;base64,QUJ">'
  const source = `${picture}${broken}${picture}<img src="cid:gone@x">`
  const { html, attachments } = extractInlineImages(source)
  assert.deepEqual(
    attachments.map(part => [part.filename, part.content]),
    [['inline-1.jpg', 'QUJDRA==']],
  )
  const { cid } = attachments[0]!
  assert.match(cid, /^[0-9a-f]{16}8@pendravell$/)
  const converted = `<img alt="a > b" src="cid:${cid}">`
  assert.equal(stripDanglingCidImages(html, new Set([cid])), converted + broken + converted)
  // "QUJDRA==" holds 4 bytes and the estimate counts both copies, 4 + 4 = 8, although they share
  // one attachment.
  assert.equal(estimateInlineImageBytes(source), 8)
  const escaped = '<img src="cid:My%20logo%40x">'
  // The set holds the decoded id in small letters, so the reference must be decoded and lowercased
  // before the lookup, while the tag itself stays as written.
  assert.equal(stripDanglingCidImages(escaped, new Set(['my logo@x'])), escaped)
})

test('link targets are decoded and listed once', () => {
  const body = `<a href="https://a.test/?x=1&amp;y">1</a><A HREF='ftp://b'>2</A><area href=mailto:c@d><a href="https://a.test/?x=1&y">`
  // `&amp;y` and `&y` decode to the same address, which is why it appears once.
  assert.deepEqual(mailBodyLinkTargets(body), ['https://a.test/?x=1&y', 'mailto:c@d'])
})

test('quoted history is cut, and a forwarded message stays', () => {
  const cases: [history: string, cutInReply: boolean, cutInForward: boolean][] = [
    ['On 3 March 2024, Bob wrote:\n> old', true, false],
    ['On 3 March 2024, Bob wrote\n> old', true, true],
    ['Am 03.03.2024 um 10:00 schrieb Bob <b@x.de>:', true, false],
    ['在 2024年3月3日，Bob 写道：', true, false],
    ['-----Original Message-----\nold', true, false],
    ['From: Bob Smith\nSent: Monday', true, false],
    ['> a\n> b\n> c', true, false],
    ['-- \nSignature', true, false],
    ['---------- Forwarded message ---------\nFrom: Bob', false, false],
    ['Début du message réexpédié\u00A0:\n\nDe: bob@x.fr\nObjet: Salut', false, false],
    ['Am 03.03.2024 um 10:00:', false, false],
    ['As Bob wrote:\n> a\n> b\n\n> c', false, false],
    ['From: Bob Smith\n\nSent: Monday', false, false],
  ]
  for (const [history, ...expected] of cases) {
    // The first subject counts as a reply despite its inner "Fwd:", the second as a forward behind
    // a list tag and with a counter. A cut leaves exactly "My answer", the line break folded to a
    // blank.
    const cut = ['Re: Fwd: x', '[list] WG[2]: x'].map(
      subject => stripHistoryFromText(`My\r\nanswer\n\n${history}`, { subject }) === 'My answer',
    )
    assert.deepEqual(cut, expected, history)
  }
})

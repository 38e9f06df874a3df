/*
 * Pins the exact text that mailBodySearchText gives for a table of bodies, then bounds its running
 * time on one fragment repeated many times. Both tests go through that single function, so its
 * helpers are checked only by their joint effect.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PGP_FAILED_NOTICE_BODY } from '../shared/encryptedNotices.ts'
import { mailBodySearchText } from './mailSearchText.ts'

const armour = (kind: string, content: string) =>
  `-----BEGIN PGP ${kind}-----\n${content}\n-----END PGP ${kind}-----\n`

test('the text of a body', () => {
  // Tags are removed before entities are decoded, and decoding happens once: `&amp;lt;` ends as
  // the text `&lt;`, not as "<". An opening without its end cuts nothing, so the words behind it
  // stay searchable.
  const cases: [body: unknown, text: string][] = [
    [null, ''],
    [' ', ''],
    ['__ZV_METADATA__', ''],
    [` ${PGP_FAILED_NOTICE_BODY}\n`, ''],
    ['<p>Hello</p><p>World</p>', 'Hello\n\nWorld'],
    ['a<br>b<BR/>c', 'a\nb\nc'],
    ['<head><title>T</title></head><style>p{color:red}</style >Text<!-- no <b> -->', 'Text'],
    ['<header>Title</header>', 'Title'],
    ['<td>Wel<b>come</b>,<td><span lang="en">B</span>ob', 'Welcome, Bob'],
    ["<img src=x alt='Company logo'>Hi<img src=y>", 'Company logo Hi'],
    ['<img alt="a > b"> <img alt=Logo> <img alt="never closed>', 'a > b Logo "never'],
    ["<img src=x title=Bob's>it's <b>here</b>", "it's here"],
    ['Fish&shy;ing a&#8203;b x &amp;lt; y&nbsp;z', 'Fishing a b x &lt; y z'],
    ['3 < 4', '3 < 4'],
    ['<!-- never closed', '<!-- never closed'],
    ['<style>never closed<style>again', 'never closed again'],
    ['1\r\n\r\n\r\n\r\n\r\n2', '1\n\n2'],
    [armour('MESSAGE', 'hQEMA'), ''],
    [
      `-----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA512\n\nSee you\n${armour('SIGNATURE', 'iQIz')}`,
      'See you',
    ],
  ]
  for (const [body, text] of cases) assert.equal(mailBodySearchText(body), text, String(body))
})

test('no body takes longer than its length deserves', () => {
  const pieces = [
    '<img alt=',
    '<img ',
    '<style>',
    '<br',
    '<!--',
    '</p ',
    '<a ',
    '<b ',
    '-----BEGIN PGP MESSAGE-----',
    '  ',
  ]
  for (const piece of pieces) {
    const startedAt = performance.now()
    // A search that began anew at each piece and ran to the end would pass about 50,000² / 2 =
    // 1.25 billion pieces.
    mailBodySearchText(piece.repeat(50_000))
    const ms = performance.now() - startedAt
    assert.ok(ms < 3000, `${piece}: ${ms} ms`)
  }
})

/*
 * Checks the translation between tag names and IMAP keywords in both directions, and which
 * keywords may become tags at all. The expected keywords are written out, since other mail
 * programs must read them too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { classifyServerKeyword, decodeTagKeyword, encodeTagKeyword } from './TagKeywordCodec.ts'

test('a name travels as a keyword that reads back as the name', () => {
  // Each UTF-8 byte outside the plain set becomes "=" and two hex digits, so "ü" gives =c3=bc. "J"
  // is escaped only before "unk".
  const keywords = {
    Büro: 'B=c3=bcro',
    'Rückfrage Kunde': 'R=c3=bcckfrage=20Kunde',
    $Money: '=24Money',
    NotJunk: 'Not=4aunk',
    'a=b': 'a=3db',
    '50%': '50=25',
    日本: '=e6=97=a5=e6=9c=ac',
  }
  for (const [name, keyword] of Object.entries(keywords)) {
    assert.equal(encodeTagKeyword(name), keyword)
    assert.deepEqual(decodeTagKeyword(keyword), { kind: 'name', name })
  }
})

test('the search for a free keyword avoids system keywords, and ends', () => {
  assert.equal(encodeTagKeyword('Forwarded'), 'Forwarded_1')
  assert.equal(encodeTagKeyword('a'.repeat(50)), 'a'.repeat(50))
  const hashed = /^&x-moz-[0-9a-f]{32}$/
  // With the 49-character key taken, "_1" would make 51, over the limit of 50, so the search turns
  // to the hash.
  assert.match(
    encodeTagKeyword('a'.repeat(49), key => key.length === 49),
    hashed,
  )
  assert.match(encodeTagKeyword('x-me-annot-1'), hashed)
})

test('reads the keywords of other programs', () => {
  const names = {
    $Arbeit: 'Arbeit',
    'R&APw-ckfrage_Kunde': 'Rückfrage Kunde',
    $to_do: 'to_do',
    'Tom&-Jerry': 'Tom&Jerry',
    '$Tom&Jerry': 'Tom&Jerry',
    $label6: 'label6',
  }
  for (const [keyword, name] of Object.entries(names))
    assert.deepEqual(decodeTagKeyword(keyword), { kind: 'name', name })
  // In order: base64 that lost its capitals, a "&" never closed, invalid UTF-8, a control
  // character, a spare byte, and half a surrogate pair.
  for (const keyword of ['b&apw-ro', 'Tom&Jerry', '=ff', 'a=07', 'A&AA-', 'A&2AA-']) {
    assert.equal(decodeTagKeyword(keyword).kind, 'opaque', keyword)
  }
  assert.deepEqual(decodeTagKeyword('&X-MOZ-ABCDEF12'), { kind: 'opaque', hint: 'abcdef' })
  // "work" is second among the named labels, so it gets index 2 and the second colour.
  assert.deepEqual(decodeTagKeyword('$Labelwork'), { kind: 'thunderbird-default', index: 2, color: 'ff9900' })
})

test('system keywords are never tags; the dollar sign decides for some', () => {
  for (const keyword of ['\\Seen', 'Junk', '$MDNSent', '$todo', '$X-ME-ANNOT-2', 'a b', '']) {
    assert.equal(classifyServerKeyword(keyword), 'system', keyword)
  }
  for (const keyword of ['$label1', 'todo', 'Important'])
    assert.equal(classifyServerKeyword(keyword), 'candidate')
})

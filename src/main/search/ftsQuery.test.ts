/*
 * Checks how typed search text is split into phrases and words, and which FTS5 query comes of it.
 * Phrases come before words, whatever the order typed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchAll, parseSearchTerms, splitSearchTerms } from './ftsQuery.ts'

test('phrases stand in double quotes', () => {
  assert.deepEqual(parseSearchTerms('foo "bar baz" "" qux "x'), {
    phrases: ['bar baz'],
    words: ['foo', 'qux', 'x'],
  })
})

test('what the index is asked for, and what only the text itself can answer', () => {
  // "før" gets no star, because a respelling under four characters would begin too many words;
  // "mueller" is long enough. A repeated literal term is kept once.
  const cases: [input: string, ftsQuery: string, literalTerms: string[]][] = [
    [' *** ', '', []],
    ['zen bar', '"zen"* "bar"*', []],
    ['for', '("for"* OR "før")', []],
    ['Müller', '("Müller"* OR "mueller"*)', []],
    ['"Straße 5" paper', '("Straße 5" OR "strasse 5") AND "paper"*', []],
    ['paper "new tune" 会議 会議', '"new tune" "paper"*', ['会議']],
  ]
  for (const [input, ftsQuery, literalTerms] of cases) {
    const { indexed, literal } = splitSearchTerms(input)
    assert.deepEqual([matchAll(indexed), literal], [ftsQuery, literalTerms], input)
  }
})

test('a quote inside a Hebrew word is a part of it', () => {
  const { indexed } = splitSearchTerms('דו"ח "רו"ח כהן"')
  // FTS5 writes a quote inside a string as two.
  assert.deepEqual(
    indexed.map(([phrase]) => phrase),
    ['"רו""ח כהן"', '"דו""ח"*'],
  )
})

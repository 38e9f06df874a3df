import assert from 'node:assert/strict'
import { test } from 'node:test'
import { boundedNumber, parseSearchTerms, rankingColumn, splitFtsQuery } from './ftsQuery.ts'

test('phrases stand in double quotes', () => {
  assert.deepEqual(parseSearchTerms('foo "bar baz" "" qux "x'), {
    phrases: ['bar baz'],
    words: ['foo', 'qux', 'x'],
  })
})

test('what the index is asked for, and what only the text itself can answer', () => {
  const cases: [input: string, ftsQuery: string, literalTerms: string[]][] = [
    [' *** ', '', []],
    ['foo bar', '"foo"* "bar"*', []],
    ['Müller', '("Müller"* OR "mueller"*)', []],
    ['"Straße 5" report', '("Straße 5" OR "strasse 5") AND "report"*', []],
    ['דו"ח מע"מ "רו"ח כהן"', '"רו""ח כהן" "דו""ח"* "מע""מ"*', []],
    ['report "annual plan" 会議 会議', '"annual plan" "report"*', ['会議']],
  ]
  for (const [input, ftsQuery, literalTerms] of cases) {
    assert.deepEqual(splitFtsQuery(input), { ftsQuery, literalTerms }, input)
  }
})

test('nothing else than a known column and a bounded number gets into the order', () => {
  assert.equal(rankingColumn('date'), 'date')
  assert.equal(rankingColumn(undefined), null)
  assert.throws(() => rankingColumn('subject'), /Invalid FTS ranking column: subject/)
  assert.deepEqual(
    [5, -1, undefined, 'none', '0.5'].map(value => boundedNumber(value, 0.3, 0, 1)),
    [1, 0, 0.3, 0.3, 0.5],
  )
})

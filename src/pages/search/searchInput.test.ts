/*
 * Checks the language of the search field in both directions, from typed text to criteria and
 * back, along with the problems it reports. It calls the two functions directly and needs no app.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SearchCriteria } from '#main/search/query/channels.ts'
import { formatSearchInput, parseSearchInput } from './searchInput.ts'

/**
 * "before:" does not include its own day, so "-before:2026-01-01" leaves out the days up to
 * 2025-12-31.
 */
const withoutDaysUpTo = (value: string): SearchCriteria => ({ exclude: [{ field: 'dateTo', value }] })

const CASES: [string, SearchCriteria][] = [
  ['lease "east stair" e-mail - 10:30', { text: 'lease "east stair" e-mail - 10:30' }],
  ['From:"Ingrid S" is:unread has:PDF to:', { fromEmail: 'Ingrid S', isUnread: true, attachmentType: 'pdf' }],
  ['after:1.2.2026 larger:1,5MB "from:x"', { text: '"from:x"', dateFrom: '2026-02-01', largerThan: '1.5mb' }],
  ['before:2026-03-01 -before:2026-01-01', { dateTo: '2026-02-28', ...withoutDaysUpTo('2025-12-31') }],
  [
    'דו"ח מע"מ "רו"ח כהן" subject:"דו"ח שנתי" from:עו"ד',
    { text: 'דו"ח מע"מ "רו"ח כהן"', subject: 'דו"ח שנתי', fromEmail: 'עו"ד' },
  ],
  [
    '-draft -"old plan" -in:spam -has:note',
    {
      exclude: [
        { field: 'text', value: 'draft' },
        { field: 'text', value: '"old plan"' },
        { field: 'folderName', value: 'spam' },
        { field: 'hasNote' },
      ],
    },
  ],
]

test('operators and minus signs become criteria, and these become the same search again', () => {
  for (const [input, criteria] of CASES) {
    assert.deepEqual(parseSearchInput(input).criteria, criteria, input)
    // Compares criteria and not texts, because the writing may change on the way: "after:1.2.2026"
    // comes back as "after:2026-02-01".
    assert.deepEqual(parseSearchInput(formatSearchInput(criteria)).criteria, criteria, input)
  }
})

// "before:2015" becomes 2015-01-01 and then the day before, 2014-12-31. The leap year 2016 gives
// February its 29th, and a month 13 yields no criteria.
test('a month or a year counts from its first day, or up to the last before it', () => {
  const cases: [input: string, criteria: SearchCriteria][] = [
    ['after:2014 before:2015', { dateFrom: '2014-01-01', dateTo: '2014-12-31' }],
    ['after:2016-02 before:2016-03', { dateFrom: '2016-02-01', dateTo: '2016-02-29' }],
    ['after:6.2014 before:2014/7', { dateFrom: '2014-06-01', dateTo: '2014-06-30' }],
    ['after:2014-13', {}],
  ]
  for (const [input, criteria] of cases) assert.deepEqual(parseSearchInput(input).criteria, criteria, input)
})

test('a date or size that cannot be read, or a second value, is reported and left out', () => {
  // A size needs its unit, so "larger:5" is left out while "a" is still searched for.
  assert.deepEqual(parseSearchInput('a larger:5'), {
    criteria: { text: 'a' },
    problem: { kind: 'size', token: 'larger:5' },
  })
  assert.equal(parseSearchInput('before:2026-02-31').problem?.kind, 'date')
  // The first value stays, and the second is the one reported.
  assert.equal(parseSearchInput('from:ann from:bo').problem?.token, 'from:bo')
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildSearchHighlightRegex, fromFirstMatch, type HighlightCriteria } from './searchHighlight.ts'

test('marks what the search found', () => {
  const cases: [criteria: HighlightCriteria, text: string, marked: string[]][] = [
    [
      { text: '"annual report" draft' },
      'Draft of the annual report, annual plan',
      ['Draft', 'annual report', 'annual'],
    ],
    [{ text: 'Straße' }, 'Hauptstraße or strasse', ['straße', 'strasse']],
    [{ text: 'yilmaz' }, 'Yılmaz, YILMAZ', ['Yılmaz', 'YILMAZ']],
    [{ text: 'a+b' }, 'a+b is no aab', ['a+b']],
    [{ subject: 'x' }, 'x-axis', ['x', 'x']],
    [{ subject: 'plan', subjectOnly: true, fromEmail: 'ann@' }, 'Plan by ann@example.com', ['Plan']],
    [{ fromEmail: '"ann"' }, 'Ann', ['Ann']],
    [{ text: `plan ${'zi'.repeat(30_000)}` }, 'A plan', ['plan']],
  ]
  for (const [criteria, text, marked] of cases) {
    assert.deepEqual(text.match(buildSearchHighlightRegex(criteria)!), marked, text)
  }
})

test('has no pattern when there is nothing to mark', () => {
  for (const criteria of [null, {}, { subjectOnly: true }, { text: ' "" * ' }]) {
    assert.equal(buildSearchHighlightRegex(criteria), null)
  }
})

test('a preview begins shortly before its first match', () => {
  const text = 'Thank you for your letter of last week about the lease of the workshop'
  assert.equal(fromFirstMatch(text, /(lease)/gi), '…week about the lease of the workshop')
  for (const pattern of [/(you)/gi, /(zebra)/gi, null]) assert.equal(fromFirstMatch(text, pattern), text)
})

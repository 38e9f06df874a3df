import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildSearchHighlightRegex, type HighlightCriteria } from './searchHighlight.ts'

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

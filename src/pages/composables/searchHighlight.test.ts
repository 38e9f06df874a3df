/*
 * Checks the pattern built from search criteria by the strings it marks in sample texts, and that
 * empty criteria give null.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildSearchHighlightRegex, type HighlightCriteria } from './searchHighlight.ts'

test('marks what the search found', () => {
  // A lone "annual" is marked too, since a phrase also counts by its words. The subject "x" shows
  // that a whole value is kept however short, and the 60,000 characters of "zi" that long input is
  // cut before it becomes a pattern.
  const cases: [criteria: HighlightCriteria, text: string, marked: string[]][] = [
    [
      { text: '"annual report" draft' },
      'Draft of the annual report, annual plan',
      ['Draft', 'annual report', 'annual'],
    ],
    [{ text: 'Straße' }, 'Straßen or strasse, no Hauptstraße', ['Straße', 'strasse']],
    [{ text: 'straße', exactMatch: true }, 'Hauptstraße', ['straße']],
    [{ text: 'muller kueche lodz soeur' }, 'Küche, Müller, sœur, Łódź', ['Küche', 'Müller', 'sœur', 'Łódź']],
    [{ text: '税务报告 كتاب' }, 'الكِتاب 税务 报告', ['كِتاب', '税务 报告']],
    [{ text: 'yilmaz' }, 'Yılmaz, YILMAZ', ['Yılmaz', 'YILMAZ']],
    [{ text: 'a+b' }, 'a+b is no aab', ['a+b']],
    [{ subject: 'x' }, 'x-axis', ['x', 'x']],
    [{ subject: 'plan', subjectOnly: true, fromEmail: 'ann@' }, 'Plan by ann@example.com', ['Plan']],
    [{ fromEmail: '"ann"' }, 'Ann', ['Ann']],
    [{ text: `plan ${'zi'.repeat(30_000)}` }, 'A plan', ['plan']],
  ]
  for (const [criteria, text, marked] of cases) {
    // With the `g` flag, `match` returns whole matches in text order, without the capture group.
    assert.deepEqual(text.match(buildSearchHighlightRegex(criteria)!), marked, text)
  }
})

test('has no pattern when there is nothing to mark', () => {
  for (const criteria of [null, {}, { subjectOnly: true }, { text: ' "" * ' }]) {
    assert.equal(buildSearchHighlightRegex(criteria), null)
  }
})

/*
 * Checks that exclusions are cleaned and deduplicated before use, and which criteria count as
 * filters beyond text and place. Both run on plain objects, with no index or database.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ExclusionField, hasNonTextFilters, sanitizeExclusions } from './searchExclusions.ts'

test('only well-formed exclusions pass, each once and at most twenty', () => {
  const refused = [
    null,
    'fromEmail',
    { field: 'constructor', value: 'x' },
    { field: 'attachmentType', value: 'PDF' },
    { field: 'subject', value: ' ' },
    { field: 'tagName', value: 7 },
  ]
  // Three of these five survive: "Ann" is trimmed and "ann" folds to the same key, "toEmail" makes
  // a key of its own, and a flag loses its value, so both "isUnread" entries become one.
  const repeated = [
    { field: 'fromEmail', value: ' Ann ' },
    { field: 'fromEmail', value: 'ann' },
    { field: 'toEmail', value: 'ann' },
    { field: 'isUnread', value: 'yes' },
    { field: 'isUnread' },
  ]
  const words = Array.from({ length: 25 }, (_, at) => ({ field: 'text', value: `word${at}` }))
  // Refused entries use up no room: 3 survivors and 17 words reach the limit of 20.
  assert.deepEqual(sanitizeExclusions([...refused, ...repeated, ...words]), [
    { field: 'fromEmail', value: 'Ann' },
    { field: 'toEmail', value: 'ann' },
    { field: 'isUnread' },
    ...words.slice(0, 17),
  ])
  assert.deepEqual(sanitizeExclusions('from:ann'), [])
})

test('a filter by person, date or state asks for the newest mail, a place or a word for the best match', () => {
  const exclude = (field: ExclusionField) => ({ exclude: [{ field, value: 'ann' }] })
  for (const criteria of [
    { fromEmail: 'ann' },
    { contactEmail: 'a@b.c' },
    { isUnread: true },
    exclude('dateTo'),
  ])
    assert.ok(hasNonTextFilters(criteria), JSON.stringify(criteria))
  for (const criteria of [{ text: 'bill' }, { folderName: 'inbox' }, exclude('text'), exclude('accountName')])
    assert.ok(!hasNonTextFilters(criteria), JSON.stringify(criteria))
})

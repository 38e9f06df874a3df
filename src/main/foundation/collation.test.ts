/*
 * Checks the order that lists get from the collation helpers: by language, with numbers by value
 * and empty texts last. The last test cuts pages from a real in-memory SQLite table, so that the
 * key query, the sort and the row query work together.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { compareText, runCollatedPage, sortByText, textCollator } from './collation.ts'

const sorted = (texts: string[], locale?: string) => sortByText(texts, text => text, locale)

test('lists follow the language and compare numbers by value', () => {
  assert.deepEqual(sorted(['Datei 10', 'Zander', 'Ölmann', 'Datei 2', 'Muster', 'Müller'], 'de'), [
    'Datei 2',
    'Datei 10',
    'Müller',
    'Muster',
    'Ölmann',
    'Zander',
  ])
  assert.deepEqual(sorted(['Ö', 'Z', 'A'], 'sv'), ['A', 'Z', 'Ö'])
  // The malformed tag makes the `Intl.Collator` constructor throw, "xx" is well formed but falls
  // through to the second locale, and the empty ones are replaced beforehand. All end at English.
  for (const unusable of ['not a tag', 'xx', '', undefined]) {
    assert.deepEqual(sorted(['Z', 'Ö', 'A'], unusable), ['A', 'Ö', 'Z'])
  }
  // Compares by identity: a tag that fails is cached like any other.
  assert.equal(textCollator('not a tag'), textCollator('not a tag'))
})

test('empty texts come last and equal texts keep their order', () => {
  const items = [
    { id: 1, text: null },
    { id: 2, text: ' b ' },
    { id: 3, text: '' },
    { id: 4, text: 'a' },
    { id: 5, text: 'b' },
  ]
  // " b " is trimmed and so equals "b": 2 stays before 5.
  const ids = sortByText(items, item => item.text, 'en').map(item => item.id)
  assert.deepEqual(ids, [4, 2, 5, 1, 3])
  const collator = textCollator('en')
  assert.deepEqual([compareText(' ', null, collator), compareText('', 'a', collator)], [0, 1])
})

test('pages cut from the collated order neither repeat nor lose a row, in both directions', () => {
  const db = new Database(':memory:')
  db.exec('CREATE TABLE people (id INTEGER PRIMARY KEY, name TEXT, team INTEGER)')
  const insert = db.prepare('INSERT INTO people (name, team) VALUES (?, 1)')
  for (const name of ['b', 'a', 'b', null, 'b', 'Ä', 'b']) insert.run(name)
  // Pages share their statements, so a key statement left in raw mode would show in a later page.
  const statements = new Map<string, Database.Statement>()
  const prepare = (sql: string) => {
    const statement = statements.get(sql) ?? db.prepare(sql)
    statements.set(sql, statement)
    return statement
  }
  const page = (offset: number, limit: number, desc = false) =>
    runCollatedPage(prepare, textCollator('de'), {
      keySql: 'SELECT id, name FROM people WHERE team = :team',
      params: [{ team: 1 }],
      desc,
      offset,
      limit,
      rowSql: 'SELECT id, name FROM people WHERE id IN (SELECT value FROM json_each(?))',
    }).map(row => row.id)
  // The whole order is 2 (a), 6 (Ä), 1, 3, 5, 7 (all b), 4 (null); the first boundary falls
  // between equal texts.
  assert.deepEqual(
    [page(0, 3), page(3, 3), page(6, 3), page(9, 3), page(0, 0)],
    [[2, 6, 1], [3, 5, 7], [4], [], []],
  )
  // Only the texts turn round: the four b still ascend by id, and null stays last.
  assert.deepEqual(
    [page(0, 3, true), page(3, 4, true)],
    [
      [1, 3, 5],
      [7, 6, 2, 4],
    ],
  )
})

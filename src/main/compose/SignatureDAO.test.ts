/*
 * Checks the listing order of signatures against a database opened for the test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { findAll } from './SignatureDAO.ts'

test('signatures are listed by name, numbers by their value, nameless ones last', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  const insert = db.prepare('INSERT INTO signatures (name, content_html) VALUES (?, ?)')
  // Neither the order of insertion nor plain character order can pass: the latter puts 'Sig 10'
  // before 'Sig 2'.
  for (const name of ['Sig 10', '', 'b', 'Sig 2', 'A']) insert.run(name, '<p>Hello</p>')
  assert.deepEqual(
    findAll().map(signature => signature.name),
    ['A', 'b', 'Sig 2', 'Sig 10', ''],
  )
})

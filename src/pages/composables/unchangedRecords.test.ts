/*
 * Checks by identity, not only by content, which records and lists `keepUnchanged` carries over
 * from the known ones.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keepUnchanged } from './unchangedRecords.ts'

test('only a record that has changed is a new one', () => {
  const folder = (id: string, messages: number, flags: string[] = []) => ({
    id,
    messages,
    flags: new Set(flags),
  })
  const known = [folder('a', 1), folder('b', 2), folder('c', 3)]
  // The clone is equal but shares no object, so only returning the known list itself passes.
  assert.equal(keepUnchanged(known, structuredClone(known)), known)

  const fresh = [folder('a', 1), folder('b', 2, ['\\Noselect']), folder('c', 3), folder('d', 4)]
  const kept = keepUnchanged(known, fresh)
  assert.deepEqual(kept, fresh)
  // `includes` compares by identity: "b" differs just in its Set of flags, "d" is new.
  assert.deepEqual(
    kept.map(record => known.includes(record)),
    [true, false, true, false],
  )
  assert.deepEqual(keepUnchanged(known, known.toReversed()), known.toReversed())
})

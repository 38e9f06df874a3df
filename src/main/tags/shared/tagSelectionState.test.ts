/*
 * Checks that tag states count rows, even with a string pid and overlapping rows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { tagStatesByRows } from './tagSelectionState.ts'

test('a conversation carries a tag when any of its mails does', () => {
  const tagIdsOf = (pid: number) => ({ 1: [7, 8], 4: [7] })[pid] ?? []
  const states = (rows: unknown) => Object.fromEntries(tagStatesByRows([1, 2, 3, 4], tagIdsOf, rows))
  assert.deepEqual(
    states([
      [1, '2', 3],
      [4, 2],
    ]),
    { 7: 'on', 8: 'mixed' },
  )
  // Now each pid is a row: tag 7 has two of four.
  assert.deepEqual(states(undefined), { 7: 'mixed', 8: 'mixed' })
})

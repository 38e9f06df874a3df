/*
 * Checks how JSON text in database rows becomes values. `parseRow` changes a row in place and
 * leaves text it cannot parse, while the single-column readers return copies and fall back to an
 * empty list or record.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  parseRow,
  parseRowFlagsArray,
  parseRowJsonArray,
  parseRowJsonObject,
  parseRows,
} from './rowShaping.ts'

test('JSON columns arrive parsed, every other text stays as it is', () => {
  const row = {
    pid: 1,
    flags: '["seen","seen"]',
    mail_to: '[{"address":"a@b.c"}]',
    data: '{"from":"INBOX"}',
    settings_json: '{}',
    payload: '12',
    parents: '[broken',
    subject: '[1,2]',
    message_id: '[1]',
    pattern: '{}',
    mail_body: null,
  }
  // Strict equality on objects compares identity, so the same row must come back, not a copy.
  assert.equal(parseRow(row), row)
  assert.deepEqual(row, {
    pid: 1,
    flags: new Set(['seen']),
    mail_to: [{ address: 'a@b.c' }],
    data: { from: 'INBOX' },
    settings_json: {},
    payload: '12',
    parents: '[broken',
    subject: '[1,2]',
    message_id: '[1]',
    pattern: '{}',
    mail_body: null,
  })
  // An object in `flags` stays a plain object instead of becoming a Set, and a missing row passes
  // through.
  assert.deepEqual(parseRows([undefined, { flags: '{}' }]), [undefined, { flags: {} }])
})

test('the readers take a column in any form and hand out a copy', () => {
  const list = ['a', '\\Seen', 'a']
  for (const column of [list, JSON.stringify(list)]) {
    assert.deepEqual(parseRowJsonArray(column), list)
    // The second 'a' is dropped and first-seen order is kept.
    assert.deepEqual(parseRowFlagsArray(column), ['a', '\\Seen'])
    assert.notEqual(parseRowJsonArray(column), list)
  }
  const record = { a: 1 }
  assert.deepEqual([parseRowJsonObject(record), parseRowJsonObject('{"a":1}')], [record, record])
  assert.notEqual(parseRowJsonObject(record), record)
  // Valid JSON of the wrong shape counts as empty, just like broken text.
  for (const column of ['[1', null, 5, '[1]', list]) assert.deepEqual(parseRowJsonObject(column), {})
  for (const column of ['[1', null, 5, '{"a":1}', record]) assert.deepEqual(parseRowJsonArray(column), [])
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { OWED_ROWS } from './cryptoFollowUp.ts'

test('the pass finds what it owes without reading the other mails', t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  const plan = JSON.stringify(db.prepare(`EXPLAIN QUERY PLAN ${OWED_ROWS}`).all(0, '[]'))
  assert.match(plan, /idx_mails_crypto_content_pending.*idx_mails_smime_unchecked/)
  assert.doesNotMatch(plan, /SCAN (m|mails)\b/)
})

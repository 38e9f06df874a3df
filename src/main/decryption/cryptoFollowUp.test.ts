/*
 * Tests the follow-up pass from two sides: the query plan of `OWED_ROWS`, and the count of tries
 * that outlives an app killed while reading a mail, played through in child processes on one
 * profile folder.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { createTestProfile } from '#test/profile.ts'
import { OWED_ROWS } from './cryptoFollowUp.ts'

test('the pass finds what it owes without reading the other mails', t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  const plan = JSON.stringify(db.prepare(`EXPLAIN QUERY PLAN ${OWED_ROWS}`).all(0, '[]'))
  assert.match(plan, /idx_mails_crypto_content_pending.*idx_mails_smime_unchecked/)
  // SCAN would mean that the whole table is read, however few mails are owed.
  assert.doesNotMatch(plan, /SCAN (m|mails)\b/)
})

test('a mail that has ended the app twice stays closed until it is opened or a new key comes', async t => {
  const { folder, remove } = createTestProfile()
  t.after(remove)
  const script = fileURLToPath(import.meta.resolve('#test/processes/decryptingProcess.ts'))
  /** Returns what became of the two mails before the app ended, unless reading one of them has ended it. */
  async function start(next: 'open' | 'add a key', ending: 'quit' | 'be killed' = 'be killed') {
    const app = fork(script, [folder, next, ending])
    let found: unknown = null
    app.on('message', message => {
      found = message
    })
    const [code] = await once(app, 'exit')
    // Node reports a null exit code for a process that a signal ended.
    assert.equal(code, ending === 'quit' ? 0 : null)
    return found
  }
  // An orderly quit must not count as a try. If it did, the second killed start would reach the
  // limit of 2, and the third start would return statuses instead of null.
  await start('open', 'quit')
  assert.equal(await start('open'), null)
  assert.equal(await start('open'), null)
  const leftAlone = ['key-missing', 'pending']
  assert.deepEqual(await start('open'), leftAlone)
  assert.deepEqual(await start('add a key'), leftAlone)
})

/*
 * Tests the full-text indexes of mails and contacts against a real database: that triggers keep
 * them current, that gaps are found and refilled, that a failed rebuild does no harm, and that
 * ranking and size figures are right. The tests share one database and build on each other's rows,
 * so their order matters: a contact from the first is searched for later, and the token count at
 * the end includes mails left by earlier tests.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { after, before, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { readFtsIndexStats } from '#main/database/upkeep/ftsIndexStats.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import {
  createIndex,
  createTriggers,
  dropTriggers,
  initializeAllIndexes,
  needsRebuild,
} from './FTSService.ts'
import { buildBm25Weights, contactsFTSConfig, mailsFTSConfig } from './ftsIndexes.ts'
import { runPendingMailsFtsRebuild } from './mailsIndexRebuild.ts'

let database: TestDatabase
before(() => {
  database = openTestDatabase()
  db.exec(`INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@example.test')`)
})
after(() => database.close())

/**
 * The index name is put into the SQL as text, since a table name cannot be bound; the searched
 * word is bound.
 */
const find = (index: string, word: string) =>
  db.prepare(`SELECT rowid FROM ${index} WHERE ${index} MATCH ? ORDER BY rowid`).pluck().all(word)
const addMail = (pid: number, subject: string | null, from: string | null) =>
  db
    .prepare(
      'INSERT INTO mails (pid, mail_account_id, subject, mail_from, body_search_text) VALUES (?, 1, ?, ?, ?)',
    )
    .run(pid, subject, from, '')

test('the indexes follow every change of what they hold, and of nothing else', () => {
  // The senders include a list entry that is no object and, in the second mail, text that is no
  // JSON. Neither may make the insert fail.
  addMail(1, 'Grüße', '[{"name":"Ann","address":"ann@mail.example"}, "odd"]')
  addMail(2, null, 'no list')
  assert.deepEqual(
    [find('mails_fts', 'grusse'), find('mails_fts', 'grüße'), find('mails_fts', 'ann')],
    [[], [1], [1]],
  )

  // `total_changes()` also counts rows written by triggers. A difference of 1 is the mail row
  // alone, so the index was not touched, although `subject` was assigned its own value.
  const changes = () => db.prepare('SELECT total_changes()').pluck().get() as number
  const start = changes()
  db.exec(`UPDATE mails SET flags = '["seen"]', subject = subject WHERE pid = 1`)
  assert.equal(changes() - start, 1)
  db.exec(
    `UPDATE mails SET mail_from = '[{"name":"Ben"}]' WHERE pid = 1; UPDATE mails SET subject = 'Ann' WHERE pid = 2`,
  )
  assert.deepEqual([find('mails_fts', 'ann'), find('mails_fts', 'ben')], [[2], [1]])
  db.exec('DELETE FROM mails WHERE pid = 1')
  assert.deepEqual(find('mails_fts', 'ben'), [])

  db.exec(`
    INSERT INTO contacts (id, name) VALUES (7, 'Cem');
    INSERT INTO contact_emails (contact_id, email) VALUES (7, 'cem@work.example');
  `)
  assert.deepEqual(find('contacts_fts', 'work'), [7])
})

test('an index that misses rows is found out and filled', async () => {
  assert.deepEqual(
    [mailsFTSConfig, contactsFTSConfig].map(config => needsRebuild(db, config)),
    [false, false],
  )
  // Without the triggers the next mails do not reach the index, which is how it comes to miss
  // rows.
  dropTriggers(db, mailsFTSConfig)
  for (const pid of [5, 4000, 9000]) addMail(pid, `Number ${pid}`, null)
  // True means that the mails index still waits for its rebuild, which runs separately below.
  assert.equal(initializeAllIndexes(db), true)

  const progress: [done: number, total: number][] = []
  await runPendingMailsFtsRebuild(db, (...step) => progress.push(step))
  // Four mails: number 2 from the first test and the three added here.
  assert.deepEqual(progress.at(-1), [4, 4])
  assert.deepEqual(find('mails_fts', 'number'), [5, 4000, 9000])
  assert.equal(needsRebuild(db, mailsFTSConfig), false)
})

test('mails can be deleted while their index, for which the disk had no room, waits for its rebuild', async () => {
  dropTriggers(db, mailsFTSConfig)
  // Random text has hardly any words in common, so the index needs many pages of its own.
  for (let pid = 10_001; pid <= 10_500; pid++) addMail(pid, `Full ${randomBytes(1000).toString('hex')}`, null)
  // Leaves no free pages in the file that the rebuild could use in place of new ones.
  db.exec('VACUUM')
  initializeAllIndexes(db)
  const limit = db.pragma('max_page_count', { simple: true })
  // No lower limit than the pages that there are can be set.
  db.pragma('max_page_count = 1')
  await assert.rejects(
    runPendingMailsFtsRebuild(db, () => {}),
    { code: 'SQLITE_FULL' },
  )
  // Sets the indexes up once more after the failure, as a new start would. The page limit still
  // holds, so the deletion below has to manage without growing the file.
  initializeAllIndexes(db)
  db.exec('DELETE FROM mails WHERE pid BETWEEN 10001 AND 10499')

  db.pragma(`max_page_count = ${limit}`)
  await runPendingMailsFtsRebuild(db, () => {})
  // Deleted mails must not come back with the rebuild: of the 500, just the last is left.
  assert.deepEqual(find('mails_fts', 'full'), [10_500])
  db.exec('DELETE FROM mails WHERE pid = 10500')
  assert.deepEqual(find('mails_fts', 'full'), [])
})

test('an index of another definition is made again', () => {
  const config = { ...contactsFTSConfig, columns: contactsFTSConfig.columns.slice(0, 2) }
  createIndex(db, config)
  assert.deepEqual(find('contacts_fts', 'work'), [])
  // False, because the contacts index is already filled again when the call returns, as the next
  // line shows; no later rebuild is needed.
  assert.equal(initializeAllIndexes(db), false)
  assert.deepEqual(find('contacts_fts', 'work'), [7])
  createTriggers(db, contactsFTSConfig)
})

test('a hit in the name outweighs one in the company', () => {
  db.exec(`INSERT INTO contacts (id, name, company) VALUES (8, 'Dee', 'Ford'), (9, 'Ford', 'Dee & Sons')`)
  const ranked = db.prepare(`
    SELECT rowid FROM contacts_fts WHERE contacts_fts MATCH 'ford'
    ORDER BY bm25(contacts_fts, ${buildBm25Weights(contactsFTSConfig)})
  `)
  // `bm25` gives better matches lower values, so ascending order puts the best first: contact 9
  // has the word in its name, contact 8 in its company.
  assert.deepEqual(ranked.pluck().all(), [9, 8])
})

test('the size of an index, from its own account', () => {
  const insert = db.prepare('INSERT INTO mails (mail_account_id, subject) VALUES (1, ?)')
  db.transaction(() => {
    for (let number = 0; number < 5000; number++) insert.run(`word${number} other${number * 7}`)
  })()
  const stats = readFtsIndexStats(db, 'mails_fts')!
  // FTS5 keeps its own bookkeeping in rows 1 and 10 of the data table; index pages have higher
  // ids. Not all of those are leaves, so the count is an upper bound.
  const stored = db.prepare('SELECT COUNT(*) FROM mails_fts_data WHERE id > 10').pluck().get() as number
  assert.ok(stats.leafPages > 10 && stats.leafPages <= stored, `${stats.leafPages} of ${stored}`)
  // 5000 subjects of two words, one word from mail 2 and two from each of the three "Number"
  // mails. The sender text "no list" adds none.
  assert.equal(stats.tokens, 10_000 + 1 + 6)
  assert.equal(stats.pageSize, 4050)
  assert.equal(readFtsIndexStats(db, 'no_such_index'), null)
  // The name becomes part of the SQL text, so anything that is not a plain table name has to be
  // refused.
  assert.throws(() => readFtsIndexStats(db, 'mails_fts; DROP'), /Invalid FTS table name/)
})

/*
 * Both tests share one encrypted database that holds far more free pages than live ones, and they
 * depend on their order. The first has the VACUUM refused and checks that the rows are still
 * there; the second lets it run on that same bloated file, then writes through the worker pool and
 * reads back through the main connection.
 */
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { openConnection } from '../connection.ts'
import { dbAsync } from '../dbWorkerPool.ts'
import { getDatabaseEncryptionKey } from '../encryption/databaseKey.ts'
import { db } from '../sqliteDatabase.ts'
import { runMaintenanceVacuum } from './maintenance.ts'

let database: TestDatabase

before(() => {
  database = openTestDatabase({ encrypted: true })
  db.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)')
  const insert = db.prepare('INSERT INTO notes (text) VALUES (?)')
  db.transaction(() => {
    for (let id = 1; id <= 1000; id++) insert.run(`["${'x'.repeat(5000)}"]`)
  })()
  // Deleting only moves pages to the free list. Of some 5 MB, about 50 KB stays live.
  db.exec('DELETE FROM notes WHERE id > 10')
})

after(() => database.close())

test('a VACUUM that another reader forbids leaves everything as it was', () => {
  const reader = openConnection(join(database.folder, 'mails'), getDatabaseEncryptionKey())
  // In WAL mode a connection keeps its shared lock after the query has ended, until it closes.
  reader.prepare('SELECT 1 FROM notes').get()
  assert.throws(runMaintenanceVacuum, /Another connection holds the database file/)
  reader.close()
  assert.equal(db.prepare('SELECT count(*) AS count FROM notes').pluck().get(), 10)
})

test('a VACUUM gives free pages back, and the app goes on with the smaller file', async () => {
  const { beforeBytes, afterBytes } = runMaintenanceVacuum()
  assert.ok(afterBytes < beforeBytes / 2, `${beforeBytes} → ${afterBytes}`)
  assert.deepEqual(
    readdirSync(database.folder).filter(name => name.includes('rewritten')),
    [],
  )
  // The workers have connections of their own, which must reach the new file too. The id is 11, as
  // the highest one left is 10.
  await dbAsync.run(`INSERT INTO notes (text) VALUES ('["later"]')`)
  assert.deepEqual(db.prepare('SELECT id, text FROM notes WHERE id > 10').all(), [
    { id: 11, text: '["later"]' },
  ])
  assert.deepEqual(db.pragma('integrity_check'), [{ integrity_check: 'ok' }])
  // The journal mode is recorded in the file itself, so an exchanged file does not simply inherit
  // it.
  assert.equal(db.pragma('journal_mode', { simple: true }), 'wal')
})

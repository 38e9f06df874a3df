/*
 * Damages real database files on purpose, rescues them and checks what survives. Each test notes
 * the key and page numbers while the database is open, closes it, and only then writes into the
 * file, since the rescue expects that nothing has it open. Where the schema matters, `initDB` runs
 * before the comparison, because the rescue leaves triggers, views and search indexes to it.
 */
import assert from 'node:assert/strict'
import { closeSync, copyFileSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openTestDatabase } from '#test/database.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { openConnection, registerSqliteFunctions } from '../connection.ts'
import { getDatabasePath } from '../databaseFile.ts'
import { keyOfDatabaseFile } from '../encryption/databaseKey.ts'
import { closeDB, db, initDB } from '../sqliteDatabase.ts'
import { rescueDatabaseFile } from './rescue.ts'
import { isDatabaseFileDamaged, isDatabaseFileSound } from './soundFile.ts'

const MAILS = 200
const PAGE_BYTES = 4096
/** Of a table with rows of this length. */
const MAX_ROWS_OF_PAGE = 20

for (const encrypted of [true, false]) {
  test(`a bad block costs ${encrypted ? 'an encrypted' : 'a plain'} database no more than what lay in it`, async t => {
    const database = openTestDatabase({ encrypted })
    t.after(() => database.close())
    storeManyMails(MAILS)
    db.exec("INSERT INTO contacts (name) VALUES ('Ann')")
    const pageOf = db
      .prepare<[string], number>("SELECT max(pageno) FROM dbstat WHERE name = 'mails' AND pagetype = ?")
      .pluck()
    // A leaf page holds several rows, so up to 20 mails may go with it. An overflow page continues
    // one long row, so it costs a single mail.
    const [leaf, overflow] = [pageOf.get('leaf')!, pageOf.get('overflow')!]
    const key = keyOfDatabaseFile()
    closeDB()
    const damaged = join(database.folder, 'damaged')
    for (const [page, lostMails] of [
      [leaf, MAX_ROWS_OF_PAGE],
      [overflow, 1],
    ] as const) {
      copyFileSync(join(database.folder, 'mails'), damaged)
      const file = openSync(damaged, 'r+')
      // SQLite counts pages from 1: page 3 starts at byte 8192.
      writeSync(file, Buffer.alloc(PAGE_BYTES, 7), 0, PAGE_BYTES, (page - 1) * PAGE_BYTES)
      closeSync(file)
      assert.equal(await isDatabaseFileDamaged(damaged, key), true)
      assert.equal(await rescueDatabaseFile(damaged, key), true)
      assert.equal(await isDatabaseFileSound(damaged, key), true)
      const conn = openConnection(damaged, key)
      const [mails, contact] = conn
        .prepare('SELECT count(*), (SELECT name FROM contacts) FROM mails')
        .raw()
        .get() as [number, string]
      conn.close()
      // Fewer than 200 proves that the damage hit the mails. At least 180 must survive the lost
      // leaf, and exactly 199 the lost overflow page.
      assert.ok(mails < MAILS && mails >= MAILS - lostMails, `${mails} mails`)
      assert.equal(contact, 'Ann')
    }
  })
}

test('the schema of a rescued database is whole once it is open, also where whole tables are damaged', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  const schema = () => db.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY type, name').all()
  const before = schema()
  // Without its root page none of a table's rows can be reached, though its definition still
  // stands in the schema.
  const pages = db
    .prepare<[], number>(
      "SELECT rootpage FROM sqlite_schema WHERE name IN ('tags', 'begun_changes', 'contacts')",
    )
    .pluck()
    .all()
  const key = keyOfDatabaseFile()
  closeDB()
  const file = openSync(getDatabasePath(), 'r+')
  // A few changed bytes are enough, as an encrypted page no longer matches what was written.
  for (const page of pages) writeSync(file, 'damage', (page - 1) * PAGE_BYTES + 100)
  closeSync(file)
  assert.equal(await rescueDatabaseFile(getDatabasePath(), key), true)
  initDB()
  assert.deepEqual(schema(), before)
})

test('a database that has lost a part of its schema keeps its mails', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  storeManyMails(MAILS)
  // The last one tells of the newest tables and triggers.
  const page = db
    .prepare<[], number>("SELECT max(pageno) FROM dbstat WHERE name = 'sqlite_schema' AND pagetype = 'leaf'")
    .pluck()
    .get()!
  const key = keyOfDatabaseFile()
  closeDB()
  const file = openSync(getDatabasePath(), 'r+')
  writeSync(file, 'damage', (page - 1) * PAGE_BYTES + 100)
  closeSync(file)
  // The rescue keeps the schema entries read before the damage, and gives up if the table of mails
  // is not among them. `initDB` then adds what is missing.
  assert.equal(await rescueDatabaseFile(getDatabasePath(), key), true)
  initDB()
  assert.equal(db.prepare('SELECT count(*) FROM mails').pluck().get(), MAILS)
})

test('what a damaged database should never have taken does not keep the rescued one from opening', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  const key = keyOfDatabaseFile()
  closeDB()
  const path = getDatabasePath()
  const conn = openConnection(path, key)
  registerSqliteFunctions(conn)
  // Without this SQLite refuses direct writes to `sqlite_schema`.
  conn.unsafeMode()
  const setIndex = (sql: string) =>
    conn.exec(`PRAGMA writable_schema = ON;
      UPDATE sqlite_schema SET sql = ${sql} WHERE name = 'idx_contact_emails_email'; PRAGMA writable_schema = RESET`)
  // With `WHERE 0` the index covers no row, so it cannot object to the same address twice.
  setIndex("sql || ' WHERE 0'")
  // Ignoring the checks lets in a `type` that the table forbids.
  conn.exec(`PRAGMA ignore_check_constraints = ON;
    INSERT INTO contacts (id, name) VALUES (1, 'Ann'), (2, 'Ann');
    INSERT INTO contact_emails (contact_id, email) VALUES (1, 'ann@example.com'), (2, 'ann@example.com');
    INSERT INTO contact_emails (contact_id, email, type) VALUES (1, 'bad@example.com', 'othes')`)
  // The index gets its old definition back but still lacks the three rows, which the integrity
  // check reports as damage.
  setIndex("replace(sql, ' WHERE 0', '')")
  conn.close()
  assert.equal(await isDatabaseFileDamaged(path, key), true)

  const endEarly = () => {
    throw new Error('The app ends')
  }
  // `makeReady` runs before the copy takes the file's place, so a throw there leaves the damaged
  // original for the next attempt.
  await assert.rejects(rescueDatabaseFile(path, key, endEarly), /The app ends/)
  assert.equal(await isDatabaseFileDamaged(path, key), true)

  assert.equal(await rescueDatabaseFile(path, key), true)
  assert.equal(await isDatabaseFileSound(path, key), true)
  initDB()
  const emails = db.prepare('SELECT contact_id, email FROM contact_emails').raw().all()
  // With 3 as the last row id, each portion is ceil(4 / 1000) = 1 row. The first goes in, the
  // second breaks the unique index and the third the check; a broken constraint counts as an
  // unreadable row and does not end the rescue.
  assert.deepEqual(emails, [[1, 'ann@example.com']])
})

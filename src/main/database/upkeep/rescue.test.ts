import assert from 'node:assert/strict'
import { closeSync, copyFileSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openTestDatabase } from '#test/database.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { openConnection } from '../connection.ts'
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
    const [leaf, overflow] = [pageOf.get('leaf')!, pageOf.get('overflow')!]
    const key = keyOfDatabaseFile()
    closeDB()
    const damaged = join(database.folder, 'damaged')
    for (const [page, lostMails, lostTexts] of [
      [leaf, MAX_ROWS_OF_PAGE, MAX_ROWS_OF_PAGE],
      [overflow, 0, 1],
    ] as const) {
      copyFileSync(join(database.folder, 'mails'), damaged)
      const file = openSync(damaged, 'r+')
      writeSync(file, Buffer.alloc(PAGE_BYTES, 7), 0, PAGE_BYTES, (page - 1) * PAGE_BYTES)
      closeSync(file)
      assert.equal(await isDatabaseFileDamaged(damaged, key), true)
      assert.equal(await rescueDatabaseFile(damaged, key), true)
      assert.equal(await isDatabaseFileSound(damaged, key), true)
      const conn = openConnection(damaged, key)
      const [mails, texts, contact] = conn
        .prepare('SELECT count(*), count(mail_body), (SELECT name FROM contacts) FROM mails')
        .raw()
        .get() as [number, number, string]
      conn.close()
      assert.ok(mails < MAILS + 1 && mails >= MAILS - lostMails, `${mails} mails`)
      assert.ok(texts < MAILS && texts >= MAILS - lostTexts, `${texts} texts`)
      assert.equal(contact, 'Ann')
    }
  })
}

test('the schema of a rescued database is whole once it is open', async t => {
  const database = openTestDatabase({ encrypted: true })
  t.after(() => database.close())
  const schema = () => db.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY type, name').all()
  const before = schema()
  const key = keyOfDatabaseFile()
  closeDB()
  assert.equal(await rescueDatabaseFile(getDatabasePath(), key), true)
  initDB()
  assert.deepEqual(schema(), before)
})

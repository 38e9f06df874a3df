/*
 * Freezes a live encrypted database and checks what a copy holds, what writers and other programs
 * may do meanwhile, and what happens when the log cannot be emptied. All tests share one database
 * and build on each other's rows, so their order matters. The last one closes the app's own
 * connection and has to stay last.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { openConnection } from '../connection.ts'
import { dbAsync } from '../dbWorkerPool.ts'
import { getDatabaseEncryptionKey } from '../encryption/databaseKey.ts'
import { closeDB, db } from '../sqliteDatabase.ts'
import { type FrozenFile, withFrozenDatabaseFile } from './frozenFile.ts'

let database: TestDatabase

before(() => {
  database = openTestDatabase({ encrypted: true })
  db.exec('CREATE TABLE notes (text)')
})

after(() => database.close())

const addNote = (text: string) => dbAsync.run('INSERT INTO notes VALUES (?)', [text])

/**
 * Opening with 'w' empties the file first, so a second call compares only its own bytes. The
 * handle is closed even when the copy fails.
 */
async function bytesOf({ copyTo }: FrozenFile): Promise<Buffer> {
  const path = join(database.folder, 'bytes')
  const target = await open(path, 'w')
  await copyTo(target).finally(() => target.close())
  return readFile(path)
}

test('the file holds every commit and stays as it is while others write', async () => {
  await addNote('before')
  const copy = join(database.folder, 'copy')
  await withFrozenDatabaseFile(async file => {
    const { size, conn } = file
    const bytes = await bytesOf(file)
    assert.equal(bytes.length, size)
    await addNote('meanwhile')
    // Without the read transaction of the frozen file, this checkpoint could move 'meanwhile' from
    // the log into the database file, and the second copy would differ.
    await dbAsync.walCheckpointPassive()
    assert.ok((await bytesOf(file)).equals(bytes))
    assert.deepEqual(conn.prepare('SELECT text FROM notes').pluck().all(), ['before'])
    writeFileSync(copy, bytes)
  })
  // No log lies beside the copy, so 'before' must be in these bytes alone.
  const copied = openConnection(copy, getDatabaseEncryptionKey())
  assert.deepEqual(copied.pragma('integrity_check'), [{ integrity_check: 'ok' }])
  assert.deepEqual(copied.prepare('SELECT text FROM notes').pluck().all(), ['before'])
  copied.close()
  assert.equal(db.prepare('SELECT count(*) FROM notes').pluck().get(), 2)
})

test('another program that opens the database leaves the live log alone', async () => {
  await dbAsync.run('UPDATE notes SET text = text')
  await withFrozenDatabaseFile(bytesOf)
  const path = join(database.folder, 'mails')
  // With `-e` no script path stands in `process.argv`, so `slice(1)` gives the database path and
  // the key.
  const visitor = `
    import { openConnection } from '${new URL('../connection.ts', import.meta.url)}'
    const conn = openConnection(...process.argv.slice(1))
    conn.prepare('SELECT count(*) FROM notes').get()
    conn.close()`
  execFileSync(process.execPath, ['--input-type=module', '-e', visitor, path, getDatabaseEncryptionKey()!])
  // SQLite deletes the log when the last connection closes. The visitor would take itself for the
  // last one if this process had lost its locks while copying.
  assert.ok(existsSync(`${path}-wal`))
})

test('a reader that keeps the log from emptying makes the copy fail, and closing leaves the log', async () => {
  const reader = openConnection(join(database.folder, 'mails'), getDatabaseEncryptionKey())
  reader.exec('BEGIN')
  // BEGIN alone takes no snapshot; this first read does. 'later' then lies behind it in the log,
  // which cannot be emptied until the reader ends.
  reader.prepare('SELECT * FROM notes').all()
  await addNote('later')
  // Keeps a checkpoint on this connection from waiting long for the reader in each of the two
  // attempts.
  db.pragma('busy_timeout = 100')
  await assert.rejects(
    withFrozenDatabaseFile(async () => assert.fail(), { attempts: 2, delayMs: 1 }),
    { name: 'DatabaseFileBusyError' },
  )
  closeDB()
  assert.equal(db, null)
  reader.exec('COMMIT')
  // The COMMIT ended the old snapshot, so this read sees 'before', 'meanwhile' and 'later'.
  assert.equal(reader.prepare('SELECT count(*) FROM notes').pluck().get(), 3)
  reader.close()
})

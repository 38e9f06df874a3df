/*
 * Runs the lanes against a real database file in a test profile, with the main connection open
 * beside them. The tests share the `notes` table and depend on their order: the first fills ids 1
 * to 1001, later ones rename ids 1 and 2 or count what is there. Together they cover the answers,
 * the order of writes across threads, transactions, time-outs, the write-back of the log, and
 * lanes that end and start again.
 */
import assert from 'node:assert/strict'
import { statSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { createTestProfile, type TestProfile } from '#test/profile.ts'
import { dbAsync, holdWorkerWrites, initDBWorker, shutdownDBWorker } from './dbWorkerPool.ts'
import { restoreDatabaseKeyState, snapshotDatabaseKeyState } from './encryption/databaseKey.ts'
import { closeDB, db, initDB, provideSchemaSetUp } from './sqliteDatabase.ts'
import { endStartupDbWindow } from './startupWindow.ts'

let profile: TestProfile

before(() => {
  profile = createTestProfile()
  profile.settings.set('appSettings.hasCompletedFirstRun', true)
  provideSchemaSetUp(conn => {
    conn.exec('CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, text TEXT UNIQUE, raw BLOB)')
  })
  initDB()
  // A lane that starts while the window is open logs a warning with its stack, so the window ends
  // before the first task.
  endStartupDbWindow()
})

after(async () => {
  // The lanes end before the main connection closes, and the folder goes last, when nothing holds
  // its files any more.
  await shutdownDBWorker()
  closeDB()
  profile.remove()
})

test('each kind of task answers as the main connection would, rows as stored', async () => {
  const { changes, lastInsertRowid } = await dbAsync.run('INSERT INTO notes (text, raw) VALUES (?, ?)', [
    '["a"]',
    Buffer.from([1, 2]),
  ])
  assert.deepEqual([changes, lastInsertRowid], [1, 1])
  const inserted = await dbAsync.preparedBatch(
    'INSERT INTO notes (text) VALUES (@text)',
    Array.from({ length: 1000 }, (_, index) => [{ text: `Datei ${index}` }]),
  )
  assert.equal(inserted.length, 1000)
  // The strict comparison looks at prototypes too: a blob has to arrive as a plain Uint8Array, not
  // as a Buffer, and the JSON text unparsed.
  assert.deepEqual(await dbAsync.get('SELECT text, raw FROM notes WHERE id = @id', [{ id: 1 }]), {
    text: '["a"]',
    raw: new Uint8Array([1, 2]),
  })
  // One column with a blob, NULL, an empty blob and text: the first row does not tell what the
  // others hold.
  assert.deepEqual(await dbAsync.all(`SELECT column1 AS raw FROM (VALUES (x'01'), (NULL), (x''), ('a'))`), [
    { raw: new Uint8Array([1]) },
    { raw: null },
    { raw: new Uint8Array() },
    { raw: 'a' },
  ])
  assert.equal(await dbAsync.get('SELECT 1 FROM notes WHERE id = 0'), undefined)
  // Id 1 is the row with the blob, so "Datei 0" has id 2. Without a match, "all" gives an empty
  // list where "get" gives undefined.
  assert.deepEqual(await dbAsync.preparedBatch('SELECT text FROM notes WHERE id = ?', [[2], [0]], 'all'), [
    [{ text: 'Datei 0' }],
    [],
  ])
  // Numbers in the text count as numbers: positions 9 and 10 hold "Datei 9" and "Datei 10". Sorted
  // by characters, "Datei 10" and "Datei 100" would follow "Datei 1", and the page would show
  // "Datei 106" and "Datei 107".
  const page = await dbAsync.collatedPage(
    {
      keySql: 'SELECT id, text FROM notes WHERE raw IS NULL',
      rowSql: 'SELECT id, text FROM notes WHERE id IN (SELECT value FROM json_each(?))',
      params: [],
      locale: 'de',
      desc: false,
      offset: 9,
      limit: 2,
    },
    { lane: 'ui' },
  )
  assert.deepEqual(
    page.map(({ text }) => text),
    ['Datei 9', 'Datei 10'],
  )
})

test('a repeated question is answered anew after each commit, whoever made it', async () => {
  const sql = 'SELECT count(*) AS count FROM notes WHERE id <= ?'
  const count = async (last: number) => {
    const [row] = await dbAsync.all<{ count: number }>(sql, [last], { isRepeated: true })
    return row!.count
  }
  const before = await count(1e9)
  // The same SQL with another parameter in between: a kept answer must belong to its parameters as
  // well as to the statement.
  assert.deepEqual([await count(1), await count(1e9)], [1, before])
  db.prepare("INSERT INTO notes (text) VALUES ('from the main connection')").run()
  assert.equal(await count(1e9), before + 1)
  await dbAsync.run("INSERT INTO notes (text) VALUES ('from the write lane')")
  assert.equal(await count(1e9), before + 2)
})

test('a batch of many megabytes arrives whole and in its place', async () => {
  const texts = Array.from({ length: 300 }, (_, index) => `${index}`.padEnd(40_000, 'x'))
  // The four writes are handed over without waiting for one another, so only the lane keeps them
  // in order.
  const before = dbAsync.run('CREATE TABLE large (text TEXT)')
  // The function in the last row cannot be sent to a thread. The 300 good rows before it must not
  // be stored either.
  const unsendable = dbAsync.preparedBatch('INSERT INTO large VALUES (?)', [
    ...texts.map(text => [text]),
    [() => {}],
  ])
  const large = dbAsync.batch(
    texts.map(text => ({ sql: 'INSERT INTO large VALUES (@text)', params: [{ text }] })),
  )
  const after = dbAsync.run('DELETE FROM large WHERE rowid <= 100')
  await assert.rejects(unsendable, /could not be cloned/)
  await Promise.all([before, large, after])
  const stored = await dbAsync.all<{ text: string }>('SELECT text FROM large ORDER BY rowid')
  // 300 rows less the first 100 leave 200, beginning with text 100. A delete that came too early
  // would leave 300, and rows of the failed batch would add to the count.
  assert.ok(stored.length === 200 && stored.every(({ text }, index) => text === texts[index + 100]))

  // "ä" takes two bytes in UTF-8 but counts as one character in `length`, so a text cut or
  // measured by bytes would show.
  const [long, longer] = ['ä'.repeat(900_000), 'b'.repeat(2_000_000)]
  const sameTexts = 'SELECT ? = ? AS isSame, length(?) AS length'
  const [one, other] = await Promise.all([
    dbAsync.get(sameTexts, [long, long, longer]),
    dbAsync.batch([
      { sql: sameTexts, params: [longer, longer, long], method: 'get' },
      { sql: 'DELETE FROM large' },
    ]),
  ])
  assert.deepEqual(
    [one, other[0]],
    [
      { isSame: 1, length: 2_000_000 },
      { isSame: 1, length: 900_000 },
    ],
  )
})

test('a batch is all or nothing, and its reads see its writes', async () => {
  const [, row] = await dbAsync.batch<[unknown, { count: number }]>([
    { sql: `INSERT INTO notes (text) VALUES ('twin')` },
    { sql: `SELECT count(*) AS count FROM notes WHERE text = 'twin'`, method: 'get' },
  ])
  assert.deepEqual(row, { count: 1 })
  // The first insert succeeds and the second meets the "twin" committed above; the rollback must
  // take "alone" with it.
  await assert.rejects(
    dbAsync.batch([
      { sql: `INSERT INTO notes (text) VALUES ('alone')` },
      { sql: `INSERT INTO notes (text) VALUES ('twin')` },
    ]),
    /UNIQUE constraint failed/,
  )
  assert.equal(await dbAsync.get(`SELECT 1 FROM notes WHERE text = 'alone'`), undefined)
})

test('a batch that reads before it writes waits for the lock of the main connection', async () => {
  // SQLite does not wait for the write lock on behalf of a transaction that has already begun to
  // read: it fails at once as busy. The batch therefore has to take the lock before its first
  // SELECT.
  db.exec('BEGIN IMMEDIATE')
  const batch = dbAsync.batch([
    { sql: 'SELECT 1', method: 'get' },
    { sql: `UPDATE notes SET text = 'waited' WHERE id = 1` },
  ])
  // Time for the batch to reach the lock while it is still held.
  await new Promise(resolve => setTimeout(resolve, 200))
  db.exec('COMMIT')
  await batch
  assert.deepEqual(db.prepare('SELECT text FROM notes WHERE id = 1').get(), { text: 'waited' })
})

test('writes that waited for the main thread are not overtaken by a later one', async () => {
  const release = await holdWorkerWrites()
  const name = (text: string) => dbAsync.run('UPDATE notes SET text = ? WHERE id = 2', [text])
  const earlier = name('earlier')
  // This call runs in a microtask queued before those of the release. It must still find the hold
  // in place and line up behind "earlier"; if the release itself cleared the hold, it would go
  // straight to the lane and be overtaken by the older text.
  const later = Promise.resolve().then(() => name('later'))
  release()
  await Promise.all([earlier, later])
  assert.deepEqual(db.prepare('SELECT text FROM notes WHERE id = 2').get(), { text: 'later' })
})

test('a long background read delays neither the reads of a window nor writes', async () => {
  // Without options it takes the background read lane; the two tasks below use the UI read lane
  // and the write lane.
  const long = dbAsync.get(
    'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3e6) SELECT count(*) AS count FROM n',
  )
  let isLongDone = false
  void long.then(() => {
    isLongDone = true
  })
  await dbAsync.get('SELECT 1', [], { lane: 'ui' })
  await dbAsync.run(`UPDATE notes SET text = 'meanwhile' WHERE id = 1`)
  assert.equal(isLongDone, false)
  assert.deepEqual(await long, { count: 3e6 })
})

test('a write that timed out fails for its caller and is committed all the same', async () => {
  db.exec('BEGIN IMMEDIATE')
  // The lock held above keeps the insert waiting well beyond its 50 ms.
  const late = dbAsync.preparedBatch('INSERT INTO notes (text) VALUES (?)', [['late']], 'run', 50)
  await assert.rejects(late, {
    message: '[DBWorkerPool] Prepared batch timeout after 50ms: INSERT INTO notes (text) VALUES (?)',
  })
  db.exec('COMMIT')
  // A prepared batch goes to the write lane even when it only reads, so its answer means that the
  // late insert before it is done.
  await dbAsync.preparedBatch('SELECT 1', [[]], 'get')
  assert.ok(db.prepare(`SELECT 1 FROM notes WHERE text = 'late'`).get())
})

test('much written is written back into the database file without anybody asking', async () => {
  // Commits go to the log beside this file, so the file itself grows only when the log is written
  // back.
  const sizeBefore = statSync(db.name).size
  // Each run adds 2000 texts of 10,000 hexadecimal digits, some 20 MB.
  const fill = `INSERT INTO notes (text)
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) SELECT hex(randomblob(5000)) FROM n`
  const deadline = performance.now() + 20_000
  // The write-back begins once the write lane has worked for a second. The deadline turns a
  // missing one into a failed assertion instead of an endless loop.
  while (statSync(db.name).size === sizeBefore && performance.now() < deadline) await dbAsync.run(fill)
  assert.ok(statSync(db.name).size > sizeBefore)
})

test('the lanes end with their tasks done and start again with the next one', async () => {
  // Not awaited, so the shutdown finds it unfinished and has to let it end.
  const last = dbAsync.run(`INSERT INTO notes (text) VALUES ('last')`)
  await shutdownDBWorker()
  assert.equal(dbAsync.isInitialized(), false)
  assert.equal((await last).changes, 1)
  // The second call finds the threads of the first and waits for the same start.
  await Promise.all([initDBWorker(), initDBWorker()])
  assert.equal(dbAsync.isInitialized(), true)
  assert.ok(await dbAsync.get(`SELECT 1 FROM notes WHERE text = 'last'`))
})

test('a start that cannot open the database fails with the reason, and the next one starts from scratch', async () => {
  await shutdownDBWorker()
  const keyState = snapshotDatabaseKeyState()
  // A well-formed key that does not fit passes the format check and fails only at the first read.
  restoreDatabaseKeyState({ ...keyState, cachedKey: 'f'.repeat(64) })
  await assert.rejects(initDBWorker(), /Failed to initialize database: file is not a database/)
  restoreDatabaseKeyState(keyState)
  // No explicit start: the failed one cleared its lanes, so this task begins a new thread with the
  // restored key.
  assert.ok(await dbAsync.get('SELECT 1 FROM notes'))
})

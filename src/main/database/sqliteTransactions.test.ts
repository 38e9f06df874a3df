/*
 * Checks on a real database file that a transaction takes the write lock when it begins and that
 * waits for this lock are reported, and then that the in-process lock serves its waiters in order.
 * The first two tests share the file: the second updates the notes table that the first one
 * creates, so they must run in this order. The third needs no database.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { createTestProfile } from '#test/profile.ts'
import { configureConnection, openConnection } from './connection.ts'
import { describeWrite, noteMainLockWait } from './lockTiming.ts'
import { shapeStatements } from './shapedStatements.ts'
import { TransactionLock, useImmediateTransactions } from './sqliteTransactions.ts'

const profile = createTestProfile()
after(() => profile.remove())
const path = join(profile.folder, 'mails')

function open(timeout = 5000) {
  const conn = openConnection(path, null, { timeout })
  conn.pragma('journal_mode = WAL')
  return conn
}

test('a transaction takes the write lock before it reads; one inside it is undone alone', () => {
  const [conn, other] = [open(), open(0)]
  useImmediateTransactions(conn)
  conn.exec('CREATE TABLE notes (text TEXT)')
  const insert = conn.prepare('INSERT INTO notes VALUES (?)')
  conn.transaction(() => {
    conn.prepare('SELECT * FROM notes').all()
    // The transaction has only read so far; a deferred one would still let the other connection
    // write here. That connection has a time-out of 0, so it is refused at once.
    assert.throws(() => other.exec(`INSERT INTO notes VALUES ('late')`), /database is locked/)
    insert.run('outer')
    const inner = conn.transaction((text: string) => {
      insert.run(text)
      throw new Error('inner')
    })
    assert.throws(() => inner('inner'), /inner/)
  })()
  // The inner error was caught inside the outer body, so only the savepoint was rolled back and
  // the outer row was committed.
  assert.deepEqual(other.prepare('SELECT text FROM notes').pluck().all(), ['outer'])
  conn.close()
  other.close()
})

test('with lock timing on, waits of transactions and of single writes name their caller', () => {
  process.env.ZV_DEBUG_SYNC = 'TRUE'
  const log = mock.method(console, 'log', () => {})
  const waits: number[] = []
  const conn = open()
  useImmediateTransactions(conn, ms => {
    waits.push(ms)
    noteMainLockWait(ms + 16)
  })
  configureConnection(conn)
  shapeStatements(conn)
  // The inner call finds the connection already in a transaction and reports nothing, so the two
  // calls add one wait.
  conn.transaction(() => conn.transaction(() => conn.prepare(`UPDATE notes SET text = 'a'`).run())())()
  assert.equal(waits.length, 1)
  conn.prepare(`UPDATE notes SET text = 'b'`).run()
  assert.equal(waits.length, 2)
  conn.prepare(`UPDATE notes SET text = 'b' RETURNING text`).all()
  conn.prepare('PRAGMA optimize').run()
  assert.equal(waits.length, 2)
  assert.match(
    String(log.mock.calls[1]!.arguments[0]),
    /^\[db-lock\] main transaction waited \d+ ms for the write lock: .*sqliteTransactions\.test\.ts:\d+/,
  )
  const rows = Array.from({ length: 3 }, () => ['x'.repeat(1024)])
  assert.equal(
    describeWrite('prepared batch', 'INSERT\n  x', 3, rows),
    'prepared batch, 3 row(s), 3 KiB: INSERT x',
  )
  process.env.ZV_DEBUG_SYNC = '2'
  assert.equal(describeWrite('run', '', 1, []), undefined)
  delete process.env.ZV_DEBUG_SYNC
  log.mock.restore()
  conn.close()
})

test('the transaction lock goes to the waiters in the order of their calls, but for those who gave up', async () => {
  const lock = new TransactionLock()
  const order: string[] = []
  await lock.acquire()
  const first = lock.acquire().then(() => order.push('first'))
  // Gives up after 10 ms and takes itself out of the queue, so neither release below is spent on
  // it.
  const impatient = lock.acquire(10)
  const last = lock.acquire().then(() => order.push('last'))
  await assert.rejects(impatient, { message: 'Transaction lock timeout after 10ms' })
  lock.release()
  await first
  lock.release()
  await last
  assert.deepEqual(order, ['first', 'last'])
  // A release hands the lock straight to the next waiter, so it is still held for the last one. Of
  // the two releases that follow, the second finds the lock free and no waiter, and changes
  // nothing.
  assert.equal(lock.isLocked(), true)
  lock.release()
  lock.release()
  assert.equal(lock.isLocked(), false)
})

/*
 * Grows the log of an encrypted database past the 64 MiB that the checkpoint task tolerates, has
 * the worker write it back, and checks after one more small commit that the file itself has
 * shrunk.
 */
import assert from 'node:assert/strict'
import { statSync } from 'node:fs'
import { after, test } from 'node:test'
import { openTestDatabase } from '#test/database.ts'
import { dbAsync } from '../dbWorkerPool.ts'
import { db } from '../sqliteDatabase.ts'

const { close } = openTestDatabase({ encrypted: true })
after(close)

test('the log of much work does not stay on the disk once it was written back', async () => {
  const logSize = () => statSync(`${db.name}-wal`).size
  db.exec('CREATE TABLE much (bytes); INSERT INTO much VALUES (zeroblob(80000000))')
  assert.ok(logSize() > 80_000_000)
  await dbAsync.walCheckpointPassive()
  db.exec('INSERT INTO much VALUES (1)')
  assert.ok(logSize() < 70_000_000, String(logSize()))
})

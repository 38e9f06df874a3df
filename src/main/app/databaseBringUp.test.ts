import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { STARTUP_MIGRATIONS } from '#main/schema/startupMigrations.ts'
import { windows } from '#platform/windows.ts'
import { openTestDatabase } from '#test/database.ts'
import { BRING_UP_DATABASE } from './databaseBringUp.ts'

test('the start ends where the disk has no room for the mails that an upgrade moves', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  mock.method(console, 'error', () => {})
  mock.method(windows, 'create', () => {
    throw new Error('No display')
  })
  const migrate = BRING_UP_DATABASE.find(({ run }) => run.name === 'runMigrations')!.run
  const move = mock.method(STARTUP_MIGRATIONS[0]!, 'run', async () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  db.exec('CREATE TABLE mails_old (pid INTEGER PRIMARY KEY)')
  await assert.rejects(async () => migrate(), { code: 'SQLITE_FULL' })
  assert.equal(move.mock.callCount(), 1)

  // With every mail in its place, what else fails waits for the next start.
  move.mock.mockImplementation(async () => {
    db.exec('DROP TABLE mails_old')
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  await migrate()
})

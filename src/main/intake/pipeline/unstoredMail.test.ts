import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

const fillDisk = () =>
  db.exec(
    `CREATE TRIGGER full_disk BEFORE INSERT ON mails BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`,
  )
const makeRoom = () => db.exec('DROP TRIGGER full_disk')

test('the user hears once that new mail finds no room, and it arrives when there is some', async () => {
  const account = await world.addAccount()
  await account.sync()
  mock.method(console, 'error', () => {})
  fillDisk()
  await account.append('INBOX', testMail({ subject: 'Late' }))
  await account.sync()
  await account.sync()
  assert.deepEqual(
    world.sent('show-toast').map(({ title }) => title),
    ['No free space left on the disk'],
  )
  assert.deepEqual(account.rows('INBOX'), [])

  makeRoom()
  await account.sync()
  assert.deepEqual(
    account.rows('INBOX').map(({ subject }) => subject),
    ['Late'],
  )
})

test('live mail that found no room is tried again at once', async () => {
  const account = await world.addAccount()
  await account.sync()
  await account.goLive()
  const errors = mock.method(console, 'error', () => {})
  fillDisk()
  await account.append('INBOX', testMail({ subject: 'Live' }))
  await until(() => errors.mock.calls.some(call => String(call.arguments[0]).startsWith('[live] storing')))
  makeRoom()
  await until(() => account.rows('INBOX').length === 1)
})

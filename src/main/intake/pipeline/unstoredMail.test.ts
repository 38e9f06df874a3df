import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

test('the user hears once that new mail finds no room, and it arrives when there is some', async () => {
  const account = await world.addAccount()
  await account.sync()
  mock.method(console, 'error', () => {})
  db.exec(
    `CREATE TRIGGER full_disk BEFORE INSERT ON mails BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`,
  )
  await account.append('INBOX', testMail({ subject: 'Late' }))
  await account.sync()
  await account.sync()
  assert.deepEqual(
    world.sent('show-toast').map(({ title }) => title),
    ['No free space left on the disk'],
  )
  assert.deepEqual(account.rows('INBOX'), [])

  db.exec('DROP TRIGGER full_disk')
  await account.sync()
  assert.deepEqual(
    account.rows('INBOX').map(({ subject }) => subject),
    ['Late'],
  )
})

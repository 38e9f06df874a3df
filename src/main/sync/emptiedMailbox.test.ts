import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

const inLocalFolders = () =>
  db
    .prepare(`
      SELECT path || ': ' || count(*) FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id
      WHERE mails.mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type = 'local')
      GROUP BY path ORDER BY path`)
    .pluck()
    .all()

test('who tidies up on another device is rid of many mails here as well', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Work')
  const folders = { INBOX: 420, Archive: 900, Work: 50 }
  for (const [path, count] of Object.entries(folders))
    for (let index = 0; index < count; index++) await account.append(path, testMail())
  await account.sync()
  await account.goLive()
  const countRows = () => ['INBOX', 'Archive', 'Work', 'Trash'].map(path => account.rows(path).length)
  assert.deepEqual(countRows(), [420, 900, 50, 0])

  // So many wait for a look at all folders, which comes by itself.
  await (await account.other('INBOX')).messageDelete('1:100')
  await until(() => account.rows('INBOX').length === 320)
  await (await account.other('INBOX')).messageDelete('1:20')
  await (await account.other('Archive')).messageMove('1:*', 'Trash')
  await until(() => account.rows('INBOX').length === 300)
  // At once, and not only when all folders have been compared.
  assert.deepEqual(countRows(), [300, 900, 50, 0])
  await account.sync()
  assert.deepEqual([countRows(), inLocalFolders()], [[300, 0, 50, 900], []])
})

test('a mailbox that is emptied from outside empties no account here', async () => {
  const [account, newer] = [await world.addAccount(), await world.addAccount()]
  const other = await account.other('INBOX')
  await other.mailboxCreate('Work')
  for (const [path, count] of Object.entries({ INBOX: 700, Archive: 300, Work: 50 }))
    for (let index = 0; index < count; index++) await account.append(path, testMail())
  const movedAway = testMail({ subject: 'Moved away' })
  await account.append('Work', movedAway, [], new Date(2026, 0, 1))
  await account.sync()
  await newer.append('Archive', movedAway)
  await newer.sync()

  await other.messageDelete('1:*')
  await (await account.other('Archive')).messageDelete('1:*')
  await other.mailboxDelete('Work')
  await account.sync()
  const rows = () => ['INBOX', 'Archive', 'Work'].flatMap(path => account.rows(path))
  await until(() => rows().length === 0)
  assert.deepEqual(inLocalFolders(), [
    'Restored emails: 700',
    'Restored emails/Archive: 300',
    'Restored emails/Work: 50',
  ])
})

test('who empties a large junk folder on another device is rid of it here as well', async () => {
  const account = await world.addAccount()
  for (let index = 0; index < 1_000; index++) await account.append('Junk', testMail())
  await account.append('INBOX', testMail())
  await account.sync()
  await (await account.other('Junk')).messageDelete('1:*')
  await account.sync()
  assert.deepEqual([account.rows('Junk').length, account.rows('INBOX').length], [0, 1])
})

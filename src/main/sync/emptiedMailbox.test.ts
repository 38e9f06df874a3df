import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

const LOOK_AGAIN_MS = 2 * 60_000

const inLocalFolders = () =>
  db
    .prepare(`
      SELECT path || ': ' || count(*) FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id
      WHERE mails.mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type = 'local')
      GROUP BY path ORDER BY path`)
    .pluck()
    .all()

test('a mailbox that is emptied from outside empties no account here, and who tidies up elsewhere notices nothing', async t => {
  const [account, newer] = [await world.addAccount(), await world.addAccount()]
  await (await account.other()).mailboxCreate('Work')
  const folders = { INBOX: 420, Archive: 900, Work: 50 }
  for (const [path, count] of Object.entries(folders))
    for (let index = 0; index < count; index++) await account.append(path, testMail())
  const movedAway = testMail({ subject: 'Moved away' })
  await account.append('Work', movedAway, [], new Date(2026, 0, 1))
  await account.sync()
  await newer.sync()
  await account.goLive()
  const countRows = () => ['INBOX', 'Archive', 'Work', 'Trash'].map(path => account.rows(path).length)
  assert.deepEqual(countRows(), [420, 900, 51, 0])

  // So many wait for a look at all folders, which comes by itself.
  await (await account.other('INBOX')).messageDelete('1:100')
  await until(() => account.rows('INBOX').length === 320)
  await (await account.other('INBOX')).messageDelete('1:20')
  await (await account.other('Archive')).messageMove('1:*', 'Trash')
  await until(() => account.rows('INBOX').length === 300)
  // At once, and not only when all folders have been compared.
  assert.deepEqual(countRows(), [300, 900, 51, 0])
  await account.sync()
  assert.deepEqual([countRows(), inLocalFolders()], [[300, 0, 51, 900], []])

  account.proxy.onCommand(/ (?:STATUS|SELECT) "?Work/, { cut: 'before' })
  await (await account.other('INBOX')).messageDelete('1')
  await until(() => account.rows('INBOX').length === 299)
  const { now } = performance
  let minutes = 10
  const later = t.mock.method(performance, 'now', () => now.call(performance) + minutes * 60_000)
  await (await account.other('INBOX')).messageDelete('1:119')
  await account.sync()
  assert.equal(account.rows('INBOX').length, 299, 'a flood waits, however long ago a single mail went')
  minutes = 20
  await account.sync()
  assert.equal(account.rows('INBOX').length, 180, 'a folder that always fails keeps no mail from going')
  later.mock.restore()
  account.proxy.clear()
  await account.sync()

  const looksAgain: (() => void)[] = []
  const startTimer = globalThis.setTimeout
  t.mock.method(globalThis, 'setTimeout', (run: () => void, ms: number, ...args: []) => {
    if (ms !== LOOK_AGAIN_MS) return startTimer(run, ms, ...args)
    looksAgain.push(() => run(...args))
    return startTimer(() => {})
  })
  const other = await account.other('INBOX')
  for (const some of ['1:100', '1:*']) {
    await other.messageDelete(some)
    // The live connection hears of it.
    await delay(1_000)
  }
  await (await account.other('Trash')).messageDelete('1:*')
  await other.mailboxOpen('INBOX')
  await other.mailboxDelete('Work')
  await newer.append('Archive', movedAway)
  await account.sync()
  assert.deepEqual([countRows(), inLocalFolders()], [[180, 0, 51, 900], []])

  await until(() => {
    // A sync that found more of them gone has begun to wait anew.
    looksAgain.pop()?.()
    return countRows().every(count => count === 0)
  })
  assert.deepEqual(inLocalFolders(), [
    'Restored emails: 180',
    'Restored emails/Trash: 900',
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

test('a mailbox that is emptied in steps counts as large until the last of them', async () => {
  const account = await world.addAccount()
  for (let index = 0; index < 1_050; index++) await account.append('INBOX', testMail())
  await account.sync()
  const other = await account.other('INBOX')
  for (const some of ['1:400', '1:400', '1:*']) {
    await other.messageDelete(some)
    await account.sync()
    assert.equal(account.rows('INBOX').length, 650, 'the first step alone may be somebody who tidies up')
  }
})

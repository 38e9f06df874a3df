/*
 * Checks what becomes of the local mails when many vanish from the server at once. The tests fill
 * an account, sync it, change the mailbox over another connection as a second device would, and
 * sync again. Mails that were moved or tidied away must go here too, while those of an emptied
 * mailbox or a half-finished move must turn up in a local account. The tests share one world and
 * its database, so their order matters.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { setNoteForMail } from '#main/triage/NoteDAO.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)

/**
 * Gives lines such as 'Restored emails/Work: 50'. The inner join leaves out folders without mails,
 * so an empty list means that nothing was kept. It covers the whole world, not one account: the
 * first test can expect [] only because nothing was restored before it.
 */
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
  // The message numbers have moved up since the first deletion, so these are the next twenty: 320
  // - 20 = 300.
  await (await account.other('INBOX')).messageDelete('1:20')
  await (await account.other('Archive')).messageMove('1:*', 'Trash')
  await until(() => account.rows('INBOX').length === 300)
  // At once, and not only when all folders have been compared.
  assert.deepEqual(countRows(), [300, 900, 50, 0])
  // The full pass finds the 900 under Trash. They were moved, not lost, so no copy may appear in
  // Local Folders.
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
  // Work now holds 51 mails. This one gets a date of its own, which the copy in the newer account
  // below does not share.
  await account.append('Work', movedAway, [], new Date(2026, 0, 1))
  await account.sync()
  await newer.append('Archive', movedAway)
  // The newer account must know its copy before the first one is emptied, or the mail would seem
  // to exist nowhere else.
  await newer.sync()

  await other.messageDelete('1:*')
  await (await account.other('Archive')).messageDelete('1:*')
  // Here the folder itself goes, unlike INBOX and Archive, which stay and are merely empty.
  await other.mailboxDelete('Work')
  await account.sync()
  const rows = () => ['INBOX', 'Archive', 'Work'].flatMap(path => account.rows(path))
  await until(() => rows().length === 0)
  // Work had 51 mails, but 'Moved away' still lies in the newer account, so 50 are restored. Mails
  // of the inbox land in the parent folder itself.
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
  // This takes 1,000 of the account's 1,001 mails. The one in the inbox shows that the clearing
  // stays within Junk.
  await (await account.other('Junk')).messageDelete('1:*')
  await account.sync()
  assert.deepEqual([account.rows('Junk').length, account.rows('INBOX').length], [0, 1])
})

test('what a half-moved inbox lacks is kept in Local Folders until the server has it again', async () => {
  const account = await world.addAccount()
  const at = (index: number) => new Date(2026, 0, 1, 0, index)
  const mails = Array.from({ length: 8 }, (_, index) => testMail({ subject: `Letter ${index}` }))
  for (const [index, mail] of mails.entries()) await account.append('INBOX', mail, [], at(index))
  await account.sync()
  await until(() => account.rows('INBOX').every(({ mail_body }) => mail_body.includes('The text of')))
  const [first] = account.rows('INBOX')
  // The note hangs on the first letter, which is deleted below and comes back later.
  setNoteForMail(first!.pid, 'Call him')
  const noted = db.prepare(`
    SELECT subject FROM mails JOIN mail_note_metadata AS note
      ON note.mail_account_id = mails.mail_account_id AND note.identity = mails.mail_identity
    WHERE mails.mail_account_id = ?`)

  await (await account.other('INBOX')).messageDelete('1:5')
  ;(await account.other()).close()
  // A new UIDVALIDITY voids all UIDs known so far, so the three letters left cannot be recognised
  // by theirs.
  await (await world.server()).setUidValidity(account.user, 'INBOX', 77)
  await account.sync()
  assert.equal(account.rows('INBOX').length, 3)
  // Counts over all accounts, local ones included: 3 in the inbox and 5 kept elsewhere make 8.
  const letters = db.prepare("SELECT count(*) FROM mails WHERE subject LIKE 'Letter %'").pluck()
  assert.equal(letters.get(), 8)

  // Letters 0 to 3 return with an extra header, so their source is no longer the same byte for
  // byte.
  for (const [index, mail] of mails.slice(0, 4).entries())
    await account.append('INBOX', `X-Moved-To: new.example.test\r\n${mail}`, [], at(index))
  await account.sync()
  await until(() => account.rows('INBOX').every(({ mail_body }) => mail_body.includes('The text of')))
  await account.sync()
  // The inbox has 3 + 4 = 7. Only Letter 4 is still missing there, so a total of 8 means that the
  // kept copies of the other four are gone.
  assert.deepEqual([account.rows('INBOX').length, letters.get()], [7, 8])
  // The query asks for the mail account's own rows, so the note has to be on the returned letter
  // and not on a kept copy.
  assert.deepEqual(noted.pluck().all(account.id), ['Letter 0'])
})

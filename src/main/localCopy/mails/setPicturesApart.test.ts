/*
 * Stores mails with inline base64 images in a test database, lets setPicturesApart move the image
 * data into mail_pictures, and checks that readers of a body still get the whole text. The tests
 * share one database and one uid counter. The second drops the tables and triggers and sets them
 * up again; the draft and the marked mail of the first are still stored then, and must be passed
 * over once more.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { bodyRequests } from '#main/bodies/fetch/bodyRequests.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { setupMailPictures } from '#main/schema/tables/mailPictures.ts'
import { buildRuleContext } from '#main/search/conditions/buildRuleContext.ts'
import { getAllMailsForSenderEmail } from '#main/search/lists/senderMails.ts'
import { readOpenMails } from '#main/threads/conversationMails.ts'
import { openTestDatabase } from '#test/database.ts'
import { copyLongBody } from './longBodies.ts'
import { addMailInDB, updateMailByPidInDB } from './MailWriteDAO.ts'
import { getMailsForPidsFull } from './mailsByPid.ts'
import { findLongMails, setPicturesApart } from './setPicturesApart.ts'

const database = openTestDatabase()
after(() => database.close())

const picture = (letter: string, length = 1_000_000) =>
  `<img src="data:image/png;base64,${letter.repeat(length)}==">`
const TEXT = `<p>Look, or write to me@apartments.example:</p>${picture('a')}<p>and</p>${picture('b')}${picture('c', 20)}<p>Bye</p>`

let uid = 0
const addMail = (mail_body: string, flags = '["seen"]') =>
  addMailInDB({
    uid: ++uid,
    message_id: `${uid}@x`,
    mailbox_id: '1-INBOX',
    mail_account_id: 1,
    flags,
    mail_from: '[{"address":"ann@x"}]',
    mail_body,
  }).pid
const inRow = (pid: number) =>
  Number(db.prepare('SELECT length(mail_body) FROM mails WHERE pid = ?').pluck().get(pid))
const keptApart = () => db.prepare('SELECT mail_pid FROM mail_pictures ORDER BY mail_pid').pluck().all()

async function shownText(pid: number): Promise<string> {
  let text = ''
  for (let from: number | null = 0; from !== null; ) {
    // The text comes in portions: next goes back in as from until it is null.
    const portion = await bodyRequests['get-mail-text'](null as never, pid, true, from)
    text += portion?.html
    from = portion?.next ?? null
  }
  return text
}

test('long pictures of the markup stand apart from the row, and every reader gets them', async () => {
  const pid = addMail(TEXT)
  const draft = addMail(TEXT, '["draft"]')
  const marked = addMail(`${TEXT}data:image/png;base64,@apart`)
  await setPicturesApart()

  assert.deepEqual(keptApart(), [pid])
  assert.ok(inRow(pid) < 1_000)
  assert.deepEqual([inRow(draft), inRow(marked)], [TEXT.length, TEXT.length + 28])
  assert.equal(await shownText(pid), TEXT)
  assert.equal((await getMailsForPidsFull([pid]))[0]!.mail_body, TEXT)
  const { mails } = await getAllMailsForSenderEmail('ann@x')
  assert.equal(mails.find(mail => mail.pid === pid)?.mail_body, TEXT)
  assert.equal(buildRuleContext(pid)?.bodyHtml, TEXT)
  const [open] = await readOpenMails([pid])
  // Here the text is left out on purpose, so null with 'present' means a stored body, not a
  // lacking one.
  assert.deepEqual([open!.mail_body, open!.listBodyState], [null, 'present'])

  const copy = addMail('__ZV_METADATA__')
  await copyLongBody(pid, copy)
  await setPicturesApart()
  assert.ok(inRow(copy) < 1_000)
  assert.equal(await shownText(copy), TEXT)

  // One mail gets another text and the other is deleted; either change must take the pictures
  // along.
  updateMailByPidInDB(copy, { mail_body: 'Another text' })
  db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
  assert.deepEqual(keptApart(), [])
})

test('the long mails of an earlier version are found after the start', async () => {
  db.exec('DROP TABLE mail_pictures; DROP TABLE long_mails')
  // SQLite drops the triggers of a table with it, but these hang on a table that stays, so they go
  // by name.
  for (const name of ['long_mails_insert', 'long_mails_update', 'mail_pictures_update'])
    db.exec(`DROP TRIGGER ${name}`)
  const pids = [addMail('Short'), addMail(TEXT), addMail(TEXT)]
  await dbAsync.run('DELETE FROM mails WHERE pid = ?', [pids.pop()])
  setupMailPictures(db)
  // setPicturesApart works only through long_mails, so the search has to come first.
  await findLongMails()
  await setPicturesApart()
  assert.deepEqual(keptApart(), [pids[1]])
  assert.equal(await shownText(pids[1]!), TEXT)
})

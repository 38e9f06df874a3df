/*
 * Puts a mail server back to an earlier state, or sets it up anew, by swapping the user's home
 * directory under a running Dovecot. New mail then gets UIDs that the app still links with other
 * mails. The tests check that neither a sync nor a delete, move or read mark, sent at once or from
 * the offline queue, hits the new mail by its number. Mails that the server lost must be kept in
 * Local Folders with their texts. That account is shared by the tests, so some compare with what
 * was there before.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, test } from 'node:test'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { forceFullResyncMailbox } from '#main/desktop/menus/folderOperations.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { ask, moveTo, selection } from '#test/mailWorldActions.ts'
import { assertSameAsServer, startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { whileOffline } from '#test/tagging.ts'

const world = await startMailWorld()
after(world.close)

/**
 * One more than the three mails that are lost, so the new ones take over all the lost UIDs and one
 * beyond.
 */
const NEW = ['New', 'Newer', 'Newest', 'Last']

/** The mails of all accounts come in the same second, as reports of one machine do. */
const yesterday = new Date(Date.now() - 24 * 60 * 60_000)

/** The provider has put a backup back, and new mail has got the UIDs of mails that only the app still knows. */
async function restoredAccount(beforeRestore?: (account: TestAccount) => Promise<unknown>, subjects = NEW) {
  const account = await world.addAccount()
  const server = await world.server()
  const home = (await server.doveadm('user', '-f', 'home', account.user)).trim()
  await account.append('INBOX', testMail({ subject: 'Old' }))
  // The copy is made while 'Old' is the single mail, with UID 1. The three mails that follow get
  // UIDs 2 to 4 and are missing from the backup.
  execFileSync('cp', ['-a', home, `${home}.backup`])
  for (const subject of ['Deleted', 'Moved', 'Read'])
    await account.append('INBOX', testMail({ subject }), [], yesterday)
  await account.sync()
  // Runs while the app and the server still agree, so changes queued here carry the UIDs of the
  // old mails.
  await beforeRestore?.(account)
  ;(await account.other()).close()
  // The user's sessions must end before the directory is swapped, or a server process could go on
  // with the files it has open.
  await server.kick(account.user)
  execFileSync('rm', ['-r', home])
  execFileSync('mv', [`${home}.backup`, home])
  // The restored folder counts on from UID 1, so 'New' gets 2, 'Newer' 3, 'Newest' 4 and 'Last' 5.
  // The first three numbers are those of 'Deleted', 'Moved' and 'Read' in the app.
  for (const subject of subjects) await account.append('INBOX', testMail({ subject }))
  return account
}

/**
 * Sends the request with the UID that the app remembers, here 2, which after the restore belongs
 * to 'New'.
 */
function remove(account: TestAccount) {
  const [pids, uids] = selection(account, 'INBOX', 'Deleted')
  return ask('delete-messages-from-mailbox', pids, uids, account.id, 'INBOX')
}

const move = (account: TestAccount) => moveTo(selection(account, 'INBOX', 'Moved'), account.id, 'Trash')

/**
 * Picks the pid of 'Read' alone, as an empty array adds nothing to the flattened list.
 */
const markRead = (account: TestAccount) =>
  writeReadState(
    account.rows('INBOX').flatMap(({ pid, subject }) => (subject === 'Read' ? pid : [])),
    true,
  )

/**
 * Looks at the server, not at the rows. A change sent by its old UID would delete 'New' (2), move
 * 'Newer' to Trash (3) or mark 'Newest' as read (4), and each of these shows in one of the two
 * comparisons.
 */
async function assertUntouched(account: TestAccount) {
  const inbox = await account.onServer('INBOX')
  assert.deepEqual(
    inbox.map(({ subject, flags }) => [subject, flags.has('\\Seen')]),
    ['Old', ...NEW].map(subject => [subject, false]),
  )
  assert.deepEqual(await account.onServer('Trash'), [])
}

const restoredMails = () =>
  db
    .prepare(
      `SELECT subject FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id WHERE path LIKE 'Restored emails%' ORDER BY subject`,
    )
    .pluck()
    .all()

test('new mail does not show as mail that is gone, and that is kept in Local Folders', async () => {
  const account = await restoredAccount()
  // A server that has no answer at first is asked again.
  account.proxy.onCommand(/ UID FETCH \d+ \(.*ENVELOPE/, { refuse: 'NO [UNAVAILABLE] Busy' }, 1)
  await account.sync()
  await assertSameAsServer(account, 'INBOX')
  // These three had UIDs 2 to 4, which the server now gives to other mails.
  assert.deepEqual(restoredMails(), ['Deleted', 'Moved', 'Read'])
})

test('nor, from the next mail on, when as many came as were lost, so that the folder looked unchanged', async () => {
  // Three new mails for three lost ones: the folder again has four mails and the next UID is again
  // 5, so its figures give no sign of the swap. The mail added below makes them differ.
  const account = await restoredAccount(undefined, NEW.slice(1))
  await account.sync()
  await account.append('INBOX', testMail({ subject: 'One more' }))
  await account.sync()
  await assertSameAsServer(account, 'INBOX')
})

// The keys of this object name the tests, so a renamed function changes a title.
for (const [name, change] of Object.entries({ remove, move, markRead })) {
  test(`before the next sync, ${name} meets no new mail`, async () => {
    const account = await restoredAccount()
    await change(account)
    await assertUntouched(account)
  })
}

for (const syncsFirst of [false, true]) {
  test(`what was queued offline meets no new mail ${syncsFirst ? 'after' : 'before'} a sync`, async () => {
    const account = await restoredAccount(async account => {
      // Both changes are made offline and stay in the queue while the server is swapped, with the
      // UIDs 2 and 3 of the lost mails.
      await whileOffline(() => Promise.all([remove(account), move(account)]))
    })
    if (syncsFirst) await account.sync()
    // Several runs give an entry that was put off the chance to be tried again, and it must do no
    // harm then either.
    for (let run = 0; run < 3; run++) await processQueue()
    await assertUntouched(account)
    await account.sync()
    // A row that was being moved a moment ago goes a little later.
    await until(() => account.rows('INBOX').every(({ uid }) => uid > 0))
    await assertSameAsServer(account, 'INBOX')
  })
}

// With no new mails, the old UIDs are missing from the server; with four, they belong to others.
// The texts must survive both.
for (const subjects of [NEW, []]) {
  test(`a folder that is fetched anew keeps the texts of lost mails, with ${subjects.length} new ones in their place`, async () => {
    const account = await restoredAccount(undefined, subjects)
    const mailboxId = account.mailboxId('INBOX')
    const lost = db
      .prepare("SELECT mail_identity FROM mails WHERE mailbox_id = ? AND subject <> 'Old'")
      .pluck()
      .all(mailboxId)
    assert.equal(lost.length, 3)
    await forceFullResyncMailbox({ mail_account_id: account.id, mailboxId, mailboxPath: 'INBOX' })
    const kept = db.prepare('SELECT 1 FROM mails WHERE mail_identity = ? AND mail_account_id <> ?')
    // The lost mails are looked up by identity in any account but their own, and the wait ends
    // when all three have a copy there.
    await until(() => lost.every(identity => kept.get(identity, account.id)))
    const texts = db.prepare<[], string>('SELECT mail_body FROM mails WHERE uid IS NULL').pluck().all()
    assert.ok(texts.every(text => text.includes('The text of')))
  })
}

test('all mail of a server that was set up anew is kept in Local Folders', async () => {
  const account = await world.addAccount()
  const server = await world.server()
  await (await account.other()).mailboxCreate('Work')
  for (const subject of ['First', 'Second', 'Third']) await account.append('INBOX', testMail({ subject }))
  await account.append('INBOX', testMail({ subject: 'Unnamed', headers: { 'Message-ID': null } }))
  await account.append('Work', testMail({ subject: 'Plan' }))
  await account.sync()
  ;(await account.other()).close()
  await server.kick(account.user)
  // Without a backup to put back, the server starts from nothing: 'Work' is gone and INBOX begins
  // its numbering again.
  execFileSync('rm', ['-r', (await server.doveadm('user', '-f', 'home', account.user)).trim()])
  await account.append('INBOX', testMail({ subject: 'New' }))
  const before = restoredMails()
  await account.sync()
  await assertSameAsServer(account, 'INBOX')
  // 'Plan' is kept although its whole folder is gone, and 'Unnamed' although no Message-ID tells
  // that it is lost.
  assert.deepEqual(restoredMails(), [...before, 'First', 'Second', 'Third', 'Unnamed', 'Plan'].sort())
})

test('a mail without Message-ID stays where a server that was set up anew cannot describe another one', async () => {
  const account = await world.addAccount()
  const server = await world.server()
  await account.append('INBOX', testMail({ subject: 'Unnamed', headers: { 'Message-ID': null } }))
  await account.sync()
  ;(await account.other()).close()
  await server.kick(account.user)
  execFileSync('rm', ['-r', (await server.doveadm('user', '-f', 'home', account.user)).trim()])
  await account.append('INBOX', testMail({ subject: 'New' }))
  // The refusal has no limit, so the app cannot find out what the mail now in INBOX is. Without a
  // Message-ID nothing rules out that it is 'Unnamed', so the row has to stay.
  account.proxy.onCommand(/ UID FETCH /, { refuse: 'NO Some messages could not be FETCHed' })
  await account.sync()
  // Limited to this account, since the test before has left another 'Unnamed' in Local Folders.
  const find = db.prepare("SELECT mail_body FROM mails WHERE subject = 'Unnamed' AND mail_account_id = ?")
  assert.match(String(find.pluck().get(account.id)), /The text of Unnamed/)
})

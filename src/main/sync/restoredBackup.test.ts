/*
 * Checks what a sync does when the local database is older than the server, as after restoring a
 * backup. The tests sync an account, change the server through a second client, call
 * holdRestoredQueues and sync again, so the untouched local rows play the part of the backup.
 * Mails that the server no longer has must turn up in Local Folders, while moved or archived ones
 * must not. The tests share one database and one Local Folders account, so the order in which they
 * run affects what the later ones find there.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { holdRestoredQueues } from '#main/backup/full/heldQueues.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { renameMailboxFolder } from '#main/folders/operations/renameFolder.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { assertSameAsServer, startGmailWorld, type TestAccount, testMail } from '#test/syncedAccount.ts'
import { isRestoreUnderWay } from './reconcile/restoredMails.ts'

const { world, gmail, account: onGmail, close } = await startGmailWorld()
after(close)

/** The mails of Local Folders by their folder. */
function kept(): Record<string, string[]> {
  // Local Folders is found by its account type and holds what earlier tests left there as well.
  // The order by subject makes the lists comparable.
  const rows = db
    .prepare<[], { path: string; subject: string }>(`
      SELECT path, subject FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id
      WHERE mails.mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type = 'local') ORDER BY subject`)
    .all()
  return Object.fromEntries(
    [...Map.groupBy(rows, row => row.path)].map(([path, mails]) => [path, mails.map(mail => mail.subject)]),
  )
}

/**
 * Acts as another mail program would: with a target the mail is moved, without one it is deleted
 * for good. The app learns of it at its next sync.
 */
async function change(account: TestAccount, path: string, subject: string, target?: string): Promise<void> {
  const client = await account.other(path)
  // The client can return false in place of a list, which then counts as nothing found and fails
  // the check below.
  const uids = (await client.search({ subject }, { uid: true })) || []
  assert.equal(uids.length, 1, subject)
  if (target) await client.messageMove(uids, target, { uid: true })
  else await client.messageDelete(uids, { uid: true })
}

test('what a backup was restored for is kept in Local Folders, and nothing that the server still has', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Projects/Old')
  // Without a Message-ID, a moved mail and a deleted one cannot be told apart by that id, so this
  // pair tests the comparison by other means.
  const unnamed = { headers: { 'Message-ID': null } }
  for (const mail of [
    testMail({ subject: 'There' }),
    testMail({ subject: 'Later' }),
    testMail({ subject: 'Gone' }),
    testMail({ subject: 'Moved' }),
    testMail({ subject: 'Unnamed gone', ...unnamed }),
    testMail({ subject: 'Unnamed moved', ...unnamed }),
  ])
    await account.append('INBOX', mail)
  await account.append('Projects/Old', testMail({ subject: 'Plan' }))
  await account.append('Drafts', testMail({ subject: 'Received' }))
  await account.sync()

  // All this came after the backup.
  await change(account, 'INBOX', 'Unnamed gone')
  await change(account, 'INBOX', 'Unnamed moved', 'Archive')
  await change(account, 'INBOX', 'Moved', 'Archive')
  // An IMAP subject search matches parts of a subject and ignores case. 'Unnamed gone' therefore
  // had to go first: with both still there, 'Gone' would find two mails and the check in change
  // would fail.
  await change(account, 'INBOX', 'Gone')
  await change(account, 'Drafts', 'Received')
  await (await account.other('INBOX')).mailboxDelete('Projects/Old')
  holdRestoredQueues(db)

  // Of one folder alone, nobody can tell where its mails are now.
  await account.sync({ folders: ['INBOX'] })
  // Four of the six mails have left the server's INBOX, yet all six rows stay and nothing is kept
  // so far.
  assert.deepEqual([account.rows('INBOX').length, kept()], [6, {}])
  // The second round shows that another sync neither adds copies nor takes any away.
  for (const _ of ['first', 'second']) {
    await account.sync()
    assert.deepEqual(kept(), {
      'Restored emails': ['Gone', 'Unnamed gone'],
      'Restored emails/Drafts': ['Received'],
      'Restored emails/Projects/Old': ['Plan'],
    })
    await assertSameAsServer(account, 'INBOX')
    await assertSameAsServer(account, 'Archive')
    // 'Received' lay in Drafts and is gone from the server. The retry pass must not take it for an
    // unsent draft and upload it again.
    await runDraftRetryPass()
    assert.deepEqual(await account.onServer('Drafts'), [])
  }
  const text = db.prepare("SELECT mail_body FROM mails WHERE subject = 'Gone'").pluck().get()
  assert.match(String(text), /The text of Gone/)
  // One message to the user covers both rounds.
  assert.deepEqual(
    world.sent('show-toast').map(({ title }) => title),
    ['Restored emails'],
  )

  // The restore is over by now, so a mail deleted elsewhere simply goes and gets no copy in Local
  // Folders.
  await change(account, 'INBOX', 'Later')
  await account.sync()
  assert.deepEqual(kept()['Restored emails'], ['Gone', 'Unnamed gone'], 'deleted in daily use')
})

test('a folder that is renamed before its first comparison keeps what the backup was restored for', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Plans')
  await account.append('Plans', testMail({ subject: 'House' }))
  await account.sync()
  await change(account, 'Plans', 'House')
  holdRestoredQueues(db)
  // The rename comes before any sync has compared the folder, so the lost mail has to be filed
  // under the new name, 'Dreams'.
  assert.ok((await renameMailboxFolder(account.mailboxId('Plans'), 'Dreams')).ok)
  await account.sync()
  assert.deepEqual(kept()['Restored emails/Dreams'], ['House'])
  assert.equal(isRestoreUnderWay(account.id), false)
})

test('on Gmail, what was archived since a backup is still there', async () => {
  const subjects = ['Filed', 'Dropped', 'Filed here', 'Dropped here']
  for (const subject of subjects.toReversed()) gmail.deliver(testMail({ subject }))
  await onGmail.sync()
  // As the app archives a mail.
  const archive = db.prepare("UPDATE mails SET mailbox_id = ? WHERE mailbox_id = ? AND subject LIKE '% here'")
  // Moves 'Filed here' and 'Dropped here' in the local rows alone, while 'Filed' and 'Dropped'
  // stay in the local INBOX. The backup thus knows mails both in INBOX and in All Mail.
  archive.run(onGmail.mailboxId(ALL_MAIL), onGmail.mailboxId('INBOX'))
  // Earlier tests have filled this folder already, so the result is compared with what was there
  // before.
  const before = kept()['Restored emails'] ?? []

  // The longer subjects come first, because a search for 'Dropped' would also find 'Dropped here'
  // and break the check for a single match.
  for (const subject of subjects.toReversed()) {
    await change(onGmail, 'INBOX', subject)
    // A mail deleted from INBOX alone is still in All Mail and counts as archived. The 'Dropped'
    // ones must leave both folders to be gone.
    if (subject.startsWith('Dropped')) await change(onGmail, ALL_MAIL, subject)
  }
  holdRestoredQueues(db)
  await onGmail.sync()
  // Each lost mail is filed by the folder that its local row was in: 'Dropped' was in INBOX,
  // 'Dropped here' in All Mail.
  assert.deepEqual(kept()['Restored emails'], [...before, 'Dropped'].sort())
  assert.deepEqual(kept()[`Restored emails/${ALL_MAIL}`], ['Dropped here'])
  assert.deepEqual(
    onGmail.rows(ALL_MAIL).map(({ subject }) => subject),
    ['Filed here', 'Filed'],
  )
  assert.deepEqual(onGmail.rows('INBOX'), [])
})

test('a restore ends on Gmail, too, where All Mail is no longer shown to mail programs', async () => {
  const { port } = await world.server()
  const login = { port, user: 'user60@example.test', password: 'secret', provider: 'gmail' }
  const account = await world.addAccount({ own: login })
  for (const subject of ['Hidden', 'Archived']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  const archive = db.prepare("UPDATE mails SET mailbox_id = ? WHERE mailbox_id = ? AND subject = 'Archived'")
  archive.run(account.mailboxId(ALL_MAIL), account.mailboxId('INBOX'))
  const noteState = db.prepare(
    'INSERT INTO mailbox_state (id, mail_account_id, mailbox_path) VALUES (?, ?, ?)',
  )
  noteState.run(account.mailboxId(ALL_MAIL), account.id, ALL_MAIL)
  await change(account, 'INBOX', 'Hidden')
  await change(account, 'INBOX', 'Archived')
  holdRestoredQueues(db)
  await account.sync()
  // 'Archived' has left the server's INBOX too, but its row is in All Mail, which cannot be
  // compared, so the row stays. The restore must still come to its end.
  assert.deepEqual([account.rows('INBOX').length, account.rows(ALL_MAIL).length], [0, 1])
  assert.equal(isRestoreUnderWay(account.id), false)
  assert.ok(kept()['Restored emails']!.includes('Hidden'))
})

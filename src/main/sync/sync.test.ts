/*
 * Runs the real sync against a test server and compares the stored rows with what that server
 * holds. A second client plays the other device, and a proxy in between refuses commands, edits
 * answers or cuts the line to bring about faults. The usual path is to fill folders, sync, change
 * the server or set a fault, sync again and compare. The tests share one world and one database
 * but mostly add an account of their own, so messages sent to the window are filtered by account
 * id. Faults without a count last until the proxy is cleared.
 */
import assert from 'node:assert/strict'
import { after, describe, test } from 'node:test'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { ACCOUNT_SYNC_DEADLINE_MS } from '#main/connections/AccountSyncWatchdog.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { cleanupAllImapConnections } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { resetMailboxForResync } from '#main/folders/MailboxResyncReset.ts'
import { foldersSubsystem } from '#main/folders/subsystem.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'
import { getThreadEvents } from '#main/threads/timeline.ts'
import { accountWithMails, goOffline, moveTo, selection } from '#test/mailWorldActions.ts'
import { testRule } from '#test/rules.ts'
import { assertSameAsServer, startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, whileOffline } from '#test/tagging.ts'
import { syncNewAccount } from './NewAccountSync.ts'

const world = await startMailWorld({ encrypted: true })
foldersSubsystem.join?.()
after(world.close)

const folderPaths = ({ id }: TestAccount) =>
  findAllForMailAccount(id)
    .map(({ path }) => path)
    .sort()
const subjects = (account: TestAccount, path: string) => account.rows(path).map(({ subject }) => subject)

async function fill(account: TestAccount, path: string, names: string[]) {
  for (const subject of names) await account.append(path, testMail({ subject }))
}

// The whole group runs twice, so the results must be the same when the server offers no extensions
// to build on.
for (const withoutExtensions of [false, true]) {
  describe(withoutExtensions ? 'a server without extensions' : 'a server with extensions', () => {
    test('a first sync stores the newest mails first, and in the end all that the server has', async () => {
      const account = await world.addAccount({ withoutExtensions })
      // Every third mail is flagged and unread, the others are read: of 230 mails, 76 are unread,
      // which the folder's count must show at the end.
      for (let number = 1; number <= 230; number++) {
        await account.append(
          'INBOX',
          testMail({ subject: `No. ${number}` }),
          number % 3 ? ['\\Seen'] : ['\\Flagged'],
        )
      }
      await (await account.other()).mailboxCreate('Projects/Übung')
      await fill(account, 'Projects/Übung', ['Nested'])

      assert.equal(await account.sync(), true)
      const syncedAt = db.prepare('SELECT synced_at FROM mail_accounts WHERE id = ?').pluck().get(account.id)
      assert.ok(syncedAt)
      // The parent 'Projects' is left out of the comparison, so it does not matter whether it is
      // stored as a folder.
      assert.deepEqual(
        folderPaths(account).filter(path => path !== 'Projects'),
        ['Archive', 'Drafts', 'INBOX', 'Junk', 'Projects/Übung', 'Sent', 'Trash'],
      )
      // Sorted by pid, the rows stand in the order in which they were written. The newest 200 of
      // 230 mails have the UIDs 31 to 230, so the first 200 rows must all lie above 30 and have
      // their text.
      const inOrderOfWriting = account.rows('INBOX').sort((a, b) => a.pid - b.pid)
      assert.ok(
        inOrderOfWriting
          .slice(0, 200)
          .every(({ uid, mail_body }) => uid > 30 && mail_body.includes('The text of')),
      )
      await assertSameAsServer(account, 'INBOX')
      await assertSameAsServer(account, 'Projects/Übung')
      assert.ok(
        account
          .rows('INBOX')
          .every(row => row.mail_body.includes(`The text of ${row.subject}.`) && row.thread_id),
      )
      const inbox = findAllForMailAccount(account.id).find(({ path }) => path === 'INBOX')!
      assert.deepEqual([inbox.amountMessages, inbox.amountUnseen], [230, 76])
    })

    test('what another program does arrives with the next sync', async () => {
      const account = await world.addAccount({ withoutExtensions })
      await (await account.other()).mailboxCreate('Old')
      await fill(account, 'INBOX', ['Read', 'Moved', 'Deleted', 'Untouched'])
      await fill(account, 'Old', ['Goes with its folder'])
      await account.sync()
      // The second mail, UID 2, is the one that will be moved. Its snooze refers to the row by pid
      // and has to outlive the move.
      const moved = account.rows('INBOX')[1]!
      db.prepare(`
        INSERT INTO snoozed_mails (mail_pid, mail_account_id, original_mailbox_path, wake_at, created_at)
        VALUES (?, ?, 'INBOX', 1, 1)`).run(moved.pid, account.id)

      // Deals with the first sync's numbers: 1 is read, 2 moves to Archive, 3 is deleted and 4
      // stays untouched.
      const other = await account.other('INBOX')
      await other.messageFlagsAdd('1', ['\\Seen'], { uid: true })
      await other.messageMove('2', 'Archive', { uid: true })
      await other.messageDelete('3', { uid: true })
      // As many new as gone: the count alone shows nothing.
      await fill(account, 'INBOX', ['New', 'Newer'])
      await other.mailboxDelete('Old')
      await other.mailboxCreate('Fresh')
      await fill(account, 'Fresh', ['In a new folder'])

      // The remembered folder list is out of date.
      assert.equal(await account.sync({}), true)
      for (const path of ['INBOX', 'Archive', 'Fresh']) await assertSameAsServer(account, path)
      assert.deepEqual(subjects(account, 'INBOX'), ['Read', 'Untouched', 'New', 'Newer'])
      assert.ok(!folderPaths(account).includes('Old'))
      assert.deepEqual(account.rows('Old'), [])
      const snoozed = db.prepare('SELECT mail_pid FROM snoozed_mails WHERE mail_account_id = ?').pluck()
      // The snooze must point to the row that the mail now has in Archive, whichever pid that is.
      assert.equal(snoozed.get(account.id), account.rows('Archive')[0]!.pid)
      assert.ok(world.sent('mail:folders-synced').at(-1)!.mailboxIds.includes(account.mailboxId('Archive')))
    })

    test('a renumbered folder keeps its rows, with their tags, notes and pins', async () => {
      const account = await world.addAccount({ withoutExtensions })
      const other = await account.other()
      // Appended twice, so two rows share one Message-ID and the app has to pair each with a mail
      // of its own.
      const twice = testMail({ subject: 'Twice' })
      const withoutId = testMail({ subject: 'No id', headers: { 'Message-ID': null } })
      const kept = testMail({ subject: 'Kept' })
      await other.mailboxCreate('Work')
      for (const mail of [kept, testMail({ subject: 'Lost' }), twice, twice, withoutId])
        await account.append('Work', mail)
      await account.sync()
      // 'Lost' is not put back later, so it is left out of what has to survive.
      const before = account.rows('Work').filter(({ subject }) => subject !== 'Lost')
      // Tag, note and pin hang on the account and the Message-ID of 'Kept', not on a row number.
      const mail = { account: account.id, identity: before[0]!.message_id }
      db.prepare("INSERT OR IGNORE INTO tags (id, name) VALUES (900, 'Mine')").run()
      db.prepare(
        'INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (900, @account, @identity)',
      ).run(mail)
      db.prepare(
        "INSERT INTO mail_note_metadata (mail_account_id, identity, note, created_at, updated_at) VALUES (@account, @identity, 'Call', 1, 1)",
      ).run(mail)
      db.prepare(
        'INSERT INTO mail_pin_metadata (mail_account_id, identity, pinned_at) VALUES (@account, @identity, 1)',
      ).run(mail)

      await other.mailboxDelete('Work')
      await other.mailboxCreate('Work')
      // The folder is made again under the same name but with another UIDVALIDITY, so none of the
      // stored UIDs mean anything any more.
      await (await world.server({ withoutExtensions })).setUidValidity(account.user, 'Work', 77)
      // The order differs on purpose: 'Kept' goes from UID 1 to 5 and 'No id' from 5 to 1. Rows
      // matched by their old numbers would end up with the wrong mail.
      for (const mail of [withoutId, twice, testMail({ subject: 'New' }), twice, kept])
        await account.append('Work', mail, ['\\Seen'])

      // For all mails at once, for a part of them, and for the one without an id.
      account.proxy.onCommand(/ FETCH .*ENVELOPE/, { refuse: 'NO [UNAVAILABLE] Later' }, 3)
      assert.equal(await account.sync(), true)
      await assertSameAsServer(account, 'Work')
      // Comparing the pid together with the subject shows that the rows were renumbered in place,
      // not deleted and stored again.
      const names = (rows: typeof before) => rows.map(({ pid, subject }) => `${pid} ${subject}`).sort()
      assert.deepEqual(names(account.rows('Work').filter(({ subject }) => subject !== 'New')), names(before))
      assert.ok(account.rows('Work').every(row => row.uid_validity === 77))
      for (const table of ['mail_tag_metadata', 'mail_note_metadata', 'mail_pin_metadata']) {
        assert.ok(
          db
            .prepare(`SELECT 1 FROM ${table} WHERE mail_account_id = @account AND identity = @identity`)
            .get(mail),
          table,
        )
      }
    })

    test('a list that comes back empty or cut costs no mail', async () => {
      const account = await world.addAccount({ withoutExtensions })
      await (await account.other()).mailboxCreate('Work')
      await fill(account, 'Work', ['One', 'Two', 'Three', 'Four'])
      await account.sync()
      // One mail is really gone, so the sync has a reason to search the folder, and the false
      // answers below meet a true deletion.
      await (await account.other('Work')).messageDelete('4', { uid: true })
      const pids = account.rows('Work').map(({ pid }) => pid)

      // The first search answer is empty and the later ones name UID 1 alone. If they were
      // believed, 'Two' and 'Three' would be lost.
      account.proxy.onAnswer(/^\* E?SEARCH/, { edit: () => '* SEARCH' }, 1)
      account.proxy.onAnswer(/^\* E?SEARCH/, { edit: () => '* SEARCH 1' })
      assert.equal(await account.sync(), true)
      // The lines that name the folder turn into a harmless OK, in LIST and in LSUB, so it is
      // missing from the listing while it still exists.
      account.proxy.onAnswer(/^\* (LIST|LSUB) .*Work/, { edit: () => '* OK' })
      await account.sync()
      // 'Four' is gone, and the other three still have the same rows.
      assert.deepEqual(
        account.rows('Work').map(({ pid }) => pid),
        pids.slice(0, 3),
      )
    })
  })
}

test('a sync with nothing to do fetches and searches nothing', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['One'])
  await fill(account, 'Sent', ['Two'])
  await account.sync()
  // Empties the record of commands, so that what follows belongs to the second sync alone.
  account.proxy.commands.length = 0
  assert.equal(await account.sync(), true)
  assert.deepEqual(
    account.proxy.commands.filter(line => /FETCH|SEARCH/.test(line)),
    [],
  )
})

test('a mail that the server will not hand out keeps no other from being stored', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['One', 'Broken', 'Three'])
  // Refuses both the fetch of the whole range 1:3 and that of mail 2 alone. The other two can
  // still be had by asking for them separately.
  account.proxy.onCommand(/UID FETCH (1:3|2) /, { refuse: 'NO Some messages could not be FETCHed' })
  assert.equal(await account.sync(), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['One', 'Three'])

  // The gap and the deletion cancel out in the count.
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  // The app holds two mails of three. With the first deleted the server has two as well, so equal
  // counts must not pass for equal contents.
  assert.equal(await account.sync({}), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['Three'])

  account.proxy.clear()
  assert.equal(await account.sync({}), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['Broken', 'Three'])
})

test('a refused search hides neither the mail that came nor the one that went', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['Gone', 'Stays'])
  await account.sync()
  await (await account.other('INBOX')).messageDelete('1', { uid: true })
  await fill(account, 'INBOX', ['New'])
  // One refusal only: the sync has to find the missing and the new mail in spite of it, and still
  // counts as a success.
  account.proxy.onCommand(/UID SEARCH/, { refuse: 'NO Throttled' }, 1)
  assert.equal(await account.sync({}), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['Stays', 'New'])
})

test('a folder that the server cannot search fails alone', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['Out of reach'])
  await fill(account, 'Trash', ['Behind it'])
  // The answer to a search does not name its folder, so the last SELECT line is remembered to tell
  // which one is meant.
  let selected = ''
  const follow = (line: string) => {
    selected = line
    return line
  }
  account.proxy.onCommand(/ SELECT /, { edit: follow })
  // Turns the closing OK of a search in INBOX into NO and lets other folders through.
  account.proxy.onAnswer(/^\S+ OK Search/, {
    edit: line => (selected.includes('INBOX') ? line.replace('OK', 'NO') : line),
  })
  assert.equal(await account.sync(), false)
  assert.deepEqual(subjects(account, 'Trash'), ['Behind it'])
  // The sync reports a failure, but one bad folder must not hold up the whole account with a
  // back-off.
  assert.equal(BackoffManager.isInBackoff(account.id), false)
  account.proxy.clear()
  assert.equal(await account.sync({}), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['Out of reach'])
})

test('a folder that is gone on the server goes here too, although another cannot be searched', async () => {
  const account = await world.addAccount()
  const other = await account.other()
  await other.mailboxCreate('Broken')
  await other.mailboxCreate('Old')
  await fill(account, 'Broken', ['Kept'])
  await fill(account, 'Old', ['Gone'])
  await account.sync()
  // The rule moves mail into 'Old', so its deletion has to reach the user as a paused rule.
  replaceAutomationRules([
    testRule([['subject', 'contains', 'List']], [['move_to_mailbox', account.mailboxId('Old')]], {
      name: 'Lists',
    }),
  ])

  const selected = { path: '' }
  // The assignment is also the returned value, so the command is noted and passed on unchanged.
  account.proxy.onCommand(/ SELECT /, { edit: line => (selected.path = line) })
  account.proxy.onAnswer(/^\S+ OK Search/, {
    // Covers the new name too, so that the folder stays unsearchable after its rename below.
    edit: line => (/Broken|Renamed/.test(selected.path) ? line.replace('OK', 'NO') : line),
  })
  await fill(account, 'Broken', ['New'])
  await other.mailboxDelete('Old')
  assert.equal(await account.sync(), false)
  assert.ok(!folderPaths(account).includes('Old'))
  const paused = world.sent('mailbox-references-orphaned').map(({ folders, rules }) => [folders, rules])
  // One message names both the folder that went and the rule that relied on it.
  assert.deepEqual(paused, [[['Old'], ['Lists']]])
  assert.deepEqual(subjects(account, 'Broken'), ['Kept'])

  // Nobody knows yet that its mails are those of the old one.
  await other.mailboxRename('Broken', 'Renamed')
  assert.equal(await account.sync(), false)
  // The old folder stays while the renamed one cannot be read, because its rows are the only copy
  // the app has.
  assert.deepEqual(subjects(account, 'Broken'), ['Kept'])
  account.proxy.clear()
  assert.equal(await account.sync(), true)
  assert.ok(!folderPaths(account).includes('Broken'))
  assert.deepEqual(subjects(account, 'Renamed'), ['Kept', 'New'])
})

test('a folder that a short list leaves out stays until the server says that it is gone', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Old')
  await fill(account, 'Old', ['Kept'])
  await account.sync()
  // The folder is missing from one listing, and the question about its state gets an answer for
  // the moment only. Neither proves that it is gone.
  account.proxy.onAnswer(/^\* LIST .*\bOld\b/, { edit: () => '* OK Busy' }, 1)
  account.proxy.onCommand(/ STATUS "?Old\b/, { refuse: 'NO [UNAVAILABLE] Try again later' })
  await account.sync()
  // Makes sure that the app asked about the folder, so that it is not kept merely because the gap
  // went unnoticed.
  assert.ok(account.proxy.commands.some(command => / STATUS "?Old\b/.test(command)))
  assert.deepEqual(subjects(account, 'Old'), ['Kept'])
})

test('a deleted folder goes, also when the server lists it until somebody tries to open it', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Old')
  await fill(account, 'Old', ['Gone'])
  await account.sync()
  await (await account.other('INBOX')).mailboxDelete('Old')
  // Adds a line for 'Old' behind the one for Archive, so the deleted folder shows up once more in
  // the listing. Opening it fails, and that has to settle the matter.
  const edit = (line: string) => `${line}\r\n* LIST (\\HasNoChildren) "/" Old`
  account.proxy.onAnswer(/^\* LIST .*\bArchive\b/, { edit }, 1)
  await account.sync()
  assert.ok(!folderPaths(account).includes('Old'))
})

test('a folder that another device renames keeps its mails here until it was read under its new name', async () => {
  const account = await world.addAccount()
  const other = await account.other()
  await other.mailboxCreate('Old')
  await fill(account, 'Old', ['Kept'])
  await account.sync()
  await other.mailboxRename('Old', 'New')
  // The fresh listing shows 'New' in place of 'Old', but this sync reads Archive alone, so the
  // mails are not known under the new name yet.
  await account.sync({ folders: ['Archive'], forceFreshList: true })
  assert.deepEqual(subjects(account, 'Old'), ['Kept'])
  // The test asks for no other sync: reading the new folder and removing the old one must follow
  // by themselves.
  await until(() => !folderPaths(account).includes('Old'))
  assert.deepEqual(subjects(account, 'New'), ['Kept'])
})

// The two ways to fail differ: a refusal leaves the connection in use, a cut takes it away.
for (const fault of [{ refuse: 'NO [UNAVAILABLE] Try again later' }, { cut: 'before' }] as const) {
  test(`a moved mail keeps its history when its new folder is ${'cut' in fault ? 'cut off' : 'refused'}`, async () => {
    const account = await world.addAccount()
    await fill(account, 'INBOX', ['Moved'])
    await account.sync()
    const { pid, thread_id } = account.rows('INBOX')[0]!
    // An event in the timeline stands for the history. It is tied to the thread and to the row in
    // INBOX, so it would be lost if the mail came back as an unrelated new one.
    createEvent({ thread_id, mail_pid: pid, event_type: 'tag_added' })
    await (await account.other('INBOX')).messageMove('1', 'Archive')
    // The mail has left INBOX while Archive fails twice, so the app sees the departure before the
    // arrival.
    account.proxy.onCommand(/ SELECT "?Archive/, fault, 2)
    await account.sync()
    await account.sync()
    // The count is read through the thread of the row in Archive, so it shows that the event came
    // along with the mail.
    assert.equal(getThreadEvents(account.rows('Archive')[0]!.thread_id!).length, 1)
  })
}

test('a mail that another device moves while all folders are synced is in its new one afterwards, with its history', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Projects')
  await fill(account, 'Projects', ['Moved'])
  await account.sync()
  const { pid, thread_id } = account.rows('Projects')[0]!
  createEvent({ thread_id, mail_pid: pid, event_type: 'tag_added' })
  const { commands } = account.proxy
  commands.length = 0
  // Holds the opening of Projects back for a second, which leaves time to move the mail away while
  // the sync is under way.
  account.proxy.onCommand(/ SELECT "?Projects/, { delay: 1000 }, 1)
  const synced = account.sync()
  // Waits for the command before moving the mail. Archive may have been read by then, without the
  // mail in it, and the sync has to notice the arrival all the same.
  await until(() => commands.some(command => / SELECT "?Projects/.test(command)))
  await (await account.other('Projects')).messageMove('1', 'Archive')
  await synced
  assert.deepEqual(subjects(account, 'Archive'), ['Moved'])
  assert.equal(getThreadEvents(account.rows('Archive')[0]!.thread_id!).length, 1)
})

test('mails that the server refused in one go all come as soon as it hands them out', async () => {
  const account = await world.addAccount()
  await fill(
    account,
    'INBOX',
    Array.from({ length: 70 }, (_, index) => `No. ${index}`),
  )
  await fill(account, 'Trash', ['Another'])
  // No UID FETCH gets through, neither for many mails nor for one, so this is a refusal for the
  // moment and not a case of broken mails.
  account.proxy.onCommand(/UID FETCH /, { refuse: 'NO [LIMIT] Later' })
  assert.equal(await account.sync(), false)
  account.proxy.clear()
  assert.equal(await account.sync({}), true)
  // None of the 70 may have been written off as unreadable during the refusal.
  assert.equal(account.rows('INBOX').length, 70)
})

test('all mail that came since the last sync is fetched as new mail, not as a backlog', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['Before'])
  await account.sync()
  // 210 mails are more than the 200 that a first sync takes with their texts at the start, so a
  // limit of that kind would show here.
  await fill(
    account,
    'INBOX',
    Array.from({ length: 210 }, (_, index) => `No. ${index}`),
  )
  await account.sync()
  const progress = world.sent('imap-sync-progress').filter(({ accountId }) => accountId === account.id)
  assert.ok(!progress.some(({ isBackgroundHydration }) => isBackgroundHydration))
  // One mail from before and 210 new ones, all with their text right after the sync.
  assert.equal(account.rows('INBOX').filter(({ mail_body }) => mail_body.includes('The text of')).length, 211)
})

test('a line that is cut in the middle of a folder is made good by the next attempt', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['One', 'Two', 'Three'])
  // The line breaks at the second mail, after the first has been answered. The attempt that
  // follows belongs to the same sync call, which therefore still returns true.
  account.proxy.onAnswer(/^\* 2 FETCH .*BODY\[/, { cut: 'before' }, 1)
  assert.equal(await account.sync(), true)
  assert.ok(
    world
      .sent('imap-sync-progress')
      .some(({ accountId, stage }) => accountId === account.id && stage === 'account-retry'),
  )
  await assertSameAsServer(account, 'INBOX')
})

test('while many mails come over a connection of their own, the shared one has a folder open and can idle', async () => {
  const account = await world.addAccount()
  await account.sync()
  // Closes the connections of the first sync, so that the next one has to open them again and its
  // SELECT commands can be counted.
  await cleanupAllImapConnections()
  await fill(account, 'INBOX', ['New'])
  account.proxy.commands.length = 0
  // The server claims 1,000 mails where there is one, which makes the app expect a large load
  // without a thousand mails being written.
  account.proxy.onAnswer(/^\* STATUS INBOX/, { edit: line => line.replace('MESSAGES 1', 'MESSAGES 1000') })
  await account.sync()
  // Two connections open INBOX: the one that fetches and the shared one.
  assert.equal(account.proxy.commands.filter(command => / SELECT INBOX/.test(command)).length, 2)
})

test('a folder that the server will not open does not fail the account', async () => {
  const account = await world.addAccount()
  await fill(account, 'Trash', ['Behind it'])
  // A folder closed by its permissions is a lasting state, so unlike a failed search it leaves the
  // result of the sync at true.
  account.proxy.onCommand(/SELECT "?Sent/, { refuse: 'NO [NOPERM] Permission denied' })
  assert.equal(await account.sync(), true)
  assert.deepEqual(subjects(account, 'Trash'), ['Behind it'])
})

test('a new account whose server fails for a moment gets its mail once it answers', async () => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['First'])
  // The faults lie one behind the other: the first login, the first listing and the first two
  // attempts to open INBOX fail, so getting past one leads to the next.
  account.proxy.onCommand(/ AUTHENTICATE /, { refuse: 'NO [UNAVAILABLE] Try again later' }, 1)
  account.proxy.onCommand(/ LIST "" "\*"/, { refuse: 'NO [SERVERBUG] Internal error occurred' }, 1)
  account.proxy.onCommand(/ SELECT "?INBOX/, { refuse: 'NO [INUSE] Mailbox is in use' }, 2)
  assert.equal(await syncNewAccount(account.id, 'New'), true)
  assert.deepEqual(subjects(account, 'INBOX'), ['First'])
  const failures = world.sent('imap-sync-progress').filter(({ accountId }) => accountId === account.id)
  // A failure with no time for a next attempt would tell the user that the app has given up.
  assert.ok(!failures.some(({ stage, nextRetryMs }) => stage === 'account-failed' && nextRetryMs === 0))
})

test('a first sync that takes longer than a cycle may goes on by itself and is no failure', async t => {
  const account = await world.addAccount()
  await fill(account, 'INBOX', ['First'])
  await fill(account, 'Archive', ['Second'])
  // The real functions are kept, since the replacements below call them.
  const { now } = Date
  const wait = setTimeout
  let passDeadline = () => {}
  t.mock.method(globalThis, 'setTimeout', (callback: () => void, ms?: number) => {
    // The timer is recognised by its length. Its callback is kept, so that the test can let the
    // deadline pass at a chosen moment without waiting for it.
    if (ms === ACCOUNT_SYNC_DEADLINE_MS) passDeadline = callback
    return wait(callback, ms)
  })
  // Sets the clock ahead by the whole deadline once the first mail has been answered, so the time
  // allowed appears to be used up.
  const afterDeadline = (line: string) => {
    t.mock.method(Date, 'now', () => now() + ACCOUNT_SYNC_DEADLINE_MS)
    return line
  }
  // Fires the caught deadline while Archive is being opened, so the first pass is interrupted with
  // that folder still unread.
  const interrupted = (line: string) => {
    passDeadline()
    return line
  }
  account.proxy.onAnswer(/^\* 1 FETCH/, { edit: afterDeadline }, 1)
  account.proxy.onCommand(/ SELECT "?Archive/, { edit: interrupted }, 1)
  assert.equal(await syncNewAccount(account.id, 'New'), true)
  assert.deepEqual(subjects(account, 'Archive'), ['Second'])
  const stages = world.sent('imap-sync-progress').filter(({ accountId }) => accountId === account.id)
  // Two starts and one completion: the second pass took over from the first, and no failure was
  // reported in between.
  assert.deepEqual(
    stages.map(({ stage }) => stage).filter(stage => /^account/.test(stage)),
    ['account-start', 'account-start', 'account-complete'],
  )
})

test('flags that the server has for a mail with a waiting change come once that was sent', async () => {
  const account = await accountWithMails(world, 'both')
  // Keeps the read mark waiting, so the sync below meets a mail with an unsent local change.
  account.proxy.onCommand(/ STORE /, { refuse: 'NO [INUSE] Later' })
  await whileOffline(() => writeReadState(selection(account, 'INBOX')[0], true))
  // 'Seen' matches the waiting change, but 'Flagged' is known to the server alone, so it shows at
  // the end whether the server's flags came in.
  await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Seen', '\\Flagged'])
  // As in a folder that is read for the first time.
  db.prepare('UPDATE mailbox_state SET highest_modseq = NULL WHERE id = ?').run(account.mailboxId('INBOX'))
  await account.sync()
  account.proxy.clear()
  // The waiting change has to be sent first; the sync after it then brings the flags that were
  // held back.
  await drainQueue()
  await account.sync()
  assert.deepEqual([...account.rows('INBOX')[0]!.flags].sort(), ['flagged', 'seen'])
})

test('a refused password is reported as such and not tried again', async () => {
  const { port } = await world.server()
  const account = await world.addAccount({ own: { port, user: 'user60@example.test', password: 'wrong' } })
  assert.equal(await account.sync(), false)
  const failures = world.sent('imap-sync-progress').filter(({ accountId }) => accountId === account.id)
  // Exactly one message, marked as a login failure and without a next attempt, as trying the same
  // password again would not help.
  assert.deepEqual(
    failures.map(({ stage, isAuthFailure, nextRetryMs }) => [stage, isAuthFailure, nextRetryMs]),
    [['account-failed', true, 0]],
  )
})

test('the user hears of a server that has been gone for days, though others answer', async () => {
  const account = await world.addAccount()
  await account.sync()
  // Puts the account into its back-off, so that the following syncs are not started by a request
  // of the user.
  for (let count = 0; count < 3; count++) BackoffManager.recordFailure(account.id)
  // Cuts each connection at the server's greeting, so no login is possible.
  account.proxy.onAnswer(/^\* OK/, { cut: 'before' })
  const isTold = async (days: number) => {
    // Sets the last successful sync back by whole days in seconds: 3 days are 259,200 seconds.
    db.prepare('UPDATE mail_accounts SET synced_at = unixepoch() - ? WHERE id = ?').run(
      days * 86_400,
      account.id,
    )
    await syncWhenFree([account.id], {}, { immediate: true })
    // Looks through all messages sent so far, so the call that expects nothing has to come before
    // the one that expects a report.
    return world
      .sent('imap-sync-progress')
      .some(
        ({ accountId, stage, nextRetryMs }) =>
          accountId === account.id && stage === 'account-failed' && nextRetryMs === 0,
      )
  }
  // It is not even tried while it is in its back-off, and then in vain.
  assert.deepEqual([await isTold(1), await isTold(3)], [false, true])
  // Who asks for the mail hears of it at once.
  await syncWhenFree([account.id], { userRequested: true }, { immediate: true })
  // Takes the latest message of this account, because the calls above have left others in the
  // list.
  const last = world.sent('imap-sync-progress').findLast(({ accountId }) => accountId === account.id)
  assert.deepEqual([last?.stage, last?.isSilent, last?.isAwaited], ['account-failed', true, true])
})

test('the user hears of a refused certificate also while a change waits for the server', async t => {
  const account = await accountWithMails(world, 'One')
  const comeBack = goOffline(t)
  // Made offline, so the move waits in the queue and is the first thing to meet the new connection
  // settings.
  await moveTo(selection(account, 'INBOX'), account.id, 'Archive')
  comeBack()
  // Switches the stored account to the encrypted port of the proxy, whose certificate the app does
  // not trust.
  createOrUpdate({
    ...getStoredCredentialsForMailAccount(account.id),
    incoming_port: account.proxy.tlsPort,
    incoming_secure: true,
  })
  // The queue runs into the certificate before the sync does. The sync must still name the cause
  // and not merely report that the server is out of reach.
  await processQueue()
  assert.equal(await syncWhenFree([account.id], {}, { immediate: true }), false)
  const progress = world.sent('imap-sync-progress').filter(({ accountId }) => accountId === account.id)
  assert.equal(progress.at(-1)?.certificateProblem, 'untrusted')
})

test('flags that change elsewhere arrive although the server keeps its MODSEQ', async () => {
  const account = await world.addAccount()
  // The server claims the same value after each change, so the app cannot rely on it to learn that
  // flags have changed.
  account.proxy.onAnswer(/HIGHESTMODSEQ/, {
    edit: line => line.replace(/HIGHESTMODSEQ \d+/, 'HIGHESTMODSEQ 7'),
  })
  for (const path of ['INBOX', 'Archive']) await fill(account, path, ['One', 'Two'])
  await account.sync()
  // Two rounds, so that the second change comes after a sync that has already seen the unchanged
  // value.
  for (const flag of ['\\Seen', '\\Flagged']) {
    for (const path of ['INBOX', 'Archive']) await (await account.other(path)).messageFlagsAdd('1', [flag])
    await account.sync({})
    for (const path of ['INBOX', 'Archive']) await assertSameAsServer(account, path)
  }
})

test('after a folder was fetched anew, the others are still passed over while nothing changes in them', async () => {
  const account = await world.addAccount()
  for (const path of ['INBOX', 'Sent', 'Archive']) await account.append(path, testMail())
  await account.sync()
  const { uid, uid_validity: uidValidity } = account.rows('Sent')[0]!
  // Resets Sent alone. The sync after it reads that folder again, and what is remembered of the
  // others must not suffer from it.
  await resetMailboxForResync(account.id, account.mailboxId('Sent'), { uids: [uid], uidValidity })
  await account.sync({})
  // Marks where the commands of the last sync begin. It may not open INBOX or Archive, in which
  // nothing has changed.
  const { length } = account.proxy.commands
  await account.sync({})
  assert.deepEqual(
    account.proxy.commands.slice(length).filter(line => / SELECT "?(INBOX|Archive)/.test(line)),
    [],
  )
})

for (const isLive of [false, true]) {
  test(`a row with a UID of another folder hides no ${isLive ? 'live' : 'new'} mail`, async () => {
    const account = await world.addAccount()
    await fill(account, 'INBOX', ['First'])
    await fill(account, 'Archive', ['One', 'Two'])
    await account.sync()
    if (isLive) await account.goLive()
    const { pid } = account.rows('Archive')[1]!
    // Puts 'Two', which has UID 2 in Archive, among the rows of INBOX. 'Second' then gets UID 2 in
    // INBOX, so the stray row seems to say that this mail is stored already.
    db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(account.mailboxId('INBOX'), pid)
    await fill(account, 'INBOX', ['Second'])
    // With a live connection the mail has to appear before any sync is asked for.
    if (isLive) await until(() => subjects(account, 'INBOX').includes('Second'))
    await account.sync()
    // Both folders are compared: INBOX must have lost the stray row, and Archive must have 'Two'
    // again.
    for (const path of ['INBOX', 'Archive']) await assertSameAsServer(account, path)
  })
}

/*
 * Sends mails to a test mail server and checks what the app then does with them: whether a rule,
 * the block list and the notifier act, once or not at all. The two tables of roads describe how a
 * mail can come to lie in a folder, and `whoActs` plays each road on a new account and reports the
 * outcome. The tests after them set up single cases by hand, mostly with a sync, then
 * `settleArrivals`, then a wait for notices. All share one world, one database and one list of
 * shown notices. So subjects have to differ between tests, and a test that needs rules replaces
 * the whole set before its mails come.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { createOrUpdate as saveCredentials } from '#main/accounts/saveCredentials.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { automationSubsystem } from '#main/automation/subsystem.ts'
import { holdRestoredQueues } from '#main/backup/full/heldQueues.ts'
import { importMailsFromFile } from '#main/backup/mailImport/mailFileImport.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { beginAccountBatchSync, endAccountBatchSync } from '#main/connections/SyncState.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { invalidateBlockedCache } from '#main/contacts/blockedCache.ts'
import { setContactBlocked } from '#main/contacts/blocking.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { buildMetadataFetchOptions } from '#main/intake/fetchItems.ts'
import { applyFetchedMessage, runPostWriteWorkSingle } from '#main/intake/pipeline/postWriteWork.ts'
import { prepareMailWrite } from '#main/intake/pipeline/prepareMailWrite.ts'
import { writePreparedMail } from '#main/intake/pipeline/writePreparedMail.ts'
import {
  forgetStoredCredentials,
  getStoredCredentialsForMailAccount,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { setMailboxNotificationsEnabled } from '#main/localCopy/folders/MailboxDAO.ts'
import { imapMigrationRequests } from '#main/migration/imap/imapMigrationRequests.ts'
import { scheduleSnooze } from '#main/triage/snooze/scheduleSnooze.ts'
import { processDueSnoozes } from '#main/triage/snooze/wakeUp.ts'
import { notifications } from '#platform/notifications.ts'
import { storeAccount, storeMail } from '#test/mail/storedMails.ts'
import { testRule } from '#test/rules.ts'
import { hydrate, storeFolder } from '#test/storedFolder.ts'
import { failureReport, startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { appearanceOf, noteFolderComplete, noteFolderHead } from './appearance.ts'
import { settleArrivals } from './arrivalSteps.ts'
import { heldArrivals, holdUnfinishedArrivals } from './waitingArrivals.ts'

const world = await startMailWorld()
after(world.close)
automationSubsystem.join?.()

/**
 * Collects the first line of each shown notice over the whole run and is not emptied between
 * tests, so a test filters it by its own subjects or looks at its end.
 */
const notified: string[] = []
mock.method(notifications, 'isSupported', () => true)
// Only a call of `show` is recorded. A notice that is created and then dropped leaves no entry.
mock.method(notifications, 'create', ({ body = '' }: { body?: string }) => ({
  show: () => notified.push(body.split('\n')[0]!),
  on() {},
}))

/** Longer than a notice waits for others. */
const NOTICE_DELAY_MS = 1_000

/**
 * Blocked once for the whole run, so any later test can use this sender for a mail that has to
 * leave the inbox.
 */
const SPAMMER = 'spam@example.net'
await setContactBlocked(SPAMMER, true)

type Mails = string[]

/**
 * Works over a second connection, so the app learns of the mails only from the server. They go in
 * one after the other, which keeps their order, and without flags, so they count as unread. `date`
 * becomes the date of arrival on the server.
 */
async function appendAll(account: TestAccount, path: string, mails: Mails, date?: Date): Promise<void> {
  for (const mail of mails) await (await account.other()).append(path, mail, [], date)
}

/**
 * As another program does it: the app's own rows still name the old folder until it hears of the
 * move from the server.
 */
async function moveAll(account: TestAccount, from: string, to: string): Promise<void> {
  await (await account.other(from)).messageMove('1:*', to)
}

/**
 * The user's move inside the app, in contrast to `moveAll`. Without `pids` all rows of the folder
 * go: `undefined ?? true` gives true, while a false from `includes` stays false.
 */
const moveHere = (account: TestAccount, from: string, to: string, pids?: number[]) =>
  moveMessagesToMailbox(
    account
      .rows(from)
      .filter(({ pid }) => pids?.includes(pid) ?? true)
      .map(({ pid, uid }) => ({
        mailPid: pid,
        mailUid: uid,
        mail_account_id: account.id,
        current_mailbox_path: from,
      })),
    account.id,
    to,
  )

const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60_000)

/** As if the folders had last been read so long ago. */
const lookAwayFor = (days: number) =>
  db.prepare('UPDATE folder_readings SET complete_at = ?').run(daysAgo(days).getTime())

/** In the folder of what they answer. */
async function appendAnswers(account: TestAccount, mails: Mails): Promise<void> {
  // Replaces the sender of all three mails, the blocked one too, so only the check for own answers
  // can keep the rule and the notifier away. The capitals make sure that addresses are compared
  // without regard to case. The dot stops before the line break, so the header keeps its line end.
  const answers = mails.map(mail => mail.replace(/^From: .*/m, `From: ${account.user.toUpperCase()}`))
  await appendAll(account, 'INBOX', answers)
}

/**
 * One way for the three mails of `whoActs` to get into the account.
 */
interface Road {
  /** Where the mails lie when the account is first read. */
  before?: string
  /**
   * Runs after the first sync. What it returns is ignored, and what it leaves on the server is
   * picked up by the syncs that `whoActs` does next.
   */
  play(account: TestAccount, mails: Mails): Promise<unknown>
}

/** Everybody acts, once; but in a new folder, notifications are off. */
const ARRIVING: Record<string, Road> = {
  'arrives in a watched folder': {
    // The folder is watched before the mails come, so no sync is needed. Of three mails one
    // remains in the inbox: the rule takes the offer to Trash, and the block takes the spam to
    // Junk.
    async play(account, mails) {
      await account.goLive()
      await appendAll(account, 'INBOX', mails)
      await until(async () => (await account.onServer('INBOX')).length === 1)
    },
  },
  'arrives between two syncs': { play: (account, mails) => appendAll(account, 'INBOX', mails) },
  'arrives while the folder is renumbered': {
    // A new UIDVALIDITY voids all UIDs known so far, so the next sync has to read the folder
    // afresh. The mails came after the first reading and must still count as arrived.
    async play(account, mails) {
      await appendAll(account, 'INBOX', mails)
      await (await world.server()).setUidValidity(account.user, 'INBOX', 4711)
    },
  },
  'came days ago, while nobody looked': {
    // The last reading is put three days back and the mails come two days back, so they are newer
    // than what the app has seen.
    async play(account, mails) {
      lookAwayFor(3)
      await appendAll(account, 'INBOX', mails, daysAgo(2))
    },
  },
  'arrives on a device whose clock is days ahead': {
    // The dates are as old as on the road of the copied mail further down. There, a mail of today
    // is synced first; here nothing newer has been read, so an old date alone must not make a mail
    // pass for an old one.
    play: (account, mails) => appendAll(account, 'INBOX', mails, daysAgo(3)),
  },
  'is the first in a folder that the server has just made for it': {
    // The folder is created after the first sync, so the app has no earlier reading of it to
    // compare with.
    async play(account, mails) {
      await (await account.other()).mailboxCreate('New')
      await appendAll(account, 'New', mails)
    },
  },
  'is a list’s copy of what the user has sent': {
    before: 'Sent',
    // The copy differs from the mail in Sent only by the List-Id line put before it. It must not
    // pass for the known mail, moved from one folder to the other.
    async play(account, mails) {
      await appendAll(
        account,
        'INBOX',
        mails.map(mail => `List-Id: <walks.example.org>\r\n${mail}`),
      )
    },
  },
  'is filed into two folders by the server': {
    // Both copies get the same date, as one delivery would give them. Six mails lie on the server,
    // but the expected result is that of three: one offer in Trash, one spam in Junk and one
    // notice.
    async play(account, mails) {
      const now = new Date()
      for (const path of ['INBOX', 'Archive']) await appendAll(account, path, mails, now)
    },
  },
}

/** Nobody acts. */
const APPEARING: Record<string, Road> = {
  'is there when the account is first read': { before: 'INBOX', play: async () => {} },
  'gets its text later': {
    before: 'INBOX',
    // Takes the text away from rows that are already stored and fetches it again. The assertion at
    // the end proves that the texts did come, since otherwise the road would pass without having
    // tested anything.
    async play(account) {
      const pids = account.rows('INBOX').map(({ pid }) => pid)
      db.prepare(
        "UPDATE mails SET mail_body = '__ZV_METADATA__' WHERE pid IN (SELECT value FROM json_each(?))",
      ).run(JSON.stringify(pids))
      await hydrate(account, { INBOX: account.rows('INBOX').map(({ uid }) => uid) })
      assert.ok(account.rows('INBOX').every(row => row.mail_body.includes('The text of')))
    },
  },
  'is imported from a file': {
    // The mbox format needs a line starting with "From " before each message. The count makes sure
    // that all three got in before the absence of any action is judged.
    async play(account, mails) {
      const filePath = join(world.database.folder, 'mbox')
      writeFileSync(filePath, mails.map(mail => `From - ${new Date().toUTCString()}\r\n${mail}\r\n`).join(''))
      const place = { mail_account_id: account.id, mailbox_path: 'INBOX' }
      const { importedCount } = await importMailsFromFile({ format: 'mbox', filePath, ...place })
      assert.equal(importedCount, 3)
    },
  },
  'comes with a move from another server': {
    // The mails lie in a second account that this road does not sync, and the migration copies
    // them over. Without the wait for the end of this very session, `whoActs` could sync before
    // the copies are there.
    async play(account, mails) {
      const from = await world.addAccount()
      await appendAll(from, 'INBOX', mails)
      const started = imapMigrationRequests['imap-migrate:start']({} as never, {
        source: { mode: 'existing', accountId: from.id },
        destination: { mode: 'existing', accountId: account.id },
        folderMappings: [
          { sourcePath: 'INBOX', destinationPath: 'INBOX', enabled: true, sourceMessageCount: mails.length },
        ],
        deltaMode: true,
        maxRetries: 1,
      })
      assert.ok(started.ok)
      await until(() =>
        world.sent('imap-migrate:complete').find(({ sessionId }) => sessionId === started.sessionId),
      )
    },
  },
  'is copied by another program, days after it came elsewhere': {
    // The sync of a mail of today brings the account up to date. Mails dated three days back that
    // show up only after it cannot have just been delivered.
    async play(account, mails) {
      lookAwayFor(10)
      await appendAll(account, 'Archive', [testMail({ subject: 'Newer' })])
      await account.sync()
      await appendAll(account, 'INBOX', mails, daysAgo(3))
    },
  },
  'lies in the mailbox that the account is pointed at': {
    // The second account's credentials are saved under the first account, without their id so that
    // they do not pass for the second one's entry. From then on the first account reads the other
    // mailbox, so `onServer` has to look there too.
    async play(account, mails) {
      lookAwayFor(10)
      const other = await world.addAccount()
      await appendAll(other, 'INBOX', mails, daysAgo(3))
      const credentials = getStoredCredentialsForMailAccount(other.id)
      saveCredentials({ ...credentials, id: undefined, mail_account_id: account.id })
      account.onServer = other.onServer
    },
  },
  'came between a backup and its restore': {
    // The mails are on the server but not yet in the database when it is treated as restored. The
    // user may have dealt with them before the restore, so the next sync must store them without
    // anybody acting.
    async play(account, mails) {
      await appendAll(account, 'INBOX', mails)
      holdRestoredQueues(db)
    },
  },
  'is an answer that another program keeps beside what it answers': { play: appendAnswers },
  'is such an answer, behind whose row the sync is cut off': {
    // The break leaves mails held, so they are judged by `settleArrivals` instead of on arrival.
    // That path has to recognise an own answer as well.
    async play(account, mails) {
      await appendAnswers(account, mails)
      await storeFolder(account, 'INBOX', 'source', { isCutOff: true })
      // On a busy machine, the first rows are not yet all three.
      assert.ok(heldArrivals().length > 0)
    },
  },
  'is moved away and back by the user': {
    before: 'INBOX',
    // Each call reads the rows of its source folder anew, so the way back uses the UIDs that the
    // mails got in Archive.
    async play(account) {
      await moveHere(account, 'INBOX', 'Archive')
      await moveHere(account, 'Archive', 'INBOX')
    },
  },
  'wakes from a snooze': {
    before: 'INBOX',
    // The snooze is set an hour ahead and then put into the past by hand, so all three are due at
    // once and the test need not wait.
    async play(account) {
      for (const { pid } of account.rows('INBOX'))
        await scheduleSnooze({ mailPid: pid, wake_at: Date.now() + 3_600_000 })
      db.prepare('UPDATE snoozed_mails SET wake_at = 1').run()
      assert.equal(await processDueSnoozes(), 3)
    },
  },
  'is moved by another program': {
    before: 'Archive',
    play: account => moveAll(account, 'Archive', 'INBOX'),
  },
  'the user moves when another device has just moved it': {
    before: 'INBOX',
    // No sync happens between the two moves, so the app still has rows for the inbox and asks for
    // UIDs that are no longer there.
    async play(account) {
      await moveAll(account, 'INBOX', 'Archive')
      await moveHere(account, 'INBOX', 'Lists')
    },
  },
  'is copied by another program': {
    before: 'Archive',
    // Unlike after a move, the originals stay, so each mail then lies in both folders.
    async play(account) {
      await (await account.other('Archive')).messageCopy('1:*', 'INBOX')
    },
  },
  'is moved out of the watched folder and back': {
    before: 'INBOX',
    // The waits separate the two moves: the app must first have dropped its rows and then have
    // stored new ones. Otherwise it might see only the final state and miss that anything moved.
    async play(account) {
      await account.goLive()
      await moveAll(account, 'INBOX', 'Archive')
      await until(() => account.rows('INBOX').length === 0)
      await moveAll(account, 'Archive', 'INBOX')
      await until(() => account.rows('INBOX').length === 3)
    },
  },
  'lies in a folder that another program renames': {
    before: 'Lists',
    async play(account) {
      await (await account.other()).mailboxRename('Lists', 'Clubs')
    },
  },
  'another device has deleted, though the server keeps it': {
    // These mails really are new to the app. Only the deletion mark, which `readArrivedMail` looks
    // for first, keeps everybody from acting.
    async play(account, mails) {
      for (const mail of mails) await account.append('INBOX', mail, ['\\Deleted'])
    },
  },
  'has no Message-ID and is renumbered': {
    before: 'INBOX',
    // With new UIDs and no Message-ID, neither of the usual keys connects the mails to their old
    // rows, and yet they must be known as old. The loop that registers these tests drops the
    // header by looking for the words in this road's name.
    async play(account) {
      await (await world.server()).setUidValidity(account.user, 'INBOX', 4712)
    },
  },
}

/**
 * Makes the subjects of each road unique, as the notices and toasts of all roads end up in the
 * same lists.
 */
let roadNumber = 0

/**
 * Plays one road with three mails: one that the rule takes, one from the blocked sender and one
 * that only the notifier cares for. Returns what each of them did.
 */
async function whoActs({ before, play }: Road, headers: Record<string, string | null>) {
  const road = `road ${++roadNumber}`
  const mails = [
    testMail({ subject: `Offer ${road}`, headers }),
    testMail({ subject: `Spam ${road}`, headers: { ...headers, From: SPAMMER } }),
    testMail({ subject: `News ${road}`, headers }),
  ]
  // The rules are in place before the account exists. So mails that lie there at the first sync
  // would meet them too, if they were wrongly taken for arrivals.
  replaceAutomationRules([
    testRule([['subject', 'equals', `Offer ${road}`]], [['notify', road], ['move_to_trash']]),
  ])
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Lists')
  if (before) await appendAll(account, before, mails)
  await account.sync()
  await play(account, mails)
  // The second round must change nothing. A mail that was acted on twice would show as a second
  // toast or notice.
  for (let round = 0; round < 2; round++) {
    await account.sync()
    await settleArrivals()
  }
  await delay(NOTICE_DELAY_MS)
  // The folders are listed as a whole, so a stray or doubled mail shows as well. In the filter for
  // notices the leading space matters: "News road 7" ends with " road 7", but the rule's own text
  // "road 7" does not.
  return {
    rule: world.sent('show-toast').filter(({ message }) => message === road).length,
    trash: (await account.onServer('Trash')).map(({ subject }) => subject),
    junk: (await account.onServer('Junk')).map(({ subject }) => subject),
    // But for the rule's own.
    notifications: notified.filter(text => text.endsWith(` ${road}`)),
    road,
  }
}

for (const [name, road] of Object.entries(ARRIVING)) {
  test(`a mail that ${name} meets the rules, the blocks and the notifier once`, async () => {
    // From here `name` is the text of the road, such as "road 7", and no longer the key of the
    // table. The subjects expected below are built from it.
    const { road: name, ...acted } = await whoActs(road, {})
    // The offer is not among the notices, since a rule moves it to Trash, nor is the spam. Only
    // the news is announced, except in a folder that is new.
    assert.deepEqual(acted, {
      rule: 1,
      trash: [`Offer ${name}`],
      junk: [`Spam ${name}`],
      notifications:
        road === ARRIVING['is the first in a folder that the server has just made for it']
          ? []
          : [`News ${name}`],
    })
  })
}

for (const [name, road] of Object.entries(APPEARING)) {
  test(`nobody acts on a mail that ${name}`, async () => {
    const headers: Record<string, null> = name.includes('no Message-ID') ? { 'Message-ID': null } : {}
    const { road: _, ...acted } = await whoActs(road, headers)
    assert.deepEqual(acted, { rule: 0, trash: [], junk: [], notifications: [] })
  })
}

test('of a mail that comes directly and through a list the user hears once, of two from a scanner twice', async () => {
  const account = await world.addAccount()
  await account.sync()
  const headers = { 'Message-ID': '<always@x>' }
  const direct = testMail({ subject: 'Noon?', headers: { 'Message-ID': '<noon@x>' } })
  // The first two share a Message-ID, and the second differs only by what a mailing list adds, so
  // they are one mail to the user. The two scans share an ID as well, but their texts differ, so
  // both have to be announced.
  await appendAll(account, 'INBOX', [
    direct,
    `List-Id: <walks.x>\r\n${direct.trimEnd()}\r\n____\r\nwalks mailing list\r\n`,
    testMail({ subject: 'Scan', body: 'A page.', headers }),
    testMail({ subject: 'Scan', body: 'Two pages.', headers }),
  ])
  await account.sync()
  await settleArrivals()
  await delay(NOTICE_DELAY_MS)
  // Sorted, since the order of the notices is not fixed. The next assertion rules out a second
  // "Noon?" further up in the list.
  assert.deepEqual(notified.slice(-3).sort(), ['Noon?', 'Scan', 'Scan'])
  assert.equal(notified.filter(text => text === 'Noon?').length, 1)
})

test('a mail that a rule moves is announced only if its target account is signed out', async () => {
  const [account, archive, restored] = [
    await world.addAccount(),
    await world.addAccount(),
    await world.addAccount(),
  ]
  for (const each of [account, archive, restored]) await each.sync()
  replaceAutomationRules([
    testRule([['subject', 'contains', 'Lab']], [['move_to_mailbox', archive.mailboxId('Archive')]]),
    testRule([['subject', 'contains', 'Ward']], [['move_to_mailbox', restored.mailboxId('Archive')]]),
  ])
  // While the target account can be reached, the rule moves the mail, and no notice may come of
  // it.
  await appendAll(account, 'INBOX', [testMail({ subject: 'Lab, moved' })])
  await account.sync()
  await until(() => archive.rows('Archive').length === 1)

  // Open connections have to go first, or the app could go on using one without a new login, and
  // the refusal below would not be met.
  for (const { id } of [archive, restored]) await cleanupImapConnectionForAccount(id)
  archive.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { refuse: 'NO [AUTHENTICATIONFAILED] Wrong password' })
  await archive.sync().catch(() => {})
  // The second way of being signed out: the account exists, but no credentials are stored for it,
  // as opposed to credentials that the server refuses.
  forgetStoredCredentials(restored.id)
  await appendAll(account, 'INBOX', [testMail({ subject: 'Lab, left' }), testMail({ subject: 'Ward, left' })])
  await account.sync()
  await settleArrivals()
  await delay(NOTICE_DELAY_MS)
  assert.equal(account.rows('INBOX').length, 2)
  assert.deepEqual(
    notified.filter(text => /^(Lab|Ward),/.test(text)),
    ['Lab, left', 'Ward, left'],
  )
})

test('a mail that a rule should have moved, but could not, is announced', async () => {
  const [account, second] = [await world.addAccount(), await world.addAccount()]
  await second.sync()
  const other = await account.other()
  await other.mailboxCreate('Lists')
  await account.sync()
  replaceAutomationRules([
    testRule([['subject', 'starts_with', 'Gone']], [['move_to_mailbox', account.mailboxId('Lists')]]),
    testRule([['subject', 'starts_with', 'Full']], [['move_to_archive']]),
    testRule([['subject', 'ends_with', 'moved']], [['move_to_trash']]),
    testRule([['subject', 'ends_with', 'across']], [['move_to_mailbox', second.mailboxId('Archive')]]),
  ])
  // The server turns down moves to Archive only, so the rule for Trash still works and serves as
  // the counterpart.
  account.proxy.onCommand(/ UID MOVE .*Archive/, { refuse: 'NO [OVERQUOTA] Full' })
  await appendAll(account, 'INBOX', [testMail({ subject: 'Full, by sync' })])
  await account.sync()
  await settleArrivals()
  await account.goLive()
  // As another device does it.
  await other.mailboxDelete('Lists')
  const subjects = ['Gone, live', 'Full, live', 'Live, moved']
  await appendAll(
    account,
    'INBOX',
    subjects.map(subject => testMail({ subject })),
  )
  // Once this mail is in Trash, the rules have run on a live arrival. It is also the one of the
  // three that leaves the inbox.
  await until(async () => (await account.onServer('Trash')).length === 1)
  // Another device is quicker.
  const uid = await account.append('Archive', testMail({ subject: 'Live, across' }))
  // Holds back each fetch of a whole message for a second, so the other device can take the mail
  // away before the app is through with it.
  account.proxy.onCommand(/ UID FETCH .*BODY\.PEEK\[\]/, { delay: 1_000 })
  await (await account.other('Archive')).messageMove(String(uid), 'INBOX', { uid: true })
  await until(() => account.rows('INBOX').length === 4)
  // Four is the place in the inbox, not a UID: before it lie "Full, by sync", "Gone, live" and
  // "Full, live". As the mail is gone when its rule fails, `isStillThere` gives false and no
  // notice follows.
  await (await account.other('INBOX')).messageMove('4', 'Archive')
  await delay(3 * NOTICE_DELAY_MS)
  assert.deepEqual(notified.filter(text => /^(Full|Gone|Live),/.test(text)).sort(), [
    'Full, by sync',
    'Full, live',
    'Gone, live',
  ])
})

test('a mail that one rule files and a later one brings back to the inbox is announced', async () => {
  const account = await world.addAccount()
  await account.sync()
  // Both rules match "Choir, urgent". Its notice depends on where the mail ends up, not on the
  // first move, while plain "Choir" stays in Archive.
  replaceAutomationRules([
    testRule([['subject', 'contains', 'Choir']], [['move_to_mailbox', account.mailboxId('Archive')]]),
    testRule([['subject', 'contains', 'urgent']], [['move_to_mailbox', account.mailboxId('INBOX')]]),
  ])
  await appendAll(account, 'INBOX', [testMail({ subject: 'Choir' }), testMail({ subject: 'Choir, urgent' })])
  await account.sync()
  await settleArrivals()
  await delay(NOTICE_DELAY_MS)
  assert.deepEqual(
    account.rows('INBOX').map(mail => mail.subject),
    ['Choir, urgent'],
  )
  assert.deepEqual(
    notified.filter(text => text.startsWith('Choir')),
    ['Choir, urgent'],
  )
})

test('a mail that a rule files is announced once where its folder has notifications, unless the rule marks it as read', async () => {
  const account = await world.addAccount()
  await account.sync()
  const filed = (word: string, ...more: [string][]) =>
    testRule([['subject', 'contains', word]], [['move_to_mailbox', account.mailboxId('Archive')], ...more])
  replaceAutomationRules([filed('Contract'), filed('Report', ['mark_as_read'])])
  // Turns the usual case round: the target folder announces and the inbox does not. So "Contract"
  // is told of, "Neither of them" is not, and "Report" is not either, as its rule marks it as
  // read.
  setMailboxNotificationsEnabled(account.mailboxId('Archive'), true)
  setMailboxNotificationsEnabled(account.mailboxId('INBOX'), false)
  await account.goLive()
  const subjects = ['Contract', 'Report', 'Neither of them']
  await appendAll(
    account,
    'INBOX',
    subjects.map(subject => testMail({ subject })),
  )
  await until(() => account.rows('Archive').length === 2)
  // Reads Archive once more after the move, which must not lead to a second notice for the same
  // mail.
  await account.sync()
  await delay(2 * NOTICE_DELAY_MS)
  assert.deepEqual(
    notified.filter(text => subjects.includes(text)),
    ['Contract'],
  )
})

test('what comes to a new account after its inbox was first seen has arrived, though the inbox was not stored yet', () => {
  // Noted before the account is stored. With the same UID validity, 5, on both sides, UID 1 counts
  // as there before and UID 2 as arrived.
  noteFolderHead('900-INBOX', 5, 1)
  storeAccount(900)
  for (const uid of [1, 2])
    storeMail(90_000 + uid, { uid, uid_validity: 5, mailbox_id: '900-INBOX', date: Date.now() })
  assert.deepEqual([90_001, 90_002].map(appearanceOf), ['there before', 'arrived'])
})

test('rules and the clean-up of a bounce wait for a sync, leave alone what the user has moved meanwhile, and outlast a quit', async () => {
  const account = await world.addAccount()
  await account.sync()
  replaceAutomationRules([testRule([['subject', 'starts_with', 'Waiting']], [['move_to_trash']])])
  world.database.settings.set('appSettings.bounce', { autoCleanup: 'mark-read' })
  for (const subject of ['Waiting 1', 'Waiting 2', 'Waiting 3'])
    await account.append('INBOX', testMail({ subject }))
  await account.append('INBOX', failureReport('Undeliverable'))
  // From here the account counts as being synced, though no sync runs. All four mails are
  // therefore held: three for the rule and one for the clean-up of the bounce.
  const token = beginAccountBatchSync(account.id)
  await account.goLive()
  await until(() => account.rows('INBOX').length === 4)
  await until(() => heldArrivals().length === 4)
  // Must do nothing, as the sync still has the account. `settleOne` leaves such mails held.
  await settleArrivals()
  const [moved, , unfinished] = account.rows('INBOX')
  await moveHere(account, 'INBOX', 'Archive', [moved!.pid])
  // As when the app ended between the row and whoever acts on it.
  db.prepare('UPDATE automation_pending_rules SET held_at = 0 WHERE pid = ?').run(unfinished!.pid)
  // The syncing state ends without any new mail. The next pass finds "Waiting 1" no longer in its
  // place and drops it, moves "Waiting 2" and cleans up the bounce, but does not yet see "Waiting
  // 3".
  endAccountBatchSync(account.id, token)
  await settleArrivals()
  const subjects = async (path: string) => (await account.onServer(path)).map(({ subject }) => subject)
  assert.deepEqual([await subjects('Archive'), await subjects('Trash')], [['Waiting 1'], ['Waiting 2']])
  assert.ok(
    (await account.onServer('INBOX')).some(mail => mail.flags.has('\\Seen')),
    'the bounce is read',
  )
  // Called without pids, it takes up what was left unfinished, here "Waiting 3", which the next
  // pass then moves.
  holdUnfinishedArrivals()
  await settleArrivals()
  assert.deepEqual(await subjects('Trash'), ['Waiting 2', 'Waiting 3'])
})

test('a mail from before the weekend has arrived, also when a sync ends while it is still being read', async () => {
  const account = await world.addAccount()
  await account.sync()
  replaceAutomationRules([testRule([['subject', 'starts_with', 'Friday']], [['move_to_trash']])])
  lookAwayFor(4)
  await appendAll(account, 'Archive', [testMail()])
  // Stores only Archive. The inbox keeps its reading of four days ago, so a mail dated three days
  // back is newer than that.
  await storeFolder(account, 'Archive')
  await appendAll(account, 'INBOX', [testMail({ subject: 'Friday' })], daysAgo(3))
  const client = await account.other('INBOX')
  const [message] = await client.fetchAll('1', { ...buildMetadataFetchOptions(), source: true })
  const mailboxId = account.mailboxId('INBOX')
  const folder = { mailAccount: findAccount(account.id)!, mailbox: { path: 'INBOX' }, mailboxId }
  // The folder is noted as complete as soon as the row exists, while the mail is still being
  // worked on. Had its arrival been judged by that new reading, a mail of three days ago would
  // look old and the rule would not run.
  await applyFetchedMessage(
    { ...folder, message: message!, uidValidity: selectedValidityIfPath(client, 'INBOX') },
    {
      async maybeYield() {
        if (account.rows('INBOX').length > 0) await noteFolderComplete(mailboxId)
      },
    },
  )
  await settleArrivals()
  assert.equal((await account.onServer('Trash')).length, 1)
})

test('a mail that a watched folder stores right before the sync meets the rules once, also after a restart', async () => {
  const account = await world.addAccount()
  await account.sync()
  replaceAutomationRules([testRule([['subject', 'equals', 'Twice seen']], [['notify', 'Twice seen']])])
  await appendAll(account, 'INBOX', [testMail({ subject: 'Twice seen' })])
  const client = await account.other('INBOX')
  const [message] = await client.fetchAll('1', { ...buildMetadataFetchOptions(), source: true })
  const mailboxId = account.mailboxId('INBOX')
  const folder = { mailAccount: findAccount(account.id)!, mailbox: { path: 'INBOX' }, mailboxId }
  const uidValidity = selectedValidityIfPath(client, 'INBOX')
  const item = await prepareMailWrite({ ...folder, message: message!, uidValidity })
  // Holding the lock makes the sync wait until the other path has stored the mail. `storing` is
  // returned inside an object because an async function would wait for a bare promise, and this
  // one cannot settle before the lock is free.
  const { storing } = await withTransactionLock(async () => {
    const storing = storeFolder(account, 'INBOX')
    await until(() => account.proxy.commands.some(line => / UID FETCH /.test(line)))
    // By then it has looked for the row, and waits for this lock.
    await delay(500)
    await runPostWriteWorkSingle(writePreparedMail(item!, folder), item!, folder)
    return { storing }
  })
  await storing
  // Does what a restart would do. If the first pass had left the mail marked as unfinished, the
  // rule would run again and show a second toast.
  holdUnfinishedArrivals()
  await settleArrivals()
  assert.equal(world.sent('show-toast').filter(({ message }) => message === 'Twice seen').length, 1)
})

test('while nobody can tell who is blocked, no mail passes for a welcome one', async () => {
  const account = await world.addAccount()
  await account.sync()
  // Without this the answer could come from memory, and the missing table below would go
  // unnoticed.
  invalidateBlockedCache()
  db.exec('ALTER TABLE blocked_patterns RENAME TO away')
  await appendAll(account, 'INBOX', [testMail({ headers: { From: SPAMMER } })])
  await account.sync()
  // The mail was stored while the blocks could not be read, so it had to be held rather than let
  // through. Now that the table is back, it has to end up in Junk.
  db.exec('ALTER TABLE away RENAME TO blocked_patterns')
  await account.sync()
  await settleArrivals()
  assert.deepEqual(
    [(await account.onServer('INBOX')).length, (await account.onServer('Junk')).length],
    [0, 1],
  )
})

test('a blocked mail whose move breaks off does not stay in the inbox', async t => {
  const account = await world.addAccount()
  await account.sync()
  const prepare = db.prepare.bind(db)
  // Lets one kind of query fail and passes everything else on to the real `prepare`, which was
  // bound beforehand so that the replacement does not call itself.
  const fault = t.mock.method(db, 'prepare', (sql: string) => {
    if (sql.includes('AS seen')) throw new Error('disk I/O error')
    return prepare(sql)
  })
  await appendAll(account, 'INBOX', [testMail({ headers: { From: SPAMMER } })])
  await account.sync()
  await settleArrivals()
  fault.mock.restore()
  // `moveBlocked` ends an arrival only after the move has succeeded. So the mail is still held
  // after the failed passes, and this one can finish the job.
  await settleArrivals()
  assert.deepEqual(
    [(await account.onServer('INBOX')).length, (await account.onServer('Junk')).length],
    [0, 1],
  )
})

test('blocked mail and failure reports that the user has read and filed on another device stay there', async () => {
  const account = await world.addAccount()
  await (await account.other()).mailboxCreate('Kept')
  await account.sync()
  world.database.settings.set('appSettings.bounce', { autoCleanup: 'mark-read-archive' })
  // Four mails, one of each kind read and one unread. The read ones count as filed by the user and
  // stay; the unread ones leave the folder, so exactly two mails with the flag remain.
  for (const flags of [['\\Seen'], []])
    for (const mail of [testMail({ headers: { From: SPAMMER } }), failureReport('Undeliverable')])
      await account.append('Kept', mail, flags)
  await account.sync()
  await settleArrivals()
  assert.deepEqual(
    (await account.onServer('Kept')).map(({ flags }) => flags.has('\\Seen')),
    [true, true],
  )
})

test('without a Junk folder, blocked mail goes to Trash', async () => {
  const account = await world.addAccount()
  await account.sync()
  // Takes the role from the folder in the database only. The folder is still on the server, but
  // the app no longer knows it as Junk.
  db.prepare('UPDATE mailboxes SET special_use = NULL WHERE id = ?').run(account.mailboxId('Junk'))
  await account.goLive()
  await appendAll(account, 'INBOX', [testMail({ headers: { From: SPAMMER } })])
  await until(async () => (await account.onServer('Trash')).length === 1, 10_000)
})

test('two mails under one Message-ID, and a mail to oneself, meet the rules each', async () => {
  const account = await world.addAccount()
  await account.sync()
  replaceAutomationRules([testRule([['subject', 'starts_with', 'Scan']], [['move_to_trash']])])
  const headers = { 'Message-ID': '<scanner@example.org>' }
  // This copy shares its Message-ID and subject with a mail that comes to the inbox. That must not
  // make the incoming one pass for a known mail.
  await account.append('Sent', testMail({ subject: 'Scan 1', headers }))
  // The Received line shows that a server has passed the mail on, so it cannot be an own answer.
  // Both mails must reach Trash, although they have the same Message-ID.
  for (const subject of ['Scan 1', 'Scan 2'])
    await account.append('INBOX', testMail({ subject, headers: { ...headers, Received: 'from here' } }))
  await account.sync()
  await settleArrivals()
  assert.deepEqual((await account.onServer('Trash')).map(({ subject }) => subject).sort(), [
    'Scan 1',
    'Scan 2',
  ])
})

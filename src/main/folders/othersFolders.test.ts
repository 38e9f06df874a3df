/*
 * Checks, against real Dovecot servers, how the app treats public folders as opposed to the
 * account's own: which folders get a role, and what rules, blocks, snoozing, failure reports and
 * archiving may touch. One server separates paths with slashes, the other with dots. Apart from
 * the test on the dotted server, the tests share one account and run in order, since later ones
 * use folders that earlier ones have created. Mails pile up in them too, so some checks filter by
 * subject.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import {
  collectScopeMailRefs,
  countScopeMails,
  leaveStayingMails,
} from '#main/actions/bulk/scopeCollection.ts'
import { settleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { countBlockedSenderMails } from '#main/contacts/blockedSenderMoves.ts'
import { setContactBlocked } from '#main/contacts/blocking.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ensureRoleFolder } from '#main/localCopy/folders/expectedFolder.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { runPostSendAction } from '#main/sending/sentCopies/postSendAction.ts'
import { ensureSnoozedMailbox, snoozedFolderPaths } from '#main/triage/snooze/snoozedFolder.ts'
import { wakeOrphanedSnoozedMail } from '#main/triage/snooze/wakeUp.ts'
import { moveTo, selection } from '#test/mailWorldActions.ts'
import { testRule } from '#test/rules.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { inFolder } from '#test/storedFolder.ts'
import { failureReport, startMailWorld, testMail, until } from '#test/syncedAccount.ts'

const world = await startMailWorld()
const [server, dotted] = await Promise.all([
  startDovecot({ publicFolders: true }),
  startDovecot({ publicFolders: true, dottedPaths: true }),
])
after(async () => {
  await world.close()
  await Promise.all([server.stop(), dotted.stop()])
})
const login = { port: server.port, user: 'alice@example.test', password: 'secret' }
const account = await world.addAccount({ own: login })
/**
 * Paths in the order archive, trash, sent, with undefined where no folder has the role.
 */
const roles = () => ['archive', 'trash', 'sent'].map(role => findBySpecialUse(account.id, role)?.path)

test('the Archive, Trash or Snoozed of everybody never becomes the own one', async () => {
  const other = await account.other()
  // At this point the public folders are the sole ones with these names, so a role found after the
  // sync would have come from one of them.
  for (const name of ['Archive', 'Trash', 'Sent', 'Snoozed', 'News'])
    await other.mailboxCreate(`Öffentlich/${name}`)
  await account.sync()
  assert.deepEqual(roles(), [undefined, undefined, undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), [])

  // Sent is left out on purpose of the check below: with no own folder of that name, the public
  // one must still not step in. The second Archive is needed by the next test.
  for (const path of ['Old/Archive', 'Mine/Old/Archive', 'Trash', 'Snoozed']) await other.mailboxCreate(path)
  await account.sync()
  assert.deepEqual(roles(), ['Old/Archive', 'Trash', undefined])
  assert.deepEqual(snoozedFolderPaths(account.id), ['Snoozed'])
})

test('an Archive that another program has deleted into the trash takes no more mail', async () => {
  await (await account.other()).mailboxRename('Old/Archive', 'Trash/Archive')
  await account.sync()
  // The role passes to the remaining own Archive instead of following the renamed folder into the
  // trash.
  assert.deepEqual(roles(), ['Mine/Old/Archive', 'Trash', undefined])
})

test('where the own folders lie below the inbox, those of everybody are there, too', async () => {
  const user = login.user
  const own = await world.addAccount({ own: { ...login, port: dotted.port } })
  // Raw rows are [path, flag] pairs, which `Object.fromEntries` turns into the object compared
  // below.
  const folders = db.prepare('SELECT path, is_of_others FROM mailboxes WHERE mail_account_id = ?').raw()
  for (const path of ['INBOX.Work', 'Öffentlich.Trash', 'Öffentlich.News'])
    await dotted.doveadm('mailbox', 'create', '-u', user, path)
  // Even with the NAMESPACE command refused, the sync has to mark the public folders as those of
  // others.
  own.proxy.onCommand(/ NAMESPACE/, { refuse: 'NO Later' }, 1)
  await own.sync()
  const listed = { INBOX: 0, 'INBOX.Work': 0, 'Öffentlich.Trash': 1, 'Öffentlich.News': 1 }
  assert.deepEqual(Object.fromEntries(folders.all(own.id) as [string, number][]), listed)

  // Each mail has its folder's path as subject, so the last check can tell which one was moved in.
  const file = (path: string) => (client: ImapFlow) => client.append(path, testMail({ subject: path }))
  for (const path of ['Öffentlich.News', 'INBOX.Work']) await inFolder(own, path, file(path))
  await own.sync()
  await moveTo(selection(own, 'Öffentlich.News'), own.id, 'INBOX.Work')
  // "Öffentlich.Trash" exists already, yet the own Trash has to be a different folder, below the
  // inbox.
  assert.equal(ensureRoleFolder(own.id, 'trash')?.path, 'INBOX.Trash')
  assert.equal(await ensureSnoozedMailbox(own.id), 'INBOX.Snoozed')
  await own.sync()
  assert.deepEqual(
    own.rows('INBOX.Work').map(({ subject }) => subject),
    ['INBOX.Work', 'Öffentlich.News'],
  )
})

test('blocks take nothing out of a folder of everybody, and rules only when they name it', async () => {
  const spammer = 'spam@example.net'
  await setContactBlocked(spammer, true)
  // The first rule names no folder and so must spare the public one; the second names it and must
  // work there, but not in the inbox.
  replaceAutomationRules([
    testRule([['subject', 'starts_with', 'Offer']], [['move_to_trash']]),
    testRule(
      [
        ['mailbox', 'equals', account.mailboxId('Öffentlich/News')],
        ['subject', 'starts_with', 'Old'],
      ],
      [['move_to_trash']],
    ),
  ])
  await (await account.other()).mailboxCreate('Junk')
  await account.sync()
  // Both folders get the same three mails, so any difference afterwards comes from the folder.
  for (const path of ['INBOX', 'Öffentlich/News']) {
    await account.append(path, testMail({ subject: 'Spam', headers: { From: spammer } }))
    for (const subject of ['Offer', 'Old']) await account.append(path, testMail({ subject }))
  }
  await account.sync()
  await settleArrivals()
  const subjects = async (path: string) => (await account.onServer(path)).map(({ subject }) => subject).sort()
  assert.deepEqual(await subjects('INBOX'), ['Old'])
  assert.deepEqual(await subjects('Öffentlich/News'), ['Offer', 'Spam'])
  // "Offer" came from the inbox by the first rule, "Old" from the public folder by the second.
  assert.deepEqual(await subjects('Trash'), ['Offer', 'Old'])
  // The blocked sender's mail still lies in the public folder, but must not be counted as one to
  // move.
  assert.equal(await countBlockedSenderMails({ kind: 'addresses', addresses: [spammer] }), 0)
})

test('what somebody has snoozed in a folder of everybody is neither snoozed here nor woken', async () => {
  await account.append('Öffentlich/Snoozed', testMail({ subject: 'Theirs' }))
  await account.append('Snoozed', testMail({ subject: 'Mine' }))
  await account.sync()
  // Two mails are stored in folders named Snoozed, and just the own one counts.
  assert.equal(await countScopeMails({ kind: 'virtual', specialUse: 'snoozed' }), 1)
  const wake = (path: string) => wakeOrphanedSnoozedMail(account.rows(path)[0]!.pid)
  assert.deepEqual([await wake('Öffentlich/Snoozed'), await wake('Snoozed')], [false, true])
})

test('a failure report in a folder of everybody stays unread', async () => {
  world.database.settings.set('appSettings.bounce', { autoCleanup: 'mark-read' })
  const isRead = async (path: string) =>
    (await account.onServer(path)).find(({ subject }) => subject === 'Report')!.flags.has('\\Seen')
  // The public folder gets its report first. Once the later one in the inbox is read, the check
  // that the earlier one is still unread means something.
  for (const path of ['Öffentlich/News', 'INBOX']) {
    await account.append(path, failureReport('Report'))
    await account.sync()
  }
  await settleArrivals()
  await until(() => isRead('INBOX'))
  assert.equal(await isRead('Öffentlich/News'), false)
})

test('"Send and archive" takes a copy out of a folder of everybody only for an answer to a mail that lies just there', async () => {
  const paths = ['INBOX', 'Öffentlich/News']
  // "both" has a copy in each folder, "there" just in the public one.
  for (const [id, places] of [
    ['both', paths],
    ['there', paths.slice(1)],
  ] as const) {
    const mail = testMail({ subject: id, headers: { 'Message-ID': `<${id}@example.org>` } })
    for (const path of places) await account.append(path, mail)
    await account.sync()
    // The stored mails must have their threads before the action runs.
    await until(() => account.rows('Öffentlich/News').every(row => row.thread_id))
    assert.equal(await runPostSendAction('archive', account.id, `${id}@example.org`), true)
  }
  const left = async (path: string) =>
    (await account.onServer(path)).map(({ subject }) => subject).filter(subject => /both|there/.test(subject))
  // For "both" the inbox copy goes and the public one stays. For "there" the public copy is the
  // one answered, so it goes.
  assert.deepEqual([await left('INBOX'), await left('Öffentlich/News')], [[], ['both']])
})

test('a conversation in a view over all folders moves without its mails in a folder of everybody', async () => {
  const thread = { References: '<plan@example.org>' }
  // The shared reference joins the two mails in one conversation, and the flag puts both in the
  // view. The index serves as the hour: 0 for the public folder, 1 for the inbox.
  for (const [hour, path] of ['Öffentlich/News', 'INBOX'].entries())
    await account.append(
      path,
      testMail({ subject: 'Plan', headers: thread }),
      ['\\Flagged'],
      new Date(Date.UTC(2026, 4, 5, hour)),
    )
  await account.sync()
  const flagged = { kind: 'virtual', specialUse: 'flagged' } as const
  const grouping = { mode: 'thread' as const, senderEmails: [], excludeReactions: true }
  const refs = await collectScopeMailRefs(flagged, 'all', 'archive', grouping)
  const pathsOf = (mails: typeof refs) => mails.map(mail => mail.mailbox_path).sort()
  // Collecting still returns both mails; it is the next step that leaves out the public one.
  assert.deepEqual(pathsOf(refs), ['INBOX', 'Öffentlich/News'])
  assert.deepEqual(pathsOf(leaveStayingMails(refs, 'archive')), ['INBOX'])
})

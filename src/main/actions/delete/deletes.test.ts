/*
 * Runs deletes, purges and the emptying of special folders against a mail server and compares the
 * local rows with what the server holds. The tests act through the same requests as a window does,
 * while a second client plays another program and a proxy refuses, delays or cuts single commands.
 * A restart is imitated by clearing actionsInProgress and then calling resetInterruptedActions,
 * after which processQueue carries out what was left. Several tests end with a sync or a queue
 * run, because the local rows may be right before the server is.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { accountServices } from '#main/connections/accountServices.ts'
import { clearGmailDetectionCache } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { RELEASE_UID } from '#main/localCopy/folders/releasedUids.ts'
import { markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { extractUidReplayTargets } from '#main/localCopy/queue/uidHandover.ts'
import { emptyReplayResult } from '#main/queue/replay/replayResult.ts'
import { completeActionWithUidHandover } from '#main/queue/run/completeAction.ts'
import { processQueue, resetInterruptedActions } from '#main/queue/run/processQueue.ts'
import { actionsInProgress } from '#main/queue/WorkInProgress.ts'
import { workBeforeExitEnded } from '#main/runtime/exitState.ts'
import {
  accountWithMails,
  ask,
  assertFolder,
  goOffline,
  moveTo,
  selection,
  subjectsOf,
} from '#test/mailWorldActions.ts'
import type { TestAccount } from '#test/syncedAccount.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { emptyFolderNotice } from '../shared/emptySpecialFolder.ts'
import { emptySpecialFolders } from './emptyFolders.ts'
import {
  mailboxHasFlaggedDeletions,
  purgeFlaggedFolder,
  surveyFlaggedFolder,
} from './FlaggedDeletionPurge.ts'

/**
 * The world is shared, but each test creates its own accounts in it. Some tests replace db.prepare
 * or rename a table for a while, which works because node:test runs the top-level tests of a file
 * one after another.
 */
const world = await startMailWorld()
after(world.close)

function remove(account: TestAccount, path: string, subjects: string) {
  const [pids, uids] = selection(account, path, subjects)
  return ask('delete-messages-from-mailbox', pids, uids, account.id, path)
}

test("a mail does not move with another program's mark while nobody can tell whether it has one", async t => {
  const account = await accountWithMails(world, 'theirs')
  await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Deleted'], { uid: true })
  await account.sync()
  const prepare = db.prepare.bind(db)
  // Only the query that looks for deleted marks fails, so the rest of the move still reaches a
  // working database.
  t.mock.method(db, 'prepare', (sql: string) => {
    if (sql.includes("flags LIKE '%deleted%'")) throw new Error('disk I/O error')
    return prepare(sql)
  })
  await moveTo(selection(account, 'INBOX', 'theirs'), account.id, 'Archive')
  // Whether the move succeeded is left open: the mail may stay in the inbox, but it must not
  // arrive in Archive carrying the mark.
  assert.deepEqual(
    (await account.onServer('Archive')).filter(mail => mail.flags.has('\\Deleted')),
    [],
  )
})

for (const withoutExtensions of [false, true]) {
  test(`${withoutExtensions ? 'without' : 'with'} UIDPLUS, another program's marked mail is never expunged`, async () => {
    const account = await accountWithMails(world, 'theirs deleted moved', { withoutExtensions })
    await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Deleted'], { uid: true })
    assert.equal(await remove(account, 'INBOX', 'deleted'), true)
    assert.equal(await moveTo(selection(account, 'INBOX', 'moved'), account.id, 'Archive'), true)
    await account.sync()
    // Only the first mail on the server is compared, because without UIDPLUS the app's own deleted
    // mail may still lie behind it, marked. The local rows must not show that one in either case.
    assert.equal((await account.onServer('INBOX'))[0]?.subject, 'theirs')
    assert.equal(subjectsOf(account.rows('INBOX')), 'theirs')
    assert.equal(await ask('mail:clear-deleted-mark', account.rows('INBOX')[0]!.pid), 'cleared')
    await assertFolder(account, 'INBOX', 'theirs')
  })
}

test('without UIDPLUS, a deleted mail does not come back while the records of deletions cannot be read', async () => {
  const account = await accountWithMails(world, 'theirs deleted', { withoutExtensions: true })
  await (await account.other('INBOX')).messageFlagsAdd('1', ['\\Deleted'], { uid: true })
  await remove(account, 'INBOX', 'deleted')
  await account.append('INBOX', testMail({ subject: 'new' }))
  // With the table renamed, each read of the deletion records fails during the next sync, while
  // the deleted mail still lies on the server beside the foreign mark.
  db.exec('ALTER TABLE imap_flagged_deletions RENAME TO unreadable')
  await account.sync()
  // Only the absence of the deleted mail is required here. The full list is compared once the
  // records can be read again.
  assert.ok(!subjectsOf(account.rows('INBOX')).includes('deleted'))
  db.exec('ALTER TABLE unreadable RENAME TO imap_flagged_deletions')
  await account.sync()
  assert.equal(subjectsOf(account.rows('INBOX')), 'new theirs')
})

test('a purge removes only the marks that the user has seen', async () => {
  const account = await accountWithMails(world, 'theirs ours later', { withoutExtensions: true })
  const markAsOther = async (uid: string) =>
    (await account.other('INBOX')).messageFlagsAdd(uid, ['\\Deleted'], { uid: true })
  await markAsOther('1')
  await remove(account, 'INBOX', 'ours')
  const survey = await surveyFlaggedFolder(account.id, 'INBOX')
  assert.ok(survey.ok)
  // The other program marked uid 1 and the app deleted uid 2, which makes one own mark and [1] as
  // the foreign ones.
  assert.deepEqual([survey.own, survey.foreign], [1, [1]])
  // The foreign marks are now [1, 3], which is no subset of the surveyed [1], so the purge must
  // answer 'changed' and remove nothing.
  await markAsOther('3')
  assert.deepEqual(await purgeFlaggedFolder(account.id, 'INBOX', survey), { ok: false, reason: 'changed' })
  // Once uid 3 is confirmed as well, all three marked mails go: the two foreign ones and the app's
  // own. The app's records for the folder must go with them.
  assert.deepEqual(await purgeFlaggedFolder(account.id, 'INBOX', { ...survey, foreign: [1, 3] }), {
    ok: true,
    removed: 3,
  })
  assert.deepEqual(
    [await account.onServer('INBOX'), mailboxHasFlaggedDeletions(account.id, 'INBOX')],
    [[], false],
  )
})

test('a refused delete keeps the row, one that is cut off is queued, and a pid without a row deletes nothing', async () => {
  const account = await accountWithMails(world, 'a b')
  // Uid 2 does exist in the inbox, so a delete that relied on the uid alone would remove b.
  assert.equal(await ask('delete-messages-from-mailbox', [999_999], [2], account.id, 'INBOX'), false)
  account.proxy.onCommand(/ UID (STORE|EXPUNGE) /, { refuse: 'NO Never' })
  assert.equal(await remove(account, 'INBOX', 'a'), false)
  await assertFolder(account, 'INBOX', 'a b')
  account.proxy.clear()
  // A lost connection, unlike a refusal, counts as the server being unreachable: the row goes at
  // once, the answer is true and the queue does the server's half later.
  account.proxy.onCommand(/ UID STORE /, { cut: 'before' }, 1)
  assert.equal(await remove(account, 'INBOX', 'a'), true)
  await processQueue()
  await assertFolder(account, 'INBOX', 'b')
})

test('a delete that the app did not live to finish is finished after the next start', async () => {
  const account = await accountWithMails(world, 'a b')
  // Holds the delete for ten minutes between the STORE and the end of the EXPUNGE, so that it is
  // still unfinished when the restart is imitated.
  account.proxy.onCommand(/ UID EXPUNGE /, { delay: 600_000 }, 1)
  const cutOff = remove(account, 'INBOX', 'a')
  await until(() => account.proxy.commands.some(line => / UID EXPUNGE /.test(line)))
  // The running delete keeps its queue entry registered here as work in progress. Clearing that
  // makes the entry look like one left by an app that has ended.
  actionsInProgress.clear()
  resetInterruptedActions()
  // Also when that one is closed at once.
  await workBeforeExitEnded()
  assert.equal(subjectsOf(account.rows('INBOX')), 'b')
  // Ends the delayed command, as the first delete would otherwise keep the test waiting for its
  // answer.
  account.proxy.cut()
  await cutOff
  await processQueue()
  await assertFolder(account, 'INBOX', 'b')
})

test('a delete that was told as failed is not finished by the next start', async ({ mock }) => {
  const account = await accountWithMails(world, 'a')
  clearGmailDetectionCache(account.id)
  // The delete fails before it can reach the server, and its queue entry has to be withdrawn along
  // with the answer false. If the entry stayed, the imitated restart below would delete a mail
  // that the user was told is still there.
  const unreadable = mock.method(accountServices(), 'getStoredCredentialsForMailAccount', () => {
    throw new Error('The credentials cannot be read')
  })
  assert.equal(await remove(account, 'INBOX', 'a'), false)
  unreadable.mock.restore()
  actionsInProgress.clear()
  resetInterruptedActions()
  await processQueue()
  await assertFolder(account, 'INBOX', 'a')
})

test('emptying takes Trash and Junk only, and its notice names the account that kept its mails', async () => {
  const [good, bad] = [await accountWithMails(world, 'a b'), await accountWithMails(world, 'c')]
  // A folder of another kind is rejected outright, before any mail in it is touched.
  await assert.rejects(emptySpecialFolders('trash', good.mailboxId('INBOX')), /is not a trash folder/)
  for (const account of [good, bad])
    await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'))
  bad.proxy.onCommand(/ UID (STORE|EXPUNGE) /, { refuse: 'NO Never' })
  const notice = emptyFolderNotice('trash', true, await ask('empty-special-folders', 'trash', null), t)
  assert.deepEqual(
    [notice.type, notice.message.includes(bad.user), notice.message.includes(good.user)],
    ['warning', true, false],
  )
  // The event names only the folder that was really emptied, so the Trash of the refusing account
  // is missing from it.
  assert.deepEqual(world.sent('special-folders-emptied'), [{ mailboxIds: [good.mailboxId('Trash')] }])
  await assertFolder(good, 'Trash', '')
  await assertFolder(bad, 'Trash', 'c')
})

test('emptying the trash spares what has come into it since the user was asked, here or elsewhere', async () => {
  const account = await accountWithMails(world, 'seen here elsewhere')
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX', 'seen'))
  // Taken while only 'seen' is in the trash. This list is the user's consent, and the two mails
  // that arrive afterwards are not on it.
  const agreedPids = await ask('pids-in-special-folders', 'trash', account.mailboxId('Trash'))
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX', 'here'))
  // The other two mails have left the inbox by now, so 1:* moves just 'elsewhere'.
  await (await account.other('INBOX')).messageMove('1:*', 'Trash')
  await account.sync()
  await ask('empty-special-folders', 'trash', account.mailboxId('Trash'), agreedPids)
  await assertFolder(account, 'Trash', 'elsewhere here')
})

test('a mail that is on its way out of the trash stays when the trash is emptied, which is no failure', async () => {
  const account = await accountWithMails(world, 'saved gone')
  const [pids, uids, ids, , paths] = selection(account, 'INBOX')
  await ask('move-messages-to-trash-mailbox', pids, uids, ids, account.id, paths)
  account.proxy.onCommand(/ UID MOVE /, { delay: 500 }, 1)
  // Not awaited, so that the emptying starts while the server's half of this move is still held
  // back for 500 ms.
  const saving = moveTo(selection(account, 'Trash', 'saved'), account.id, 'INBOX')
  const { results } = await emptySpecialFolders('trash', account.mailboxId('Trash'))
  assert.equal(results[0]?.outcome, 'emptied')
  await saving
  await assertFolder(account, 'INBOX', 'saved')
  await assertFolder(account, 'Trash', '')
})

test('mails are deleted where their queued move has just put them', async t => {
  const account = await accountWithMails(world, 'a b c d e f')
  // Takes the lowest uid in Trash, so that the moved mails get other uids there than they had in
  // the inbox. A delete sent with a mail's former uid could then hit 'old', which the last
  // assertion would show.
  await account.append('Trash', testMail({ subject: 'old' }))
  await account.sync()
  const goOnline = goOffline(t)
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'), false)
  goOnline()
  const [action] = readActions(db)
  // The second client makes the queued move on the server itself, and its uidMap supplies the new
  // uids for a hand-built replay result.
  const { uidMap, uidValidity } = (await (await account.other('INBOX')).messageMove('1:*', 'Trash')) || {}
  const moved = extractUidReplayTargets(action!).map(source => ({
    ...source,
    mailboxPath: 'Trash',
    uid: uidMap!.get(source.uid)!,
    uidValidity: Number(uidValidity),
    source,
  }))

  // The queue hears of it between two portions of the mails; the first question is where they are.
  const prepare = db.prepare.bind(db)
  let portions = 0
  t.mock.method(db, 'prepare', (sql: string) => {
    // The counter rises before the comparison, so matching queries made by the completion itself
    // count as four and up and cannot start it a second time.
    if (sql.includes('AS wanted CROSS JOIN mails ON pid') && ++portions === 3)
      void completeActionWithUidHandover(action!, { ...emptyReplayResult(), moved })
    return prepare(sql)
  })
  assert.equal(await remove(account, 'Trash', 'a b c d e f'), true)
  t.mock.reset()
  await until(async () => {
    await processQueue()
    return readActions(db).length === 0
  })
  await account.sync()
  await assertFolder(account, 'Trash', 'old')
})

test('mails of a folder that is being matched with its new uids go on the server too', async () => {
  const account = await accountWithMails(world, 'deleted archived kept')
  const inbox = account.mailboxId('INBOX')
  // As the window still has it.
  const archived = selection(account, 'INBOX', 'archived')
  // 'archived' was selected before the uids are released and remove() selects afterwards, so the
  // test covers a request with the old uid as well as one with the released value.
  db.prepare(`UPDATE mails SET ${RELEASE_UID} WHERE mailbox_id = ?`).run(inbox)
  markUidRemapPending([inbox])
  assert.equal(await remove(account, 'INBOX', 'deleted'), true)
  assert.equal(await moveTo(archived, account.id, 'Archive'), true)
  await account.sync()
  await assertFolder(account, 'INBOX', 'kept')
  await assertFolder(account, 'Archive', 'archived')
})

/*
 * Attempts to remove accounts, folders and mails against synced test accounts, and checks what is
 * refused, what counts as lost and what survives. A typical test fills an account on the server,
 * syncs it, then creates open work or a server change that the local rows do not show yet, and
 * attempts the removal. Refusals are checked by their codes, and the removal is mostly repeated
 * once the obstacle is gone. One world and one database serve the whole run, so tests that need
 * accounts add their own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { noteRunningMove } from '#main/actions/move/activeMoves.ts'
import { removeMailAccountInSteps } from '#main/app/AccountRemoval.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { deleteMailboxFolder, describeFolderDeletion } from '#main/folders/operations/deleteFolder.ts'
import { renameMailboxFolder } from '#main/folders/operations/renameFolder.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { copyElsewhereSql } from '#main/localCopy/mails/otherAccounts.ts'
import { createSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { addToOutbox } from '#main/sending/outbox/OutboxDAO.ts'
import { removeLocalMailboxes } from '#main/sync/localMailboxRemoval.ts'
import { listFollowUps, scheduleFollowUp } from '#main/triage/followUps/FollowUpDAO.ts'
import { checkForReplies } from '#main/triage/followUps/followUpJobs.ts'
import { getNoteForPid, setNoteForMail } from '#main/triage/NoteDAO.ts'
import { isPinned, setPinForMail } from '#main/triage/PinDAO.ts'
import { listSnoozes } from '#main/triage/snooze/SnoozeDAO.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { goOffline, moveTo, selection, subjectsOf } from '#test/mailWorldActions.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { unfinishedWorkOf } from './removals.ts'

const world = await startMailWorld()
after(world.close)

/**
 * The reminder lies a day ahead, so it does not come due while the tests run.
 */
const followUp = (mailPid: number) =>
  scheduleFollowUp({ mailPid, remind_at: Date.now() + 86_400_000, tracked_recipients: ['bob@example.org'] })

/**
 * The subjects are split at spaces and their mails all go into the first path. Without subjects
 * nothing is appended, so `paths` may then be empty. The sync comes last, because the tests pick
 * their mails from the local rows.
 */
async function accountWithFolders(paths: string[], subjects = '') {
  const account = await world.addAccount()
  for (const path of paths) await (await account.other()).mailboxCreate(path)
  for (const subject of subjects.split(' ').filter(Boolean))
    await account.append(paths[0]!, testMail({ subject }))
  await account.sync()
  return account
}

test('what another program deletes stays here while this device needs it, with its folder', async () => {
  const account = await accountWithFolders(['Old', 'New'], 'moving gone')
  const [moving] = account.rows('Old')
  const folders = ['Old', 'New'].map(path => ({ id: account.mailboxId(path), path }))
  for (const { path } of folders) await (await account.other()).mailboxDelete(path)
  // This only notes a move and transfers nothing. Until the returned function is called, the mail
  // is needed in `Old`, and `New` is needed as the target.
  const endMove = noteRunningMove([moving!.pid], { accountId: account.id, path: 'New' })
  // Neither folder goes: `Old` still holds a row that must stay, and `New` is where that mail is
  // headed. The mail `gone` is needed by nothing, so its row is deleted all the same.
  assert.equal(await removeLocalMailboxes(account.id, folders, ''), 0)
  assert.equal(subjectsOf(account.rows('Old')), 'moving')
  endMove()
  await account.sync()
  assert.deepEqual(
    [account.rows('Old'), ...folders.map(({ id }) => findFolder(id))],
    [[], undefined, undefined],
  )
})

test('an account is removed only with the user’s word for what is lost with it', async t => {
  const [account, other] = [
    await accountWithFolders(['Old'], 'a b e'),
    await accountWithFolders(['New'], 'c'),
  ]
  // Snoozing takes `e` out of `Old` into `Snoozed`. The note and the follow-up therefore select it
  // there, and the later move out of `Old` takes only `a` and `b`.
  await scheduleSnoozes({ mailPids: selection(account, 'Old', 'e')[0], wake_at: Date.now() + 86_400_000 })
  setNoteForMail(selection(account, 'Snoozed', 'e')[0][0]!, 'Ask Bob')
  followUp(selection(account, 'Snoozed', 'e')[0][0]!)
  createSmartFolder({ name: 'Bills', mail_account_id: account.id })
  // Moves made offline change the local rows at once but stay queued for the server, which is what
  // makes them debts.
  const online = goOffline(t)
  await moveTo(selection(account, 'Old'), other.id, 'New')
  await moveTo(selection(other, 'New', 'c'), account.id, 'Old')
  online()
  addToOutbox({
    mail_account_id: account.id,
    subject: 'd',
    mail_body: '',
    from: account.user,
    to: ['x@example.org'],
  })
  // `a` and `b` leave the account, which gives 2 for `moving`. `c` is queued too, but this account
  // is its target, so it is taken back and not counted as lost.
  const losses = {
    moving: 2,
    outbox: 1,
    drafts: 0,
    sentCopies: 0,
    snoozed: 1,
    notes: 1,
    followUps: 1,
    views: 1,
    copying: 0,
  }
  assert.deepEqual(unfinishedWorkOf(account.id), losses)

  // A refused removal must leave the queued moves alone: `a` and `b` still show in the target, and
  // `c` has not returned.
  assert.equal(await removeMailAccountInSteps(account.id), false)
  assert.equal(subjectsOf(other.rows('New')), 'a b')
  // The counts that the user agreed to are passed along. Now `a` and `b` go with their account,
  // while `c` is back in the folder it came from.
  assert.equal(await removeMailAccountInSteps(account.id, { dropUnfinished: losses }), true)
  assert.equal(subjectsOf(other.rows('New')), 'c')
})

test('what hangs off mails that another account has, too, goes on there after the removal', async () => {
  const [account, heir] = [await accountWithFolders([]), await accountWithFolders([])]
  const [kept, snoozed] = [testMail({ subject: 'kept' }), testMail({ subject: 'snoozed' })]
  for (const { append } of [account, heir]) {
    await append('INBOX', kept)
    await append('INBOX', snoozed)
  }
  await account.sync()
  const pidOf = (owner: typeof account, subject: string, path = 'INBOX') =>
    selection(owner, path, subject)[0][0]!
  const wake_at = Date.now() + 86_400_000
  for (const subject of ['kept', 'snoozed']) {
    setNoteForMail(pidOf(account, subject), subject)
    setPinForMail(pidOf(account, subject), true)
    followUp(pidOf(account, subject))
  }
  await scheduleSnoozes({ mailPids: [pidOf(account, 'snoozed')], wake_at })
  // The heir has not been synced since the mails were appended, so its copies have no local rows
  // yet and everything still counts as lost: one snooze, two notes, two follow-ups.
  const { snoozed: before, notes, followUps } = unfinishedWorkOf(account.id)
  assert.deepEqual([before, notes, followUps], [1, 2, 2])

  // As a copy to another server would leave it.
  await (await heir.other()).mailboxCreate('Snoozed')
  // This is a sequence number: `snoozed` was appended second to the inbox.
  await (await heir.other('INBOX')).messageMove('2', 'Snoozed')
  await heir.sync()
  assert.ok(Object.values(unfinishedWorkOf(account.id)).every(count => count === 0))
  // No `dropUnfinished` is needed, since the heir's copies bring the counts to zero.
  assert.equal(await removeMailAccountInSteps(account.id), true)
  for (const [subject, path] of [
    ['kept', 'INBOX'],
    ['snoozed', 'Snoozed'],
  ] as const) {
    const pid = pidOf(heir, subject, path)
    // The check for replies must leave the inherited reminders pending, so it runs before they are
    // read.
    checkForReplies()
    assert.deepEqual(
      [getNoteForPid(pid)?.note, isPinned(pid), listFollowUps(pid).map(({ status }) => status)],
      [subject, true, ['pending']],
    )
  }
  assert.deepEqual(
    listSnoozes(pidOf(heir, 'snoozed', 'Snoozed')).map(snooze => snooze.wake_at),
    [wake_at],
  )
})

test('another account’s copy of a mail is found without a look at all mails', () => {
  const plan = db
    .prepare<[], { detail: string }>(
      `EXPLAIN QUERY PLAN SELECT ${copyElsewhereSql('note', 'm.pid')} FROM mail_note_metadata AS note`,
    )
    .all()
  // The plan is compared as text, so renaming the alias `m` or the index fails this test even if
  // the lookup stays fast.
  assert.ok(plan.some(({ detail }) => detail.includes('m USING INDEX idx_mails_acct_identity')))
})

test('a folder is neither deleted nor renamed while mails are on their way out of it or into it', async t => {
  const local = ensureLocalMailboxPath(['Kept'])
  assert.ok(local.ok)
  const other = await accountWithFolders(['Target'])
  const targets = {
    'Local Folders': () => local,
    'the same account': ({ id }: { id: number }) => ({ accountId: id, path: 'New' }),
    'another account': () => ({ accountId: other.id, path: 'Target' }),
  }
  // A move within the account shows up as UID MOVE; one to another account or to the local folders
  // has to read the mails first, with UID FETCH.
  const TRANSFER = / UID (MOVE|FETCH) /
  for (const [name, targetOf] of Object.entries(targets)) {
    await t.test(name, async () => {
      const account = await accountWithFolders(['Old', 'New'], 'a b c')
      const target = targetOf(account)
      const { commands, onCommand } = account.proxy
      // Earlier commands are skipped when waiting for the transfer, because the first sync may
      // have sent a UID FETCH as well.
      const before = commands.length
      // The delay keeps the transfer open long enough for the second deletion to meet it under
      // way.
      onCommand(TRANSFER, { delay: 1_000 }, 1)
      const moving = moveTo(selection(account, 'Old'), target.accountId, target.path)
      // The move is not awaited, so this deletion is asked for right after it starts; the next one
      // waits until the transfer command has been seen.
      const attempts = [deleteMailboxFolder(account.mailboxId('Old'))]
      await until(() => commands.slice(before).some(line => TRANSFER.test(line)))
      attempts.push(deleteMailboxFolder(account.mailboxId('Old')))
      if (target.accountId === account.id)
        attempts.push(renameMailboxFolder(account.mailboxId('New'), 'Newer'))
      for (const answer of await Promise.all(attempts))
        assert.deepEqual(answer, { ok: false, code: 'queued-actions' })

      await moving
      assert.deepEqual(await deleteMailboxFolder(account.mailboxId('Old')), { ok: true, path: 'Old' })
      const arrived = db
        .prepare<[string], { subject: string }>('SELECT subject FROM mails WHERE mailbox_id = ?')
        .all(mailboxIdOf(target))
      assert.equal(subjectsOf(arrived), 'a b c')
    })
  }
})

test('a folder is not deleted with a mail in it that came after the last sync, also when another one left', async () => {
  const account = await accountWithFolders(['Old'], 'seen')
  const below = 'Old/Below'
  await (await account.other()).mailboxCreate(below)
  for (const path of ['Old', below]) {
    // The pids are noted before the new mail arrives. They stand for what the user was shown when
    // asked.
    const { pids } = describeFolderDeletion(account.mailboxId('Old'))!
    await account.append(path, testMail({ subject: 'new' }))
    // In `Old` one mail comes and one leaves, so the number of mails stays at 1 and a comparison
    // of counts alone would notice nothing. The folder below has no `seen`, so there a mail only
    // arrives.
    await (await account.other(path)).messageDelete({ subject: 'seen' })
    assert.deepEqual(await deleteMailboxFolder(account.mailboxId('Old')), { ok: false, code: 'sync-busy' })
    // If the server will not tell its state, the deletion must be refused too, with a code of its
    // own.
    account.proxy.onCommand(/ STATUS /, { refuse: 'NO Try again later' })
    const answer = await deleteMailboxFolder(account.mailboxId('Old'))
    assert.deepEqual(answer, { ok: false, code: 'server-refused' })
    account.proxy.clear()
    await account.sync()
    assert.ok(subjectsOf(account.rows(path)).includes('new'))
    // The user was asked before it came.
    const late = await deleteMailboxFolder(account.mailboxId('Old'), pids)
    assert.deepEqual(late, { ok: false, code: 'sync-busy' })
  }
  // Without a list of pids the synced folder can go, although it and its subfolder hold new mails.
  assert.deepEqual(await deleteMailboxFolder(account.mailboxId('Old')), { ok: true, path: 'Old' })
})

test('a folder is not deleted with older mails in it that its first sync did not bring', async () => {
  const account = await accountWithFolders([])
  await (await account.other()).mailboxCreate('Old')
  for (const subject of ['older', 'newer']) await account.append('Old', testMail({ subject }))
  // The pattern matches a fetch whose range starts with uid 1, such as `1:5`, but not one that
  // starts with 10 or 2. The sync thus brings the newer mail and leaves the older one out.
  account.proxy.onCommand(/ UID FETCH 1[: ]/, { refuse: 'NO Not now' })
  await account.sync()
  assert.equal(subjectsOf(account.rows('Old')), 'newer')
  const answer = await deleteMailboxFolder(account.mailboxId('Old'))
  assert.deepEqual(answer, { ok: false, code: 'server-refused' }, 'and not "try again in a moment"')
  // The refusal stays in force through the attempt above and is lifted only here, so that the next
  // sync can fetch the older mail.
  account.proxy.clear()
  await account.sync()
  assert.equal(subjectsOf(account.rows('Old')), 'newer older')
  assert.deepEqual(await deleteMailboxFolder(account.mailboxId('Old')), { ok: true, path: 'Old' })
})

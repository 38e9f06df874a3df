/*
 * Runs move, archive, trash, junk and flag actions on a Gmail account whose starred message has
 * one row in the inbox and one in Starred, and checks what becomes of both rows. The tests share
 * that account and run in order. Those that leave mail in the inbox trash it as their last step,
 * because later folder checks expect nothing from an earlier test there.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { runAllMailPollPass } from '#main/live/gmail/AllMailPoll.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { ask, assertFolder, goOffline, moveTo, queuedActions, selection } from '#test/mailWorldActions.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { startGmailWorld, testMail, until } from '#test/syncedAccount.ts'
import { runBulkScopeAction } from '../bulk/bulkRequests.ts'

const { world, gmail, account, close } = await startGmailWorld()
after(close)

const STARRED = '[Gmail]/Starred'

/** In the inbox, and so in two folders. */
async function starredMail(subject: string) {
  gmail.deliver(testMail({ subject }))
  // The flag is set over a second connection, so the app has no Starred row to select until the
  // sync below.
  await (await account.other('INBOX')).messageFlagsAdd({ header: { subject } }, ['\\Flagged'])
  await account.sync()
  return { inStarred: selection(account, STARRED, subject), inInbox: selection(account, 'INBOX', subject) }
}

/** As a page does it that has the answer of the move. */
async function undo(answer: unknown, from: string) {
  const { fromInbox } = answer as { fromInbox: { pid: number; mailbox_id: string }[] }
  assert.deepEqual(
    fromInbox.map(origin => origin.mailbox_id),
    [account.mailboxId('INBOX')],
  )
  const moved = selection(account, from)
  // Compares pids: the row now in the target folder has to be the very one that left the inbox, or
  // the undo would move another row.
  assert.deepEqual(
    moved[0],
    fromInbox.map(origin => origin.pid),
  )
  await moveTo(moved, account.id, 'INBOX', { reason: 'undo' })
}

for (const [role, folder] of [
  ['trash', '[Gmail]/Trash'],
  ['junk', '[Gmail]/Spam'],
  ['archive', ALL_MAIL],
] as const) {
  test(`a starred mail goes to the ${role} with its row in the inbox, and comes back there`, async () => {
    const { inStarred } = await starredMail(role)
    const answer = await ask(`move-messages-to-${role}-mailbox`, ...inStarred)
    await assertFolder(account, 'INBOX', '')
    // An archived mail stays in Starred, while trash and junk take it out of there. The subject
    // equals the role, so the expected list is either "archive" or empty.
    await assertFolder(account, STARRED, role === 'archive' ? role : '')
    await undo(answer, folder)
    await account.sync()
    await assertFolder(account, 'INBOX', role)
    await assertFolder(account, STARRED, role)
    await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'))
  })
}

for (const [action, folder] of [
  ['archive', ALL_MAIL],
  ['trash', '[Gmail]/Trash'],
] as const) {
  test(`everything in Starred leaves the inbox, too, with the action "${action}"`, async () => {
    await starredMail(`All ${action}`)
    // This mail is not starred, so it shows that the bulk action takes only the inbox rows of
    // messages in Starred.
    gmail.deliver(testMail({ subject: 'Other' }))
    await account.sync()
    const scope = { kind: 'mailbox', mailboxId: account.mailboxId(STARRED) } as const
    assert.partialDeepStrictEqual(await runBulkScopeAction({ jobId: action, scope, action }), { failed: 0 })
    await assertFolder(account, 'INBOX', 'Other')
    // Filtered by subject, since the folder may also hold mails of earlier tests. Two rows went
    // in, and one may remain.
    assert.equal(account.rows(folder).filter(row => row.subject === `All ${action}`).length, 1)
    await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'))
  })
}

test('of a mail whose two rows are deleted, that in the inbox goes, also without a connection', async t => {
  for (const subject of ['Online', 'Offline']) {
    const { inStarred, inInbox } = await starredMail(subject)
    // Joins the two selections column by column: pids [5] and [9] become [5, 9]. A column that is
    // no array, such as one account id, stays as it is.
    const both = inStarred.map((column, at) =>
      Array.isArray(column) ? [...column, ...(inInbox[at] as never[])] : column,
    ) as typeof inStarred
    const goOnline = subject === 'Offline' ? goOffline(t) : () => {}
    assert.deepEqual(await ask('move-messages-to-trash-mailbox', ...both), {
      ok: true,
      mergedPids: inStarred[0],
    })
    // The inbox row survives in the trash although the Starred row was named first; the latter is
    // reported as merged.
    assert.deepEqual(selection(account, '[Gmail]/Trash', subject)[0], inInbox[0])
    goOnline()
    await until(async () => {
      // Cleared on every try, so that a delay left from the time offline cannot hold up the queue.
      BackoffManager.clearAll()
      await processQueue()
      return queuedActions(account).length === 0
    })
    for (const path of ['INBOX', STARRED]) await assertFolder(account, path, '')
  }
})

test('a mail that came back on the web and is archived again can be brought back', async () => {
  gmail.deliver(testMail({ subject: 'Again' }))
  await account.sync()
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
  // Another client puts the archived message back, which gives it a row in All Mail and one in the
  // inbox after the sync.
  await (await account.other(ALL_MAIL)).messageCopy({ header: { subject: 'Again' } }, 'INBOX')
  await account.sync()
  const mails = selection(account, 'INBOX')
  // Plain true, without `fromInbox`: the inbox row was named itself, so none had to be added.
  assert.equal(await ask('move-messages-to-archive-mailbox', ...mails), true)
  assert.deepEqual(selection(account, ALL_MAIL, 'Again')[0], mails[0])
  await moveTo(selection(account, ALL_MAIL, 'Again'), account.id, 'INBOX', { reason: 'undo' })
  await assertFolder(account, 'INBOX', 'Again')
  await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'))
})

test('a flag that is taken off in the inbox goes from the row in Starred, too', async () => {
  const { inInbox } = await starredMail('Done')
  const [pids, uids, , accountId, paths] = inInbox
  await ask('set-flag-color-for-mails', 'none', uids, pids, [accountId], paths, 'remove')
  const isFlagged = (path: string) => account.rows(path).some(row => row.flags.has('flagged'))
  // The action changes just the row it names; Starred follows with the All Mail poll pass below.
  assert.deepEqual([isFlagged('INBOX'), isFlagged(STARRED)], [false, true])
  const client = await account.other(ALL_MAIL)
  const signal = new AbortController().signal
  await runAllMailPollPass({ client, accountId, path: ALL_MAIL, signal }, undefined)
  assert.equal(isFlagged(STARRED), false)
  await ask('move-messages-to-trash-mailbox', ...inInbox)
})

test('a starred mail that goes to another account does not stay in the inbox', async () => {
  const other = await world.addAccount()
  await other.sync()
  const { inStarred } = await starredMail('Leaving')
  // Only the Starred row is named, yet the inbox row has to leave with it.
  await moveTo(inStarred, other.id, 'Archive')
  await assertFolder(other, 'Archive', 'Leaving')
  await assertFolder(account, 'INBOX', '')
})

import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { moveItemsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import { retryAllActions } from '#main/queue/endings/retryAndDiscard.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { createSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { ask, assertFolder, goOffline, moveTo, queuedActions, selection } from '#test/mailWorldActions.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { startGmailWorld, testMail, until } from '#test/syncedAccount.ts'
import { runBulkScopeAction } from '../bulk/bulkRequests.ts'
import { copyMessagesToMailboxOnce } from '../copy/copyMail.ts'
import { copyMailsToLocalFolder } from '../copy/localTransfer.ts'

const { world, gmail, account, close } = await startGmailWorld()
after(close)

test('a mail that came back to Gmail before its source copy was deleted stays there', async () => {
  gmail.deliver(testMail({ subject: 'Back' }))
  await account.sync()
  // Gmail knows the returning mail and gives it its old UID.
  const { uid, uid_validity: uidValidity } = account.rows('INBOX')[0]!
  enqueueAction('delete', account.id, sourceCopiesDeletePayload('INBOX', [uid], [uidValidity])!)
  await processQueue()
  assert.deepEqual(queuedActions(account), [])
  await assertFolder(account, 'INBOX', 'Back')
})

test('an archived mail leaves for another account also when Gmail keeps it in All Mail', async () => {
  const other = await world.addAccount()
  await other.sync()
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'), false)
  account.proxy.onCommand(/UID EXPUNGE/, { refuse: 'OK Success' })
  assert.equal(await moveTo(selection(account, ALL_MAIL), other.id, 'Archive'), true)
  await assertFolder(other, 'Archive', 'Back')
  assert.deepEqual(queuedActions(account), [])
  assert.deepEqual(
    (await account.onServer(ALL_MAIL)).map(({ flags }) => flags.has('\\Deleted')),
    [false],
  )
})

test('a mail whose source copy Gmail would not delete leaves when the user tries again', async () => {
  const other = await world.addAccount()
  await other.sync()
  gmail.deliver(testMail({ subject: 'Refused' }))
  await account.sync()
  account.proxy.clear()
  account.proxy.onCommand(/UID EXPUNGE/, { refuse: 'NO Not now' })
  await moveTo(selection(account, 'INBOX', 'Refused'), other.id, 'Archive')
  await until(async () => {
    await processQueue()
    return queuedActions(account)[0]?.status === 'failed'
  })
  await account.sync()
  await assertFolder(account, 'INBOX', 'Refused')

  account.proxy.clear()
  retryAllActions()
  await until(() => queuedActions(account).length === 0)
  await account.sync()
  await assertFolder(account, 'INBOX', '')
  await assertFolder(other, 'Archive', 'Refused')
})

function inBothFolders(subject: string): ReturnType<typeof selection> {
  const places = ['INBOX', '[Gmail]/Sent Mail'].map(path => selection(account, path, subject))
  const columns = places[0]!.map((_, at) => places.flatMap(place => place[at] as never))
  const [pids, uids, ids, , paths] = columns as unknown as ReturnType<typeof selection>
  return [pids, uids, ids, account.id, paths]
}

for (const road of ['at once', 'without a connection', 'after a cut']) {
  test(`a mail with two labels is in another account once when it goes there ${road}`, async t => {
    const other = await world.addAccount()
    await other.sync()
    gmail.deliver(testMail({ subject: 'Twice' }), ['\\Sent'])
    await account.sync()
    const goOnline = road === 'without a connection' ? goOffline(t) : () => {}
    if (road === 'after a cut') other.proxy.onCommand(/ APPEND /, { cut: 'before' }, 2)
    const mails = inBothFolders('Twice')
    const answer = await moveTo(mails, other.id, 'Archive')
    assert.deepEqual(answer, { ok: true, mergedPids: [mails[0][1]] })
    assert.equal(other.rows('Archive').length, 1)

    goOnline()
    await until(async () => {
      BackoffManager.clearAll()
      await processQueue()
      return queuedActions(account).length === 0
    })
    for (const each of [account, other]) await each.sync()
    await assertFolder(other, 'Archive', 'Twice')
    await assertFolder(account, 'INBOX', '')
    await assertFolder(account, '[Gmail]/Sent Mail', '')
  })
}

test('a mail that is in the inbox already is not said to have moved there', async () => {
  gmail.deliver(testMail({ subject: 'Myself' }), ['\\Sent'])
  await account.sync()
  const mails = selection(account, '[Gmail]/Sent Mail', 'Myself')
  const answer = await ask('move-messages-to-inbox-mailbox', ...mails)
  assert.deepEqual(answer, { ok: true, keptInPlacePids: mails[0] })
})

test('mails with two labels go to another account once, also when a list of many is moved whole', async () => {
  const other = await world.addAccount()
  await other.sync()
  for (let number = 0; number < 30; number++) gmail.deliver(testMail({ subject: 'Many' }), ['\\Sent'])
  await account.sync()
  const conditions = [{ field: 'subject', operator: 'equals', value: 'Many' }]
  const { id: folderId } = createSmartFolder({ criteria: { matchMode: 'ALL', conditions } })
  const target = { toMailAccountId: other.id, toMailboxPath: 'Archive' }
  const scope = { kind: 'smartFolder', folderId } as const
  await runBulkScopeAction({ jobId: 'job', scope, action: 'move', target })
  assert.equal((await other.onServer('Archive')).length, 30)
})

test('a mail with two labels is copied once', async () => {
  const other = await world.addAccount()
  await other.sync()
  gmail.deliver(testMail({ subject: 'Copied' }), ['\\Sent'])
  await account.sync()
  const [pids, uids, , , paths] = inBothFolders('Copied')
  await copyMessagesToMailboxOnce(
    moveItemsOf(
      pids,
      uids,
      pids.map(() => account.id),
      paths,
    ),
    other.id,
    'Archive',
  )
  await assertFolder(other, 'Archive', 'Copied')
  const local = ensureLocalMailboxPath(['Kept'])
  assert.ok(local.ok)
  assert.equal((await copyMailsToLocalFolder(pids, `${local.accountId}-Kept`)).copiedCount, 1)
})

import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { after, test } from 'node:test'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { moveItemsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import { retryAllActions } from '#main/queue/endings/retryAndDiscard.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { findByVirtualMailboxPaged } from '#main/search/lists/listPages.ts'
import { createSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { ask, assertFolder, goOffline, moveTo, queuedActions, selection } from '#test/mailWorldActions.ts'
import { log, randomOf, seedsToRun } from '#test/randomRun.ts'
import { ALL_MAIL } from '#test/servers/gmail.ts'
import { startGmailWorld, testMail, until } from '#test/syncedAccount.ts'
import { tagsOf } from '#test/tagging.ts'
import { runBulkScopeAction } from '../bulk/bulkRequests.ts'
import { copyMessagesToMailboxOnce } from '../copy/copyMail.ts'
import { copyMailsToLocalFolder } from '../copy/localTransfer.ts'

const SENT = '[Gmail]/Sent Mail'
const TRASH = '[Gmail]/Trash'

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

test('an archived mail leaves Gmail for another account', async () => {
  const other = await world.addAccount()
  await other.sync()
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'), false)
  assert.equal(await moveTo(selection(account, ALL_MAIL), other.id, 'Archive'), true)
  await assertFolder(other, 'Archive', 'Back')
  assert.deepEqual(queuedActions(account), [])
  await assertFolder(account, ALL_MAIL, '')
})

test('a mail whose source copy Gmail would not delete leaves when the user tries again', async () => {
  const other = await world.addAccount()
  await other.sync()
  gmail.deliver(testMail({ subject: 'Refused' }))
  await account.sync()
  account.proxy.clear()
  account.proxy.onCommand(/ UID MOVE /, { refuse: 'NO Not now' })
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

test('a mail with two labels goes into Local Folders whole', async () => {
  gmail.deliver(testMail({ subject: 'Whole' }), ['\\Sent'])
  await account.sync()
  const local = ensureLocalMailboxPath(['Whole'])
  assert.ok(local.ok)
  const mails = inBothFolders('Whole')
  const answer = await moveTo(mails, local.accountId, 'Whole')
  assert.deepEqual(answer, { ok: true, mergedPids: [mails[0][1]] })
  await finishQueue()
  await account.sync()
  assert.deepEqual(await placesOfMails('Whole'), [])
})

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

/** Where the account shows mails with this subject, here and on the server; Gmail's trash aside. */
async function placesOfMails(subject: string): Promise<string[]> {
  const places: string[] = []
  for (const path of ['INBOX', SENT, '[Gmail]/Starred', ALL_MAIL]) {
    const named = (mails: { subject: string }[]) => mails.filter(mail => mail.subject === subject)
    for (const _ of named(account.rows(path))) places.push(`${path} here`)
    for (const _ of named(await account.onServer(path))) places.push(`${path} there`)
  }
  return places
}

async function finishQueue(): Promise<void> {
  await until(async () => {
    BackoffManager.clearAll()
    await processQueue()
    return queuedActions(account).length === 0
  })
}

const roads = {
  'at once': () => {},
  'without a connection': goOffline,
  'when the line breaks before the source is gone': () =>
    account.proxy.onCommand(/ UID MOVE /, { cut: 'before' }, 1),
  'when the line breaks after that': () => account.proxy.onCommand(/ UID MOVE /, { cut: 'after' }, 1),
}

for (const [index, [road, take]] of Object.entries(roads).entries()) {
  for (const isLocal of [false, true]) {
    // Only what can be downloaded goes there.
    if (isLocal && take === goOffline) continue
    test(`mails leave Gmail for ${isLocal ? 'Local Folders' : 'another account'} ${road}`, async t => {
      const other = isLocal ? undefined : await world.addAccount()
      await other?.sync()
      const subject = `Leaving${index}${isLocal}`
      gmail.deliver(testMail({ subject }), ['Work'])
      gmail.deliver(testMail({ subject }), ['\\Sent'])
      gmail.deliver(testMail({ subject }), ['Work'], ALL_MAIL)
      await account.sync()
      await (await account.other('INBOX')).messageFlagsAdd({ header: { subject } }, ['\\Flagged'])
      await account.sync()
      const local = ensureLocalMailboxPath([subject])
      assert.ok(local.ok)
      const [accountId, path] = other ? [other.id, 'Archive'] : [local.accountId, subject]
      const goOnline = take(t)
      for (const from of ['INBOX', ALL_MAIL]) await moveTo(selection(account, from, subject), accountId, path)
      goOnline?.()
      await finishQueue()
      account.proxy.clear()
      for (let count = 0; count < 2; count++) await account.sync()
      await other?.sync()
      assert.deepEqual(await placesOfMails(subject), [])
      assert.equal((await account.onServer(TRASH)).filter(mail => mail.subject === subject).length, 3)
      const there = db.prepare('SELECT count(*) FROM mails WHERE mailbox_id = ? AND subject = ?').pluck()
      assert.equal(there.get(`${accountId}-${path}`, subject), 3)
      const flagged = (await findByVirtualMailboxPaged('flagged')).filter(mail => mail.subject === subject)
      assert.deepEqual(
        flagged.map(mail => mail.mail_account_id),
        [accountId, accountId],
      )
      if (!other) return

      assert.equal((await other.onServer(path)).length, 3)
      await moveTo(selection(other, path), account.id, 'INBOX', { actionId: randomUUID(), reason: 'undo' })
      for (let count = 0; count < 2; count++) await account.sync()
      const back = account.rows('INBOX').filter(row => row.subject === subject)
      assert.deepEqual(back.map(({ pid }) => tagsOf(pid).join()).sort(), ['', 'Work', 'Work'])
      const idOf = db.prepare('SELECT server_id FROM mails WHERE pid = ?').pluck()
      assert.ok(
        back.every(({ pid }) => idOf.get(pid)),
        "Gmail's own ids are known again",
      )
      assert.deepEqual(
        account.rows(ALL_MAIL).filter(row => row.subject === subject),
        [],
      )
      assert.equal((await account.onServer(TRASH)).filter(mail => mail.subject === subject).length, 0)
      assert.equal((await account.onServer(ALL_MAIL)).filter(mail => mail.subject === subject).length, 3)
    })
  }
}

test('a mail that comes back to another folder before its source copy was deleted stays there', async () => {
  const other = await world.addAccount()
  await other.sync()
  gmail.deliver(testMail({ subject: 'Changed' }))
  await account.sync()
  account.proxy.onCommand(/ UID MOVE /, { refuse: 'NO Not now' })
  await moveTo(selection(account, 'INBOX', 'Changed'), other.id, 'Archive')
  await moveTo(selection(other, 'Archive', 'Changed'), account.id, ALL_MAIL)
  account.proxy.clear()
  await finishQueue()
  for (let count = 0; count < 2; count++) await account.sync()
  assert.deepEqual(await placesOfMails('Changed'), [`${ALL_MAIL} here`, `${ALL_MAIL} there`])
})

test('what an earlier version has queued only loses its label', async () => {
  gmail.deliver(testMail({ subject: 'Queued' }))
  const { uid } = (await account.onServer('INBOX')).find(({ subject }) => subject === 'Queued')!
  enqueueAction('delete', account.id, sourceCopiesDeletePayload('INBOX', [uid])!)
  await finishQueue()
  await account.sync()
  assert.deepEqual(await placesOfMails('Queued'), [`${ALL_MAIL} here`, `${ALL_MAIL} there`])
})

for (const seed of seedsToRun('1')) {
  test(`each mail is in one place after a day of moves from Gmail and back (seed ${seed})`, async t => {
    const { below, pick } = randomOf(seed)
    const other = await world.addAccount()
    await other.sync()
    const local = ensureLocalMailboxPath([`Seed${seed}`])
    assert.ok(local.ok)
    const subjects = Array.from({ length: 12 }, (_, number) => `Seed${seed}-${number}`)
    for (const subject of subjects)
      gmail.deliver(testMail({ subject }), pick([[], ['Work']]), pick(['INBOX', ALL_MAIL]))
    await account.sync()
    const places = [account, other].flatMap(owner =>
      ['INBOX', owner === account ? ALL_MAIL : 'Archive'].map(path => ({ owner, path })),
    )
    let goOnline = () => {}
    for (let step = 0; step < 30; step++) {
      const from = pick(places)
      const to = pick([...places, ...places, { owner: { id: local.accountId }, path: `Seed${seed}` }])
      const going = from.owner
        .rows(from.path)
        .filter(({ subject }) => subjects.includes(subject) && below(3) === 0)
        .map(({ subject }) => subject)
      if (below(4) === 0) {
        const lines = [/ APPEND /, / UID MOVE /, / UID COPY /, / UID FETCH /, / SELECT /, / UID SEARCH /]
        pick([account, other]).proxy.onCommand(pick(lines), { cut: pick(['before', 'after']) }, 1)
      }
      if (below(6) === 0) {
        goOnline()
        goOnline = below(2) ? goOffline(t) : () => {}
      }
      log(step, from.owner.id, from.path, 'to', to.owner.id, to.path, going)
      if (going.length > 0 && to !== from)
        await moveTo(selection(from.owner, from.path, going.join(' ')), to.owner.id, to.path)
      if (below(5) === 0) await processQueue()
      if (below(5) === 0) await pick([account, other]).sync()
    }
    goOnline()
    for (const { proxy } of [account, other]) proxy.clear()
    await finishQueue()
    for (let count = 0; count < 3; count++) for (const each of [account, other]) await each.sync()
    await finishQueue()

    const here = db.prepare(`
      SELECT subject FROM mails WHERE instr(subject, ?) = 1 AND mailbox_id <> ? ORDER BY subject`)
    const rows = here.pluck().all(`Seed${seed}-`, account.mailboxId(TRASH))
    assert.deepEqual(rows, subjects.toSorted())
  })
}

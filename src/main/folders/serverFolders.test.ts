/*
 * Runs folder operations against mail servers and a database that are really running: folders are
 * made, renamed, deleted and resynced, and the mails, rules, searches and settings that name them
 * are checked afterwards. The tests share one mail world, and each adds accounts of its own or
 * makes Local Folders in it. A test typically sets up folders through a second client, syncs, runs
 * one operation, and compares what is stored here with what the server holds. Refusals, delays and
 * lost connections come from the account's proxy, slow or failing writes from a mock of
 * `dbAsync.run`. Rules, settings and Local Folders outlast the test that made them, so a later
 * test can depend on an earlier one having deleted its own.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { createOrUpdate as saveCredentials } from '#main/accounts/saveCredentials.ts'
import { countScopeMails } from '#main/actions/bulk/scopeCollection.ts'
import { deleteMails } from '#main/actions/delete/deleteMails.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { finishChangesOfLastRun } from '#main/app/begunChanges.ts'
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { forEachMailOf } from '#main/backup/mailFiles/exportedMails.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { leaseImapClient, releaseImapClient } from '#main/connections/useImapflow.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { forceFullResyncMailbox } from '#main/desktop/menus/folderOperations.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import {
  findAllForMailAccount,
  findBySpecialUse,
  findFolder,
  updateSpecialUseMapping,
} from '#main/localCopy/folders/MailboxDAO.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { foldersNamedBy } from '#main/localCopy/folders/storedReferences.ts'
import { fetchRawHeadersForPid, fetchRawSourceForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { addMailInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { itemOf, pidsOf, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { savedSearchRequests } from '#main/search/saved/savedSearches.ts'
import { createSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { NOBODY } from '#test/mail/cryptoMail.ts'
import { ask, moveTo, selection } from '#test/mailWorldActions.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import type { StoredMail } from '#test/syncedAccount.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, whileOffline } from '#test/tagging.ts'
import { getAllMailboxesForCredentials } from './credentialsListing.ts'
import { deleteLocalMailbox } from './local/deleteLocalMailbox.ts'
import { saveSentMailLocally } from './localSentCopy.ts'
import { createFolder } from './operations/createFolder.ts'
import { deleteMailboxFolder, describeFolderDeletion } from './operations/deleteFolder.ts'
import { renameMailboxFolder } from './operations/renameFolder.ts'
import { syncSentByMessageId } from './singleMailSync.ts'

/**
 * The top-level await holds up the rest of the module, so no test is registered before the world
 * is up.
 */
const world = await startMailWorld()
after(world.close)

/**
 * Gives a synced account in which each named folder holds one mail with the folder's path as its
 * subject. The counts expected further down include that mail. Without names only the account's
 * usual folders are there.
 */
async function accountWith(...folders: string[]) {
  const account = await world.addAccount()
  for (const path of folders) {
    // Made through a second client, as another device would do it, so the app learns of the folder
    // only by the sync below.
    await (await account.other()).mailboxCreate(path)
    await account.append(path, testMail({ subject: path }))
  }
  await account.sync()
  // Drops the role folders by their exact path and sorts the rest by code units, so a comparison
  // depends neither on the order of a listing nor on the folders that an account has anyway.
  const ordinary = (paths: string[]) =>
    paths.filter(path => !/^(INBOX|Sent|Drafts|Trash|Junk|Archive)$/.test(path)).sort()
  return {
    ...account,
    // Read from the database on each call, while `there` asks the server anew each time. Comparing
    // the two shows whether both sides agree.
    here: () => ordinary(findAllForMailAccount(account.id).map(folder => folder.path)),
    there: async () => ordinary((await (await account.other()).list()).map(entry => entry.path)),
  }
}

/**
 * Writes the row straight into the table. The name serves as id too, so it must differ from that
 * of other rules in the shared database.
 */
function addRule(name: string, conditions: object[], actions: object[]) {
  db.prepare(
    'INSERT INTO automation_rules (id, name, enabled, conditions_json, actions_json, created_at, updated_at) VALUES (?, ?, 1, ?, ?, 0, 0)',
  ).run(name, name, JSON.stringify(conditions), JSON.stringify(actions))
}

test('a rename takes along the folders below, their mails and all that names them', async () => {
  // `Bürostuhl` begins with the same letters as `Büro` but does not lie below it. A rename that
  // compared prefixes without the delimiter would take it along.
  const account = await accountWith('Büro', 'Büro/2026', 'Büro/2026/Mai', 'Bürostuhl')
  const id = account.mailboxId
  // The pid identifies the row here. Finding it again after the rename proves that the mail was
  // kept, not dropped and fetched anew.
  const [{ pid }] = account.rows('Büro/2026/Mai') as [StoredMail]
  const other = await account.other()
  // Subscriptions are kept by name on an IMAP server, so a renamed folder could come out
  // subscribed although it was not before.
  await other.mailboxUnsubscribe('Büro/2026')
  // Folder ids stand in a rule both as a list in a condition and as a single value in an action,
  // and both have to follow.
  addRule(
    'file',
    [{ field: 'mailbox', value: [id('Bürostuhl'), id('Büro')] }],
    [{ type: 'move_to_mailbox', value: id('Büro/2026') }],
  )
  // The search names the folder in small letters, yet is expected to follow the rename, so case
  // must not count when the names are matched.
  const search = savedSearchRequests['saved-searches:create'](NOBODY, {
    criteria: { folderName: 'büro', exclude: [{ field: 'folderName', value: 'Büro/2026' }] },
  })
  world.database.settings.set('appSettings.startingMailboxId', id('Büro/2026'))
  world.database.settings.set('appSettings.sidebar.collapsedFolders', [id('Büro')])

  // Each name is refused for a reason of its own, and `inbox` even in small letters. None of the
  // attempts may change anything, since the rename that succeeds still starts from `Büro`.
  for (const [name, code] of [
    ['Bürostuhl', 'already-exists'],
    ['a/b', 'name-contains-delimiter'],
    ['Büro', 'same-name'],
    ['inbox', 'reserved-name'],
  ]) {
    assert.deepEqual(await renameMailboxFolder(id('Büro'), name), { ok: false, code })
  }
  assert.deepEqual(await renameMailboxFolder(id('Sent'), 'Out'), { ok: false, code: 'protected' })
  // The blanks around the name are cut off: ` 仕事 ` becomes the path `仕事`.
  assert.deepEqual(await renameMailboxFolder(id('Büro'), ' 仕事 '), { ok: true, path: '仕事' })
  await account.sync()

  const expected = ['Bürostuhl', '仕事', '仕事/2026', '仕事/2026/Mai']
  assert.deepEqual([account.here(), await account.there()], [expected, expected])
  // Collects the folders that are not subscribed: a subscribed one adds an empty list, which
  // `flatMap` drops.
  const hidden = (await other.list()).flatMap(({ path, subscribed }) => (subscribed ? [] : path))
  assert.deepEqual(hidden, ['仕事/2026'], 'other programs show the same folders as before')
  assert.deepEqual(pidsOf(account.rows('仕事/2026/Mai')), [pid])
  // The first two ids come from the condition and the last from the action. `Bürostuhl` is
  // unchanged.
  assert.deepEqual(
    listAutomationRules().flatMap(rule => foldersNamedBy(rule.conditions, rule.actions)),
    ['Bürostuhl', '仕事', '仕事/2026'].map(id),
  )
  assert.deepEqual(savedSearchRequests['saved-searches:get'](NOBODY, search.id)?.criteria, {
    folderName: '仕事',
    exclude: [{ field: 'folderName', value: '仕事/2026' }],
  })
  assert.equal(world.database.settings.get('appSettings.startingMailboxId'), id('仕事/2026'))
  assert.deepEqual(world.database.settings.get('appSettings.sidebar.collapsedFolders'), [id('仕事')])
})

test('the mails of a large folder follow its new name in portions, past a kill and whatever is done meanwhile', async () => {
  const account = await accountWith('Work')
  // Together with the mail from `accountWith` this makes 111, which is 11 more than the 100 that
  // follow the rename at once.
  for (let number = 1; number <= 110; number++)
    await account.append('Work', testMail({ subject: `${number}` }))
  await account.sync()
  const pids = pidsOf(account.rows('Work'))
  const rename = (from: string, to: string) => renameMailboxFolder(account.mailboxId(from), to)

  // Every write through `dbAsync` fails from here on, which leaves the rename half done, as a kill
  // would.
  const full = mock.method(dbAsync, 'run', () => Promise.reject(new Error('database or disk is full')))
  assert.ok((await rename('Work', 'Play')).ok)
  // The rest is written in the background after the rename has returned. Restoring before the
  // first attempt would let that write succeed and leave nothing to finish.
  await until(() => full.mock.callCount() > 0)
  full.mock.restore()
  // The folder already has its new name, but only 100 of its 111 mails are found under it.
  assert.deepEqual([account.here(), account.rows('Play').length], [['Play'], 100])
  // Takes up the rename that was left half done, as happens after a restart. The other 11 rows
  // then join with their old pids.
  await finishChangesOfLastRun()
  assert.deepEqual(pidsOf(account.rows('Play')), pids)

  // The real `run` is fetched before the mock replaces it. Looked up inside the mock, it would be
  // the mock itself and call itself without end.
  const [release, run] = [Promise.withResolvers<void>(), dbAsync.run]
  const slow = mock.method(dbAsync, 'run', (...write: Parameters<typeof run>) =>
    release.promise.then(() => run(...write)),
  )
  assert.ok((await rename('Play', 'Rest')).ok)
  // While the writes are held, the rows that have not followed yet are still found under the old
  // name. These two are picked from them on purpose, to be changed in that state.
  const [read, moved] = account.rows('Play') as [StoredMail, StoredMail]
  // Started but not awaited: work that waits for the held writes cannot end before
  // `release.resolve()`, so an await here could hang the test.
  const work = [
    account.sync(),
    writeReadState([read.pid], true),
    moveTo([[moved.pid], [moved.uid], [moved.message_id], account.id, ['Play']], account.id, 'Archive'),
  ]
  // Makes sure that a background write is really being held before the gate opens. The held calls
  // then go on with the real `run`, even after the mock is gone.
  await until(() => slow.mock.callCount() > 0)
  release.resolve()
  slow.mock.restore()
  await Promise.all(work)
  // The moved mail must not be brought back by the late portion: `Rest` ends with 110 of the 111
  // pids, and `Archive` with the remaining one.
  assert.deepEqual(
    pidsOf(account.rows('Rest')),
    pids.filter(pid => pid !== moved.pid),
  )
  assert.deepEqual(pidsOf(account.rows('Archive')), [moved.pid])
  // The flag has to reach the server under the new name and at the same uid, though the row still
  // had the old name when it was set.
  const readThere = (await account.onServer('Rest')).filter(mail => mail.flags.has('\\Seen'))
  assert.deepEqual(uidsOf(readThere), [read.uid])
})

test('a folder of Local Folders that is renamed keeps all its mails, and a new one of its old name only its own', async () => {
  const made = ensureLocalMailboxPath(['Plans'])
  assert.ok(made.ok)
  const { accountId } = made
  const id = (path: string) => formatMailboxId(path, accountId)
  // More than the 100 rows that follow at once, so that some still carry the old folder id while
  // the writes are held.
  for (let number = 1; number <= 102; number++)
    addMailInDB({ message_id: `${number}@plans`, mailbox_id: id('Plans'), mail_account_id: accountId })
  // Counts by the stored folder id alone, so it shows where the rows really are.
  const mailsIn = (path: string) =>
    db.prepare('SELECT count(*) FROM mails WHERE mailbox_id = ?').pluck().get(id(path))

  // The same gate as in the test above: background writes wait until `release.resolve()`.
  const [release, run] = [Promise.withResolvers<void>(), dbAsync.run]
  const slow = mock.method(dbAsync, 'run', (...write: Parameters<typeof run>) =>
    release.promise.then(() => run(...write)),
  )
  assert.ok((await renameMailboxFolder(id('Plans'), 'Old plans')).ok)
  await until(() => slow.mock.callCount() > 0)
  // The Message-ID of a mail that belongs to `Old plans` by now but is still stored under `Plans`.
  // The import below must recognise it.
  const [following] = db.prepare('SELECT message_id FROM mails WHERE mailbox_id = ?').pluck().all(id('Plans'))
  let exported = 0
  const place = { mailboxId: id('Old plans'), mailAccountId: accountId, mailboxPath: 'Old plans' }
  // Matches the account's mails outside `Old plans`. Rows that are still on their way must not
  // count as being elsewhere, which leaves 1, the mail added to the new `Plans`.
  const elsewhere = createSmartFolder({
    mail_account_id: accountId,
    criteria: {
      matchMode: 'ALL',
      conditions: [{ field: 'mailbox', operator: 'not_equals', value: place.mailboxId }],
    },
  })
  // The export and both counts begin while the rows are split between the two ids, and must still
  // give the numbers of the finished rename.
  const work = [
    forEachMailOf(place, 'ASC', async () => void exported++),
    countScopeMails({ kind: 'mailbox', mailboxId: place.mailboxId }).then(count => assert.equal(count, 102)),
    countScopeMails({ kind: 'smartFolder', folderId: elsewhere.id }).then(count => assert.equal(count, 1)),
  ]
  const again = Buffer.from(`Message-ID: <${following}>\r\n\r\nHello\r\n`)
  await parseMessage(again)
  // Checked against the rows under the new id alone, this mail would be taken for a new one and
  // stored twice.
  const outcome = importRawMessageToLocalFolder(again, accountId, 'Old plans')
  // One that did not wait would be over by then.
  await Promise.race([outcome, delay(200)])
  // As an import does, which does not wait.
  assert.ok(ensureLocalMailboxPath(['Plans']).ok)
  // This mail arrives under the very id that the late rows still carry. It must not be swept into
  // `Old plans` with them.
  addMailInDB({ message_id: 'new@plans', mailbox_id: id('Plans'), mail_account_id: accountId })
  release.resolve()
  slow.mock.restore()
  await Promise.all(work)
  // All 102 mails were exported and lie in the renamed folder, and the new `Plans` holds only the
  // one added later.
  assert.deepEqual([exported, mailsIn('Old plans'), mailsIn('Plans')], [102, 102, 1])
  assert.equal(await outcome, 'duplicate')
  // Both folders have to go, because a later test expects the local account to vanish with the
  // last folder that it deletes.
  for (const path of ['Plans', 'Old plans']) assert.ok(await deleteLocalMailbox(id(path), accountId))
})

test('a new folder takes its place among the others at once', async () => {
  const account = await accountWith('Zoo')
  assert.deepEqual(await createFolder({ mail_account_id: account.id, name: 'Äpfel' }), {
    ok: true,
    path: 'Äpfel',
  })
  // No sync runs in between. `Äpfel` comes before `Zoo` although `Ä` has the higher code unit, so
  // the order is that of a language, not of character codes.
  assert.deepEqual(
    findAllForMailAccount(account.id)
      .map(folder => folder.path)
      .slice(-2),
    ['Äpfel', 'Zoo'],
  )
  assert.ok(findFolder(account.mailboxId('Äpfel'))?.uid_validity, 'it does not count as not downloaded')
})

test('where capitals make no other name, a folder that exists is not shown a second time', async () => {
  const account = await accountWith('Work')
  // Makes the server act as one that ignores case. The pattern itself heeds case and is set only
  // after `Work` was made, so it meets just the new name.
  account.proxy.onCommand(/ CREATE "?work/, { refuse: 'NO [ALREADYEXISTS] Duplicate folder name work' })
  assert.deepEqual(await createFolder({ mail_account_id: account.id, name: 'work' }), {
    ok: false,
    code: 'already-exists',
  })
  assert.deepEqual(account.here(), ['Work'])
})

test('folders are made, renamed and deleted on a server that keeps them below the inbox, between dots', async t => {
  const [user, password] = ['dots@example.test', 'secret']
  const server = await startDovecot({ users: { [user]: password }, dottedPaths: true })
  t.after(() => server.stop())
  const account = await world.addAccount({ own: { port: server.port, user, password } })
  await account.sync()
  // Folders with a role are left out by their stored `specialUse`, since their paths differ on
  // this server.
  const paths = () =>
    findAllForMailAccount(account.id).flatMap(({ path, specialUse }) => (specialUse ? [] : path))
  // No parent is given for `Büro`, yet the path comes back as `INBOX.Büro`: the prefix is put in
  // front by the code under test.
  const create = (name: string, parent_path?: string) =>
    createFolder({ mail_account_id: account.id, name, parent_path, delimiter: '.' })
  assert.deepEqual(await create('Büro'), { ok: true, path: 'INBOX.Büro' })
  await create('Jahr', 'INBOX.Büro')
  await create('Mai', 'INBOX.Büro.Jahr')
  await account.append('INBOX.Büro.Jahr.Mai', testMail())
  await account.sync()
  const [{ pid }] = account.rows('INBOX.Büro.Jahr.Mai') as [StoredMail]

  const rename = (name: string) => renameMailboxFolder(account.mailboxId('INBOX.Büro'), name)
  // The delimiter is a dot here, so it is the dot that a name must not contain.
  assert.deepEqual(await rename('a.b'), { ok: false, code: 'name-contains-delimiter' })
  // IMAP's modified UTF-7 uses `&` to open an encoded stretch, so both the sign itself and the
  // Japanese letters must be encoded for the server and read back unchanged.
  assert.deepEqual(await rename('R&D 仕事'), { ok: true, path: 'INBOX.R&D 仕事' })
  await account.sync()
  assert.deepEqual(paths(), ['INBOX.R&D 仕事', 'INBOX.R&D 仕事.Jahr', 'INBOX.R&D 仕事.Jahr.Mai'])
  assert.deepEqual(pidsOf(account.rows('INBOX.R&D 仕事.Jahr.Mai')), [pid])

  // Deleting the uppermost folder takes the two levels below it along, as the empty list after the
  // sync shows.
  assert.ok((await deleteMailboxFolder(account.mailboxId('INBOX.R&D 仕事'))).ok)
  await account.sync()
  assert.deepEqual(paths(), [])
})

test('where all folders are to lie below the inbox, the first deletion makes one Trash', async t => {
  const server = await startDovecot({ dottedPaths: true, publicFolders: true })
  t.after(() => server.stop())
  const login = { port: server.port, user: 'alice@example.test', password: 'secret' }
  const account = await world.addAccount({ own: login })
  await account.append('INBOX', testMail())
  await account.sync()
  const remove = () => ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX'))
  // The deletion is queued while offline, so the folder for it must be settled only when the queue
  // is worked off.
  await whileOffline(remove)
  await drainQueue()
  await account.sync()
  const paths = () => findAllForMailAccount(account.id).map(({ path }) => path)
  // A `Trash` without the prefix may be listed here for a time. It has to give way to
  // `INBOX.Trash`, so that one remains.
  await until(() => !paths().includes('Trash'), 20_000)
  assert.deepEqual([paths(), account.rows('INBOX.Trash').length], [['INBOX', 'INBOX.Trash'], 1])
})

test('nothing is renamed while the queue has work for the folder, or when the server refuses', async () => {
  const account = await accountWith('Work')
  // Stays in force for both attempts. The second one still reports `queued-actions`, which shows
  // that the queue is looked at before the server is asked.
  account.proxy.onCommand(/ RENAME /, { refuse: 'NO Not today' })
  assert.deepEqual(await renameMailboxFolder(account.mailboxId('Work'), 'Play'), {
    ok: false,
    code: 'server-refused',
    detail: 'Not today',
  })
  // What matters is the path: one waiting action for `Work` is enough to block the rename, since
  // it would look for its mails under the old name.
  enqueueAction('delete', account.id, { mailUids: [9], mailPids: [], mailbox_path: 'Work' })
  assert.deepEqual(await renameMailboxFolder(account.mailboxId('Work'), 'Play'), {
    ok: false,
    code: 'queued-actions',
  })
  assert.deepEqual(account.here(), ['Work'])
})

test('a deletion goes from the deepest folder up, and what a refusal leaves stays on both sides', async () => {
  const account = await accountWith('Old', 'Old/A', 'Old/A/B')
  // Made after the sync, so it is unknown here. The description below counts 2 subfolders, not 3,
  // yet the deletion has to remove this one too.
  await (await account.other()).mailboxCreate('Old/Unknown')
  const root = account.mailboxId('Old')
  addRule('old', [], [{ type: 'copy_to_mailbox', value: account.mailboxId('Old/A') }])
  assert.partialDeepStrictEqual(describeFolderDeletion(root), {
    path: 'Old',
    name: 'Old',
    subfolders: 2,
    mails: 3,
  })

  // The pattern ends after `Old`, so the folders below it are deleted normally. The last argument
  // lets the refusal strike once, and the second attempt gets through.
  account.proxy.onCommand(/ DELETE "?Old"?$/, { refuse: 'NO In use' }, 1)
  assert.deepEqual(await deleteMailboxFolder(root), { ok: false, code: 'partial', detail: 'In use' })
  // The children went first and are gone on both sides. `Old` was refused and therefore stays on
  // both.
  assert.deepEqual([await account.there(), account.here(), account.rows('Old/A')], [['Old'], ['Old'], []])
  // The rule copied mails to `Old/A`, which no longer exists, so the windows are told. The last
  // such message is taken because the world is shared by the tests.
  assert.partialDeepStrictEqual(world.sent('mailbox-references-orphaned').at(-1), {
    folders: ['Old/A'],
    rules: ['old'],
  })
  assert.deepEqual(await deleteMailboxFolder(root), { ok: true, path: 'Old' })
  assert.deepEqual([await account.there(), account.here()], [[], []])
  // Deleting a folder does not by itself end its subscription in IMAP, so the list of subscribed
  // names is checked separately.
  const subscribed = await (await world.server()).doveadm('mailbox', 'list', '-s', '-u', account.user)
  assert.doesNotMatch(subscribed, /^Old/m, 'other programs would go on showing them')
})

test('a folder that another device has deleted goes here too, though the folders below it stay', async () => {
  const account = await accountWith('Old', 'Old/A')
  await (await account.other()).mailboxDelete('Old')
  // The server goes on listing `Old` because a folder lies below it, though it can no longer be
  // opened. Being listed is thus no proof that a folder exists.
  assert.deepEqual(await account.there(), ['Old', 'Old/A'])
  await account.sync()
  assert.deepEqual([account.here(), account.rows('Old')], [['Old/A'], []])
})

test('a folder that another device gave other capitals stays one where these make no other name', async () => {
  const account = await accountWith('Work')
  await (await account.other()).mailboxRename('Work', 'work')
  // Rewrites commands for `Work` so that they reach `work`. Both spellings then open the same
  // folder, as on a server that ignores case.
  account.proxy.onCommand(/ "?Work\b/, { edit: line => line.replace('Work', 'work') })
  await account.sync()
  assert.deepEqual([account.here(), account.rows('work').length], [['work'], 1])
})

test('a role given by hand goes back to the folder of that name when another device renames the chosen one', async () => {
  const account = await accountWith('Papers')
  // Overrides the usual choice, the folder called `Archive`. The override points at a path that is
  // gone after the next sync and must not leave the role without a folder.
  assert.ok(updateSpecialUseMapping(account.id, 'archive', account.mailboxId('Papers')))
  await (await account.other()).mailboxRename('Papers', 'Old papers')
  await account.sync()
  assert.equal(findBySpecialUse(account.id, 'archive')?.path, 'Archive')
})

test('a folder that another device has put in the place of the deleted one is not deleted unseen', async () => {
  const account = await accountWith('Plans')
  const other = await account.other()
  // Same path, different folder: the new one has other mails, and nothing here has seen them since
  // no sync follows.
  await other.mailboxDelete('Plans')
  await other.mailboxCreate('Plans')
  await account.append('Plans', testMail({ subject: 'Unseen' }))
  // The path alone would match. The refusal keeps a mail that the user never saw from being
  // deleted with the folder.
  assert.deepEqual(await deleteMailboxFolder(account.mailboxId('Plans')), { ok: false, code: 'sync-busy' })
  assert.equal((await account.onServer('Plans')).length, 1)
})

test('a full resync drops no text before the server answers', async () => {
  const account = await world.addAccount()
  await account.sync()
  await account.append('INBOX', testMail())
  await account.sync()
  const textsHere = () => account.rows('INBOX').map(row => row.mail_body)
  const texts = textsHere()
  // Ends the connections that are open, and the rule after it cuts new ones at their first
  // command. Together they keep the server from answering at all.
  account.proxy.cut()
  account.proxy.onCommand(/./, { cut: 'before' })
  const mailboxId = account.mailboxId('INBOX')
  const folder = { mail_account_id: account.id, mailboxId, mailboxPath: 'INBOX' }
  assert.equal(await forceFullResyncMailbox(folder), false)
  // The length is compared as well, because two empty lists would be equal too.
  assert.deepEqual([texts.length, textsHere()], [1, texts])
  account.proxy.clear()
  assert.equal(await forceFullResyncMailbox(folder), true)
})

test('Local Folders are renamed and deleted without a server; the account goes with the last one', async () => {
  const made = ensureLocalMailboxPath(['A', 'B', 'C'])
  assert.ok(made.ok)
  const id = (path: string) => formatMailboxId(path, made.accountId)
  assert.deepEqual(await renameMailboxFolder(id('A/B'), 'X'), { ok: true, path: 'A/X' })
  // The folder below the renamed one was not named in the call, but its stored parents must change
  // with it.
  assert.partialDeepStrictEqual(findFolder(id('A/X/C')), {
    name: 'C',
    parent_path: 'A/X',
    parents: ['A', 'X'],
  })
  // The result lists the ids of all deleted folders, the upper ones first.
  assert.deepEqual(await deleteLocalMailbox(id('A'), made.accountId), ['A', 'A/X', 'A/X/C'].map(id))
  // Holds only if no other Local Folder is left over from an earlier test.
  assert.equal(isLocalMailAccount(made.accountId), false)
})

test('a mail that is taken out of a local folder while that is deleted stays', async () => {
  const made = ensureLocalMailboxPath(['Doomed'])
  assert.ok(made.ok && ensureLocalMailboxPath(['Safe']).ok)
  const [doomed, safe] = ['Doomed', 'Safe'].map(path => formatMailboxId(path, made.accountId))
  const added = Array.from({ length: 60 }, (_, number) =>
    addMailInDB({ message_id: `${number}@doomed`, mailbox_id: doomed, mail_account_id: made.accountId }),
  )
  // The third argument is called while the deletion is under way. It moves the last of the 60
  // mails out, and the deletion must then leave that row alone, although it was in the folder at
  // the start.
  const deletion = deleteLocalMailbox(doomed!, made.accountId, () =>
    db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(safe, added.at(-1)!.pid),
  )
  assert.deepEqual(await deletion, [doomed])
  assert.equal(db.prepare('SELECT count(*) FROM mails WHERE mailbox_id = ?').pluck().get(safe), 1)
  assert.ok(await deleteLocalMailbox(safe!, made.accountId))
})

test('a mail that comes into a folder below a local one that is being deleted stays', async () => {
  const made = ensureLocalMailboxPath(['Doomed', 'Below'])
  assert.ok(made.ok && ensureLocalMailboxPath(['Safe']).ok)
  const id = (path: string) => formatMailboxId(path, made.accountId)
  const add = (mailbox_id: string) =>
    addMailInDB({ message_id: `late@${mailbox_id}`, mailbox_id, mail_account_id: made.accountId }).pid
  add(id('Doomed'))
  // Starts out in `Safe` and is moved below the doomed folder only once the deletion has begun.
  const late = add(id('Safe'))
  const comeIn = () =>
    db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(id('Doomed/Below'), late)
  // Null says that the deletion was not completed. The late mail is still there, and a second call
  // without the interruption succeeds.
  assert.equal(await deleteLocalMailbox(id('Doomed'), made.accountId, comeIn), null)
  assert.ok(db.prepare('SELECT 1 FROM mails WHERE pid = ?').get(late))
  for (const path of ['Doomed', 'Safe']) assert.ok(await deleteLocalMailbox(id(path), made.accountId))
})

test('an account that is pointed at another user sends none of its old uids there, and keeps no old mail', async () => {
  const [account, other] = [await accountWith('Work'), await accountWith('Work')]
  await account.append('Work', testMail({ subject: 'Of the mailbox before' }))
  await account.sync()
  const [mail] = account.rows('Work') as [StoredMail]
  // With equal UIDVALIDITY the old uids look valid in the other user's mailbox, so that number
  // alone cannot reveal the switch.
  await (await world.server()).setUidValidity(other.user, 'Work', mail.uid_validity)
  const stored = getStoredCredentialsForMailAccount(account.id)!
  assert.partialDeepStrictEqual(
    (await getAllMailboxesForCredentials(stored)).find(({ path }) => path === 'Trash'),
    { specialUse: 'trash' },
  )

  // Only the user name changes: the account keeps its id, its folders and its rows.
  saveCredentials({ ...stored, incoming_username: other.user })
  // `renumbered` means that the uid was not used. Sent to the server, it could have struck a mail
  // of the other user.
  assert.equal(await deleteMails(readPlaces([mail.pid]).map(itemOf)), 'renumbered')
  assert.equal((await other.onServer('Work')).length, 1)
  await account.sync()
  assert.equal(isMailboxSwitchPending(account.id, 'Work'), false)
  // Searches all accounts by a subject that only this test uses, so a row left under any folder id
  // would be found.
  const kept = db.prepare("SELECT mailbox_id FROM mails WHERE subject = 'Of the mailbox before'").all()
  assert.deepEqual(kept, [])
})

test('what is done offline after a switch reaches the server though the clock was ahead then', async t => {
  const [account, other] = [await accountWith(), await accountWith('Work')]
  // Only `Date` is set a day ahead, while real timers go on. The switch is then dated later than
  // anything done after the reset.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 24 * 60 * 60_000 })
  const stored = getStoredCredentialsForMailAccount(account.id)!
  saveCredentials({ ...stored, incoming_username: other.user })
  t.mock.timers.reset()
  await account.sync()
  const mails = account.rows('Work')
  // By the clock this action lies before the switch. Were the two ordered by time alone, it would
  // pass for one meant for the old mailbox.
  await whileOffline(() =>
    ask('set-mails-as-seen-or-unseen', 'seen', uidsOf(mails), account.id, 'Work', pidsOf(mails)),
  )
  await drainQueue()
  assert.ok((await other.onServer('Work'))[0]!.flags.has('\\Seen'))
})

test('a folder that is renamed before it is matched with another mailbox sends none of its old uids there', async () => {
  const [account, other] = [await accountWith('Work'), await accountWith('Work')]
  const [mail] = account.rows('Work') as [StoredMail]
  await (await world.server()).setUidValidity(other.user, 'Work', mail.uid_validity)
  // Without SELECT or EXAMINE no folder can be opened and compared with the new mailbox. RENAME
  // needs neither, so it still succeeds.
  account.proxy.onCommand(/ (SELECT|EXAMINE) /, { cut: 'before' })
  saveCredentials({
    ...getStoredCredentialsForMailAccount(account.id)!,
    incoming_username: other.user,
  })
  // The mark that the folder is yet to be matched has to move to `Play` with it, or the old uids
  // would count as valid again.
  assert.ok((await renameMailboxFolder(account.mailboxId('Work'), 'Play')).ok)
  account.proxy.clear()
  const outcome = await deleteMails(readPlaces([mail.pid]).map(itemOf))
  assert.equal(outcome, 'renumbered')
  assert.equal((await other.onServer('Play')).length, 1)
  await account.sync()
  assert.equal(isMailboxSwitchPending(account.id, 'Play'), false)
})

test('a sent mail shows at once in its conversation, and keeps its row when its copy is synced', async () => {
  const account = await world.addAccount()
  await account.append(
    'INBOX',
    testMail({ subject: 'Lunch', headers: { 'Message-ID': '<lunch@example.org>' } }),
  )
  await account.sync()
  const reply = {
    mail_account_id: account.id,
    message_id: 'reply@example.test',
    subject: 'Re: Lunch',
    in_reply_to: 'lunch@example.org',
  }
  // The blind copy recipient is stored only here. The copy appended below does not name him, so
  // the sync must not overwrite that field.
  const saved = await saveSentMailLocally({ ...reply, mail_bcc: [{ address: 'boss@example.org' }] })
  // The fallback text makes the check fail when the first mail has no thread, where two missing
  // values would otherwise be equal.
  assert.equal(saved?.thread_id, account.rows('INBOX')[0]!.thread_id ?? 'a thread')

  const raw = testMail({
    subject: reply.subject,
    headers: { 'Message-ID': '<reply@example.test>', 'In-Reply-To': '<lunch@example.org>' },
  })
  await account.append('Sent', raw, ['\\Seen'])
  // The copy does not carry this resent id, so none counts and the result is false. It runs first,
  // while the row still waits for its copy.
  assert.equal(
    await syncSentByMessageId(account.id, reply.message_id, { resentMessageId: 'other@example.test' }),
    false,
  )
  assert.equal(await syncSentByMessageId(account.id, reply.message_id), true)
  // The row saved at sending has been given uid 1 and kept its pid. No second row was added.
  assert.deepEqual(
    account.rows('Sent').map(({ pid, uid }) => [pid, uid]),
    [[saved!.pid, 1]],
  )
  assert.equal(getMailForMailPid(saved!.pid)?.mail_bcc.length, 1)
  assert.partialDeepStrictEqual(await fetchRawSourceForPid(saved!.pid), { source: Buffer.from(raw) })

  // The server allows no connection beside the shared one.
  const leased = await leaseImapClient(account.id)
  // Refuses new logins while the shared connection is leased, so the source can be fetched only
  // over that one.
  account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /i, { refuse: 'NO [LIMIT] Maximum number of connections' })
  assert.partialDeepStrictEqual(await fetchRawSourceForPid(saved!.pid), { source: Buffer.from(raw) })
  account.proxy.clear()
  releaseImapClient(account.id, leased!)

  // The first FETCH takes far longer than the 200 ms allowed, so the deadline has to end the wait,
  // not the server's answer.
  account.proxy.onCommand(/ FETCH /, { delay: 20_000 }, 1)
  assert.deepEqual(await fetchRawHeadersForPid(saved!.pid, { deadlineMs: 200 }), {
    success: false,
    error: 'timeout',
  })
})

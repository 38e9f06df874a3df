/*
 * Runs moves and copies between accounts, within one account and into Local Folders, and compares
 * what servers and database hold afterwards. Each test adds its own accounts to one shared
 * `world`, so a folder holds no mails of another test. The proxy before an account cuts, delays,
 * refuses or rewrites chosen IMAP lines, which brings about lost answers and races at an exact
 * point. Subjects stand for the mails, so 'a a' means two copies of one mail and 'a b' one of
 * each.
 */
import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { readLocalCalendarText } from '#main/attachments/reading/LocalMailContent.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { deleteLocalMailbox } from '#main/folders/local/deleteLocalMailbox.ts'
import { foldersSubsystem } from '#main/folders/subsystem.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { localMailStoreDir, rawSourceForPid, readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import { moveItemsOf, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { setTagOnMail } from '#main/tags/changes/userTagChanges.ts'
import { getNoteForPid, setNoteForMail } from '#main/triage/NoteDAO.ts'
import { scheduleSnooze } from '#main/triage/snooze/scheduleSnooze.ts'
import {
  accountWithMails,
  ask,
  assertFolder,
  goOffline,
  moveTo,
  queuedActions,
  selection,
  subjectsOf,
} from '#test/mailWorldActions.ts'
import { sourcesOnServer } from '#test/sending.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import type { StoredMail } from '#test/syncedAccount.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf, whileOffline } from '#test/tagging.ts'
import { copyMessagesToMailboxOnce, copyMessageToMailbox } from './copyMail.ts'

const world = await startMailWorld({ encrypted: true })
after(world.close)

function localFolder(name: string) {
  const made = createLocalMailbox(name)
  assert.ok(made.ok)
  const { id, mail_account_id: accountId } = made.mailbox
  // A function, so that each call reads the folder as it is then. The order by pid lets tests pick
  // a row by its position.
  const rows = () =>
    db.prepare<[string], StoredMail>('SELECT * FROM mails WHERE mailbox_id = ? ORDER BY pid').all(id)
  return { id, accountId, rows }
}

// The steps of a move in their order: download, append, mark as deleted, expunge. `side` names the
// account whose connection is cut. With both kinds of cut this makes eight tests.
for (const [side, command] of [
  ['source', 'UID FETCH'],
  ['target', 'APPEND'],
  ['source', 'UID STORE'],
  ['source', 'UID EXPUNGE'],
] as const) {
  // 'before' loses the command itself, 'after' loses the answer to a command that the server has
  // carried out. The app sees a dropped connection in both cases.
  for (const cut of ['before', 'after'] as const) {
    test(`a move into another account, cut ${cut} ${command}, ends with one copy`, async () => {
      const accounts = {
        source: await accountWithMails(world, 'a b c'),
        target: await accountWithMails(world, ''),
      }
      const { source, target } = accounts
      const mails = selection(source, 'INBOX', 'a b')
      // The final 1 uses the rule up after one command, so a second attempt gets through.
      accounts[side].proxy.onCommand(new RegExp(` ${command} `), { cut }, 1)
      assert.equal(await moveTo(mails, target.id, 'Archive'), true)
      await processQueue()
      await assertFolder(source, 'INBOX', 'c')
      await assertFolder(target, 'Archive', 'a b')
      // The moved rows keep their pids, which is why the target is compared with the pids selected
      // in the source. An empty queue shows that no step is left over.
      assert.deepEqual([pidsOf(target.rows('Archive')), queuedActions(source)], [mails[0], []])
    })
  }
}

test('of two mails that look the same, the copy of one never passes for that of the other', async () => {
  for (const cut of ['before', 'after'] as const) {
    const [source, target] = [await accountWithMails(world, ''), await accountWithMails(world, '')]
    const twin = testMail({ subject: 'a', headers: { 'Message-ID': '<twin@example.org>' } })
    // Two rounds append the very same source, so neither Message-ID nor content tells the two
    // mails apart.
    for (const _ of 'aa') await source.append('INBOX', twin)
    await source.sync()
    // This rule changes nothing but is used up by the first APPEND, so that the cut below hits the
    // second one.
    target.proxy.onCommand(/ APPEND /, { delay: 0 }, 1)
    target.proxy.onCommand(/ APPEND /, { cut }, 1)
    assert.equal(await moveTo(selection(source, 'INBOX'), target.id, 'Archive'), true)
    await processQueue()
    await assertFolder(source, 'INBOX', '')
    await assertFolder(target, 'Archive', 'a a')
    // Cut before: the first mail, the lost attempt and its repetition make 3. Cut after: the
    // second mail has landed and must be recognised beside its twin, so it stays at 2.
    assert.equal(
      target.proxy.commands.filter(command => / APPEND /.test(command)).length,
      cut === 'before' ? 3 : 2,
    )
  }
})

test('when nothing can tell whether the copy landed, the mail stays until the queue has looked', async () => {
  const [source, target] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  const mails = selection(source, 'INBOX')
  target.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  // Without a count the rule holds until `clear`, so each attempt to look for the copy fails as
  // well.
  target.proxy.onCommand(/ (FETCH|SEARCH) /, { cut: 'before' })
  // The outcome is unknown, so the pid is reported as queued and not as failed. Deleting the
  // source now could lose the mail, and appending again could double it.
  assert.deepEqual(await moveTo(mails, target.id, 'INBOX'), { ok: false, queuedPids: mails[0] })
  await assertFolder(source, 'INBOX', 'a')
  target.proxy.clear()
  // The target can be searched again. The queue finds the copy that landed, removes the original
  // and appends nothing more.
  await processQueue()
  await assertFolder(source, 'INBOX', '')
  await assertFolder(target, 'INBOX', 'a')
})

test('a refused APPEND leaves the source alone, and two moves of one mail at once carry it once', async () => {
  const [source, target] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  const mails = selection(source, 'INBOX')
  target.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  // A refusal is a clear answer, unlike a cut: nothing landed, so the mail counts as failed and is
  // not queued.
  assert.deepEqual(await moveTo(mails, target.id, 'INBOX'), { ok: false, failedPids: mails[0] })
  await assertFolder(source, 'INBOX', 'a')
  // Both orders name the same mail. The first one carries it to INBOX, and the second must not
  // bring another copy into Archive.
  await Promise.all([moveTo(mails, target.id, 'INBOX'), moveTo(mails, target.id, 'Archive')])
  await assertFolder(target, 'INBOX', 'a')
  await assertFolder(target, 'Archive', '')
})

function copyTo(
  [pids, uids, , accountId, paths]: ReturnType<typeof selection>,
  toAccountId: number,
  toPath: string,
) {
  return copyMessagesToMailboxOnce(moveItemsOf(pids, uids, accountId, paths), toAccountId, toPath)
}

test('an earlier copy that is still to be deleted does not stand for the mail that is moved there', async () => {
  const [source, target] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  target.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  target.proxy.onCommand(/ (FETCH|SEARCH) /, { cut: 'before' })
  // The copy did land, but no look could confirm it, hence `uncertain` instead of `copied`.
  assert.equal((await copyTo(selection(source, 'INBOX'), target.id, 'Archive')).uncertain, 1)
  target.proxy.clear()
  await target.sync()
  // Offline, the deletion of that copy can just be queued. It is still on the server when the move
  // below starts.
  await whileOffline(() => {
    const [pids, uids] = selection(target, 'Archive')
    return ask('delete-messages-from-mailbox', pids, uids, target.id, 'Archive')
  })
  // If the move took the doomed copy for its own, it would delete the original, and the queued
  // deletion would then remove the last one. So a new copy has to be appended.
  await moveTo(selection(source, 'INBOX'), target.id, 'Archive')
  await drainQueue()
  await target.sync()
  await assertFolder(target, 'Archive', 'a')
  await assertFolder(source, 'INBOX', '')
})

test('for a full mailbox, not all mails are downloaded only to be refused', async () => {
  const subjects = Array.from('abcdefghijklmno')
  const [source, target] = [
    await accountWithMails(world, subjects.join(' ')),
    await accountWithMails(world, ''),
  ]
  target.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' })
  const appends = () => target.proxy.commands.filter(command => / APPEND /.test(command)).length
  const mails = selection(source, 'INBOX')
  const copy = () => copyTo(mails, target.id, 'Archive')
  // After ten refusals the run gives up: the other five of the 15 mails count as failed without an
  // APPEND.
  assert.partialDeepStrictEqual([await copy(), appends()], [{ copied: 0, failed: 15 }, 10])
  assert.deepEqual(await moveTo(mails, target.id, 'Archive'), { ok: false, failedPids: mails[0] })
  // The move makes ten attempts of its own on top of the ten of the copy.
  assert.equal(appends(), 20)
  target.proxy.clear()
  // Giving up is not remembered: once the server accepts mails again, the same selection goes
  // through as a whole.
  assert.equal((await copy()).copied, 15)
})

test('a copy whose answer is lost is made once, and a second copy gets a row of its own', async () => {
  const account = await accountWithMails(world, 'a')
  const [pids, uids] = selection(account, 'INBOX')
  const [mail] = moveItemsOf(pids, uids, account.id, 'INBOX')
  // In contrast to `copyMessagesToMailboxOnce`, ordering this twice is meant to give two copies.
  const copy = () => copyMessageToMailbox(mail!, account.id, 'Copies')
  assert.equal((await copy()).success, true)
  account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  assert.equal((await copy()).success, true)
  await account.sync()
  // One copy from each order. A third 'a' would mean that the APPEND with the lost answer had been
  // repeated blindly.
  await assertFolder(account, 'Copies', 'a a')
  await assertFolder(account, 'INBOX', 'a')
})

test('a copy joins the conversation of its mail at once', async () => {
  const account = await accountWithMails(world, 'a')
  assert.equal((await copyTo(selection(account, 'INBOX'), account.id, 'Archive')).copied, 1)
  const [mail, copy] = [...account.rows('INBOX'), ...account.rows('Archive')]
  // Checked by itself, because two rows without a thread would pass the comparison below. There is
  // no sync in between, so the row and its thread come from the copy itself.
  assert.ok(copy!.thread_id)
  assert.equal(copy!.thread_id, mail!.thread_id)
})

test('a selection that is copied again, after a failure or while it runs, is in its target once', async () => {
  const [source, target] = [await accountWithMails(world, 'a b'), await accountWithMails(world, '')]
  const twin = testMail({ subject: 'twin' })
  // The twins share source and date, so they can be told apart by their number alone: two have to
  // arrive, not one.
  for (const _ of 'aa') await source.append('INBOX', twin, [], new Date(Date.UTC(2026, 0, 1)))
  await source.sync()
  for (const [account, path] of [
    [target, 'Archive'],
    [source, 'Copies'],
  ] as const) {
    const mails = selection(source, 'INBOX')
    const copy = () => copyTo(mails, account.id, path)
    // Lets the first APPEND pass, so that the refusal falls on the second of four: three are
    // copied, one fails.
    account.proxy.onCommand(/ APPEND /, { delay: 0 }, 1)
    account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
    assert.partialDeepStrictEqual(await copy(), { copied: 3, failed: 1 })
    // One mail is missing, yet both runs report four, since mails that are there count as copied.
    // The target must end up with four, not five.
    assert.partialDeepStrictEqual(await Promise.all([copy(), copy()]), [{ copied: 4 }, { copied: 4 }])
    await account.sync()
    await assertFolder(account, path, 'a b twin twin')

    // Another device removes one of the copies. The next order has to notice this and bring back
    // that one alone, instead of relying on what was copied earlier.
    await (await account.other(path)).messageDelete('1')
    assert.partialDeepStrictEqual(await copy(), { copied: 4 })
    await account.sync()
    await assertFolder(account, path, 'a b twin twin')
  }
})

test('a mail counts as copied only while the target holds it, and not for another one that looks like it', async () => {
  const [source, target] = [await accountWithMails(world, 'a b'), await accountWithMails(world, '')]
  const copy = async (subjects: string) => {
    const mails = selection(source, 'INBOX', subjects)
    assert.equal((await copyTo(mails, target.id, 'Archive')).copied, mails[0].length)
  }
  // A mail marked as deleted is still listed by the server but does not count as being there.
  const there = async () =>
    subjectsOf((await target.onServer('Archive')).filter(mail => !mail.flags.has('\\Deleted')))
  // Three ways in which a finished copy can disappear behind the app's back. After each one the
  // same order must fill the folder again.
  const losses = {
    'marked as deleted': async () => (await target.other('Archive')).messageFlagsAdd('1', ['\\Deleted']),
    'gone with its folder': async () => (await target.other('INBOX')).mailboxDelete('Archive'),
    'gone with its folder, which is there anew': async () => {
      // The new folder shares nothing but its name with the old one, so what was known about
      // copies in the old one must not be applied to it.
      const other = await target.other('INBOX')
      await other.mailboxDelete('Archive')
      await other.mailboxCreate('Archive')
    },
  }
  await copy('a b')
  for (const [loss, lose] of Object.entries(losses)) {
    await lose()
    await copy('a b')
    assert.equal(await there(), 'a b', loss)
    await target.sync()
  }

  // Message-ID, subject and date are the same, just the body differs. Whoever compares headers
  // alone would take the second alarm for the first.
  for (const body of ['Door 1', 'Door 2'])
    await source.append(
      'INBOX',
      testMail({ subject: 'alarm', headers: { 'Message-ID': '<1@door>' }, body }),
      [],
      new Date(0),
    )
  await source.sync()
  const [pids, uids] = selection(source, 'INBOX', 'alarm')
  // Ordered one at a time, so the second alarm meets a target that already holds its lookalike.
  for (const alarm of moveItemsOf(pids, uids, source.id, 'INBOX'))
    assert.equal((await copyMessagesToMailboxOnce([alarm], target.id, 'Archive')).copied, 1)
  assert.equal(await there(), 'a alarm alarm b')
})

test('mails that are copied, or come from another account, follow a folder that another device has renamed', async () => {
  const [source, target] = [
    await accountWithMails(world, 'copied moved'),
    await accountWithMails(world, 'within'),
  ]
  const other = await target.other()
  await other.mailboxCreate('Work')
  await target.append('Work', testMail({ subject: 'stays' }))
  await target.sync()
  // The app's connection still has it selected.
  await other.mailboxRename('Work', 'Job')
  // Three routes into the renamed folder: a copy and a move from another account, then a copy
  // within the account. All of them still ask for 'Work'.
  assert.equal((await copyTo(selection(source, 'INBOX', 'copied'), target.id, 'Work')).copied, 1)
  assert.equal(await moveTo(selection(source, 'INBOX', 'moved'), target.id, 'Work'), true)
  assert.equal((await copyTo(selection(target, 'INBOX'), target.id, 'Work')).copied, 1)
  await target.sync()
  await assertFolder(target, 'Job', 'copied moved stays within')
  // The mails must not have brought the old name back as a second folder.
  assert.ok((await other.list()).every(({ path }) => path !== 'Work'))
})

test('a copy in Local Folders or another account has the tags and the note of its mail', async () => {
  const [source, target] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  const mails = selection(source, 'INBOX')
  const [pid] = mails[0] as [number]
  await setTagOnMail(pid, newTag('Project'), true)
  setNoteForMail(pid, 'Call back')
  const local = localFolder('Projects')
  await ask('copy-mails-to-local-folder', [pid], local.id)
  await copyTo(mails, target.id, 'Archive')
  await target.sync()
  // The original goes before the copies are read, so that their tags and notes cannot be borrowed
  // from its row.
  deleteMailsByPids([pid])
  const copies = [...local.rows(), ...target.rows('Archive')].map(copy => copy.pid)
  assert.deepEqual(
    copies.map(copy => [tagsOf(copy), getNoteForPid(copy)?.note]),
    Array(2).fill([['Project'], 'Call back']),
  )
})

test('a copy of a long mail has all of its text, also without a message file', async () => {
  const account = await world.addAccount()
  // A line has 30 bytes, so the body comes to 150,000, well above the 100,000 characters that are
  // awaited below.
  await account.append('INBOX', testMail({ body: 'One more line of a long mail\r\n'.repeat(5_000) }))
  await account.sync()
  const [pids] = selection(account, 'INBOX')
  await until(() => String(account.rows('INBOX')[0]!.mail_body).length > 100_000)
  const local = localFolder('Long')
  const textOf = ({ pid }: StoredMail) =>
    db.prepare('SELECT mail_body, body_search_text FROM mails WHERE pid = ?').get(pid)
  assert.equal((await ask('copy-mails-to-local-folder', pids, local.id)).copiedCount, 1)
  // Takes the message away from the first copy, so the second one has nothing but the stored text
  // of that row to draw on.
  db.prepare('DELETE FROM local_mail_sources WHERE pid = ?').run(local.rows()[0]!.pid)
  assert.equal((await ask('copy-mails-to-local-folder', pidsOf(local.rows()), local.id)).copiedCount, 1)
  const original = textOf(account.rows('INBOX')[0]!)
  assert.deepEqual(local.rows().map(textOf), [original, original])
})

test('a mail takes its whole message into Local Folders, large or small, and its attachments open from there', async () => {
  const account = await world.addAccount()
  const parts = [
    'Content-Type: text/plain\r\n\r\nText',
    'Content-Type: text/calendar\r\nContent-Disposition: attachment; filename=a.ics\r\n\r\nBEGIN:VCALENDAR',
  ]
  const body = `${parts.map(part => `--x\r\n${part}\r\n`).join('')}--x--`
  const sources = [
    testMail({ body, headers: { 'Content-Type': 'multipart/mixed; boundary=x' } }),
    testMail({ headers: { 'Message-ID': null } }),
  ]
  for (const source of sources) await account.append('INBOX', source)
  await account.sync()
  const mails = selection(account, 'INBOX')
  // One of the two mails is moved without a known size.
  db.prepare('UPDATE mails SET size = NULL WHERE pid = ?').run(mails[0][1])
  const local = localFolder('Whole')
  assert.equal(await moveTo(mails, local.accountId, 'Whole'), true)
  await assertFolder(account, 'INBOX', '')
  assert.deepEqual([pidsOf(local.rows()), queuedActions(account)], [mails[0], []])
  // Compared as a whole with what was appended, since a local mail has no server left to fetch
  // missing parts from.
  for (const [index, pid] of mails[0].entries())
    assert.equal(String(await readRawForPid(pid)), sources[index])
  assert.equal((await readLocalCalendarText(mails[0][0]!))?.text, 'BEGIN:VCALENDAR')

  // Local mails have no UID, so zeros fill the places and the pids at the end decide which mails
  // are meant.
  assert.equal(
    await ask('set-mails-as-seen-or-unseen', 'seen', [0, 0], local.accountId, 'Whole', mails[0]),
    true,
  )
  assert.equal((await ask('copy-mails-to-local-folder', [mails[0][0]!], local.id)).copiedCount, 1)
  // Rows come in the order of their pids, so the new copy is the third. It was made after its
  // original had been marked as seen, which keeps the unseen count at 0.
  assert.equal(String(await readRawForPid(local.rows()[2]!.pid)), sources[0])
  assert.partialDeepStrictEqual(findFolder(local.id), { amount_messages: 3, amount_unseen: 0 })
})

test('a large mail comes into Local Folders whole or not at all, however little or much its server gives at a time', async () => {
  const account = await world.addAccount()
  const local = localFolder('Pieces')
  const source = testMail({ subject: 'Large', body: 'One more line\r\n'.repeat(30) })
  const move = async (given: string) => {
    await account.sync()
    db.prepare('UPDATE mails SET size = NULL WHERE mail_account_id = ?').run(account.id)
    // Rewrites the range in the request for a piece of the message. '<$1.100>' keeps the offset
    // but yields 100 bytes at a time, and an empty text drops the range, so that everything comes
    // at once.
    account.proxy.onCommand(/\.4194304>/, { edit: line => line.replace(/<(\d+)\.4194304>/, given) })
    await moveTo(selection(account, 'INBOX'), local.accountId, 'Pieces')
    account.proxy.clear()
  }
  await account.append('INBOX', source)
  // The body alone has 450 bytes, so a second piece from offset 100 is needed. Losing it leaves a
  // partial message, which must not be stored.
  account.proxy.onCommand(/<100\./, { cut: 'before' })
  await move('<$1.100>')
  await assertFolder(account, 'INBOX', 'Large')
  await move('<$1.100>')
  // A different body, as an equal message would be merged with the one already in the folder.
  await account.append('INBOX', source.replaceAll('line', 'word'))
  await move('')
  await assertFolder(account, 'INBOX', '')
  const stored = await Promise.all(local.rows().map(({ pid }) => readRawForPid(pid)))
  assert.deepEqual(stored.map(String), [source, source.replaceAll('line', 'word')])

  await account.append('INBOX', source)
  // Commands from before this point already contain offset 100, so the wait below looks at later
  // ones alone.
  const { length: before } = account.proxy.commands
  account.proxy.onCommand(/<100\./, { delay: 500 }, 1)
  const moving = move('<$1.100>')
  await until(() => account.proxy.commands.slice(before).some(line => /<100\./.test(line)))
  // The mail vanishes between its first and second piece. The move has to end without a row for
  // the part that did arrive.
  await (await account.other('INBOX')).messageDelete('1')
  await moving
  assert.equal(local.rows().length, 2)
})

test('what cannot be downloaded, or is not the mail of its row, stays on the server', async t => {
  const account = await accountWithMails(world, 'a b')
  const [pids] = selection(account, 'INBOX')
  const local = localFolder('Partly')
  const goOnline = goOffline(t)
  assert.deepEqual((await ask('copy-mails-to-local-folder', pids, local.id, true)).skipped, [
    { reason: 'offline', count: 2 },
  ])
  goOnline()
  // The row now names another message than the one its UID delivers, so the first mail must be
  // kept.
  db.prepare("UPDATE mails SET message_id = 'other@example.org' WHERE pid = ?").run(pids[0])
  // The second mail is stored, but its removal from the server is cut short. It counts as copied
  // all the same, and the queue removes it later.
  account.proxy.onCommand(/ UID STORE /, { cut: 'before' }, 1)
  assert.partialDeepStrictEqual(await ask('copy-mails-to-local-folder', pids, local.id, true), {
    copiedCount: 1,
    keptPids: [pids[0]],
  })
  await processQueue()
  await assertFolder(account, 'INBOX', 'a')
})

test('work goes on after a move into Local Folders also where the server allows a single connection', async t => {
  foldersSubsystem.join?.()
  const login = { user: 'one@example.test', password: 'secret' }
  const server = await startDovecot({ users: { [login.user]: login.password }, connections: 1 })
  t.after(server.stop)
  const account = await world.addAccount({ own: { ...login, port: server.port } })
  for (const subject of ['One', 'Two']) await server.deliver(login.user, testMail({ subject }))
  await account.sync()
  const { accountId } = localFolder('Taken home')
  assert.equal(await moveTo(selection(account, 'INBOX', 'One'), accountId, 'Taken home'), true)
  // With one connection allowed, this move could not get through if the one before still held on
  // to its own.
  assert.equal(await moveTo(selection(account, 'INBOX', 'Two'), account.id, 'Archive'), true)
  assert.deepEqual(queuedActions(account), [])
})

test('a local folder stays while a mail is downloaded into it, and a mail in a read-only folder stays there', async () => {
  const account = await accountWithMails(world, 'a')
  const [wanted, lasting] = [localFolder('Wanted'), localFolder('Lasting')]
  const deletions: Promise<unknown>[] = []
  // The edit leaves the line as it is and serves as a signal that the download has begun. The
  // deletion is collected rather than awaited, because the line has to be returned at once.
  const deleteFolder = (line: string) => {
    deletions.push(deleteLocalMailbox(wanted.id, wanted.accountId))
    return line
  }
  account.proxy.onCommand(/ UID FETCH /, { edit: deleteFolder }, 1)
  assert.equal(await moveTo(selection(account, 'INBOX'), wanted.accountId, 'Wanted'), true)
  // The deletion comes to null and the folder survives, so the mail on its way finds its target.
  assert.deepEqual([await Promise.all(deletions), subjectsOf(wanted.rows())], [[null], 'a'])

  const shared = await accountWithMails(world, 'b')
  // The server's answer is changed so that the folder appears to be read-only to the app.
  shared.proxy.onAnswer(/READ-WRITE/, { edit: line => line.replace('READ-WRITE', 'READ-ONLY') })
  assert.partialDeepStrictEqual(await moveTo(selection(shared, 'INBOX'), lasting.accountId, 'Lasting'), {
    ok: false,
  })
  assert.match(world.sent('show-toast').at(-1)!.message, /write access/)
  await assertFolder(shared, 'INBOX', 'b')
  // A copy takes nothing out of the source, so it works where the move was refused.
  assert.equal(
    (await ask('copy-mails-to-local-folder', selection(shared, 'INBOX')[0], lasting.id)).copiedCount,
    1,
  )
})

test('Local Folders merge the same message, and keep different ones that share a Message-ID', async () => {
  const account = await world.addAccount()
  const [first, second] = ['first', 'second'].map(subject =>
    testMail({ subject, headers: { 'Message-ID': '<shared@example.org>' } }),
  )
  for (const source of [first!, first!, second!]) await account.append('INBOX', source)
  await account.sync()
  const local = localFolder('Twins')
  // All three count, although two rows are the result: the repeated 'first' is merged into the one
  // that is there.
  assert.equal(
    (await ask('copy-mails-to-local-folder', selection(account, 'INBOX')[0], local.id, true)).copiedCount,
    3,
  )
  assert.equal(subjectsOf(local.rows()), 'first second')
})

test('a mail that was copied into Local Folders stays one mail when it is imported or moved there', async () => {
  const account = await accountWithMails(world, 'a b')
  const [pids, uids] = selection(account, 'INBOX')
  const [source] = await sourcesOnServer(account, 'INBOX')
  // Gives the second mail a deleted mark on the server, which its local copy must not inherit.
  await (await account.other('INBOX')).messageFlagsAdd('2', ['\\Deleted', '\\Flagged'])
  await account.sync()
  const local = localFolder('Copied')
  await ask('copy-mails-to-local-folder', pids, local.id)
  // Answers name the mail by it.
  const idsOf = (rows: StoredMail[]) => rows.map(row => row.message_id)
  assert.deepEqual(idsOf(local.rows()), idsOf(account.rows('INBOX')))
  assert.equal(await importRawMessageToLocalFolder(source!, local.accountId, 'Copied'), 'duplicate')
  // The originals are marked as seen after the copy. The move then meets rows that are still
  // unseen and has to bring them up to date.
  await ask('set-mails-as-seen-or-unseen', 'seen', uids, account.id, 'INBOX', pids)
  assert.equal(await moveTo(selection(account, 'INBOX'), local.accountId, 'Copied'), true)
  await assertFolder(account, 'INBOX', '')
  assert.equal(subjectsOf(local.rows()), 'a b')
  assert.equal(findFolder(local.id)!.amount_unseen, 0)
  assert.equal(pidsWithDeletedMark(db, pidsOf(local.rows())).size, 0)
})

test('the copies of a conversation are one in Local Folders, too', async () => {
  const account = await world.addAccount()
  const [question, answer] = ['<question@example.org>', '<answer@example.org>']
  await account.append('INBOX', testMail({ subject: 'Plan', headers: { 'Message-ID': question } }))
  await account.append(
    'INBOX',
    testMail({ subject: 'Re: Plan', headers: { 'Message-ID': answer, 'In-Reply-To': question } }),
  )
  await account.sync()
  const local = localFolder('Conversation')
  await ask('copy-mails-to-local-folder', selection(account, 'INBOX')[0], local.id)
  // Each copy starts in a thread of its own, and the build that joins them is requested without
  // being awaited, hence the polling.
  await until(() => new Set(local.rows().map(mail => mail.thread_id)).size === 1)
})

test('a copy into Local Folders that a dropped line cut short brings only the rest when it is made again', async () => {
  const account = await accountWithMails(world, 'a b')
  const [pids] = selection(account, 'INBOX')
  const local = localFolder('Again')
  const copy = async () => (await ask('copy-mails-to-local-folder', pids, local.id)).copiedCount
  // Mails of an unknown size come one by one.
  db.prepare('UPDATE mails SET size = NULL WHERE mail_account_id = ?').run(account.id)
  // The line drops before the second mail arrives, so the first run brings 'a' alone.
  account.proxy.onAnswer(/^\* 2 FETCH /, { cut: 'before' }, 1)
  // The second run reports 2, as 'a' is found in the folder and 'b' is loaded.
  assert.deepEqual([await copy(), await copy()], [1, 2])
  assert.equal(subjectsOf(local.rows()), 'a b')
})

test('a copy into Local Folders that is ordered again while it still runs brings each mail once', async () => {
  const account = await accountWithMails(world, 'a b')
  const [pids] = selection(account, 'INBOX')
  const local = localFolder('Twice')
  const copy = async () => (await ask('copy-mails-to-local-folder', pids, local.id)).copiedCount
  // Both runs download the same mails. The one that comes later finds them by their hash and
  // counts them without adding rows.
  assert.deepEqual(await Promise.all([copy(), copy()]), [2, 2])
  assert.equal(subjectsOf(local.rows()), 'a b')
})

test('a mail of Local Folders whose file is lost gets it back when the mail is copied or moved there once more', async () => {
  const account = await accountWithMails(world, 'a')
  const source = (await sourcesOnServer(account, 'INBOX'))[0]!
  const local = localFolder('Damaged')
  const transfer = (isMove: boolean) =>
    ask('copy-mails-to-local-folder', selection(account, 'INBOX')[0], local.id, isMove)
  for (const isMove of [false, true]) {
    await transfer(isMove)
    const [mail, ...others] = local.rows()
    rmSync(join(localMailStoreDir(), rawSourceForPid(mail!.pid)!.file))
    // The first move took the mail off the server, so the same message is put back for the second.
    // A copy leaves it there.
    if (isMove) {
      await account.append('INBOX', source)
      await account.sync()
    }
    await transfer(isMove)
    // No second row may appear: the existing one keeps its pid and gets its file back.
    assert.deepEqual([others, String(await readRawForPid(mail!.pid))], [[], String(source)])
    deleteMailsByPids([mail!.pid])
  }
})

test('mails that share a Message-ID are tagged, snoozed and binned one by one, on a server and in Local Folders', async () => {
  const account = await world.addAccount()
  for (const subject of ['first', 'second'])
    await account.append('INBOX', testMail({ subject, headers: { 'Message-ID': '<twin@example.org>' } }))
  await account.sync()
  const [first, second] = pidsOf(account.rows('INBOX')) as [number, number]
  await setTagOnMail(second, newTag('Only this'), true)
  // Snoozing moves one mail to another folder. Its twin with the same Message-ID has to stay in
  // INBOX.
  await scheduleSnooze({ mailPid: first, wake_at: Date.now() + 3_600_000 })
  await until(async () => (await account.sync()) && account.rows('INBOX').length === 1)
  await assertFolder(account, 'INBOX', 'second')
  await assertFolder(account, 'Snoozed', 'first')

  const local = localFolder('Both')
  await ask('copy-mails-to-local-folder', [first, second], local.id, true)
  const tags = () => local.rows().map(({ pid, subject }) => [subject, ...tagsOf(pid)].join(':'))
  assert.deepEqual(tags(), ['first', 'second:Only this'])
  // As old imports left them: without their messages, and under one name.
  db.prepare('DELETE FROM local_mail_sources WHERE pid = ?').run(local.rows()[0]!.pid)
  const oldName =
    "UPDATE mails SET message_id = 'twin@example.org' || iif(pid = ?, '', '__dup_uid1') WHERE pid IN (?, ?)"
  // The first value is compared with the pid and leaves that row its plain name; the other row
  // gets the suffix.
  db.prepare(oldName).run(first, first, second)
  for (const pid of [first, second]) {
    const paths = [findFolder(local.id)!.path]
    // Both calls pass the same Message-ID and no UID, so the pid alone tells which mail is meant.
    await ask('move-messages-to-trash-mailbox', [pid], [0], ['twin@example.org'], local.accountId, paths)
  }
  assert.deepEqual(tags(), [])
  // Binned, not erased: both rows have left the folder but still exist.
  assert.equal(db.prepare('SELECT count(*) FROM mails WHERE pid IN (?, ?)').pluck().get(first, second), 2)
})

test('mails whose Message-ID is missing, odd or no address are two mails as well', async () => {
  for (const id of [null, '[1]', '{}', '<"a b">', '\xff\xfe', 'n'.repeat(10_000)]) {
    const account = await world.addAccount()
    for (const subject of ['first', 'second']) {
      const mail = testMail({ subject, headers: { 'Message-ID': id } })
      // With latin1 each character becomes one byte, so '\xff\xfe' reaches the server as two raw
      // bytes that are not valid UTF-8.
      await account.append('INBOX', Buffer.from(mail, 'latin1'))
    }
    await account.sync()
    // Each row must have the text that belongs to its own subject, which fails if the two are
    // mixed up while bodies are loaded.
    await until(() => account.rows('INBOX').every(row => row.mail_body.includes(`text of ${row.subject}`)))
    await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX', 'first'))
    await assertFolder(account, 'INBOX', 'second')
    await ask('move-messages-to-trash-mailbox', ...selection(account, 'INBOX', 'second'))
    await account.sync()
    await assertFolder(account, 'INBOX', '')
    await assertFolder(account, 'Trash', 'first second')
  }
})

test('a run of the queue leaves a move alone that is under way', async () => {
  const [source, target] = [await accountWithMails(world, 'a'), await accountWithMails(world, '')]
  // Holds the APPEND back long enough for the queue to run in the middle of the move.
  target.proxy.onCommand(/ APPEND /, { delay: 300 }, 1)
  const moving = moveTo(selection(source, 'INBOX'), target.id, 'INBOX')
  await until(() => queuedActions(source).length > 0)
  // The queue handles nothing, although the entry of the move is already there. Taking it up would
  // append the mail a second time.
  assert.deepEqual([await processQueue(), await moving], [0, true])
  await assertFolder(target, 'INBOX', 'a')
})

/*
 * Runs the mbox export, the settings file requests, the diagnostic report and two file helpers
 * against a test mail world, and judges them by what lands on disk. Both dialogs answer with the
 * path `chosen`, so an export writes there, an import reads what the test put there, and a later
 * test overwrites what an earlier one left. The mailbox tests append mails to an account, disturb
 * its connection through the proxy, and compare the reported counts with the file. Database and
 * store last for the whole run, which is why several tests add an account or replace the store's
 * content first.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { writeOwnerOnlyFile } from '#main/foundation/ownerOnlyFile.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { resolveRawPath } from '#main/localCopy/mails/LocalMailFiles.ts'
import { linkRawToPid, localMailStoreDir, storeRawMessage } from '#main/localCopy/mails/LocalMailStore.ts'
import { pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { store } from '#main/runtime/Store.ts'
import { assignTag, copiesOfPids } from '#main/tags/tagAssignments.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import { startMailWorld, type TestAccount, testMail } from '#test/syncedAccount.ts'
import { newTag } from '#test/tagging.ts'
import { diagnosticRequests } from './diagnosticReport.ts'
import { mboxMessagesOf } from './mailFiles/MboxReader.ts'
import { readMboxStatus } from './mailFiles/MboxStatus.ts'
import { exportMailboxAsMbox } from './mailFiles/mailboxExport.ts'
import { settingsFileRequests } from './settingsFile.ts'

const world = await startMailWorld()
after(world.close)

const event = null as unknown as RequestEvent
const chosen = join(world.database.folder, 'chosen')
mock.method(dialogs, 'showSave', async () => chosen)
mock.method(dialogs, 'showOpen', async () => [chosen])

/**
 * Python's `mailbox` module judges the file independently of the app's own reader. It prints pairs
 * such as ["Read", true], where the flag R is what an mbox uses for a mail that was read.
 */
const READ_MBOX = `
import json, mailbox, sys
print(json.dumps([[mail['subject'], 'R' in mail.get_flags()] for mail in mailbox.mbox(sys.argv[1])]))`

test('a file that a quit cuts off does not stay', () => {
  const half = join(world.database.folder, 'half')
  // This has to be a child process, as `process.exit()` would end the test run. The callback's
  // promise never settles there, so no `finally` or `catch` around it gets to run, and the file
  // can go only by something that is done at exit.
  const quit = `
    import { writeFileSync } from 'node:fs'
    import { withHalfFile } from '${import.meta.dirname}/halfFile.ts'
    await withHalfFile('${half}', async () => {
      writeFileSync('${half}', 'half')
      process.exit()
    })`
  execFileSync(process.execPath, ['--input-type=module', '--eval', quit])
  assert.equal(existsSync(half), false)
})

test('Python reads an exported folder, and a failed export leaves the earlier file alone', async t => {
  const account = await world.addAccount()
  // A body line that starts with "From " looks like the separator between two mails in an mbox.
  // Unless the export escapes it, Python finds three mails here and not two.
  const body = 'Hello\r\n\r\nFrom ann@example.org Sun Oct  4 08:05:09 2026\r\n'
  await account.append('INBOX', testMail({ subject: 'Read', body }), ['\\Seen'])
  await account.append('INBOX', testMail({ subject: 'Unread' }))
  await account.sync()
  const folder = {
    mailbox_id: account.mailboxId('INBOX'),
    mail_account_id: account.id,
    mailbox_path: 'INBOX',
  }
  const exported = () =>
    JSON.parse(execFileSync('/usr/bin/python3', ['-c', READ_MBOX, chosen], { encoding: 'utf8' }))
  const mails = [
    ['Read', true],
    ['Unread', false],
  ]

  assert.partialDeepStrictEqual(await exportMailboxAsMbox(folder), {
    success: true,
    mailCount: 2,
    errorCount: 0,
  })
  assert.deepEqual(exported(), mails)

  assert.equal((await exportMailboxAsMbox({ ...folder, mailbox_path: 'Gone' })).success, false)
  // As a stick does that is pulled out before everything is on it.
  const file = await open(chosen)
  // The class of file handles is not exported, so its prototype is reached through an open file.
  // The mock then also applies to the handles that the export opens itself.
  const flush = t.mock.method(Object.getPrototypeOf(file), 'sync', () => Promise.reject(new Error('EIO')))
  assert.equal((await exportMailboxAsMbox(folder)).success, false)
  const isHalf: boolean[] = []
  // Flushes nothing, but notes whether the `.partial` file is there at that moment. The first call
  // finds it, the second comes after the rename, hence [true, false]. With the name on the disk
  // before the text, a power cut could leave the final name on incomplete content.
  flush.mock.mockImplementation(async () => void isHalf.push(existsSync(`${chosen}.partial`)))
  assert.equal((await exportMailboxAsMbox(folder)).success, true)
  assert.deepEqual(isHalf, [true, false], 'the text is flushed, then the name')
  flush.mock.restore()
  await file.close()
  assert.deepEqual(exported(), mails)
  assert.ok(!readdirSync(world.database.folder).includes('chosen.partial'))
})

// Both cases with `cut` break the connection before the answer for mail 2. With the trailing 1 the
// export still gets all three mails; without it mail 2 becomes the one error and the other two
// come through.
for (const [how, disturb, mailCount, errorCount] of [
  ['a server that leaves a mail out', leaveOut('OK Fetch completed'), 2, 1],
  ['a server that refuses a mail', leaveOut('NO Some messages could not be FETCHed (Failure)'), 2, 1],
  ['a line that drops', ({ proxy }) => proxy.onAnswer(/^\* 2 FETCH/, { cut: 'before' }, 1), 3, 0],
  [
    'a mail that always breaks the line',
    ({ proxy }) => proxy.onAnswer(/^\* 2 FETCH/, { cut: 'before' }),
    2,
    1,
  ],
] satisfies [string, (account: TestAccount) => void, number, number][]) {
  test(`an export brings and counts all that can be had in spite of ${how}`, async () => {
    const account = await world.addAccount()
    for (const subject of ['1', '2', '3']) await account.append('INBOX', testMail({ subject }))
    disturb(account)
    const exported = await exportMailboxAsMbox({
      mailbox_id: account.mailboxId('INBOX'),
      mail_account_id: account.id,
      mailbox_path: 'INBOX',
    })
    assert.partialDeepStrictEqual(exported, { success: true, mailCount, errorCount })
    const subjects = Array.from(readFileSync(chosen, 'utf8').matchAll(/^Subject: (.*)/gm), ([, name]) => name)
    assert.deepEqual(subjects, errorCount ? ['1', '3'] : ['1', '2', '3'])
  })
}

/** Of the second mail, and ends that answer in this way. */
function leaveOut(ending: string) {
  // Whether the last line seen was the answer for mail 2. `edit` reads the flag before it sets it:
  // "* 2 FETCH (UID 2 " turns into UID 99 and raises the flag, the completion line that follows
  // gets `ending` and lowers it, and the completion of an unrelated fetch stays as it was.
  let isCut = false
  const edit = (line: string) => {
    const edited = line
      .replace('(UID 2 ', '(UID 99 ')
      .replace(/(?:OK|NO) Fetch.*/, end => (isCut ? ending : end))
    isCut = line.startsWith('*')
    return edited
  }
  return ({ proxy }: TestAccount) => proxy.onAnswer(/^\* 2 FETCH|OK Fetch/, { edit })
}

test('mails that share a Message-ID are exported each with its own tags', async () => {
  const account = await world.addAccount()
  for (const subject of ['Invoice 1', 'Invoice 22'])
    await account.append('INBOX', testMail({ subject, headers: { 'Message-ID': '<scan@example.org>' } }))
  await account.sync()
  // The copies have to come in the order of the rows, because the loop pairs them with the tags by
  // index: the first gets Paid, the second Open.
  const copies = copiesOfPids(pidsOf(account.rows('INBOX')))
  for (const [at, name] of ['Paid', 'Open'].entries()) assignTag({ ...copies[at]!, tagId: newTag(name) })
  const exported = await exportMailboxAsMbox({
    mailbox_id: account.mailboxId('INBOX'),
    mail_account_id: account.id,
    mailbox_path: 'INBOX',
  })
  assert.ok(exported.success)
  const tags = []
  // Were the tags looked up by Message-ID, both mails would come out with Paid and Open.
  for await (const { raw } of mboxMessagesOf([readFileSync(chosen)])) tags.push(readMboxStatus(raw)?.keywords)
  assert.deepEqual(tags, [['Paid'], ['Open']])
})

test('the mails of a closed account are exported as this computer has them, and those that lack files are counted', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'Text' }))
  const file = 'Content-Type: text/plain; name=plan.txt\r\nContent-Disposition: attachment\r\n\r\nplan'
  const headers = { 'Content-Type': 'multipart/mixed; boundary=x' }
  await account.append(
    'INBOX',
    testMail({ subject: 'File', headers, body: `--x\r\n\r\nHello\r\n--x\r\n${file}\r\n--x--` }),
  )
  await account.sync()
  // Refusing logins does nothing to a connection that is already open, so `cut` has to follow: the
  // export must then log in anew, and is turned away.
  account.proxy.onCommand(/ (?:LOGIN|AUTHENTICATE) /, { refuse: 'NO [AUTHENTICATIONFAILED] Account closed' })
  account.proxy.cut()
  const exported = () =>
    exportMailboxAsMbox({
      mailbox_id: account.mailboxId('INBOX'),
      mail_account_id: account.id,
      mailbox_path: 'INBOX',
    })
  assert.partialDeepStrictEqual(await exported(), { success: true, mailCount: 1, errorCount: 1 })
  // The `s` flag lets `.*` run across lines, and `m` lets the caret match at a line start. So the
  // mail that counts as an error is still in the file, with its headers, after the whole one.
  assert.match(readFileSync(chosen, 'utf8'), /The text of Text\..*^Subject: File/ms)
  account.proxy.clear()
  assert.partialDeepStrictEqual(await exported(), { success: true, mailCount: 2, errorCount: 0 })

  // Its server is gone, and not just for the moment.
  await account.proxy.stop()
  // The same dead server gives a failure here and a success below; between the two only
  // `synced_at` changes, to 259,200 seconds ago. An account that synced a moment ago is thus not
  // exported from local data alone when its server cannot be reached.
  assert.equal((await exported()).success, false)
  db.prepare('UPDATE mail_accounts SET synced_at = unixepoch() - 3 * 24 * 3600 WHERE id = ?').run(account.id)
  // One error again, although the earlier export with 2 mails had brought the attachment: it did
  // not keep that file for later.
  assert.partialDeepStrictEqual(await exported(), { success: true, mailCount: 1, errorCount: 1 })
})

test('an export counts the mails of Local Folders whose files it lacks', async () => {
  const place = ensureLocalMailboxPath(['Kept'])
  assert.ok(place.ok)
  const mailbox_id = formatMailboxId(place.path, place.accountId)
  for (const subject of ['Whole', 'Cut']) {
    const { lastInsertRowid } = db
      .prepare('INSERT INTO mails (subject, mailbox_id, mail_account_id, message_id) VALUES (?, ?, ?, ?)')
      .run(subject, mailbox_id, place.accountId, `${subject}@x`)
    const stored = await storeRawMessage(Buffer.from(`Subject: ${subject}\r\n\r\nHello`))
    linkRawToPid(Number(lastInsertRowid), stored)
    // Deleted after it was linked, so that the row still names a file. The export then has the
    // database row to take the subject from, and counts the mail as an error.
    if (subject === 'Cut') rmSync(resolveRawPath(localMailStoreDir(), stored.file))
  }
  const folder = { mailbox_id, mail_account_id: place.accountId, mailbox_path: place.path }
  assert.partialDeepStrictEqual(await exportMailboxAsMbox(folder), {
    success: true,
    mailCount: 1,
    errorCount: 1,
  })
  assert.match(readFileSync(chosen, 'utf8'), /Subject: Cut/)
})

test('a file that cannot be written whole leaves the earlier one alone', async t => {
  store.replace({ appSettings: { theme: 'dark' } })
  const file = await open(chosen, 'w')
  const flush = t.mock.method(Object.getPrototypeOf(file), 'sync', () => Promise.reject(new Error('EIO')))
  await file.close()
  const recoveryKey = 'the only copy'
  writeFileSync(chosen, recoveryKey, { mode: 0o644 })
  // The two writers report a failed flush differently: the request answers with `success: false`,
  // while `writeOwnerOnlyFile` rejects.
  assert.equal((await settingsFileRequests['settings:export']()).success, false)
  await assert.rejects(writeOwnerOnlyFile(chosen, 'the same key'))
  assert.equal(readFileSync(chosen, 'utf8'), recoveryKey)
  assert.ok(!existsSync(`${chosen}.partial`))

  flush.mock.restore()
  await writeOwnerOnlyFile(chosen, 'the same key')
  assert.deepEqual([readFileSync(chosen, 'utf8'), statSync(chosen).mode & 0o777], ['the same key', 0o600])
})

test('neither the settings file nor the diagnostic report holds a secret', async () => {
  store.replace({
    mailCredentials: 'secret-1',
    encryptedDbKey: 'secret-2',
    appSettings: {
      search: { excludeMailboxIds: ['1-My illness'] },
      saveTo: '/home/ann',
      muted: { 'ann@example.org': true },
    },
  })
  assert.ok((await settingsFileRequests['settings:export']()).success)
  assert.doesNotMatch(readFileSync(chosen, 'utf8'), /secret-|my illness/)
  assert.ok((await diagnosticRequests['feedback:export-diagnostic']()).success)
  // The last alternative guards the test itself: a report that merely says it failed to read
  // something would hold no secret either.
  assert.doesNotMatch(readFileSync(chosen, 'utf8'), /secret-|illness|\/home|@example|Failed to read/)
})

test('the menus take the language of an imported settings file', async () => {
  writeFileSync(chosen, JSON.stringify({ data: { appSettings: { language: 'fi' } } }))
  const pick = await settingsFileRequests['settings:import-pick']()
  assert.ok(pick.success)
  await settingsFileRequests['settings:import-apply'](event, pick.token)
  assert.equal(getLocale(), 'fi')
})

test('a settings file of another computer brings nothing that names its accounts and folders', async () => {
  const own = { compose: { senderMode: 'acct:1' }, search: { excludeMailboxIds: ['1-Junk'] } }
  const importFrom = async (appSettings: object) => {
    store.replace({ appSettings: own })
    writeFileSync(chosen, JSON.stringify({ data: { appSettings } }))
    const pick = await settingsFileRequests['settings:import-pick']()
    assert.ok(pick.success)
    await settingsFileRequests['settings:import-apply'](event, pick.token)
    return store.snapshot().appSettings
  }
  const theirs = {
    compose: { senderMode: 'acct:2', undoSendDelay: 9 },
    search: { excludeMailboxIds: ['2-Private'] },
    dock: { badgeSource: 'accounts', badgeAccountIds: [2] },
    startingMailboxId: '2-INBOX',
  }
  const compose = { senderMode: 'acct:1', undoSendDelay: 9 }
  // `acct:2` names an account of the other computer, so `senderMode` stays at `acct:1` while the
  // delay of 9 arrives. The foreign folder list gives way to ['1-Junk'], `dock` loses both of its
  // entries, and `startingMailboxId` does not appear.
  assert.deepEqual(await importFrom(theirs), { ...own, compose, dock: {} })
  // 'last-used' names no account, so it does replace the own value.
  const byHabit = { compose: { senderMode: 'last-used' } }
  assert.deepEqual(await importFrom(byHabit), { ...own, ...byHabit })
})

test('a settings file changes preferences only, and only once', async () => {
  const own = {
    hasCompletedFirstRun: true,
    security: { databaseEncryption: true },
  }
  store.replace({ mailCredentials: 'mine', appSettings: own })
  // The theme is a preference and comes over. The first-run mark and the encryption describe the
  // state of this profile and keep their own values, as do the credentials beside `appSettings`.
  const appSettings = { theme: 'dark', hasCompletedFirstRun: false, security: { databaseEncryption: false } }
  writeFileSync(chosen, JSON.stringify({ data: { appSettings, mailCredentials: 'theirs' } }))

  const pick = await settingsFileRequests['settings:import-pick']()
  assert.ok(pick.success)
  const applied = await settingsFileRequests['settings:import-apply'](event, pick.token)
  assert.ok(applied.success)
  assert.deepEqual(store.snapshot(), { mailCredentials: 'mine', appSettings: { ...own, theme: 'dark' } })
  assert.ok(!(await settingsFileRequests['settings:import-apply'](event, pick.token)).success)
})

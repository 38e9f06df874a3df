/*
 * Runs whole imports from files on disk into local folders and into a test server, then compares
 * the counts, the rows, the stored bytes and what the server holds. All tests share one world with
 * one database, but each takes a folder or an account of its own, so their rows do not mix. A
 * proxy in front of the server lets a test cut the line, refuse a command, change an answer or
 * look at what was sent. Where a sync brings the mails into the database, the test has to wait for
 * the rows, because the import does not.
 */
import assert from 'node:assert/strict'
import { mkdirSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { hydrateWaitingLocalBodies } from '#main/bodies/fetch/storedBody.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { localMailStoreDir, rawSourceForPid, readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { ENTITY, FILE, filesOf, mailFrom } from '#test/mail/cryptoMail.ts'
import { moveTo, selection } from '#test/mailWorldActions.ts'
import { createPki } from '#test/smimePki.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { tagsOf } from '#test/tagging.ts'
import { importMailsFromFile } from './mailFileImport.ts'

const world = await startMailWorld({ encrypted: true })
after(world.close)

/**
 * Writes one byte per character, so a text such as \xef\xbb\xbf puts exactly these three bytes
 * into the file. An existing file of that name is overwritten.
 */
function fileOf(name: string, content: string): string {
  const path = join(world.database.folder, 'files', name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content, 'latin1')
  return path
}

/**
 * Each call writes the same file anew, so a request is good only until the next call. The line
 * break after each mail belongs to the mbox and must not show up in what is stored.
 */
const mboxOf = (...mails: string[]) => ({
  format: 'mbox' as const,
  filePath: fileOf('mbox', mails.map(mail => `From - Sun Oct  4 08:05:09 2026\r\n${mail}\r\n`).join('')),
})

function localFolder(name: string) {
  const folder = ensureLocalMailboxPath([name])
  assert.ok(folder.ok)
  const select = db.prepare<[string], { pid: number } & Record<string, unknown>>(
    'SELECT * FROM mails WHERE mailbox_id = ? ORDER BY pid',
  )
  return {
    place: { mail_account_id: folder.accountId, mailbox_path: folder.path },
    // Queries anew at each call, so a test can look before and after an import. The order by pid
    // lets the rows be compared with the order in the file.
    rows: () => select.all(formatMailboxId(folder.path, folder.accountId)),
  }
}

/**
 * Reads the mails as the server has them, past the database. The server sets \Recent by itself, so
 * it is taken out, and sorting makes the flags comparable.
 */
async function onServer(account: TestAccount) {
  const mails = await (await account.other('Archive')).fetchAll('1:*', { source: true, flags: true })
  return mails.map(({ source, flags }) => [
    source!.toString('latin1'),
    [...flags!].filter(flag => flag !== '\\Recent').sort(),
  ])
}

/**
 * Comes in as flagged but unread. The two bytes of its body outside ASCII are no valid UTF-8, so a
 * detour through decoded text would change them and fail the comparison.
 */
const FLAGGED = testMail({
  subject: 'Flagged',
  body: 'Gr\xfc\xdfe',
  headers: { 'X-Mozilla-Status': '0004', 'X-Mozilla-Keys': 'garden' },
})
/**
 * Has neither an address nor a Message-ID, and its date lies far ahead. Without a status line it
 * counts as read.
 */
const NAMELESS = testMail({
  headers: { From: 'Cron Daemon', 'Message-ID': null, Date: 'Fri, 1 Jan 2100 00:00:00 +0000' },
})
const DELETED = testMail({ headers: { 'X-Mozilla-Status': '0009' } })
/**
 * Shares the Message-ID, the date and the body with FLAGGED. Only the subject tells the two apart,
 * and both must come in.
 */
const NAMESAKE = FLAGGED.replace('Subject: Flagged', 'Subject: Another one')
const MAILS = [FLAGGED, DELETED, NAMELESS, NAMESAKE, FLAGGED]

test('an mbox comes into a local folder byte for byte, with flags, dates and tags, and only once', async () => {
  const { place, rows } = localFolder('Old')
  const request = { ...mboxOf(...MAILS), ...place }
  const counts = { success: true, errorCount: 0, deletedCount: 1 }
  // Of the five mails, one is marked as deleted and the second FLAGGED is a duplicate, which
  // leaves three. In the second run those three and the repeated one are skipped, which makes
  // four. The exact comparison also checks that counts of 0 are absent.
  assert.deepEqual(await importMailsFromFile(request), { ...counts, importedCount: 3, skippedCount: 1 })
  assert.deepEqual(await importMailsFromFile(request), { ...counts, importedCount: 0, skippedCount: 4 })

  const sources = await Promise.all(
    rows().map(async ({ pid }) => (await readRawForPid(pid))!.toString('latin1')),
  )
  assert.deepEqual(sources, [FLAGGED, NAMELESS, NAMESAKE])
  const [flagged, nameless] = rows()
  assert.partialDeepStrictEqual(flagged, { flags: new Set(['flagged']), flag_color: 'red', uid: null })
  assert.equal(nameless!.is_seen, 1)
  // The year 2100 of the header must give way to the 2026 of the separator line.
  assert.equal(new Date(Number(nameless!.date)).getFullYear(), 2026)
  const tags = db
    .prepare('SELECT lower(name) FROM tags JOIN mail_tag_metadata ON tag_id = tags.id')
    .pluck()
    .all()
  // Twice, as NAMESAKE carries the same key as FLAGGED. The query covers the whole database, so
  // this test has to run before others that tag mails.
  assert.deepEqual(tags, ['garden', 'garden'])

  // As an export writes it.
  const exported = `Status: RO\nX-Mozilla-Keys: \n${NAMELESS.replaceAll('\r\n', '\n')}\n\n`
  const fileContent = Buffer.from(exported).toString('base64')
  // The added status lines, the bare line feeds and the blank line at the end must not make this a
  // new mail. It also comes as content instead of a path, the other way into the import.
  assert.equal((await importMailsFromFile({ format: 'eml', fileContent, ...place })).skippedCount, 1)
})

// An equal Message-ID and subject must not be enough to call a mail a duplicate. The second run
// shows that each of the three is still recognized.
test('a scanner gives all its mails one Message-ID and one subject, and all of them come in once', async () => {
  const { place, rows } = localFolder('Scans')
  const scan = () => testMail({ subject: 'Scan', headers: { 'Message-ID': '<scan@example.org>' } })
  const request = { ...mboxOf(scan(), scan(), scan()), ...place }
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 3 })
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, skippedCount: 3 })
  assert.equal(rows().length, 3)
})

// The two bodies differ in one digit and have the same length, so neither the size nor the headers
// can tell the reports apart; only the content does. Local folders and servers look for duplicates
// in different ways, so both are tried, and the second run must skip both reports.
for (const date of [null, 'Fri, 14 Mar 1997 10:15:00 +0100']) {
  test(`reports of one Message-ID, subject and size come in once each ${date ? 'though they are of one second' : 'without a date'}`, async () => {
    const account = await world.addAccount()
    await account.sync()
    const headers = { 'Message-ID': '<report@example.org>', Date: date }
    const report = (body: string) => testMail({ subject: 'Report', body, headers })
    const request = mboxOf(report('Door 1'), report('Door 2'))
    for (const place of [
      localFolder(`Reports ${date}`).place,
      { mail_account_id: account.id, mailbox_path: 'Archive' },
    ]) {
      assert.partialDeepStrictEqual(await importMailsFromFile({ ...request, ...place }), { importedCount: 2 })
      assert.partialDeepStrictEqual(await importMailsFromFile({ ...request, ...place }), { skippedCount: 2 })
    }
  })
}

// Both mails have the same headers, but one body has 23 characters and the other 2,000 lines of
// 27, which is 54,000. Whichever came first must not pass for the other.
test('a mail whose files were taken out does not keep the whole one from coming in, and each comes once', async () => {
  const account = await world.addAccount()
  await account.sync()
  const headers = { 'Message-ID': '<plan@example.org>', Date: 'Fri, 14 Mar 1997 10:15:00 +0100' }
  const [emptied, whole] = ['The file was taken out.', 'One more line of the file\r\n'.repeat(2_000)].map(
    body => testMail({ subject: 'Plan', body, headers }),
  )
  for (const place of [
    localFolder('Backups').place,
    { mail_account_id: account.id, mailbox_path: 'Archive' },
  ]) {
    const counts: number[] = []
    for (const mail of [emptied!, whole!, emptied!, whole!])
      counts.push((await importMailsFromFile({ ...mboxOf(mail), ...place })).importedCount!)
    // The first two imports bring one mail each. Both are then known, so repeating them brings
    // nothing.
    assert.deepEqual(counts, [1, 1, 0, 0])
  }
})

// Here the mails differ by only 65 bytes, the part with the small file, so a rough comparison of
// sizes would take them for the same mail.
test('nor does one whose small file was taken out keep it from Local Folders', async () => {
  const headers = {
    'Message-ID': '<offer@example.org>',
    'Content-Type': 'multipart/mixed; boundary=b',
    Date: 'Fri, 14 Mar 1997 10:15:00 +0100',
  }
  const file = '--b\r\nContent-Disposition: attachment; filename=offer.csv\r\n\r\n1;2\r\n'
  const [emptied, whole] = ['', file].map(part =>
    testMail({
      subject: 'Offer',
      body: `--b\r\n\r\nSee below.\r\n${part}--b--`,
      headers,
    }),
  )
  const { place } = localFolder('Offers')
  const counts: number[] = []
  for (const mail of [emptied!, whole!, emptied!, whole!])
    counts.push((await importMailsFromFile({ ...mboxOf(mail), ...place })).importedCount!)
  assert.deepEqual(counts, [1, 1, 0, 0])
})

// All four stand for 09:15 UTC: MET is one hour ahead, MET DST two, the unknown XYZ is read as
// UTC, and without a Date the time comes from the end of the Received line.
test('an old mail keeps its time when its zone has a name, or only its server noted one', async () => {
  const { place, rows } = localFolder('Nineties')
  const written: Record<string, string | null>[] = [
    { Date: 'Fri, 14 Mar 1997 10:15:00 MET' },
    { Date: 'Fri, 14 Mar 1997 11:15:00 MET DST' },
    { Date: 'Fri, 14 Mar 1997 09:15:00 XYZ' },
    { Date: null, Received: 'from a.example by b.example; Fri, 14 Mar 1997 10:15:00 +0100 (MET)' },
  ]
  for (const headers of written) {
    const fileContent = Buffer.from(testMail({ headers })).toString('base64')
    await importMailsFromFile({ format: 'eml', fileContent, ...place })
  }
  const times = rows().map(({ date }) => new Date(Number(date)).toJSON())
  assert.deepEqual(times, Array(4).fill('1997-03-14T09:15:00.000Z'))
})

// The copy in the mbox differs from the moved mail in its status line and in the line break at its
// end. Neither may count as a difference, or a mail moved out of an account would be there twice
// after an import of an old backup.
test('a mail that was moved here from its server is not imported once more', async () => {
  const { place, rows } = localFolder('Moved')
  const account = await world.addAccount()
  const mail = testMail({ headers: { 'X-Mozilla-Status': '0001' } }).trimEnd()
  await account.append('Archive', mail, [], new Date('2020-01-02'))
  await account.sync()
  assert.equal(await moveTo(selection(account, 'Archive'), place.mail_account_id, place.mailbox_path), true)
  const request = { ...mboxOf(`${mail.replace('0001', '0000')}\r\n`), ...place }
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, skippedCount: 1 })
  assert.equal(rows().length, 1)
})

// The rows stay while their files are removed, so the mails still count as duplicates. The import
// must nevertheless write the files again, and under the same pids, which the test noted before.
test('a mail whose file is lost gets it back when it is imported again', async () => {
  const { place, rows } = localFolder('Lost')
  const request = { ...mboxOf(FLAGGED, NAMELESS), ...place }
  await importMailsFromFile(request)
  const pids = rows().map(({ pid }) => pid)
  for (const pid of pids) unlinkSync(join(localMailStoreDir(), rawSourceForPid(pid)!.file))
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, skippedCount: 2 })
  const sources = await Promise.all(pids.map(async pid => (await readRawForPid(pid))!.toString('latin1')))
  assert.deepEqual(sources, [FLAGGED, NAMELESS])
})

// Each case gives a count of imported mails and of errors. The stored mails are compared at the
// end, which also shows that byte order marks and separator lines were taken off.
test('a file is read by what it holds, whatever its name', async () => {
  const { place, rows } = localFolder('Odd files')
  const importAs = async (format: 'eml' | 'mbox', content: string) => {
    const { importedCount, errorCount } = await importMailsFromFile({
      ...place,
      format,
      filePath: fileOf('odd', content),
    })
    return [importedCount, errorCount]
  }
  const [marked, framed, second, bare] = ['BOM', 'One', 'Two', 'Maildir'].map(subject =>
    testMail({ subject }),
  )
  const separator = 'From bob@example.org Sun Oct  4 08:05:09 2026\r\n'
  assert.deepEqual(await importAs('eml', `\xef\xbb\xbf${marked}`), [1, 0])
  // Called an eml, but it starts with a separator line and is therefore read as an mbox with two
  // mails.
  assert.deepEqual(await importAs('eml', `${separator}${framed}\r\n${separator}${second}`), [2, 0])
  // The reverse: called an mbox, but it starts with a header field, so it is one single mail.
  assert.deepEqual(await importAs('mbox', bare!), [1, 0])
  // Neither a separator nor a header field decides, so the given format stands, and reading it as
  // a mail fails.
  assert.deepEqual(await importAs('eml', 'no mail'), [0, 1])
  const [saved, exported] = ['Saved by an editor', 'Exported'].map(subject => testMail({ subject }))
  assert.deepEqual(await importAs('mbox', `\xef\xbb\xbf${separator}${saved}`), [1, 0])
  // This folder holds no .emlx file, only a file named mbox, so the import has to fall back to
  // that.
  const folder = dirname(fileOf('Exported.mbox/mbox', separator + exported))
  const request = { ...place, format: 'emlx' as const, filePath: folder, isDirectory: true }
  assert.equal((await importMailsFromFile(request)).importedCount, 1)
  const stored = await Promise.all(rows().map(({ pid }) => readRawForPid(pid)))
  assert.deepEqual(stored.map(String), [marked, framed, second, bare, saved, exported])
})

// The text has 78,000 characters before its last word. The search looks for just that word, so a
// hit proves that the text is indexed to its end.
test('a long text that the database was too busy for comes with the next start', async t => {
  const { place, rows } = localFolder('Busy')
  const refused = t.mock.method(dbAsync, 'run', async () => {
    throw new Error('database is locked')
  })
  await importMailsFromFile({
    ...mboxOf(testMail({ body: `${'A long text. '.repeat(6_000)}Finally` })),
    ...place,
  })
  // Has to come before the catch-up below, which could not write either while the mock still
  // throws.
  refused.mock.restore()
  const isFound = () =>
    db.prepare(`SELECT 1 FROM mails_fts WHERE mails_fts MATCH 'finally'`).get() !== undefined
  // The mail itself is stored although its text could not be, so nothing is lost but the search
  // for now.
  assert.deepEqual([rows().length, isFound()], [1, false])
  await hydrateWaitingLocalBodies()
  await until(isFound)
})

// The mock notes the tags at the moment when the long text is about to be written, and then fails
// as if the app had ended. Tags that were assigned only after that write would be missing from the
// note.
test('an app that ends before it has stored a long text has the tags of its mail', async t => {
  const { place, rows } = localFolder('Cut off')
  let tags: string[] = []
  t.mock.method(dbAsync, 'run', async () => {
    tags = tagsOf(rows()[0]!.pid)
    throw new Error('The app ends here')
  })
  const mail = testMail({ body: 'A long text. '.repeat(6_000), headers: { 'X-Mozilla-Keys': 'garden' } })
  await importMailsFromFile({ ...mboxOf(mail), ...place })
  assert.deepEqual(tags, ['garden'])
})

// Brings together one good mail, one .emlx without a length and one folder that cannot be opened,
// which gives one import and two errors.
test('an Apple Mail folder brings attachments and header verdicts; a broken file or folder costs only itself', async () => {
  // Its server is the one that wrote the verdicts.
  await world.addAccount()
  const { place, rows } = localFolder('Apple')
  const mail = `Authentication-Results: mx.example.test; spf=pass\r\nReceived: by mx.example.test\r\nDisposition-Notification-To: bob@example.org\r\n${mailFrom('bob@example.org', ENTITY)}`
  // One character for each byte of the mail, so that the length written in front of it counts
  // bytes and the file gets them unchanged.
  const bytes = Buffer.from(mail).toString('latin1')
  fileOf('apple/In.mbox/Messages/1.emlx', 'no length\n')
  // Must be ignored, because the folder has mails of its own. Otherwise it would be read in place
  // of them.
  fileOf('apple/mbox', 'From an earlier version')
  // The extension in capitals has to be accepted too.
  fileOf('apple/In.mbox/Messages/2.EMLX', `${bytes.length}\n${bytes}<key>flags</key><integer>0</integer>`)
  const filePath = join(world.database.folder, 'files/apple')
  mkdirSync(join(filePath, 'Away.mbox'))
  // The link points to itself, so opening it fails on any system that follows links.
  symlinkSync('Messages', join(filePath, 'Away.mbox/Messages'))
  const result = await importMailsFromFile({ format: 'emlx', filePath, isDirectory: true, ...place })
  assert.deepEqual(result, { success: true, importedCount: 1, errorCount: 2 })
  const [row] = rows()
  assert.partialDeepStrictEqual(row, { is_seen: 0, auth_checked: 1, auth_spf_result: 'pass' })
  // The mail asks for a receipt, but an imported one must not lead to a request for it.
  assert.ok(!row!.mdn_requested)
  assert.deepEqual(await filesOf(row!.pid), { 'data.bin': FILE })
})

// The file marks the mail as read and deleted. Only \Seen may reach the server, as a mail with the
// deleted flag would go at the next expunge.
test('a mail that Apple Mail had marked as deleted is not deleted by the server that it is imported into', async () => {
  const account = await world.addAccount()
  const mail = testMail()
  const filePath = fileOf('marked.emlx', `${mail.length}\n${mail}<key>flags</key><integer>3</integer>`)
  await importMailsFromFile({
    format: 'emlx',
    filePath,
    mail_account_id: account.id,
    mailbox_path: 'Archive',
  })
  assert.deepEqual(await onServer(account), [[mail, ['\\Seen']]])
})

test('a mailbox of a newer Apple Mail comes in whole, with the attachments that lie beside its mails', async () => {
  const { place, rows } = localFolder('Newer Apple')
  const emlx = (mail: string) => `${mail.length}\n${mail}`
  const plain = testMail({ subject: 'Plain' })
  // The second part announces its file but holds no content. The file lies in a folder named after
  // the number of the mail, 12345, and of the part, 2, and has to be put back in its place.
  const partial = [
    'From: bob@example.org',
    'Subject: Partial',
    'Message-ID: <partial@example.org>',
    'Content-Type: multipart/mixed; boundary=B',
    ...['', '--B', 'Content-Type: text/plain', '', 'See the file', '--B'],
    'Content-Type: application/octet-stream; name=data.bin',
    'Content-Disposition: attachment; filename=data.bin',
    'Content-Transfer-Encoding: base64',
    'X-Apple-Content-Length: 200',
    ...['', '--B--', ''],
  ].join('\n')
  const data = 'newer/In.mbox/5B1F/Data'
  fileOf(`${data}/Messages/7.emlx`, emlx(plain))
  fileOf(`${data}/2/1/Messages/12345.partial.emlx`, emlx(partial))
  fileOf(`${data}/2/1/Attachments/12345/2/data.bin`, FILE.toString('latin1'))
  // A mailbox inside the chosen one is separate, so its mail stays out and the count is 2, not 3.
  fileOf(
    'newer/In.mbox/Inner.mbox/5B1F/Data/Messages/8.emlx',
    emlx(testMail({ subject: 'Of another mailbox' })),
  )
  const filePath = join(world.database.folder, 'files/newer/In.mbox')
  const result = await importMailsFromFile({ format: 'emlx', filePath, isDirectory: true, ...place })
  assert.deepEqual(result, { success: true, importedCount: 2, errorCount: 0 })
  const found = rows().find(({ subject }) => subject === 'Partial')!
  assert.deepEqual(await filesOf(found.pid), { 'data.bin': FILE })
})

// The progress of the first mail triggers the cancel, which is noticed before the second is
// stored. The label Inbox says nothing about reading, so that one mail is counted as unknown.
test('a cancel keeps what came in, and a Google export without read marks says so', async () => {
  const { place, rows } = localFolder('Stopped')
  const abort = new AbortController()
  const mails = [1, 2, 3].map(() => testMail({ headers: { 'X-Gmail-Labels': 'Inbox' } }))
  const result = await importMailsFromFile(
    { ...mboxOf(...mails), ...place },
    { signal: abort.signal, onProgress: () => abort.abort() },
  )
  assert.deepEqual(result, {
    success: true,
    importedCount: 1,
    errorCount: 0,
    takeoutUnknownCount: 1,
    canceled: true,
  })
  assert.equal(rows().length, 1)
})

// Cut before, the server has not got the mail and it must be sent again. Cut after, the server has
// it and only the answer is lost, so sending it again blindly would store it twice. Both must end
// with the same three mails.
for (const cut of ['before', 'after'] as const) {
  test(`a server folder gets each mail once when the line is cut ${cut} an APPEND`, async () => {
    const account = await world.addAccount()
    await account.sync()
    const request = { ...mboxOf(...MAILS), mail_account_id: account.id, mailbox_path: 'Archive' }
    account.proxy.onCommand(/ APPEND /, { cut }, 1)
    assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 3, errorCount: 0 })
    assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, skippedCount: 4 })
    assert.deepEqual(await onServer(account), [
      [FLAGGED, ['\\Flagged', 'garden']],
      [NAMELESS, ['\\Seen']],
      [NAMESAKE, ['\\Flagged', 'garden']],
    ])
    // The rows come by the sync that the import only started.
    await until(() => account.rows('Archive').length === 3)
  })
}

test('mails that are imported into an account whose server keeps no tags have theirs here', async () => {
  const account = await world.addAccount()
  // Without \* or the keywords in this list, a client cannot expect the server to keep tags. The
  // change has to be in place before the first sync reads the answer.
  account.proxy.onAnswer(/PERMANENTFLAGS/, { edit: line => line.replace(/\(.*\)/, '(\\Seen)') })
  await account.sync()
  const tagged = ['Paid', 'Open', 'Late'].map(subject =>
    testMail({ subject, headers: { 'X-Mozilla-Keys': subject } }),
  )
  const place = { mail_account_id: account.id, mailbox_path: 'Archive' }
  // Two mails and then one, because a single mail is synced alone and several by their folder. The
  // tags must find their rows on both ways.
  for (const mails of [tagged.slice(0, 2), tagged.slice(2)])
    await importMailsFromFile({ ...mboxOf(...mails), ...place })
  const shown = () => account.rows('Archive').map(({ pid, subject }) => [subject, ...tagsOf(pid)].join(':'))
  await until(() => shown().join() === 'Paid:Paid,Open:Open,Late:Late')
})

// The missing file stands second, so the two after it show that the import goes on. Only one
// sign-in may be added for all four.
test('many files come into a server folder over one connection, and one that is gone costs only itself', async () => {
  const account = await world.addAccount()
  await account.sync()
  const signIns = () => account.proxy.commands.filter(line => / (?:LOGIN|AUTHENTICATE) /.test(line)).length
  const before = signIns()
  const [first, ...more] = ['One', 'Two', 'Three'].map(subject => ({
    format: 'eml' as const,
    filePath: fileOf(`${subject}.eml`, testMail({ subject })),
  }))
  const result = await importMailsFromFile({
    ...first!,
    more: [{ format: 'eml', filePath: join(world.database.folder, 'gone.eml') }, ...more],
    mail_account_id: account.id,
    mailbox_path: 'Archive',
  })
  assert.deepEqual(result, { success: true, importedCount: 3, errorCount: 1 })
  assert.equal(signIns() - before, 1)
  await until(() => account.rows('Archive').length === 3)
})

// The file has bare line feeds and one bare carriage return, while the original has full line ends
// throughout.
test('a strict server gets no bare line feed or carriage return, and the mail only once', async () => {
  const account = await world.addAccount()
  const mail = testMail({ body: 'One\r\nTwo', headers: { 'Message-ID': null } })
  const request = {
    ...mboxOf(mail.replaceAll('\r\n', '\n').replace('One\n', 'One\r')),
    mail_account_id: account.id,
    mailbox_path: 'Archive',
  }
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 1 })
  const sent = account.proxy.commands.find(command => command.includes(' APPEND '))
  // The announced size must equal that of the original. It would be one byte shorter for each line
  // end that was left incomplete.
  assert.match(sent!, new RegExp(`\\{${mail.length}\\+?\\}`))
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, skippedCount: 1 })
})

// A refusal is a clear answer, so the mail counts as failed. In the second part the server takes
// the mail, but both its answer and the search for it fail, so the import can claim neither
// success nor failure.
test('a refused mail has failed; one whose answer was lost and that cannot be looked for is uncertain', async () => {
  const account = await world.addAccount()
  const request = { ...mboxOf(testMail()), mail_account_id: account.id, mailbox_path: 'Archive' }
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' }, 1)
  assert.deepEqual(await importMailsFromFile(request), { success: false, importedCount: 0, errorCount: 1 })
  account.proxy.clear()
  account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  account.proxy.onCommand(/ UID FETCH /, { refuse: 'NO Not now' }, 1)
  assert.partialDeepStrictEqual(await importMailsFromFile(request), { importedCount: 0, uncertainCount: 1 })
  // The mail did arrive, which is why uncertain must not be reported as failed.
  assert.equal((await onServer(account)).length, 1)
})

// After 10 refusals the import stops sending. The last two mails still count as failed, so the
// errors add up to all 12.
test('a full mailbox is not sent the rest of a file', async () => {
  const account = await world.addAccount()
  const mails = Array.from({ length: 12 }, () => testMail())
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Full' })
  const result = await importMailsFromFile({
    ...mboxOf(...mails),
    mail_account_id: account.id,
    mailbox_path: 'Archive',
  })
  assert.deepEqual(result, { success: false, importedCount: 0, errorCount: 12 })
  assert.equal(account.proxy.commands.filter(command => command.includes(' APPEND ')).length, 10)
})

test('a signature is checked on the way in, and an encrypted mail is marked as such', async t => {
  const pki = createPki()
  t.after(pki.remove)
  const bob = pki.person('bob@example.org')
  const signed = pki.sign('Content-Type: text/plain\r\n\r\nPay 100', bob)
  const { place, rows } = localFolder('Signed')
  // The amount is changed after signing, so the signature no longer fits the text and must be
  // stored as invalid.
  const mails = [signed.replace('Pay 100', 'Pay 900'), pki.encrypt(ENTITY, bob)]
  await importMailsFromFile({ ...mboxOf(...mails.map(mail => mailFrom('bob@example.org', mail))), ...place })
  const [altered, encrypted] = rows()
  assert.equal(altered!.smime_signature_valid, 0)
  assert.ok(encrypted!.crypto_content_status)
})

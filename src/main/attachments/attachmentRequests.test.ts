/*
 * Calls the attachment request handlers against synced mail accounts and checks what they return,
 * what lands on disk and which commands reach the mail server. The tests share one world with an
 * encrypted database, a temporary downloads folder and one fake page that collects the open
 * questions. Most tests get a mail through `receive`, which adds a new account, so command counts
 * and message numbers start afresh. The account's proxy then edits, delays, cuts or refuses single
 * commands by pattern, and the handler has to cope. Since state such as settings and asked
 * questions outlives a test, the order of the tests matters.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { after, beforeEach, mock, test } from 'node:test'
import sharp from 'sharp'
import { checkNewSenders } from '#main/authenticity/arrivalChecks.ts'
import { fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { attachmentDiskName } from '#main/foundation/fileNames.ts'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { fetchSourceForUnlock, loadStoredMailRow } from '#main/localCopy/mails/storedMessage.ts'
import { lockApp, unlockApp } from '#main/security/AppLockMain.ts'
import { masterPasswordRequests } from '#main/security/masterPassword/masterPasswordRequests.ts'
import { app } from '#platform/app.ts'
import { opener } from '#platform/opener.ts'
import type { RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { filePart, mimeMail, type TestPart } from '#test/mail/mimeMail.ts'
import { ask, goOffline, selection } from '#test/mailWorldActions.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { attachmentRequests } from './attachmentRequests.ts'
import type { FileId, OpenQuestion, SaveMode } from './channels.ts'
import { readAttachmentBytes } from './reading/attachmentBytes.ts'
import { readMailInvitationIcsText } from './reading/invitationFiles.ts'
import { selectPrefetchRows } from './reading/prefetch.ts'
import { type AttachmentReadRow, attachmentReadRow, readRowsOfMail } from './reading/readRows.ts'
import { attachmentSettings } from './settings.ts'
import { hasCachedCopy } from './stores/AttachmentCache.ts'

const world = await startMailWorld({ encrypted: true })
/**
 * Lies apart from the database folder, so that a test can look at saved files alone and the
 * clean-up can remove them in one go.
 */
const outside = fs.mkdtempSync(path.join(os.tmpdir(), 'outside-'))
// Has to be in place before the first request: from here on 'downloads' means a folder below
// `outside`, and no test writes into the real one.
mock.method(app, 'getPath', (name: string) =>
  name === 'userData' ? world.database.folder : path.join(outside, name),
)
const downloads = app.getPath('downloads')
// Tests compare exact names and whole folder listings. A leftover `a.bin` would turn the next one
// into `a (1).bin`. `force` covers the first run, when the folder doesn't exist yet.
beforeEach(() => fs.rmSync(downloads, { recursive: true, force: true }))
after(async () => {
  await world.close()
  fs.rmSync(outside, { recursive: true })
})

const pageEvents = new EventEmitter()
/**
 * Never emptied, so its indexes count over the whole run. A risky file opened by an earlier test
 * would shift them, and the request ids too.
 */
const questions: OpenQuestion[] = []
/**
 * Just the members of a page that asking a question needs. `on` returns the function that takes
 * the listener off again, and tests fire the events through `pageEvents`.
 */
const page = {
  isDestroyed: () => false,
  isLoading: () => false,
  send: (_channel: string, question: OpenQuestion) => questions.push(question),
  on(name: string, listener: () => void) {
    pageEvents.on(name, listener)
    return () => pageEvents.off(name, listener)
  },
}
const event = { page } as unknown as RequestEvent
const requests = attachmentRequests

/** A synced mail with these parts behind its text; the ids of its attachments in their order. */
async function receive(parts: TestPart[], html = '<p>Hello</p>') {
  // A new account for each call: the mail is the first in its INBOX, and its proxy has seen no
  // commands for other mails.
  const account = await world.addAccount()
  await account.append('INBOX', mimeMail([{ type: 'text/html', content: html }, ...parts]))
  await account.sync()
  // The body may arrive after the sync has returned, so the pid is taken only once the body is
  // there.
  const { pid } = await until(() =>
    account.rows('INBOX').find(row => bodyStateOf(row.mail_body) === 'present'),
  )
  // The type promises two ids so that tests can index them without a check. A mail with a single
  // file still yields just one.
  const ids = readRowsOfMail(pid).map(row => row.id) as [number, number, ...number[]]
  // Counts requests that start a part at byte 0, such as `BODY.PEEK[2]<0.65536>`. Later pieces
  // start higher and don't match, so a file fetched in many pieces counts once.
  const downloadCount = () => account.proxy.commands.filter(line => /BODY\.PEEK\[\w+\]<0\./.test(line)).length
  return { account, pid, ids, downloadCount }
}

test('files are saved byte for byte, beside what is there and inside the folder', async () => {
  const large = randomBytes(5_000_000)
  // In Latin-1 each umlaut is one byte, in UTF-8 it would be two, and the space before the line
  // break has a meaning in flowed text. Any decoding on the way to disk would change these bytes.
  const latin1 = Buffer.from('Gr\xfc\xdfe \r\nflowed\n', 'latin1')
  // The name tries to climb out of the folder, and the part is inline text, which must still be
  // listed and saved as a file.
  const inlineText = {
    type: 'text/plain; charset=iso-8859-1; format=flowed',
    content: latin1,
    headers: ['Content-Disposition: inline; filename="../b.txt"'],
  }
  const { account, pid, downloadCount } = await receive([
    filePart('a.bin', large),
    filePart('a.bin', ''),
    inlineText,
  ])
  // Some servers give less than they are asked for.
  account.proxy.onCommand(/<0\.65536>/, { edit: line => line.replace('<0.65536>', '<0.50000>') }, 1)
  // A fourth row, whose name is the parent folder itself. It has to end up in `failedIds` without
  // stopping the other three.
  db.prepare(`INSERT INTO attachments (mail_pid, filename, size, part_id) VALUES (?, '..', 1, '2')`).run(pid)
  // Read again, because the ids from `receive` were taken before the fourth row was added.
  const ids = readRowsOfMail(pid).map(row => row.id)

  // An id without a row, here 9999, is reported as missing, while a row whose file couldn't be
  // saved is reported as failed.
  assert.deepEqual(await requests['save-attachments-to-path-bulk'](event, [...ids, 9_999], 'downloads'), {
    status: 'ok',
    dir: downloads,
    savedCount: 3,
    failedIds: [ids[3]],
    missingIds: [9_999],
  })
  // The large one by itself, the others together.
  assert.equal(downloadCount(), 2)
  const saved = (name: string) => fs.readFileSync(path.join(downloads, name))
  assert.ok(saved('a.bin').equals(large))
  // The empty file has the same name as the large one, so it gets the next free number and still
  // counts as saved.
  assert.equal(saved('a (1).bin').length, 0)
  // A bulk save gives the file the date of its mail, so a folder full of them sorts by mail.
  assert.equal(fs.statSync(path.join(downloads, 'a.bin')).mtimeMs, attachmentReadRow(ids[0]!)?.mail_date)
  // A single one is looked for among the newest.
  await requests['save-attachment-to-path'](event, ids[0]!, 'downloads')
  assert.ok(Date.now() - fs.statSync(path.join(downloads, 'a (2).bin')).mtimeMs < 60_000)
  assert.deepEqual(saved(attachmentDiskName('../b.txt', 0)), latin1)
  // The text request decodes by the declared charset, unlike the saved file, which keeps the raw
  // bytes.
  assert.equal((await requests['get-attachment-text'](event, ids[2]!))?.text, 'Grüße \r\nflowed\n')
  // The cast gets a bare path past the types. At run time a page could send one as well, and it
  // must not become a destination.
  assert.deepEqual(await requests['save-attachment-to-path'](event, ids[0]!, outside as SaveMode), {
    status: 'error',
  })
})

// A bulk save goes through several mails, and an error from one of them may cost only that mail's
// own files.
test('a mail that its server refuses keeps back no file of the mails behind it', async () => {
  const { account, ids } = await receive([filePart('a.txt', 'one')])
  await account.append('INBOX', mimeMail([{ type: 'text/html', content: 'x' }, filePart('b.txt', 'two')]))
  await account.sync()
  const [other] = readRowsOfMail(account.rows('INBOX')[1]!.pid) as [AttachmentReadRow]
  // The space after the 1 keeps the pattern from matching other numbers that begin with 1. The
  // second mail's commands go through.
  account.proxy.onCommand(/UID FETCH 1 /, { refuse: 'NO The message is damaged' })
  assert.partialDeepStrictEqual(
    await requests['save-attachments-to-path-bulk'](event, [...ids, other.id], 'downloads'),
    { savedCount: 1, failedIds: ids },
  )
  assert.deepEqual(fs.readdirSync(downloads), ['b.txt'])
})

test('a small file is whole though the server gives less than it is asked for', async () => {
  const { account, ids } = await receive([filePart('a.txt', 'a whole text', 'text/plain')])
  // The request for 131072 bytes becomes one for 8, so the first answer is shorter than the file.
  // The reader must not take a short answer for the end.
  account.proxy.onCommand(/<0\.131072>/, { edit: line => line.replace('<0.131072>', '<0.8>') })
  const read = await readAttachmentBytes(ids[0])
  assert.equal(read.kind === 'bytes' && String(read.buf), 'a whole text')
})

test('a long file is whole though the server gives all of it whatever piece it is asked for', async () => {
  const large = randomBytes(4_000_000)
  const { account, ids } = await receive([filePart('a.bin', large)])
  // Without the range the server sends the entire part for each piece. Appending such answers as
  // if they were pieces would give a file several times too long.
  account.proxy.onCommand(/\.65536>/, { edit: line => line.replace(/<\d+\.65536>/, '') })
  const read = await readAttachmentBytes(ids[0])
  assert.ok(read.kind === 'bytes' && read.buf.equals(large))
})

test('a file is downloaded once and opens offline; one that never came says so', async () => {
  const { account, pid, ids, downloadCount } = await receive([
    filePart('a.txt', 'a confidential text', 'text/plain'),
    filePart('b.txt', 'other', 'text/plain'),
  ])
  // The second read starts while the first is under way and must join it, hence one download for
  // two readers.
  await Promise.all([readAttachmentBytes(ids[0]), readAttachmentBytes(ids[0])])
  assert.equal(downloadCount(), 1)
  // The database is encrypted, so the cached copy must not hold the plain text either.
  assert.ok(!fs.readFileSync(attachmentReadRow(ids[0])!.cached_path!).includes('confidential'))

  // Cuts every command until `clear` below, so whatever still succeeds comes from the local copy.
  account.proxy.onCommand(/./, { cut: 'before' }, Number.POSITIVE_INFINITY)
  assert.deepEqual(await requests['get-attachment-preview'](event, ids[0]), {
    kind: 'text',
    mime: 'text/plain',
    text: 'a confidential text',
  })
  assert.deepEqual(await requests['get-attachment-preview'](event, ids[1]), {
    kind: 'none',
    reason: 'unavailable',
  })
  // `missingIds` stays empty because the row still exists: the file can't be had now, but it isn't
  // gone.
  assert.deepEqual(await requests['save-attachment-to-path'](event, ids[1], 'downloads'), {
    status: 'error',
    missingIds: [],
  })
  // One of two files is in the cache, so the export hands out that one and says `partial` instead
  // of failing.
  const { status, files } = await requests['export-mail-attachments-to-temp'](event, pid)
  assert.deepEqual(
    [status, files.map(file => fs.readFileSync(file.filePath, 'utf8'))],
    ['partial', ['a confidential text']],
  )

  account.proxy.clear()
  // The result is 1 for two ids, since `a.txt` is cached already and only `b.txt` has to be
  // fetched.
  assert.equal(await requests['prefetch-attachments-to-cache'](event, ids), 1)
})

test('files that came with a mail open offline, and a long mail stays on its server', async () => {
  const { account, ids } = await receive([filePart('a.bin', 'short')])
  const long = await receive([filePart('b.bin', 'long')])
  // Only the stored size is raised. That is enough to make the mail count as long, without sending
  // 20 MB through the test.
  db.prepare('UPDATE mails SET size = 20000000 WHERE pid = ?').run(long.pid)
  // Fetches the source of new mails for its own checks, and the files inside are kept along the
  // way. Afterwards the first file opens with the line cut.
  await checkNewSenders()
  account.proxy.onCommand(/./, { cut: 'before' })
  const read = await readAttachmentBytes(ids[0])
  assert.equal(read.kind === 'bytes' && String(read.buf), 'short')
  // Empty brackets ask for the whole message, which must not happen for the long mail.
  assert.equal(long.account.proxy.commands.filter(line => /BODY\.PEEK\[\]/.test(line)).length, 0)
  assert.equal(hasCachedCopy(long.ids[0]), false)
})

test('nothing cut off, too large or of another mail is handed out or cached', async () => {
  const { account, pid, ids } = await receive([
    filePart('a.bin', randomBytes(4_000_000)),
    filePart('b.bin', 'x'.repeat(100)),
  ])
  const kindOf = async (id: number, maxBytes?: number) => (await readAttachmentBytes(id, { maxBytes })).kind
  // Matches each piece that doesn't start at byte 0. The first piece arrives, then the line
  // breaks, so the reader holds part of the file and no more.
  account.proxy.onCommand(/<[1-9]\d*\./, { cut: 'before' })
  // Not awaited, so that the size checks and the stop below meet a transfer that is still running.
  const reading = kindOf(ids[0])
  assert.deepEqual([await kindOf(ids[1], 99), await kindOf(ids[0], 1_000)], ['too-large', 'too-large'])
  await requests['attachment:stop-transfers'](event, ids)
  assert.equal(await reading, 'unavailable')
  // The first piece of the large file had arrived, yet neither it nor a file refused for its size
  // may be cached.
  assert.deepEqual(ids.map(hasCachedCopy), [false, false])
  // The limit is inclusive: 100 bytes pass a limit of 100. Asking again with 99 shows that a file
  // read before doesn't get round the limit.
  assert.deepEqual([await kindOf(ids[1], 100), await kindOf(ids[1], 99)], ['bytes', 'too-large'])

  const uid = await account.append(
    'INBOX',
    mimeMail([{ type: 'text/html', content: 'x' }, filePart('a.bin', 'foreign')]),
  )
  await account.sync()
  const [{ id: foreign }] = readRowsOfMail(account.rows('INBOX').find(row => row.uid === uid)!.pid) as [
    AttachmentReadRow,
  ]
  // Points the first mail's row at the second mail's number. A fetch by number alone would now
  // return the bytes `foreign` under the wrong name.
  db.prepare('UPDATE mails SET uid = ? WHERE pid = ?').run(uid, pid)
  assert.equal(await kindOf(ids[0]), 'unavailable')
  // Only the second mail's own file counts. The mismatched one is skipped and doesn't spoil the
  // rest of the prefetch.
  assert.equal(await requests['prefetch-attachments-to-cache'](event, [ids[0], foreign]), 1)
})

test('a long file goes on from its last piece, however often the line breaks, for all who want it', async () => {
  const large = randomBytes(6_000_000)
  const { account, ids } = await receive([filePart('a.bin', large)])
  // Two breaks at any piece after the first, and below a third one at an offset of seven digits,
  // so from byte 1,000,000 on.
  account.proxy.onCommand(/<[1-9]\d*\./, { cut: 'after' }, 2)
  account.proxy.onCommand(/<[1-9]\d{6}\./, { cut: 'before' }, 1)
  const reads = await Promise.all([readAttachmentBytes(ids[0]), readAttachmentBytes(ids[0])])
  for (const read of reads) assert.ok(read.kind === 'bytes' && read.buf.equals(large))
  // The offsets asked for in part 2, in their order. Part 1 is the text, and lines without such a
  // request drop out through the empty list.
  const starts = account.proxy.commands.flatMap(line => /\[2\]<(\d+)\./.exec(line)?.[1] ?? [])
  // Three offsets were asked for twice, one for each break. The first is 0 and 0 never comes
  // again, so neither a break nor the second reader started the file anew.
  assert.deepEqual([starts.length - new Set(starts).size, starts[0], starts.indexOf('0', 1)], [3, '0', -1])
})

test('a file whose mail another device deletes while it is downloaded is not handed out in part', async () => {
  const { account, ids } = await receive([filePart('a.bin', randomBytes(4_000_000))])
  // Holds back the second piece for half a second, which leaves time to delete the mail between
  // two pieces.
  account.proxy.onCommand(/<[1-9]\d*\./, { delay: 500 }, 1)
  const reading = readAttachmentBytes(ids[0])
  // Deleting earlier would test a file that never began to arrive.
  await until(() => account.proxy.commands.some(line => /<[1-9]\d*\./.test(line)))
  await (await account.other('INBOX')).messageDelete('1')
  assert.notEqual((await reading).kind, 'bytes')
  assert.equal(hasCachedCopy(ids[0]), false)
})

test('a mail whose move still waits gives its files, and not those of the mail with its number in the new folder', async t => {
  const { account, pid, ids } = await receive([filePart('a.txt', 'moved', 'text/plain')])
  // Takes the first number in Archive, the one that the moved mail had in INBOX. Looking up the
  // old number in the new folder would find this mail.
  await account.append('Archive', testMail({ headers: { 'Message-ID': '' }, body: 'Another' }))
  const goOnline = goOffline(t)
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
  goOnline()
  // The local copy already shows the mail in Archive, so its folder and its number there can't
  // simply be combined for a fetch.
  assert.deepEqual(pidsOf(account.rows('Archive')), [pid])
  assert.equal((await requests['get-attachment-text'](event, ids[0]))?.text, 'moved')

  // With this marker in place of the body, the text has to come from the server again, which must
  // find the moved mail just as the file request did.
  db.prepare('UPDATE mails SET mail_body = ? WHERE pid = ?').run('__ZV_METADATA__', pid)
  assert.match((await fetchMailBodyOnDemand(pid))?.mail_body ?? '', /Hello/)
  const stored = await fetchSourceForUnlock(loadStoredMailRow(pid)!)
  // The other mail has no such file, so this name proves that the source belongs to the right one.
  assert.match(String(stored.ok && stored.fetched?.source), /filename="a.txt"/)
})

test('all files of a mail are saved though the user archives it meanwhile', async () => {
  const photos = ['a.jpg', 'b.jpg', 'c.jpg'].map(name => filePart(name, randomBytes(300_000)))
  const { account, ids } = await receive(photos)
  // Part 1 is the text and part 2 is `a.jpg`, so this delays `b.jpg`: the mail is moved with one
  // picture asked for and others still to be finished.
  account.proxy.onCommand(/BODY\.PEEK\[3\]/, { delay: 1_000 }, 1)
  const saving = requests['save-attachments-to-path-bulk'](event, ids, 'downloads')
  await until(() => account.proxy.commands.some(line => /BODY\.PEEK\[3\]/.test(line)))
  await ask('move-messages-to-archive-mailbox', ...selection(account, 'INBOX'))
  assert.partialDeepStrictEqual(await saving, { savedCount: 3, failedIds: [] })
})

test('a mail that is nothing but a file gives that file', async () => {
  const account = await world.addAccount()
  // There is no multipart around the file: the mail's own type is the file's type, and its body is
  // the content.
  const headers = { 'Content-Type': 'application/pdf; name="a.pdf"', 'Content-Transfer-Encoding': 'base64' }
  await account.append('INBOX', testMail({ headers, body: 'JVBERg==' }))
  await account.sync()
  const [{ id }] = readRowsOfMail(account.rows('INBOX')[0]!.pid) as [AttachmentReadRow]
  assert.deepEqual(await requests['get-attachment-preview'](event, id), {
    kind: 'pdf',
    mime: 'application/pdf',
    dataUrl: 'data:application/pdf;base64,JVBERg==',
  })

  // Here the body is itself a mail. Its header lines belong to the file, so the text must start
  // with its subject and not with `Hello`.
  const post = 'Subject: The post\r\n\r\nHello'
  await account.append('INBOX', testMail({ headers: { 'Content-Type': 'message/rfc822' }, body: post }))
  await account.sync()
  const [file] = readRowsOfMail(account.rows('INBOX')[1]!.pid) as [AttachmentReadRow]
  assert.match((await requests['get-attachment-text'](event, file.id))?.text ?? '', /^Subject: The post/)
})

test('a mail that was attached is read in the app, with its own files', async () => {
  const innermost = mimeMail([filePart('photos.csv', 'a,b', 'text/csv')])
  const { ids } = await receive([
    {
      type: 'message/rfc822',
      content: mimeMail([
        { type: 'text/html', content: '<p>The offer</p>' },
        { type: 'message/rfc822', content: innermost },
      ]),
    },
  ])
  // Takes ids of nested files too, which are strings that lead from the row id down to a part. The
  // result of one preview supplies the id for the next.
  const preview = async (id: FileId) => {
    const shown = await requests['get-attachment-preview'](event, id)
    assert.ok(shown?.kind === 'mail')
    return shown.mail
  }
  const { html, files } = await preview(ids[0])
  assert.match(html, /The offer/)
  const [table] = (await preview(files[0]!.id)).files
  assert.partialDeepStrictEqual(table, { filename: 'photos.csv', size: 3 })
  assert.partialDeepStrictEqual(await requests['get-attachment-preview'](event, table!.id), { text: 'a,b' })
  // The file lies two mails deep and has no row of its own, yet it is saved by its nested id like
  // any other.
  const saved = await requests['save-attachments-to-path-bulk'](event, [table!.id], 'downloads')
  assert.partialDeepStrictEqual(saved, { savedCount: 1, failedIds: [] })
  assert.equal(fs.readFileSync(path.join(downloads, 'photos.csv'), 'utf8'), 'a,b')
})

test('a mail whose type or boundary its server cannot read gives its text and its files', async () => {
  const file = 'Content-Type: text/plain\r\nContent-Disposition: attachment; filename='
  const body = `--b\r\n\r\nHello\r\n--b\r\n${file}a.txt\r\n\r\none\r\n--b\r\n${file}b.txt\r\n\r\ntwo\r\n--b--`
  // Rewrites the answer so that the server reports the mail as one plain text with a line count,
  // as if it had not understood the type.
  const asText = (line: string) =>
    line.replace(/BODYSTRUCTURE \(\S+ \S+ (.*?"7bit" \d+)/, 'BODYSTRUCTURE ("text" "plain" $1 1')
  const asSent = (line: string) => line
  // Wrong in different places: no semicolon before the boundary, with or without the server's
  // misreading, none after the charset, a boundary that the body doesn't use, and a continued
  // header line without its leading space.
  for (const [type, edit] of [
    ['multipart/mixed boundary="b"', asSent],
    ['multipart/mixed boundary="b"', asText],
    ['multipart/mixed; charset="utf-8" boundary="b"', asSent],
    ['multipart/mixed; boundary="another"', asSent],
    ['multipart/mixed;\r\nboundary="b"', asSent],
  ] as const) {
    const account = await world.addAccount()
    account.proxy.onAnswer(/BODYSTRUCTURE/, { edit })
    await account.append('INBOX', testMail({ headers: { 'Content-Type': type }, body }))
    await account.sync()
    const { pid, mail_body } = await until(() =>
      account.rows('INBOX').find(row => bodyStateOf(row.mail_body) === 'present'),
    )
    // Exactly the first part: no separator line and no text of the two files may slip into the
    // body.
    assert.equal(mail_body, 'Hello<br>')
    const texts = readRowsOfMail(pid).map(
      async ({ id }) => (await requests['get-attachment-text'](event, id))?.text,
    )
    assert.deepEqual(await Promise.all(texts), ['one', 'two'])
  }
})

test('pictures and invitations are found on the server when they have no row', async () => {
  const logo = { type: 'image/png', content: 'png', headers: ['Content-ID: <Logo@x>'] }
  const { pid } = await receive([logo, { type: 'text/calendar', content: 'BEGIN:VCALENDAR' }])
  // With the rows gone, the parts can only be found by asking the server for the mail's structure.
  db.prepare('DELETE FROM attachments WHERE mail_pid = ?').run(pid)
  // The text writes the id in lower case with `%40`, the header has `Logo@x`. Both must match, and
  // the answer uses the header's spelling.
  db.prepare(`UPDATE mails SET mail_body = '<img src="cid:logo%40x">' WHERE pid = ?`).run(pid)
  const url = 'data:image/png;base64,cG5n'
  assert.deepEqual(await requests['get-inline-images-for-mail'](event, pid, 0), {
    pictures: { 'Logo@x': url },
    next: null,
  })
  assert.equal(await readMailInvitationIcsText(pid), 'BEGIN:VCALENDAR')
})

test('a long calendar gets whole to the program that opens it', async t => {
  const opened = t.mock.method(opener, 'openPath', async (_file: string) => '')
  // About 600,000 characters, more than the request for the text hands to the page.
  const season = `BEGIN:VCALENDAR\r\n${'X-GAME:1\r\n'.repeat(60_000)}END:VCALENDAR`
  const { pid } = await receive([filePart('season.ics', season, 'text/calendar')])
  const { text } = (await requests['calendar:get-first-ics-text'](event, pid))!
  assert.ok(text.length < season.length)
  // The page only has the shortened text to give back. The pid lets the handler fetch the complete
  // calendar for the other program.
  await requests['calendar:open-ics-text'](event, text, 'Season', pid)
  assert.equal(fs.readFileSync(opened.mock.calls[0]!.arguments[0], 'utf8'), season)
  // No mail has this pid, so the complete calendar can't be had. The answer is null, since opening
  // the shortened text would quietly lose events.
  const outOfReach = pid + 1_000
  assert.equal(await requests['calendar:open-ics-text'](event, text, 'Season', outOfReach), null)
})

test('a scan of a nearly empty page, for which the pane has no room, is listed as a file', async () => {
  const paper = { width: 4_960, height: 7_016, channels: 3, background: 'white' } as const
  // Two colours and one blank area compress to a small file, although the picture has almost 35
  // million pixels. Its byte size alone wouldn't show that it is too big.
  const content = await sharp({ create: paper }).png({ palette: true, colours: 2 }).toBuffer()
  const scans = ['one', 'two'].map(id => ({
    type: 'image/png',
    content,
    headers: [`Content-ID: <${id}>`, `Content-Disposition: inline; filename=${id}.png`],
  }))
  const { pid } = await receive(scans, '<img src="cid:one"><img src="cid:two">')
  const filesOfMail = db.prepare('SELECT amount_attachments FROM mails WHERE pid = ?').pluck()
  // The text refers to both scans, so at first they pass for pictures of the text and the mail
  // shows no files.
  assert.equal(filesOfMail.get(pid), 0)
  await requests['get-inline-images-for-mail'](event, pid, 0)
  // Only the request for the pictures finds that they can't be shown. It has to correct the count,
  // or the user would see the scans nowhere.
  assert.equal(filesOfMail.get(pid), 2)
})

test('of the files with one Content-ID, a forward leaves out only the picture that the text shows', async () => {
  const withId = (type: string, name: string) => ({
    type,
    content: name,
    headers: ['Content-ID: <same>', `Content-Disposition: attachment; filename=${name}`],
  })
  const { pid } = await receive(
    [
      withId('application/pdf', 'a.pdf'),
      withId('image/png', 'b.png'),
      withId('image/png', 'c.png'),
      withId('image/tiff', 'd.tiff'),
    ],
    '<img src="cid:same">',
  )
  // `cid` is set just for the file that the text shows. `a.pdf` comes first but is no picture, and
  // `c.png` comes after `b.png` has taken the id, so both go along as ordinary files.
  const { files } = await requests['export-mail-attachments-to-temp'](event, pid)
  assert.deepEqual(
    files.map(({ filename, cid }) => [filename, cid]),
    [
      ['a.pdf', null],
      ['b.png', 'same'],
      ['c.png', null],
      ['d.tiff', null],
    ],
  )
})

test('an encrypted mail that could not be opened yet does not pass for one without files', async () => {
  const { pid } = await receive([])
  // `none` would let a forward go out without a word about lost files, so a mail that is still
  // closed must answer `failed`.
  const exported = async (status: string | null) => {
    db.prepare('UPDATE mails SET crypto_content_status = ? WHERE pid = ?').run(status, pid)
    return (await requests['export-mail-attachments-to-temp'](event, pid)).status
  }
  for (const opened of [null, 'done']) assert.equal(await exported(opened), 'none')
  for (const closed of ['pending', 'locked', 'key-missing']) assert.equal(await exported(closed), 'failed')
})

test('a risky file opens only after a yes to its own question', async t => {
  const opened = t.mock.method(opener, 'openPath', async (_file: string) => '')
  const { ids, downloadCount } = await receive([filePart('bill.pdf.exe', 'MZ')])
  const open = () => requests['open-attachment-with-default-app'](event, ids[0])
  const answer = (accepted: boolean, { requestId }: OpenQuestion) =>
    requests['attachment:open-confirm'](event, accepted, requestId).handled

  // Both wait at the same time, so that there are two questions and an answer can go to the wrong
  // one.
  const refused = [open(), open()]
  await until(() => questions[1])
  assert.deepEqual(questions[0], {
    requestId: 1,
    filename: 'bill.pdf.exe',
    ext: 'exe',
    kind: 'double_extension',
    maskedAs: 'pdf',
  })
  // The second question has replaced the first. A late yes to the old one isn't handled and must
  // not open anything.
  assert.equal(answer(true, questions[0]!), false)
  answer(false, questions[1]!)
  refused.push(open())
  await until(() => questions[2])
  // A page that goes away can't answer any more, so its open question ends as canceled instead of
  // waiting forever.
  pageEvents.emit('destroyed')
  assert.deepEqual(await Promise.all(refused), Array(3).fill({ status: 'canceled' }))
  // The question comes before the download: a refused file never leaves the server.
  assert.equal(downloadCount(), 0)

  const accepted = open()
  await until(() => questions[3])
  answer(true, questions[3]!)
  assert.equal((await accepted).status, 'ok')
  // The mask leaves only the permission bits. 0o400 means that the owner may read the opened copy
  // and nobody may write to it.
  assert.deepEqual(
    opened.mock.calls.map(({ arguments: [file] }) => [
      fs.readFileSync(file, 'utf8'),
      fs.statSync(file).mode & 0o777,
    ]),
    [['MZ', 0o400]],
  )

  // Without this the last call would wait for an answer that never comes. The setting stays off
  // for the tests that follow.
  writeSetting(attachmentSettings.confirmRiskyOpen, false)
  // A text as the result is the opener's way to report a failure, since the promise itself doesn't
  // reject.
  opened.mock.mockImplementation(async () => 'No program for it was found')
  assert.deepEqual(await open(), { status: 'error' })
})

test('a file that comes after the app was locked is not shown', async t => {
  t.mock.method(windows, 'all', () => [])
  const opened = t.mock.method(opener, 'openPath', async () => '')
  const { ids } = await receive([filePart('a.txt', 'private', 'text/plain')])
  // The app can be locked only once there is a password, which the assertion on `lockApp` relies
  // on.
  await masterPasswordRequests()['security:master-password-set'](event, { password: 'correct horse' })
  // Not awaited: the lock follows in the same turn, while the file is still on its way.
  const open = requests['open-attachment-with-default-app'](event, ids[0])
  assert.ok(lockApp('test'))
  assert.deepEqual(await open, { status: 'canceled' })
  unlockApp()
  assert.equal((await requests['open-attachment-with-default-app'](event, ids[0])).status, 'ok')
  // One call for two requests, so the canceled one never reached the other program, not even after
  // unlocking.
  assert.equal(opened.mock.callCount(), 1)
})

test('a picture of the text is saved under the format of its bytes', async () => {
  const save = (url: string) => requests['save-mail-body-image'](event, url, 'downloads')
  // The address claims PNG but the bytes begin like a GIF, and the ending follows the bytes.
  await save(`data:image/png;base64,${btoa('GIF89a...')}`)
  assert.deepEqual(await save(`data:image/png;base64,${btoa('<svg onload=x>')}`), { status: 'error' })
  // Nothing of the refused SVG is left behind, neither under its own ending nor as `.png`.
  assert.deepEqual(fs.readdirSync(downloads), ['image.gif'])
})

test('a prefetch takes the smallest files that fit its budget', () => {
  // Taken by size, 1 + 9 + 9 makes 19 MiB. A third file of 9 would make 28, which is over the
  // budget, and so the 12 never gets a turn.
  const rows = [9, 12, 9, 9, 1].map(mebibytes => ({ size: mebibytes * 2 ** 20 }))
  assert.deepEqual(
    selectPrefetchRows(rows).map(({ size }) => size / 2 ** 20),
    [1, 9, 9],
  )
})

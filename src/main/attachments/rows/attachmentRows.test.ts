/*
 * Checks how attachment rows are written, renamed, merged and listed, against a test database with
 * two stored mails. Small builders make the structure that a server tells and the entries that a
 * parser finds; most tests save these and compare the rows as short texts of part number and
 * filename. The rows are emptied before each test, but the mails are not restored, so a changed
 * body, subject or key stays for the tests that follow.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import type { ParsedAttachment } from '#main/mime/parser/parsedMessage.ts'
import { openTestDatabase } from '#test/database.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { until } from '#test/syncedAccount.ts'
import type { AttachmentPageRequest } from '../channels.ts'
import { hasCachedCopy, readCachedFile } from '../stores/AttachmentCache.ts'
import { countAttachments, getAttachmentsForMailPid, listAttachmentsPaged } from './attachmentLists.ts'
import { newMailAttachmentStatements, saveAttachments } from './attachmentRows.ts'
import { mergeServerRowsIntoDraftLocalRows } from './DraftAttachmentsDAO.ts'

const database = openTestDatabase()
after(database.close)
storeManyMails(2)
beforeEach(() => void db.exec('DELETE FROM attachments'))

/**
 * The size must not be 0: `saveAttachments` takes a structure whose parts all lack a size for a
 * poor one and prefers the parser's.
 */
const node = (part: string, type: string, more: Partial<StructureNode> = {}): StructureNode => ({
  part,
  type,
  size: 78,
  ...more,
})
const named = (part: string, filename: string, more = {}) =>
  node(part, 'image/jpeg', { disposition: 'attachment', dispositionParameters: { filename }, ...more })
const mixed = (...childNodes: StructureNode[]) => ({
  bodyStructure: { type: 'multipart/mixed', childNodes: [node('1', 'text/plain'), ...childNodes] },
})
const entry = (filename: string, contentType = 'image/jpeg', more = {}): ParsedAttachment => ({
  filename,
  contentType,
  size: 5,
  contentDisposition: 'attachment',
  ...more,
})
/**
 * SQLite makes the whole text NULL when one side of `||` is, hence the '-' for a row without a
 * part number.
 */
const rowsOf = (pid = 1) =>
  db
    .prepare(`SELECT ifnull(part_id, '-') || ' ' || filename FROM attachments WHERE mail_pid = ? ORDER BY id`)
    .pluck()
    .all(pid)

const NEW_MAIL = { accountId: 1, mailboxId: '1-INBOX', messageId: 'new@example.org', uid: 2 }

test('structure and parser give the same rows, and a second pass adds none', async () => {
  // The picture inside the forwarded mail belongs to that mail, so 6.1 is expected nowhere below.
  const forwarded = node('6', 'message/rfc822', {
    envelope: { subject: 'Re: Q3?' },
    childNodes: [named('6.1', 'inner.jpg')],
  })
  const message = mixed(
    named('2', 'scan.jpg', { id: '<same>' }),
    named('3', 'scan.jpg'),
    named('4', 'other.jpg', { id: '<same>' }),
    node('5', 'application/pdf'),
    forwarded,
    node('7', 'image/png', { id: '<logo>' }),
    named('8', 'smime.p7s'),
    node('9', 'text/calendar'),
  )
  // The entries carry no part numbers, and two share a name while two share a content id, so
  // neither alone tells the files apart. The calendar has no entry here, yet its row is expected.
  const attachments = [
    entry('scan.jpg', 'image/jpeg', { cid: 'same' }),
    entry('scan.jpg'),
    entry('other.jpg', 'image/jpeg', { cid: 'same' }),
    entry('', 'application/pdf'),
    entry('', 'message/rfc822'),
    entry('', 'image/png', { cid: 'logo' }),
    entry('smime.p7s'),
  ]
  const expected = [
    '2 scan.jpg',
    '3 scan.jpg',
    '4 other.jpg',
    '5 attachment-5.pdf',
    '6 Re_ Q3_.eml',
    '7 image-7.png',
    '8 smime.p7s',
    '9 invite.ics',
  ]
  saveAttachments(message, 1)
  assert.deepEqual(rowsOf(), expected)
  saveAttachments(message, 1, { attachments })
  assert.deepEqual(rowsOf(), expected)
  // The statements for a new mail find it by these four values instead of a pid, so mail 2 must
  // have them before the batch runs.
  db.prepare(
    'UPDATE mails SET mail_account_id = @accountId, mailbox_id = @mailboxId, message_id = @messageId, uid = @uid WHERE pid = 2',
  ).run(NEW_MAIL)
  await dbAsync.batch(newMailAttachmentStatements(message, NEW_MAIL, { attachments })!)
  assert.deepEqual(rowsOf(2), expected)
})

// Such a row is stored without a part number, even when the later structure gives '1', so it has
// to be found again by that absence and not by its name.
test('a mail that is a single file lists it once, also when its whole name comes later', () => {
  const fileNamed = (filename: string) => ({
    type: 'application/octet-stream',
    dispositionParameters: { filename },
    size: 78,
  })
  const message = { bodyStructure: fileNamed('Bericht') }
  saveAttachments(message, 1)
  const structure = { ...fileNamed('Bericht März.pdf'), part: '1' }
  // The first pass renames the row, because the new name is longer than the doubtful 'Bericht';
  // the second finds the names equal and writes nothing. The type is corrected together with the
  // name.
  for (let pass = 0; pass < 2; pass++) saveAttachments(message, 1, { structure })
  assert.deepEqual(rowsOf(), ['- Bericht März.pdf'])
  assert.equal(db.prepare('SELECT mime_type FROM attachments').pluck().get(), 'application/pdf')

  // Puts back a name as it was written in the header, which the next pass must replace by its
  // readable form.
  db.exec(`UPDATE attachments SET filename = 'M%C3%A4rz.pdf'`)
  saveAttachments({ bodyStructure: fileNamed('M%C3%A4rz.pdf') }, 1)
  assert.deepEqual(rowsOf(), ['- März.pdf'])

  for (const framed of ["'März.pdf'", 'März.pdf ']) {
    db.prepare('UPDATE attachments SET filename = ?').run(framed)
    const whole = { structure: { ...fileNamed('März.pdf'), part: '1' } }
    saveAttachments({ bodyStructure: fileNamed(framed) }, 1, whole)
    assert.deepEqual(rowsOf(), ['- März.pdf'])
  }
})

test('however long a text is and however many pictures it names, none of them is a file', () => {
  const cids = Array.from({ length: 400 }, (_, n) => `picture${n}@x`)
  // 60,000 times 16 characters make a text of nearly a million, behind 400 picture tags.
  const body = `${cids.map(cid => `<img src="cid:${cid}">`).join('')}<p>${'And on it goes. '.repeat(60_000)}</p>`
  db.prepare('UPDATE mails SET mail_body = ? WHERE pid = 1').run(body)
  const pictures = cids.map((cid, n) => node(`${n + 2}`, 'image/png', { id: `<${cid}>` }))
  // The result counts the files of the mail, not the parts: 400 pictures that the text shows and
  // one scan give 1.
  assert.equal(saveAttachments(mixed(...pictures, named('500', 'scan.jpg')), 1), 1)
  // One more blank makes it a changed text, after which the pictures still must not count as
  // files.
  db.prepare('UPDATE mails SET mail_body = ? WHERE pid = 1').run(`${body} `)
  const files = db.prepare('SELECT filename FROM attachments WHERE is_inline = 0').pluck()
  assert.deepEqual(files.all(), ['scan.jpg'])
})

test('the files of a winmail.dat replace it and are cached; one that gave none stays', async () => {
  const message = mixed(named('2', 'winmail.dat', { type: 'application/ms-tnef' }))
  saveAttachments(message, 1, { attachments: [entry('winmail.dat', 'application/ms-tnef')] })
  assert.deepEqual(rowsOf(), ['2 winmail.dat'])

  const attachments = ['a', 'b'].map(name =>
    entry(name, 'text/plain', { isTNEFChild: true, containerPartId: '2', content: Buffer.from(name) }),
  )
  // These entries have content that must be cached under row ids, which do not exist before the
  // insert, so there are no statements to give.
  assert.equal(newMailAttachmentStatements(message, NEW_MAIL, { attachments }), null)
  // The container's part '2' is not among the new rows, so its row is deleted and the two files
  // inside take its place.
  assert.equal(saveAttachments(message, 1, { attachments }), 2)
  assert.deepEqual(rowsOf(), ['TNEF:2:0 a', 'TNEF:2:1 b'])
  const ids = getAttachmentsForMailPid(1).map(({ id }) => id)
  // `saveAttachments` does not wait for the cache, so the test has to before it reads the files.
  await until(() => ids.every(hasCachedCopy))
  assert.deepEqual(
    (await Promise.all(ids.map(readCachedFile))).map(file => String(file?.buf)),
    ['a', 'b'],
  )
})

test('the own rows of a draft take the uploaded parts, also when server rows came first', () => {
  const message = mixed(named('2', 'a:b.jpg'), named('3', 'M%C3%A4rz.jpg'), named('4', 'a:b.jpg'))
  const attach = (filename: string) =>
    db
      .prepare('INSERT INTO attachments (mail_pid, filename, size, draft_local) VALUES (1, ?, 1, 1)')
      .run(filename)
  attach('a:b.jpg')
  attach('M%C3%A4rz.jpg')
  // Parts 2 and 3 go to the two rows of the draft, whose own names stay. Nothing is left for part
  // 4, so it gets a server row.
  saveAttachments(message, 1)
  attach('a:b.jpg')
  // The row attached last has no part yet. It takes number 4 from the server row of the same name,
  // which is then deleted: one row folded.
  assert.equal(mergeServerRowsIntoDraftLocalRows(1), 1)
  assert.deepEqual(rowsOf(), ['2 a:b.jpg', '3 M%C3%A4rz.jpg', '4 a:b.jpg'])
})

test('the page of all files searches, filters and sorts, and its count agrees', async () => {
  // The subject is stored with its umlauts decomposed, so the searches below also prove that the
  // two ways to write them match. The logo has a content id and is no file; no case expects it.
  db.exec(`UPDATE mails SET subject = iif(pid = 1, '${'Für MÜLLER'.normalize('NFD')}', NULL), mail_from = '[{"name":"Bo","address":"bo@x.test"}]';
    INSERT INTO attachments (mail_pid, filename, size, cid) VALUES
      (1, 'Scan 10.pdf', 2000, NULL), (2, 'scan 2.pdf', 10, NULL), (1, 'logo.png', 5, 'logo@pendravell')`)
  // This order holds by name, where 2 comes before 10, and by size, 10 before 2000, so each case
  // can be checked under both sorts.
  const both = ['scan 2.pdf', 'Scan 10.pdf']
  // 'address' is a key in the stored sender list and must not be found as text. The size 'abc' and
  // the emptiness of an address field are filters that get ignored, so both files remain.
  const cases: [AttachmentPageRequest, string[]][] = [
    [{}, both],
    [{ q: 'müller' }, ['Scan 10.pdf']],
    [{ q: 'address' }, []],
    [{ q: 'bo can müller' }, ['Scan 10.pdf']],
    [{ q: 'mueller' }, ['Scan 10.pdf']],
    [{ q: '"bo can"' }, []],
    [{ filters: [{ field: 'filename', op: 'contains', value: ['logo', 'N 10'] }] }, ['Scan 10.pdf']],
    [{ filters: [{ field: 'size', op: 'greater_than', value: ' 1000 ' }] }, ['Scan 10.pdf']],
    [
      {
        filters: [
          { field: 'size', value: 'abc' },
          { field: 'mail_from', op: 'is_empty' },
        ],
      },
      both,
    ],
    [
      {
        filters: [
          { field: 'subject', op: 'not_contains', value: 'für' },
          { field: 'mail_from', value: 'BO@x.test' },
        ],
      },
      ['scan 2.pdf'],
    ],
  ]
  for (const [request, names] of cases) {
    for (const sortBy of ['filename', 'size'] as const) {
      const page = await listAttachmentsPaged({ ...request, sortBy, sortDir: 'asc' })
      assert.deepEqual(
        page.map(row => row.filename),
        names,
      )
      assert.ok(page.every(row => row.mail_from[0]?.name === 'Bo'))
    }
    assert.equal(await countAttachments(request), names.length)
  }
})

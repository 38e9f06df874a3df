/*
 * Puts the same mails through the ways by which mail enters the app and checks that the visible
 * text and the names of the files come out alike. One table holds the messages and what each
 * should show; the first test appends them to a mailbox, brings them in by one way after another,
 * and reads the results back from the database. Results are matched to the table by position, so
 * the messages must be appended and listed in the table's order. The other tests cover malformed
 * headers, which run through the same mail world, and the limits for long mails, which call the
 * parsing functions directly.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import iconv from 'iconv-lite'
import { moveMailsToLocalFolder } from '#main/actions/move/localMove.ts'
import { decideAttachmentRows } from '#main/attachments/rows/rowDecision.ts'
import { fetchMailBodiesBatch, fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { closeOnDemandImapClient } from '#main/connections/onDemandConnection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { bodyStateOf, METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { entity, filePart, multipart, textPart, winmail } from '#test/mail/rawMail.ts'
import { storeFolder } from '#test/storedFolder.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { parseWithSimpleParser } from '../parser/parsedMessage.ts'
import { PART_MARK } from '../shared/partMark.ts'
import { contentOf } from './mailContent.ts'
import { filesOf, partsOfStructure } from './partRoles.ts'

// Mails as real programs build them. However a mail came in, a person sees the same text and the same files.

const world = await startMailWorld()
// The world is started once while the module loads and serves more than one test, so it is closed
// after the last of them and not by a test itself.
after(world.close)

/**
 * The test about the picture in the markup declares a local function of the same name, which
 * renders a body instead of building a part.
 */
const html = (text: string) => textPart(text, 'html')
/**
 * The id stands in angle brackets here, while the markup refers to it without them, as in
 * cid:logo@x. Each picture calls itself inline, so that alone does not decide whether it is
 * listed: logo@x is placed by an img and left out of the expected files, lost@x is placed nowhere
 * and expected among them.
 */
const picture = (name: string, cid: string) =>
  entity(
    [
      `Content-Type: image/png; name="${name}"`,
      `Content-ID: <${cid}>`,
      `Content-Disposition: inline; filename="${name}"`,
      'Content-Transfer-Encoding: base64',
    ],
    'QUJD',
  )
/**
 * The body is just the word pdf, since the table compares the names of files and not their
 * content.
 */
const pdf = (name: string) => filePart(name, 'application/pdf', 'pdf')
/**
 * Writes one byte for each character, so \xfc becomes the single byte 0xfc and not the two bytes
 * of UTF-8. Characters above U+00FF would lose their upper bits, so such text goes through iconv
 * or stays a string.
 */
const latin1 = (text: string) => Buffer.from(text, 'latin1')

/** In an encoding that keeps a message of several charsets a text. */
const hebrew = (text: string) =>
  entity(
    ['Content-Type: text/plain; charset=ISO-8859-8', 'Content-Transfer-Encoding: base64'],
    iconv.encode(text, 'iso-8859-8').toString('base64'),
  )

/**
 * Each entry holds the message, the words it should show with blanks collapsed, and the names of
 * its files; without a third element no file is expected. The names must stand in the order in
 * which the query sorts them, not in that of the message: capitals come before small letters, so
 * 'Grüße.eml' precedes 'encoded.eml' although it is the later part. A string is enough for most
 * messages, but one with raw bytes of an older charset has to be a Buffer.
 */
const STRUCTURES: Record<string, [message: string | Buffer, words: string, files?: string[]]> = {
  'plain text alone': [textPart('one'), 'one'],
  'webmail: plain and HTML': [multipart('alternative', [textPart('plain'), html('<b>rich</b>')]), 'rich'],
  'a phone: text, photo, text': [
    multipart('mixed', [
      textPart('before'),
      filePart('IMG_1.jpeg', 'image/jpeg', 'jpg').replace('attachment;', 'inline;'),
      textPart('after'),
    ]),
    'before after',
    ['IMG_1.jpeg'],
  ],
  'a phone: photo, text': [
    multipart('mixed', [filePart('IMG_2.jpeg', 'image/jpeg', 'jpg'), textPart('the caption')]),
    'the caption',
    ['IMG_2.jpeg'],
  ],
  'a desktop program: HTML, PDF, HTML in one of two forms': [
    multipart('alternative', [
      textPart('first second'),
      multipart('mixed', [html('<p>first</p>'), pdf('bill.pdf'), html('<p>second</p>')]),
    ]),
    'first second',
    ['bill.pdf'],
  ],
  'a picture in the text, and a file': [
    multipart('mixed', [
      multipart('related', [
        multipart('alternative', [textPart('logo'), html('our <img src="cid:logo@x"> logo')]),
        picture('logo.png', 'logo@x'),
      ]),
      pdf('offer.pdf'),
    ]),
    'our logo',
    ['offer.pdf'],
  ],
  'a picture that the text does not place': [
    multipart('related', [html('no place'), picture('lost.png', 'lost@x')]),
    'no place',
    ['lost.png'],
  ],
  'a PDF that the text links by its id': [
    multipart('related', [
      html('<a href="cid:doc@x">the plan</a>'),
      entity(['Content-Type: application/pdf; name="plan.pdf"', 'Content-ID: <doc@x>'], 'pdf'),
    ]),
    'the plan',
    ['plan.pdf'],
  ],
  'a mailing list: plain text with an HTML footer': [
    multipart('mixed', [textPart('the post'), html('<i>the footer</i>')]),
    'the post the footer',
  ],
  'a mailing list: HTML with a plain footer': [
    multipart('mixed', [
      multipart('alternative', [textPart('x'), html('<i>the post</i>')]),
      textPart('the footer'),
    ]),
    'the post the footer',
  ],
  'a scanner: no text, one unnamed file': [
    multipart('mixed', [entity(['Content-Type: application/pdf'], 'pdf')]),
    '',
    ['attachment-1.pdf'],
  ],
  'a bare file': [filePart('scan.pdf', 'application/pdf', 'pdf'), '', ['scan.pdf']],
  'a blank HTML form beside the text': [
    multipart('alternative', [textPart('the text'), html('<html><body> &nbsp;<br></body></html>')]),
    'the text',
  ],
  'an empty HTML form beside the text': [
    multipart('alternative', [textPart('the text'), html('')]),
    'the text',
  ],
  'a signed invoice and its signature': [
    multipart('mixed', [
      textPart('see the invoice'),
      filePart('fattura.xml.p7m', 'application/pkcs7-mime', 'p7m'),
      filePart('contract.pdf.p7s', 'application/pkcs7-signature', 'p7s'),
    ]),
    'see the invoice',
    ['contract.pdf.p7s', 'fattura.xml.p7m'],
  ],
  'a forwarded message': [
    multipart('mixed', [
      textPart('look'),
      entity(['Content-Type: message/rfc822'], `Subject: inner\r\n${textPart('not shown')}`),
    ]),
    'look',
    ['inner.eml'],
  ],
  'forwarded messages: in base64, and with a subject in the bytes of an older charset': [
    latin1(
      multipart('mixed', [
        textPart('look'),
        entity(
          ['Content-Type: message/rfc822', 'Content-Transfer-Encoding: base64'],
          Buffer.from('Subject: encoded\r\n\r\nnot shown').toString('base64'),
        ),
        entity(['Content-Type: message/rfc822'], 'Subject: Gr\xfc\xdfe\r\n\r\nnot shown'),
      ]),
    ),
    'look',
    ['Grüße.eml', 'encoded.eml'],
  ],
  'a mailing list: the post is the whole mail': [
    entity(['Content-Type: message/rfc822'], 'Subject: The post\r\n\r\nnot shown'),
    '',
    ['The post.eml'],
  ],
  'an invitation': [
    multipart('alternative', [
      textPart('come'),
      html('come'),
      entity(['Content-Type: text/calendar; method=REQUEST'], 'BEGIN:VCALENDAR\r\nEND:VCALENDAR'),
    ]),
    'come',
    ['invite.ics'],
  ],
  'an invitation that is attached once more': [
    multipart('mixed', [
      multipart('alternative', [
        textPart('come'),
        entity(['Content-Type: text/calendar; method=REQUEST'], 'BEGIN:VCALENDAR\r\nEND:VCALENDAR'),
      ]),
      filePart('invite.ics', 'application/ics', 'BEGIN:VCALENDAR\r\nEND:VCALENDAR'),
    ]),
    'come',
    ['invite.ics'],
  ],
  'a newsletter with a form for some readers': [
    multipart('alternative', [textPart('news'), textPart('amp', 'x-amp-html'), html('news!')]),
    'news!',
  ],
  'nameless tables and cards': [
    multipart('mixed', [
      textPart('data'),
      entity(['Content-Type: text/csv'], 'a,b'),
      entity(['Content-Type: text/vcard'], 'BEGIN:VCARD'),
    ]),
    'data',
    ['attachment-2.csv', 'attachment-3.vcf'],
  ],
  'enriched text alone': [
    entity(['Content-Type: text/enriched'], '<bold>so</bold> <color><param>red</param>rich</color>'),
    'so rich',
  ],
  'an attached text': [
    multipart('mixed', [textPart('body'), filePart('notes.txt', 'text/plain', 'notes')]),
    'body',
    ['notes.txt'],
  ],
  'a file name in the bytes of an older charset': [
    latin1(
      multipart('mixed', [
        textPart('scan'),
        filePart('Gr\xfc\xdfe.pdf', 'application/pdf', 'pdf'),
        filePart('\x1b$B2q5D\x1b(B.pdf', 'application/pdf', 'pdf'),
      ]),
    ),
    'scan',
    ['Grüße.pdf', '会議.pdf'],
  ],
  'file names in the bytes of the text': [
    Buffer.concat([
      latin1(
        'Content-Type: multipart/mixed; boundary=j\r\n\r\n--j\r\nContent-Type: text/plain; charset=Shift_JIS\r\n\r\n',
      ),
      ...['\r\n--j\r\nContent-Type: application/pdf; name="', '.pdf"\r\n\r\npdf\r\n--j--'].flatMap(text => [
        iconv.encode('予定表', 'shift_jis'),
        latin1(text),
      ]),
    ]),
    '予定表',
    ['予定表.pdf'],
  ],
  'file names with blanks and without quotes': [
    multipart('mixed', [
      textPart('bill'),
      entity(['Content-Type: application/pdf; name=my bill.pdf'], 'pdf'),
      entity(['Content-Type: application/pdf; name=12.05.2026 bill.pdf'], 'pdf'),
    ]),
    'bill',
    ['12.05.2026 bill.pdf', 'my bill.pdf'],
  ],
  'an encoded file name in the parameter for plain ones': [
    multipart('mixed', [textPart('bill'), pdf("utf-8''Gr%C3%BC%C3%9Fe.pdf")]),
    'bill',
    ['Grüße.pdf'],
  ],
  'file names as in a web address': [
    multipart('mixed', [textPart('bill'), pdf('Gr%C3%BC%C3%9Fe%20an%20alle.pdf'), pdf('100%20.pdf')]),
    'bill',
    ['100%20.pdf', 'Grüße an alle.pdf'],
  ],
  'a drawing, a picture by an address without quotes, and a forged mark': [
    multipart('related', [
      html(
        'our <img src=cid:logo@x> logo <IMG SRC = "cid:photo@x"><img src="cid:plan@x"><meta name="zvcids" content=" lost@x ">',
      ),
      picture('logo.png', 'logo@x'),
      picture('photo.png', 'photo@x'),
      picture('lost.png', 'lost@x'),
      entity(['Content-Type: image/svg+xml; name="plan.svg"', 'Content-ID: <plan@x>'], '<svg/>'),
    ]),
    'our logo',
    ['lost.png', 'plan.svg'],
  ],
  'a page with pictures by their address': [
    multipart('related', [
      html('our <img src="logo.png"> logo <img src="http://x.example/a?b=1&amp;c=2">'),
      entity(['Content-Type: image/png; name="logo.png"', 'Content-Location: logo.png'], 'png'),
      entity(['Content-Type: image/png', 'Content-Location: http://x.example/a?b=1&c=2'], 'png'),
      entity(['Content-Type: image/png; name="lost.png"', 'Content-Location: lost.png'], 'png'),
    ]),
    'our logo',
    ['lost.png'],
  ],
  'a page with pictures by relative addresses': [
    multipart('related', [
      entity(
        ['Content-Type: text/html', 'Content-Location: http://x.example/news/today.html'],
        'our <img src="img/logo.png"> logo',
      ),
      entity(['Content-Type: image/png', 'Content-Location: http://x.example/news/img/logo.png'], 'png'),
    ]),
    'our logo',
  ],
  'a page with a base, and its pictures by long addresses without quotes': [
    multipart('related', [
      html('<base href="http://x.example/news/"> our <img src=img/logo.png> logo'),
      entity(['Content-Type: image/png', 'Content-Location: http://x.example/news/\r\n img/logo.png'], 'png'),
    ]),
    'our logo',
  ],
  'a script: files among the forms of the text': [
    multipart('alternative', [
      html('your orders'),
      entity(['Content-Type: text/csv; name="orders.csv"'], 'a,b'),
    ]),
    'your orders',
    ['orders.csv'],
  ],
  'no form that the app reads': [
    multipart('alternative', [textPart(''), entity(['Content-Type: text/rtf'], '{\\rtf1 Hello}')]),
    '',
    ['attachment-2.rtf'],
  ],
  'a boundary in sections and an encoded charset': [
    latin1(
      "Content-Type: multipart/mixed; boundary*0=a; boundary*1=b\r\n\r\n--ab\r\nContent-Type: text/plain; charset*=us-ascii''iso-8859-7\r\n\r\n\xca\xe1\xeb\xe7\r\n--ab--",
    ),
    'Καλη',
  ],
  'a signed text of an older program': [
    entity(
      ['Content-Type: application/pgp; format=text; x-action=sign'],
      '-----BEGIN PGP SIGNED MESSAGE-----\r\nHash: SHA1\r\n\r\nold words\r\n-----BEGIN PGP SIGNATURE-----\r\n\r\niQ==\r\n-----END PGP SIGNATURE-----',
    ),
    'old words',
  ],
  'a signed text of an older program, and the page that a list put below it': [
    multipart('mixed', [
      textPart(
        '-----BEGIN PGP SIGNED MESSAGE-----\r\n\r\nold words\r\n-----BEGIN PGP SIGNATURE-----\r\n\r\niQ==\r\n-----END PGP SIGNATURE-----',
      ),
      html('<p>Leave the list</p>'),
    ]),
    'old words Leave the list',
  ],
  'a signed invoice alone': [
    filePart('fattura.xml.p7m', 'application/pkcs7-mime; name="fattura.xml.p7m"', 'p7m'),
    '',
    ['fattura.xml.p7m'],
  ],
  'certificates alone': [
    filePart('smime.p7c', 'application/pkcs7-mime; smime-type=certs-only', 'p7c'),
    '',
    ['smime.p7c'],
  ],
  'Korean and Chinese mail of seven bits': [
    multipart('mixed', [
      entity(['Content-Type: text/plain; charset=iso-2022-kr'], '\x1b$)C\x0e>H3g\x0f'),
      entity(['Content-Type: text/plain; charset=hz-gb-2312'], 'a~~b ~{Dc:C~}'),
    ]),
    '안녕 a~b 你好',
  ],
  'a script: a type turned around, a misspelt encoding': [
    entity(
      ['Content-Type: html/text; charset=utf-8', 'Content-Transfer-Encoding: base-64'],
      Buffer.from('<b>Grüße</b>').toString('base64'),
    ),
    'Grüße',
  ],
  'a script: a made-up type': [entity(['Content-Type: text/utf-8'], 'the text'), 'the text'],
  'a calendar alone': [entity(['Content-Type: text/calendar'], 'BEGIN:VCALENDAR'), '', ['invite.ics']],
  'a gateway that calls every text a file': [
    multipart('alternative', [
      entity(['Content-Type: text/plain', 'Content-Disposition: attachment'], 'plain'),
      entity(['Content-Type: text/html', 'Content-Disposition: attachment'], '<b>rich</b>'),
    ]),
    'rich',
  ],
  'a script: an encoding without a type': [
    entity(['Content-Transfer-Encoding: base64'], Buffer.from('the text').toString('base64')),
    'the text',
  ],
  'a script: a text of no known disposition': [
    multipart('mixed', [
      entity(['Content-Type: text/plain', 'Content-Disposition: null'], 'the text'),
      pdf('bill.pdf'),
    ]),
    'the text',
    ['bill.pdf'],
  ],
  'Japanese of eight bits that says it has seven': [
    Buffer.concat([
      latin1('Content-Type: text/plain; charset=ISO-2022-JP\r\n\r\n'),
      iconv.encode('予定表', 'shift_jis'),
    ]),
    '予定表',
  ],
  'Hebrew as it stands on the screen, and in the order of reading': [
    multipart('mixed', [
      hebrew('(2 קלח) Word 97 ךמסמ םולש'),
      hebrew('> see םכל םולש today, my friend'),
      hebrew('שלום לכם'),
    ]),
    'שלום מסמך Word 97 (חלק 2) see שלום לכם today, my friend שלום לכם',
  ],
  'a report without words for people': [
    multipart('report', [entity(['Content-Type: message/delivery-status'], 'Action: failed')]),
    'Action: failed',
  ],
  'UTF-8 that is called Latin-1': [
    entity(['Content-Type: text/plain; charset=ISO-8859-1'], 'Grüße'),
    'Grüße',
  ],
  'Latin-1 that could pass for UTF-8': [
    latin1('Content-Type: text/plain; charset=iso-8859-1\r\n\r\nCAF\xc9\xae'),
    'CAFÉ®',
  ],
  'no charset, windows-1252': [latin1('Content-Type: text/plain\r\n\r\nGr\xfc\xdfe'), 'Grüße'],
  'no charset, but the HTML names it': [
    latin1(
      'Content-Type: text/html\r\n\r\n<meta http-equiv="Content-Type" content="text/html; charset=iso-8859-2">\xb1',
    ),
    'ą',
  ],
}

/**
 * A row whose is_inline is NULL counts as a file, and pictures marked as inline are left out. The
 * sorting makes the result independent of the order in which a way of arrival inserted the rows.
 * With pluck, all() returns bare names and not row objects, which is the form the expected lists
 * have.
 */
const readFiles = db
  .prepare<[number], string>(
    'SELECT filename FROM attachments WHERE mail_pid = ? AND ifnull(is_inline, 0) = 0 ORDER BY filename',
  )
  .pluck()

/**
 * The search text has no markup, so '<b>rich</b>' is compared as 'rich', and a mail that was
 * stored as HTML can be held against one that was stored as plain text.
 */
const readText = db.prepare<[number], string>('SELECT body_search_text FROM mails WHERE pid = ?').pluck()

/** What each mail shows, by its name. */
function shownOf(pids: number[]) {
  // The result is keyed by the names in the table, so a difference points to the structure that
  // caused it. Surplus pids would go unnoticed, because the loop follows the table.
  return Object.fromEntries(
    Object.keys(STRUCTURES).map((name, index) => {
      // The first pid belongs to the first entry of the table, and so on. The exclamation mark
      // checks nothing at run time: with too few mails the pid is undefined and the lookup fails.
      const pid = pids[index]!
      // Line breaks and runs of blanks become one space, because the ways of arrival may lay out
      // the same words differently. A mail whose text was not fetched gives '' here and so differs
      // from an entry that expects words.
      return [name, [readText.get(pid)!.replace(/\s+/g, ' ').trim(), readFiles.all(pid)]]
    }),
  )
}

/**
 * Brings the table into the shape that shownOf returns: 'plain text alone' becomes ['one', []].
 */
const expected = Object.fromEntries(
  Object.entries(STRUCTURES).map(([name, [, words, files = []]]) => [name, [words, files]]),
)

// The stages build on each other and cannot be reordered freely. Each one first removes the rows
// or the texts of the stage before, since otherwise the old result would pass the next comparison.
test('a mail shows the same text and files by every road', async () => {
  const account = await world.addAccount()
  // One append waits for the other, since the order in the mailbox is what ties a mail to its
  // entry.
  for (const [message] of Object.values(STRUCTURES)) await account.append('INBOX', message)
  const mailboxId = account.mailboxId('INBOX')
  // Read anew at each call, because the stages below delete the rows and store the mails again.
  const pids = () => account.rows('INBOX').map(({ pid }) => pid)
  // Puts the mails back into the state before their bodies were fetched. It has no WHERE, so it
  // also reaches mails that have moved to another folder. The attachment rows stay, so the
  // comparison after the next fetch would also show names that were listed twice.
  const withoutBodies = () =>
    db.prepare(`UPDATE mails SET mail_body = ?, body_search_text = ''`).run(METADATA_BODY_PLACEHOLDER)

  // The metadata must come last: it leaves mails without text, which the fetches behind the loop
  // then have to fill.
  for (const content of ['text parts', 'source', 'metadata'] as const) {
    db.prepare('DELETE FROM mails WHERE mailbox_id = ?').run(mailboxId)
    await storeFolder(account, 'INBOX', content)
    // After the metadata there is no text to compare yet. The last argument tells in a failure
    // which stage it was.
    if (content !== 'metadata') assert.deepEqual(shownOf(pids()), expected, content)
  }
  // The batch runs first and the single fetches go over the same mails again. The comparison
  // follows both, so it shows that together they complete the mails and that the second does not
  // spoil what the first stored.
  await fetchMailBodiesBatch(pids())
  for (const pid of pids()) await fetchMailBodyOnDemand(pid)
  assert.deepEqual(shownOf(pids()), expected, 'the list')
  // Without this the texts of the previous stage would still be there, and the fetch with
  // fullSource would prove nothing.
  withoutBodies()
  for (const pid of pids()) await fetchMailBodyOnDemand(pid, { fullSource: true })
  assert.deepEqual(shownOf(pids()), expected, 'opening')
  await closeOnDemandImapClient(account.id)

  // The sync has to store the mails itself; rows left from the fetches would already satisfy the
  // comparison.
  db.prepare('DELETE FROM mails WHERE mailbox_id = ?').run(mailboxId)
  await account.sync()
  // Kept in a variable because the mails leave the INBOX below, where pids() looks for them. The
  // last comparison uses these same numbers, so it also requires that a mail keeps its pid when it
  // moves.
  const synced = pids()
  assert.deepEqual(shownOf(synced), expected, 'a sync')

  const folder = ensureLocalMailboxPath(['Kept'])
  // Besides stopping the test, this narrows the type, so that path and accountId can be read
  // below.
  assert.ok(folder.ok)
  await moveMailsToLocalFolder(synced, formatMailboxId(folder.path, folder.accountId))
  // Emptied after the move and not before, so the text compared last must come from a fetch out of
  // the new folder.
  withoutBodies()
  for (const pid of synced) await fetchMailBodyOnDemand(pid)
  assert.deepEqual(shownOf(synced), expected, 'Local Folders')
})

// The headers here miss a semicolon or put the type in quotes, or the content lies inside a
// winmail.dat. The expected values show that text, charset and names are found all the same.
test('what the text parts do not tell is read from the whole message', async () => {
  const account = await world.addAccount()
  // Holds a text and a file of its own. Both messages with a winmail.dat carry this same content
  // and differ in the plain text beside it.
  const outlook = winmail({ 4115: Buffer.from('<p>The text</p>') }, [{ name: 'a.txt', content: 'A' }])
  // The order is that of the expected list below. Of the last two, the first has a plain text that
  // differs from the one in winmail.dat by a blank alone, the second adds words of its own and
  // quotes the text behind a '>'.
  const broken = [
    latin1('Content-Type: text/html charset=iso-8859-1\r\n\r\n<p>Gr\xfc\xdfe</p>'),
    entity(['Content-Type: "text/html"'], '<p>In quotes</p>'),
    multipart('mixed', [textPart('bill'), entity(['Content-Type: application/pdf name="bill.pdf"'], 'pdf')]),
    ...['The  text', 'Can you open this? I can not,\r\nsorry.\r\n\r\n> The text'].map(text =>
      multipart('mixed', [textPart(text), filePart('winmail.dat', 'application/ms-tnef', outlook)]),
    ),
  ]
  for (const message of broken) await account.append('INBOX', message)
  await account.sync()
  // Reads the stored body and not the search text, because here the markup and the mark between
  // two parts matter.
  const read = () => account.rows('INBOX').map(row => [row.mail_body, readFiles.all(row.pid)])
  // Waits for the bodies, which may still be missing when sync returns. With no rows at all the
  // condition is true at once, and the comparison below then fails.
  await until(() => account.rows('INBOX').every(row => bodyStateOf(row.mail_body) === 'present'))
  // The plain 'bill' is stored as HTML with a br. 'The  text' appears once, since winmail.dat says
  // the same. The reply keeps its own words, loses the quoted line, and has the text of
  // winmail.dat behind the mark. The winmail.dat itself is not listed, but its a.txt is.
  assert.deepEqual(read(), [
    ['<p>Grüße</p>', []],
    ['<p>In quotes</p>', []],
    ['bill<br>', ['bill.pdf']],
    ['<p>The text</p>', ['a.txt']],
    [`Can you open this? I can not,<br>sorry.<br>${PART_MARK}<p>The text</p>`, ['a.txt']],
  ])
})

// The decision rests on the sizes in the structure alone; no body is given. The first two texts,
// 1,800,000 together, are not listed, while the third, which brings the sum to 2,700,000, is.
test('a text that is cut because the others before it are long can be had as a file', () => {
  const childNodes = ['1', '2', '3'].map(part => ({ part, type: 'text/html', size: 900_000 }))
  const files = filesOf(partsOfStructure({ type: 'multipart/mixed', childNodes }))
  assert.deepEqual(
    files.map(({ id }) => id),
    ['3'],
  )
})

test('a picture in the markup of a long mail does not cut the text behind it', () => {
  // Four characters repeated 400,000 times make 1,600,000 characters of picture data in the
  // markup.
  const picture = `<img src="data:image/png;base64,${'QUJD'.repeat(400_000)}">`
  const html = (body: string) => {
    const root = partsOfStructure({ type: 'text/html', encoding: '8bit', part: '1' })
    // The key of the map has to be the part number given in the structure. If no HTML comes back,
    // the empty string makes the comparisons fail instead of throwing.
    return contentOf(root, new Map([['1', Buffer.from(body)]])).html ?? ''
  }
  // The text behind the picture survives and the markup comes back unchanged, although the picture
  // alone is longer than the words that are cut below.
  assert.equal(html(`<p>Before</p>${picture}<p>After</p>`), `<p>Before</p>${picture}<p>After</p>`)
  // The 12 characters of '<p>Words</p>' repeated 100,000 times make 1,200,000, fewer than the
  // picture has, yet here the text is cut. The picture stays whole in front, the mark of the cut
  // stands inside a closed paragraph, and the last word is gone.
  const long = html(`${picture}${'<p>Words</p>'.repeat(100_000)}<p>End</p>`)
  assert.ok(long.startsWith(picture) && long.endsWith('[…]</p>') && !long.includes('End'))
})

test('of a mail in hundreds of texts, each is shown or listed as a file', async () => {
  // Each text has about 8,800 characters, so the 300 come to more than 2.6 million, too much to be
  // shown whole.
  const texts = Array.from({ length: 300 }, (_, n) => textPart(`Chapter ${n}. ${'And so on. '.repeat(800)}`))
  const { text, structure, attachments } = await parseWithSimpleParser(multipart('mixed', texts))
  const files = new Set(decideAttachmentRows(structure, attachments).map(({ partId }) => partId))
  // The full stop belongs to the search: without it 'Chapter 1' would also be found in 'Chapter
  // 10'.
  const shown = texts.map((_, n) => text!.includes(`Chapter ${n}.`))
  // Makes sure that the limit was really reached. Were each text shown, the next check would pass
  // without looking at the files.
  assert.ok(shown[0] && !shown.at(-1))
  // Part numbers start at 1, so Chapter 0 is part '1'. A text may be both shown and listed, as
  // when it is cut in the middle; what must not happen is that it is neither.
  assert.ok(shown.every((isShown, n) => isShown || files.has(`${n + 1}`)))
})

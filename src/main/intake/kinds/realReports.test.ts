/*
 * Brings one set of made-up mails into the database by one road after another and checks that the
 * kind columns come out equal each time. MAILS groups the raw sources under the kind expected of
 * them, and NAMES, SOURCES and expected are derived from it. The position of a source in SOURCES
 * gives the mail its Message-ID, by which kindsIn finds the row again. Several roads fill the same
 * inbox, so the rows are deleted between them, while the copies on the server serve the next road.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { fetchMailBodiesBatch, fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { regenerationStatus, startNewsletterRegeneration } from '#main/bodies/newsletters/regeneration.ts'
import { closeOnDemandImapClient } from '#main/connections/onDemandConnection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { storeSentCopy } from '#main/folders/singleMailSync.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { entity, multipart, textPart } from '#test/mail/rawMail.ts'
import { storeFolder } from '#test/storedFolder.ts'
import { startMailWorld, type TestAccount, until } from '#test/syncedAccount.ts'

// Reports, receipts, newsletters and mails that only look like one. However a mail came in, it is of the same kind.

const world = await startMailWorld()
after(world.close)

const html = (text: string) => textPart(text, 'html')
/**
 * Has both the link and the phrase that hasUnsubscribeLink asks for, so a mail with this body is a
 * newsletter without any list header, unless it is an answer, a forward or the user's own.
 */
const LEAVE = '<p>News</p><a href="https://x.example/leave">Unsubscribe</a>'

/**
 * No blank line is put before the message, so it has to bring its own Content-Type fields and the
 * blank line behind them. Extra headers go in front of it.
 */
const mail = (from: string, subject: string, message: string, ...headers: string[]) =>
  [`From: ${from}`, `Subject: ${subject}`, ...headers, message].join('\r\n')
const ofServer = (subject: string, message: string, ...headers: string[]) =>
  mail('Mail Delivery System <MAILER-DAEMON@mx.example>', subject, message, ...headers)
const ofBob = (subject: string, message: string, ...headers: string[]) =>
  mail('bob@x.example', subject, message, ...headers)

/** What became of the mail for each recipient, as in "bob failed 5.1.1". */
function report(
  text: string,
  outcomes: string[],
  { type = 'message/delivery-status', headers = [] as string[], base64 = false } = {},
): string {
  // An outcome reads "name action code". The action takes all up to the last space: "bob relayed
  // (to old mailer) 2.1.5" gives bob, "relayed (to old mailer)" and 2.1.5. One that does not fit
  // throws here, as exec then returns null.
  const groups = outcomes.map(outcome => {
    const [, name, action, code] = /^(\w+) (.*) ([\d.]+)$/.exec(outcome)!
    return `Final-Recipient: rfc822;${name}@x.example\r\nAction: ${action}\r\nStatus: ${code}`
  })
  // The blank lines matter: extractDsnFromBody splits there and picks the group that fared worst.
  // With "eve delivered 2.0.0" and "bob failed 5.2.1" it must take code and recipient from the
  // group of bob.
  const fields = ['Reporting-MTA: dns; mx.example', ...groups].join('\r\n\r\n')
  const encoding = `Content-Transfer-Encoding: ${base64 ? 'base64' : '7bit'}`
  // The words for people, the fields for programs and the returned mail, in this order. The words
  // may contradict the fields on purpose, as with "Server 5.1.2 tries again." above a status of
  // 4.4.1.
  return multipart('report; report-type=delivery-status', [
    text.startsWith('<') ? html(text) : textPart(text),
    entity([`Content-Type: ${type}`, encoding, ...headers], base64 ? btoa(fields) : fields),
    entity(['Content-Type: message/rfc822'], `Subject: Hello\r\n${textPart('The mail of the user.')}`),
  ])
}

/**
 * The word lands behind the semicolon, where extractDisposition looks for it. "displayed" is
 * expected to make a receipt, "deleted" an ordinary mail.
 */
const receipt = (disposition: string) =>
  multipart('report; report-type=disposition-notification', [
    textPart('About your message.'),
    entity(
      ['Content-Type: message/disposition-notification'],
      `Original-Message-ID: <sent@x.example>\r\nDisposition: automatic-action/MDN-sent-automatically; ${disposition}`,
    ),
  ])

/**
 * The outer keys are spelled just as kindsIn returns them: bounce type and recipient, the type
 * alone where no recipient is known, and an empty string for ordinary mail. The inner names must
 * be unique over all groups, since the results are keyed by them and a second mail of the same
 * name would hide the first.
 */
const MAILS: Record<string, Record<string, string>> = {
  'hard bob@x.example': {
    'a failure': ofServer('Undelivered Mail', report('10.5.1.2 said: 550 unknown', ['bob failed 5.1.1'])),
    'an HTML failure': mail('postmaster@x.example', 'Hello', report('<p>Sorry</p>', ['bob failed 5.1.10'])),
    'one of two failed': ofServer(
      'Report',
      report('See below.', ['eve delivered 2.0.0', 'bob failed 5.2.1']),
    ),
    'words alone': ofServer(
      'failure notice',
      textPart('<bob@x.example>:\r\nSorry, no such mailbox. (#5.1.1)'),
    ),
    'a log, and the version of a server': ofServer(
      'Mail delivery failed',
      textPart('250 2.1.0 sender OK\r\n550 Unknown user\r\n\r\nReceived: by mx.example (Server 4.94.2)'),
      'X-Failed-Recipients: bob@x.example',
    ),
  },
  'soft bob@x.example': {
    'a delay': ofServer('Delayed Mail', report('Server 5.1.2 tries again.', ['bob delayed 4.4.1'])),
    'one of two is late': ofServer(
      'Report',
      report('See below.', ['eve relayed 2.0.0', 'bob delayed 4.2.1']),
    ),
    'a full mailbox': ofServer('Undelivered Mail', report('Given up.', ['bob failed 4.2.2'])),
  },
  soft: {
    'a warning in words': ofServer('Warning', textPart('Your mail has not yet been delivered. Do nothing.')),
  },
  '': {
    'a success': ofServer('Successful Mail Delivery Report', report('Arrived.', ['bob delivered 2.0.0'])),
    'a relay': mail(
      'postmaster@x.example',
      'Relayed: Hello',
      report('<p>Sent on.</p>', ['bob relayed 2.0.0']),
    ),
    'an expanded list': ofServer('Expanded: Hello', report('', ['team expanded 2.0.0'])),
    'an old receipt of delivery': ofServer(
      'Return receipt',
      report('', ['bob relayed (to old mailer) 2.1.5']),
    ),
    'a success in base64': ofServer('Report', report('', ['bob delivered 2.0.0'], { base64: true })),
    'a success in an attached part': ofServer(
      'Report',
      report('', ['bob delivered 2.0.0'], { headers: ['Content-Disposition: attachment; filename="a.txt"'] }),
    ),
    'a success for an international address': ofServer(
      'Report',
      report('', ['bob delivered 2.0.0'], { type: 'message/global-delivery-status' }),
    ),
    'a success below a note': ofServer(
      'Report',
      multipart('mixed', [report('', ['bob delivered 2.0.0']), textPart('No virus found.')]),
    ),
    'a success in words': ofServer('Report', textPart('Delivered to bob@x.example: 250 2.0.0 OK')),
    'deleted unread': ofBob('Not read: Hello', receipt('deleted')),
    'deleted unread, in words': ofBob('Nicht gelesen: Hello', textPart('Ungelesen gelöscht.')),
    'an absence': ofBob('Automatic reply: Hello', textPart('I am away.'), 'Auto-Submitted: auto-replied'),
    'an answer with such a subject': ofBob('Read: retry on EINTR', textPart('This mends it.')),
    'a forwarded report': ofBob(
      'Fwd: Undelivered Mail',
      multipart('mixed', [entity(['Content-Type: message/rfc822'], report('', ['bob failed 5.1.1']))]),
    ),
    'a new password': mail('noreply@x.example', 'Password', html('<a href="https://x.example/p">Choose</a>')),
    'a reply to a newsletter': ofBob('Re: News', html(`Nice!<blockquote>${LEAVE}</blockquote>`)),
    'a forwarded newsletter': ofBob(
      '=?utf-8?B?V0c6IEdyw7zDn2U=?=',
      html(`<blockquote>${LEAVE}</blockquote>`),
    ),
    'an own reply to a newsletter': mail('ME', 'AW: News', html(`No.<blockquote>${LEAVE}</blockquote>`)),
    'an own mail with such a link': mail('ME', 'My page', html(LEAVE)),
  },
  receipt: {
    'a read receipt': ofBob('Read: Hello', receipt('displayed')),
    'a read receipt in words': ofBob('Read: Hello', textPart('It was read.'), 'Auto-Submitted: auto-replied'),
  },
  newsletter: {
    'a newsletter': mail('a@x.example', 'News', html('News'), 'List-Unsubscribe: <https://x.example/u>'),
    'a newsletter by its link': mail('a@x.example', 'News', html(LEAVE)),
    'a mailing list': ofBob('Re: [team] Hello', textPart('I agree.'), 'List-Id: <team.x.example>'),
  },
}

/**
 * Keys and values are flattened in the same order, so NAMES[i] and SOURCES[i] belong to one mail.
 */
const NAMES = Object.values(MAILS).flatMap(Object.keys)
const SOURCES = Object.values(MAILS).flatMap(Object.values) as string[]
const expected = Object.fromEntries(
  Object.entries(MAILS).flatMap(([kind, mails]) => Object.keys(mails).map(name => [name, kind])),
)

const idOf = (index: number) => `mail${index}@x.example`
/**
 * A string pattern replaces only the first match. In the user's own mails that is the ME of the
 * From line, which turns into the address of the account under test.
 */
const sourcesFor = ({ user }: TestAccount) =>
  SOURCES.map(
    (source, index) => `Message-ID: <${idOf(index)}>\r\nTo: ${user}\r\n${source.replace('ME', user)}`,
  )

function kindsIn(mailboxId: string): Record<string, string> {
  const rows = db.prepare('SELECT * FROM mails WHERE mailbox_id = ?').all(mailboxId) as Record<
    string,
    unknown
  >[]
  // Goes by the names and not by the rows, so a mail that a road lost shows up as "missing"
  // instead of dropping out of the comparison.
  return Object.fromEntries(
    NAMES.map((name, index) => {
      const row = rows.find(({ message_id }) => message_id === idOf(index))
      // A bounce wins over the other marks. Without a recipient the trailing space is trimmed,
      // which leaves "soft" for the warning in words.
      if (row?.is_bounce) return [name, `${row.bounce_type} ${row.original_recipient ?? ''}`.trim()]
      return [
        name,
        row?.is_read_receipt ? 'receipt' : row?.is_newsletter ? 'newsletter' : row ? '' : 'missing',
      ]
    }),
  )
}

test('a mail is of the same kind by every road', async () => {
  const account = await world.addAccount()
  const sources = sourcesFor(account)
  await account.sync()
  const inbox = account.mailboxId('INBOX')
  const clear = () => db.prepare('DELETE FROM mails WHERE mail_account_id = ?').run(account.id)
  // A function, because the rows are stored anew after each clear and the list must be read from
  // those.
  const pids = () => account.rows('INBOX').map(({ pid }) => pid)

  for (const source of sources) await account.append('INBOX', source)
  // The same folder is stored with two kinds of content; the name of the content is also the
  // message of a failed comparison.
  for (const content of ['text parts', 'source'] as const) {
    clear()
    await storeFolder(account, 'INBOX', content)
    assert.deepEqual(kindsIn(inbox), expected, content)
  }
  clear()
  await storeFolder(account, 'INBOX')
  // Here the rows are stored without asking for content, and the bodies follow in one batch; the
  // next road fetches them one by one.
  await fetchMailBodiesBatch(pids())
  assert.deepEqual(kindsIn(inbox), expected, 'the list')
  clear()
  await storeFolder(account, 'INBOX')
  for (const pid of pids()) await fetchMailBodyOnDemand(pid)
  assert.deepEqual(kindsIn(inbox), expected, 'opening')
  await closeOnDemandImapClient(account.id)
  clear()
  await account.sync()
  assert.deepEqual(kindsIn(inbox), expected, 'a sync')
  // No clear comes before this: the search runs over the rows of the sync and must leave their
  // kinds as they are. It goes on after the start, hence the second wait.
  await until(() => startNewsletterRegeneration().started)
  await until(() => !regenerationStatus().isRunning)
  assert.deepEqual(kindsIn(inbox), expected, 'the search for newsletters')

  for (const [index, source] of sources.entries()) {
    // Each copy needs a uid of its own, and IMAP counts these from 1.
    const place = { path: 'Sent', uid: index + 1, uidValidity: 1, receivedAt: new Date() }
    await storeSentCopy(account.id, Buffer.from(source), place)
  }
  assert.deepEqual(kindsIn(account.mailboxId('Sent')), expected, 'a copy of what was sent')

  const folder = ensureLocalMailboxPath(['Old'])
  assert.ok(folder.ok)
  // The user's own mails still name the first account here, so they are recognised only because
  // detectMailKinds asks for the own addresses of all accounts.
  for (const source of sources)
    await importRawMessageToLocalFolder(Buffer.from(source), folder.accountId, folder.path)
  assert.deepEqual(kindsIn(formatMailboxId(folder.path, folder.accountId)), expected, 'an import')

  const other = await world.addAccount()
  await other.sync()
  // Goes live before the mails are appended, so that they arrive as new ones.
  await other.goLive()
  for (const source of sourcesFor(other)) await other.append('INBOX', source)
  const unread = db.prepare('SELECT 1 FROM mails WHERE mailbox_id = ? AND bounce_checked = 0')
  const newInbox = other.mailboxId('INBOX')
  // Both conditions are needed. An empty inbox has no unchecked row either, and a row can be there
  // with bounce_checked still 0, before its kind is known.
  await until(() => other.rows('INBOX').length === sources.length && !unread.get(newInbox))
  assert.deepEqual(kindsIn(newInbox), expected, 'live')
})

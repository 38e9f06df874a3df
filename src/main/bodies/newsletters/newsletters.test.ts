/*
 * Tests newsletters from the arrival of a mail to leaving the list, with test servers for mail,
 * DNS and SMTP in place of mocked answers. All tests share one mail world and one DNS server, and
 * those that need mails add accounts of their own to keep their rows apart. A test composes a mail
 * with issue, may sign it with signed, which also publishes the key, and stores it through
 * subscribe. Detection goes on after a sync, so results are awaited with until. Opening a page and
 * being offline are mocked for a single test.
 */
import assert from 'node:assert/strict'
import { generateKeyPairSync, randomUUID } from 'node:crypto'
import dns from 'node:dns'
import { text } from 'node:stream/consumers'
import { after, mock, test } from 'node:test'
import type { Answer } from 'dns-packet'
import DKIM from 'nodemailer/lib/dkim'
import { createOrUpdate as saveCredentials } from '#main/accounts/saveCredentials.ts'
import { clearDkimDnsCache, ensureDkimDnsCacheTable } from '#main/authenticity/dkim/dkimKeys.ts'
import { NetworkMonitor } from '#main/connections/NetworkMonitor.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { getContactByEmail } from '#main/contacts/store/ContactDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { detectNewsletter } from '#main/intake/kinds/MailKindColumns.ts'
import { newsletterEntryOf, recordNewsletterMail } from '#main/intake/kinds/NewsletterArrival.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { notifications } from '#platform/notifications.ts'
import { opener } from '#platform/opener.ts'
import type { RequestEvent } from '#platform/types.ts'
import { startDnsServer } from '#test/servers/dns.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import {
  findBySenderAndAccount,
  getNewsletter,
  listNewsletters,
  resetDetectionCounters,
  upsertSubscription,
} from './NewsletterDAO.ts'
import { readUnsubscribeHeaders, sanitizeUnsubscribeMailto } from './NewsletterUnsubscribeAuth.ts'
import { resolveUnsubscribeSource } from './NewsletterUnsubscribeSource.ts'
import { newsletterRequests } from './newsletterRequests.ts'
import {
  regenerationStatus,
  resumeNewsletterRegeneration,
  startNewsletterRegeneration,
} from './regeneration.ts'
import { performUnsubscribe } from './unsubscribe.ts'

const world = await startMailWorld()
/**
 * Still empty when the server starts. Later calls of signed push their keys into this same array,
 * so the server has to read it when it is asked.
 */
const published: Answer[] = []
const names = await startDnsServer(published)
// This sets the resolvers for the whole process, so a test that changes them must put them back.
dns.setServers([names.address])
ensureDkimDnsCacheTable()
after(() => Promise.all([world.close(), names.stop()]))
// Set on the mock of the module and not on that of one test, so it lasts for the whole run.
mock.method(notifications, 'create', () => ({ show() {}, on() {} }))

/**
 * The handlers do not read their event, so an empty object will do.
 */
const event = {} as RequestEvent
const requests = newsletterRequests
/**
 * A subdomain of example.org, for which signed signs by default. The sound signature below is
 * therefore aligned without naming exactly the same domain.
 */
const SENDER = 'list@news.example.org'

/**
 * Headers given by a test replace these defaults, From included. The encoded name lets tests see
 * that it is stored decoded, as Café. The default target is a loopback address, which is never
 * opened; tests that expect a page to open pass a public one.
 */
const issue = (headers: Record<string, string> = {}) =>
  testMail({
    headers: {
      From: `=?utf-8?q?Caf=C3=A9?= <${SENDER}>`,
      'List-Unsubscribe': '<https://127.0.0.1/leave>',
      ...headers,
    },
  })

/**
 * Waits for the row of the sender, not until each mail is counted. A test that depends on two
 * counted mails has to wait for them itself.
 */
async function subscribe(...mails: string[]) {
  const account = await world.addAccount()
  const own = (_: string, tag: string) => account.user.replace('@', `${tag}@`)
  for (const mail of mails) await account.append('INBOX', mail.replace(/alice(|\+\w+)@example\.test/, own))
  await account.sync()
  return { account, newsletter: await until(() => findBySenderAndAccount(SENDER, account.id)) }
}

/** Signs with a new key, and publishes that with these flags. */
function signed(
  mail: string,
  {
    domainName = 'example.org',
    hashAlgo = 'sha256',
    covers = 'list-unsubscribe:list-unsubscribe-post',
    bits = 1024,
    flags = 's',
  } = {},
): Promise<string> {
  // Each mail gets a key and a selector of its own, so a record looked up for one case cannot
  // answer for another.
  const keys = generateKeyPairSync('rsa', { modulusLength: bits })
  const keySelector = randomUUID()
  const publicKey = keys.publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  // A string in a TXT record holds at most 255 bytes. The 216 characters of a 1024-bit key fit
  // into one, those of a 2048-bit key would not. DKIM joins the strings without a space, so flags
  // and key read as one record.
  published.push({
    type: 'TXT',
    name: `${keySelector}._domainkey.${domainName}`,
    data: [`t=${flags}; p=`, publicKey],
  })
  const privateKey = keys.privateKey.export({ type: 'pkcs1', format: 'pem' }).toString()
  const signer = new DKIM({
    domainName,
    keySelector,
    privateKey,
    hashAlgo,
    headerFieldNames: `from:${covers}`,
  })
  // The signer returns a stream. Reading it into a string lets a case alter the mail after it was
  // signed.
  return text(signer.sign(mail))
}

test('all who write to a mailing list are one newsletter, which is left as a whole', async () => {
  const account = await world.addAccount()
  // The writers differ only in From. The common List-Id and To make them one list, and the capital
  // in To shows that the listed address is lowercased.
  const post = (writer: string) =>
    issue({
      From: `${writer} <${writer}@a.org>`,
      To: 'Users@lists.org',
      'List-Id': 'Users <users.lists.org>',
    })
  for (const writer of ['Ann', 'Eve']) await account.append('INBOX', post(writer))
  await account.sync()
  const listed = () => requests['newsletters:list'](event, { mailAccountId: account.id })
  // Each writer has a stored row with one mail; the merged entry reaches 2 only when both are
  // recorded.
  const [list] = await until(async () => {
    const found = await listed()
    return found[0]?.email_count === 2 ? found : null
  })
  assert.partialDeepStrictEqual(list, { sender_name: 'users@lists.org', sender_email: 'users@lists.org' })
  // The id belongs to just one of the two stored rows, yet no row is left in the next check, so
  // marking has to reach the other writer as well.
  requests['newsletters:mark-unsubscribed'](event, list!.id)
  assert.deepEqual(listNewsletters({ mailAccountId: account.id, includeUnsubscribed: false }), [])
  // Without the filter the list stays visible, still as one entry.
  assert.equal((await listed()).length, 1)
})

test('each mail is counted once, and a weaker one takes nothing away', async () => {
  // The second mail has neither a display name nor a List-Id nor a target, and must not blank what
  // the first one brought.
  const { account } = await subscribe(
    issue({ 'List-Id': '<a.example.org>' }),
    testMail({ headers: { From: SENDER, Precedence: 'bulk' } }),
  )
  const row = await until(() =>
    listNewsletters({ mailAccountId: account.id }).find(found => found.email_count === 2),
  )
  assert.partialDeepStrictEqual(row, {
    sender_name: 'Café',
    list_id: 'a.example.org',
    detection_confidence: 'high',
    unsubscribe_url: 'https://127.0.0.1/leave',
    recipient_identity: account.user,
  })
  const found = detectNewsletter({ headers: [{ key: 'List-Id', value: 'x' }] }, {})!
  const older = newsletterEntryOf(
    found,
    { from: [{ address: SENDER }], date: 1_000, isSeen: true },
    account,
    [],
  )
  // This mail was counted when it arrived, so recording it again is refused and changes no count.
  assert.equal(recordNewsletterMail(account.rows('INBOX')[0]!.pid, older), false)
  // Moved mails turn up as new ones in Archive. Were they counted again, the total below would
  // exceed 3.
  await (await account.other('INBOX')).messageMove('1:*', 'Archive')
  await account.sync()
  assert.equal(account.rows('Archive').length, 2)

  // This call takes no pid and simply adds one: two mails arrived, and this makes three. Its seen
  // flag gives the single read mail. Its early date moves first_seen_date back, while
  // last_seen_date must not follow.
  upsertSubscription(older)
  assert.partialDeepStrictEqual(getNewsletter(row.id), {
    first_seen_date: 1_000,
    last_seen_date: row.last_seen_date,
    email_count: 3,
    read_count: 1,
  })
})

test('only an aligned, modern signature over the unsubscribe headers verifies a target', async () => {
  const mail = issue({ 'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click' })
  // Pairs a raw mail with the expected verified value. Null means that no target was verified; an
  // object with a null oneClickUrl means that the signature holds but does not cover the one-click
  // header. In the two cases with an inserted field the signed target still counts and the added
  // mailto is ignored. The domain ample.org is a textual ending of example.org, so a comparison
  // without regard to the dot would wrongly accept it.
  const cases = {
    sound: [await signed(mail), { oneClickUrl: 'https://127.0.0.1/leave', mailto: null }],
    'one-click not covered': [
      await signed(mail, { covers: 'list-unsubscribe' }),
      { oneClickUrl: null, mailto: null },
    ],
    unsigned: [mail, null],
    'target changed': [(await signed(mail)).replace('/leave', '/evil'), null],
    'target put between the fields': [
      (await signed(mail)).replace(
        'List-Unsubscribe: ',
        '\vList-Unsubscribe: <mailto:e@vil.test>\r\nList-Unsubscribe: ',
      ),
      { oneClickUrl: 'https://127.0.0.1/leave', mailto: null },
    ],
    'target behind a strange fold': [
      (await signed(mail)).replace(/(List-Unsubscribe: .*\r\n)/, '$1\u00a0<mailto:e@vil.test>:\r\n'),
      { oneClickUrl: 'https://127.0.0.1/leave', mailto: null },
    ],
    'target not covered': [await signed(mail, { covers: 'subject' }), null],
    'other domain': [await signed(mail, { domainName: 'ample.org' }), null],
    'top-level domain': [await signed(mail, { domainName: 'org' }), null],
    'SHA-1': [await signed(mail, { hashAlgo: 'sha1' }), null],
    'short key': [await signed(mail, { bits: 512 }), null],
    'key under test': [await signed(mail, { flags: 'y' }), null],
  } as const
  for (const [name, [source, expected]] of Object.entries(cases)) {
    const { newsletter } = await subscribe(source)
    assert.deepEqual((await resolveUnsubscribeSource(newsletter)).verified, expected, name)
    // With a deadline of 0 no time remains at the first candidate, so the resolver returns before
    // it fetches anything. Even the sound mail then gives 'timeout'.
    assert.equal((await resolveUnsubscribeSource(newsletter, { deadlineMs: 0 })).reason, 'timeout')
  }
})

test('nobody is unsubscribed from another list of the same sender', async () => {
  // Only the mail of list b is signed, so mixing up the lists would show as a verified target for
  // list a.
  const { account, newsletter } = await subscribe(
    await signed(issue({ 'List-Id': '<b.example.org>' })),
    issue({ 'List-Id': 'The list <a.example.org>', 'List-Unsubscribe': '<https://127.0.0.1/a>' }),
  )
  const [ofB, ofA] = await until(() => (account.rows('INBOX').length === 2 ? account.rows('INBOX') : null))
  const sourceFor = (mail = ofA) => resolveUnsubscribeSource(newsletter, { preferredMailPid: mail?.pid })
  // The mail of list a is read first and fixes the List-Id. The signed mail of list b is then
  // skipped, although it alone could be verified.
  assert.partialDeepStrictEqual(await sourceFor(), { verified: null, browserUrl: 'https://127.0.0.1/a' })
  assert.ok((await sourceFor(ofB)).verified)
  const leave = (mail = ofA) =>
    performUnsubscribe(newsletter, { interactive: false, preferredMailPid: mail?.pid })
  // Both run at once for the same newsletter, and neither may get the outcome of the other. The
  // target of b is verified but offers neither one-click nor mailto, hence 'failed'; that of a is
  // unsigned.
  const outcomes = await Promise.all([leave(ofB), leave()])
  assert.deepEqual(
    outcomes.map(outcome => !outcome.success && outcome.reason),
    ['failed', 'unverified'],
  )
  // Now the preferred mail cannot be read, so nobody knows which list was meant. The resolver
  // gives up instead of trying the next mail, and withholds even the stored address, which may
  // belong to the other list.
  account.proxy.onCommand(/FETCH.*HEADER/, { cut: 'before' }, 1)
  assert.partialDeepStrictEqual(await sourceFor(), { verified: null, browserUrl: null })
})

test('a header block with a second target or another sender is refused', () => {
  const target = 'List-Unsubscribe: <https://x.test>'
  // In order: two targets, two From fields, two addresses in one From, and the expected address
  // merely as the display name of another one.
  const blocks = [
    `From: ${SENDER}\n${target}\n${target}`,
    `From: ${SENDER}\nFrom: ${SENDER}\n${target}`,
    `From: ${SENDER}, e@vil.test\n${target}`,
    `From: "<${SENDER}>" <e@vil.test>\n${target}`,
  ]
  for (const block of blocks) assert.equal(readUnsubscribeHeaders(Buffer.from(block), SENDER), null, block)
})

test('a mailto target causes one short mail to one address', () => {
  // The cc is dropped, the field name may have any case, and %2B becomes a plus. The encoded line
  // break turns into one space, so it cannot start another header. Without a body in the link, a
  // default one is used.
  assert.deepEqual(sanitizeUnsubscribeMailto('MAILTO:u%2B1@x.test?cc=e@vil.test&Subject=a%0D%0Ab'), {
    to: 'u+1@x.test',
    subject: 'a b',
    body: 'unsubscribe',
  })
  // A plus has to stay a plus, where form decoding would make it a space, and 313 characters must
  // pass uncut: a changed token would no longer match.
  const signedText = `token:q7+Zk/=${'x'.repeat(300)}`
  assert.equal(sanitizeUnsubscribeMailto(`mailto:u@x.test?subject=${signedText}`)?.subject, signedText)
  // A body of 1,001 characters refuses the whole target; it is not shortened.
  const cutText = `u@x.test?body=${'x'.repeat(1_001)}`
  // Two recipients are refused, as is an address that decodes to one with a percent sign. %E0 is
  // no complete UTF-8 sequence, so decoding it fails, which has to give null and not throw.
  for (const to of ['a@x.test,b@x.test', 'a%25@x.test', '%E0@x.test', '', cutText])
    assert.equal(sanitizeUnsubscribeMailto(`mailto:${to}`), null)
})

test('offline no page opens, and the sender is not blamed', async t => {
  const opened = t.mock.method(opener, 'openExternal', async () => {})
  // A public address, since a loopback one would be blocked anyway and prove nothing about being
  // offline.
  const { account, newsletter } = await subscribe(issue({ 'List-Unsubscribe': '<https://8.8.8.8/leave>' }))
  // Replaced only after subscribe, which still needs its connection, and on the prototype, because
  // isOnline is a getter of the class.
  t.mock.getter(NetworkMonitor.prototype, 'isOnline', () => false)
  const mailPid = account.rows('INBOX')[0]!.pid
  // The reason is 'failed' and not 'unverified', since no signature was judged.
  assert.partialDeepStrictEqual(await requests['newsletters:unsubscribe-from-mail'](event, { mailPid }), {
    reason: 'failed',
  })
  assert.equal(opened.mock.callCount(), 0)
  assert.equal(getNewsletter(newsletter.id)?.is_unsubscribed, false)
})

test('a sender whose key cannot be asked for is not blamed', async t => {
  const { newsletter } = await subscribe(await signed(issue()))
  // Without the cache the key has to be asked for again, and the next line points to a port where
  // no DNS server of the test listens. The verdict is then 'unknown', which does not count as
  // judged, so the outcome is 'failed' and not 'unverified'.
  clearDkimDnsCache()
  dns.setServers(['127.0.0.1:9'])
  t.after(() => dns.setServers([names.address]))
  const [outcome] = await requests['newsletters:unsubscribe-batch'](event, [newsletter.id])
  assert.partialDeepStrictEqual(outcome, { success: false, reason: 'failed' })
})

test('a newsletter without a way to unsubscribe says so, and not that it may work later', async () => {
  // The only candidate has no List-Unsubscribe header. One mail without a target out of one
  // candidate gives 'no_target', which reaches the user as 'not_found'.
  const { newsletter } = await subscribe(testMail({ headers: { From: SENDER, Precedence: 'bulk' } }))
  assert.partialDeepStrictEqual(await requests['newsletters:unsubscribe'](event, newsletter.id), {
    reason: 'not_found',
  })
})

test('an unverified target gets no request: only a click may show it, and never a private one', async t => {
  const opened = t.mock.method(opener, 'openExternal', async (_url: string) => {})
  // The default target is a loopback address, so even a click opens nothing.
  const local = await subscribe(issue())
  assert.partialDeepStrictEqual(await requests['newsletters:unsubscribe'](event, local.newsletter.id), {
    reason: 'blocked_target',
  })

  const { account, newsletter } = await subscribe(issue({ 'List-Unsubscribe': '<https://8.8.8.8/leave>' }))
  // The batch is not interactive, so the unverified page stays closed. The unknown id 9_999 still
  // gets an outcome, in its place.
  const outcomes = await requests['newsletters:unsubscribe-batch'](event, [newsletter.id, 9_999])
  assert.deepEqual(
    outcomes.map(outcome => !outcome.success && outcome.reason),
    ['unverified', 'not_found'],
  )
  assert.equal(opened.mock.callCount(), 0)

  // The same newsletter again, this time by a click in its mail: now the page may open.
  const mailPid = account.rows('INBOX')[0]!.pid
  assert.deepEqual(await requests['newsletters:unsubscribe-from-mail'](event, { mailPid }), {
    success: true,
    method: 'browser',
  })
  assert.deepEqual(
    opened.mock.calls.map(call => call.arguments[0]),
    ['https://8.8.8.8/leave'],
  )
  // Showing the page is enough to mark the row.
  assert.equal(getNewsletter(newsletter.id)?.is_unsubscribed, true)
})

test('when the one-click target is refused, the verified address gets one mail', async t => {
  const token = `leave:q7+${'x'.repeat(300)}`
  // Signed with both targets. The loopback URL is refused, which leaves the mailto; its bcc must
  // not become a recipient.
  const { account, newsletter } = await subscribe(
    await signed(
      issue({
        To: 'alice+shop@example.test',
        'List-Unsubscribe': `<https://127.0.0.1/leave>, <mailto:leave@example.org?bcc=e@vil.test&subject=${token}>`,
        'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click',
      }),
    ),
  )
  const smtp = await startSmtpServer({ users: { [account.user]: 'secret' }, withoutTls: true })
  t.after(smtp.stop)
  // The stored credentials come first, so only the outgoing server changes and the account can
  // still sync.
  saveCredentials({
    ...getStoredCredentialsForMailAccount(account.id)!,
    outgoing_server: smtp.host,
    outgoing_port: smtp.port,
    outgoing_secure: false,
    outgoing_starttls: false,
    outgoing_username: account.user,
    outgoing_password: 'secret',
  })
  // Two calls at the same time both report success, but the server must receive a single mail.
  const outcomes = await Promise.all([1, 2].map(() => performUnsubscribe(newsletter, { interactive: false })))
  assert.deepEqual(outcomes, Array(2).fill({ success: true, method: 'mailto' }))
  assert.deepEqual(
    smtp.received.map(({ to }) => to),
    [['leave@example.org']],
  )
  const sent = String(smtp.received[0]?.raw)
  assert.match(sent, /^Auto-Submitted: auto-generated/m)
  // The whitespace may include a line fold after the field name, but the token itself has to
  // arrive in one piece.
  assert.equal(/^Subject:\s+(.*)\r/m.exec(sent)?.[1], token)
  const tagged = account.user.replace('@', '+shop@')
  // The first mail went out from the tagged address that the newsletter was sent to. Once the
  // server refuses that sender, the next attempt has to fall back to the plain address of the
  // account.
  smtp.refuse('sender', 550, 'Not your address', tagged)
  assert.ok((await performUnsubscribe(newsletter, { interactive: false })).success)
  assert.deepEqual(
    smtp.received.map(({ from }) => from),
    [tagged, account.user],
  )

  const shop = issue({ 'List-Unsubscribe': '<mailto:orders@example.org?subject=unsubscribe>' })
  await account.append('INBOX', await signed(shop))
  await account.sync()
  // The mail appended last has the highest pid. Preferring it makes its mailto count instead of
  // that of the first mail.
  const preferredMailPid = Math.max(...account.rows('INBOX').map(({ pid }) => pid))
  assert.ok((await performUnsubscribe(newsletter, { interactive: false, preferredMailPid })).success)
  // Two mails were sent before and this is the third. Contacts are synced only when all three lie
  // in Sent, as the missing leave address would otherwise prove nothing.
  await until(() => account.rows('Sent').length > 2)
  await syncContacts()
  const known = ['leave@example.org', 'orders@example.org'].filter(address => getContactByEmail(address))
  assert.deepEqual(known, ['orders@example.org'])
})

test('who has taken a newsletter off the list can still leave it from one of its mails', async t => {
  t.mock.method(opener, 'openExternal', async (_url: string) => {})
  const { account, newsletter } = await subscribe(issue({ 'List-Unsubscribe': '<https://8.8.8.8/leave>' }))
  const mailPid = account.rows('INBOX')[0]!.pid
  // Deletes the row but not the mail, whose stored envelope is then all there is to rebuild the
  // row from.
  await requests['newsletters:delete'](event, newsletter.id)
  const leave = () => requests['newsletters:unsubscribe-from-mail'](event, { mailPid })
  assert.deepEqual(await leave(), { success: true, method: 'browser' })
  // Name and recipient are back although the row was made anew, and the unsubscribing is noted on
  // the new row.
  assert.partialDeepStrictEqual(findBySenderAndAccount(SENDER, account.id), {
    is_unsubscribed: true,
    sender_name: 'Café',
    recipient_identity: account.user,
  })
})

test('a regeneration leaves a mail its mark that it does not find, as one that is being moved', async () => {
  const { account, newsletter } = await subscribe(issue())
  // Changes the folder only in the database. The server still has the mail in INBOX, so the
  // regeneration looks in Archive and does not find it.
  db.prepare('UPDATE mails SET mailbox_id = ? WHERE mail_account_id = ?').run(
    `${account.id}-Archive`,
    account.id,
  )
  await until(() => startNewsletterRegeneration().started)
  await until(() => !regenerationStatus().isRunning)
  const listed = await requests['newsletters:list'](event, { mailAccountId: account.id })
  // The listed count includes only mails marked as newsletters, so 1 shows that the mark survived.
  assert.deepEqual(
    listed.map(({ id, email_count }) => [id, email_count]),
    [[newsletter.id, 1]],
  )
})

test('a regeneration counts again, and prunes only after it read everything', async () => {
  const { account, newsletter } = await subscribe(issue(), issue())
  // Writes rows that no mail stands behind, which makes them candidates for pruning.
  const addRow = (sender: string, isUnsubscribed: number) =>
    db
      .prepare(
        'INSERT INTO newsletters (sender_email, mail_account_id, is_unsubscribed, created_at, updated_at) VALUES (?, ?, ?, 0, 0)',
      )
      .run(sender, account.id, isUnsubscribed)
  addRow('gone@x.test', 0)
  addRow('left@x.test', 1)
  async function regenerate() {
    await until(() => startNewsletterRegeneration().started)
    // A second start during a run is refused, so two runs cannot count the same mails.
    assert.deepEqual(startNewsletterRegeneration(), { started: false, reason: 'already-running' })
    await until(() => !regenerationStatus().isRunning)
    return listNewsletters({ mailAccountId: account.id })
      .map(row => row.sender_email)
      .sort()
  }

  account.proxy.onCommand(/FETCH.*HEADER/, { cut: 'before' }, 1)
  assert.deepEqual(await regenerate(), ['gone@x.test', 'left@x.test', SENDER])
  assert.equal(regenerationStatus().errors.length, 1)
  // The failed run can be resumed, and the count is then complete.
  resumeNewsletterRegeneration()
  await until(() => !regenerationStatus().isRunning)
  assert.equal(getNewsletter(newsletter.id)?.email_count, 2)
  // A copy in a second folder is the same message, so the count has to remain 2.
  await (await account.other('INBOX')).messageCopy('2', 'Archive')
  await account.sync()
  assert.equal(account.rows('Archive').length, 1)
  // This run read everything, so the sender without mails goes. The unsubscribed one stays, or it
  // would be forgotten that the user had left it.
  assert.deepEqual(await regenerate(), ['left@x.test', SENDER])
  assert.equal(getNewsletter(newsletter.id)?.email_count, 2)

  // What the end of the app in the middle leaves behind.
  await until(() => startNewsletterRegeneration().started)
  // Read while the run is on, because a finished run leaves nothing to resume, as the next lines
  // check.
  const notes = db.prepare("SELECT * FROM tag_keyword_meta WHERE key LIKE 'newsletter%'").all()
  await until(() => !regenerationStatus().isRunning)
  resumeNewsletterRegeneration()
  assert.equal(regenerationStatus().isRunning, false)
  // Puts the note back and clears the counters, the state of a run that ended early. Resuming has
  // to count from there to 2, neither staying at 0 nor adding to old counts.
  db.prepare('INSERT INTO tag_keyword_meta (key, value) VALUES (@key, @value)').run(notes[0])
  await resetDetectionCounters(account.id)
  resumeNewsletterRegeneration()
  await until(() => !regenerationStatus().isRunning)
  assert.equal(getNewsletter(newsletter.id)?.email_count, 2)

  // The first mail, not the one copied to Archive: that one would still count through its copy. So
  // one mail is present while two have arrived.
  const { pid } = account.rows('INBOX')[0]!
  db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(`${account.id}-Trash`, pid)
  const listed = await requests['newsletters:list'](event, { mailAccountId: account.id })
  const { email_count, arrived_count } = listed.find(row => row.id === newsletter.id)!
  assert.deepEqual([email_count, arrived_count], [1, 2])
})

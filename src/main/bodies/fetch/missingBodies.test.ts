/*
 * Runs the body fetches against a test mail server, with a proxy in between that logs commands and
 * can cut the line. Tests usually sync real mails, set their rows back to the state without a
 * body, and then fetch singly or as a batch. They check the stored rows as well as which commands
 * went out, since much of the contract is about what must not be downloaded.
 */
import assert from 'node:assert/strict'
import { readFile, writeFile } from 'node:fs/promises'
import { after, test } from 'node:test'
import { readRowsOfMail } from '#main/attachments/reading/readRows.ts'
import { hasCachedCopy } from '#main/attachments/stores/AttachmentCache.ts'
import { closeOnDemandImapClient } from '#main/connections/onDemandConnection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { bodyStateOf, METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { resolveRawPath } from '#main/localCopy/mails/LocalMailFiles.ts'
import { linkRawToPid, localMailStoreDir, storeRawMessage } from '#main/localCopy/mails/LocalMailStore.ts'
import { TEXTLESS_MAIL_BODY } from '#main/mime/TextlessMailBody.ts'
import { filePart, mimeMail, type TestPart } from '#test/mail/mimeMail.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { fetchMailBodiesBatch, fetchMailBodyOnDemand } from './missingBodies.ts'
import { readBodyRows } from './storedBody.ts'

const world = await startMailWorld()
after(async () => {
  // The on-demand connections outlive the fetches that opened them, so they are closed before the
  // world they lead to.
  await Promise.all(findAll().map(({ id }) => closeOnDemandImapClient(id)))
  await world.close()
})

const MIB = 2 ** 20
const html = (content: string): TestPart => ({ type: 'text/html', content })

/** Mails as a sync leaves them that stored their metadata only. */
async function withoutBodies(...mails: string[]) {
  const account = await world.addAccount()
  for (const mail of mails) await account.append('INBOX', mail)
  await account.sync()
  // The sync stores bodies too. Without this wait, one that arrived late would overwrite the
  // placeholder set below.
  await until(() => account.rows('INBOX').every(row => bodyStateOf(row.mail_body) === 'present'))
  const pids = account.rows('INBOX').map(row => row.pid) as [number, number, ...number[]]
  for (const pid of pids)
    set(pid, `mail_body = '${METADATA_BODY_PLACEHOLDER}', mail_preview = '', body_search_text = ''`)
  // Forgets the commands of the sync, so that `sourceFetches` counts only what the test itself
  // causes.
  account.proxy.commands.length = 0
  // Empty brackets ask for the whole source; a fetch of one part names its section inside them and
  // is not counted.
  const sourceFetches = () => account.proxy.commands.filter(line => line.includes('BODY.PEEK[]')).length
  return { account, pids, sourceFetches }
}

/**
 * The assignments go into the statement as they are, so text values need their own SQL quotes.
 */
const set = (pid: number, assignments: string) =>
  db.exec(`UPDATE mails SET ${assignments} WHERE pid = ${pid}`)
const stateOf = (pid: number) => readBodyRows([pid])[0]?.state

test('an opened mail is fetched once, stays unread and becomes searchable', async () => {
  const { account, pids, sourceFetches } = await withoutBodies(
    testMail({ body: 'a <rare> word' }),
    testMail(),
  )
  // Taken before the first fetch, as the baseline for showing that all fetches together need at
  // most one more login.
  const logins = (await world.server()).logins(account.user)
  const [mail, same] = await Promise.all([
    fetchMailBodyOnDemand(pids[0]),
    fetchMailBodyOnDemand(pids[0]),
    fetchMailBodyOnDemand(pids[1]),
  ])
  // Strict `equal` compares identity: two simultaneous calls for one mail must share a single
  // result object.
  assert.equal(mail, same)
  assert.match(mail!.mail_body!, /^a &lt;rare&gt; word/)
  assert.equal(mail!.mail_preview, 'a <rare> word')
  assert.equal(
    db.prepare('SELECT body_search_text FROM mails WHERE pid = ?').pluck().get(pids[0]),
    'a <rare> word',
  )

  await fetchMailBodyOnDemand(pids[0], { fullSource: true })
  // One for each mail: neither the doubled call nor the later `fullSource` on a stored body
  // downloads again.
  assert.equal(sourceFetches(), 2)
  assert.ok((await world.server()).logins(account.user) <= logins + 1)
  assert.ok((await account.onServer('INBOX')).every(({ flags }) => !flags.has('\\Seen')))
})

test('a mail that came after the last one was opened is fetched on the same connection', async () => {
  const { account, pids } = await withoutBodies(testMail(), testMail())
  await fetchMailBodyOnDemand(pids[0])
  // Each way of fetching gets a mail of its own that arrived after the connection had already
  // opened the folder.
  for (const fetch of [fetchMailBodyOnDemand, (pid: number) => fetchMailBodiesBatch([pid])]) {
    await account.append('INBOX', testMail())
    await account.sync()
    await until(() => bodyStateOf(account.rows('INBOX').at(-1)!.mail_body) === 'present')
    const { pid } = account.rows('INBOX').at(-1)!
    set(pid, `mail_body = '${METADATA_BODY_PLACEHOLDER}'`)
    await fetch(pid)
    assert.equal(stateOf(pid), 'present')
  }
})

test('a lost line leaves the row as it was, and the body comes when the line is back', async () => {
  const { account, pids } = await withoutBodies(testMail(), testMail())
  // The first mail keeps its small size and the second counts as huge, so both the source route
  // and the parts route meet the broken line.
  set(pids[1], `size = ${60 * MIB}`)
  // The cut repeats without end, so a retry on a new connection cannot succeed either.
  account.proxy.onCommand(/FETCH/, { cut: 'before' }, Number.POSITIVE_INFINITY)
  for (const pid of pids) assert.equal(await fetchMailBodyOnDemand(pid), null)
  assert.deepEqual(pids.map(stateOf), ['pending', 'pending'])
  account.proxy.clear()
  for (const pid of pids) await fetchMailBodyOnDemand(pid)
  assert.deepEqual(pids.map(stateOf), ['present', 'present'])
})

test('a huge mail gives its text, and its whole source only when the user asks', async () => {
  const file = filePart('a.bin', 'x')
  const { pids, sourceFetches } = await withoutBodies(mimeMail([html('<p>Hi</p>'), file]), mimeMail([file]))
  // Only the size in the row changes; the mails on the server stay tiny. The limit is therefore
  // judged by the stored size.
  for (const pid of pids) set(pid, `size = ${60 * MIB}`)
  assert.equal((await fetchMailBodyOnDemand(pids[0]))?.mail_body, '<p>Hi</p>')
  // This mail consists of a file alone, so there is no text part to take instead of the source.
  assert.equal((await fetchMailBodyOnDemand(pids[1]))?.bodyState, 'too-large')
  assert.equal(sourceFetches(), 0)
  assert.equal((await fetchMailBodyOnDemand(pids[1], { fullSource: true }))?.mail_body, TEXTLESS_MAIL_BODY)
})

test('the body of another mail under the same UID is never written', async () => {
  const { pids } = await withoutBodies(testMail(), testMail())
  // Each row contradicts the server in one way: the first by its Message-ID, the second by its
  // UIDVALIDITY. Either must be enough to refuse the body, in the batch and in the single fetch.
  set(pids[0], `message_id = 'another@example.org'`)
  set(pids[1], 'uid_validity = 1')
  await fetchMailBodiesBatch(pids)
  for (const pid of pids) assert.equal(await fetchMailBodyOnDemand(pid), null)
  assert.deepEqual(pids.map(stateOf), ['pending', 'pending'])
})

test('a batch takes only text parts and pictures, and hands mails without text to the single fetch', async () => {
  const logo = { type: 'image/png', content: 'png', headers: ['Content-ID: <logo>'] }
  // The second mail holds the Shift_JIS bytes of 日本, which come out right only if the charset from
  // the structure is applied to the fetched part.
  const { account, pids, sourceFetches } = await withoutBodies(
    mimeMail([html('<img src="cid:logo">Hi'), logo, filePart('a.bin', 'x')]),
    mimeMail([{ type: 'text/plain; charset=shift_jis', content: Buffer.from('93fa967b', 'hex') }]),
    mimeMail([filePart('a.bin', 'x')]),
  )
  // The repeated pid must give one record and the unknown one none, hence two previews below.
  const mails = await fetchMailBodiesBatch([pids[0], pids[1], pids[1], 99_999], pids[1])
  assert.deepEqual(mails.map(mail => mail.mail_preview).sort(), ['Hi', '日本'])
  assert.equal(sourceFetches(), 0)
  // Both files have rows, but only the picture that the HTML shows was downloaded.
  assert.deepEqual(
    readRowsOfMail(pids[0]).map(({ id }) => hasCachedCopy(id)),
    [true, false],
  )

  await fetchMailBodiesBatch(pids)
  // The batch may resolve before the single fetch it handed this mail to is done, so the state is
  // waited for.
  await until(() => stateOf(pids[2]!) === 'present')
  assert.equal(account.rows('INBOX')[2]?.mail_body, TEXTLESS_MAIL_BODY)
})

test('a body brings its files, its references and its kind, whichever way it is fetched', async () => {
  const headers = {
    References: '<a@x> <b@x>',
    'List-Id': '<news.example.org>',
    'List-Unsubscribe': '<mailto:off@example.org>',
    'Disposition-Notification-To': 'me@example.org',
  }
  const { pids } = await withoutBodies(
    ...[1, 2].map(() => mimeMail([html('news, unsubscribe'), filePart('a.bin', 'x')], headers)),
  )
  for (const pid of pids) {
    // The sync has already filled these columns and the attachment rows. Clearing them proves that
    // the body fetch writes them itself.
    set(pid, `mail_references = '[]', is_newsletter = 0, mdn_requested = NULL`)
    db.exec(`DELETE FROM attachments WHERE mail_pid = ${pid}`)
  }
  await fetchMailBodiesBatch([pids[0]])
  await fetchMailBodyOnDemand(pids[1], { fullSource: true })
  const facts = db.prepare(
    'SELECT mail_references, is_newsletter, mdn_requested, amount_attachments FROM mails WHERE pid = ?',
  )
  for (const pid of pids) assert.deepEqual(facts.raw().get(pid), ['["a@x","b@x"]', 1, 'me@example.org', 1])
})

test('a body that arrived while a batch was under way stays', async () => {
  const { account, pids } = await withoutBodies(testMail())
  const batch = fetchMailBodiesBatch(pids)
  // Runs while the batch is still waiting, because `batch` is not awaited until afterwards.
  set(pids[0], `mail_body = 'newer'`)
  await batch
  assert.equal(account.rows('INBOX')[0]?.mail_body, 'newer')
})

test('a mail of Local Folders whose message was not kept is marked as unavailable', async () => {
  const { account, pids, sourceFetches } = await withoutBodies(testMail())
  db.prepare(`UPDATE mail_accounts SET account_type = 'local' WHERE id = ?`).run(account.id)
  await fetchMailBodyOnDemand(pids[0])
  // No file was ever linked to this mail, so the state is final, and the server is not asked for
  // the source.
  assert.deepEqual([stateOf(pids[0]), sourceFetches()], ['unavailable', 0])
})

test('a mail of Local Folders whose file does not read now is read as soon as it does', async () => {
  const { account, pids } = await withoutBodies(testMail())
  db.prepare(`UPDATE mail_accounts SET account_type = 'local' WHERE id = ?`).run(account.id)
  const stored = await storeRawMessage(Buffer.from(testMail({ body: 'kept' })))
  linkRawToPid(pids[0], stored)
  const path = resolveRawPath(localMailStoreDir(), stored.file)
  const whole = await readFile(path)
  // Cuts the stored file short. Unlike a file that was never kept, this must leave the mail
  // pending, so that a later fetch tries again.
  await writeFile(path, whole.subarray(0, 50))
  assert.deepEqual([await fetchMailBodyOnDemand(pids[0]), stateOf(pids[0])], [null, 'pending'])
  await writeFile(path, whole)
  assert.match((await fetchMailBodyOnDemand(pids[0]))!.mail_body!, /kept/)
})

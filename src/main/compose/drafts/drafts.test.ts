/*
 * Takes drafts through saving, upload, replacement, change of account, restore, sending and
 * deletion, and compares what lies on the mail server with the rows of the local database. A test
 * usually writes with writeNewDraft or writeDraftUpdate, waits until the background upload has
 * ended, and then reads both sides. Between the app and the server stands the account's proxy,
 * which records commands and can delay, refuse, edit or cut them. The world, the database and the
 * upload state are shared by the whole file, so tests add accounts of their own, and an upload
 * that one still owes can show in the totals of a later one.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { deleteMails } from '#main/actions/delete/deleteMails.ts'
import { removeMailAccountInSteps } from '#main/app/AccountRemoval.ts'
import { readAttachmentBytes } from '#main/attachments/reading/attachmentBytes.ts'
import { getDraftAttachmentsForPrefill } from '#main/attachments/rows/DraftAttachmentsDAO.ts'
import { draftAttachmentsRoot, readStoredFile } from '#main/attachments/stores/OutgoingStores.ts'
import { holdRestoredQueues } from '#main/backup/full/heldQueues.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { pruneDeletedAccounts } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { runCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { cryptoRequests } from '#main/decryption/cryptoRequests.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { enqueueBodyUpdate, flushBodyUpdateQueue } from '#main/intake/hydration/bodyUpdateQueue.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { itemOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { getMailsForPidsFull } from '#main/localCopy/mails/mailsByPid.ts'
import { failAction, readActions } from '#main/localCopy/queue/queueRows.ts'
import { shutdownPool } from '#main/mime/parser/nativeParserPool.ts'
import { setAccountAutocryptPreferEncrypt } from '#main/openpgp/autocrypt/AutocryptPeerDAO.ts'
import { generateKey } from '#main/openpgp/keys/keyImport.ts'
import { unfinishedWorkOf } from '#main/owed/removals.ts'
import { discardAction } from '#main/queue/endings/retryAndDiscard.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { clearDecryptedContent } from '#main/security/DecryptedContentCache.ts'
import { clearAwayDelivered } from '#main/sending/outbox/deliveredMail.ts'
import { addToOutbox } from '#main/sending/outbox/OutboxDAO.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import { sendMailOrQueue } from '#main/sending/sendMailOrQueue.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { mailFrom, NOBODY, opened, rowOf, textPart } from '#test/mail/cryptoMail.ts'
import { filePart, mimeMail } from '#test/mail/mimeMail.ts'
import { ask, moveTo, selection } from '#test/mailWorldActions.ts'
import { addSendingAccount, PICTURE, readWithPython, sourcesOnServer, userFile } from '#test/sending.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { createPki } from '#test/smimePki.ts'
import {
  type AccountOptions,
  assertSameAsServer,
  startMailWorld,
  type TestAccount,
  testMail,
  until,
} from '#test/syncedAccount.ts'
import type { DraftSavePayload } from '../channels.ts'
import { draftOwesServer, forgetAllDraftDebt, SAVED_DEBT_KEY } from '../upload/DraftUploadDebt.ts'
import { retryAllDrafts } from '../upload/draftRetry.ts'
import { loadOwedDraftUploads } from '../upload/owedDrafts.ts'
import { flushDraftUploadOnClose } from '../upload/uploadGate.ts'
import { isUploadOnItsWay, isUploadRunning, uploadsEnded } from '../upload/uploadState.ts'
import { claimDraftWindow, trackComposeWindow } from '../windows/DraftWindowRegistry.ts'
import { prepareDraftForEditing } from '../windows/editDraftGate.ts'
import { deleteDraftEverywhere } from './deleteDraft.ts'
import { writeDraftUpdate, writeNewDraft } from './saveDraft.ts'

/**
 * One world serves the tests of the whole file. Toasts that it has recorded therefore add up
 * across tests, which is why later checks filter them by a file name or wording, or look at the
 * last one.
 */
const world = await startMailWorld({ encrypted: true })
after(world.close)

/**
 * Lets one timer turn pass, so that work which a save has only scheduled can begin. It does not
 * wait for that work to end.
 */
const handedOver = () => new Promise(resolve => setTimeout(resolve))
/**
 * The timer turn comes first because a save returns before its upload has run: a check in the same
 * turn could take an upload that has not begun for one that is over.
 */
const idle = (pid: number) => handedOver().then(() => until(() => !isUploadOnItsWay(pid)))
/**
 * Reads the raw mails, so it shows what the server holds and not what the app believes. The result
 * has one entry for each mail, in the order of the sources, and undefined for a mail without a
 * subject line.
 */
const subjectsOnServer = async (account: TestAccount) =>
  (await sourcesOnServer(account, 'Drafts')).map(raw => /^Subject: (.*)/m.exec(raw.toString())?.[1])
/**
 * Counts attempts, not successes: an APPEND that the server refuses is recorded too. The test of
 * the draft that is too large relies on this when it expects three, one of them refused.
 */
const appends = (account: TestAccount) => account.proxy.commands.filter(line => / APPEND /.test(line)).length

/**
 * Gives a test a draft that has already had its first chance to go up. The account is synced
 * before the draft is written, because an upload waits while the folders of the account are
 * unknown. With forceAppend the upload does not wait for the window to close.
 */
async function startDraft(fields: Partial<DraftSavePayload> = {}, options?: AccountOptions) {
  const account = await world.addAccount(options)
  await account.sync()
  const payload = { mail_account_id: account.id, subject: 'First', forceAppend: true, ...fields }
  const first = writeNewDraft(payload, null)
  const pid = first.pid!
  await idle(pid)
  // Changes are laid over the first payload, not over the last save. After save({ subject:
  // 'Second' }), a call with only a mail_body writes the subject 'First' again, so a test must
  // repeat each field that should stay changed.
  const save = (changes: Partial<DraftSavePayload>) => writeDraftUpdate({ ...payload, ...changes, pid }, null)
  return { account, pid, first, save }
}

/**
 * Runs the queue until the account has no pending action left. The backoff is cleared in each
 * round, since a failure that the test has provoked would otherwise make the next attempt wait.
 */
async function drainQueue(account: TestAccount): Promise<void> {
  await until(async () => {
    BackoffManager.clearBackoff(account.id)
    await processQueue()
    return !db.prepare('SELECT 1 FROM pending_actions WHERE mail_account_id = ?').get(account.id)
  })
}

// The server has First and then a foreign mail when Second replaces First. Third and Fourth go up
// after the proxy has also taken away the UID in the answer, so the new copy must be found without
// its UID and without its Message-ID.
test('on a server that writes Message-IDs of its own a draft keeps its row, and each copy replaces the one before', async () => {
  const { account, pid, save } = await startDraft()
  db.prepare('UPDATE mails SET date = date - 60000 WHERE pid = ?').run(pid)
  // Replaces the part before the @ in the Message-IDs that the server reports. With no count
  // given, the rule stays in force for the rest of the test.
  account.proxy.onAnswer(/ENVELOPE/, { edit: line => line.replace(/<[^<>]+@/, '<own@') })
  await account.append('Drafts', testMail())
  await account.sync()
  assert.equal(save({ subject: 'Second' }).ok, true)
  await idle(pid)
  account.proxy.onAnswer(/APPENDUID/, { edit: line => line.replace(/\[APPENDUID [^\]]*\] /, '') })
  // The real server still stores the Message-ID as it was sent, so a search for it would succeed.
  // Changing the search as well makes it find nothing, as on a server that has written its own.
  account.proxy.onCommand(/SEARCH .*MESSAGE-ID/i, { edit: line => line.replace(/<[^<>]+@/, '<own@') })
  for (const subject of ['Third', 'Fourth']) {
    save({ subject })
    await idle(pid)
  }
  await account.sync()
  // The foreign mail was appended before Second and so comes first; slice(1) leaves it out. What
  // remains must be Fourth alone, and the two rows below are the foreign mail and the draft.
  assert.deepEqual((await subjectsOnServer(account)).slice(1), ['Fourth'])
  assert.equal(account.rows('Drafts').length, 2)
})

// The fetched text is queued, the user saves, and only then the queue is flushed. The empty string
// is tried too, because a draft that the user has emptied must not be taken for one whose text is
// still to be fetched.
test('a text that was fetched before the user wrote on is not stored over the new one', async () => {
  const { pid, save } = await startDraft({ mail_body: 'Fetched' })
  for (const mail_body of ['New', '']) {
    enqueueBodyUpdate(pid, { mail_body: 'Fetched' })
    save({ mail_body })
    await flushBodyUpdateQueue()
    assert.equal(db.prepare('SELECT mail_body FROM mails WHERE pid = ?').pluck().get(pid), mail_body)
  }
  await idle(pid)
})

// The body has about 110,000 characters: 5,000 times the 22 of one paragraph. The row must hold it
// as soon as the save returns, while the preview and the search text may come later.
test('a long text is safe at once, and what the list and the search read of it follows', async () => {
  const bodyOf = (word: string) => `<div>${word}</div>${'<p>Line after line</p>'.repeat(5_000)}`
  const { pid, save } = await startDraft({ mail_body: bodyOf('First') })
  const read = db.prepare('SELECT mail_body, mail_preview, body_search_text FROM mails WHERE pid = ?')
  const row = () => read.get(pid) as Record<string, string>
  for (const word of ['Second', 'Third']) {
    assert.ok(save({ mail_body: bodyOf(word) }).ok)
    // Read in the same turn as the save, without an await, so nothing that runs in the background
    // could have put the text there.
    assert.equal(row().mail_body, bodyOf(word))
  }
  // Accepts only the text of the last save. Work that was begun for Second and ends late must not
  // be what finally stays in the preview or the search text.
  const isRead = (text = '') => text.startsWith('Third') && text.includes('Line after line')
  await until(() => isRead(row().mail_preview) && isRead(row().body_search_text))
  await idle(pid)
})

/**
 * Returns for each mail the first four base64 characters of its encoded parts. The lookbehind
 * passes the rest of the part's headers and the blank line, so only the start of a body matches.
 * Three bytes become four characters, so a picture made of repeated 'one' starts with b25l and one
 * of 'two' with dHdv.
 */
const photosOnServer = async (account: TestAccount) =>
  (await sourcesOnServer(account, 'Drafts')).map(
    copy => copy.toString().match(/(?<=base64\r\n(?:.+\r\n)*\r\n)(?:b25l|dHdv)/g) ?? [],
  )

// Each picture has 450,000 bytes, 150,000 times a word of three letters, which makes 600,000
// characters of base64. The stamp of the stored pictures shows whether a save has written them
// again.
test('a draft keeps its photos through each save, here and on the server, and writes them only when they change', async () => {
  const [one, other] = ['one', 'two'].map(
    text => `<img src="data:image/png;base64,${Buffer.from(text.repeat(150_000)).toString('base64')}">`,
  )
  const { account, pid, save } = await startDraft({ mail_body: `<p>Look…</p>${one}` })
  const stamp = () => db.prepare('SELECT stamp FROM mail_pictures WHERE mail_pid = ?').pluck().get(pid)
  const first = stamp()
  // The first text changes only words, so the stamp must stay. The others add a picture in front,
  // remove both and bring one back, so the stamp must differ from the first; with no stored
  // pictures it may be undefined, which differs as well.
  const texts = [
    `<p>Look here…</p>${one}`,
    `<p>Both</p>${other}${one}`,
    '<p>None</p>',
    `<p>Again</p>${other}`,
  ]
  for (const [index, mail_body] of texts.entries()) {
    save({ mail_body })
    assert.equal(stamp() === first, index === 0)
    await idle(pid)
    assert.equal((await getMailsForPidsFull([pid]))[0]!.mail_body, mail_body)
    // Takes the marks from the saved text in its own order: the second text gives dHdv and then
    // b25l. The list around it in the next check demands exactly one copy on the server.
    const expected = mail_body.match(/(?<=base64,).{4}/g) ?? []
    assert.deepEqual(await photosOnServer(account), [expected])
  }

  save({ mail_body: `${one}${other}` })
  await idle(pid)
  // Slows the next login by half a second, which leaves time to save other pictures while the
  // upload of the text before them is still running.
  account.proxy.onCommand(/ (LOGIN|AUTHENTICATE) /, { delay: 500 }, 1)
  save({ mail_body: `<p>Now</p>${one}${other}` })
  await until(() => isUploadRunning(pid))
  // Takes the first picture out of the draft while the upload that needs it runs. The server must
  // then show both pictures in their old order, from the copy before or from the new one; a
  // missing or swapped picture would give another list.
  save({ mail_body: other, forceAppend: false })
  await uploadsEnded(pid)
  assert.deepEqual(await photosOnServer(account), [['b25l', 'dHdv']], 'none may take the place of another')
  save({ mail_body: `${other}<p>The end</p>` })
  await idle(pid)
  assert.deepEqual(await photosOnServer(account), [['dHdv']])
})

// One account has a server that stops answering, the other a working one. The connection is cut
// after the APPEND has passed, so a copy may lie on the server although the app never got the
// answer for it.
test('a server that hangs with what a lost upload has left there holds up neither the deletion nor other accounts', async () => {
  const { account: hanging, pid } = await startDraft()
  const { account, save } = await startDraft()
  hanging.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
  const lost = writeNewDraft({ mail_account_id: hanging.id, subject: 'Lost', forceAppend: true }, null).pid!
  await idle(lost)
  // From here each answer of this server takes a minute. The limit of 15 seconds below is
  // therefore out of reach for code that waits for even one of them.
  hanging.proxy.onAnswer(/./, { delay: 60_000 })
  const from = performance.now()
  assert.equal(await deleteMails(readPlaces([lost]).map(itemOf)), 'deleted')
  save({ subject: 'Second' })
  await idle(account.rows('Drafts')[0]!.pid)
  assert.deepEqual(await subjectsOnServer(account), ['Second'])
  assert.ok(performance.now() - from < 15_000)
  // Clearing the proxy ends the delay for later answers, and the cut ends connections that still
  // hang in one. Only the row of the lost draft may be missing afterwards.
  hanging.proxy.clear()
  hanging.proxy.cut()
  assert.deepEqual(
    hanging.rows('Drafts').map(row => row.pid),
    [pid],
  )
})

// The change can come to light in two ways. A sync removes the row, and the next save reports it
// as gone; an upload finds its old copy replaced and adds the new text beside the other one. In
// both cases the window is told.
for (const isSeenBy of ['a sync', 'the next upload']) {
  test(`a window hears from ${isSeenBy} that another device has changed its draft, and both texts stay`, async () => {
    const { account, pid, save } = await startDraft()
    const told: unknown[] = []
    const page = { send: (...event: unknown[]) => told.push(event) }
    // Stands in for a window with just the methods that this path calls. Whatever is sent to its
    // page lands in the list, which is searched for the message at the end.
    const window = { page, once() {}, isDestroyed: () => false } as unknown as AppWindow
    trackComposeWindow(window)
    claimDraftWindow(pid, window)
    // Acts as the other device: it adds its own text and then marks the mail with UID 1, the first
    // copy in this new account, as deleted. The mark does not yet remove that copy from the
    // folder.
    await account.append('Drafts', testMail({ subject: 'Theirs' }), ['\\Draft'])
    // Some programs clean up later.
    await (await account.other('Drafts')).messageFlagsAdd('1', ['\\Deleted'], { uid: true })
    if (isSeenBy === 'a sync') {
      await account.sync()
      assert.deepEqual(
        account.rows('Drafts').map(row => row.subject),
        ['Theirs'],
      )
      // The row has left with its copy, so the save writes nothing and says so. The window still
      // has the text and can keep it as a new draft.
      assert.equal(save({ subject: 'Mine' }).gone, true)
    } else {
      save({ subject: 'Mine' })
      await idle(pid)
      assert.deepEqual(await subjectsOnServer(account), ['Theirs', 'Mine'])
    }
    assert.match(JSON.stringify(told), /another device/)
  })
}

// No account with this number exists here. The draft must be stored all the same, since the open
// window holds the only copy of the text; it is deleted at the end because the world lives on.
test('what is written in a window whose account was removed becomes a draft of another account', async () => {
  const { pid } = writeNewDraft({ mail_account_id: 4711, subject: 'Kept' }, null)
  assert.equal(rowOf(pid!).subject, 'Kept')
  await deleteDraftEverywhere(pid!)
})

// Three saves are tried during the removal: one right after it has begun, and one at each of two
// progress steps that mention emails. Each must answer gone, because a text written to a row that
// is about to vanish would be lost without a word.
test('what is written in a window while its account is being removed does not go with the account', async t => {
  const { account, save } = await startDraft()
  const isGone: unknown[] = []
  const write = () => isGone.push(save({ subject: 'Late' }).gone)
  const send = (_channel: string, payload?: { step?: string }) => {
    if (!payload?.step?.includes('emails')) return
    // The account's row has gone before its mails, and a sync no longer knows of the removal then.
    pruneDeletedAccounts([])
    write()
  }
  const page = { isDestroyed: () => false, send }
  // Puts a window of the test in the place of the real ones, so that the progress of the removal
  // calls send. That makes it possible to save in the middle of the removal at known points.
  t.mock.method(windows, 'all', () => [{ isDestroyed: () => false, page }])
  const removal = removeMailAccountInSteps(account.id)
  // The removal is not awaited yet, so this save falls between its start and its end.
  write()
  assert.equal(await removal, true)
  assert.deepEqual(isGone, [true, true, true])
})

test('two drafts under one Message-ID, as two devices leave them, go up side by side', async () => {
  const { account, pid, save } = await startDraft()
  const [raw] = await sourcesOnServer(account, 'Drafts')
  // Copies the raw mail and changes only its subject. Both mails therefore have one Message-ID,
  // and neither upload may use it alone to decide which copy is its own.
  await account.append('Drafts', raw!.toString().replace('First', 'Fork'), ['\\Draft'])
  await account.sync()
  const fork = account.rows('Drafts').find(row => row.subject === 'Fork')!
  // The second begins while the first is on its way, and ends after it.
  for (const delay of [300, 1_000]) account.proxy.onCommand(/ APPEND /, { delay }, 1)
  const before = appends(account)
  save({ subject: 'One' })
  // Once the first APPEND has reached the proxy, it is held for 300 ms and the next one for 1,000
  // ms. The second draft is saved inside that gap, so the two uploads overlap.
  await until(() => appends(account) > before)
  writeDraftUpdate({ mail_account_id: account.id, subject: 'Two', forceAppend: true, pid: fork.pid }, null)
  await Promise.all([idle(pid), idle(fork.pid)])
  assert.deepEqual((await subjectsOnServer(account)).sort(), ['One', 'Two'])
  assert.equal(account.rows('Drafts').length, 2)
})

// Covers what the copy on the server contains and what becomes of the files here. Both files have
// one name but different content, so mixing them up would show in the text of the last part.
test('a draft reaches the server with its recipients, half typed ones too, its picture and its own copies of the files', async () => {
  const attachments = ['one', 'two'].map(text => ({
    clientId: text,
    filename: 'Grüße.txt',
    filePath: userFile('same.txt', text),
  }))
  const { account, pid, first, save } = await startDraft({
    from: { name: 'Mallory', address: 'foreign@example.org' },
    to: [{ name: 'Zoë', address: 'zoe@example.org' }, 'ann@example.org]'],
    bcc: ['hidden@example.org'],
    mail_body: `<p>Text</p><img src="${PICTURE}">`,
    attachments,
  })
  const { headers, parts, defects } = readWithPython((await sourcesOnServer(account, 'Drafts'))[0]!)
  assert.deepEqual([headers.bcc, defects], ['hidden@example.org', []])
  // The half typed recipient is no valid address. It goes into the display name before a
  // placeholder address, which keeps what the user typed and leaves the header readable for other
  // programs; the parser reports no defects.
  assert.equal(headers.to, 'Zoë <zoe@example.org>, "ann@example.org]" <unfinished@invalid>')
  // The payload names a foreign sender, but the copy must carry the address of the account that
  // the draft belongs to.
  assert.match(headers.from!, new RegExp(`<${account.user}>`))
  assert.deepEqual(
    parts.flatMap(part => part.filename ?? []),
    ['inline-1.png', 'Grüße.txt', 'Grüße.txt'],
  )

  // Removes the files that the user picked. From here on an upload can only succeed with the
  // copies that the first save has taken.
  for (const { filePath } of attachments) fs.rmSync(filePath)
  const [, kept] = first.adopted
  // The second file is passed with the path of its stored copy, so there is nothing to adopt
  // again. The first is left out, and its copy must go: one file remains in the folder of the
  // draft.
  assert.deepEqual(save({ attachments: [{ ...attachments[1]!, filePath: kept!.filePath }] }).adopted, [])
  await idle(pid)
  assert.deepEqual(readWithPython((await sourcesOnServer(account, 'Drafts'))[0]!).parts.at(-1)!.text, 'two')
  assert.equal(fs.readdirSync(`${draftAttachmentsRoot()}/${pid}`).length, 1)

  await account.sync()
  // After the sync the row must be the same one and still have the picture inside its text. A row
  // rebuilt from the server copy would have another pid.
  assert.deepEqual(
    account.rows('Drafts').map(row => [row.pid, row.mail_body.includes(PICTURE)]),
    [[pid, true]],
  )
})

// The server has First. An unchanged save sends nothing, and the two later saves without
// forceAppend only wait, so the count stays at one. Closing the window sends the latest text: two
// uploads in all, and Second never leaves the device.
test('saves within a minute wait for the window to close, and an unchanged draft is not sent again', async () => {
  const { account, pid, save } = await startDraft()
  save({})
  for (const subject of ['Second', 'Third'])
    await handedOver().then(() => save({ subject, forceAppend: false }))
  await handedOver()
  assert.equal(appends(account), 1)
  assert.equal(flushDraftUploadOnClose(pid), true)
  await idle(pid)
  assert.deepEqual(
    [await subjectsOnServer(account), appends(account), draftOwesServer(pid)],
    [['Third'], 2, false],
  )
})

test('an upload whose connection was lost is tried again soon', async t => {
  const { account, pid, save } = await startDraft()
  // Keeps the real function before it is replaced; calling the global one inside the mock would
  // call the mock again.
  const { setTimeout } = globalThis
  // Turns a wait of exactly 25,000 ms into none and leaves other timers alone, so the retry comes
  // at once while the rest of the app keeps its timing.
  const hurry = (run: () => void, ms?: number, ...rest: []) =>
    setTimeout(run, ms === 25_000 ? 0 : ms, ...rest)
  t.mock.method(globalThis, 'setTimeout', hurry as typeof setTimeout)
  // Cut before the command reaches the server, so no copy was left there. The retry can send the
  // draft again without fetching a whole mail to compare, which the check of the FETCH commands
  // confirms.
  account.proxy.onCommand(/ APPEND /, { cut: 'before' }, 1)
  save({ subject: 'Second' })
  await until(async () => (await subjectsOnServer(account)).includes('Second'))
  await idle(pid)
  const fetched = account.proxy.commands.filter(line => / FETCH .*BODY\.PEEK\[\]/.test(line))
  assert.deepEqual(fetched, [], 'its files do not come back to be compared')
})

test('a draft waits while a mail of its account leaves', async () => {
  const { account, pid, save } = await startDraft()
  const mail = { mail_account_id: account.id, from: account.user, to: ['bob@example.org'], mail_body: '' }
  // The row in the outbox has the state 'sending', and that alone holds the upload back. Deleting
  // it below is what lets Second go up.
  const id = addToOutbox({ ...mail, subject: 'Leaves' }, 'sending')
  save({ subject: 'Second' })
  // A fixed wait, since there is no event to wait for when nothing should happen. The one APPEND
  // counted afterwards is that of First.
  await delay(1_000)
  assert.equal(appends(account), 1)
  db.prepare('DELETE FROM outbox WHERE id = ?').run(id)
  await idle(pid)
  assert.deepEqual(await subjectsOnServer(account), ['Second'])
})

// Repeats the run on a server with fewer extensions. There the deletion of old copies cannot rely
// on UIDPLUS, yet the result must be the same.
for (const withoutExtensions of [false, true]) {
  test(`a hundred saves on a line that comes and goes leave one draft, and deleting it none${withoutExtensions ? ', without UIDPLUS' : ''}`, async t => {
    const { account, pid, save } = await startDraft({}, { withoutExtensions })
    const online = t.mock.getter(networkMonitor, 'isOnline', () => true)
    const steps = [/ SELECT /, / APPEND /, / UID FETCH /, / UID STORE /, / EXPUNGE/, / SEARCH /]
    // The remainders mix the faults without chance, so a failure can be repeated. Save 14 is
    // online (4 is below 7), gets a fault (14 % 5 is 4), at UID FETCH (14 % 6 is 2), cut after the
    // command (14 % 4 is 2). Save 100 is online and gets no fault, so the last text has an
    // undisturbed line.
    for (let count = 1; count <= 100; count++) {
      // Removes a fault that the save before did not use up. Without this, faults would pile up
      // and hit later saves at steps that were not meant for them.
      account.proxy.clear()
      online.mock.mockImplementation(() => count % 10 < 7)
      if (count % 5 > 1)
        account.proxy.onCommand(steps[count % steps.length]!, { cut: count % 4 > 1 ? 'after' : 'before' }, 1)
      save({ subject: `Save ${count}` })
      // Some saves come while the upload before them still runs.
      await (count % 3 === 0 ? handedOver() : idle(pid))
    }
    await idle(pid)
    // Two kinds of work may be left: drafts whose text still has to go up, and queued removals of
    // old copies. The server can only show the single last copy once both are done.
    await retryAllDrafts()
    await drainQueue(account)
    assert.deepEqual(await subjectsOnServer(account), ['Save 100'])
    await account.sync()
    assert.deepEqual(
      account.rows('Drafts').map(row => [row.pid, row.subject]),
      [[pid, 'Save 100']],
    )

    assert.equal(await deleteDraftEverywhere(pid), true)
    assert.deepEqual([await subjectsOnServer(account), account.rows('Drafts')], [[], []])
    // The comparison is exact, so the answer may not contain gone. A window thereby learns the
    // difference between a draft that was deleted on purpose and one whose row vanished, for which
    // it would have to keep the text.
    assert.deepEqual(save({}), { ok: false, pid, adopted: [] })
  })
}

test('a draft keeps its star through an upload that fetches nothing back, and its files also in Local Folders', async () => {
  const texts = ['one', 'two']
  const attachments = texts.map(text => ({ filename: 'a.txt', filePath: userFile('a.txt', text) }))
  const { account, pid, save } = await startDraft({ mail_body: `<img src="${PICTURE}">`, attachments })
  const { uid } = account.rows('Drafts')[0]!
  await ask('set-flag-color-for-mails', 'green', [uid], [pid], [account.id], ['Drafts'], 'add')
  // Remembers where the recorded commands stand now, so that only those of the next upload and its
  // follow-up are examined.
  const from = account.proxy.commands.length
  save({ subject: 'Second' })
  await idle(pid)
  // Allows a fetch of single header fields and fails on any other fetch of a body. The star and
  // the files must therefore come from what this device already has.
  assert.doesNotMatch(account.proxy.commands.slice(from).join(), /BODY(?!\.PEEK\[HEADER\.FIELDS)/)
  await account.sync()
  await assertSameAsServer(account, 'Drafts')

  const local = ensureLocalMailboxPath(['Kept'])
  assert.ok(local.ok)
  // In Local Folders there is no server copy to read the files from. They must stay readable from
  // this device, in their order and with their own content, although both have the same name.
  await moveTo(selection(account, 'Drafts'), local.accountId, local.path)
  const files = await Promise.all(getDraftAttachmentsForPrefill(pid).map(({ id }) => readAttachmentBytes(id)))
  assert.deepEqual(
    files.map(file => file.kind === 'bytes' && file.buf.toString()),
    texts,
  )
})

// Both faults strike the first UID STORE after the upload, when the new copy is there and the old
// one still has to go. In one case the command never arrives, in the other it is refused for the
// moment; either way the removal must be kept in the queue and not be given up.
for (const [what, action] of [
  ['the line is cut', { cut: 'before' }],
  ['the server is busy', { refuse: 'NO [UNAVAILABLE] Not now' }],
] as const)
  test(`the previous revision goes even when ${what} right after the last upload, and so does the last one`, async () => {
    const { account, pid, save } = await startDraft()
    account.proxy.onCommand(/ UID STORE /, action, 1)
    save({ subject: 'Last' })
    await idle(pid)
    await drainQueue(account)
    assert.deepEqual(await subjectsOnServer(account), ['Last'])
    // The same fault again, this time while the draft is being deleted. No later save could make
    // up for a copy that stays, so the queue has to finish the job.
    account.proxy.onCommand(/ UID STORE /, action, 1)
    await deleteDraftEverywhere(pid)
    await drainQueue(account)
    assert.deepEqual(await subjectsOnServer(account), [])
  })

test('where drafts can be written but not deleted, none piles up, and the user hears which one stays', async t => {
  const server = await startDovecot({ withRights: true })
  t.after(() => server.stop())
  const own = { port: server.port, user: 'alice@example.test', password: 'secret' }
  const { account, pid, save } = await startDraft({}, { own })
  // The list lacks the right to expunge: a mail can be added and marked as deleted, but not
  // removed. It is set only after startDraft, so that First is already there.
  const rights = ['lookup', 'read', 'write', 'write-seen', 'write-deleted', 'insert']
  await server.doveadm('acl', 'set', '-u', own.user, 'Drafts', 'owner', ...rights)
  for (const subject of ['Second', 'Third']) {
    save({ subject })
    await idle(pid)
  }
  // The later texts are still owed, because uploading them would add copies that cannot be taken
  // away. First is the only mail at the end, and the toast tells the user about it.
  assert.ok(draftOwesServer(pid))
  clearAwayDelivered(0, pid)
  await until(() => world.sent('show-toast').some(({ title }) => title === 'Draft still on the server'))
  assert.deepEqual(await subjectsOnServer(account), ['First'])
})

test('a draft that is discarded while it uploads leaves no copy', async () => {
  const { account, pid, save } = await startDraft()
  // Holds back the answer for 300 ms when the server already has the new copy. The deletion falls
  // into that gap, where the row cannot yet name the UID of the copy that must go.
  account.proxy.onAnswer(/APPENDUID/, { delay: 300 }, 1)
  save({ subject: 'Second' })
  await until(() => appends(account) === 2)
  await deleteDraftEverywhere(pid)
  await idle(pid)
  assert.deepEqual(await subjectsOnServer(account), [])
})

// The other account already has a foreign mail, the first in its folder and so UID 1. Moving the
// draft must add a copy there and take the old one out of the first account, and the removal may
// come a little later.
test('a draft follows its sender into another account, and a stranger under its old UID stays', async () => {
  const { account, pid, save } = await startDraft({ original_account_id: 9 })
  const other = await world.addAccount()
  await other.append('Drafts', testMail({ subject: 'Stranger' }))
  await other.sync()
  save({ mail_account_id: other.id, subject: 'Moved' })
  await idle(pid)
  assert.deepEqual(await subjectsOnServer(other), ['Stranger', 'Moved'])
  await until(async () => (await subjectsOnServer(account)).length === 0)

  // Brings about a row that names the UID of a foreign mail. The other rows go first so that UID 1
  // is free here, then the draft claims it. The next upload replaces the copy that the row names,
  // and must notice that this one is not the draft's.
  db.prepare('DELETE FROM mails WHERE mailbox_id = ? AND pid != ?').run(other.mailboxId('Drafts'), pid)
  db.prepare('UPDATE mails SET uid = 1 WHERE pid = ?').run(pid)
  save({ mail_account_id: other.id, subject: 'Again' })
  await idle(pid)
  assert.equal((await subjectsOnServer(other))[0], 'Stranger')
  const [draft] = await getMailsForPidsFull([pid])
  assert.equal(draft!.original_account_id, 9, 'it knows where the mail that it answers lies')
})

test('the next text of a draft with another sender does not wait for the server that it left', async () => {
  const { account, pid, save } = await startDraft()
  const other = await world.addAccount()
  await other.sync()
  // Each answer of the account that the draft has left now takes a minute. Both saves must reach
  // the other account within 15 seconds, so removing the old copy may not stand in their way.
  account.proxy.onAnswer(/./, { delay: 60_000 })
  const from = performance.now()
  for (const subject of ['Moved', 'Next']) {
    save({ mail_account_id: other.id, subject })
    await idle(pid)
    assert.deepEqual(await subjectsOnServer(other), [subject])
  }
  assert.ok(performance.now() - from < 15_000)
  account.proxy.clear()
  account.proxy.cut()
  // Once the old server answers again, the queue takes out the copy that the draft left behind
  // there.
  await drainQueue(account)
  assert.deepEqual(await subjectsOnServer(account), [])
})

// The second account is either a mailbox of its own or another access to the same one. In the
// shared mailbox the stray copy also shows up in the account that the draft moves to.
for (const isOneMailbox of [false, true])
  test(`what an upload without an answer has left goes once the draft has another sender${isOneMailbox ? ' on the same mailbox' : ''}`, async () => {
    const account = await world.addAccount()
    const { port } = await world.server()
    const own = isOneMailbox ? { port, user: account.user, password: 'secret' } : undefined
    const other = await world.addAccount({ own })
    await account.sync()
    // The server gets the mail, but the app loses the connection before the answer. The row has no
    // UID for this copy, so it must be remembered in some other way to be removed later.
    account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
    const draft = { mail_account_id: account.id, subject: 'First', forceAppend: true }
    const pid = writeNewDraft(draft, null).pid!
    await idle(pid)
    await other.sync()
    BackoffManager.clearBackoff(account.id)
    assert.ok(writeDraftUpdate({ ...draft, mail_account_id: other.id, subject: 'Second', pid }, null).ok)
    await idle(pid)
    // Asks only that First is gone and not that the folder is empty: with one mailbox for both
    // accounts, Second lies in this folder too.
    await until(async () => !(await subjectsOnServer(account)).includes('First'))
    assert.deepEqual(await subjectsOnServer(other), ['Second'])
  })

// The opposite direction: the copy without an answer lies in the account that the draft moves to.
// Afterwards the draft is either deleted or goes back, and in both cases nothing points to that
// copy as its current one.
for (const end of ['is discarded', 'has its first sender again'])
  test(`what an upload for another sender has left without an answer goes once the draft ${end}`, async () => {
    const { account, pid, save } = await startDraft()
    const other = await world.addAccount()
    await other.sync()
    other.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
    save({ mail_account_id: other.id, subject: 'Moved' })
    await idle(pid)
    // Makes sure that the lost answer has really left a copy. Otherwise the empty folder checked
    // below would prove nothing.
    assert.deepEqual(await subjectsOnServer(other), ['Moved'])
    BackoffManager.clearBackoff(other.id)
    const isDiscarded = end === 'is discarded'
    if (isDiscarded) await deleteDraftEverywhere(pid)
    else save({ subject: 'Back' })
    await idle(pid)
    await until(async () => (await subjectsOnServer(other)).length === 0)
    assert.deepEqual(await subjectsOnServer(account), isDiscarded ? [] : ['Back'])
  })

test('an account without a Drafts folder gets one', async () => {
  const account = await world.addAccount()
  await account.sync()
  await (await account.other()).mailboxDelete('Drafts')
  // The app still knows the folder from the sync. This refusal is the answer that tells it the
  // folder is missing, whatever the server itself would do on a SELECT; the upload must then
  // create it and go on.
  account.proxy.onCommand(/ SELECT /, { refuse: 'NO [NONEXISTENT] No such folder' }, 1)
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'First' }, null)
  await idle(pid!)
  assert.ok(account.proxy.commands.some(line => / CREATE Drafts/.test(line)))
  assert.deepEqual(await subjectsOnServer(account), ['First'])
})

// No sync comes before the draft, so the app can only make a Drafts folder of its own. When the
// server lists its folder under another name, the draft must move there, and the provisional
// folder must disappear.
test('a draft that is written before its account has listed its folders waits, and goes into the Drafts of the server', async () => {
  const account = await world.addAccount()
  // On this server they have another name.
  account.proxy.onAnswer(/ "?Drafts/, { edit: line => line.replace(/( "?)Drafts/, '$1Concepts') })
  // The way back of the renaming: the app speaks of Concepts, and the server gets the name that it
  // really has. The recorded commands show the app's wording, so the check below can prove that
  // Drafts was never asked for.
  account.proxy.onCommand(/ "?Concepts/, { edit: line => line.replace('Concepts', 'Drafts') })
  const { pid } = writeNewDraft({ mail_account_id: account.id, subject: 'First' }, null)
  await idle(pid!)
  assert.equal(appends(account), 0)
  await account.sync()
  await until(() => account.rows('Concepts')[0]?.uid)
  await account.sync()
  assert.ok(!account.proxy.commands.some(line => / "?Drafts/.test(line)))
  assert.deepEqual([account.rows('Concepts').length, findFolder(account.mailboxId('Drafts'))], [1, undefined])
})

// There is no key, so a draft that must be encrypted cannot go up. The loop files it in Drafts,
// where it already is, and then in Archive; it must count as unfinished in both, and the removal
// of the account must decline with false.
test('a draft that only this device has counts among what is lost with its account, wherever the user files it', async () => {
  const { account } = await startDraft({ draft_protection: 'pgp' })
  for (const folder of ['Drafts', 'Archive']) {
    await moveTo(selection(account, 'Drafts'), account.id, folder)
    assert.equal(unfinishedWorkOf(account.id).drafts, 1)
  }
  assert.equal(await removeMailAccountInSteps(account.id), false)
})

test('a draft that must be encrypted and cannot be never reaches the server, whatever later saves say', async () => {
  const { account, pid, first, save } = await startDraft({ draft_protection: 'pgp' })
  assert.equal(first.heldOnDevice, true)
  // A later save without protection does not lift the one that the draft has. If it did, a text
  // that the user wanted encrypted would go to the server in plain.
  assert.equal(save({ draft_protection: null, subject: 'Second' }).heldOnDevice, true)
  await idle(pid)
  // As if its key had gone between the save and the upload.
  db.prepare("UPDATE mails SET draft_protection = 'smime' WHERE pid = ?").run(pid)
  await retryAllDrafts()
  // No upload was tried and none is owed. A held draft is not one that waits for a better moment,
  // so retries leave it alone; the sync afterwards must also keep its row although the server has
  // no such mail.
  assert.deepEqual([appends(account), draftOwesServer(pid)], [0, false])
  await account.sync()
  assert.deepEqual(
    account.rows('Drafts').map(row => row.subject),
    ['Second'],
  )
})

// The phrase in the title also selects the situation. In the second the row has no UID for the
// copy, and in the third the UID that it has is no longer valid, so the readable copy must be
// found by other means than the UID.
for (const since of ['', ', although no answer came,', ' in a folder that was renumbered since'])
  test(`what went up in plain${since} goes once the draft must stay on this device`, async () => {
    const account = await world.addAccount()
    await account.sync()
    if (since.includes('answer')) account.proxy.onCommand(/ APPEND /, { cut: 'after' }, 1)
    const payload = { mail_account_id: account.id, subject: 'Plain', forceAppend: true }
    const pid = writeNewDraft(payload, null).pid!
    await idle(pid)
    BackoffManager.clearBackoff(account.id)
    // Confirms for all three situations that the readable copy is there before the draft becomes
    // protected. Afterwards the folder must be empty, and the one row must be the same draft with
    // its new text.
    assert.deepEqual(await subjectsOnServer(account), ['Plain'])
    if (since.includes('renumbered')) await (await world.server()).setUidValidity(account.user, 'Drafts', 77)
    writeDraftUpdate({ ...payload, subject: 'Secret', draft_protection: 'pgp', pid }, null)
    await idle(pid)
    await account.sync()
    assert.deepEqual(
      [await subjectsOnServer(account), account.rows('Drafts').map(row => [row.pid, row.subject])],
      [[], [[pid, 'Secret']]],
    )
  })

// When the draft is begun, the mail that it answers is not on this device, so nothing asks for
// protection. It arrives later and is marked as encrypted by hand; the next save must look it up
// again. With no key, protected means held on the device.
test('an answer is protected from the next save on when the mail that it quotes turns out to be encrypted', async () => {
  const { account, save } = await startDraft({ in_reply_to: 'late@example.org' })
  await account.append('INBOX', testMail({ subject: 'Late' }))
  await account.sync()
  db.prepare(
    "UPDATE mails SET message_id = 'late@example.org', crypto_content_status = 'locked' WHERE subject = 'Late'",
  ).run()
  assert.equal(save({ mail_body: 'With the quote' }).heldOnDevice, true)
})

test('an answer to a mail that nobody has read yet waits with its upload, and is protected if that mail is encrypted', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'Unread' }))
  await account.sync()
  const source = account.rows('INBOX')[0]!.pid
  const { pid } = writeNewDraft(
    {
      mail_account_id: account.id,
      in_reply_to: 'unread@example.org',
      mail_body: `My own words<div data-quote-of="${source}"></div>`,
      forceAppend: true,
    },
    null,
  )
  // Sets the answered mail to a state that reading it would bring about. The Message-ID is written
  // along with it, because the draft finds this mail through in_reply_to.
  const becomes = (body: string, status: string | null) =>
    db
      .prepare(
        "UPDATE mails SET message_id = 'unread@example.org', mail_body = ?, crypto_content_status = ? WHERE pid = ?",
      )
      .run(body, status, source)
  // Runs in the same turn as the save, before the upload has had a chance to look. The placeholder
  // stands for a body that was not fetched yet, so whether the mail is encrypted is still open.
  becomes(METADATA_BODY_PLACEHOLDER, null)
  await idle(pid!)
  // Nothing went up, but the upload is owed: the draft waits. After the mail turns out to be
  // locked, the same count comes with no debt, which means that the draft stays here for good and
  // is not merely late.
  assert.deepEqual([appends(account), draftOwesServer(pid!)], [0, true])
  becomes('Locked', 'locked')
  await retryAllDrafts()
  assert.deepEqual([appends(account), draftOwesServer(pid!)], [0, false])
})

test('a vanished file holds the upload back, and the user hears of it once', async () => {
  const { account, pid } = await startDraft({ attachments: [{ filePath: '/nowhere/gone.pdf' }] })
  assert.equal(appends(account), 0)
  assert.equal(world.sent('show-toast').filter(({ message }) => message.includes('gone.pdf')).length, 1)
  // This draft can never go up, so it would stay owed. A later test expects to load exactly one
  // owed upload, and the drafts of all tests share that list.
  await deleteDraftEverywhere(pid)
})

test('a draft that is too large for its server goes up again only without the file, and the user hears of it once', async () => {
  const { account, pid, save } = await startDraft()
  // Refuses only the first attempt. If the app sent the same file again with Third, the server
  // would accept it and the check for First alone would fail.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [TOOBIG] Too large' }, 1)
  const attachments = [{ filePath: userFile('plans.zip', 'plans') }]
  for (const subject of ['Second', 'Third']) {
    save({ subject, attachments })
    await idle(pid)
  }
  assert.deepEqual([await subjectsOnServer(account), draftOwesServer(pid)], [['First'], true])
  assert.equal(world.sent('show-toast').filter(({ message }) => /too large for/.test(message)).length, 1)
  save({ subject: 'Fourth', attachments: [] })
  await idle(pid)
  // The three attempts are First, the refused Second and Fourth. Third never left the device,
  // because it still had the file that was too large.
  assert.deepEqual([await subjectsOnServer(account), appends(account)], [['Fourth'], 3])
})

test('what the server still lacks survives a crash; a window learns when its last save went with the row', async () => {
  const { account, pid, save } = await startDraft()
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO Not now' }, 1)
  save({ subject: 'Second' })
  await idle(pid)
  // Drops what is kept in memory, as the end of the process would. The one draft loaded afterwards
  // must come from the database.
  forgetAllDraftDebt()
  assert.equal(loadOwedDraftUploads(), 1)
  assert.deepEqual(await retryAllDrafts(), { synced: 1, total: 1 })
  assert.deepEqual(await subjectsOnServer(account), ['Second'])

  save({ subject: 'Third' })
  // The row goes while its last text still waits for the upload. Closing the window must then
  // answer 'lost' and a save gone, so that the window knows that its text is stored nowhere.
  db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
  await idle(pid)
  assert.deepEqual([flushDraftUploadOnClose(pid), save({}).gone], ['lost', true])
})

test('a text that only this device has stays beside the one of another device in a renumbered folder, with tag and note', async t => {
  const { account, pid, save } = await startDraft()
  const { message_id } = account.rows('Drafts')[0]!
  // Tags and notes are tied to the account and the Message-ID, not to the pid. If the draft gets
  // another Message-ID, they have to move along with it.
  const ofDraft = { account: account.id, identity: message_id }
  const { lastInsertRowid: tag } = db.prepare("INSERT INTO tags (name) VALUES ('Urgent')").run()
  db.prepare(
    'INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity) VALUES (@tag, @account, @identity)',
  ).run({ ...ofDraft, tag })
  db.prepare(
    "INSERT INTO mail_note_metadata (mail_account_id, identity, note) VALUES (@account, @identity, 'Call')",
  ).run(ofDraft)
  const online = t.mock.getter(networkMonitor, 'isOnline', () => true)
  const server = await world.server()
  // Saves while offline, so that the text exists only here, then lets the folder change and gives
  // it a new UIDVALIDITY before the app is online again. The first sync shows the app the new
  // numbering, retry and queue send what is owed, and the last sync brings the rows up to date.
  const renumberAfterSaving = async (subject: string, uidValidity: number, elsewhere = async () => {}) => {
    online.mock.mockImplementation(() => false)
    save({ subject })
    await idle(pid)
    await elsewhere()
    await server.setUidValidity(account.user, 'Drafts', uidValidity)
    online.mock.mockImplementation(() => true)
    await account.sync()
    await retryAllDrafts()
    await drainQueue(account)
    await account.sync()
    return (await subjectsOnServer(account)).sort()
  }
  assert.deepEqual(await renumberAfterSaving('Second', 77), ['Second'])
  // The other device has replaced the copy with its own text under the same Message-ID. After the
  // renumbering only that ID links the mail to the draft, and it must not lead the app to drop
  // either text.
  const continueElsewhere = async () => {
    await (await account.other('Drafts')).messageDelete('1:*')
    const headers = { 'Message-ID': `<${message_id}>` }
    await account.append('Drafts', testMail({ subject: 'Theirs', headers }))
  }
  assert.deepEqual(await renumberAfterSaving('Mine', 78, continueElsewhere), ['Mine', 'Theirs'])
  const rows = account.rows('Drafts')
  assert.deepEqual(rows.map(row => row.subject).sort(), ['Mine', 'Theirs'])
  // Reads the Message-ID that the row has now, which may differ from the first one since both
  // drafts need a row of their own. The tag and the note must be found under it.
  const identity = rows.find(row => row.pid === pid)!.message_id
  for (const table of ['mail_tag_metadata', 'mail_note_metadata'])
    assert.ok(
      db
        .prepare(`SELECT 1 FROM ${table} WHERE mail_account_id = ? AND identity = ?`)
        .get(account.id, identity),
      table,
    )
})

// Second is written and moved while offline, so the server knows neither. The move is then marked
// as refused, and the renumbering takes the meaning from the UID that it was based on.
test('the newest text of a draft outlives a move that is discarded after its old folder was renumbered', async t => {
  const { account, pid, save } = await startDraft()
  await account.sync()
  const online = t.mock.getter(networkMonitor, 'isOnline', () => false)
  save({ subject: 'Second' })
  await idle(pid)
  assert.equal(await moveTo(selection(account, 'Drafts'), account.id, 'Archive'), true)
  const [move] = readActions(db)
  failAction(db, move!.id, 'refused')
  await (await world.server()).setUidValidity(account.user, 'Drafts', 77)
  online.mock.restore()
  await account.sync()
  // Discarding the move must not discard the row with it, as the row has the only copy of Second.
  // The text then goes up in Archive, where the user has put the draft.
  await discardAction(move!.id)
  assert.equal(rowOf(pid)?.subject, 'Second')
  await retryAllDrafts()
  await drainQueue(account)
  assert.equal((await account.onServer('Archive'))[0]?.subject, 'Second')
})

// Another program renames the folder, so the path in the row no longer leads to the copy. Second
// must end up in a folder called Drafts, and First must be found and removed under the new name of
// the old one.
test('in a renamed folder the next text and the deletion of a draft find its copy', async () => {
  const { account, pid, save } = await startDraft()
  const rename = async (to: string) => (await account.other()).mailboxRename('Drafts', to)
  await rename('Old drafts')
  save({ subject: 'Second' })
  await idle(pid)
  assert.deepEqual(
    [await subjectsOnServer(account), await account.onServer('Old drafts')].map(({ length }) => length),
    [1, 0],
  )
  await rename('Older drafts')
  assert.equal(await deleteDraftEverywhere(pid), true)
  assert.deepEqual(await account.onServer('Older drafts'), [])
})

// First the draft's own copy must be found under new UIDs, once for an upload and once for a
// deletion. In the second half the mail under its Message-ID has another text, and then the match
// must not be enough to write over it.
test('in a renumbered folder the next text and the deletion of a draft find its copy, and a window does not write over that of another device', async () => {
  const { account, pid, save } = await startDraft()
  const server = await world.server()
  await server.setUidValidity(account.user, 'Drafts', 77)
  save({ subject: 'Second' })
  await idle(pid)
  assert.deepEqual(await subjectsOnServer(account), ['Second'])
  await server.setUidValidity(account.user, 'Drafts', 78)
  assert.equal(await deleteDraftEverywhere(pid), true)
  assert.deepEqual(await subjectsOnServer(account), [])

  const payload = { mail_account_id: account.id, subject: 'Mine', forceAppend: true }
  const open = writeNewDraft(payload, null).pid!
  await idle(open)
  const [raw] = await sourcesOnServer(account, 'Drafts')
  await (await account.other('Drafts')).messageDelete('1:*')
  // The same raw mail with another, longer subject: the Message-ID stays, while the text and the
  // size differ. These are what can tell the copy of the other device from the draft's own.
  await account.append('Drafts', raw!.toString().replace('Mine', 'Their longer one'), ['\\Draft'])
  await server.setUidValidity(account.user, 'Drafts', 79)
  await account.sync()
  assert.equal(writeDraftUpdate({ ...payload, pid: open }, null).gone, true)
  assert.deepEqual(
    account.rows('Drafts').map(row => row.subject),
    ['Their longer one'],
  )
})

// Checks both orders after a restore: first the retry before the sync, then the sync before the
// retry. Neither may lose the draft that the server lacks or add a second copy of the one that it
// has.
test('a restored draft that has left the server since goes up again, and one that is still there does not', async () => {
  const { account } = await startDraft({ subject: 'Gone since' })
  const kept = writeNewDraft({ mail_account_id: account.id, subject: 'Still there', forceAppend: true }, null)
  await idle(kept.pid!)
  const imap = await account.other('Drafts')
  await imap.messageDelete({ subject: 'Gone since' })
  holdRestoredQueues(db)
  await retryAllDrafts()
  await account.sync()
  assert.deepEqual((await subjectsOnServer(account)).sort(), ['Gone since', 'Still there'])
  assert.deepEqual(
    account
      .rows('Drafts')
      .map(row => row.subject)
      .sort(),
    ['Gone since', 'Still there'],
  )

  await imap.messageDelete({ subject: 'Gone since' })
  holdRestoredQueues(db)
  await account.sync()
  await retryAllDrafts()
  assert.deepEqual((await subjectsOnServer(account)).sort(), ['Gone since', 'Still there'])
})

test('a draft that was sent after the backup does not come back with it', async t => {
  const account = await addSendingAccount(world, t)
  const another = await addSendingAccount(world, t)
  const [sent, sentFromAnother, discarded] = ['Sent since', 'Sent from another', 'Discarded since'].map(
    subject => writeNewDraft({ mail_account_id: account.id, subject, forceAppend: true }, null).pid!,
  )
  await Promise.all([idle(sent!), idle(sentFromAnother!), idle(discarded!)])
  // Leaves out the pid, so the rows that are put back later get new ones. Nothing that still
  // refers to the old pid can then recognise them.
  const columns = db.prepare("SELECT name FROM pragma_table_info('mails') WHERE name <> 'pid'").pluck().all()
  db.exec(
    `CREATE TEMP TABLE saved AS SELECT ${columns} FROM mails WHERE pid IN (${sent}, ${sentFromAnother}, ${discarded})`,
  )
  await sendMailOrQueue(account.mail({ draftPid: sent }))
  await sendMailOrQueue(another.mail({ draftPid: sentFromAnother }))
  await deleteDraftEverywhere(discarded!)
  await Promise.all([account.settled(), another.settled()])
  await another.sync()
  db.exec(`INSERT INTO mails (${columns}) SELECT * FROM saved`)
  holdRestoredQueues(db)
  await retryAllDrafts()
  await account.sync()
  // Both sent drafts stay away, the one that left through another account too. The discarded one
  // comes back and goes up again, because no sent mail shows that its text has served its purpose.
  assert.deepEqual(
    [await subjectsOnServer(account), account.rows('Drafts').map(row => row.subject)],
    [['Discarded since'], ['Discarded since']],
  )
})

/** Returns what a restore of a backup from this moment does to a draft that waits for its upload. */
function backUp(pid: number): () => void {
  // The pid is left out here too, so the restored draft is a new row to the app and cannot be
  // matched by its number.
  const columns = db.prepare("SELECT name FROM pragma_table_info('mails') WHERE name <> 'pid'").pluck().all()
  db.exec(`CREATE TEMP TABLE saved_draft AS SELECT ${columns} FROM mails WHERE pid = ${pid}`)
  return () => {
    // Empties the folder, puts the saved row back and records its new pid as an owed upload. The
    // order matters: last_insert_rowid must still be that of the draft when the debt is written.
    // Dropping the table lets the next test create one under the same name.
    db.exec(`
      DELETE FROM mails WHERE mailbox_id = (SELECT mailbox_id FROM saved_draft);
      INSERT INTO mails (${columns}) SELECT * FROM saved_draft;
      INSERT OR REPLACE INTO tag_keyword_meta
        VALUES ('${SAVED_DEBT_KEY}', json_object('pids', json_array(last_insert_rowid())));
      DROP TABLE saved_draft`)
    holdRestoredQueues(db)
    // Exchanges the debt in memory for the restored one, as a start of the app after the restore
    // would do.
    forgetAllDraftDebt()
    loadOwedDraftUploads()
  }
}

// Two starting points and four later events make eight cases. The server may have no copy or an
// older one at the backup, and the restored row says in each case that Newest is still owed, even
// where it has gone up or was sent since.
for (const wasUpBefore of [false, true]) {
  for (const [since, expected] of [
    ['went up', ['Newest']],
    ['went up while its mail waits', ['Newest']],
    ['was sent', []],
    ['got no further', ['Newest']],
  ] as const) {
    test(`a draft that ${wasUpBefore ? 'had a newer text' : 'was new'} at the backup and ${since} is no second one after the restore`, async t => {
      const account = await addSendingAccount(world, t)
      // Decides whether the older text goes up: with false the first upload finds no connection.
      // Newest is always written offline, so it waits at the moment of the backup.
      const online = t.mock.getter(networkMonitor, 'isOnline', () => wasUpBefore)
      const payload = { mail_account_id: account.id, subject: 'Older', forceAppend: true }
      const pid = writeNewDraft(payload, null).pid!
      await idle(pid)
      online.mock.mockImplementation(() => false)
      writeDraftUpdate({ ...payload, subject: 'Newest', pid }, null)
      await idle(pid)

      const restore = backUp(pid)
      online.mock.mockImplementation(() => true)
      if (since !== 'got no further') await retryAllDrafts()
      if (since === 'was sent') await sendMailOrQueue(account.mail({ draftPid: pid }))
      await account.settled()
      restore()
      // Adds a mail that could not be sent and refers to the restored draft. Its pid is read from
      // the folder now, since the restore has given the row a new one.
      if (since === 'went up while its mail waits')
        db.exec(`INSERT INTO outbox (mail_account_id, from_address, to_addresses, mail_body, created_at, status, draft_pid)
          SELECT mail_account_id, '', '[]', '', 1, 'failed', pid FROM mails WHERE pid = ${account.rows('Drafts')[0]!.pid}`)
      await account.sync()
      await retryAllDrafts()
      await account.sync()
      assert.deepEqual(
        [await subjectsOnServer(account), account.rows('Drafts').map(row => row.subject)],
        [expected, expected],
      )

      // Goes through the follow-up of a restore once more. A draft that is already settled must
      // not be doubled or dropped by it.
      holdRestoredQueues(db)
      await account.sync()
      assert.equal(account.rows('Drafts').length, expected.length)
    })
  }
}

test('a draft from another program opens only with all its files and pictures, and with what the editor cannot draw as files', async () => {
  const account = await world.addAccount()
  const picture = Buffer.from(PICTURE.split(',')[1]!, 'base64')
  // A mail with one picture that the editor can draw, two in formats that it cannot, a part
  // without a file name that the text shows as a picture, and an ordinary file. Each must be
  // either in the text or among the files afterwards.
  const foreign = mimeMail([
    {
      type: 'text/html',
      content:
        '<p>From the phone</p><img src="cid:logo@phone"><img src="cid:screen"><img src="cid:photo"><img src="cid:memo">',
    },
    {
      type: 'image/png',
      content: picture,
      headers: ['Content-ID: <logo@phone>', 'Content-Disposition: inline; filename=logo.png'],
    },
    {
      type: 'image/tiff',
      content: 'the screen',
      headers: ['Content-ID: <screen>', 'Content-Disposition: inline; filename=screen.tiff'],
    },
    {
      type: 'image/jxl',
      content: 'the photo',
      headers: ['Content-ID: <photo>', 'Content-Disposition: inline; filename=photo.jxl'],
    },
    { type: 'application/octet-stream', content: 'a voice memo', headers: ['Content-ID: <memo>'] },
    filePart('report.pdf', 'the report'),
  ])
  await account.append('Drafts', foreign, ['\\Draft'])
  await account.sync()
  const { pid } = await until(() => account.rows('Drafts').find(row => row.mail_body.includes('phone')))

  // With the parts out of reach the draft must not open at all. Opened without its files, the next
  // save would replace the copy on the server with one that lacks them; no half of the list may
  // stay behind either.
  account.proxy.onCommand(/ UID FETCH /, { refuse: 'NO Not now' })
  assert.equal(await prepareDraftForEditing(pid), false)
  assert.match(world.sent('show-toast').at(-1)!.message, /report\.pdf/)
  assert.deepEqual(getDraftAttachmentsForPrefill(pid), [])

  account.proxy.clear()
  // Two requests at once, as from a double click: only the first may open the draft, so the files
  // are taken over once.
  assert.deepEqual(await Promise.all([prepareDraftForEditing(pid), prepareDraftForEditing(pid)]), [
    true,
    false,
  ])
  const files = getDraftAttachmentsForPrefill(pid)
  // The part without a name is called after its place, the fifth in the mail. The PNG is missing
  // here because it belongs in the text.
  assert.deepEqual(
    await Promise.all(
      files.map(async ({ filename, filepath }) => [filename, String(await readStoredFile(filepath))]),
    ),
    [
      ['screen.tiff', 'the screen'],
      ['photo.jxl', 'the photo'],
      ['attachment-5', 'a voice memo'],
      ['report.pdf', 'the report'],
    ],
  )
  // The picture was followed by three others in the text. That it now stands at the end shows that
  // those were taken out when they became files.
  assert.ok(account.rows('Drafts')[0]!.mail_body.endsWith(`<img src="${PICTURE}">`))
})

test('a signed draft from elsewhere keeps what the user writes before its signature is checked', async () => {
  const account = await world.addAccount()
  const pki = createPki()
  const signed = pki.sign(textPart('Signed words'), pki.person(account.user))
  pki.remove()
  await account.append('Drafts', mailFrom(account.user, signed.replace(/^MIME-Version.*\r?\n/, '')), [
    '\\Draft',
  ])
  await account.sync()
  const { pid } = account.rows('Drafts')[0]!
  assert.equal(rowOf(pid).smime_status, 'signed')
  assert.equal(await prepareDraftForEditing(pid), true)
  // Keeps the draft from going up, so the row still belongs to the signed copy while the check
  // runs.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO Not now' }, 1)
  // The check is started but not awaited, and the new text is saved before it can end. Its result
  // is about the old words, so it must neither bring them back nor give the new ones a signature;
  // a check on request afterwards must not do so either.
  const check = runCryptoFollowUp()
  writeDraftUpdate({ mail_account_id: account.id, mail_body: 'New words', pid }, null)
  await idle(pid)
  await check
  await cryptoRequests['pgp:verify-mail'](NOBODY, { mailPid: pid })
  const { mail_body, smime_status } = rowOf(pid)
  assert.deepEqual([mail_body, smime_status], ['New words', null])
})

test('a protected draft reaches the server encrypted, and keeps its own text here', async () => {
  const { account, pid, save } = await startDraft({ draft_protection: 'pgp' })
  await generateKey({ name: 'Me', email: account.user, mail_account_id: account.id })
  // The key was made after the draft, so this save is no longer held on the device. The body has
  // 60,000 characters, which gives the encryption some work that can be interrupted.
  assert.notEqual(save({ mail_body: '<p>Private words</p>'.repeat(3_000) }).heldOnDevice, true)
  await handedOver()
  // As a quit cuts off its encryption.
  while (isUploadRunning(pid)) await shutdownPool().then(handedOver)
  await retryAllDrafts()
  const onServer = String(await sourcesOnServer(account, 'Drafts'))
  // Looks for two things, since the absence of the words alone would also fit an empty folder: the
  // encrypted block must be there and the text must not.
  assert.deepEqual([onServer.includes('BEGIN PGP MESSAGE'), onServer.includes('Private')], [true, false])
  await account.sync()
  assert.match((await opened(pid)).mail_body, /Private words/)
})

test('a draft leaves the server in plain no longer than it must, and none ever lies there so where encryption is preferred', async () => {
  const { account, pid, save } = await startDraft({ mail_body: 'Private words' })
  await generateKey({ name: 'Me', email: account.user, mail_account_id: account.id })
  const isReadable = async () => String(await sourcesOnServer(account, 'Drafts')).includes('Private')
  assert.equal(await isReadable(), true)
  // Without forceAppend a save otherwise waits for the window to close. Here a readable copy lies
  // on the server, so the protected one must replace it without that wait.
  save({ draft_protection: 'pgp', forceAppend: false })
  await idle(pid)
  assert.equal(await isReadable(), false)

  setAccountAutocryptPreferEncrypt(account.id, 'mutual')
  const next = writeNewDraft({ mail_account_id: account.id, mail_body: 'Private too' }, null).pid!
  await idle(next)
  await account.sync()
  // Two copies lie there, and neither shows the text. The second draft never asked for protection;
  // the preference of the account is enough to encrypt its copy on the server.
  assert.deepEqual([await isReadable(), (await sourcesOnServer(account, 'Drafts')).length], [false, 2])
  // Its recipients may have no keys, and it holds nothing that must not leave in plain.
  assert.deepEqual([contentProtection({ draftPid: next }), rowOf(next).mail_body], [null, 'Private too'])
})

test('an encrypted draft from another computer opens once its key is unlocked, never as the notice that it is locked', async () => {
  const attachments = [{ filename: 'plan.txt', filePath: userFile('plan.txt', 'the plan') }]
  const { account, pid, save } = await startDraft({
    draft_protection: 'pgp',
    requests_receipt: true,
    attachments,
  })
  // The passphrase is not remembered, so this device cannot open the draft by itself once the row
  // with the plain text is gone.
  await generateKey({
    name: 'Me',
    email: account.user,
    mail_account_id: account.id,
    passphrase: 'open',
    rememberPassphrase: false,
  })
  save({ mail_body: '<p>Private words</p>' })
  await idle(pid)
  // Removes the row with its readable text. The sync then brings the draft in from the server, as
  // on a computer that has never seen it.
  db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
  await account.sync()
  const arrived = await until(() => account.rows('Drafts')[0]?.pid)
  // Once for the text, and again for the files after the app was locked.
  for (let time = 0; time < 2; time++) {
    assert.equal(await prepareDraftForEditing(arrived), false)
    assert.match(world.sent('show-toast').at(-1)!.message, /Unlock it in the reading pane/)
    const unlocked = await cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: arrived, passphrase: 'open' })
    assert.deepEqual(unlocked, { ok: true })
    // Only the first round throws the decrypted content away, so the second must ask for the
    // passphrase again. After the second round it stays, and the draft can open.
    if (time === 0) clearDecryptedContent('app locked')
  }
  assert.equal(await prepareDraftForEditing(arrived), true)
  assert.match(account.rows('Drafts')[0]!.mail_body, /Private words/)
  // The row was built anew from the server, so the protection and the wish for a receipt must have
  // travelled with the encrypted copy. The last save names no protection and must keep it.
  assert.equal(contentProtection({ draftPid: arrived }), 'pgp')
  assert.equal(rowOf(arrived).mdn_requested, account.user)
  const written = writeDraftUpdate({ mail_account_id: account.id, mail_body: 'More', pid: arrived }, null)
  assert.equal(written.protection, 'pgp')
})

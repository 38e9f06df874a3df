/*
 * Exercises tags, notes, pins, reactions and follow-ups against a test mail server and a real
 * database. The tests share one world and one reminder table, while each adds accounts of its own,
 * so reminders left behind can show up in the counts of later tests. Mails are put on the server
 * with append and reach the database by a sync. Since scheduling refuses a time that is not ahead,
 * tests make a reminder due by writing remind_at directly or by moving a mocked clock.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { moveMailsToLocalFolder } from '#main/actions/move/localMove.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { setEmailSyncRunning } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { expectGoneMails } from '#main/sync/reconcile/restoredMails.ts'
import { setTagOnMail } from '#main/tags/changes/userTagChanges.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { newTag, tagsOf } from '#test/tagging.ts'
import {
  cancelFollowUp,
  dismissFollowUp,
  followUpStatesForPids,
  listFollowUps,
  rescheduleFollowUp,
  scheduleFollowUp,
} from './followUps/FollowUpDAO.ts'
import { checkForReplies, cleanupResolvedFollowUps, processDueFollowUps } from './followUps/followUpJobs.ts'
import { getNoteForPid, setNoteForMail } from './NoteDAO.ts'
import { bulkSetPin, isPinned, togglePin } from './PinDAO.ts'
import { getReactionsForMessageIds } from './reactions.ts'

const world = await startMailWorld()
after(world.close)

const DAY_MS = 24 * 60 * 60_000

/**
 * Moves the first mail of the folder through the app's own move, so the folder should hold the
 * wanted mail in front.
 */
async function move(from: TestAccount, fromPath: string, to: TestAccount, toPath: string): Promise<void> {
  const { pid, uid, message_id } = from.rows(fromPath)[0]!
  const item = {
    mailPid: pid,
    mailUid: uid,
    message_id,
    mail_account_id: from.id,
    current_mailbox_path: fromPath,
  }
  assert.ok((await moveMessagesToMailbox([item], to.id, toPath)).ok)
}

test('tag, note and pin stay with a mail through moves, also into another account, and a renumbering', async () => {
  const [account, second] = [await world.addAccount(), await world.addAccount()]
  await account.append('INBOX', testMail())
  await account.sync()
  await second.sync()
  const { pid } = account.rows('INBOX')[0]!
  await setTagOnMail(pid, newTag('Stays'), true)
  setNoteForMail(pid, '<p>Call back</p>')
  togglePin(pid)
  // Gives one entry for each row in the folder. Comparing with a list of one entry therefore also
  // shows that the move left no second row there.
  const marksIn = (owner: TestAccount, path: string) =>
    owner.rows(path).map(row => [...tagsOf(row.pid), getNoteForPid(row.pid)?.note, isPinned(row.pid)])
  const all = [['Stays', '<p>Call back</p>', true]]

  await move(account, 'INBOX', account, 'Archive')
  assert.deepEqual(marksIn(account, 'Archive'), all)
  // This move is made by another client, so the app learns of it only by the sync that follows.
  await (await account.other('Archive')).messageMove('1', 'INBOX')
  await account.sync()
  assert.deepEqual(marksIn(account, 'INBOX'), all)
  // A new UIDVALIDITY makes the stored uids worthless, so the mail has to be recognized by
  // something else. The loop syncs until the row carries 77, as one sync may not be enough.
  await (await world.server()).setUidValidity(account.user, 'INBOX', 77)
  await until(async () => (await account.sync()) && account.rows('INBOX')[0]?.uid_validity === 77)
  assert.deepEqual(marksIn(account, 'INBOX'), all)
  await move(account, 'INBOX', second, 'INBOX')
  assert.deepEqual(marksIn(second, 'INBOX'), all)
})

test('pins and notes cover every copy, and refuse a mail without Message-ID', async () => {
  const account = await world.addAccount()
  const mail = testMail()
  await account.append('INBOX', mail)
  await account.append('Archive', mail)
  await account.append('INBOX', testMail({ headers: { 'Message-ID': null } }))
  await account.sync()
  // Relies on the rows coming in the order of the appends: the normal mail, the one without
  // Message-ID, then the copy in Archive.
  const [pid, nameless, copy] = [...account.rows('INBOX'), ...account.rows('Archive')].map(
    row => row.pid,
  ) as [number, number, number]

  const { ok, skipped, affectedPids } = bulkSetPin([pid, nameless], true)
  // One refused mail makes the whole result not ok, though the other is pinned. The copy in
  // Archive is affected without having been asked for.
  assert.deepEqual([ok, skipped, new Set(affectedPids)], [false, 1, new Set([pid, copy])])
  assert.equal(togglePin(nameless).reason, 'no-identity')
  // The pin is taken off through the copy, and the first mail loses it, too.
  assert.deepEqual([togglePin(copy).isPinned, isPinned(pid)], [false, false])

  // The second call edits the note that the first one created, as both pids are copies of one
  // mail. The text '[1]' would also parse as JSON and has to come back as a string.
  const [first, edited] = [setNoteForMail(pid, 'a'), setNoteForMail(copy, '[1]')]
  assert.deepEqual([first.wasCreated, edited.wasCreated, edited.created_at], [true, false, first.created_at])
  assert.equal(getNoteForPid(pid)?.note, '[1]')
  // Markup without any text removes the note, for the copy as well.
  assert.deepEqual([setNoteForMail(pid, '<p><br></p>').hadNote, getNoteForPid(copy)], [true, null])
  assert.equal(setNoteForMail(nameless, 'a').ok, false)

  db.prepare(
    `UPDATE mails SET is_reaction = 1, reaction_emoji = '👍', reaction_parent_message_id = 'p@x' WHERE pid IN (?, ?)`,
  ).run(pid, copy)
  // Both copies are marked as the same reaction. Without a folder both are returned, with the
  // inbox only the one that lies there.
  assert.deepEqual(
    [undefined, account.mailboxId('INBOX')].map(folder => getReactionsForMessageIds(['p@x'], folder).length),
    [2, 1],
  )
})

test('a follow-up set before the sent copy is stored ends with the answer of an awaited address', async () => {
  const account = await world.addAccount()
  const request = {
    tracked_message_id: '<asked@x>',
    mail_account_id: account.id,
    tracked_recipients: ['carol@müller.example'],
  }
  // Four seconds are less than the required lead of five.
  assert.throws(() => scheduleFollowUp({ ...request, remind_at: Date.now() + 4_000 }))
  // No mail is stored yet, so only the message id ties the two together. The second call cancels
  // the first reminder.
  for (const days of [1, 2]) scheduleFollowUp({ ...request, remind_at: Date.now() + days * DAY_MS })
  const reply = (From: string) =>
    testMail({ subject: 'Re: Offer', headers: { From, 'In-Reply-To': '<asked@x>' } })
  await account.append('Sent', testMail({ subject: 'Offer', headers: { 'Message-ID': '<asked@x>' } }))
  // This sender replies to the right mail but is not awaited, and no Reply-To names the awaited
  // address, so the reminder stays open.
  await account.append('INBOX', reply('mallory@example.org'))
  await account.sync()
  assert.equal(checkForReplies(), 0)
  const [sent, other] = [account.rows('Sent')[0]!.pid, account.rows('INBOX')[0]!.pid]
  // The 1 for the sent mail shows that the check has tied the reminder to the copy that arrived
  // later. The stranger's reply shows the status, too, but is not the mail that is watched.
  assert.deepEqual(
    followUpStatesForPids([sent, other]).map(state => [state.followUpStatus, state.hasActiveFollowUpForPid]),
    [
      ['pending', 1],
      ['pending', 0],
    ],
  )

  // The same address in capitals and with its domain in Punycode. It counts only because the
  // awaited address is compared in its different spellings.
  await account.append('INBOX', reply('Carol <CAROL@xn--mller-kva.example>'))
  await account.sync()
  assert.equal(checkForReplies(), 1)
  assert.deepEqual(
    listFollowUps()
      .map(reminder => reminder.status)
      .sort(),
    ['canceled', 'replied'],
  )
  // Both reminders are resolved and, seen from 91 days ahead, older than the 90 days they are
  // kept. Removing them also keeps them out of the cleanup counts of later tests.
  assert.equal(cleanupResolvedFollowUps(Date.now() + 91 * DAY_MS), 2)
})

test('a follow-up on a mail to a ticket system ends with its answer, which comes from another address', async () => {
  const account = await world.addAccount()
  const ticket = 'ticket+123@vendor.example'
  await account.append('Sent', testMail({ headers: { 'Message-ID': '<question@x>', To: ticket } }))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: [ticket] })
  // The Reply-To names the awaited address, which is what lets a mail from another sender count as
  // the answer.
  const answer = { 'In-Reply-To': '<question@x>', 'Reply-To': `Help <${ticket}>` }
  // Both mails carry the same headers apart from the sender. The one from the user's own address
  // comes first and must not count, in spite of its Reply-To.
  for (const [From, found] of [
    [account.user, 0],
    ['help@vendor.example', 1],
  ] as const) {
    await account.append('INBOX', testMail({ headers: { ...answer, From } }))
    await account.sync()
    assert.equal(checkForReplies(), found, From)
  }
  assert.equal(cleanupResolvedFollowUps(Date.now() + 91 * DAY_MS), 1)
})

test('a follow-up on a post to a list ends with an answer of anybody, not with the post or another of the user', async () => {
  const account = await world.addAccount()
  const list = 'devel@lists.example.org'
  // The list id is the list's address with a dot in place of the @, which is how the search
  // recognizes an awaited address as a list.
  const ofList = { From: `Me via devel <${list}>`, 'List-Id': '<devel.lists.example.org>' }
  // Puts the user's post into Sent and then the list's copy into the inbox, with the same
  // Message-ID but the list as sender and a footer. The copy in Sent is synced first; the other
  // comes with the sync in status.
  const post = async (id: string, more: Record<string, string> = {}) => {
    const headers = { From: account.user, To: list, 'Message-ID': `<${id}@x>`, ...more }
    const mail = { subject: 'Release?', body: `Post ${id}` }
    await account.append('Sent', testMail({ ...mail, headers }))
    await account.sync()
    const footer = '____\r\ndevel mailing list'
    await account.append(
      'INBOX',
      testMail({ ...mail, body: `${mail.body}\r\n${footer}`, headers: { ...headers, ...ofList } }),
    )
  }
  await post('first')
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: [list] })
  const status = async () => {
    await account.sync()
    checkForReplies()
    return listFollowUps(mailPid)[0]!.status
  }
  // The list's copy comes from the awaited address, yet it is the watched post itself.
  assert.equal(await status(), 'pending')
  const answer = { 'In-Reply-To': '<first@x>' }
  // The user answers the first post. The list's copy of that answer has an awaited sender and the
  // right In-Reply-To, and is ruled out only because the same message lies in Sent.
  await post('second', answer)
  assert.equal(await status(), 'pending')
  // Belongs to the conversation but answers the second post. On a list only a direct answer to the
  // watched mail counts, even when the Reply-To names the list.
  const toAnother = { 'In-Reply-To': '<second@x>', References: '<first@x> <second@x>', 'Reply-To': list }
  await account.append('INBOX', testMail({ subject: 'Re: Release?', headers: toAnother }))
  assert.equal(await status(), 'pending')
  // Replies directly to the first post, so its sender doesn't matter.
  await account.append('INBOX', testMail({ subject: 'Re: Release?', headers: { ...answer, Cc: list } }))
  assert.equal(await status(), 'replied')
  assert.equal(cleanupResolvedFollowUps(Date.now() + 91 * DAY_MS), 1)
})

test('a follow-up goes with its mail into Local Folders', async () => {
  const account = await world.addAccount()
  const made = createLocalMailbox('Settled')
  assert.ok(made.ok)
  const { id: folderId, mail_account_id: localId } = made.mailbox
  // Another copy may be missing, lie in the target folder already, or stay behind in the inbox. In
  // the last case a living copy remains on the server, and the reminder still has to follow the
  // one that was moved.
  for (const otherCopy of ['none', 'in the folder', 'in the inbox']) {
    const source = testMail({ subject: otherCopy })
    await account.append('Sent', source)
    if (otherCopy !== 'none') await account.append('INBOX', source)
    await account.sync()
    if (otherCopy === 'in the folder') await moveMailsToLocalFolder([account.rows('INBOX')[0]!.pid], folderId)
    const { pid } = account.rows('Sent')[0]!
    scheduleFollowUp({ mailPid: pid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['gus@x'] })
    // Remembers the reminder by its own id, since the pid it points to may change with the move.
    const { id } = listFollowUps(pid)[0]!
    assert.ok((await moveMailsToLocalFolder([pid], folderId)).success)
    // The check is called for its relocating; no answer is expected here.
    checkForReplies()
    const { mail_pid, mail_account_id } = listFollowUps().find(reminder => reminder.id === id)!
    const place = db.prepare('SELECT mailbox_id FROM mails WHERE pid = ?').pluck().get(mail_pid)
    // Both the account and the folder are compared, so a reminder that points to the copy in the
    // inbox would fail.
    assert.deepEqual([mail_account_id, place], [localId, folderId], otherCopy)
  }
})

test('an unanswered follow-up fires once, and is then dismissed, not canceled', async () => {
  const account = await world.addAccount()
  await account.append('Sent', testMail({ subject: 'Well?' }))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  // The recipients come as JSON text here instead of an array. With notify off, the broadcast
  // checked below has to go out all the same.
  scheduleFollowUp({
    mailPid,
    remind_at: Date.now() + DAY_MS,
    tracked_recipients: '["a@x","b@x","c@x"]',
    notify: false,
  })
  const { id } = listFollowUps(mailPid)[0]!
  // Nothing is due yet, and a pending reminder can't be dismissed.
  assert.deepEqual([processDueFollowUps(), dismissFollowUp(id)], [0, false])
  // Due right now and not minutes ago, so it fires without a look on the server first.
  db.prepare('UPDATE follow_up_reminders SET remind_at = ? WHERE id = ?').run(Date.now(), id)
  // The second run finds the status 'reminded' and leaves the reminder alone.
  assert.deepEqual([processDueFollowUps(), processDueFollowUps()], [1, 0])
  // A single entry shows that the two runs sent one broadcast. The first recipient is named and
  // the other two are counted.
  assert.deepEqual(
    world.sent('followup-reminder-fired').map(fired => [fired.subject, fired.recipients]),
    [['Well?', 'a@x +2']],
  )
  // A fired reminder is still open, so the cleanup spares it even at 91 days. The 0 also needs the
  // earlier tests to have removed their resolved reminders. Canceling comes too late, dismissing
  // works.
  assert.deepEqual(
    [cleanupResolvedFollowUps(Date.now() + 91 * DAY_MS), cancelFollowUp(id), dismissFollowUp(id)],
    [0, false, true],
  )
})

test('what was set while the clock was a year ahead comes on its day; a clock that is behind now changes nothing', async t => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ subject: 'Ahead' }))
  await account.sync()
  const mailPid = account.rows('INBOX')[0]!.pid
  const now = Date.now()
  // Only Date is mocked, so timers keep running normally. The reminder is created at now + 365
  // days and set for now + 368 days.
  t.mock.timers.enable({ apis: ['Date'], now: now + 365 * DAY_MS })
  const remind_at = Date.now() + 3 * DAY_MS
  scheduleFollowUp({ mailPid, remind_at, tracked_recipients: ['eve@example.org'] })
  // Sets the clock, lets a due run correct the times, and returns what is stored then. Nothing may
  // fire at any of these moments.
  const momentAt = (time: number) => {
    t.mock.timers.setTime(time)
    assert.equal(processDueFollowUps(), 0)
    return listFollowUps(mailPid)[0]!.remind_at
  }
  // A clock far behind the real time is no reason to move the reminder.
  assert.equal(momentAt(now - 2_000 * DAY_MS), remind_at)
  // With the clock right again, the three days count from now, and the minute that has passed
  // since isn't added.
  assert.equal(momentAt(now + 60_000), now + 3 * DAY_MS)

  t.mock.timers.setTime(now + 365 * DAY_MS)
  // Rescheduling under the wrong clock stamps the creation anew, so this time can be recognized
  // and corrected as well: 370 days become 5.
  rescheduleFollowUp(listFollowUps(mailPid)[0]!.id, Date.now() + 5 * DAY_MS)
  assert.equal(momentAt(now + 60_000), now + 5 * DAY_MS)
})

test('a follow-up that fell due while nobody was there first looks on the server, which a restored account can do once it is signed in', async () => {
  const account = await world.addAccount()
  await account.append('Sent', testMail({ subject: 'Ask', headers: { 'Message-ID': '<ask@x>' } }))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['eve@example.org'] })
  // A day overdue is well beyond the three minutes from which a reminder counts as missed, so the
  // server has to be read first.
  db.prepare('UPDATE follow_up_reminders SET remind_at = ? WHERE mail_pid = ?').run(
    Date.now() - DAY_MS,
    mailPid,
  )
  const headers = { From: 'eve@example.org', 'In-Reply-To': '<ask@x>' }
  // The answer lies on the server only; no sync is called for it here.
  await account.append('INBOX', testMail({ subject: 'Re: Ask', headers }))

  const { settings } = world.database
  const credentials = settings.get('mailCredentials')
  // Without usable credentials the account counts as signed out. That alone would let the reminder
  // fire; the restore begun in the next line is what makes it wait.
  settings.set('mailCredentials', 'sealed on another computer')
  expectGoneMails(account.id)
  assert.equal(processDueFollowUps(), 0)
  assert.equal(listFollowUps(mailPid)[0]?.status, 'pending')
  settings.set('mailCredentials', credentials)
  // Still 0, but this call starts the sync. When that is done the due run is called again by
  // itself, so the test only waits for the result.
  assert.equal(processDueFollowUps(), 0)
  await until(() => listFollowUps(mailPid)[0]?.status === 'replied')
})

test('a follow-up comes on its day though its account is signed out', async t => {
  const account = await world.addAccount()
  await account.append('Sent', testMail())
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['gil@example.org'] })
  const { settings } = world.database
  const credentials = settings.get('mailCredentials')
  // Runs also when an assertion fails, so that later tests find the account signed in.
  t.after(() => settings.set('mailCredentials', credentials))
  // Signed out but not being restored: no sync could bring an answer, so waiting would be in vain.
  settings.delete('mailCredentials')
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 2 * DAY_MS })
  // The return value isn't checked, as reminders left by earlier tests may be due two days ahead,
  // too.
  processDueFollowUps()
  assert.equal(listFollowUps(mailPid)[0]?.status, 'reminded')
})

test('a follow-up waits for the first sync after a restore, however long that takes', async t => {
  const account = await world.addAccount()
  await account.append('Sent', testMail())
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['ida@example.org'] })
  db.prepare('UPDATE follow_up_reminders SET remind_at = ? WHERE mail_pid = ?').run(
    Date.now() - DAY_MS,
    mailPid,
  )
  expectGoneMails(account.id)
  t.after(() => setEmailSyncRunning(account.id, false))
  // Together with the restore this looks like a first sync that is still running, which lifts the
  // limit of five minutes on waiting.
  setEmailSyncRunning(account.id, true)
  assert.equal(processDueFollowUps(), 0)
  // An hour is far beyond the five minutes that a reminder waits for a server otherwise.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 60 * 60_000 })
  assert.equal(processDueFollowUps(), 0)
  setEmailSyncRunning(account.id, false)
  // With the sync no longer marked as running, the usual limit applies again. The look began an
  // hour ago, so the reminder fires.
  assert.equal(processDueFollowUps(), 1)
})

test('one whose mail lies in Local Folders looks on the servers, too', async () => {
  const account = await world.addAccount()
  await account.append('Sent', testMail({ subject: 'Filed', headers: { 'Message-ID': '<filed@x>' } }))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  const made = createLocalMailbox('Filed')
  // Moved before the reminder is set, so the reminder belongs to the local account, which has no
  // server. All accounts that are signed in have to be read instead.
  assert.ok(made.ok && (await moveMailsToLocalFolder([mailPid], made.mailbox.id)).success)
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['hal@example.org'] })
  const headers = { From: 'hal@example.org', 'In-Reply-To': '<filed@x>' }
  await account.append('INBOX', testMail({ subject: 'Re: Filed', headers }))
  db.prepare('UPDATE follow_up_reminders SET remind_at = ? WHERE mail_pid = ?').run(
    Date.now() - DAY_MS,
    mailPid,
  )
  // Every attempt has to return 0: the reminder waits while the servers are being read, and then
  // ends as answered without firing.
  await until(() => {
    assert.equal(processDueFollowUps(), 0)
    return listFollowUps(mailPid)[0]?.status === 'replied'
  })
})

test('a follow-up on a mail that was answered before waits for the next answer', async () => {
  const account = await world.addAccount()
  // The time of receipt is set so that answers can lie before or after the reminder. It waits for
  // the texts because a check before the due time passes over mails without them, and 'pending'
  // would then prove nothing.
  const addMail = async (path: string, headers: Record<string, string>, minutesFromNow: number) => {
    const receivedAt = new Date(Date.now() + minutesFromNow * 60_000)
    await account.append(path, testMail({ subject: 'Plan', headers }), [], receivedAt)
    await account.sync()
    await until(() => account.rows(path).every(row => bodyStateOf(row.mail_body) !== 'pending'))
  }
  const answer = { From: 'finn@example.org', 'In-Reply-To': '<plan@x>' }
  await addMail('Sent', { 'Message-ID': '<plan@x>' }, -3)
  await addMail('INBOX', answer, -2)
  const mailPid = account.rows('Sent')[0]!.pid
  // Finn's answer is two minutes old by now and is noted as known when the reminder is set.
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: [answer.From] })
  const status = () => {
    checkForReplies()
    return listFollowUps(mailPid)[0]?.status
  }
  assert.equal(status(), 'pending')
  // From another device: here its row is a new one.
  await (await account.other('INBOX')).messageMove('1', 'Archive')
  await until(async () => (await account.sync()) && account.rows('INBOX').length === 0)
  // The noted pid is gone, so the time of the reminder's creation takes the place of the known
  // answer's date. The moved answer is older than that and stays known.
  assert.equal(status(), 'pending')
  // Dated a minute ahead, so it is certainly later than the creation of the reminder.
  await addMail('INBOX', answer, 1)
  assert.equal(status(), 'replied')
})

test('an answer that lies in Junk ends no follow-up before the user has found it there', async () => {
  const account = await world.addAccount()
  await account.append('Sent', testMail({ headers: { 'Message-ID': '<lost@x>' } }))
  await account.append('Junk', testMail({ headers: { From: 'ann@example.org', 'In-Reply-To': '<lost@x>' } }))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({ mailPid, remind_at: Date.now() + DAY_MS, tracked_recipients: ['ann@example.org'] })
  db.prepare('UPDATE follow_up_reminders SET remind_at = ? WHERE mail_pid = ?').run(Date.now(), mailPid)
  // The mail in Junk isn't taken for an answer, so the reminder fires.
  assert.equal(processDueFollowUps(), 1)
  // As Junk was also passed over when the reminder was set, no answer is noted as known. The
  // rescued mail therefore counts despite its older date, and resolves a reminder that has already
  // fired.
  await move(account, 'Junk', account, 'INBOX')
  checkForReplies()
  assert.equal(listFollowUps(mailPid)[0]?.status, 'replied')
})

test('an absence notice, a report of any kind and a copy of the mail itself are no answer', async () => {
  const account = await world.addAccount()
  const offer = testMail({ subject: 'Offer', headers: { 'Message-ID': '<offer@x>' } })
  await account.append('Sent', offer)
  // The same message once more and dated later, so only its identity keeps it from passing as an
  // answer.
  await account.append('INBOX', offer, [], new Date(Date.now() + 60_000))
  await account.sync()
  const mailPid = account.rows('Sent')[0]!.pid
  scheduleFollowUp({
    mailPid,
    remind_at: Date.now() + DAY_MS,
    tracked_recipients: ['dora@example.org', 'bob@example.org'],
    notify: false,
  })
  const report = (type: string) => ({ 'Content-Type': `multipart/report; report-type=${type}; boundary=x` })
  // Five mails that were sent by machines, then one that says it was not. Sender and In-Reply-To
  // fit in all six, so the headers added here make the difference.
  const answers: Record<string, string>[] = [
    { 'Auto-Submitted': 'auto-replied (vacation)' },
    { 'Auto-Submitted': 'auto-generated', 'X-Auto-Response-Suppress': 'All' },
    report('delivery-status'),
    report('disposition-notification'),
    { ...report('disposition-notification'), Subject: 'Not read: Offer' },
    { 'Auto-Submitted': 'no' },
  ]
  const states = []
  // The mails pile up in the inbox, so each check sees the earlier ones, too.
  for (const headers of answers) {
    const from = { From: 'dora@example.org', 'In-Reply-To': '<offer@x>' }
    await account.append('INBOX', testMail({ subject: 'Re: Offer', headers: { ...from, ...headers } }))
    await account.sync()
    // What kind a mail is shows only once its text has been loaded. Until then it is skipped
    // anyway, and the test would pass without having tested the kind.
    await until(() => account.rows('INBOX').every(row => bodyStateOf(row.mail_body) !== 'pending'))
    checkForReplies()
    states.push(listFollowUps(mailPid)[0]?.status)
  }
  // The last mail shows that the first five were turned down for their kind and not for their
  // sender or conversation.
  assert.deepEqual(states, [...Array(5).fill('pending'), 'replied'])
})

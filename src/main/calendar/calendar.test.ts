/*
 * Follows calendar invitations from the mail through the user's answer or a rule to the entry on a
 * CalDAV server, and the reply to its organizer. `inbox` gives a test a mail account and a
 * `receive`, which delivers an invitation and returns the ways to act on it; `entry` reads back
 * what the calendar holds. Writes go on in the background, so the tests wait with `until` or for
 * an empty queue before they look. Being offline is a mocked `networkMonitor.isOnline`; once it is
 * restored, the tests run the outbox and the calendar queue themselves. Servers, settings and
 * database are shared, so events need UIDs of their own, and a test that changes the calendar
 * settings puts them back.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, type TestContext, test } from 'node:test'
import { moveMailsToLocalFolder } from '#main/actions/move/localMove.ts'
import { settleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { holdArrival } from '#main/arrivals/waitingArrivals.ts'
import { loadDeferredActions, processDeferredAutomationQueue } from '#main/automation/engine/deferredQueue.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { keepDeferredActions } from '#main/automation/store/deferredActionRows.ts'
import { automationSubsystem } from '#main/automation/subsystem.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { saveConfig } from '#main/integrations/configs.ts'
import { basicAuthorization } from '#main/integrations/httpRequest.ts'
import { executeAction } from '#main/integrations/IntegrationRegistry.ts'
import { contextOf } from '#main/integrations/provider.ts'
import { integrationsSubsystem } from '#main/integrations/subsystem.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { createOrUpdate } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { getOutboxItems } from '#main/sending/outbox/OutboxDAO.ts'
import { outboxRequests } from '#main/sending/outbox/outboxRequests.ts'
import { processOutbox } from '#main/sending/outbox/processOutbox.ts'
import type { RequestEvent } from '#platform/types.ts'
import { invitationMail, invitationText, makeCalendar } from '#test/invitations.ts'
import { PROGRAM_INVITATIONS } from '#test/programInvitations.ts'
import { testRule } from '#test/rules.ts'
import { addSendingAccount, readWithPython, sourcesOnServer } from '#test/sending.ts'
import { startRadicale } from '#test/servers/radicale.ts'
import { startWebService } from '#test/servers/webService.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { calDAVAccounts } from './caldav/CalDAVSettingsPolicy.ts'
import { processCalDAVWriteQueue, retryCalDAVQueue } from './caldav/CalDAVWriteQueue.ts'
import { discardCalDAVQueue, getCalDAVPendingForEvent, getCalDAVQueueStatus } from './caldav/pendingWrites.ts'
import type { CalDAVAccount } from './channels.ts'
import { formerFactsOf } from './replies/answeredBefore.ts'
import { laterWordOnEvent } from './replies/laterWord.ts'
import { replyRequests } from './replies/replyRequests.ts'
import { parseICS } from './shared/IcsParser.ts'
import type { InvitationResponse } from './shared/invitationKinds.ts'

/**
 * Both servers start once, while the module loads, because the form below needs the address of the
 * calendar server. The `after` hook stops them when the last test is over.
 */
const world = await startMailWorld()
const radicale = await startRadicale({ alice: 'calendar-secret' })
after(() => Promise.all([world.close(), radicale.stop()]))
const entry = await makeCalendar(radicale.url)

/**
 * Empty, since the handlers that get it here work without a caller. The run over a whole folder
 * further down passes an object with a page instead.
 */
const event = {} as RequestEvent
const { requests } = integrationsSubsystem
/**
 * A calendar that was found by a search has the path of its collection as its id. It therefore
 * stays the same when the server gets another host name, which the test about a new address relies
 * on.
 */
const CALENDAR = '/alice/work/'
const form = {
  id: 'a',
  name: 'Office',
  serverUrl: radicale.url,
  username: 'alice',
  defaultCalendarId: CALENDAR,
  autoAddInvitations: true,
}
/**
 * The form has no password of its own. A call that changes the password or the server has to pass
 * one in `changes`, or the save reports the account as unsaved, as the last test shows.
 */
const save = (changes: object) =>
  requests['integrations:save'](event, 'caldav', true, { accounts: [{ ...form, ...changes }] })
// The search comes before the save: the form names no calendars, and the account gets those that
// the search has found under the id `a`.
await requests['integrations:caldav:discover'](event, 'a', radicale.url, 'alice', 'calendar-secret', 'basic')
await save({ password: 'calendar-secret' })

/** As another program changes the calendar; without a text it deletes the entry. */
const putEntry = (name: string, body?: string) =>
  fetch(new URL(`alice/work/${name}.ics`, radicale.url), {
    method: body ? 'PUT' : 'DELETE',
    headers: { Authorization: basicAuthorization('alice', 'calendar-secret') },
    body,
  })

/**
 * `event, =` makes the script fail unless the text has exactly one event. `event.errors` lists the
 * properties that the library could not read, so an empty list at the end means that the whole
 * event was understood.
 */
const ICALENDAR_READER = `
import icalendar, json, sys
calendar = icalendar.Calendar.from_ical(sys.stdin.buffer.read())
event, = calendar.walk('VEVENT')
print(json.dumps([calendar['method'], event['uid'], event['summary'], event['attendee'],
  event['attendee'].params['partstat'], event['dtstart'].dt.isoformat(), event.errors]))`

/**
 * Gives a test an account of its own that can send, and the means to receive invitations in it.
 * Two calls in one test make two addresses of the same user, which the tests about shared events
 * need.
 */
async function inbox(t: TestContext) {
  const account = await addSendingAccount(world, t)
  async function receive(
    invitation: string | Omit<Parameters<typeof invitationText>[0], 'attendee'>,
    from = 'bob@example.org',
  ) {
    // An invitation given by its parts is addressed to this account. A finished text goes into the
    // mail as it is, for tests that need several guests, another spelling of the address or
    // careless lines.
    const text =
      typeof invitation === 'string' ? invitation : invitationText({ ...invitation, attendee: account.user })
    await account.append('INBOX', invitationMail('Invitation', text, { From: from, To: account.user }))
    await account.sync()
    // The mail that was just synced is taken to be the one with the highest pid in the inbox.
    // Mails of one account must therefore be received one after the other, not in parallel.
    const pid = Math.max(...account.rows('INBOX').map(row => row.pid))
    const received = db.prepare<[number], number>('SELECT date FROM mails WHERE pid = ?').pluck().get(pid)!
    // Holds just what an automation rule would know of the mail. The attachment is named without
    // its content, so the action has to fetch the invitation itself.
    const context = contextOf({
      mailPid: pid,
      mailAccountId: account.id,
      from: [{ address: from }],
      attachments: [{ filename: 'invite.ics', size: 1 }],
    })
    // The ways to act on the mail. `laterWord` and `former` ask what other mails or answers say
    // about its event, `answer` replies as the user does, and `byRule` adds it to the calendar as
    // a rule does.
    return {
      pid,
      // A rule acts with the date that is stored for the mail. A test in which the mail has to
      // count as newer than an answer of the user passes a later date.
      byRule: (date = received) => executeAction('caldav', 'add_to_calendar', CALENDAR, { ...context, date }),
      laterWord: () => laterWordOnEvent(pid, parseICS(text)!),
      former: () => formerFactsOf({ mail_account_id: account.id, mail_pid: pid, ics: parseICS(text)! }),
      // Sends the reply and changes the calendar. The result has `queued` when the mail still
      // waits in the outbox; the calendar may follow later in either case.
      answer: (response: InvitationResponse) =>
        replyRequests['calendar:send-reply'](event, {
          mail_account_id: account.id,
          mail_pid: pid,
          ics: parseICS(text)!,
          response,
        }),
    }
  }
  return { account, receive }
}

// First one answer is taken back and another one replaced before they leave, then one is refused
// by the mail server. The record in the conversation has to tell the same story as the outbox each
// time.
test('a new answer replaces the one that waits, and one that is given up was never given', async t => {
  const { account, receive } = await inbox(t)
  const [first, second] = [await receive({ uid: 'changed' }), await receive({ uid: 'given-up' })]
  // The answers are read from `thread_events` below, so both mails need their conversation first.
  await until(() => account.rows('INBOX').every(row => row.thread_id))
  // Reads the answers of the whole database in the order in which they were recorded, so `at(-1)`
  // is the latest one.
  const recorded = () =>
    db
      .prepare<[], { data: unknown }>(
        "SELECT data FROM thread_events WHERE event_type = 'calendar_rsvp' ORDER BY id",
      )
      .all()
      .map(({ data }) => parseRowJsonObject(data))
  // Offline, both answers stay in the outbox, where the second one can still be deleted.
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  for (const invitation of [first, second]) await invitation.answer('ACCEPTED')
  const last = getOutboxItems().at(-1)!
  assert.equal(recorded().length, 2)
  // Deleting the waiting mail also takes back its record, so two recorded answers become one.
  await outboxRequests['outbox:delete'](event, last.id)
  assert.equal(recorded().length, 1)
  offline.mock.restore()

  // Back online, the result has no `queued`, as the mail left at once. The ACCEPTED that still
  // waited must be gone by then, or the outbox run that follows would send it after the DECLINED.
  assert.equal('queued' in (await first.answer('DECLINED')), false)
  await processOutbox()
  // One mail in all has reached the server. The last part of it is the calendar text, whose
  // PARTSTAT carries the answer.
  assert.deepEqual(
    account.smtp.received.map(({ raw }) => /PARTSTAT=\w+/.exec(readWithPython(raw).parts.at(-1)!.text)![0]),
    ['PARTSTAT=DECLINED'],
  )
  assert.deepEqual(
    recorded().map(({ response }) => response),
    ['DECLINED'],
  )

  // A 554 is a permanent refusal in SMTP. The answer is given offline first, so that it is the
  // outbox that meets the refusal and not the call to `answer`.
  account.smtp.refuse('data', 554, 'No')
  t.mock.getter(networkMonitor, 'isOnline', () => false)
  await second.answer('TENTATIVE')
  t.mock.restoreAll()
  // However the outbox divides its attempts, the record must say `failed` after three runs and no
  // longer `queued`.
  for (const _ of [1, 2, 3]) await processOutbox()
  assert.partialDeepStrictEqual(recorded().at(-1), { queued: false, failed: true })
  account.smtp.accept()
  // A retry by hand after the server accepts again clears the failure in the same record, instead
  // of leaving it there for an answer that was sent.
  await outboxRequests['outbox:retry'](event, getOutboxItems()[0]!.id)
  await until(() => getOutboxItems().length === 0)
  assert.partialDeepStrictEqual(recorded().at(-1), { queued: false, failed: false })
  await account.settled()
})

// The first round is online: the calendar has already dropped the entry when the decline is given
// up, and has to get it back. In the second round the decline still waits in the queue. Both must
// end with the entry as it was accepted before.
test('once an answer is given up, the calendar holds to the one before, whether it had followed or not', async t => {
  const { account, receive } = await inbox(t)
  for (const isOffline of [false, true]) {
    const [wanted, unanswered] = [`still-wanted-${isOffline}`, `unanswered-${isOffline}`]
    const [first, second] = [await receive({ uid: wanted }), await receive({ uid: unanswered })]
    await until(() => account.rows('INBOX').every(row => row.thread_id))
    await first.answer('ACCEPTED')
    await until(async () => (await entry(wanted)).includes('PARTSTAT=ACCEPTED'))

    // 220 is the greeting of an SMTP server. Cutting the line before it keeps the answer in the
    // outbox, while the calendar server can still be reached, so the two get out of step.
    account.line.onAnswer(/^220/, { cut: 'before' })
    const offline = isOffline && t.mock.getter(networkMonitor, 'isOnline', () => false)
    assert.partialDeepStrictEqual(await first.answer('DECLINED'), { queued: true })
    // This invitation had no earlier answer. Giving up its only one must leave the calendar
    // without an entry, which the last assertion of the round checks.
    if (offline) await second.answer('ACCEPTED')
    else await until(async () => (await entry(wanted)) === '')
    // The deletions are not awaited, so what they do to the calendar queue may still be under way
    // after the loop.
    for (const { id } of getOutboxItems()) outboxRequests['outbox:delete'](event, id)
    account.line.clear()
    if (offline) {
      // The network may come back only when a change for the event waits, or the queue run below
      // could find nothing to send.
      await until(() => getCalDAVPendingForEvent(wanted).pending)
      offline.mock.restore()
    }
    await processCalDAVWriteQueue({ networkRestored: true })
    await until(async () => (await entry(wanted)).includes('PARTSTAT=ACCEPTED'))
    assert.equal(await entry(unanswered), '')
  }
  await account.settled()
})

// The queue holds one row for each event in a calendar, so the answers to both dates wait in the
// same one. Dropping that row with the second answer would lose the first as well.
test('an answer that is given up offline leaves those to the other dates of its series', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'one-given-up'
  await (await receive({ uid })).answer('ACCEPTED')
  await until(async () => (await entry(uid)).includes('PARTSTAT=ACCEPTED'))
  // RECURRENCE-ID names the date by its original start, 14:00 UTC, and DTSTART moves it to 17:00.
  // The moved hour is what tells an accepted date from an untouched one in the stored text.
  const moved = (day: string) =>
    receive({ uid, times: [`RECURRENCE-ID:202608${day}T140000Z`, `DTSTART:202608${day}T170000Z`] })
  const [wanted, mistaken] = [await moved('21'), await moved('28')]
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  await wanted.answer('ACCEPTED')
  await mistaken.answer('ACCEPTED')
  // The last item of the outbox is the answer to the 28th, which was given last.
  outboxRequests['outbox:delete'](event, getOutboxItems().at(-1)!.id)
  await until(() => getCalDAVPendingForEvent(uid).pending)
  offline.mock.restore()
  await processCalDAVWriteQueue({ networkRestored: true })
  const stored = await entry(uid)
  // The 21st is stored at its new hour, while the 28th must show no trace of the move that was
  // given up.
  assert.match(stored, /20260821T170000Z/)
  assert.doesNotMatch(stored, /20260828T170000Z/)
  await processOutbox()
  await account.settled()
})

// The mail server has taken the mail, but the program does not learn of it. Sending again would
// give the organizer the same answer twice.
test('an answer whose acceptance was not heard of leaves once where the provider files what it sends', async t => {
  const { account, receive } = await inbox(t)
  const invitation = await receive({ uid: 'cut-off' })
  // Cuts the line just before the 250 that confirms the mail. The server has it by then, so
  // `received` holds one mail although the answer is reported as queued.
  account.line.onAnswer(/^250 .*queued/i, { cut: 'before' }, 1)
  assert.partialDeepStrictEqual(await invitation.answer('ACCEPTED'), { ok: true, queued: true })
  // Plays a provider that files a copy of what it sends. This copy is the one sign by which the
  // outbox can tell that the mail has left.
  await account.append('Sent', account.smtp.received[0]!.raw)
  // The run settles one item, and the server has still received no more than the one mail.
  assert.deepEqual([await processOutbox(), account.smtp.received.length], [1, 1])
  await account.settled()
  // The invitation is marked as answered on the server although the sending seemed to fail at
  // first.
  assert.ok((await account.onServer('INBOX'))[0]!.flags.has('\\Answered'))
})

test('an answer stands in the outbox until the server has it, so that the next start finds it', async t => {
  const { account, receive } = await inbox(t)
  const invitation = await receive({ uid: 'on-its-way' })
  // Not awaited: the item has to be in the outbox by the time the call first gives up control. A
  // crash in the middle of sending then leaves something for the next start to find.
  const answering = invitation.answer('ACCEPTED')
  assert.deepEqual(
    getOutboxItems().map(({ status }) => status),
    ['sending'],
  )
  assert.partialDeepStrictEqual(await answering, { ok: true })
  // Once the server has the mail, the item is gone and exactly one mail has arrived.
  assert.deepEqual([getOutboxItems(), account.smtp.received.length], [[], 1])
  const sent = await until(() => account.rows('Sent')[0])
  assert.match(sent.mail_body, /&lt;<a .*&gt; has accepted/)
  await account.settled()
})

// The first answer is held up in the middle of its sending while the second one is given. The
// organizer goes by what comes last, so the DECLINED has to arrive second.
test('an answer that is given while another one is on its way does not overtake it', async t => {
  const { account, receive } = await inbox(t)
  const invitation = await receive({ uid: 'twice' })
  // 354 is the go-ahead for the text of a mail. Holding it back for a second keeps the first
  // answer on its way long enough for the second to be given.
  account.line.onAnswer(/^354/, { delay: 1_000 }, 1)
  const first = invitation.answer('ACCEPTED')
  // The first answer has passed the point where it could be replaced in the outbox; it can no
  // longer be called back.
  await until(() => account.line.commands.some(line => line === 'DATA'))
  await invitation.answer('DECLINED')
  await processOutbox()
  await first
  await until(() => account.smtp.received.length === 2)
  assert.match(readWithPython(account.smtp.received[1]!.raw).parts.at(-1)!.text, /PARTSTAT=DECLINED/)
  await account.settled()
  await processCalDAVWriteQueue({ networkRestored: true })
  // The calendar follows the last answer as well, and a declined event has no entry.
  assert.equal(await entry('twice'), '')
})

// None of these three addresses leads to the organizer: one is a directory path, the others were
// made up by a calendar service. The mails come from the default sender of `receive`, so the
// answer has to go there.
test('the answer to an organizer who is named by no address of his own goes to the sender', async t => {
  const { account, receive } = await inbox(t)
  const names = ['/O=UNI/OU=STAFF/CN=BOB', 'outlook_9A4F@outlook.com', 'unknownorganizer@calendar.google.com']
  for (const [n, organizer] of names.entries()) {
    const text = invitationText({ uid: `organizer-${n}`, attendee: account.user })
    // Puts the odd address in place of the organizer's in the calendar text alone; the From line
    // of the mail stays as it is.
    const invitation = await receive(text.replace('mailto:bob@example.org', `mailto:${organizer}`))
    assert.partialDeepStrictEqual(await invitation.answer('ACCEPTED'), { ok: true })
    assert.deepEqual(account.smtp.received.at(-1)!.to, ['bob@example.org'], organizer)
  }
})

// `laterWord` may speak up for a newer mail from the same sender about the same event, and for
// nothing else. The mails come in one by one, and the earlier ones are asked again after them.
test('an invitation tells when its sender has changed or cancelled the event since', async t => {
  const { receive } = await inbox(t)
  const uid = 'later-word'
  const first = await receive({ uid })
  // Three mails that must not count for the first one: a cancellation by a stranger, a newer
  // version of another event, and below a change that concerns a single date of the series.
  await receive({ uid, method: 'CANCEL', sequence: 9 }, 'mallory@example.org')
  await receive({ uid: 'another', sequence: 9 })
  const moved = [
    'RECURRENCE-ID;TZID=Europe/Berlin:20260821T160000',
    'DTSTART;TZID=Europe/Berlin:20260821T170000',
  ]
  await receive({ uid, sequence: 1, times: moved })
  assert.equal(await first.laterWord(), null)
  const second = await receive({ uid, sequence: 1 })
  // The whole event has a version 1 now. The first mail, of version 0, is outdated by it, and the
  // mail that brought it is not.
  assert.deepEqual([await first.laterWord(), await second.laterWord()], ['changed', null])
  // A colleague passes on the same version. It is the current one, so there is nothing later to
  // tell, although another address sent it.
  const forwarded = await receive({ uid, sequence: 1 }, 'colleague@example.org')
  assert.equal(await forwarded.laterWord(), null)
  await receive({ uid, method: 'CANCEL', sequence: 2 })
  // The cancellation by the organizer reaches all three mails, also the forwarded one from the
  // colleague.
  for (const mail of [first, second, forwarded]) assert.equal(await mail.laterWord(), 'cancelled')
})

// Some programs leave SEQUENCE as it is when the room or the hour changes. Such a change has to be
// told from the content and the later DTSTAMP.
test('an invitation tells when the event has another place or hour since, though that counts as no new version', async t => {
  const { account, receive } = await inbox(t)
  for (const [uid, before, after] of [
    ['room', 'Room 4', 'Room 5'],
    ['hour', 'T160000', 'T150000'],
  ] as const) {
    // Both texts have the same sequence. They differ in one detail of the event and in their time
    // stamp, which is one day later in the second.
    const text = invitationText({ uid, attendee: account.user })
    const changed = text.replace(before, after).replace('DTSTAMP:20260101', 'DTSTAMP:20260102')
    const mails = [await receive(text), await receive(changed)] as const
    assert.deepEqual([await mails[0].laterWord(), await mails[1].laterWord()], ['changed', null], uid)
  }
})

// `former` compares a mail with what the user last answered to and gives the details that differ,
// or null. The versions differ in hour, place or sender, so that each comparison has one reason
// for its result.
test('a changed invitation tells what the user has answered to, and only what is no longer so', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'answered-before'
  const versionOf = (hour: string, sequence: number) =>
    invitationText({ uid, attendee: account.user, sequence }).replace('T160000', hour)
  const first = await receive(versionOf('T160000', 0))
  const early = await receive(versionOf('T150000', 1))
  // Nothing has been answered yet, so there is no former version to compare with, although an
  // older mail is there.
  assert.equal(await early.former(), null)
  await first.answer('ACCEPTED')
  // 16:00 in Berlin is 14:00 UTC in August. This is the hour that was accepted, while the mail in
  // question says 15:00 local time.
  const before = { start: new Date('2026-08-14T14:00Z'), end: new Date('2026-08-14T15:00Z') }
  assert.partialDeepStrictEqual(await early.former(), { times: before })
  const [again, elsewhere, stranger] = [
    await receive(versionOf('T160000', 2)),
    await receive(versionOf('T160000', 3).replace('Room 4', 'Room 5')),
    await receive(versionOf('T150000', 4), 'mallory@example.org'),
  ]
  // In turn: the mail that was answered; a newer one with the same hour and place; one that
  // differs in its room, where the unchanged hour is left out; and one from a stranger, which is
  // not compared with the answer.
  assert.deepEqual(
    [await first.former(), await again.former(), await elsewhere.former(), await stranger.former()],
    [null, null, { location: 'Room 4' }, null],
  )

  const moved = [
    'RECURRENCE-ID;TZID=Europe/Berlin:20260821T160000',
    'DTSTART;TZID=Europe/Berlin:20260821T180000',
    'DTEND;TZID=Europe/Berlin:20260821T190000',
  ]
  const oneDate = await receive({ uid, sequence: 1, times: moved })
  // The date has no answer of its own, so the one to the series counts for it. Its former time is
  // the regular one of that week, 16:00 in Berlin, not that of the first date.
  assert.partialDeepStrictEqual(await oneDate.former(), {
    times: { start: new Date('2026-08-21T14:00Z'), end: new Date('2026-08-21T15:00Z') },
  })
  await oneDate.answer('ACCEPTED')
  // With an answer of its own the date is compared with itself, and nothing differs any more.
  assert.equal(await oneDate.former(), null)
  await account.settled()
})

// The account has a second address, and both are invited. A cancellation that names one of them as
// its guest takes that one off the list and leaves the event to the other.
test('who is taken off the list of guests cancels the event for no other address of the user', async t => {
  const { account, receive } = await inbox(t)
  const team = 'team@example.org'
  createOrUpdate({ mail_account_id: account.id, email_address: team })
  // Doubles the guest line for the second address. The replacement is a function because it needs
  // the line that was found.
  const inviteBoth = (uid: string) =>
    receive(
      invitationText({ uid, attendee: account.user }).replace(
        /ATTENDEE.*/,
        line => `${line}\r\n${line.replace(account.user, team)}`,
      ),
    )
  const takeOffTeam = (uid: string) => receive(invitationText({ uid, attendee: team, method: 'CANCEL' }))
  // One round has an answer of the user, the other just the entry of a rule. An unanswered
  // invitation counts as wanted here just as an accepted one does.
  for (const partstat of ['ACCEPTED', 'NEEDS-ACTION'] as const) {
    const uid = `smaller-${partstat}`
    const invitation = await inviteBoth(uid)
    await (partstat === 'ACCEPTED' ? invitation.answer(partstat) : invitation.byRule())
    await until(async () => (await entry(uid)).includes(`PARTSTAT=${partstat}`))
    // `leftForOthers` takes the named guest out of the stored text and finds the account's own
    // address still invited, so the entry is rewritten and not deleted.
    await (await takeOffTeam(uid)).byRule()
    assert.equal(await invitation.laterWord(), null)
    assert.match(await entry(uid), new RegExp(`PARTSTAT=${partstat}`))
    // This cancellation names the address that is left. No address of the user remains on the list
    // then, and the entry goes.
    await (await receive({ uid, method: 'CANCEL' })).byRule()
    assert.equal(await invitation.laterWord(), 'cancelled')
    assert.equal(await entry(uid), '')
  }

  const kept = createLocalMailbox('Kept')
  assert.ok(kept.ok)
  const [invitation, removal] = [await inviteBoth('kept'), await takeOffTeam('kept')]
  // In a local folder the mails lie outside the inbox of the account. The question for a later
  // word has to come to the same result there.
  await moveMailsToLocalFolder([invitation.pid, removal.pid], kept.mailbox.id)
  assert.equal(await invitation.laterWord(), null)
  await account.settled()
})

// The same rule for single dates of a series: a date disappears when both addresses have lost it,
// whether it was moved before or not, and whether the cancellations meet in the calendar or in the
// queue.
test('a date that is cancelled for one own address takes place until it is for the other one, too', async t => {
  const { account, receive } = await inbox(t)
  const team = 'club@example.org'
  createOrUpdate({ mail_account_id: account.id, email_address: team })
  const toBoth = (text: string) =>
    text.replace(/ATTENDEE.*/, line => `${line}\r\n${line.replace(account.user, team)}`)
  const uid = 'one-date-less'
  await (await receive(toBoth(invitationText({ uid, attendee: account.user })))).answer('ACCEPTED')
  await until(async () => (await entry(uid)).includes('PARTSTAT=ACCEPTED'))
  // Both lines name a date by its original start. The 28th is moved to 17:00 UTC next, while the
  // 21st stays as the series has it, so the two are stored differently.
  const [unmoved, moved] = ['21', '28'].map(day => `RECURRENCE-ID:202608${day}T140000Z`) as [string, string]
  const times = [moved, 'DTSTART:20260828T170000Z', 'DTEND:20260828T180000Z']
  await (await receive(toBoth(invitationText({ uid, attendee: account.user, times })))).byRule()

  // The series has six Fridays from 14 August. The third shows the moved hour, which proves that
  // the change was stored before anything is cancelled.
  const dates = ['08-14 14:00', '08-21 14:00', '08-28 17:00', '09-04 14:00', '09-11 14:00', '09-18 14:00']
  assert.deepEqual(startsIn(await entry(uid)), dates)
  const cancel = async (attendee: string, date: string) => {
    const times = [date, 'DTSTART;VALUE=DATE:20260821']
    const text = invitationText({ uid, attendee, method: 'CANCEL', times })
    // Whom an organizer takes off has often declined before.
    const mail = await receive(attendee === team ? text.replace('NEEDS-ACTION', 'DECLINED') : text)
    // The rule reports success also when the date stays for the other address: the cancellation
    // was heeded, though no date goes.
    assert.partialDeepStrictEqual(await mail.byRule(), { success: true })
  }
  for (const date of [unmoved, moved]) await cancel(team, date)
  // Both dates are cancelled for the second address alone, so the six dates stand, the moved one
  // still at 17:00.
  assert.deepEqual(startsIn(await entry(uid)), dates)
  await cancel(account.user, moved)
  // The 28th is now cancelled for both and goes. It is the third in the list, hence index 2.
  assert.deepEqual(startsIn(await entry(uid)), dates.toSpliced(2, 1))

  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  const last = 'RECURRENCE-ID:20260918T140000Z'
  // For the 21st the first half of the cancellation is in the calendar and the second one waits.
  // For 18 September both halves wait, so they have to be joined in the single row that the queue
  // keeps for the event.
  for (const [attendee, date] of [
    [account.user, unmoved],
    [team, last],
    [account.user, last],
  ] as const)
    await cancel(attendee, date)
  offline.mock.restore()
  await processCalDAVWriteQueue({ networkRestored: true })
  // Of six dates the 28th went before, and the 21st and 18 September go now, which leaves three.
  assert.deepEqual(startsIn(await entry(uid)), ['08-14 14:00', '09-04 14:00', '09-11 14:00'])
  await account.settled()
})

test('a cancelled date is known again however its program names it, and a cancelled series cancels its dates', async t => {
  const { receive } = await inbox(t)
  // Only the latest mails of a sender are read.
  const date = (uid: string, named: string, sequence: number, method = 'REQUEST') =>
    receive(
      { uid, sequence, method, times: [`RECURRENCE-ID${named}`, 'DTSTART:20260821T150000Z'] },
      `${uid}@example.org`,
    )
  // Names the 21st by a local time in Berlin; 16:00 there is 14:00 UTC.
  const inZone = (time: string) => `;TZID=Europe/Berlin:20260821T${time}`
  // The first pair names one moment in two ways. In the second the invitation names the day by its
  // midnight and the cancellation by the hour, and the two still have to count as one date.
  for (const [uid, moved, cancelled] of [
    ['in-utc', inZone('160000'), ':20260821T140000Z'],
    ['at-midnight', inZone('000000'), inZone('160000')],
  ] as const) {
    const invitation = await date(uid, moved, 1)
    // Cancels the following week. A comparison that looks at the event alone and not at the date
    // would take this for the user's date.
    await date(uid, ':20260828T140000Z', 2, 'CANCEL')
    assert.equal(await invitation.laterWord(), null, uid)
    await date(uid, cancelled, 2, 'CANCEL')
    assert.equal(await invitation.laterWord(), 'cancelled', uid)
  }
  const uid = 'whole-series'
  const invitation = await date(uid, inZone('160000'), 1)
  await receive({ uid, sequence: 2 }, `${uid}@example.org`)
  // A new version of the series says nothing about a date that has a change of its own, so there
  // is no later word. The cancellation of the whole series does reach it.
  assert.equal(await invitation.laterWord(), null)
  await receive({ uid, sequence: 3, method: 'CANCEL' }, `${uid}@example.org`)
  assert.equal(await invitation.laterWord(), 'cancelled')
})

// Takes one invitation through an offline answer, checks the reply with an independent reader and
// then declines, so the entry goes again.
test('an answer given offline reaches the organizer and the calendar once the network is back', async t => {
  const { account, receive } = await inbox(t)
  // The escaped comma must come back as a plain one. The repeated word makes the line longer than
  // the 75 bytes that iCalendar allows, so it has to be folded, among letters of two bytes that
  // must not be split.
  const invitation = await receive({ uid: 'offline', summary: `Plan\\, ${'größer '.repeat(15)}denn je` })
  const forged = await receive({ uid: 'offline', method: 'CANCEL' }, 'mallory@example.org')
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  assert.partialDeepStrictEqual(await invitation.answer('ACCEPTED'), { ok: true, queued: true })
  // The stranger's cancellation is turned down while the accepted event merely waits; the calendar
  // cannot be asked at this point, and it has no entry yet.
  assert.equal((await forged.byRule()).success, false)
  assert.equal(await entry('offline'), '')

  offline.mock.restore()
  // Both queues run at the same time, as neither may depend on the other being done.
  await Promise.all([processOutbox(), processCalDAVWriteQueue({ networkRestored: true })])
  const mail = readWithPython(account.smtp.received[0]!.raw)
  const input = mail.parts.find(({ type }) => type === 'text/calendar')!.text
  // The reply has the method REPLY and the user as its one guest, and the start still stands at
  // 16:00 with the summer offset of Berlin. The empty list says that the reader found nothing
  // wrong.
  assert.deepEqual(
    JSON.parse(execFileSync('/usr/bin/python3', ['-c', ICALENDAR_READER], { input }).toString()),
    [
      'REPLY',
      'offline',
      `Plan, ${'größer '.repeat(15)}denn je`,
      `mailto:${account.user}`,
      'ACCEPTED',
      '2026-08-14T16:00:00+02:00',
      [],
    ],
  )
  assert.deepEqual([mail.headers.to, mail.defects], ['Bob <bob@example.org>', []])
  // The entry carries the answer and a reminder 15 minutes before. The `s` flag lets the pattern
  // run across lines.
  assert.match(await entry('offline'), /PARTSTAT=ACCEPTED.*TRIGGER:-PT15M/s)
  await account.settled()
  // One copy in the folder of sent mails, although the answer went the way through the outbox.
  assert.equal((await sourcesOnServer(account, 'Sent')).length, 1)

  assert.partialDeepStrictEqual(await invitation.answer('DECLINED'), { ok: true })
  await until(async () => (await entry('offline')) === '')
  await account.settled()
})

// Other programs write their own reminders and categories into an entry. A new answer replaces the
// text of the event, but `withOwnMarks` has to carry these over.
test('another answer, or a moved date, leaves the reminders and categories that another program gave the entry', async t => {
  const { account, receive } = await inbox(t)
  const invitation = await receive({ uid: 'marked' })
  await invitation.answer('ACCEPTED')
  await until(async () => (await entry('marked')).includes('PARTSTAT=ACCEPTED'))
  // Changes the entry as another program would: one reminder is set from 15 minutes to two hours,
  // and a category is added.
  const body = (await entry('marked'))
    .replace('TRIGGER:-PT15M', 'TRIGGER:-PT2H')
    .replace('SUMMARY:', 'CATEGORIES:Important\r\nSUMMARY:')
  await putEntry('marked', body)
  await invitation.answer('TENTATIVE')
  await until(async () => (await entry('marked')).includes('PARTSTAT=TENTATIVE'))
  const stored = await entry('marked')
  assert.match(stored, /CATEGORIES:Important/)
  // The changed reminder stays, next to the one of a day before that was not touched. The 15
  // minutes must not come back with the new text.
  assert.deepEqual(stored.match(/(?<=TRIGGER:).*/g), ['-PT2H', '-P1D'])

  const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z']
  await (await receive({ uid: 'marked', times })).answer('ACCEPTED')
  await until(async () => (await entry('marked')).includes('RECURRENCE-ID'))
  const withDate = await entry('marked')
  // The series and the moved date are two events in the stored text. The date is new in there and
  // takes over the marks of its series, so category and reminders stand there twice.
  assert.equal(withDate.match(/CATEGORIES:Important/g)!.length, 2)
  assert.deepEqual(withDate.match(/(?<=TRIGGER:).*/g), ['-PT2H', '-P1D', '-PT2H', '-P1D'])
  await account.settled()
})

test('a guest is known by either spelling of his address, and where the calendar names him by a path', async t => {
  const { account, receive } = await inbox(t)
  // The organizer writes the address in another way than the user's settings do: a domain in its
  // ASCII form, or a mailbox without its dot and under the other domain of the same service.
  for (const [uid, own, guest] of [
    ['spelled', 'jo@müller.example', 'jo@xn--mller-kva.example'],
    ['without-dots', 'jo.do@googlemail.com', 'jodo@gmail.com'],
  ] as const) {
    createOrUpdate({ mail_account_id: account.id, email_address: own })
    const invitation = await receive(invitationText({ uid, attendee: guest }))
    await invitation.answer('ACCEPTED')
    await until(() => getCalDAVQueueStatus().length === 0)
    const stored = await entry(uid)
    assert.match(stored, /PARTSTAT=ACCEPTED/)
    // Some servers replace the address of a guest by a path to the person and keep the address in
    // an EMAIL parameter. The guest has to be found by that parameter then.
    await putEntry(uid, stored.replace(`:mailto:${guest}`, `;EMAIL=${guest}:/principals/7/`))
    // The rule would store the invitation as unanswered. It has to recognize the guest in the
    // stored line to keep his answer, and the line keeps its path.
    await invitation.byRule()
    assert.match(await entry(uid), /PARTSTAT=ACCEPTED.*principals/)
  }
  await account.settled()
})

// The organizer knows the guest with the tag and can match an answer under that address alone. The
// mail itself has to come from the plain address, which the account may send from.
test('who was invited under an address with a tag answers as that guest, from the address that the account has', async t => {
  const { account, receive } = await inbox(t)
  const [uid, guest] = ['tagged', account.user.replace('@', '+team@')]
  const invitation = await receive(invitationText({ uid, attendee: guest }))
  await invitation.answer('ACCEPTED')
  const { headers, parts } = readWithPython(account.smtp.received[0]!.raw)
  assert.ok(headers.from!.includes(`<${account.user}>`), headers.from)
  // Long lines are folded in the text, so they are joined before the search. The plus would have a
  // meaning in the pattern; the dot in its place matches it.
  assert.match(
    parts.at(-1)!.text.replace(/\r\n /g, ''),
    new RegExp(`PARTSTAT=ACCEPTED.*:mailto:${guest.replace('+', '.')}`),
  )
  await until(async () => (await entry(uid)).includes('PARTSTAT=ACCEPTED'))
  // `isOwn` also tries the address without its tag, so the rule recognizes this guest as the user
  // and keeps the answer.
  await invitation.byRule()
  assert.match(await entry(uid), /PARTSTAT=ACCEPTED/)
  await account.settled()
})

test('an event that the server has filed under another name is the one that changes', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'filed'
  // Both entries have names that do not follow from the UID. The UID `unfiled` contains `filed`,
  // so a search by part of the text would find the wrong entry, too.
  for (const [name, filed] of Object.entries({ longer: `un${uid}`, 'by-server': uid })) {
    // A stored entry has no METHOD, which belongs to the invitation in a mail.
    const body = invitationText({ uid: filed, attendee: account.user }).replace('METHOD:REQUEST\r\n', '')
    await putEntry(name, body)
  }
  await (await receive({ uid, sequence: 1, summary: 'Moved' })).answer('ACCEPTED')
  await until(() => getCalDAVQueueStatus().length === 0)
  assert.match(await entry('by-server'), /SUMMARY:Moved/)
  // No second entry was made under the name that the program itself would have chosen.
  assert.equal(await entry(uid), '')
  await (await receive({ uid, sequence: 2, method: 'CANCEL' })).byRule()
  // The cancellation removes the entry that was found by its UID and leaves the one with the
  // similar UID.
  assert.deepEqual([await entry('by-server'), Boolean(await entry('longer'))], ['', true])
  await account.settled()
})

/** The account's calendars lie there, below "/work/", for as long as the test runs. */
async function startCalendarServer(t: TestContext, answers: Parameters<typeof startWebService>[0]) {
  // Points the first account at a web service whose answers the test writes, where the test needs
  // refusals or properties that the shared server does not give.
  const service = await startWebService(answers)
  const [calendars] = calDAVAccounts() as [CalDAVAccount]
  // The hook is set before the settings change, so the real calendars come back also when the test
  // fails halfway.
  t.after(() => {
    service.stop()
    saveConfig('caldav', true, { accounts: [calendars] })
  })
  // The calendars get a new address and keep their ids, so a rule or an answer still finds its
  // calendar by the same id.
  const moved = calendars.calendars.map(calendar => ({ ...calendar, url: `${service.url}/work/` }))
  saveConfig('caldav', true, { accounts: [{ ...calendars, calendars: moved }] })
  return service
}

test('an event that the server has filed under another name is declined there, though its first search fails', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'busy'
  const place = '/work/by-server.ics'
  const found = `<multistatus xmlns="DAV:"><response><href>${place}</href></response></multistatus>`
  // The first search gets a 503, the second one the place of the entry.
  const answers = [503, found]
  const service = await startCalendarServer(t, {
    'REPORT /work/': () => answers.shift(),
    [`GET ${place}`]: () => invitationText({ uid, attendee: account.user }),
    [`DELETE ${place}`]: () => 204,
  })
  await (await receive({ uid })).answer('DECLINED')
  // `statusFailure` counts a 503 as transient, so the change stays in the queue with that status.
  // Taking the failed search for an empty result would settle the decline here and leave the entry
  // where it is.
  await until(() => getCalDAVQueueStatus()[0]?.lastStatus === 503)
  await retryCalDAVQueue()
  await until(() => getCalDAVQueueStatus().length === 0)
  // The entry was deleted once, at the place that the second search told, and the queue is empty.
  assert.equal(service.to(`DELETE ${place}`).length, 1)
  await account.settled()
})

/**
 * A 403 whose body names a broken rule in the CalDAV namespace. `isAboutEntry` finds it, so the
 * answer counts as one about the entry and not as a refused sign-in. The path can tell where the
 * event lies instead.
 */
const refusedFor = (rule: string, place = '') =>
  new Response(
    `<d:error xmlns:d="DAV:"><${rule} xmlns="urn:ietf:params:xml:ns:caldav"><d:href>${place}</d:href></${rule}></d:error>`,
    { status: 403 },
  )

test('an event that the user has moved to another calendar is changed there', async t => {
  const { account, receive } = await inbox(t)
  // Two rules by which a server says that it has the event already in another calendar.
  const rules = ['no-uid-conflict', 'unique-scheduling-object-resource']
  const service = await startCalendarServer(
    t,
    Object.assign(
      {},
      ...rules.map(rule => ({
        // The write to the usual place is refused and names the other one. `changeEvent` returns
        // that address, `deliver` reads the entry there and writes the change to it.
        [`PUT /work/${rule}.ics`]: () => refusedFor(rule, `/private/${rule}`),
        [`GET /private/${rule}`]: () => invitationText({ uid: rule, attendee: account.user }),
        [`PUT /private/${rule}`]: () => 204,
      })),
    ),
  )
  for (const uid of rules) {
    await (await receive({ uid, sequence: 1, summary: 'Later' })).answer('ACCEPTED')
    await until(() => getCalDAVQueueStatus().length === 0)
    assert.match(service.to(`PUT /private/${uid}`)[0]!.body, /SUMMARY:Later.*PARTSTAT=ACCEPTED/s)
  }
  await account.settled()
})

// This server accepts the same event in two calendars and so gives no hint that it was moved. The
// program has to search the other calendars itself before it makes a new entry.
test('an event that the user has moved is changed and declined there, also where a server would take it twice', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'moved-elsewhere'
  const headers = { Authorization: basicAuthorization('alice', 'calendar-secret') }
  const url = new URL('alice/private/', radicale.url).href
  const [calendars] = calDAVAccounts() as [CalDAVAccount]
  const [work] = calendars.calendars
  await fetch(url, { method: 'MKCALENDAR', headers })
  // The account gets a second calendar for this test; both the old and the new place of the event
  // are among those that `findMoved` can search.
  saveConfig('caldav', true, {
    accounts: [{ ...calendars, calendars: [work!, { ...work!, id: 'private', url }] }],
  })
  t.after(() => {
    saveConfig('caldav', true, { accounts: [calendars] })
    return fetch(url, { method: 'DELETE', headers })
  })
  // Waits for the queue, makes sure that nothing came back to the first calendar, and returns the
  // entry of the second one, or an empty text when there is none.
  const moved = async () => {
    await until(() => getCalDAVQueueStatus().length === 0)
    assert.equal(await entry(uid), '')
    const answer = await fetch(`${url}${uid}.ics`, { headers })
    return answer.ok ? answer.text() : ''
  }

  await (await receive({ uid })).answer('ACCEPTED')
  await until(async () => (await entry(uid)) !== '')
  const Destination = `${url}${uid}.ics`
  // Moves the entry as a calendar program would, with its name unchanged.
  await fetch(new URL(`alice/work/${uid}.ics`, radicale.url), {
    method: 'MOVE',
    headers: { ...headers, Destination },
  })
  // The moved entry has sequence 0 and the update 1. `findMoved` takes a moved entry for a whole
  // event just in that case, as one version may rightly stand in two calendars.
  const update = await receive({ uid, sequence: 1, summary: 'Later' })
  await update.answer('ACCEPTED')
  assert.match(await moved(), /SUMMARY:Later/)
  const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z']
  // A single date needs no higher sequence: it makes sense with its series alone, so the search
  // follows that wherever it lies.
  await (await receive({ uid, sequence: 1, times })).answer('ACCEPTED')
  assert.match(await moved(), /DTSTART:20260821T160000Z/)
  await update.answer('DECLINED')
  assert.equal(await moved(), '')
  await account.settled()
})

// The search finds the event in the calendar of somebody else, too. Declining it for the user must
// not delete it from there.
test('an event that the user declines stays in the calendar of a colleague who shares that', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'of-colleague'
  const place = '/shared/1.ics'
  const service = await startCalendarServer(t, {
    'REPORT /shared/': () =>
      `<multistatus xmlns="DAV:"><response><href>${place}</href></response></multistatus>`,
    'PROPFIND /shared/': () =>
      '<prop xmlns="DAV:"><owner><href>/bob/</href></owner><current-user-principal><href>/alice/</href></current-user-principal><privilege><all/></privilege></prop>',
    [`GET ${place}`]: () => invitationText({ uid, attendee: account.user }),
  })
  const [calendars] = calDAVAccounts() as [CalDAVAccount]
  const shared = { ...calendars.calendars[0]!, id: 'shared', url: `${service.url}/shared/` }
  saveConfig('caldav', true, { accounts: [{ ...calendars, calendars: [...calendars.calendars, shared] }] })
  await (await receive({ uid })).answer('DECLINED')
  await until(() => getCalDAVQueueStatus().length === 0)
  // The properties of the shared calendar were asked for once, and no deletion followed.
  assert.deepEqual([service.to('PROPFIND /shared/').length, service.to(`DELETE ${place}`).length], [1, 0])
  await account.settled()
})

// The table gives a piece of a correct invitation, the careless text to put in its place, and a
// line that the stored entry must have all the same. The shared server takes the entries, so its
// own checks are part of the test.
test('a server takes an event also from a program that writes carelessly', async t => {
  const { account, receive } = await inbox(t)
  // A time zone that has no rules, or an incomplete one. It ends with the start of the event,
  // since it replaces just that line in the text.
  const zone = (...lines: string[]) =>
    ['BEGIN:VTIMEZONE', 'TZID:Europe/Berlin', ...lines, 'END:VTIMEZONE', 'BEGIN:VEVENT'].join('\r\n')
  const berlin = 'TZID=Europe/Berlin'
  for (const [n, [written, careless, kept]] of (
    [
      ['SEQUENCE:0', 'SEQUENCE:0\r\nLOCATION:\r\nLOCATION:Room 3\r\nCREATED:', 'LOCATION:Room 4'],
      ['SEQUENCE:0', 'SEQUENCE:0\r\nDURATION:PT1H', `DTEND;${berlin}:20260814T170000`],
      ['COUNT=6', 'COUNT=6;BYMONTH=;', 'RRULE:FREQ=WEEKLY;BYDAY=FR;COUNT=6'],
      ['RRULE', `EXDATE;${berlin}:20260828T160000,\r\nRRULE`, `EXDATE;${berlin}:20260828T160000`],
      [
        'RRULE',
        'RDATE;VALUE=PERIOD:20260815T140000Z/PT1H\r\nRRULE',
        'RDATE;VALUE=DATE-TIME:20260815T140000Z',
      ],
      ['CN="Bob"', 'CN=Robert "Bob" Roe', 'ORGANIZER;CN=Robert  Bob  Roe:mailto:bob@example.org'],
      ['BEGIN:VEVENT', zone(), `DTSTART;${berlin}:20260814T160000`],
      [
        'BEGIN:VEVENT',
        zone('BEGIN:STANDARD', 'DTSTART:19700101T000000', 'TZOFFSETTO:+0100', 'END:STANDARD'),
        `DTSTART;${berlin}:20260814T160000`,
      ],
      ['END:VCALENDAR', 'BEGIN:VTODO\r\nUID:task\r\nEND:VTODO\r\nEND:VCALENDAR', 'LOCATION:Room 4'],
      ['END:VEVENT', 'BEGIN:VALARM\r\nTRIGGER:\r\nEND:VALARM\r\nEND:VEVENT', 'LOCATION:Room 4'],
    ] as const
  ).entries()) {
    const uid = `careless-${n}`
    const text = invitationText({ uid, attendee: account.user }).replace(written, careless)
    await (await receive(text)).answer('ACCEPTED')
    await until(() => getCalDAVQueueStatus().length === 0)
    // Compares whole lines, as the mere start of a line would not show that the rest was put
    // right. The message shows the careless text and what was stored.
    assert.ok((await entry(uid)).split('\r\n').includes(kept), `${careless}: ${await entry(uid)}`)
    const answer = readWithPython(account.smtp.received.at(-1)!.raw).parts.at(-1)!.text
    // The reply to the organizer has to be readable as well. It names the first date alone,
    // whatever the invitation had added to the series.
    assert.deepEqual(startsIn(answer), ['08-14 14:00'], careless)
  }
  await account.settled()
})

test('a calendar gets what every event must have, though its program has left it out', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'bare'
  const service = await startCalendarServer(t, { [`PUT /work/${uid}.ics`]: () => 201 })
  const text = invitationText({ uid, attendee: account.user })
  // Takes out three lines that the iCalendar standard requires, two of the calendar and one of the
  // event.
  await (await receive(text.replace(/(VERSION|PRODID|DTSTAMP):.*\r\n/g, ''))).answer('ACCEPTED')
  await until(() => getCalDAVQueueStatus().length === 0)
  const { body } = service.to(`PUT /work/${uid}.ics`)[0]!
  // Each of the three stands in the request exactly once and with a value: adding one that is
  // already there would be as wrong as leaving it out.
  for (const name of ['VERSION', 'PRODID', 'DTSTAMP'])
    assert.equal(body.match(new RegExp(`^${name}:.+`, 'gm'))?.length, 1, name)
  await account.settled()
})

test('an event that breaks a rule of its calendar, or that may not be changed, is reported, and not taken for a refused sign-in', async t => {
  const { account, receive } = await inbox(t)
  // The first refusal names a rule that the event breaks, the second one says nothing but 403.
  // Both concern the write and not the password.
  await startCalendarServer(t, {
    'PUT /work/against-the-rules.ics': () => refusedFor('max-attendees-per-instance'),
    'PUT /work/read-only.ics': () => 403,
  })
  for (const [uid, reason] of [
    ['against-the-rules', /denied access/],
    ['read-only', /only read this calendar/],
  ] as const) {
    const before = world.sent('show-toast').length
    await (await receive({ uid })).answer('ACCEPTED')
    await until(() => getCalDAVQueueStatus().length === 0)
    const toasts = world.sent('show-toast').slice(before)
    // One message for each event, and none about the sign-in. The queue is empty by then, as a
    // refusal of this kind is not tried again.
    assert.deepEqual(
      toasts.map(({ title }) => title),
      ['Calendar not updated'],
    )
    assert.match(toasts[0]!.message, reason)
  }
  await account.settled()
})

// The server lists four collections that call themselves calendars. They differ in the kinds of
// entries they take and in the rights of the user.
test('a list of tasks is no calendar for events, and one that others may change is known as such', async () => {
  const collection = (name: string, properties: string) =>
    `<d:response><d:href>/${name}/</d:href><d:propstat><d:prop><d:displayname>${name}</d:displayname><d:resourcetype><d:collection/><c:calendar/></d:resourcetype>${properties}</d:prop></d:propstat></d:response>`
  const takes = (...names: string[]) =>
    `<c:supported-calendar-component-set>${names.map(name => `<c:comp name="${name}"/>`).join('')}</c:supported-calendar-component-set>`
  const may = (right: string) =>
    `<d:current-user-privilege-set><d:privilege><d:${right}/></d:privilege></d:current-user-privilege-set>`
  const service = await startWebService({
    'PROPFIND /': () =>
      `<d:multistatus xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav">${[
        collection('tasks', takes('VTODO') + may('write')),
        collection('holidays', takes('VEVENT') + may('read')),
        collection('work', takes('VTODO', 'VEVENT') + may('write')),
        collection('old', ''),
      ].join('')}</d:multistatus>`,
  })
  const found = await requests['integrations:caldav:discover'](event, 'b', service.url, 'alice', 'x', 'basic')
  service.stop()
  // A missing `readOnly` counts as false here, so the comparison does not depend on whether the
  // property is left out.
  assert.deepEqual(
    found.calendars.map(({ displayName, readOnly = false }) => [displayName, readOnly]),
    [
      ['holidays', true],
      ['work', false],
      ['old', false],
    ],
  )
})

// The button can stand on the invitation or on the cancellation. The request gets the pid of one
// of them and has to find the same entry from either.
test('a cancelled event goes from the calendar when the user says so, on either mail about it', async t => {
  const { account, receive } = await inbox(t)
  for (const uid of ['by-invitation', 'by-cancellation']) {
    const invitation = await receive({ uid })
    await invitation.answer('ACCEPTED')
    await until(async () => (await entry(uid)) !== '')
    const { pid } = await receive({ uid, method: 'CANCEL' })
    const about = uid === 'by-invitation' ? invitation.pid : pid
    const answer = await requests['integrations:caldav:remove-invitation'](event, { mail_pid: about, uid })
    // `stored` counts the calendars that were changed, which is one here.
    assert.partialDeepStrictEqual(answer, { ok: true, stored: 1 })
    assert.equal(await entry(uid), '')
  }
  await account.settled()
})

// A server may act on what an entry contains: send mails for a reminder, or answer the organizer
// itself. The stored text and the request must give it no cause to.
test('an invitation neither makes the calendar write to others nor answer a second time', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'quiet'
  const reminder = (...lines: string[]) =>
    ['BEGIN:VALARM', 'TRIGGER:-PT5M', ...lines, 'END:VALARM', ''].join('\r\n')
  // One reminder would send a mail, one would load a sound from elsewhere, and one just shows a
  // text.
  const text = invitationText({ uid, attendee: account.user }).replace(
    'END:VEVENT',
    reminder('ACTION:EMAIL', 'SUMMARY:Win', 'DESCRIPTION:Win', 'ATTENDEE:mailto:victim@example.org') +
      reminder('ACTION:AUDIO', 'ATTACH:https://mallory.example/sound') +
      `${reminder('ACTION:DISPLAY', 'DESCRIPTION:Bring a pen')}END:VEVENT`,
  )
  const invitation = await receive(text)
  await invitation.answer('ACCEPTED')
  await until(() => getCalDAVQueueStatus().length === 0)
  const stored = await entry(uid)
  // The harmless reminder stays, while the address and the link of the other two are gone.
  assert.match(stored, /Bring a pen/)
  assert.doesNotMatch(stored, /victim|mallory/)

  const place = `/work/${uid}.ics`
  // A second server hands out the stored entry again, since it is the request for the deletion
  // that has to be looked at.
  const service = await startCalendarServer(t, {
    [`GET ${place}`]: () => stored,
    [`DELETE ${place}`]: () => 204,
  })
  await invitation.answer('DECLINED')
  await until(() => getCalDAVQueueStatus().length === 0)
  // With `F` in this header a scheduling server sends no reply of its own to the organizer. The
  // mail from the program is the answer already.
  assert.equal(service.to(`DELETE ${place}`)[0]!.headers['schedule-reply'], 'F')
  await account.settled()
})

// Two addresses of one user are invited to the same event and share one entry. Each answer changes
// its own guest line, and the entry goes when neither address wants it.
test('an answer leaves the event to another own address that has accepted it', async t => {
  const [anna, bob] = [await inbox(t), await inbox(t)]
  const both = async (invitation: Omit<Parameters<typeof invitationText>[0], 'attendee'>) => {
    const text = invitationText({ ...invitation, attendee: anna.account.user }).replace(
      /ATTENDEE.*/,
      line => `${line}\r\n${line.replace(anna.account.user, bob.account.user)}`,
    )
    // The same text with both guests reaches both inboxes, so either address can answer its own
    // mail.
    return [await anna.receive(text), await bob.receive(text)] as const
  }
  // Reads the answers of both addresses from the entry, in the order of the inboxes. `ofDate`
  // chooses the changed date instead of the series.
  const answers = async (uid: string, ofDate = false) => {
    await until(() => getCalDAVQueueStatus().length === 0)
    const events = (await entry(uid)).split('BEGIN:VEVENT').slice(1)
    const text = events.find(event => event.includes('RECURRENCE-ID') === ofDate) ?? ''
    return [anna, bob].map(
      ({ account }) => new RegExp(`PARTSTAT=([A-Z-]+).*:mailto:${account.user}`).exec(text)?.[1],
    )
  }
  // In the second round the first two answers wait together, so they meet in the queue instead of
  // the calendar. The result must be the same.
  for (const isOffline of [false, true]) {
    const uid = `shared-${isOffline}`
    const [toAnna, toBob] = await both({ uid })
    const offline = isOffline && t.mock.getter(networkMonitor, 'isOnline', () => false)
    await toAnna.answer('ACCEPTED')
    await toBob.answer('DECLINED')
    if (offline) {
      offline.mock.restore()
      await processCalDAVWriteQueue({ networkRestored: true })
    }
    // The decline does not delete the entry, as `leftForOthers` finds the acceptance of the other
    // address in it.
    assert.deepEqual(await answers(uid), ['ACCEPTED', 'DECLINED'])
    await toBob.answer('TENTATIVE')
    assert.deepEqual(await answers(uid), ['ACCEPTED', 'TENTATIVE'])

    const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z']
    const [dateToAnna, dateToBob] = await both({ uid, times })
    await dateToBob.answer('DECLINED')
    // The date had no text of its own. It takes the ACCEPTED of the first address over from the
    // series and the DECLINED from the answer.
    assert.deepEqual(await answers(uid, true), ['ACCEPTED', 'DECLINED'])
    await dateToAnna.answer('DECLINED')
    assert.deepEqual(await answers(uid), ['ACCEPTED', 'TENTATIVE'])
    // Now both have declined the date, and it becomes an exception of the series. 14:00 UTC is
    // stored as 16:00, the local hour of the series, and the answers to the series stay as they
    // were.
    assert.match(await entry(uid), /EXDATE.*20260821T160000/)

    await toAnna.answer('DECLINED')
    // One address still holds the event as tentative, which is enough to keep it. With the next
    // decline nobody wants it, and the entry is deleted.
    assert.deepEqual(await answers(uid), ['DECLINED', 'TENTATIVE'])
    await toBob.answer('DECLINED')
    await until(() => getCalDAVQueueStatus().length === 0)
    assert.equal(await entry(uid), '')
  }
  await processOutbox()
  for (const { account } of [anna, bob]) await account.settled()
})

test('an event that another own address has made stays as it is, but for the answer', async t => {
  const [anna, bob] = [await inbox(t), await inbox(t)]
  // One own address is the organizer and the other one the guest. The entry was made by the
  // organizer in the calendar itself and knows more than the mail does.
  const text = invitationText({ uid: 'dinner', attendee: bob.account.user }).replace(
    'bob@example.org',
    anna.account.user,
  )
  const body = text
    .replace('METHOD:REQUEST\r\n', '')
    .replace('END:VEVENT', 'DESCRIPTION:A surprise for Bob\r\nEND:VEVENT')
  await putEntry('dinner', body)
  const invitation = await bob.receive(text, anna.account.user)
  // `entryLeftInPlace` sees an own organizer, no sender that brought the entry, and no newer
  // version, so the rule gets the stored text back unchanged.
  await invitation.byRule()
  // Also the decline leaves the entry: the organizer still holds the event. Just the PARTSTAT of
  // the guest changes, and the description that no mail contained is still there.
  for (const response of ['ACCEPTED', 'DECLINED'] as const) {
    await invitation.answer(response)
    await until(() => getCalDAVQueueStatus().length === 0)
    const stored = await entry('dinner')
    assert.match(stored, new RegExp(`PARTSTAT=${response}`))
    assert.match(stored, /DESCRIPTION:A surprise for Bob/)
  }
  await bob.account.settled()
})

// The calendar has no entry of the series, and one date cannot be stored without it. Declining
// needs no entry, so there is nothing to report; accepting fails with a message.
test('who accepts one date of a series that the calendar lacks hears that it is not in there', async t => {
  const { account, receive } = await inbox(t)
  const toasts = () => world.sent('show-toast').filter(({ title }) => /Calendar/.test(title))
  const invitation = {
    uid: 'only-one',
    times: ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z'],
  }
  const before = toasts().length
  await (await receive(invitation)).answer('DECLINED')
  await until(() => getCalDAVQueueStatus().length === 0)
  // `changeEvent` settles the decline as done when no entry is found, hence no new message.
  assert.equal(toasts().length, before)
  await (await receive(invitation)).answer('ACCEPTED')
  await until(() => toasts().length > before)
  // The failed acceptance has not stored the single date as an event of its own.
  assert.equal(await entry('only-one'), '')
  await account.settled()
})

// The answer to the organizer can still be sent, but the text is of no use for a calendar. The
// user has to hear that the event is missing there.
test('who accepts an invitation that no calendar can take hears of it', async t => {
  const { account, receive } = await inbox(t)
  const toasts = () => world.sent('show-toast').filter(({ title }) => /Calendar/.test(title))
  const text = invitationText({ uid: 'with-file', attendee: account.user })
  // The file makes 600,000 characters and the cut below comes at 524,288. It falls into the file,
  // so the end of the event and of the calendar is gone.
  const file = `ATTACH;ENCODING=BASE64;VALUE=BINARY:${'QUJD'.repeat(150_000)}\r\n`
  const second = text.slice(text.indexOf('BEGIN:VEVENT')).replace('with-file', 'second')
  for (const unusable of [
    text.replace('SUMMARY', `${file}SUMMARY`).slice(0, 512 * 1024),
    text.replace('END:VCALENDAR', second),
  ]) {
    const before = toasts().length
    const invitation = await receive(unusable)
    await invitation.answer('ACCEPTED')
    // Each of the two has to bring a message of its own, so the count is taken anew in every
    // round.
    await until(() => toasts().length > before)
  }
  assert.equal(await entry('with-file'), '')
  await account.settled()
})

// While the calendar cannot be asked, the waiting change takes the place of the entry: a new
// answer is judged by it. A change that may not touch it must not replace it in the queue.
test('offline, an answer changes what waits for the calendar only where it could change the entry', async t => {
  const { account, receive } = await inbox(t)
  const toasts = () => world.sent('show-toast').filter(({ title }) => /Calendar/.test(title)).length
  const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z']
  const uid = 'answered-offline'
  const invitation = await receive({ uid, sequence: 1 })
  const refused = [
    await receive({ uid, sequence: 9, summary: 'Forged' }, 'mallory@example.org'),
    await receive({ uid, sequence: 9, times, summary: 'Forged' }, 'mallory@example.org'),
  ]
  const [older, date] = [await receive({ uid, summary: 'Older' }), await receive({ uid, sequence: 1, times })]
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  await invitation.answer('ACCEPTED')
  const before = toasts()
  for (const mail of refused) await mail.answer('ACCEPTED')
  // Each of the stranger's two mails, one for the series and one for a date, is reported at once
  // and not first when the network is back.
  assert.equal(toasts(), before + 2)
  // An older version changes nothing. It would otherwise take the row over with its old summary
  // and the weaker answer.
  await older.answer('TENTATIVE')
  offline.mock.restore()
  await processCalDAVWriteQueue({ networkRestored: true })
  assert.match(await entry(uid), /PARTSTAT=ACCEPTED/)
  assert.doesNotMatch(await entry(uid), /Forged|Older/)

  t.mock.getter(networkMonitor, 'isOnline', () => false)
  await invitation.answer('DECLINED')
  // The decline of the series waits as a deletion. A date that is accepted after it has no series
  // to go into, so it brings the third message.
  await date.answer('ACCEPTED')
  assert.equal(toasts(), before + 3)
  t.mock.restoreAll()
  await processCalDAVWriteQueue({ networkRestored: true })
  // The date has not replaced the waiting deletion, and the entry goes as the user wished.
  assert.equal(await entry(uid), '')
  await processOutbox()
  await account.settled()
})

test('a moved or cancelled date changes the stored series, also while that still waits', async t => {
  const { account, receive } = await inbox(t)
  // Online each change meets the stored entry. Offline the three have to be joined in the queue,
  // since the event has one row there.
  for (const isOffline of [false, true]) {
    const uid = `series-${isOffline}`
    // Names a date by its original start in UTC, which is 16:00 in Berlin; the other lines say
    // what becomes of it.
    const date = (day: string, ...times: string[]) => [`RECURRENCE-ID:202608${day}T140000Z`, ...times]
    const offline = isOffline && t.mock.getter(networkMonitor, 'isOnline', () => false)
    await (await receive({ uid })).answer('ACCEPTED')
    const moved = date('21', 'DTSTART;TZID=Europe/Berlin:20260821T180000', 'DURATION:PT1H')
    await (await receive({ uid, sequence: 1, times: moved })).answer('ACCEPTED')
    const declined = date('28', 'DTSTART:20260828T140000Z')
    await (await receive({ uid, sequence: 1, times: declined })).answer('DECLINED')
    if (offline) {
      offline.mock.restore()
      await processCalDAVWriteQueue({ networkRestored: true })
    }
    // The declined date is the last change, so its exception in the entry shows that the earlier
    // ones are through as well. It is written in the time zone of the series, not in UTC as the
    // mail had it.
    await until(async () => (await entry(uid)).includes('EXDATE;TZID=Europe/Berlin:20260828T160000'))
    const stored = await entry(uid)
    // Two events: the series, and the date that was moved to 18:00. The declined date needs no
    // event, just the exception.
    assert.equal(stored.match(/BEGIN:VEVENT/g)?.length, 2)
    assert.match(stored, /RRULE:FREQ=WEEKLY/)
    assert.match(stored, /20260821T180000/)

    // The series is answered again, the declined date accepted after all; an older mail changes no date.
    await (await receive({ uid })).answer('TENTATIVE')
    await (await receive({ uid, sequence: 1, times: declined })).answer('ACCEPTED')
    // The same date with sequence 0, while the stored change of it has 1. Its 19:00 must not
    // replace the 18:00.
    const older = date('21', 'DTSTART;TZID=Europe/Berlin:20260821T190000', 'DURATION:PT1H')
    await (await receive({ uid, times: older })).answer('ACCEPTED')
    await until(() => getCalDAVQueueStatus().length === 0)
    const answered = await entry(uid)
    assert.match(answered, /PARTSTAT=TENTATIVE/)
    assert.match(answered, /20260821T180000/)
    // The exception is gone because the date was accepted after all, and the older hour has not
    // come in.
    assert.doesNotMatch(answered, /EXDATE|20260821T190000/)
    // The accepted date now has an event of its own, next to the series and the moved one.
    assert.equal(answered.match(/BEGIN:VEVENT/g)?.length, 3)
  }
  await processOutbox()
  await account.settled()
})

// A rule may run long after the user has answered, and the invitation that it brings is
// unanswered. It must neither reset an acceptance nor bring back what was declined, until a newer
// version asks for a new answer.
test('a rule that acts after the user leaves his answers as they are, until a newer mail asks again', async t => {
  const { account, receive } = await inbox(t)
  for (const isOffline of [false, true]) {
    const [wanted, declined] = [`wanted-${isOffline}`, `declined-${isOffline}`]
    const mails = [await receive({ uid: wanted }), await receive({ uid: declined })] as const
    await until(() => account.rows('INBOX').every(row => row.thread_id))
    const offline = isOffline && t.mock.getter(networkMonitor, 'isOnline', () => false)
    await mails[0].answer('ACCEPTED')
    await mails[1].answer('DECLINED')
    if (!offline) await until(() => getCalDAVQueueStatus().length === 0)
    // The rule has nothing to do here, but that is no failure: the user has already decided.
    for (const mail of mails) assert.partialDeepStrictEqual(await mail.byRule(), { success: true })
    if (offline) {
      offline.mock.restore()
      await processCalDAVWriteQueue({ networkRestored: true })
    }
    const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T160000Z']
    const date = await receive({ uid: declined, times })
    // The exact comparison makes sure that the result has no further message in it. The declined
    // series has no entry, and its changed date is of no interest.
    assert.deepEqual(await date.byRule(), { success: true }, 'no news for who has declined the series')
    assert.match(await entry(wanted), /PARTSTAT=ACCEPTED/)
    assert.equal(await entry(declined), '')

    for (const uid of [wanted, declined]) {
      // The new version has sequence 1, and the date makes the rule run after the answer. Both
      // events are stored as unanswered, also the one that was declined before.
      await (await receive({ uid, sequence: 1 })).byRule(Date.now())
      assert.match(await entry(uid), /PARTSTAT=NEEDS-ACTION/)
    }
  }
  await processOutbox()
  await account.settled()
})

// Without the earlier decline a refusal would be reported anyway. Here the rule has to get past
// the old answer first and must not report success on the strength of it.
test('a rule reports that the calendar refuses an event, also when the user has declined its earlier version', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'refused'
  await (await receive({ uid })).answer('DECLINED')
  await until(() => getCalDAVQueueStatus().length === 0)
  // A 400 is neither above 500 nor in the short list of passing statuses, so the write is not
  // repeated and the rule hears of it at once.
  await startCalendarServer(t, { [`PUT /work/${uid}.ics`]: () => 400 })
  const update = await receive({ uid, sequence: 1 })
  assert.partialDeepStrictEqual(await update.byRule(Date.now()), { success: false })
  await account.settled()
})

// An answer is recorded in the conversation of its mail. Without one it has to be kept elsewhere,
// and the rule has to find it in both places.
test('a rule heeds an answer that was given before the sync had put the mail into a conversation, then and later', async t => {
  const { account, receive } = await inbox(t)
  const invitation = await receive({ uid: 'early' })
  // Takes the mail out of its conversation, as if the answer came before the sync had got so far.
  db.prepare('UPDATE mails SET thread_id = NULL WHERE pid = ?').run(invitation.pid)
  await invitation.answer('DECLINED')
  // The mail server's clock may be ahead.
  await invitation.byRule(Date.now() + 60_000)
  assert.equal(await entry('early'), '')

  // Another mail sets off the work that gives mails their conversation. When
  // `waiting_thread_events` is empty, the answer has moved to its proper place, and the rule is
  // asked once more.
  await receive({ uid: 'next' })
  await until(() => account.rows('INBOX').every(row => row.thread_id))
  await until(() => !db.prepare('SELECT 1 FROM waiting_thread_events').get())
  await invitation.byRule()
  assert.equal(await entry('early'), '')
  await account.settled()
})

// A second device knows nothing of what was recorded on the first. All it has is the copy of the
// reply among the sent mails, so the rule has to learn the answer from that.
test('a rule heeds an answer that was given on another device, and is known here by its copy alone', async t => {
  const { account, receive } = await inbox(t)
  const mails = [
    await receive({ uid: 'no' }),
    await receive({ uid: 'yes' }),
    await receive({ uid: 'but-once' }),
  ]
  await until(() => account.rows('INBOX').every(row => row.thread_id))
  await mails[0]!.answer('DECLINED')
  await mails[1]!.answer('ACCEPTED')
  await account.settled()
  await until(async () => (await entry('yes')) !== '')
  // Removes the entry of the accepted event, so that an entry afterwards can come from the rule
  // alone.
  await putEntry('yes')
  // Forgets the sent mails and the recorded answers. The mails are still on the server, and the
  // next sync brings them back as it would on a new device.
  db.prepare('DELETE FROM mails WHERE mailbox_id = ?').run(account.mailboxId('Sent'))
  db.exec("DELETE FROM thread_events WHERE event_type = 'calendar_rsvp'")
  // A reply that declines one date of the series. It must not count as an answer to the whole
  // event.
  const oneDate = invitationText({
    uid: 'but-once',
    attendee: account.user,
    method: 'REPLY',
    times: ['RECURRENCE-ID:20260821T140000Z'],
  }).replace('NEEDS-ACTION', 'DECLINED')
  const invitation = account.rows('INBOX').find(({ pid }) => pid === mails[2]!.pid)!
  // The reply names the invitation that it answers, which ties the copy to the received mail.
  const headers = { From: account.user, 'In-Reply-To': `<${invitation.message_id}>` }
  await account.append('Sent', invitationMail('Declined', oneDate, headers))
  await account.sync()
  // Two copies that were synced again and the one that was added make three.
  assert.equal(account.rows('Sent').length, 3)

  for (const mail of mails) assert.deepEqual(await mail.byRule(), { success: true })
  const stored = await Promise.all(['no', 'yes', 'but-once'].map(entry))
  // The declined event stays away. The accepted one is stored again, and so is the one that was
  // declined for a single date.
  assert.deepEqual(stored.map(Boolean), [false, true, true])
})

// Two answers are known: the acceptance that was recorded here and a later copy of a decline from
// elsewhere. The later one counts, although the other one was recorded by this program.
test('a rule does not bring back what was accepted here and declined on another device since', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'changed-mind'
  const mail = await receive({ uid })
  await mail.answer('ACCEPTED')
  await until(async () => (await entry(uid)) !== '')
  await account.settled()
  // That was a while ago.
  db.exec('UPDATE thread_events SET occurred_at = occurred_at - 60000; UPDATE mails SET date = date - 60000')
  await putEntry(uid)
  const declined = invitationText({ uid, attendee: account.user, method: 'REPLY' })
  const headers = {
    From: account.user,
    'In-Reply-To': `<${account.rows('INBOX')[0]!.message_id}>`,
  }
  const text = declined.replace('NEEDS-ACTION', 'DECLINED')
  await account.append('Sent', invitationMail('Declined', text, headers))
  await account.sync()
  // The rule succeeds without adding anything, since the decline is the last word.
  assert.deepEqual(await mail.byRule(), { success: true })
  assert.equal(await entry(uid), '')
})

// A run over a folder may start with the newest mail. An older one that follows must not undo what
// the newer one has said.
test('a rule that meets the latest mail of an event first, as over a folder, heeds it all the same', async t => {
  const { account, receive } = await inbox(t)
  const text = invitationText({ uid: 'elsewhere', attendee: account.user })
  const moved = text.replace('Room 4', 'Room 5').replace('DTSTAMP:20260101', 'DTSTAMP:20260102')
  const mails = [
    await receive({ uid: 'called-off' }),
    await receive({ uid: 'called-off', method: 'CANCEL' }),
    await receive(text),
    await receive(moved),
  ]
  // Reversed, the cancellation comes before its invitation, and Room 5 before Room 4. Neither the
  // cancelled event nor the older room may end up in the calendar.
  for (const mail of mails.reverse()) assert.deepEqual(await mail.byRule(), { success: true })
  assert.equal(await entry('called-off'), '')
  assert.match(await entry('elsewhere'), /LOCATION:Room 5/)
})

// A cancelled date can be stored in a series that is there already. If the rule met the
// cancellation first, it would find no entry, and the series would come afterwards with all its
// dates.
test('a rule takes an invitation before the mails that change its dates, in whatever order it meets them', async t => {
  const { account, receive } = await inbox(t)
  const { requests: ask } = automationSubsystem
  const rule = testRule([['has_calendar_invite', 'equals', true]], [['add_to_calendar', CALENDAR]], {
    id: 'add',
  })
  // Three ways by which a rule gets to its mails. Each is handed the pids with the cancellation
  // first; the run over the folder takes its mails from the mailbox instead.
  const ways: Record<string, (pids: number[]) => unknown> = {
    'arrive-together'(pids) {
      // Gives the held mails the times 1 and 2 in the order of the pids, so the cancellation has
      // been held longer than the invitation.
      for (const [heldAt, pid] of pids.entries()) {
        holdArrival(pid)
        db.prepare('UPDATE automation_pending_rules SET held_at = ? WHERE pid = ?').run(heldAt + 1, pid)
      }
      return settleArrivals()
    },
    'by-hand': mailPids => ask['automation-rules:run-on-mails'](event, { ruleId: 'add', mailPids }),
    'over-folder': () =>
      ask['automation-rules:run-on-folder']({ page: { isDestroyed: () => false } } as never, {
        jobId: 'job',
        ruleId: 'add',
        mailboxId: account.mailboxId('INBOX'),
      }),
  }
  t.after(() => replaceAutomationRules([]))
  for (const [uid, run] of Object.entries(ways)) {
    // No rule may be active while the mails come in, or it would act on their arrival, before the
    // way that is to be tested.
    replaceAutomationRules([])
    const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T140000Z']
    const [invitation, cancellation] = [
      await receive({ uid }),
      await receive({ uid, sequence: 1, method: 'CANCEL', times }),
    ]
    replaceAutomationRules([rule])
    await run([cancellation.pid, invitation.pid])
    // An exception for the 21st can come about just when the series was stored first. The wait is
    // longer than usual, since such a run works in the background.
    await until(async () => /EXDATE.*20260821/.test(await entry(uid)), 20_000)
  }
})

// The actions that were put off are kept in the database and loaded again at the next start. The
// order has to hold then as well, although nothing is left of the run that found the mails.
test('after a crash, too, the calendar gets an invitation before the mails that change its dates', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'crash-between'
  const times = ['RECURRENCE-ID:20260821T140000Z', 'DTSTART:20260821T140000Z']
  // A sync stores the newest first.
  const cancellation = await receive({ uid, sequence: 1, method: 'CANCEL', times })
  const invitation = await receive({ uid })
  // The cancellation was stored first and has the lower pid, but a date one minute later. Going by
  // pid would therefore put it before its invitation.
  db.prepare('UPDATE mails SET date = date + 60000 WHERE pid = ?').run(cancellation.pid)
  for (const { pid } of [invitation, cancellation]) {
    const run = { mailPid: pid, mailboxId: account.mailboxId('INBOX') }
    const action = { type: 'add_to_calendar', value: CALENDAR }
    keepDeferredActions({ pid, accountId: account.id, items: [{ action, run, accountId: account.id }] })
  }
  // Reads the kept actions as a start of the program does, and the run after it carries them out.
  loadDeferredActions()
  await processDeferredAutomationQueue()
  await until(async () => /EXDATE.*20260821/.test(await entry(uid)))
})

// Some programs count the changes of a single date apart from those of the series. Its sequence
// may be lower then, and it must not be taken for outdated by that of the series.
test('a date whose changes are counted by themselves is not older than its series for that', async t => {
  const { account, receive } = await inbox(t)
  const uid = 'own-count'
  // Moves the 21st to the given hour, with sequence 1 and a time stamp in the given year, and
  // returns the hour that the calendar has for it afterwards.
  const move = async (hour: number, year: number) => {
    const times = ['RECURRENCE-ID:20260821T140000Z', `DTSTART:20260821T${hour}0000Z`]
    const text = invitationText({ uid, attendee: account.user, sequence: 1, times })
    await (await receive(text.replace('DTSTAMP:2026', `DTSTAMP:${year}`))).byRule()
    return /DTSTART:20260821T(\d\d)/.exec(await entry(uid))?.[1]
  }
  await (await receive({ uid, sequence: 3 })).byRule()
  // The series has sequence 3, and still the date with 1 is moved to 17:00. The second change has
  // the same sequence but a time stamp a year older, so 18:00 is not taken.
  assert.deepEqual([await move(17, 2026), await move(18, 2025)], ['17', '17'])
})

/** When the dates of a stored series begin, in UTC; a changed date takes the place of the one that it names. */
const DATES_READER = `
import vobject, json, sys, datetime
calendar = vobject.readOne(sys.stdin.buffer.read().decode())
def text(moment):
  if not isinstance(moment, datetime.datetime): return moment.strftime('%m-%d')
  return moment.astimezone(datetime.timezone.utc).strftime('%m-%d %H:%M') if moment.tzinfo else 'no zone'
series, *changes = sorted(calendar.vevent_list, key=lambda event: 'recurrence-id' in event.contents)
isTimed = isinstance(series.dtstart.value, datetime.datetime)
dates = {text(date if isTimed else datetime.date(date.year, date.month, date.day))
  for date in series.rruleset or [series.dtstart.value]}
for change in changes:
  dates.remove(text(change.recurrence_id.value))
  dates.add(text(change.dtstart.value))
print(json.dumps(sorted(dates)))`

/**
 * Gives the starts as month, day and UTC time, in order. The script fails, and with it the test,
 * when a changed date names one that the series does not have, since Python cannot remove it from
 * the set.
 */
const startsIn = (input: string): string[] =>
  JSON.parse(execFileSync('/usr/bin/python3', ['-c', DATES_READER], { input }).toString())

// Each sample comes from another program, with its own way to write time zones and dates. The
// hours are compared in UTC after the series, after its changes and at its end, so a wrongly read
// zone shows as a shifted start.
test('a series keeps its right hours through a moved and a cancelled date, whatever program wrote them', async t => {
  const { account, receive } = await inbox(t)
  for (const {
    program,
    calendar,
    series,
    moved,
    cancelled,
    starts,
    startsAfterwards,
  } of PROGRAM_INVITATIONS) {
    // The program's name, without characters that might disturb an address, keeps the samples
    // apart in the calendar that they share.
    const uid = `040000008200E00074C5B7101A82E008-${program.replace(/\W/g, '')}`
    // Puts the lines of the sample into a whole calendar text. The template is written with plain
    // line ends, and iCalendar demands CRLF, hence the replacement at its end.
    const mail = (method: string, event: string, sequence: number) =>
      receive(
        `BEGIN:VCALENDAR
${calendar}
METHOD:${method}
BEGIN:VEVENT
UID:${uid}
DTSTAMP:20260901T000000Z
SEQUENCE:${sequence}
SUMMARY;LANGUAGE=en-US:Planning
${event.replace('{guest}', account.user)}
END:VEVENT
END:VCALENDAR
`.replaceAll('\n', '\r\n'),
      )
    // Reads the entry after the queue is empty, so no change of the step before is still on its
    // way.
    const storedStarts = async () => {
      await until(() => getCalDAVQueueStatus().length === 0)
      return startsIn(await entry(uid))
    }
    await (await mail('REQUEST', series, 0)).answer('ACCEPTED')
    assert.deepEqual(await storedStarts(), starts, program)
    const answer = readWithPython(account.smtp.received.at(-1)!.raw).parts.at(-1)!.text
    // The reply speaks for the first date alone, and at the same moment as the invitation.
    assert.deepEqual(startsIn(answer), [starts[0]], program)
    await (await mail('REQUEST', moved, 1)).answer('ACCEPTED')
    // The moved date comes as an answer of the user and the cancelled one through a rule, so both
    // ways have to find their date in what this program wrote.
    await (await mail('CANCEL', cancelled, 1)).byRule()
    assert.deepEqual(await storedStarts(), startsAfterwards, program)
    // The same lines as the invitation, now as a cancellation with a higher sequence: the whole
    // event goes.
    await (await mail('CANCEL', series, 2)).byRule()
    assert.equal(await entry(uid), '', program)
  }
  await account.settled()
})

// The calendar text is fetched from the mail server when the rule runs. A server that is away for
// the moment calls for another try, while a mail that is gone does not.
test('a rule whose invitation the mail server does not hand out for now is told to try again', async t => {
  const { account, receive } = await inbox(t)
  const away = await receive({ uid: 'server-away' }, 'office@example.org')
  const cutOff = await receive({ uid: 'cut-for-a-moment' })
  // The connection breaks once, after the question for the structure of the mail. The rule has to
  // get over that by itself and still succeed.
  account.proxy.onCommand(/ BODYSTRUCTURE/, { cut: 'after' }, 1)
  assert.deepEqual(await cutOff.byRule(), { success: true })

  // Refuses new connections at their greeting, `* OK` in IMAP, and then cuts the open one. The
  // text can be had in no way now, and `isUnsent` tells the caller to keep the action.
  account.proxy.onAnswer(/^\* OK/, { cut: 'before' })
  account.proxy.cut()
  assert.partialDeepStrictEqual(await away.byRule(), { success: false, isUnsent: true })
  account.proxy.clear()
  // After the failures the account would wait before it connects again; the test does not want to
  // sit that out.
  BackoffManager.clearBackoff(account.id)
  assert.deepEqual(await away.byRule(), { success: true })
  assert.match(await entry('server-away'), /SUMMARY:Planning/)

  const gone = await receive({ uid: 'gone' })
  // Points the mail to a message that the server does not have. The result has an error but no
  // `isUnsent`, so the action is not kept for later.
  db.prepare('UPDATE mails SET uid = 999 WHERE pid = ?').run(gone.pid)
  assert.deepEqual(Object.keys(await gone.byRule()), ['success', 'error'])
})

// The organizer may change the event, and others may not, unless the user confirms it. The changes
// that are turned down have a higher sequence, so the number alone cannot be what decides.
test('only who has authority over an event changes it', async t => {
  const { receive } = await inbox(t)
  const uid = 'guarded'
  assert.deepEqual(await (await receive({ uid, sequence: 2 })).byRule(), { success: true })
  const stored = await entry(uid)
  const update = await receive({ uid, sequence: 9, summary: 'Forged' }, 'mallory@example.org')
  const spoofed = await receive({ uid, sequence: 9, summary: 'Spoofed' })
  // The second forged mail bears the organizer's address, but the check of its origin has failed.
  // The address must not count for anything then.
  db.prepare("UPDATE mails SET auth_dmarc_result = 'fail' WHERE pid = ?").run(spoofed.pid)
  const add = (pid: number, replace_confirmed = false) =>
    requests['integrations:caldav:add-invitation'](event, { mail_pid: pid, uid, replace_confirmed })

  assert.equal((await update.byRule()).success, false)
  assert.equal(
    (await (await receive({ uid, sequence: 9, method: 'CANCEL' }, 'mallory@example.org')).byRule()).success,
    false,
  )
  // The user is told whose event it is and can decide. The sender is null, since the address in
  // the mail is not proven.
  assert.partialDeepStrictEqual(await add(spoofed.pid), {
    reason: 'foreign-entry',
    storedOrganizer: 'bob@example.org',
    sender: null,
  })
  await (await receive({ uid, sequence: 1, summary: 'Older' })).byRule()
  // The stranger's mails, the unproven one and the older version have left the entry exactly as it
  // was.
  assert.equal(await entry(uid), stored)

  // With the confirmation of the user the stranger's version replaces the entry.
  assert.partialDeepStrictEqual(await add(update.pid, true), { ok: true, stored: 1 })
  assert.match(await entry(uid), /SUMMARY:Forged/)
  // The entry is still the organizer's event, so his cancellation with the next sequence takes it
  // out.
  await (await receive({ uid, sequence: 10, method: 'CANCEL' })).byRule()
  assert.equal(await entry(uid), '')
})

test("offline, a rule keeps the organizer's invitation, whatever a stranger sends before or after", async t => {
  const { receive } = await inbox(t)
  const uid = 'contested'
  // The stranger comes first with a higher sequence and later with a cancellation, and the
  // organizer in between. The calendar cannot settle it offline, so the queue has to keep the
  // right one.
  const mails = [
    await receive({ uid, sequence: 9, summary: 'Forged' }, 'mallory@example.org'),
    await receive({ uid }),
    await receive({ uid, sequence: 9, method: 'CANCEL' }, 'mallory@example.org'),
    // A UID that happens to be JSON stays a text in the queue.
    await receive({ uid: '[1]' }),
  ]
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  for (const mail of mails) await mail.byRule()
  offline.mock.restore()
  // Settings that can't be read don't say that the calendar was switched off.
  db.exec('ALTER TABLE integration_configs RENAME TO out_of_reach')
  // With the table out of reach, reading the settings throws instead of saying that the
  // integration is off. The changes stay in the queue for the run after it.
  await processCalDAVWriteQueue()
  db.exec('ALTER TABLE out_of_reach RENAME TO integration_configs')
  await processCalDAVWriteQueue()
  assert.match(await entry(uid), /SUMMARY:Planning/)
  assert.deepEqual(getCalDAVQueueStatus(), [])

  // Nor do changes that can't be read say that none waits.
  db.exec('ALTER TABLE caldav_pending_writes RENAME TO out_of_reach')
  // The failure must come through: an empty list would tell the user that nothing waits.
  assert.throws(getCalDAVQueueStatus)
  db.exec('ALTER TABLE out_of_reach RENAME TO caldav_pending_writes')
})

// The server can be reached but refuses the password. The change must not be lost over that, and
// has to leave by itself as soon as the right one is saved.
test('a refused sign-in keeps the change until the password is right', async () => {
  await save({ password: 'wrong' })
  const context = contextOf({ mailPid: 7, subject: 'A mail', from: [{ address: 'bob@example.org' }] })
  // The rule counts it as done, since the change is safely kept. A 401 is not transient, but
  // `attemptWrite` postpones the change because it is a refused sign-in.
  assert.deepEqual(await executeAction('caldav', 'add_to_calendar', CALENDAR, context), {
    success: true,
    queued: true,
  })
  assert.partialDeepStrictEqual(getCalDAVQueueStatus(), [{ pending: 1, lastStatus: 401 }])
  const uid = db.prepare<[], string>('SELECT uid FROM caldav_pending_writes').pluck().get()!
  await save({ password: 'calendar-secret' })
  // The test starts no run of the queue here. Saving the password has to set it off.
  await until(() => getCalDAVQueueStatus().length === 0)
  assert.match(await entry(uid), /SUMMARY:A mail/)
})

test('what waits for a calendar follows it to the new address of its server, or the user hears that it is lost', async t => {
  // The same server under another host name. For the program this is a new address, while the
  // paths of the calendars are the same.
  const address = radicale.url.replace('127.0.0.1', 'localhost')
  const discover = (url: string) =>
    requests['integrations:caldav:discover'](event, 'a', url, 'alice', 'calendar-secret', 'basic')
  t.after(async () => {
    await discover(radicale.url)
    await save({ password: 'calendar-secret' })
  })
  const context = contextOf({ mailPid: 9, subject: 'Waits', from: [{ address: 'bob@example.org' }] })
  // Leaves one change waiting and returns its UID, which the program has made up for a mail
  // without an invitation.
  const addOffline = async () => {
    const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
    await executeAction('caldav', 'add_to_calendar', CALENDAR, context)
    offline.mock.restore()
    return db.prepare<[], string>('SELECT uid FROM caldav_pending_writes').pluck().get()!
  }
  const uid = await addOffline()
  const moved = { serverUrl: address, password: 'calendar-secret' }
  // The new server was out of reach when its calendars were searched for.
  await save(moved)
  await processCalDAVWriteQueue()
  // The account has no calendars for now. `attemptWrite` waits five minutes in that case and does
  // not take the calendar for removed, so the change is still there.
  assert.partialDeepStrictEqual(getCalDAVQueueStatus(), [{ pending: 1 }])
  assert.equal((await discover(address)).success, true)
  await save(moved)
  // Now the calendars are known at the new address. `followCalendars` finds the one with the same
  // path and gives the waiting change its new address.
  await until(() => getCalDAVQueueStatus().length === 0)
  assert.match(await entry(uid), /SUMMARY:Waits/)

  await addOffline()
  // Gives the change an address that matches none of the calendars, though the account does have
  // some. It can never be delivered then, and is dropped with a message.
  db.prepare("UPDATE caldav_pending_writes SET calendar_url = calendar_url || 'old/'").run()
  await processCalDAVWriteQueue()
  assert.deepEqual(getCalDAVQueueStatus(), [])
  // The reason is empty in this case, and `reportFailure` trims the message, so it ends after the
  // sentence.
  assert.equal(world.sent('show-toast').at(-1)!.message, '“Waits” could not be saved to the calendar.')
})

test('a calendar that is out of reach keeps back the changes of its own account alone, and is soon asked again', async t => {
  // Answers anything with a page to sign in, as a network in a hotel does, or sends the program to
  // such a page. Neither is an answer of the calendar server.
  const signInPage = createServer((request, response) =>
    response
      .writeHead(request.url!.startsWith('/redirect') ? 302 : 200, { 'content-type': 'text/html' })
      .end('<h1>Sign in</h1>'),
  )
  await once(signInPage.listen(0, '127.0.0.1'), 'listening')
  const page = `http://127.0.0.1:${(signInPage.address() as AddressInfo).port}`
  const [account] = calDAVAccounts() as [CalDAVAccount]
  // Three accounts that cannot reach their calendar: nothing listens at the first address, the
  // second gives a web page and the third a redirect to it. The real account comes last, behind
  // them in the queue.
  const away = Object.entries({ away: 'http://127.0.0.1:1', page, redirect: `${page}/redirect` }).map(
    ([id, url]) => ({
      ...account,
      id,
      calendars: account.calendars.map(calendar => ({ ...calendar, url: `${url}/work/` })),
    }),
  )
  saveConfig('caldav', true, { accounts: [...away, account] })
  t.after(() => {
    signInPage.close()
    for (const { id } of away) discardCalDAVQueue(id)
    saveConfig('caldav', true, { accounts: [account] })
  })
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  for (const { id: accountId } of [...away, account])
    await executeAction(
      'caldav',
      'add_to_calendar',
      { calendarId: CALENDAR, accountId },
      contextOf({ mailPid: 8 }),
    )
  offline.mock.restore()
  // Pretends many failed attempts. With a status the wait would be 180 minutes by now; without one
  // it stays at the third step, 15 minutes.
  db.prepare('UPDATE caldav_pending_writes SET attempts = 9').run()
  await processCalDAVWriteQueue()
  const waits = getCalDAVQueueStatus().map(({ accountId, nextAttemptAt }) => [
    accountId,
    Math.round((nextAttemptAt - Date.now()) / 60_000),
  ])
  // The real account is missing from the list, as its change went through in the same run. That
  // the page and the redirect wait 15 minutes shows that they count as no answer at all.
  assert.deepEqual(Object.fromEntries(waits), { away: 15, page: 15, redirect: 15 })
})

// Both changes are older than a week, but the computer slept all that time. Their servers had no
// chance to answer, so each change gets new attempts before it is given up.
test('what a closed lid has kept from its calendar for a week is tried again before it is given up', async t => {
  const [account] = calDAVAccounts() as [CalDAVAccount]
  const calendars = account.calendars.map(calendar => ({ ...calendar, url: 'http://127.0.0.1:1/work/' }))
  saveConfig('caldav', true, { accounts: [account, { ...account, id: 'away', calendars }] })
  t.after(() => saveConfig('caldav', true, { accounts: [account] }))
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  for (const accountId of [account.id, 'away'])
    await executeAction(
      'caldav',
      'add_to_calendar',
      { calendarId: CALENDAR, accountId },
      contextOf({ mailPid: 10, subject: 'A week ago' }),
    )
  offline.mock.restore()
  const uid = db.prepare<[], string>('SELECT uid FROM caldav_pending_writes').pluck().get()!
  // Moves the changes eight days back with five attempts behind them. As they are overdue by far
  // more than an hour, `attemptWrite` counts the next attempt as the first.
  db.prepare(`
    UPDATE caldav_pending_writes SET attempts = 5, created_at = created_at - @sleepMs,
      next_attempt_at = next_attempt_at - @sleepMs`).run({ sleepMs: 8 * 86_400_000 })
  const waiting = () => getCalDAVQueueStatus().map(({ accountId }) => accountId)
  await processCalDAVWriteQueue()
  // The reachable calendar has its entry. The other change stays, since one attempt is fewer than
  // the five that are needed to give up.
  assert.deepEqual(waiting(), ['away'])
  assert.match(await entry(uid), /SUMMARY:A week ago/)

  // Attempts two to five. The due time is set to now and not further back, or the count would
  // begin anew each time. The fifth reaches the number of steps in `RETRY_MINUTES`, and the change
  // is given up.
  for (let attempt = 2; attempt <= 5; attempt++) {
    assert.deepEqual(waiting(), ['away'])
    db.prepare('UPDATE caldav_pending_writes SET next_attempt_at = ?').run(Date.now())
    await processCalDAVWriteQueue()
  }
  assert.deepEqual(waiting(), [])
  // The message names the event and says that the week is over.
  assert.match(world.sent('show-toast').at(-1)!.message, /A week ago.*for a week/)
})

test('calendars are found below a path that only a redirect of the server tells', async t => {
  const server = createServer(async (request, response) => {
    // Outside of its path the server answers the well-known address with a redirect and anything
    // else with a 405. The path can be learned in no other way.
    if (!request.url!.startsWith('/dav/')) {
      const location = `http://${request.headers.host}/dav/`
      return response.writeHead(request.url === '/.well-known/caldav' ? 301 : 405, { location }).end()
    }
    const { authorization = '', depth = '' } = request.headers as Record<string, string>
    // Passes the request on to the real server without the path in front. The extra header makes
    // that server put the path before the addresses in its answers, so the calendars are found
    // below it.
    const answer = await fetch(new URL(request.url!.slice('/dav/'.length), radicale.url), {
      method: request.method,
      headers: { authorization, depth, 'X-Script-Name': '/dav' },
      body: Buffer.concat(await request.toArray()),
    })
    response.writeHead(answer.status).end(await answer.text())
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const ask = (password: string) =>
    requests['integrations:caldav:discover'](event, 'b', `http://${address}`, 'alice', password, 'basic')
  const { calendars } = await ask('calendar-secret')
  assert.deepEqual(
    calendars.map(({ url }) => url),
    [`http://${address}/dav/alice/work/`],
  )
  // The redirect must not hide a wrong password: the search says that the sign-in was refused, not
  // that there are no calendars.
  assert.match((await ask('wrong')).error!, /refused the sign-in/)
  // The test of a connection has to find the same way as the search.
  const connection = await requests['integrations:caldav:test'](
    event,
    'b',
    `http://${address}`,
    'alice',
    'calendar-secret',
    'basic',
  )
  assert.equal(connection.success, true)
})

test('a search that meets a failing or an empty server takes no calendar from its account', async t => {
  const listing = `<d:multistatus xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"><d:response>
    <d:href>/home/</d:href><d:prop><d:resourcetype><c:calendar/></d:resourcetype></d:prop></d:response></d:multistatus>`
  // Three requests get the listing, the fourth a 503, and whatever follows an empty list. The
  // searches below meet these one after the other.
  const answers: unknown[] = [listing, listing, listing, 503]
  const server = await startWebService({ 'PROPFIND /': () => answers.shift() ?? '<d:multistatus/>' })
  t.after(server.stop)
  const other = { ...form, id: 'c', serverUrl: server.url, password: 'secret' }
  const search = () =>
    requests['integrations:caldav:discover'](event, 'c', server.url, 'alice', 'secret', 'basic')
  // Saves the account once more and returns the ids of the calendars that it has afterwards, next
  // to those of the first account.
  const saved = async () => {
    await requests['integrations:save'](event, 'caldav', true, { accounts: [form, other] })
    const calendars = await requests['integrations:caldav:list-calendars'](event)
    return calendars.map(({ id }) => id)
  }
  await search()
  assert.deepEqual(await saved(), [CALENDAR, '/home/'])
  // A 503 passes, so the user is told that it may work later.
  assert.partialDeepStrictEqual(await search(), { success: false, mayWorkLater: true })
  // The empty list is an answer without an error, and the search may show that nothing was found.
  // It still must not take from the account what it had.
  assert.deepEqual((await search()).calendars, [])
  assert.deepEqual(await saved(), [CALENDAR, '/home/'])
})

test('a page neither sees the password nor has it sent to another server', async t => {
  // Another server, whose answer is too large to be read. That message proves that the request has
  // reached it, so its headers can be looked at.
  const other = await startWebService({ 'PROPFIND /': () => '<'.repeat(300_000) })
  t.after(other.stop)
  assert.doesNotMatch(JSON.stringify(await requests['integrations:list'](event)), /calendar-secret/)
  // An empty password means the stored one, as the page never gets to see it. It is used because
  // the address is that of the saved account.
  assert.equal(
    (await requests['integrations:caldav:test'](event, 'a', radicale.url, 'alice', '', 'basic')).success,
    true,
  )
  assert.match(
    (await requests['integrations:caldav:test'](event, 'a', other.url, 'alice', '', 'basic')).message,
    /too large/,
  )
  // At another address nothing is filled in: the header has the user name and an empty password.
  assert.equal(other.received[0]!.headers.authorization, `Basic ${btoa('alice:')}`)
  // The save follows the same rule. The new address needs its password to be typed again, and
  // until then the account is reported as unsaved.
  assert.deepEqual(await save({ serverUrl: other.url }), {
    success: true,
    unsaved: [{ id: 'a', problems: ['password'] }],
  })
})

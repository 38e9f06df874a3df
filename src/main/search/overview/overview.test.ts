/*
 * Checks the statistics and the dashboard against figures counted by hand from nine stored mails,
 * with the clock fixed at noon on 31 March 2026 in Berlin. Several mails lie close to midnight or
 * to the change of the clocks, so that a day or hour taken from UTC shows up. The tests share one
 * database and see what earlier ones wrote. The first two need the statistics switched on, so they
 * must stay ahead of the test that switches them off.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { setupMailTraffic } from '#main/schema/tables/mailTraffic.ts'
import { openTestDatabase } from '#test/database.ts'
import { insert, storeAccount, storeMail } from '#test/mail/storedMails.ts'
import { searchSettings } from '../settings.ts'
import { buildSeries } from '../shared/statisticsRollup.ts'
import type { StatisticsPart } from './channels.ts'
import { dashboardRequests as dashboard } from './dashboard.ts'
import { fillMailTraffic, isMailTrafficFilled } from './mailTrafficFill.ts'
import { getStatisticsOverview } from './statistics.ts'

// Summer time begins there in the night to Sunday, 29 March 2026.
process.env.TZ = 'Europe/Berlin'
/**
 * Local time, in the zone set just above. Days outside the month roll over: 32 is 1 April, and
 * -365 is 28 February 2025.
 */
const march = (day: number, hour = 0, minute = 0) => new Date(2026, 2, day, hour, minute).getTime()
// Only Date is mocked. The pause in fillMailTraffic needs a real timer, or it would not end.
mock.timers.enable({ apis: ['Date'], now: march(31, 12) })

const database = openTestDatabase()
after(() => database.close())

const from = (sender_email: string, date: number) => ({
  sender_email,
  date,
  mail_to: [{ name: '', address: 'ME1@example.org' }],
})
/**
 * SPF and DKIM pass, so DMARC decides: 'pass' is verified, 'fail' failed, 'none' partial. Null
 * leaves the mail out of all groups, as a comparison with NULL is not true in SQL.
 */
const verdicts = (dmarc: string | null) => ({
  auth_checked: 1,
  auth_spf_result: 'pass',
  auth_dkim_result: 'pass',
  auth_dmarc_result: dmarc,
})
storeAccount(1)
storeAccount(2)
// Typed with the letters of its domain, which headers give in ASCII.
insert('mail_account_aliases', { mail_account_id: 1, email_address: 'Alias@bücher.example' })
// Its account has no address, and most mails name somebody without a name.
createLocalMailbox('Kept')
storeMail(1, {
  ...from('anna@a.org', march(28, 23, 30)),
  flags: ['seen'],
  subject: 'Open',
  ...verdicts('pass'),
})
// In UTC this is still 23:30 on the 28th. Mail 6 answers it.
storeMail(2, {
  ...from('anna@a.org', march(29, 0, 30)),
  flags: ['seen', 'answered'],
  amount_attachments: 1,
  mail_body: '<img src="cid:logo">',
  ...verdicts('fail'),
})
// A copy of mail 2 with the same message id. Archived mails count as received too, so if copies
// were counted singly the total would be 5 and not 4.
storeMail(3, { ...from('anna@a.org', march(29, 0, 30)), message_id: '2@x', mailbox_id: '1-Archive' })
// The clock jumps from 2 to 3 that night, so this is 01:30 UTC, and the heatmap expects hour 3.
storeMail(4, {
  ...from('bo@b.org', march(29, 3, 30)),
  priority: 'High',
  ...verdicts('none'),
  thread_id: 't',
  subject: 'Newest',
})
storeMail(5, {
  ...from('cy@b.org', march(30, 0, 30)),
  mailbox_id: '2-INBOX',
  ...verdicts(null),
  pgp_status: 'decrypted',
})
storeMail(6, {
  ...from('alias@xn--bcher-kva.example', march(30, 9)),
  mailbox_id: '1-Sent',
  in_reply_to: '2@x',
  first_recipient_email: 'anna@a.org',
})
storeMail(7, { ...from('spam@c.org', march(30, 9)), mailbox_id: '1-Junk', is_bounce: 1, bounce_type: 'hard' })
// Unread in the inbox, but a reaction: the unread count of account 1 is 2 - 1 = 1. It is also the
// one mail received in the period before.
storeMail(8, { ...from('bo@b.org', march(26, 9)), is_reaction: 1 })
storeMail(9, { ...from('bo@b.org', march(1, 9)), mailbox_id: '1-Archive' })

const PARTS: StatisticsPart[] = [
  'summary',
  'volume',
  'heatmap',
  'senders',
  'recipients',
  'accounts',
  'replyRate',
  'calendar',
  'firstContacts',
]
/**
 * 83 hours long, as the 29th has 23. The period before therefore starts at 13:00 on 24 March and
 * holds mail 8.
 */
const period = { startMs: march(28), endMs: march(31, 12), parts: PARTS }
const valuesOf = (rows: object[]) => rows.map(row => Object.values(row).join(' '))

test('the statistics agree with a count by hand across the change to summer time', async () => {
  const { summary, volume, heatmap, senders, recipients, accounts, replyRate, calendar, firstContacts } =
    await getStatisticsOverview(period)
  // Received are the mails 1, 2, 4 and 5. Of these 4 and 5 are unread, and 2 has the attachment.
  assert.deepEqual(summary!.current, {
    received: 4,
    sent: 1,
    unread_received: 2,
    with_attachments: 1,
    total_size: 5,
  })
  assert.equal(summary!.previous!.received, 1)
  assert.deepEqual(valuesOf(volume!.buckets), [
    '2026-03-28 1 0',
    '2026-03-29 2 0',
    '2026-03-30 1 1',
    '2026-03-31 0 0',
  ])
  assert.deepEqual(valuesOf(heatmap!.cells), ['0 0 1', '0 3 1', '1 0 1', '6 23 1'])
  assert.deepEqual(valuesOf(senders!.senders), ['anna@a.org 2', 'bo@b.org 1', 'cy@b.org 1'])
  assert.deepEqual(valuesOf(senders!.domains), ['a.org 2', 'b.org 2'])
  assert.deepEqual(valuesOf([...recipients!.recipients, ...recipients!.ownAddresses]), [
    'anna@a.org 1',
    'me1@example.org 4',
  ])
  assert.deepEqual(valuesOf(accounts!), ['1 Account 1 3 1', '2 Account 2 1 0'])
  assert.deepEqual(
    [replyRate!.answered, replyRate!.senders[0]],
    [1, { sender_email: 'anna@a.org', received: 2, answered: 1 }],
  )
  // The calendar has its own window, which reaches back before the period, and it counts sent
  // mails too: the 30th holds mails 5 and 6.
  assert.deepEqual(valuesOf(calendar!.days), [
    '2026-03-01 1',
    '2026-03-26 1',
    '2026-03-28 1',
    '2026-03-29 2',
    '2026-03-30 2',
  ])
  assert.deepEqual(
    firstContacts!.buckets.map(({ count }) => count),
    [1, 0, 1, 0],
  )
})

test('a part that is asked for alone says the same as among all', async () => {
  // A part asked for alone sets fewer flags, and the calendar also changes its lane, so a figure
  // that leans on the flag of another part would differ here.
  const all = await getStatisticsOverview(period)
  for (const part of PARTS)
    assert.deepEqual((await getStatisticsOverview({ ...period, parts: [part] }))[part], all[part], part)
})

test('an account narrows all but the comparison of accounts; switched off, nothing is counted', async () => {
  const { summary, accounts, volume } = await getStatisticsOverview({
    ...period,
    accountId: 2,
    parts: ['summary', 'accounts'],
  })
  // Account 2 has mail 5 alone and nothing older to vouch for the period before, hence the null.
  // Volume is null because it was not asked for.
  assert.deepEqual(
    [summary!.current.received, summary!.previous, accounts!.length, volume],
    [1, null, 2, null],
  )
  writeSetting(searchSettings.statisticsEnabled, false)
  assert.equal((await getStatisticsOverview(period)).summary!.current.received, 0)
})

test('longer periods roll up into weeks and months without gaps', () => {
  const days = [
    { day: '2026-01-04', count: 1 },
    { day: '2026-03-29', count: 2 },
    { day: '2026-03-30', count: 4 },
  ]
  // 4 January is a Sunday, so it belongs to the week from 29 December. With a start of 0 the
  // series begins at the first day given, not in 1970.
  const weeks = buildSeries(['count'], days, { startMs: 0, endMs: march(31) }).buckets
  assert.deepEqual(valuesOf([weeks[0]!, ...weeks.slice(-3)]), [
    '2025-12-29 1',
    '2026-03-16 0',
    '2026-03-23 2',
    '2026-03-30 4',
  ])
  // A given start is kept although the first count is from January 2026: February 2025 to March
  // 2026 are 14 months. March holds 2 + 4 = 6.
  const months = buildSeries(['count'], days, { startMs: march(-365), endMs: march(31) }).buckets
  assert.deepEqual(
    [months.length, ...valuesOf(months.slice(-3))],
    [14, '2026-01 1', '2026-02 0', '2026-03 6'],
  )
})

test('the dashboard agrees with a count by hand', async t => {
  // Catches errors that are logged and not thrown; the last assertion wants none.
  const failures = t.mock.method(console, 'error')
  for (const thread_id of ['t', 'u']) insert('threads', { thread_id, mail_account_id: 1, created_at: 0 })
  const event = (thread_id: string, occurred_at: number, action_id: string | null, actor = 'user') =>
    insert('thread_events', { thread_id, occurred_at, action_id, actor, event_type: 'moved' })
  // The first two events are one action in two threads and become one row without a mail. The one
  // by the automation must not appear.
  event('t', 1, 'a')
  event('u', 2, 'a')
  event('t', 3, null)
  event('t', 4, null, 'automation')
  // This name looks like JSON and has to come back as text. The body of mail 2 embeds the next one
  // by its cid, so that is no file and the total is 7, not 16.
  insert('attachments', { mail_pid: 2, filename: '[1]', size: 7 })
  insert('attachments', { mail_pid: 2, filename: 'logo', size: 9, mime_type: 'image/png', cid: 'logo' })
  insert('mail_note_metadata', { mail_account_id: 1, identity: '1@x', note: 'Ask' })
  insert('snoozed_mails', {
    mail_account_id: 1,
    mail_pid: 1,
    original_mailbox_path: 'INBOX',
    wake_at: march(32),
    created_at: 0,
    move_state: 'initializing',
  })
  // The first address must come back in lower case. The second is an own address, so its contact
  // is left out.
  for (const [id, email] of [
    [1, 'Anna@a.org'],
    [2, 'ME2@example.org'],
  ]) {
    insert('contacts', { id, email_count_from: 2, email_count_to: 1 })
    insert('contact_emails', { contact_id: id, email, is_primary: 1 })
  }
  const column = <Row>(rows: Row[], name: keyof Row) => rows.map(row => row[name])

  const { days, totalReceived, totalSent } = await dashboard['dashboard:email-volume-trend']()
  // The days are 25 to 31 March. Mail 8 counts on the 26th although it is a reaction.
  assert.deepEqual([column(days, 'received'), totalReceived, totalSent], [[0, 1, 0, 1, 2, 1, 0], 5, 1])
  db.exec(`UPDATE mail_accounts SET internal_name = 'Home' WHERE id = 2`)
  const accounts = await dashboard['dashboard:account-stats']()
  assert.deepEqual(
    [column(accounts, 'name'), column(accounts, 'unread_count')],
    [
      ['Account 1', 'Home', 'Local Folders'],
      [1, 1, 0],
    ],
  )
  assert.deepEqual(await dashboard['dashboard:auth-stats'](), {
    verified: 1,
    partial: 1,
    failed: 1,
    unchecked: 1,
  })
  assert.deepEqual(await dashboard['dashboard:bounce-stats'](), {
    hard_bounces: 1,
    soft_bounces: 0,
    read_receipts: 0,
  })
  assert.deepEqual(await dashboard['dashboard:pgp-stats'](), { encrypted: 1, signed: 0, total_keys: 0 })
  assert.deepEqual(column(await dashboard['dashboard:unanswered-mails'](), 'pid'), [1])
  const { sender_email } = db.prepare<[], Record<string, unknown>>('SELECT * FROM mails WHERE pid = 1').get()!
  const setSender = db.prepare('UPDATE mails SET sender_email = ? WHERE pid = 1')
  // Mixed separators and a trailing number must still be recognised as a no-reply address. The
  // sender is put back afterwards.
  setSender.run('do_not-reply.7@shop.org')
  assert.deepEqual(await dashboard['dashboard:unanswered-mails'](), [])
  setSender.run(sender_email)
  assert.deepEqual(column(await dashboard['dashboard:priority-mails'](), 'pid'), [4])
  assert.deepEqual(column(await dashboard['dashboard:recent-notes'](), 'subject'), ['Open'])
  assert.deepEqual(column(await dashboard['dashboard:upcoming-snoozes'](), 'subject'), ['Open'])
  assert.deepEqual(column(await dashboard['dashboard:top-contacts'](), 'email'), ['anna@a.org'])
  assert.deepEqual(await dashboard['dashboard:outbox-overview'](), [])
  const files = await dashboard['dashboard:attachment-stats']()
  assert.deepEqual([files.total_size, column(files.top_largest, 'filename')], [7, ['[1]']])
  const activity = await dashboard['dashboard:recent-activity']()
  assert.deepEqual(
    activity.map(row => [row.group_count, row.thread_count, row.subject, row.resolved_mail_pid]),
    [
      [1, 1, 'Newest', 4],
      [2, 2, '', null],
    ],
  )
  assert.equal(failures.mock.callCount(), 0)
})

test('after an update the figures are the same before, while and after the traffic is filled in', async () => {
  const figures = async () => [
    await getStatisticsOverview(period),
    await dashboard['dashboard:priority-mails'](),
  ]
  const expected = await figures()
  const stored = () => db.prepare('SELECT * FROM mail_traffic').all()
  const rows = stored()
  // The empty table is the state after an update, in which the priority mails are read by row.
  db.exec('DROP TABLE mail_traffic')
  setupMailTraffic(db)
  assert.deepEqual([stored(), await figures()], [[], expected])

  db.exec(`UPDATE mails SET size = size + 1; UPDATE mails SET size = size - 1 WHERE pid = 4`)
  db.exec(`UPDATE mails SET size = size - 1 WHERE pid != 4`)
  // Leaves mails 1 to 3 without a row, so that the fill has work to do.
  db.exec('DELETE FROM mail_traffic WHERE pid < 4')
  assert.deepEqual(await figures(), expected)
  await fillMailTraffic()
  assert.deepEqual([stored(), await figures()], [rows, expected])
  assert.equal(isMailTrafficFilled(), true)
})

/*
 * Tests conversation threading on one SQLite test database that all tests here share and that is
 * emptied before each of them. Mails go in as plain rows and are then threaded, either singly as
 * they arrive or by a build of the account. Many tests take a snapshot of the resulting
 * conversations, wipe the threading, build again and expect the same snapshot. Others disturb a
 * build between its batches of writes, or follow history events while mails are deleted, moved or
 * merged, up to what the timeline and the conversation page read.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, mock, test } from 'node:test'
import { markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { lastAnswerTo } from '#main/sending/calendarReplies.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { buildThreadsForAccount } from './build/accountBuild.ts'
import { shutdownThreadBuilder } from './build/threadBuilderPool.ts'
import { readConversation } from './conversationMails.ts'
import { threadArrivingRow } from './QuickThreading.ts'
import { forecastThreadMailCount } from './replyLookups.ts'
import { ConversationMail } from './shared/ConversationMail.ts'
import { threadsSubsystem } from './subsystem.ts'
import { settleAccountChange, settleThreadsOf, threadsOfRows } from './ThreadAccountChange.ts'
import { getAllMailsForThreadId, getThread } from './ThreadDAO.ts'
import {
  createEvent,
  createEventsBatch,
  flushDeferredMailEvents,
  writeMailHistoryEvents,
} from './ThreadEventDAO.ts'
import { getThreadEvents, getThreadTimeline } from './timeline.ts'

type Columns = Record<string, string | number | null>

let database: TestDatabase
before(() => {
  for (const level of ['debug', 'info'] as const) mock.method(console, level, () => {})
  database = openTestDatabase()
  // Nearly all mails belong to account 1. Account 2 is where tests move mails to, and where a copy
  // lies that must not show in account 1.
  db.exec(
    `INSERT INTO mail_accounts (id, email_address, account_type) VALUES (1, 'me@x', 'imap'), (2, '', 'local')`,
  )
})
// Runs once per test, so tests that loop over seeds or orders repeat these deletes themselves.
beforeEach(() => void db.exec('DELETE FROM mails; DELETE FROM threads'))
after(async () => {
  // The builder is awaited first, so that none of its work can still need the database when that
  // closes.
  await shutdownThreadBuilder()
  await database.close()
})

/**
 * Inserts a row without threading it, as a mail looks that still waits for a build. Entries in
 * `more` replace the defaults, and the result is the pid.
 */
function store(message_id: string, more: Columns = {}): number {
  const row = {
    message_id,
    mail_account_id: 1,
    mailbox_id: '1-INBOX',
    subject: 'Big plan',
    date: 1,
    mail_from: '[{"address":"bob@x"}]',
    ...more,
  }
  // The names go into the SQL text, joined by commas as the array turns into a string, so each key
  // must be a column of `mails`. The values are bound by name.
  const names = Object.keys(row)
  return Number(
    db.prepare(`INSERT INTO mails (${names}) VALUES (${names.map(name => `@${name}`)})`).run(row)
      .lastInsertRowid,
  )
}

function arrive(messageId: string, more: Columns = {}): number {
  const pid = store(messageId, more)
  // The account is fixed to 1 here, so a mail for account 2 has to go through `store`.
  threadArrivingRow(db, 1, pid)
  return pid
}

/** Without pids, which depend on the order of arrival. */
function conversations() {
  // Threads are sorted by id and the mails within them by Message-ID, so two snapshots are equal
  // whatever the order of insertion. A message with two copies is listed twice in `mails`.
  return db
    .prepare(`
      SELECT thread_id, number_of_mails, (SELECT count(*) FROM thread_messages WHERE thread_id = threads.thread_id) AS nodes,
        (SELECT group_concat(message_id, ' ' ORDER BY message_id) FROM mails WHERE thread_id = threads.thread_id) AS mails
      FROM threads ORDER BY thread_id
    `)
    .all()
}

function trees() {
  // Parents are named by identity, as pids differ with the order of arrival. `concat_ws` skips
  // nulls, so the line of a root has four values and that of a reply five.
  return db
    .prepare(`
      SELECT concat_ws(' ', node.thread_id, m.mail_identity, parent.mail_identity, depth, sort_order) AS line
      FROM thread_messages AS node JOIN mails AS m ON m.pid = mail_pid LEFT JOIN mails AS parent ON parent.pid = parent_mail_pid
      ORDER BY line
    `)
    .all()
}

async function rebuildFromNothing(): Promise<void> {
  // Clearing `thread_id` as well makes the build decide from the headers alone, with no earlier
  // result to lean on.
  db.exec('DELETE FROM threads; UPDATE mails SET thread_id = NULL')
  await buildThreadsForAccount(1)
}

/** Replies, new topics, bounces and folder copies in a random order; with `gaps`, some mails never arrive. */
function randomMailbox(seed: number, gaps: boolean): [string, Columns][] {
  // The same seed gives the same mailbox, so a failing seed can be run again. It must not be 0:
  // the state would stay 0, and so would each number drawn. Adding or removing a draw below
  // changes all mailboxes.
  let state = seed * 7919
  const random = () => {
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
  const sent: { id: string; subject: string; references: string[] }[] = []
  const rows: [string, Columns][] = []
  for (let index = 0; index < 60; index++) {
    // While `sent` is empty the index is 0 and finds nothing, so the first mail is without a
    // parent even if the draw asks for one.
    const parent = random() < 0.8 ? sent[Math.floor(random() * sent.length)] : undefined
    const is_bounce = Number(Boolean(parent) && random() < 0.1)
    // Replies that miss the 85 percent get a subject of their own: "Topic7" shares no word with
    // "Topic3", so such a reply starts a new conversation. A bounce has a foreign subject too, but
    // stays with its parent.
    const subject = parent && !is_bounce && random() < 0.85 ? `Re: ${parent.subject}` : `Topic${index}`
    const mail = { id: `${index}@x`, subject, references: parent ? [...parent.references, parent.id] : [] }
    // Bounces are left out, so no mail ever answers one.
    if (!is_bounce) sent.push(mail)
    // The mail is in `sent` already, so later mails may still name it although it never arrives.
    if (gaps && random() < 0.25) continue
    const columns = {
      subject,
      is_bounce,
      date: index * 1000,
      in_reply_to: parent?.id ?? null,
      mail_references: JSON.stringify(mail.references),
    }
    rows.push([mail.id, columns])
    // The copy has the same Message-ID and date and differs only in its folder.
    if (random() < 0.2) rows.push([mail.id, { ...columns, mailbox_id: '1-Archive' }])
  }
  // Each row draws its place once, before sorting, which keeps the comparisons consistent.
  return rows
    .map(row => ({ row, place: random() }))
    .sort((a, b) => a.place - b.place)
    .map(({ row }) => row)
}

test('mails that arrive one by one, in any order, form the conversations of a rebuild', async () => {
  for (let seed = 1; seed <= 15; seed++) {
    db.exec('DELETE FROM mails; DELETE FROM threads')
    // Without gaps each named mail arrives sooner or later, so no build is needed to reach the
    // final state.
    for (const mail of randomMailbox(seed, false)) arrive(...mail)
    const arrived = conversations()
    await rebuildFromNothing()
    assert.deepEqual(arrived, conversations(), `seed ${seed}`)
  }
})

function* ordersOf<T>(list: readonly T[]): Generator<T[]> {
  // The empty order ends the recursion; without it nothing would be yielded at all. Three mails
  // give 6 orders, six give 720.
  if (list.length === 0) yield []
  for (const [index, first] of list.entries())
    for (const others of ordersOf(list.toSpliced(index, 1))) yield [first, ...others]
}

const mailsOfConversations = () => conversations().map(thread => (thread as { mails: string }).mails)

/** Mails in the order in which they were sent, and the conversations that they are. */
const JOINED: [name: string, mails: [string, Columns][], conversations: string[]][] = [
  [
    'a reply hangs below the newest mail that it names and whose subject fits',
    [
      ['1@x', {}],
      ['2@x', {}],
      ['3@x', { subject: 'Lunch', in_reply_to: '2@x' }],
      ['4@x', { in_reply_to: '3@x', mail_references: '["2@x","3@x","4@x"]' }],
    ],
    ['1@x', '2@x 4@x', '3@x'],
  ],
  [
    'a reply on a new topic stays apart, also from a mail on that topic',
    [
      ['1@x', {}],
      ['2@x', { subject: 'Lunch' }],
      ['3@x', { subject: 'Lunch', in_reply_to: '1@x' }],
      ['4@x', { subject: 'Re: Lunch', in_reply_to: '3@x' }],
    ],
    ['1@x', '2@x', '3@x 4@x'],
  ],
  [
    'a report stays with the mail that it names',
    [
      ['1@x', {}],
      ['2@x', { subject: 'Undeliverable', in_reply_to: '1@x', is_bounce: 1 }],
    ],
    ['1@x 2@x'],
  ],
  [
    'mails that name each other',
    [
      ['1@x', { in_reply_to: '2@x' }],
      ['2@x', { in_reply_to: '1@x' }],
    ],
    ['1@x 2@x'],
  ],
  [
    'a list as In-Reply-To',
    [
      ['1@x', {}],
      ['2@x', {}],
      ['3@x', { in_reply_to: '["2@x","1@x"]' }],
    ],
    ['1@x', '2@x 3@x'],
  ],
  [
    'a mail that came to two addresses, and others that only share its Message-ID',
    [
      ['1@x', { size: 6 }],
      ['1@x__namesake7_1', { size: 7, date: 2 }],
      ['1@x__namesake8_1', { size: 8, subject: 'Scan', date: 3 }],
      ['1@x__namesake9_1', { size: 9, date: 7_200_000 }],
      ['1@x__namesake9000_1', { size: 9000, date: 4 }],
      ['2@x', { in_reply_to: '1@x', date: 7_300_000 }],
    ],
    ['1@x 1@x__namesake7_1 2@x', '1@x__namesake8_1', '1@x__namesake9000_1', '1@x__namesake9_1'],
  ],
]

// In the first case, 4@x names 3@x as In-Reply-To, but "Big plan" and "Lunch" share no word. Among
// its references, newest first, its own id is dropped, 3@x fails again and 2@x fits, so 4@x joins
// 2@x.
for (const [name, mails, expected] of JOINED) {
  test(`arriving and built: ${name}`, async () => {
    const whole = expected.map(conversation => new Set(conversation.split(' ')))
    for (const order of ordersOf(mails)) {
      db.exec('DELETE FROM mails; DELETE FROM threads')
      for (const mail of order) arrive(...mail)
      const arrived = mailsOfConversations()
      // `ordersOf` passes on the same tuples, so comparing by identity recognises the order of
      // sending. Only that one must be complete without a build.
      if (order.every((mail, index) => mail === mails[index])) assert.deepEqual(arrived, expected)
      // What came in another order may wait for the next build, and is in no wrong conversation until then.
      for (const part of arrived)
        assert.ok(
          whole.some(conversation => new Set(part.split(' ')).isSubsetOf(conversation)),
          part,
        )
    }
    // The database still holds the last order, which is the exact reverse of sending, so the build
    // has to cope with replies whose pids are lower than those of their parents.
    await rebuildFromNothing()
    assert.deepEqual(mailsOfConversations(), expected)
  })
}

test('a reply joins that one of the mails with its Message-ID whose subject fits, in whatever order they come', async () => {
  const reply = { in_reply_to: 'same@x', mail_references: '["same@x"]' }
  const mails: [string, Columns][] = [
    ['same@x', { subject: 'Big plan' }],
    ['same@x__namesake9_1', { subject: 'Dinner party' }],
    ['a@x', { ...reply, subject: 'Re: Dinner party', date: 2 }],
    ['b@x', { ...reply, subject: 'Re: Big plan', date: 2 }],
  ]
  for (const order of ordersOf(mails)) {
    db.exec('DELETE FROM mails; DELETE FROM threads')
    for (const mail of order) arrive(...mail)
    const arrived = conversations()
    // Sorted by thread id, not by mails: the conversation of same@x comes before that of its
    // namesake. Here all 24 orders must be complete without a build.
    assert.deepEqual(mailsOfConversations(), ['b@x same@x', 'a@x same@x__namesake9_1'])
    await rebuildFromNothing()
    assert.deepEqual(arrived, conversations())
  }
})

test('with mails missing, the builds in between end where a rebuild does, and lose no history', async () => {
  for (let seed = 1; seed <= 10; seed++) {
    db.exec('DELETE FROM mails; DELETE FROM threads')
    const mails = randomMailbox(seed, true)
    for (const [index, mail] of mails.entries()) {
      // Each mail gets one event right after it arrives, when its conversation may still be merged
      // into another by a later build.
      writeMailHistoryEvents([{ mail_pid: arrive(...mail), event_type: 'moved' }])
      if (index % 20 === 19) await buildThreadsForAccount(1)
    }
    await buildThreadsForAccount(1)
    const grown = [conversations(), trees()]
    // One event per mail must be left after all merges. The count also relies on the deletes at
    // the start of a seed taking the events of the seed before along. It comes before the rebuild,
    // which deletes the threads.
    assert.equal(db.prepare('SELECT count(*) FROM thread_events').pluck().get(), mails.length)
    await rebuildFromNothing()
    assert.deepEqual(grown, [conversations(), trees()], `seed ${seed}`)
  }
})

test('a build that finds nothing changed writes nothing', async context => {
  for (const mail of randomMailbox(1, true)) store(...mail)
  await buildThreadsForAccount(1)
  // The spy still calls the real method, and is set only now so that the writes of the first build
  // don't count.
  const batch = context.mock.method(dbAsync, 'batch')
  await buildThreadsForAccount(1)
  assert.equal(batch.mock.callCount(), 0)
})

test('mails may go and come between the chunks of a build', async context => {
  store('0@x')
  const replies = Array.from({ length: 400 }, (_, index) =>
    store(`${index + 1}@x`, { in_reply_to: `${index}@x`, date: index + 2 }),
  )
  // Taken before the mock replaces it, so that the replacement can still do the real write.
  const write = dbAsync.batch
  const batch = context.mock.method(dbAsync, 'batch')
  // Calls count from 0, so this hits the second batch: a mail deep in the chain vanishes and a new
  // reply appears while the build is half written.
  batch.mock.mockImplementationOnce(statements => {
    db.prepare('DELETE FROM mails WHERE pid = ?').run(replies[300])
    arrive('late@x', { in_reply_to: '5@x' })
    return write(statements)
  }, 1)
  await buildThreadsForAccount(1)
  // The first mail and 400 replies, less the deleted one, plus late@x: 401.
  assert.equal(getThread('1:0@x')?.number_of_mails, 401)
  assert.equal(conversations().length, 1)
})

test('what is known of a whole conversation outlasts a build that was cut off behind its moves', async context => {
  // 1@x names 0@x, which isn't there yet, so the conversation is first rooted at 1@x.
  for (let number = 1; number <= 600; number++)
    store(`${number}@x`, { in_reply_to: `${number - 1}@x`, date: number + 1 })
  await buildThreadsForAccount(1)
  // Without a `mail_pid` the event belongs to the conversation as a whole, so it can't simply
  // follow a mail to another thread.
  createEvent({ thread_id: '1:1@x', event_type: 'tag_renamed' })
  // The missing root turns up, so all 600 mails have to move from 1:1@x to 1:0@x.
  store('0@x')
  const batch = context.mock.method(dbAsync, 'batch')
  // The third batch fails. The check below shows that by then no mail is left in the old thread,
  // while the build has not finished.
  batch.mock.mockImplementationOnce(() => Promise.reject(new Error('The disk is full')), 2)
  await assert.rejects(buildThreadsForAccount(1), /disk is full/)
  assert.equal(db.prepare(`SELECT 1 FROM mails WHERE thread_id = '1:1@x'`).get(), undefined)

  await buildThreadsForAccount(1)
  assert.equal(conversations().length, 1)
  // The next build must still bring the event over, although no mail points to the old thread any
  // more.
  assert.equal(getThreadEvents('1:0@x').length, 1)
})

test('mails that join others while a build moves those end where a rebuild puts them', async context => {
  const write = dbAsync.batch
  const batch = context.mock.method(dbAsync, 'batch')
  for (let seed = 1; seed <= 10; seed++) {
    db.exec('DELETE FROM mails; DELETE FROM threads')
    const mails = randomMailbox(seed, seed % 2 === 0)
    for (const mail of mails.splice(0, 30)) store(...mail)
    batch.mock.mockImplementation(statements => {
      // `splice(0)` empties the list, so the remaining mails arrive during the first batch only.
      // Later batches, those of the rebuild included, just write.
      for (const mail of mails.splice(0)) {
        arrive(...mail)
        markAccountHasNewMails(1)
      }
      return write(statements)
    })
    await buildThreadsForAccount(1)
    const grown = [conversations(), trees()]
    await rebuildFromNothing()
    assert.deepEqual(grown, [conversations(), trees()], `seed ${seed}`)
  }
})

test('the forecast counts what the conversation will have', () => {
  arrive('a@x')
  arrive('a@x', { mailbox_id: '1-Archive' })
  const reply = store('b@x', { in_reply_to: 'a@x' })
  store('c@x', { in_reply_to: 'b@x' })
  // The two copies of a@x count as one message, and c@x counts though it is not threaded yet: a, b
  // and c make 3.
  assert.equal(forecastThreadMailCount(db, 1, reply), 3)
})

test('a message stays in its conversation as long as one copy does', () => {
  const first = arrive('a@x')
  arrive('a@x', { mailbox_id: '1-Archive' })
  // Must be read before the delete, as the row that knows its thread is gone afterwards.
  const threadIds = threadsOfRows([first])
  db.prepare('DELETE FROM mails WHERE pid = ?').run(first)
  settleThreadsOf(threadIds)
  assert.deepEqual(conversations(), [{ thread_id: '1:a@x', number_of_mails: 1, nodes: 1, mails: 'a@x' }])
})

test('a conversation that moves into another account takes its history along', () => {
  const pids = [arrive('b@x', { in_reply_to: 'a@x', date: 2 }), arrive('a@x')]
  createEvent({ thread_id: '1:a@x', event_type: 'tag_added' })
  // Changes the rows behind the back of the threads; `settleAccountChange` then has to bring those
  // in line from the pids alone.
  db.exec(`UPDATE mails SET mail_account_id = 2, mailbox_id = '2-Kept'`)
  settleAccountChange(pids)
  // The old thread is left behind with a count of 0.
  assert.deepEqual([getThread('1:a@x')?.number_of_mails, getThread('2:a@x')?.number_of_mails], [0, 2])
  assert.equal(getThreadEvents('2:a@x').length, 1)
})

test('an invitation that goes into another account stays answered, though the answer stays behind', () => {
  const invitation = arrive('a@x')
  arrive('b@x', { in_reply_to: 'a@x', mailbox_id: '1-Sent', date: 2 })
  const data = { uid: 'party', response: 'DECLINED' }
  // The event is tied to the invitation, not to the answer, so it goes where the invitation goes.
  createEvent({ thread_id: '1:a@x', mail_pid: invitation, event_type: 'calendar_rsvp', data })
  db.prepare(`UPDATE mails SET mail_account_id = 2, mailbox_id = '2-Kept' WHERE pid = ?`).run(invitation)
  settleAccountChange([invitation])
  assert.deepEqual(mailsOfConversations(), ['b@x', 'a@x'])
  assert.equal(getThreadEvents('2:a@x').length, 1)
  assert.equal(lastAnswerTo(2, data, { mailPid: invitation, date: Date.now() })?.response, 'DECLINED')
})

test('a mail that another device moves keeps its history, though a build comes in between', async () => {
  const pid = arrive('a@x')
  store('b@x')
  createEvent({ thread_id: '1:a@x', mail_pid: pid, event_type: 'calendar_rsvp' })
  const threadIds = threadsOfRows([pid])
  db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
  // No copy of the message is left at this point. The event has to survive that and the build,
  // until the same Message-ID arrives in another folder.
  settleThreadsOf(threadIds)
  await buildThreadsForAccount(1)
  arrive('a@x', { mailbox_id: '1-Archive' })
  assert.equal(getThreadEvents('1:a@x').length, 1)
})

test('a mail that has gone meanwhile costs the others none of their history', () => {
  const pid = arrive('a@x')
  const event = { thread_id: '1:a@x', event_type: 'flag_color_set' as const }
  // The first pid belongs to no mail and comes before the real one, so a failure there would cost
  // the event behind it.
  const pids = [pid + 1, pid]
  assert.equal(createEventsBatch(pids.map(mail_pid => ({ ...event, mail_pid }))), 2)
})

test('the timeline folds one move, waits for unthreaded mails and counts a reaction once', () => {
  const pids = [arrive('a@x'), store('b@x', { in_reply_to: 'a@x', date: 5 })]
  const moves = pids.map(mail_pid => ({
    mail_pid,
    event_type: 'moved' as const,
    action_id: 'one',
    occurred_at: 5,
    data: { to: 'Archive' },
  }))
  // Only a@x is threaded, so one event is written and the other waits until b@x has a conversation
  // and is flushed.
  assert.equal(writeMailHistoryEvents(moves), 1)
  threadArrivingRow(db, 1, pids[1]!)
  assert.equal(flushDeferredMailEvents([pids[1]!]), 1)
  const reaction = { is_reaction: 1, reaction_emoji: '👍', reaction_parent_message_id: 'a@x', date: 9 }
  // Three copies of one reaction, one of them in another account. The timeline shows it once; the
  // list of all mails gives both copies of account 1.
  for (const mailbox_id of ['1-INBOX', '1-Archive']) store('r@x', { ...reaction, mailbox_id })
  store('r@x', { ...reaction, mail_account_id: 2 })

  assert.deepEqual(
    getThreadTimeline('1:a@x').map(item => (item.type === 'mail' ? item.mail.pid : item.event.data)),
    [
      ...pids,
      { to: 'Archive', count: 2, mail_pids: pids },
      { emoji: '👍', reactor_email: 'bob@x', source: null, parent_message_id: 'a@x' },
    ],
  )
  assert.deepEqual(
    getAllMailsForThreadId('1:a@x').map(mail => mail.message_id),
    ['r@x', 'r@x', 'b@x', 'a@x'],
  )
})

test('what a command did to each mail of a conversation shows once, and is dismissed in one go', async () => {
  const pids = [arrive('a@x'), arrive('b@x', { in_reply_to: 'a@x', date: 2 })]
  const [first, second] = pids
  // The two `unsnoozed` on different mails fold into one. The colour changes all concern one mail,
  // so setting it again after the removal remains an entry of its own.
  const entries = [
    ['unsnoozed', first],
    ['unsnoozed', second],
    ['flag_color_set', first],
    ['flag_color_removed', first],
    ['flag_color_set', first],
  ] as const
  createEventsBatch(
    entries.map(([event_type, mail_pid], at) => ({
      thread_id: '1:a@x',
      event_type,
      mail_pid,
      occurred_at: at * 1_000,
      data: { of: 'it' },
    })),
  )
  const { events } = await readConversation(first!)
  assert.deepEqual(
    events.map(event => event.event_type),
    ['unsnoozed', 'flag_color_set', 'flag_color_removed', 'flag_color_set'],
  )
  await threadsSubsystem.requests['dismiss-thread-event']({} as never, events[0]!.id)
  // Only the id of the one visible event was passed, yet the events of both mails must be marked.
  const dismissed = getThreadEvents('1:a@x').filter(({ data }) => parseRowJsonObject(data).dismissed)
  assert.deepEqual(
    dismissed.map(event => event.mail_pid),
    pids,
  )
})

test('a page that has a conversation gets only what has changed in it', async () => {
  const [changed, gone, kept] = [3, 2, 1].map(date => store(`${date}@x`, { thread_id: '1:plan', date }))
  const read = async (known: string[] = []): Promise<(unknown[] | number)[]> =>
    JSON.parse((await readConversation(kept!, known)).mails)
  const digests = (await read()).map(mail => new ConversationMail(mail as unknown[]).digest)
  // A mail whose digest the page already knows comes back as its index in the list of known
  // digests, not as a row.
  assert.deepEqual(await read(digests), [0, 1, 2])

  db.prepare(`UPDATE mails SET flags = '["seen"]' WHERE pid = ?`).run(changed)
  db.prepare('DELETE FROM mails WHERE pid = ?').run(gone)
  const arrived = store('4@x', { thread_id: '1:plan', date: 4 })
  const now = (await read(digests)).map(mail => (typeof mail === 'number' ? mail : mail[0]))
  // The new and the changed mail come whole, with the pid as first value. The deleted one is just
  // absent, and 2 is still the place of the kept mail in the old list.
  assert.deepEqual(now, [arrived, changed, 2])
})

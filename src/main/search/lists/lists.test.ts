/*
 * Runs the list queries against a test database and compares the pids, their order and the counts
 * with expected values. Before each test the setup empties the tables and creates three accounts
 * with an inbox and a sent folder, the third of them excluded from combined views. The tests then
 * add their own mails, threads and marks through small helpers that fill in the usual columns.
 * They share one database and its settings, so the setup also puts back the pin settings that a
 * test may have changed.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import {
  findUnsyncedContactMailsAfterPidAsync,
  markMailsAsContactSyncedAsync,
  markUnsyncedContactMailsInPidRangeAsync,
} from '#main/contacts/contactSyncCursor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { getMailsForPidsFull, missingMailPids } from '#main/localCopy/mails/mailsByPid.ts'
import { openTestDatabase } from '#test/database.ts'
import type { GroupMembersRequest } from '../channels.ts'
import { searchMailsPaged } from '../query/mailSearch.ts'
import { listSettings } from '../settings.ts'
import { findMailsForCriteriaAsync } from '../smartFolders/smartFolderMails.ts'
import { findGroupMemberRows, normalizeGroupMembersRequest } from './groupMembers.ts'
import { findByMailboxPaged, findByVirtualMailboxPaged } from './listPages.ts'
import { cleanupOrphanedRecordsAsync } from './orphanCleanup.ts'
import { getAllMailsForSenderEmail } from './senderMails.ts'
import { getAllSidebarCountsAsync } from './sidebarCounts.ts'
import { countByVirtualMailboxAsync } from './virtualMailboxes.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * Column names go into the statement and values are bound by name, so a column left out takes the
 * default of its table.
 */
function insert(table: string, row: Record<string, unknown>): void {
  const names = Object.keys(row)
  db.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`).run(row)
}

/** The higher the pid, the older the mail. */
function mail(pid: number, mailbox_id = '1-INBOX', columns: Record<string, unknown> = {}): void {
  // parseInt reads only the leading digits: '2-INBOX' belongs to account 2.
  const mail_account_id = Number.parseInt(mailbox_id, 10)
  const base = {
    pid,
    uid: pid,
    id: `${pid}`,
    message_id: `${pid}@x`,
    date: 1000 - pid,
    size: pid,
    flags: '[]',
  }
  // The given columns come last, so a test can override any default, even message_id or date.
  insert('mails', { ...base, mail_body: 'Hello', mailbox_id, mail_account_id, ...columns })
}

/**
 * The mark hangs on the account and the default message id, not on the pid. For a mail outside
 * account 1 the account must be passed.
 */
const mark = (table: string, pid: number, columns: object, mail_account_id = 1) =>
  insert(`mail_${table}_metadata`, { mail_account_id, identity: `${pid}@x`, ...columns })
const thread = (thread_id: string, mail_account_id = 1) =>
  insert('threads', { thread_id, mail_account_id, created_at: 0 })
const pidsOf = (mails: { pid: number }[]) => mails.map(({ pid }) => pid)

beforeEach(() => {
  for (const table of ['mails', 'threads', 'tags', 'mailboxes', 'mailbox_state', 'mail_accounts'])
    db.exec(`DELETE FROM ${table}`)
  for (const id of [1, 2, 3]) {
    insert('mail_accounts', {
      id,
      name: `Account ${id}`,
      email_address: `${id}@x`,
      exclude_from_grouped_mailboxes: Number(id === 3),
    })
    // The lower-case path serves as special_use, which is how the view 'inbox' finds these
    // folders.
    for (const path of ['INBOX', 'Sent'])
      insert('mailboxes', {
        id: `${id}-${path}`,
        path,
        name: path,
        mail_account_id: id,
        special_use: path.toLowerCase(),
      })
  }
  writeSetting(listSettings.pinToTopEnabled, true)
  writeSetting(listSettings.pinOrder, 'newestPinFirst')
})

test('a mail that came back from a snooze stands as if it had arrived then, on whatever page that is', async () => {
  for (let pid = 1; pid <= 9; pid++) mail(pid)
  mail(10, '1-Sent')
  thread('t')
  // Each event covers one case: 8 woke twice and the later time counts, 7 ties with mail 5 at 995,
  // 2 woke before its own date, and 10 lies in another folder.
  for (const [mail_pid, occurred_at] of [
    [9, 2000],
    [8, 10],
    [8, 997],
    [7, 995],
    [10, 3000],
    [2, 900],
  ])
    insert('thread_events', { thread_id: 't', mail_pid, event_type: 'unsnoozed', occurred_at })
  // Were this event counted, its time of 2500 would put mail 6 ahead of all the other unpinned
  // mails.
  const undone = { event_type: 'unsnoozed', data: '{"reason":"undone"}' }
  insert('thread_events', { thread_id: 't', mail_pid: 6, occurred_at: 2500, ...undone })
  mark('pin', 4, { pinned_at: 1 })
  // The pinned 4 leads. Then follow 9 at 2000, 1 at 999, 2 at 998, 3 and 8 at 997, 5 and 7 at 995,
  // and 6 at 994; in a tie the woken mail comes second.
  const inOrder = [4, 9, 1, 2, 3, 8, 5, 7, 6]
  // The changing size moves the page borders across every place in the order, and the offsets run
  // past the ninth mail, where pages must be empty.
  for (let size = 1; size <= 10; size++) {
    const pages = []
    for (let offset = 0; offset < 12; offset += size)
      pages.push(...(await findByMailboxPaged('1-INBOX', offset, size)))
    assert.deepEqual(pidsOf(pages), inOrder, `in pages of ${size}`)
  }
  // Wake times don't count here, so after the pin come 9 and 8 by their own dates, 991 and 992.
  assert.deepEqual(pidsOf(await findByMailboxPaged('1-INBOX', 0, 3, 'oldest')), [4, 9, 8])
})

test('a row counts the messages that its conversation shows: no reactions, and nothing that was deleted', async () => {
  insert('mailboxes', {
    id: '1-Trash',
    path: 'Trash',
    name: 'Trash',
    mail_account_id: 1,
    special_use: 'trash',
  })
  insert('threads', { thread_id: 't', mail_account_id: 1, created_at: 0, number_of_mails: 4 })
  const thread_id = 't'
  mail(1, '1-INBOX', { thread_id })
  mail(2, '1-Trash', { thread_id })
  mail(3, '1-Sent', { thread_id, is_reaction: 1 })
  mail(4, '1-Sent', { thread_id })
  // Shares its message id with mail 4, which is still in the sent folder, so that message doesn't
  // count as deleted.
  mail(5, '1-Trash', { thread_id, message_id: '4@x' })
  const countIn = async (folder: string) => (await findByMailboxPaged(folder))[0]!.thread.number_of_mails
  // From the inbox, the reaction 3 and the deleted 2 are taken off the four messages. From the
  // trash only the reaction is, which leaves 3.
  assert.equal(await countIn('1-INBOX'), 2)
  assert.equal(await countIn('1-Trash'), 3)
})

test('pinned mails lead a view, and its pages continue each other', async () => {
  for (let pid = 1; pid <= 7; pid++) mail(pid)
  mail(8, '1-Sent')
  // Mail 3 has the pin time 0, which must still count as pinned. Mail 8 has the newest pin but
  // lies outside the inbox.
  for (const [pid, pinned_at] of [
    [3, 0],
    [5, 20],
    [6, 10],
    [8, 30],
  ] as const)
    mark('pin', pid, { pinned_at })

  const pages = await Promise.all([0, 2, 4, 6].map(offset => findByMailboxPaged('1-INBOX', offset, 2)))
  // The second page holds the last pinned mail and the first unpinned one, so it covers the
  // passage between the two parts.
  assert.deepEqual(pages.map(pidsOf), [[5, 6], [3, 1], [2, 4], [7]])
  assert.deepEqual(
    pages[1]!.map(row => row.pinned_at),
    [0, null],
  )

  // 'emailDate' keeps the pinned mails in front but sorts them by their own dates.
  for (const [order, expected] of [
    ['oldestPinFirst', [3, 6, 5, 1]],
    ['emailDate', [3, 5, 6, 1]],
  ] as const) {
    writeSetting(listSettings.pinOrder, order)
    assert.deepEqual(pidsOf(await findByVirtualMailboxPaged('inbox', 0, 4)), expected)
  }
  writeSetting(listSettings.pinToTopEnabled, false)
  assert.deepEqual(pidsOf(await findByMailboxPaged('1-INBOX', 0, 4)), [1, 2, 3, 4])
})

test('every order and tab, also without the index that it asks for', async t => {
  mail(1, '1-INBOX', { flags: '["seen"]', size: 50 })
  // Has the same date as mail 1, so only the tie-break by pid decides between them, and 'oldest'
  // has to turn it round.
  mail(2, '1-INBOX', { amount_attachments: 1, date: 999 })
  mail(3, '1-INBOX', { amount_attachments: 2, size: 90 })
  for (const [order, tab, expected] of [
    ['newest', 'all', [1, 2, 3]],
    ['oldest', 'all', [3, 2, 1]],
    ['largest', 'all', [3, 1, 2]],
    ['smallest', 'unread', [2, 3]],
    ['newest', 'read', [1]],
    ['oldest', 'has-attachments', [3, 2]],
    ['constructor', 'other', [1, 2, 3]],
  ] as const) {
    // The casts let through an order and a tab outside the types. 'constructor' is a name that
    // every plain object inherits, and the expected result is that of 'newest' and 'all'.
    const paging = [0, 9, order as never, tab as never] as const
    assert.deepEqual(pidsOf(await findByMailboxPaged('1-INBOX', ...paging)), expected, `${order} ${tab}`)
    assert.deepEqual(pidsOf(await findByVirtualMailboxPaged('INBOX', ...paging)), expected)
  }
  t.mock.method(console, 'warn', () => {})
  // 'largest' with 'unread' asks for exactly this index, so the page below has to come from the
  // second attempt without it.
  db.exec('DROP INDEX idx_mails_mailbox_size')
  assert.deepEqual(pidsOf(await findByMailboxPaged('1-INBOX', 0, 9, 'largest', 'unread')), [3, 2])
})

test('a row tells of its conversation, counting a message in two folders once', async () => {
  thread('t')
  // The subject is valid JSON on purpose: it must stay text when the row is parsed.
  mail(1, '1-INBOX', { thread_id: 't', amount_attachments: 2, subject: '[1]' })
  // This copy of mail 1 adds nothing to the count: 2 for the shared message and 1 for mail 3 make
  // 3.
  mail(2, '1-Sent', { thread_id: 't', amount_attachments: 2, message_id: '1@x' })
  mail(3, '1-Sent', { thread_id: 't', amount_attachments: 1 })
  // Its thread has no row, so thread_id comes back null and the count is the mail's own 5.
  mail(4, '1-INBOX', { thread_id: 'gone', amount_attachments: 5 })
  const rows = await findByMailboxPaged('1-INBOX')
  assert.deepEqual(
    rows.map(row => [row.thread_id, row.thread_attachments_count, row.mb_name, row.listBodyState]),
    [
      ['t', 3, 'INBOX', 'present'],
      [null, 5, 'INBOX', 'present'],
    ],
  )
  assert.equal(rows[0]!.subject, '[1]')
})

test('a row of a mail to thousands of people names the first of them', async () => {
  // As JSON, 3000 people far exceed the 2000 letters from which a list is cut to 20 names; the two
  // in mail_cc stay whole.
  const people = Array.from({ length: 3000 }, (_, at) => ({ name: `Person ${at}`, address: `${at}@x` }))
  mail(1, '1-INBOX', { mail_to: JSON.stringify(people), mail_cc: JSON.stringify(people.slice(0, 2)) })
  // Cut off at 9000 letters, the text is no longer valid JSON. It must lead to an empty list, not
  // to a failed page.
  mail(2, '1-INBOX', { mail_to: JSON.stringify(people).slice(0, 9000), mail_cc: JSON.stringify(['x', null]) })
  const [long, damaged] = await findByMailboxPaged('1-INBOX')
  assert.deepEqual(long!.mail_to, people.slice(0, 20))
  assert.deepEqual(long!.mail_cc, people.slice(0, 2))
  assert.deepEqual(damaged!.mail_to, [])
})

test('combined views, their counts and the sidebar name the same mails, and leave out excluded accounts', async () => {
  insert('tags', { id: 1, name: 'Wörk:urgent' })
  mail(1, '1-INBOX', { flag_color: 'red' })
  mail(2, '2-INBOX', { flag_color: 'orange', flags: '["seen"]' })
  mail(3, '3-INBOX', { flag_color: 'red' })
  // No folder row exists for '1-Gone', yet the flagged views must still list this mail.
  mail(4, '1-Gone', { flag_color: 'teal' })
  // The pid doubles as the account id, since mails 1 to 3 lie in accounts 1 to 3.
  for (const pid of [1, 2, 3]) mark('tag', pid, { tag_id: 1 }, pid)
  for (const [pid, note] of [
    [1, 'Call'],
    [2, '  '],
    [3, 'Hidden'],
  ] as const)
    mark('note', pid, { note }, pid)

  // Mail 3 is missing throughout because its account is excluded. The names match in any letter
  // case, also for 'Ö' and with a colon inside the tag, and the blank note of mail 2 doesn't count
  // as one.
  for (const [view, expected] of Object.entries({
    inbox: [1, 2],
    junk: [],
    'flagged:': [1, 2, 4],
    'flagged:Orange': [2],
    TAGS: [1, 2],
    'tag-id:1': [1, 2],
    'tag-id:x': [],
    'tag:WÖRK:urgent': [1, 2],
    notes: [1],
    snoozed: [],
    'follow-ups': [],
  })) {
    assert.deepEqual(pidsOf(await findByVirtualMailboxPaged(view)), expected, view)
    assert.equal(await countByVirtualMailboxAsync(view), expected.length, view)
  }
  // Mail 2 is seen and drops out. Without a folder row, mail 4 gets its folder name from the
  // mailbox id.
  const unread = await findByVirtualMailboxPaged('flagged', 0, 9, 'newest', 'unread')
  assert.deepEqual(
    unread.map(row => row.mb_name),
    ['INBOX', 'Gone'],
  )
  // Only tag 9 is asked for, yet tag 1 is in the answer too, and 9 gets zeros. Teal has no entry
  // among the colors, so the total of 3 is more than their sum.
  assert.deepEqual(await getAllSidebarCountsAsync([9], { tagUnread: true }), {
    flaggedTotal: 3,
    flaggedByColor: { red: 1, orange: 1, yellow: 0, green: 0, blue: 0, purple: 0, gray: 0 },
    tagsTotal: 2,
    tagCountsById: { 1: 2, 9: 0 },
    tagUnreadById: { 1: 1, 9: 0 },
    snoozedCount: 0,
    followUpCount: 0,
    notesCount: 1,
  })
})

test('the mails of a tag are in order, also when it has thousands', async () => {
  insert('tags', { id: 1, name: 'Work' })
  const all = Array.from({ length: 2500 }, (_, at) => at + 1)
  // Leaves 2250 tagged mails, more than the 2000 from which the date index is used, with gaps that
  // the date order has to skip.
  const tagged = all.filter(pid => pid % 10 > 0)
  db.transaction(() => {
    for (const pid of all) mail(pid, '1-INBOX', { flags: pid % 2 ? '["seen"]' : '[]' })
    for (const pid of tagged) mark('tag', pid, { tag_id: 1 })
  })()
  const page = async (order: 'newest' | 'oldest', tab: 'all' | 'read') =>
    pidsOf(await findByVirtualMailboxPaged('tag-id:1', 1000, 5, order, tab))
  const read = tagged.filter(pid => pid % 2)
  // Nine of each ten pids are tagged, so position 1000 holds the pid 1112.
  assert.deepEqual(await page('newest', 'all'), tagged.slice(1000, 1005))
  assert.deepEqual(await page('oldest', 'all'), tagged.toReversed().slice(1000, 1005))
  assert.deepEqual(await page('newest', 'read'), read.slice(1000, 1005))
})

test('the rest of a group is found by its key, within the view', async () => {
  thread('t')
  mail(1, '1-INBOX', { thread_id: 't', sender_email: 'ann@x' })
  mail(2, '1-INBOX', { thread_id: 't', sender_email: 'bob@x' })
  mail(3, '1-Sent', { thread_id: 't' })
  // Without a thread, this mail's key is its message id; mail 5 has neither and goes by
  // 'single-5'.
  mail(4, '2-INBOX', { sender_email: 'ann@x' })
  mail(5, '1-INBOX', { message_id: null })
  const members = async (request: Partial<GroupMembersRequest>) => {
    const view = { kind: 'virtual', specialUse: 'inbox' }
    const { rows, truncated } = await findGroupMemberRows(
      normalizeGroupMembersRequest({ view, mode: 'thread', ...request })!,
    )
    // The query promises no order, hence the sort. It compares as text, which is enough for pids
    // of one digit.
    return truncated ? `${rows.length} of more` : pidsOf(rows).sort()
  }
  assert.deepEqual(await members({ keys: ['t', '4@x', 'single-5', 'single-x'] }), [1, 2, 4, 5])
  assert.deepEqual(await members({ keys: ['t'], view: { kind: 'mailbox', mailboxId: '1-Sent' } }), [3])
  // Without mail 1 only one member is left, so the limit of 1 is reached but not exceeded.
  assert.deepEqual(await members({ keys: ['t'], excludePids: [1], limit: 1 }), [2])
  assert.deepEqual(await members({ keys: ['t'], limit: 1 }), '1 of more')
  assert.deepEqual(await members({ keys: ['sender:ann@x'], mode: 'sender' }), [1, 4])
  // In this mode only the listed senders form groups of their own. Mail 1 from ann@x therefore
  // leaves the thread's group, while mail 2 stays in it and 'sender:bob@x' matches nothing.
  assert.deepEqual(
    await members({ keys: ['t', 'sender:bob@x'], mode: 'hybrid', senderEmails: ['ann@x'] }),
    [2],
  )
  // The kind 'mailbox' needs a mailboxId, so the request is refused.
  assert.equal(normalizeGroupMembersRequest({ view: { kind: 'mailbox' }, mode: 'thread', keys: ['t'] }), null)
})

test('mails by pid, by correspondent and by the cursor of the contacts', async () => {
  mail(1, '1-INBOX', { sender_email: 'ann@x', first_recipient_email: 'ann@x' })
  mail(2, '3-Sent', { first_recipient_email: 'ann@x', thread_id: 'gone' })
  mail(3)
  assert.deepEqual(pidsOf(await getMailsForPidsFull([2, '2', 'x', 9])), [2])
  // Only positive whole numbers are checked. The pid 9 is reported once although it is given
  // twice, and the order of the input is kept.
  assert.deepEqual(missingMailPids([9, 1, 0, 2.5, '8' as never, 7, 9]), [9, 7])

  // The second of two results is mail 2, a sent mail found by its first recipient. Its thread_id
  // stays 'gone' here, whereas a list row would show null.
  const page = await getAllMailsForSenderEmail('ANN@x', 1, 1)
  assert.deepEqual(
    [pidsOf(page.mails), page.total, page.hasMore, page.mails[0]!.thread_id],
    [[2], 2, false, 'gone'],
  )

  await markMailsAsContactSyncedAsync([2])
  // Both 1 and 3 are unsynced, and 3 comes first: the cursor runs from high pids to low ones.
  assert.deepEqual(pidsOf(await findUnsyncedContactMailsAfterPidAsync(9, 1)), [3])
  assert.equal(await markUnsyncedContactMailsInPidRangeAsync(1, 3), 1)
})

test('what lost its folder or account is cleaned up, and nothing else', async () => {
  thread('t')
  thread('of nobody', 9)
  mail(1, '1-INBOX', { thread_id: 't' })
  mail(2, '1-Gone', { thread_id: 't' })
  // This folder has no row either, but unlike '1-Gone' its mail and its state must survive the
  // cleanup.
  mail(3, '1-[Gmail]/All Mail')
  for (const [mail_account_id, mailbox_path] of [
    [1, 'INBOX'],
    [1, 'Gone'],
    [1, '[Gmail]/All Mail'],
    [9, '[Gmail]/All Mail'],
  ])
    insert('mailbox_state', { id: `${mail_account_id}-${mailbox_path}`, mail_account_id, mailbox_path })

  // Mail 2, the thread of the absent account 9, and the states of 'Gone' and of account 9 are
  // removed.
  assert.deepEqual(await cleanupOrphanedRecordsAsync(), { mails: 1, threads: 1, mailboxStates: 2 })
  // With mail 2 gone, the stored count of the thread has to be 1.
  assert.deepEqual(db.prepare('SELECT thread_id, number_of_mails FROM threads').all(), [
    { thread_id: 't', number_of_mails: 1 },
  ])
  assert.deepEqual(db.prepare('SELECT id FROM mailbox_state ORDER BY id').all(), [
    { id: '1-INBOX' },
    { id: '1-[Gmail]/All Mail' },
  ])
  // A second run finds nothing left to remove.
  assert.deepEqual(await cleanupOrphanedRecordsAsync(), { mails: 0, threads: 0, mailboxStates: 0 })

  // What a smart folder counts must be listed, or its badge could never be cleared.
  const listed = await findMailsForCriteriaAsync(
    { matchMode: 'ALL', conditions: [{ field: 'subject', operator: 'not_contains', value: 'x' }] },
    {},
    {},
  )
  assert.deepEqual([pidsOf(listed), listed[1]?.mailbox_id], [[1, 3], '1-[Gmail]/All Mail'])
  assert.deepEqual(pidsOf(await searchMailsPaged({})), [1, 3])
})

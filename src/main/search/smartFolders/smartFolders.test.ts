/*
 * Compares the mails that smart folder queries find in a database with those that the rule
 * evaluator accepts from facts in memory. A seeded generator stores 300 mails and keeps what is
 * true of each, so the expected results can be worked out without a query. The tests share the
 * database and those mails, so they depend on their order: tag 902 is deleted near the end, and
 * stored folders stay until the last test clears them. A test that changes a shared mail has to
 * put it back.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { countScopeMails } from '#main/actions/bulk/scopeCollection.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { openTestDatabase } from '#test/database.ts'
import { insert, storeAccount, storeMail } from '#test/mail/storedMails.ts'
import type { ConditionFacts } from '../conditions/contextTypes.ts'
import { evaluateRule } from '../conditions/RuleEvaluator.ts'
import { findGroupMemberRows, normalizeGroupMembersRequest } from '../lists/groupMembers.ts'
import type { SmartFolderCriteria } from '../saved/channels.ts'
import { savedSearchRequests as searches } from '../saved/savedSearches.ts'
import { isEvaluableOperatorForField } from '../shared/conditionValidation.ts'
import { type AutomationRule, MATCH_MODES, type MatchMode, type RuleCondition } from '../shared/ruleTypes.ts'
import { createSmartFolder, getSmartFolder, listSmartFolders } from './SmartFolderStore.ts'
import {
  collectCriteriaMailRefsAsync,
  countMailsAndUnreadForCriteriaAsync,
  findMailsForCriteriaAsync,
} from './smartFolderMails.ts'
import { smartFolderRequests as folders } from './smartFolderRequests.ts'

const database = openTestDatabase()
after(() => database.close())
/**
 * The handlers are called directly, without a window behind them. One that starts to read a
 * property of its event will throw here.
 */
const EVENT = null as never

/**
 * A fixed start makes the draws repeat from run to run, so a failing round comes back. One more or
 * one fewer `pick` anywhere shifts all draws after it.
 */
let seed = 22
function pick<T>(choices: readonly T[]): T {
  // `Math.imul` keeps the product within 32 bits and `>>> 0` makes the sum unsigned, so the
  // quotient below stays under 1 and the index under the length. The first draw turns 22 into
  // 1050523773, about 0.245 of the range: index 2 of the twelve `TEXTS`. An empty list gives
  // undefined.
  seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0
  return choices[Math.floor((seed / 2 ** 32) * choices.length)]!
}

/**
 * Used both as stored text and as condition values, so that matches do occur. They cover what a
 * database and JavaScript may compare differently: blanks at the ends, umlauts in both Unicode
 * forms, the dotless ı, the LIKE wildcards % and _, a regular expression and text without upper
 * and lower case.
 */
const TEXTS = [
  '',
  ' ',
  'Ärger',
  ' ärger ',
  'Ärger'.normalize('NFD'),
  'YILMAZ',
  'yılmaz',
  '50%_off',
  'ad',
  'anna@example.org',
  '^A.*g$',
  '会議',
]
const OPERATORS =
  'contains not_contains starts_with ends_with equals not_equals matches in not_in greater_than greater_or_equal less_than less_or_equal within_last not_within_last before after'.split(
    ' ',
  )
/**
 * Values that make no sense for their field are here on purpose, such as the size 'big', the date
 * 2020-02-31, an empty tag list or undefined. Query and evaluator must agree on those as well.
 */
const VALUES: Record<string, unknown[]> = {
  ...Object.fromEntries(
    'subject from from_address sender_name recipient to cc bcc reply_to body note_text attachment_name'
      .split(' ')
      .map(field => [field, TEXTS]),
  ),
  ...Object.fromEntries(
    'has_attachments has_calendar_invite has_note is_snoozed'.split(' ').map(field => [field, [true, false]]),
  ),
  attachment_extension: ['ics', 'pdf, .ics'],
  attachment_type: ['calendar', 'application/pdf'],
  size: [0, 2, 2.5, '3', 'big', null],
  thread_count: [1, 3],
  date_received: [0, 7, -1, 'soon', '2020-03-29', '2020-02-31'],
  flag_color: ['red', 2, 'chartreuse', ['red']],
  tag: [901, 'x', [901], [901, 902], [], ['x'], undefined],
  mailbox: ['1-INBOX', ['1-Trash', '2-INBOX'], [], undefined],
  mail_account: [1, '2', 'x', [2], []],
  pgp_status: ['encrypted', 'signed_valid'],
  smime_status: ['encrypted', 'signed_invalid'],
}

function randomCondition(): RuleCondition {
  const field = pick(Object.keys(VALUES))
  // Drawn from what the validation allows for this field, since a random pair could be one that a
  // folder refuses. A field in `VALUES` without any such operator would get undefined.
  const operator = pick(OPERATORS.filter(one => isEvaluableOperatorForField(field, one)))
  // The unit is drawn without regard to the field, so a size can come with 'weeks' and a date with
  // 'kb'.
  return { field, operator, value: pick(VALUES[field]!), options: { unit: pick(['kb', 'weeks', 'days']) } }
}

/** Stores a random mail and returns what is true of it, without asking the database. */
function randomMail(pid: number): ConditionFacts & { pid: number; isSeen: boolean } {
  // The inner name is drawn before the list is chosen, so each call uses two draws whichever list
  // it returns.
  const people = () =>
    pick([
      [],
      [{ name: pick(TEXTS), address: 'anna@example.org' }],
      [
        { name: '', address: 'bo@x.org' },
        { name: 'Yılmaz', address: 'y@x.org' },
      ],
    ])
  const [from, to, cc, bcc, replyTo] = [people(), people(), people(), people(), people()]
  const mailboxId = pick(['1-INBOX', '1-Trash', '2-INBOX'])
  // Tag and note rows carry this pair and no pid. The account is the first character of the
  // mailbox id: mail 7 in '2-INBOX' gets account 2 and '7@x'.
  const identity = { mail_account_id: Number(mailboxId[0]), identity: `${pid}@x` }
  const attachments = pick([
    [],
    [],
    [{ filename: 'Ärger.pdf', mimeType: 'application/pdf', size: 1 }],
    [{ filename: 'Ärger.pdf'.normalize('NFD'), mimeType: 'application/pdf', size: 1 }],
    [{ filename: 'a.ics', mimeType: 'text/calendar', size: 1 }],
  ])
  // Null stands for a body that isn't loaded yet. It is stored as the placeholder with an empty
  // search text, and the facts say `bodyKnown: false`, which differs from a known body without a
  // match.
  const body = pick([null, 'Big Ärger today', 'ad'])
  // The values sit at borders. 1536, 2560 and 3584 bytes are 1.5, 2.5 and 3.5 KB, and 1535 and
  // 2559 lie one byte below. Twenty days ago is outside 7 days but inside 7 weeks. 29 March 2020,
  // at midnight and at five, is a day of 23 hours where the clocks of the European Union apply.
  const columns = {
    subject: pick([null, ...TEXTS, 'Viel ÄRGER', 'Ärger mit 50% off']),
    date: pick([
      null,
      Date.now() - 3_600_000,
      Date.now() - 20 * 86_400_000,
      new Date(2020, 2, 29).getTime(),
      new Date(2020, 2, 29, 5).getTime(),
    ]),
    size: pick([null, 1535, 1536, 2048, 2559, 2560, 3584]),
    flag_color: pick([null, 'red', 'yellow']),
    thread_id: pick([null, 'long']),
    pgp_status: pick([null, 'decrypted']),
    smime_status: pick([null, 'encrypted']),
  }
  const tags = pick([[], [901], [901, 902]]).map(id => ({ id, name: `Tag ${id}` }))
  const [note, isSnoozed, isSeen] = [pick([null, 'Ärger']), pick([true, false, false]), pick([true, false])]
  storeMail(pid, {
    ...columns,
    mailbox_id: mailboxId,
    mail_from: from,
    mail_to: to,
    mail_cc: cc,
    mail_bcc: bcc,
    mail_replyto: replyTo,
    mail_body: body ?? METADATA_BODY_PLACEHOLDER,
    body_search_text: body ?? '',
    amount_attachments: attachments.length,
    flags: isSeen ? ['seen'] : [],
  })
  for (const { filename, mimeType } of attachments)
    insert('attachments', { mail_pid: pid, filename, mime_type: mimeType, size: 1 })
  for (const { id } of tags) insert('mail_tag_metadata', { ...identity, tag_id: id })
  if (note) insert('mail_note_metadata', { ...identity, note })
  // Twice the current time lies decades ahead, so no snooze ends while the tests run.
  if (isSnoozed)
    insert('snoozed_mails', {
      ...identity,
      mail_pid: pid,
      original_mailbox_path: 'INBOX',
      wake_at: Date.now() * 2,
      created_at: 0,
      move_state: 'initializing',
    })
  // Has to mirror the rows stored above, with '' and 0 where a column is null. A new column or
  // fact must be added on both sides, or the comparison fails for reasons that have nothing to do
  // with the queries.
  return {
    pid,
    isSeen,
    mailboxId,
    from,
    to,
    cc,
    bcc,
    replyTo,
    attachments,
    tags,
    note,
    isSnoozed,
    mail: columns,
    mailAccountId: identity.mail_account_id,
    subject: columns.subject ?? '',
    date: columns.date ?? 0,
    size: columns.size ?? 0,
    bodyKnown: body !== null,
    bodyText: body ?? '',
    bodyLinks: '',
    threadMailCount: columns.thread_id ? 3 : 1,
    pgpStatus: columns.pgp_status,
    pgpSignatureValid: null,
    pgpSignatureState: null,
    pgpSignatureReasons: null,
    smimeStatus: columns.smime_status,
    smimeSignatureValid: null,
    cryptoContentStatus: null,
  }
}

storeAccount(1)
storeAccount(2)
// The stored number is what counts for `thread_count`, not how many random mails carry this thread
// id. The facts therefore say 3 for each of them.
insert('threads', { thread_id: 'long', mail_account_id: 1, number_of_mails: 3, created_at: 0 })
for (const id of [901, 902]) insert('tags', { id, name: `Tag ${id}`, color_hex: '000000' })
/**
 * Newest first and the higher pid first among equal dates, as the pages are expected to come. The
 * tie rule matters because many mails share a 2020 date or have none, which counts as 0.
 */
const mails = Array.from({ length: 300 }, (_, at) => randomMail(at + 1)).sort(
  (a, b) => b.date - a.date || b.pid - a.pid,
)
const pidsOf = (list: { pid: number }[]) => list.map(({ pid }) => pid)
/**
 * Of the two known bodies just 'ad' matches, as 'Big Ärger today' has no "ad" in it. The tests
 * below can therefore expect `bodyText === 'ad'`.
 */
const bodyHasAd: SmartFolderCriteria = {
  matchMode: 'ANY',
  conditions: [{ field: 'body', operator: 'contains', value: 'ad' }],
}

test('a smart folder holds exactly the mails that the rule evaluator accepts', async () => {
  for (let round = 0; round < 500; round++) {
    const criteria = {
      matchMode: pick(MATCH_MODES),
      conditions: Array.from({ length: pick([1, 2, 3]) }, randomCondition),
    }
    const scope = { mailAccountId: pick([undefined, 1]) }
    // Without an account in the scope the mail is compared with its own account, which lets all of
    // them through.
    const accepted = mails.filter(
      mail =>
        (scope.mailAccountId ?? mail.mailAccountId) === mail.mailAccountId &&
        evaluateRule(criteria as AutomationRule, mail).matched,
    )
    const [refs, counts, page] = await Promise.all([
      collectCriteriaMailRefsAsync(criteria, scope),
      countMailsAndUnreadForCriteriaAsync(criteria, scope),
      findMailsForCriteriaAsync(criteria, scope, { offset: 3, limit: 5 }),
    ])
    // The refs are compared as sets, so both lists get the same text sort, but the page is
    // compared in order: offset 3 and limit 5 are the slice from 3 to 8. The criteria serve as the
    // message, in which JSON leaves out undefined values.
    assert.deepEqual(
      [pidsOf(refs).sort(), counts, pidsOf(page)],
      [
        pidsOf(accepted).sort(),
        { count: accepted.length, unreadCount: accepted.filter(mail => !mail.isSeen).length },
        pidsOf(accepted.slice(3, 8)),
      ],
      JSON.stringify(criteria),
    )
  }
})

test('a run over one folder stays in it and learns of the mails that cannot tell yet', async () => {
  const undecided: { pid: number }[] = []
  const refs = await collectCriteriaMailRefsAsync(bodyHasAd, {
    mailboxId: '1-Trash',
    onUndecided: mail => undecided.push(mail),
  })
  const inTrash = mails.filter(mail => mail.mailboxId === '1-Trash')
  assert.deepEqual(pidsOf(refs), pidsOf(inTrash.filter(mail => mail.bodyText === 'ad')))
  assert.deepEqual(pidsOf(undecided), pidsOf(inTrash.filter(mail => !mail.bodyKnown)))
  // An empty pid list means no mails, not a missing restriction.
  assert.deepEqual(await collectCriteriaMailRefsAsync(bodyHasAd, { pids: [] }), [])
  // Strictly, none of zero conditions matches any mail, so this would hold them all. Criteria
  // without conditions must hold nothing instead.
  assert.deepEqual(await collectCriteriaMailRefsAsync({ matchMode: 'NONE', conditions: [] }), [])
})

test('a run over mails without files leaves out an encrypted one that was not opened yet', async () => {
  const without = mails.filter(mail => mail.mailboxId === '1-Trash' && mail.attachments.length === 0)
  const [closed, ...others] = pidsOf(without) as [number, ...number[]]
  const setStatus = db.prepare('UPDATE mails SET crypto_content_status = ? WHERE pid = ?')
  // For a locked mail the stored attachment count of 0 proves nothing, so it is to be reported as
  // undecided rather than matched.
  setStatus.run('locked', closed)
  const undecided: { pid: number }[] = []
  const refs = await collectCriteriaMailRefsAsync(
    { matchMode: 'ALL', conditions: [{ field: 'has_attachments', operator: 'equals', value: false }] },
    { mailboxId: '1-Trash', forRule: true, onUndecided: mail => undecided.push(mail) },
  )
  // Before the assertion, so that a failing one doesn't leave the shared mail locked for later
  // tests.
  setStatus.run(null, closed)
  assert.deepEqual([pidsOf(refs), pidsOf(undecided)], [others, [closed]])
})

test('a stored folder is the scope of counts, tabs, bulk jobs and group selection', async () => {
  const { id } = createSmartFolder({ criteria: bodyHasAd, color_hex: ' #00ff7f' })
  const held = mails.filter(mail => mail.bodyText === 'ad')
  const unread = held.filter(mail => !mail.isSeen)
  // Writes the counts into the stored folder, which is why the folder is read after it.
  await folders['smart-folders:refresh-counts'](EVENT, id)
  const { cached_count, cached_unread_count, color_hex } = getSmartFolder(id)!
  assert.deepEqual([cached_count, cached_unread_count, color_hex], [held.length, unread.length, '00FF7F'])
  // Oldest first must be the exact reverse, ties included. `pidsOf` makes a new array, so
  // `reverse` leaves the shared order alone.
  assert.deepEqual(
    pidsOf(await folders['smart-folders:get-mails'](EVENT, id, 0, 300, 'oldest', 'unread')),
    pidsOf(unread).reverse(),
  )
  const view = { kind: 'smartFolder', folderId: id } as const
  assert.equal(await countScopeMails(view, 'unread'), unread.length)
  const { rows } = await findGroupMemberRows(
    normalizeGroupMembersRequest({ view, mode: 'thread', keys: ['long'] })!,
  )
  assert.deepEqual(pidsOf(rows).sort(), pidsOf(held.filter(mail => mail.threadMailCount === 3)).sort())
})

test('a folder without Trash and Junk holds none of their mails, whatever its match mode is', async () => {
  // `bodyHasAd` uses ANY. Were the exclusion just one more condition, each mail outside Trash
  // would match, whatever its body says.
  const criteria = { ...bodyHasAd, withoutTrashAndJunk: true }
  const { id } = createSmartFolder({ criteria })
  const held = mails.filter(mail => mail.bodyText === 'ad' && mail.mailboxId !== '1-Trash')
  assert.deepEqual(
    pidsOf(await folders['smart-folders:get-mails'](EVENT, id, 0, 300, 'newest', 'all')),
    pidsOf(held),
  )
})

test('a mail that goes while a page is read makes it no shorter', async t => {
  const readPage = async () => pidsOf(await findMailsForCriteriaAsync(bodyHasAd, {}, { limit: 5 }))
  const page = await readPage()
  // Newer than all others, so it takes the first place on the page until it is deleted. The full
  // page must then be the one read before it was stored.
  storeMail(1000, { date: Date.now(), mail_body: 'ad', body_search_text: 'ad' })
  // Taken before the mock is set, or the replacement would call itself.
  const { all } = dbAsync
  t.mock.method(dbAsync, 'all', (...query: Parameters<typeof all>) => {
    // The delete is synchronous and done before this query is passed on, so the mail is gone when
    // its preview is looked up.
    if (query[0].includes('mail_preview')) db.prepare('DELETE FROM mails WHERE pid = 1000').run()
    return all(...query)
  })
  assert.deepEqual(await readPage(), page)
})

test('once a tag is gone, a folder that spares its mails holds none', async () => {
  db.prepare('DELETE FROM tags WHERE id = 902').run()
  const held = async (matchMode: MatchMode, operator: string, value: unknown) => {
    const conditions = [{ field: 'tag', operator, value }]
    return (await countMailsAndUnreadForCriteriaAsync({ matchMode, conditions }, {})).count > 0
  }
  // Sparing mails by a deleted tag can no longer be decided. Treating the condition as met would
  // suddenly bring in the very mails that the folder was to leave out.
  assert.equal(await held('ALL', 'not_in', [901, 902]), false)
  assert.equal(await held('NONE', 'equals', 902), false)
  // Tag 901 still exists and is enough for a positive match.
  assert.equal(await held('ANY', 'in', [901, 902]), true)
  assert.equal(await held('ALL', 'not_equals', 901), true)
})

test('smart folders and saved searches share a table without touching each other', () => {
  folders['smart-folders:delete-all']()
  const refused = { matchMode: 'ALL' as const, conditions: [{ field: 'flag_color', operator: 'contains' }] }
  assert.throws(() => createSmartFolder({ criteria: refused }), {
    message: 'ZV_INVALID_CONDITION:flag_color:contains:equals, not_equals',
  })
  const [first, second] = [createSmartFolder({ order_number: 7 }), createSmartFolder({ name: 'Second' })]
  // The expected criteria below show the clean-up: the folder name loses its blanks, while
  // `useFTS` and the empty `exclude` are dropped.
  const search = searches['saved-searches:create'](EVENT, {
    criteria: { text: 'a', folderName: ' x ', useFTS: true, exclude: [] },
  })
  assert.deepEqual(
    [search.name, search.order_number, search.criteria],
    ['Saved Search', 2, { text: 'a', folderName: 'x' }],
  )

  // Each side now gets ids of the other. The update must not rename the folder, the delete must
  // find nothing, and the reorder must skip the search but still place both folders.
  searches['saved-searches:update'](EVENT, { ...search, id: first.id })
  assert.equal(searches['saved-searches:delete'](EVENT, first.id), false)
  assert.equal(folders['smart-folders:reorder'](EVENT, [second.id, first.id, search.id]), true)
  assert.deepEqual(
    listSmartFolders().map(({ name }) => name),
    ['Second', 'Smart Folder'],
  )
  assert.deepEqual(folders['smart-folders:delete-all'](), { deleted: 2 })
  // Compares the whole record, so a changed order number would show as well as a deletion.
  assert.deepEqual(searches['saved-searches:list'](), [search])
})

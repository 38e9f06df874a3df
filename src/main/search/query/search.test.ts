/*
 * Runs searches against one test database that is filled while the module loads and compares what
 * they find with lists of pids. Most lists go through `assertFinds`, which asks for the rows, the
 * pids and the count of the same criteria. The tests share the database and run in order, so what
 * one leaves behind is there for the next: several end by deleting the pids from 300 up, and the
 * address test near the end builds on the "Common" mails of the large mailbox. New mails therefore
 * need pids of their own and words that the earlier expectations do not look for.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { provideCatalogues, setLocale } from '#main/i18n/mainI18n.ts'
import { openTestDatabase } from '#test/database.ts'
import { insert, storeAccount, storeMail } from '#test/mail/storedMails.ts'
import { savedSearchRequests } from '../saved/savedSearches.ts'
import { searchSettings } from '../settings.ts'
import type { SearchCriteria } from './channels.ts'
import { excerptOf } from './explanations.ts'
import { searchGlobal } from './globalSearch.ts'
import { countSearchMailsAuto, searchMailPids, searchMailsFirstPage, searchMailsPaged } from './mailSearch.ts'
import { queryRequests } from './queryRequests.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * A list, as a header can hold several people: spread two of them into one array for a mail with
 * two senders.
 */
const person = (address: string, name = '') => [{ name, address }]
/**
 * Months count from 0, so 2 is March. The time is local, and the searches for a whole day rely on
 * that: mail 1 lies at its first hour and mail 2 at 23 o'clock.
 */
const day = (date: number, hour = 12) => new Date(2026, 2, date, hour).getTime()
/**
 * The place in this list decides the pid, from 1 on, so a mail added in the middle would shift the
 * expected lists below. The last one holds "plan" but is expected nowhere, not even where "plan"
 * is searched: its mailbox is '1-Gone'.
 */
const MAILS: Record<string, unknown>[] = [
  {
    subject: 'Café in Zürich',
    mail_body: '<img src="cid:logo">',
    body_search_text: 'The annual plan is 50% done',
    mail_from: person('anna@example.org', 'Anna Müller'),
    date: day(1, 0),
  },
  {
    // As macOS writes the names of files.
    subject: 'ПРИВЕТ, Юрий: ガイド'.normalize('NFD'),
    body_search_text: 'A plan for the\nannual party',
    mail_from: person('hanna@example.org'),
    flags: ['seen'],
    date: day(1, 23),
  },
  {
    subject: '来週の会議について',
    body_search_text: 'plan 税务\n报告🎉',
    mail_bcc: person('anna@example.org'),
    size: 2_000_000,
    date: day(2),
  },
  {
    subject: 'Lease',
    body_search_text: 'Greetings from Mueller, near the Straße: דו"ח על מע"מ',
    mail_cc: person('bo@example.org', '田辺'),
    mailbox_id: '2-Junk',
    date: null,
    flag_color: 'red',
  },
  { subject: 'Orphan plan', mailbox_id: '1-Gone' },
]
storeAccount(1)
storeAccount(2)
for (const [at, columns] of MAILS.entries()) storeMail(at + 1, columns)
insert('tags', { id: 900, name: 'Übung 5"', color_hex: '000000' })
// The identity ties the tag to mail 2, and the note below to mail 1, as the searches for 'übung 5'
// and without a note show.
insert('mail_tag_metadata', { mail_account_id: 1, identity: '2@x', tag_id: 900 })
insert('mail_note_metadata', { mail_account_id: 1, identity: '1@x', note: 'Ask' })
insert('attachments', { mail_pid: 3, filename: '年度税务 lease.pdf', size: 1, mime_type: 'application/pdf' })
insert('attachments', { mail_pid: 4, filename: 'lease scan.png', size: 1, mime_type: 'image/png' })
// The body of mail 1 shows this picture by its cid, so it does not count as a file: "lease" finds
// mails 3 and 4 and two attachments, but not this one.
insert('attachments', {
  mail_pid: 1,
  filename: 'lease logo.png',
  size: 1,
  mime_type: 'image/png',
  cid: 'logo',
})

/**
 * The list of pids must be given in ascending order and without duplicates. Sorting drops the
 * order of the results, so tests about ranking compare the pids themselves.
 */
async function assertFinds(criteria: SearchCriteria, pids: number[]): Promise<void> {
  // `sort` without a comparer compares numbers as text, where 1000 comes before 2. The expected
  // pids of one call therefore need the same number of digits.
  const found = (await searchMailsPaged(criteria)).map(({ pid }) => pid)
  assert.deepEqual(
    [found.sort(), (await searchMailPids(criteria)).sort(), await countSearchMailsAuto(criteria)],
    [pids, pids, pids.length],
    JSON.stringify(criteria),
  )
}
/**
 * Spread into other criteria, this replaces an `exclude` that is already there, so two of them in
 * one object would leave the later one.
 */
const without = (field: string, value?: string) => ({ exclude: [{ field, value }] }) as SearchCriteria

test('a folder is found by the name that the sidebar gives it in the user’s language, and saved for any other', async () => {
  provideCatalogues(() => ({
    settings: { search: { specialUseLabels: { inbox: 'Posteingang' } } },
    reading: { recipients: { cc: 'copy to {names}' } },
  }))
  // German has a label for the inbox here but none for junk, which has to be found by its English
  // name all the same.
  setLocale('de')
  await assertFinds({ folderName: 'posteingang', text: 'annual' }, [1, 2])
  await assertFinds({ folderName: 'Junk' }, [4])
  // The criteria are taken back as they were saved and used again after the language has changed,
  // so the stored folder must not hang on its German label. Excluding 'Invoices' takes neither of
  // the two mails away.
  const { criteria } = savedSearchRequests['saved-searches:create'](null as never, {
    criteria: { folderName: 'Posteingang', ...without('folderName', 'Invoices') },
  })
  setLocale('en')
  await assertFinds({ ...criteria, text: 'annual' }, [1, 2])
})

// Each case runs through rows, pids and count alike, so a filter that one of the three leaves out
// shows up as a difference.
test('a search finds what a reader of the mails would find, and counts the same', async t => {
  // Without a replacement the mock still prints. It merely counts the calls, which the last
  // assertion needs.
  const failures = t.mock.method(console, 'error')
  // Case, accents and spellings fold together: 'Müller' finds the sender of mail 1 and "Mueller"
  // in mail 4. The words may stand apart, so 'annual plan' also finds "A plan for the annual
  // party", while quotes ask for them side by side and leave mail 1. With `exactMatch`, 'nnual pl'
  // is found inside words. An exclusion that says nothing, such as '***' or a size of 'big',
  // removes no mail, and a mail without a date stays when a range of dates is excluded.
  const cases: [SearchCriteria, number[]][] = [
    [{ text: 'cafe ZURI' }, [1]],
    [{ text: 'привет' }, [2]],
    [{ text: 'юрий' }, [2]],
    [{ text: 'ガイド' }, [2]],
    [{ text: 'Müller' }, [1, 4]],
    [{ text: 'strasse' }, [4]],
    [{ text: 'annual plan' }, [1, 2]],
    [{ text: '"annual plan"' }, [1]],
    [{ text: 'Café & Zürich' }, [1]],
    [{ text: '会議 - 税务' }, [3]],
    [{ text: 'hanna@example.org' }, [2]],
    [{ text: '会議' }, [3]],
    [{ text: '辺' }, [4]],
    [{ text: 'plan 报告' }, [3]],
    [{ text: '税务报告' }, [3]],
    [{ text: '税务报告', exactMatch: true }, [3]],
    [{ text: '🎉' }, [3]],
    [{ text: 'annual 🎉' }, []],
    [{ text: 'plan', subjectOnly: true }, []],
    [{ text: 'lease', subjectOnly: true, ...without('text', 'greetings') }, [4]],
    [{ text: 'nnual pl', exactMatch: true }, [1, 2]],
    [{ text: '"nnual pl"', exactMatch: true }, [1]],
    [{ text: 'the annual pa', exactMatch: true }, [2]],
    [{ text: 'юрий', exactMatch: true }, [2]],
    [{ text: 'מע"מ דו"ח' }, [4]],
    [{ text: 'דו"ח', exactMatch: true }, [4]],
    [{ text: '%' }, [1]],
    [{ text: 'plan', ...without('text', 'party') }, [1, 3]],
    [{ text: 'plan', ...without('text', '税务') }, [1, 2]],
    [{ text: 'plan', exactMatch: true, ...without('text', 'art') }, [1, 3]],
    [without('text', '"annual plan"'), [2, 3, 4]],
    [without('text', '***'), [1, 2, 3, 4]],
    [{ fromEmail: 'ANNA@example.org' }, [1]],
    [{ fromEmail: 'anna' }, [1, 2]],
    [{ fromEmail: 'Anna Müller <anna@example.org>' }, [1]],
    [{ toEmail: 'anna' }, [3]],
    [{ ccEmail: 'anna' }, []],
    [{ contactEmail: 'anna@example.org' }, [1, 3]],
    [{ contactEmail: 'anna@example.org', direction: 'to' }, [3]],
    [{ subject: 'юрий' }, [2]],
    [{ subject: 'cafe in zur' }, [1]],
    [without('subject', 'zurich'), [2, 3, 4]],
    [{ fromEmail: 'muller' }, [1]],
    [{ fromEmail: 'Mueller' }, [1]],
    [without('subject', 'юрий'), [1, 3, 4]],
    [{ dateFrom: '2026-03-01', dateTo: '2026-03-01' }, [1, 2]],
    [without('dateFrom', '2026-03-02'), [1, 2, 4]],
    [without('largerThan', 'big'), [1, 2, 3, 4]],
    [{ text: 'plan', largerThan: '1,5 MB' }, [3]],
    [{ text: 'plan', isUnread: true, ...without('hasNote') }, [3]],
    [{ tagName: 'übung 5', isRead: true }, [2]],
    [{ attachmentType: 'image', isFlagged: true }, [4]],
    [{ isPinned: true, isSnoozed: true, hasAttachments: true }, []],
    [{ folderName: 'Spam', accountName: 'ME2@example.org' }, [4]],
    [{ mailAccountId: 1, excludeReactions: true }, [1, 2, 3]],
  ]
  for (const [criteria, pids] of cases) await assertFinds(criteria, pids)
  // The right mails alone would not show this, since a fallback can find the same ones more
  // slowly.
  assert.equal(failures.mock.callCount(), 0, 'no search fell back to the scan')
})

test('no input gives an error or widens the search', async () => {
  // Five thousand different words in one query, to reach limits on its length and number of terms.
  const many = (word: (at: number) => string) => Array.from({ length: 5000 }, (_, at) => word(at)).join(' ')
  // Several of these would find something if they were read as syntax: 'zz OR plan' the mails with
  // "plan", 'subject:lease' mail 4, and '%_%' as a pattern any text that is not empty. As plain
  // words they find nothing.
  const inputs = [
    '"',
    '""',
    '**',
    'NEAR(x y)',
    'zz OR plan',
    'subject:lease',
    "' OR 1=1 --",
    '%_%',
    '@value0',
    'x\0y',
    'z'.repeat(10_000),
    many(at => `i${at}`),
    many(at => String.fromCodePoint(0x4e00 + at)),
  ]
  for (const text of inputs) {
    // A lone quote is no text to the scan, and so no filter.
    if (text !== '"') await assertFinds({ text }, [])
    // The same text in four fields at once, each of which has its own way into the query.
    await assertFinds({ subject: text, fromEmail: text, tagName: text, folderName: text }, [])
    // An exclusion that matches nothing must leave both mails, neither failing nor emptying the
    // result.
    await assertFinds({ text: 'lease', ...without('text', text) }, [3, 4])
    assert.equal((await searchGlobal({ query: text, entities: ['contact', 'attachment'] })).totalCount, 0)
  }
})

test('pages continue each other, the first with the total; rows carry an excerpt', async () => {
  // Three mails hold "plan", so a limit of 2 leaves one for the second page. Three different pids
  // over both pages mean that none is repeated and none is lost.
  const { mails, total } = await searchMailsFirstPage({ text: 'plan' }, 2)
  const rest = await searchMailsPaged({ text: 'plan' }, 2, 2)
  assert.deepEqual([total, new Set([...mails, ...rest].map(({ pid }) => pid)).size], [3, 3])
  // The excerpt keeps the word "is" before the match and marks the cut with an ellipsis. The end
  // of the text is reached, so none follows.
  const [mail] = await searchMailsPaged({ text: '50% done' })
  assert.deepEqual([mail!.body_snippet, mail!.mb_name], ['…is 50% done', 'INBOX'])
})

test('a mail that goes while a page is read makes it no shorter', async t => {
  const criteria = { mailAccountId: 1 }
  // Taken before the mock is set, as the replacement would otherwise call itself without end.
  const { all } = dbAsync
  // The rows are read by a query that names `mail_preview`. Deleting mail 1000 just before it
  // makes the mail vanish between being found and being read.
  t.mock.method(dbAsync, 'all', (...query: Parameters<typeof all>) => {
    if (query[0].includes('mail_preview')) db.prepare('DELETE FROM mails WHERE pid = 1000').run()
    return all(...query)
  })
  for (const read of [
    () => searchMailsPaged(criteria, 0, 2),
    async () => (await searchMailsFirstPage(criteria, 2)).mails,
  ]) {
    // Stored anew for each reader, since the one before has deleted it. Its date puts it ahead of
    // mails 3 and 2, so a page of two that did not fill the gap would hold mail 3 alone.
    storeMail(1000, { date: Date.now() })
    assert.deepEqual(
      (await read()).map(({ pid }) => pid),
      [3, 2],
    )
  }
})

test('an excerpt begins shortly before the place where most of the words stand together', () => {
  // "plan" stands at the very start, but a hundred fillers away from "harbour". The second "plan"
  // is close to it, so the excerpt has to pass over the first match.
  const text = `A plan. ${'x '.repeat(100)}Thank you for the plan of the old harbour ${'y'.repeat(200)}`
  // Expressions with the g flag can carry a `lastIndex` from one use to the next. These two go
  // into three calls, so a call must not depend on where the last one stopped.
  const words = [/harbour/giu, /plan/giu]
  // The words kept, with the space after them, are 28 characters. With 96 times "y" that makes 124
  // between the two ellipses.
  assert.equal(excerptOf(text, words), `…the plan of the old harbour ${'y'.repeat(96)}…`)
  // "plan." with its full stop occurs just once, far from "harbour", so the excerpt is put
  // together from two pieces.
  assert.match(excerptOf(text, [/plan\./giu, /harbour/giu])!, /^…plan\. …harbour y/)
  // A text that is short enough comes back whole, even if one of the words is missing. Without any
  // of the words there is no excerpt at all.
  assert.equal(excerptOf('A plan', words), 'A plan')
  assert.equal(excerptOf('Nothing', words), null)
})

test('a sender and the name of a file find their mail, and its row shows both', async () => {
  storeMail(2_001, { subject: 'As agreed', mail_from: person('jonas@example.org', 'Jonas Böhm') })
  insert('attachments', {
    mail_pid: 2_001,
    filename: 'Grundbuch_7.pdf',
    size: 1,
    mime_type: 'application/pdf',
  })
  // One word is in the sender and the other in the file name, so the words of a search may be
  // spread over a mail and its attachments. 'boehm' also has to meet "Böhm".
  for (const text of ['jonas grundbuch', 'boehm pdf']) await assertFinds({ text }, [2_001])
  await assertFinds({ text: 'jonas grundbuch', subjectOnly: true }, [])
  // The excluded word is in the subject, which neither of the searched words touches, and still
  // removes the mail.
  await assertFinds({ text: 'jonas grundbuch', ...without('text', 'agreed') }, [])
  const [mail] = await searchMailsPaged({ text: 'jonas grundbuch' })
  assert.equal(mail!.body_snippet, 'Grundbuch_7.pdf')
  storeMail(2_002, { subject: 'Minutes', mail_cc: person('petra@example.org', 'Petra Lang') })
  // Where the match is a recipient, the snippet is made from the translated label and the name.
  assert.equal((await searchMailsPaged({ text: 'petra' }))[0]!.body_snippet, 'copy to Petra Lang')
  // A file is also found by the sender of its mail: "jonas" is not part of the file name.
  const { attachments } = await searchGlobal({ query: 'jonas grundbuch', entities: ['attachment'] })
  assert.partialDeepStrictEqual(attachments, [
    { entity: { filename: 'Grundbuch_7.pdf', subject: 'As agreed' } },
  ])
})

test('who says the words comes before newer answers that only quote them', async () => {
  const said = 'The rent for the boathouse is due in May'
  // The oldest of the three, on 1 March, while the answers are from 11 and 12 March. By date alone
  // it would come last.
  storeMail(2_010, { body_search_text: said, date: day(1) })
  for (const pid of [2_011, 2_012])
    storeMail(pid, {
      body_search_text: `Thanks!\n\nOn 1 May 2026, Bo <bo@x.org> wrote:\n> ${said}`,
      date: day(pid - 2_000),
    })
  const found = await searchMailsPaged({ text: 'boathouse' })
  assert.deepEqual(
    found.map(({ pid, only_quotes }) => [pid, only_quotes]),
    [
      [2_010, false],
      [2_012, true],
      [2_011, true],
    ],
  )
  // The newest answer still shows the quoted words, because its own "Thanks!" does not hold the
  // one that was searched.
  assert.match(found[1]!.body_snippet!, /^…the boathouse/)
})

test('results come in the order that was asked for', async () => {
  // Size and date run differently, so that no order can pass for another: the mails have sizes 3,
  // 1 and 2 on days 20, 21 and 22. Largest first is therefore 0, 2, 1, and newest first 2, 1, 0.
  for (const [at, size] of [3, 1, 2].entries())
    storeMail(2_020 + at, { subject: 'Sorted', size, date: day(20 + at) })
  const cases = { newest: [2, 1, 0], oldest: [0, 1, 2], largest: [0, 2, 1], smallest: [1, 2, 0] } as const
  // Once as free text and once as a field, since the order has to hold for both kinds of search.
  for (const [order, places] of Object.entries(cases))
    for (const criteria of [{ text: 'sorted' }, { subject: 'sorted' }]) {
      const found = await searchMailsPaged(criteria, 0, 10, order as keyof typeof cases)
      assert.deepEqual(
        found.map(({ pid }) => pid - 2_020),
        places,
        order,
      )
    }
})

test('the beginning of a folder or tag is enough where it leads to one', async () => {
  // 'bil' begins one of these names, while 'pro' begins two and so leads to none.
  for (const name of ['Bills', 'Projects', 'Prose'])
    insert('mailboxes', { id: `1-${name}`, path: name, name, mail_account_id: 1, delimiter: '/' })
  storeMail(2_030, { mailbox_id: '1-Bills' })
  await assertFinds({ folderName: 'bil' }, [2_030])
  await assertFinds({ tagName: 'übu' }, [2])
  // A new page object for each call keeps the searches from aborting each other. Unknown names are
  // reported only when nothing was found.
  const unknownIn = async (criteria: SearchCriteria) =>
    (await queryRequests['search-mails-first-page']({ page: {} } as never, criteria, 5)).unknown
  assert.deepEqual(await unknownIn({ folderName: 'pro' }), { folder: 'pro' })
  // 'Prose' is a known folder although it holds no mail, so the tag alone is named as missing.
  assert.deepEqual(await unknownIn({ tagName: 'Gone', folderName: 'Prose' }), { tag: 'Gone' })
})

test('where few mails have a word as it was typed, those with other endings follow, and are said to', async () => {
  const texts = ['Новая книга', 'Заказ книг и книгу', 'Das Kirchenbuch', 'hymnal', 'Hymnus', 'дом']
  // The dates rise with the pids, which tells the order by date from the order by match: 301 is
  // newer than 300.
  for (const [at, body_search_text] of texts.entries())
    storeMail(300 + at, { subject: 'Ending', body_search_text, date: day(1 + at) })
  // The excluded word is in none of these mails. It is there so that the wider search runs with an
  // exclusion as well.
  const find = async (text: string, order?: 'newest') => {
    const found = await queryRequests['search-mails-first-page'](
      { page: {} } as never,
      { text, exclude: [{ field: 'text', value: 'plan' }] },
      5,
      order,
    )
    return [found.mails.map(({ pid }) => pid), found.otherEndings]
  }
  // Mail 300 has the word as typed. One hit is within the 4 that count as few by rank, so mail 301
  // with its other endings follows.
  assert.deepEqual(await find('книга'), [[300, 301], true])
  // Between others by date, the one that was meant would be hard to find.
  assert.deepEqual(await find('книга', 'newest'), [[300], undefined])
  // Nothing has this ending, so even the order by date takes the wider search, and the newer mail
  // 301 comes first.
  assert.deepEqual(await find('книгой', 'newest'), [[301, 300], true])
  assert.deepEqual(await find('Kirchenbücher'), [[302], true])
  assert.deepEqual(await find('hymnals'), [[303], true])
  // Quotes ask for the word as it stands, so no other ending is tried.
  assert.deepEqual(await find('"hymnals"'), [[], undefined])
  // Sixty mails, more than the 50 that may stand behind a hit. Without a hit as typed they are
  // shown all the same. The partial comparison with an empty list checks the flag and leaves the
  // pids open.
  for (let pid = 400; pid < 460; pid++) storeMail(pid, { subject: 'It has been', date: day(1) })
  assert.partialDeepStrictEqual(await find('bees'), [[], true])
  storeMail(399, { subject: 'Bees' })
  // Now one mail has the word itself, and the crowd behind it is dropped along with the flag.
  assert.deepEqual(await find('bees'), [[399], undefined])
  // This also removes the mails from 2001 up that earlier tests have left.
  db.exec('DELETE FROM mails WHERE pid >= 300')
})

test('hits as typed stand before those with another ending, and a year before the same digits in thousands, unlike an amount', async () => {
  const firstPage = async (text: string) => {
    const found = await queryRequests['search-mails-first-page']({ page: {} } as never, { text }, 5)
    return found.mails.map(({ pid }) => pid)
  }
  // A long text lowers the score of a single word in it. Mail 300 is also the oldest, so neither
  // score nor date would put it first: it leads because it holds the word as typed.
  const long = 'And much more of it. '.repeat(200)
  storeMail(300, { subject: 'Old', body_search_text: `${long} Laternen 2024`, date: day(1) })
  for (const pid of [301, 302])
    storeMail(pid, { subject: 'Laterne 2,024', body_search_text: 'Laterne', date: day(20) })
  // Mails 301 and 302 are alike in words and date, and the later one comes first.
  assert.deepEqual(await firstPage('Laternen'), [300, 302, 301])
  assert.deepEqual(await firstPage('2024'), [300, 302, 301])
  storeMail(303, { subject: 'Order', body_search_text: 'Number: 12501', date: day(1) })
  storeMail(304, { subject: 'Invoice', body_search_text: 'Total: 1.250,00', date: day(20) })
  // The amount 1.250,00 is as good as typed, while 12501 merely begins with the same digits. With
  // 2024 above, the grouped form has to stand back.
  assert.deepEqual(await firstPage('1250'), [304, 303])
  db.exec('DELETE FROM mails WHERE pid >= 300')
})

test('a number is found however it is grouped, here or there', async () => {
  const texts = ['Total: 1.284,60', 'Total 1284,60', 'DE89 3704 0044 0532 0130 00', 'DE89370400440532013000']
  const phones = ['Call 030 123 45 67', 'Call 0301234567', 'Call (030) 123-4567']
  for (const [at, body_search_text] of [...texts, ...phones].entries())
    storeMail(300 + at, { subject: 'Number', body_search_text })
  // Each entry begins with the expected pids, followed by the spellings that must find them.
  // Grouping may differ on both sides, but '2024 2025' must not be matched with any of these
  // numbers.
  for (const [pids, ...typed] of [
    [[300, 301], '1284,60', '1 284.60', '1.284,60', '1284'],
    [[302, 303], 'DE89370400440532013000', 'DE89 3704 0044 0532 0130 00'],
    [[304, 305, 306], '0301234567', '030 1234567', '030/123 45 67'],
    [[], '2024 2025'],
  ] as const)
    for (const text of typed) await assertFinds({ text }, [...pids])
  db.exec('DELETE FROM mails WHERE pid >= 300')
})

test('files are found although contacts cannot be searched', async t => {
  const { batch } = dbAsync
  t.mock.method(console, 'error', () => {})
  // Rejects just the batch whose first statement reads the contacts index and lets the others
  // through to the real function.
  t.mock.method(dbAsync, 'batch', ((statements, options) =>
    statements[0]!.sql.includes('contacts_fts')
      ? Promise.reject(new Error('database disk image is malformed'))
      : batch(statements, options)) as typeof batch)
  const found = await searchGlobal({ query: 'lease', entities: ['contact', 'attachment'] })
  // The count of contacts is undefined, not 0, so that a failed search can be told from one
  // without hits.
  assert.deepEqual([found.counts.contact, found.counts.attachment], [undefined, 2])
  // With nothing else to show, the failure reaches the caller.
  await assert.rejects(searchGlobal({ query: 'lease', entities: ['contact'] }))
})

test('excluded folders hide their mails and files unless they are asked for', async t => {
  writeSetting(searchSettings.excludedFolders, ['2-Junk'])
  // The setting is shared by the tests that follow. Left in place, it would hide mail 4 from them.
  t.after(() => writeSetting(searchSettings.excludedFolders, []))
  await assertFinds({ text: 'lease' }, [3])
  await assertFinds({ text: 'lease', skipExclusions: true }, [3, 4])
  const files = async (skipExclusions: boolean) =>
    (await searchGlobal({ query: 'lease', entities: ['attachment'], skipExclusions })).counts.attachment
  assert.deepEqual([await files(false), await files(true)], [1, 2])
})

test('contacts come with their addresses, the recent first; Chinese is found inside a name', async () => {
  // About 347 days older than the next contact, and without an address, for which the result holds
  // an empty string.
  insert('contacts', { id: 1, name: 'Ingrid Old', last_email_date: day(1) - 3e10 })
  insert('contacts', { id: 2, name: 'Ingrid New', last_email_date: day(1) })
  insert('contacts', { id: 3, name: 'Ingrid Gone', is_deleted: 1 })
  insert('contact_emails', { contact_id: 2, email: 'new@example.org', is_primary: 1 })
  const { contacts, totalCount } = await searchGlobal({ query: 'ingr', entities: ['contact'] })
  assert.deepEqual([totalCount, contacts!.map(({ entity }) => entity.email)], [2, ['new@example.org', '']])
  const { attachments } = await searchGlobal({ query: '税务', entities: ['attachment'] })
  // The control characters enclose the matched part. It stands in the middle of a run of Chinese
  // characters, where no space marks the beginning of a word.
  assert.equal(attachments![0]!.snippet, '年度\u0002税务\u0003 lease.pdf')
})

test('what most mails of a large mailbox hold is found newest first, page by page', async () => {
  // The division is between integers, so up to three mails share a date. Mails 20951 and 20950
  // both get 6983 and fall on either side of the break after 50 rows: without a fixed order among
  // equals, one could appear twice and another not at all.
  db.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 21000)
    INSERT INTO mails (id, mailbox_id, mail_account_id, subject, date)
    SELECT n, '1-INBOX', 1, 'Common', n / 3 FROM numbers`)
  const { mails, total } = await searchMailsFirstPage({ text: 'com' }, 50)
  const found = [...mails, ...(await searchMailsPaged({ text: 'com' }, 50, 50))]
  assert.deepEqual([total, new Set(found.map(({ pid }) => pid)).size], [21_000, 100])
  // The first row has 21000 / 3 = 7000, the next three have 6999, and so on.
  assert.deepEqual(
    found.map(({ date }) => Number(date)),
    Array.from({ length: 100 }, (_, at) => Math.floor((21_000 - at) / 3)),
  )
})

test('of many matches, an old one that fits far better comes before the new ones, and left out folders count no mail', async t => {
  // Every row has the word in its body, with 0 to 29 fillers to vary the length. One in 40 also
  // has it three times in the subject, up to about eight years back. One in 50 has no date. Sixty
  // rows lie in the folder '1-Gone' or in the excluded '2-Junk' and must not be counted.
  db.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 3000)
    INSERT INTO mails (id, mailbox_id, mail_account_id, subject, body_search_text, date)
    SELECT 'ranked ' || n, iif(n % 100 = 0, '1-Gone', iif(n % 100 = 1, '2-Junk', '1-INBOX')), 1,
      iif(n % 40 = 7, 'Ranked ranked ranked', 'Other'), 'ranked ' || replace(hex(zeroblob(n % 30)), '00', 'more '),
      iif(n % 50 = 5, NULL, ${Date.now()} - n * 86400000)
    FROM numbers`)
  writeSetting(searchSettings.excludedFolders, ['2-Junk'])
  t.after(() => writeSetting(searchSettings.excludedFolders, []))
  for (const text of ['ranked', 'ranked more']) {
    // One read larger than the whole set gives the order to compare with. The pages of 50, 50 and
    // 1,500 rows must repeat its first 1,600 exactly, however they were found.
    const all = (await searchMailsPaged({ text }, 0, 10_000)).map(({ pid }) => pid)
    const { mails, total } = await searchMailsFirstPage({ text }, 50)
    const pages = [
      mails,
      await searchMailsPaged({ text }, 50, 50),
      await searchMailsPaged({ text }, 100, 1_500),
    ]
    assert.deepEqual([total, pages.flat().map(({ pid }) => pid)], [all.length, all.slice(0, 1_600)])
  }
})

test('a whole address is found wherever it stands in a list, and only there', async () => {
  // The third row has the address as a display name and at the end of a longer address, and is
  // expected in none of the cases. The first and fourth have it second in the list and in other
  // case.
  const rows = [
    { mail_from: [...person('bo@x.org'), ...person('Eva@x.org')] },
    { mail_from: person('eva@x.org'), sender_email: 'eva@x.org' },
    { mail_from: person('maria-eva@x.org', 'eva@x.org') },
    { mail_to: [...person('bo@x.org'), ...person('EVA@x.org')] },
    { mail_cc: person('eva@x.org') },
    { mail_bcc: person('eva@x.org') },
  ]
  for (const [at, columns] of rows.entries()) storeMail(90_001 + at, columns)
  // `toEmail` covers the recipients in to, cc and bcc, while `ccEmail` keeps to cc.
  const cases: [SearchCriteria, number[]][] = [
    [{ fromEmail: 'eva@x.org' }, [90_001, 90_002]],
    [{ toEmail: 'eva@x.org' }, [90_004, 90_005, 90_006]],
    [{ ccEmail: 'eva@x.org' }, [90_005]],
    [{ contactEmail: 'Eva@X.org' }, [90_001, 90_002, 90_004, 90_005, 90_006]],
  ]
  for (const [criteria, pids] of cases) {
    await assertFinds(criteria, pids)
    // The way without the full-text index has to agree with the one that uses it.
    await assertFinds({ ...criteria, useFTS: false }, pids)
  }

  // So many that their rows are not read one by one.
  db.exec(`UPDATE mails SET mail_cc = '[{"address":"eva@x.org"}]' WHERE subject = 'Common' AND pid % 5 = 0`)
  const counts = [{}, { useFTS: false }].map(how => countSearchMailsAuto({ toEmail: 'eva@x.org', ...how }))
  // One in five of the 21,000 "Common" mails makes 4,200, and the three recipients stored above
  // are added.
  assert.deepEqual(await Promise.all(counts), [4_203, 4_203])
})

test('a search that was typed past while it waited for another never runs', async t => {
  const asked = t.mock.method(dbAsync, 'all')
  const page = {}
  const search = (text: string) => queryRequests['search-mails-first-page']({ page } as never, { text }, 5)
  // `map` sends the three without waiting, so 'leas' is aborted by 'lease' while it still waits
  // for 'le'. They must share one page object, as searches of different pages do not affect each
  // other.
  const [, skipped, last] = await Promise.all(['le', 'leas', 'lease'].map(search))
  assert.deepEqual([skipped!.total, last!.mails.length], [0, last!.total])
  assert.ok(last!.total > 0)
  // Gathers the values bound to each query. `Object` makes an empty object of a missing binding,
  // so calls without values add nothing.
  const words = asked.mock.calls.flatMap(call => Object.values(Object(call.arguments[1]?.[0])))
  assert.ok(!words.includes('"leas"*'))
  // Shows that a search that ran does leave its word here, without which the assertion before
  // would prove nothing.
  assert.ok(words.includes('"lease"*'))
})

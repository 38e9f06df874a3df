/*
 * Checks small helpers against literal inputs and results, from folded letters and mailbox ids to
 * calendar days and file moves. Most tests call pure functions. Two change state of the whole
 * process, the time zone in one, the platform and functions of `fs` in the other, and put it back
 * in `t.after`, which runs even when an assertion fails.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { foldCase } from './foldCase.ts'
import { normalizeDateInput, parseLocalDayBounds } from './format/calendarDays.ts'
import { LRUCache } from './LRUCache.ts'
import { parseMailboxId } from './mailboxIds.ts'
import { generateFallbackFullMessageId } from './mails/messageIds.ts'
import { buildSequenceString, chunkArray } from './mails/sequenceSets.ts'
import { renameDurably } from './moveFile.ts'
import { deadlinePassed, wallAgeMs } from './wallClock.ts'

test('foldCase folds every form of the Turkish i, and final sigma as Unicode does', () => {
  assert.equal(foldCase('IŞIK İstanbul'), foldCase('ışık istanbul'))
  assert.equal(foldCase('ΟΔΟΣ'), 'οδος')
  // Null stays null, while a number becomes text.
  assert.deepEqual([foldCase(null), foldCase(42)], [null, '42'])
})

test('parseMailboxId', () => {
  assert.deepEqual(parseMailboxId('12-Work-2026/Q1'), { accountId: 12, path: 'Work-2026/Q1' })
  assert.deepEqual(parseMailboxId('7'), { accountId: 7, path: '' })
  // Decimal digits must come first, and the id must be a text: the number 7 gives null where '7'
  // above is an account.
  for (const id of ['INBOX', 'abc-INBOX', '0x10-INBOX', '', 7, null]) assert.equal(parseMailboxId(id), null)
})

test('sequence sets are compact and hold nothing a server would refuse', () => {
  // Sorted and without the second 3, these are 1 2 3, 7 and 9 10 11 12: runs become ranges, and 7
  // stands alone.
  assert.equal(buildSequenceString([7, 1, 3, 2, 12, 9, 10, 11, 3]), '1:3,7,9:12')
  // The text '4' counts as a number; zero, negatives, fractions and everything else that is no
  // number drop out.
  assert.equal(buildSequenceString(['4', 5, 0, -4, 2.5, 'x', null, Number.NaN]), '4:5')
  assert.equal(buildSequenceString([]), '')
  assert.deepEqual(chunkArray([1, 2, 3], 2), [[1, 2], [3]])
  // A chunk size of 0 gives the whole list as one chunk.
  assert.deepEqual(chunkArray([1, 2, 3], 0), [[1, 2, 3]])
})

test('the made-up Message-ID depends on sender, subject and second alone', () => {
  const mail = (address: string, subject: string, date: string) =>
    generateFallbackFullMessageId({ from: [{ address }], subject, date: new Date(date) })
  const id = mail('ann@example.org', 'Hi', '2026-03-05T10:00:00.100Z')
  // The MD5 digest of ["fallback-2",["ann@example.org"],"Hi","2026-03-05T10:00:00.000Z"].
  assert.equal(id, '3f1a89f3fbe2d9ee99701480b31f3cb2')
  // Blanks and letter case of the address do not count, and .100 and .900 lie in the same second.
  // The case of the subject does count, as the next check shows.
  assert.equal(mail(' Ann@Example.org ', 'Hi', '2026-03-05T10:00:00.900Z'), id)
  assert.notEqual(mail('ann@example.org', 'hi', '2026-03-05T10:00:00Z'), id)
  // `toISOString` throws on an invalid date, yet even a mail without sender, subject and valid
  // date must get an id.
  assert.match(generateFallbackFullMessageId({ date: new Date(Number.NaN) }), /^[0-9a-f]{32}$/)
})

test('calendar days are real and have their true length', t => {
  const zone = process.env.TZ
  process.env.TZ = 'Europe/Berlin'
  t.after(() => {
    // Assigning undefined would store the text 'undefined', so a zone that was not set has to be
    // deleted.
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  })
  const hours = (day: string) => {
    const bounds = parseLocalDayBounds(day)
    // `end` is the last millisecond of the day, hence the 1 added before dividing by the
    // milliseconds of an hour.
    return bounds && (bounds.end + 1 - bounds.start) / 3_600_000
  }
  // Berlin puts its clocks forward on 29 March 2026 and back on 25 October, so these days have 23
  // and 25 hours.
  assert.deepEqual(['2026-03-28', ' 2026-03-29 ', '2026-10-25', '2028-02-29'].map(hours), [24, 23, 25, 24])
  assert.equal(parseLocalDayBounds('2026-03-28')?.start, Date.parse('2026-03-27T23:00:00Z'))
  for (const text of ['2026-02-29', '2026-13-01', '2026-1-05', '2026-00-10', null]) {
    assert.equal(parseLocalDayBounds(text), null)
  }
  const typed = ['5.3.2026', '2026/3/5', '2026-03-05', '31.02.2026', 'March 5', null].map(normalizeDateInput)
  assert.deepEqual(typed, ['2026-03-05', '2026-03-05', '2026-03-05', null, null, null])
})

test('the cache forgets what was unused for longest', () => {
  const cache = new LRUCache<string, number>(2)
  cache.set('a', 1)
  cache.set('b', 2)
  // Reading `a` leaves `b` as the oldest, and a peek does not count as use. So `c` pushes out `b`,
  // and setting `a` again moves it behind `c`.
  cache.get('a')
  cache.peek('b')
  cache.set('c', 3)
  cache.set('a', 4)
  assert.deepEqual(
    [...cache.entries()],
    [
      ['c', 3],
      ['a', 4],
    ],
  )
})

test('ages and deadlines survive a clock that is set back', () => {
  const now = 1_000_000_000
  const minute = 60_000
  // A moment ahead of `now` has an infinite age, so that it counts as old and not as brand new.
  assert.deepEqual([wallAgeMs(now - 5, now), wallAgeMs(now + minute, now)], [5, Number.POSITIVE_INFINITY])
  // The span is 10 minutes. A deadline 5 minutes ahead is still open; one 180 minutes ahead lies
  // further off than the span allows and counts as passed, like one that is due right now.
  const passed = [5 * minute, 180 * minute, 0].map(ahead => deadlinePassed(now + ahead, 10 * minute, now))
  assert.deepEqual(passed, [false, true, true])
})

test('a file that a virus scanner holds for a moment on Windows replaces the old one all the same', t => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'held-'))
  const own = process.platform
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
    Object.defineProperty(process, 'platform', { value: own })
    fs.rmSync(folder, { recursive: true })
  })
  Object.defineProperty(process, 'platform', { value: 'win32' })
  const [fresh, file] = [join(folder, 'fresh'), join(folder, 'file')]
  fs.writeFileSync(fresh, 'new')
  // Each function fails once with EBUSY and then works again, so the move has to get past one
  // failure of either.
  for (const name of ['openSync', 'renameSync'] as const)
    t.mock.method(fs, name).mock.mockImplementationOnce(() => {
      throw Object.assign(new Error('held'), { code: 'EBUSY' })
    })
  // Named imports from `node:fs` see the mocks only after this call; the clean-up repeats it once
  // the real functions are back.
  syncBuiltinESMExports()
  renameDurably(fresh, file)
  assert.equal(fs.readFileSync(file, 'utf8'), 'new')
})

/*
 * Tests how changes of single dates and the series they belong to are joined, by reading the dates
 * back from the written text. The builders share one UID and one zone name, so that a test varies
 * little more than offset, hour or rule. withOtherDates works a change that holds only single
 * dates into the known series, while a series that comes again takes over the known dates that
 * still fit. The last three tests limit the time that very large input may take.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseCalendar, writeCalendar } from '../shared/icsLines.ts'
import { nameDatesLikeSeries, withOtherDates } from './singleDates.ts'
import { tidyCalendar } from './tidyCalendar.ts'

const calendar = (offset: string, ...events: string[]) =>
  [
    'BEGIN:VCALENDAR\nBEGIN:VTIMEZONE\nTZID:Customized Time Zone\nBEGIN:STANDARD\nDTSTART:16010101T000000',
    `TZOFFSETFROM:${offset}\nTZOFFSETTO:${offset}\nEND:STANDARD\nEND:VTIMEZONE`,
    ...events.map(lines => `BEGIN:VEVENT\nUID:a\n${lines}\nEND:VEVENT`),
    'END:VCALENDAR',
  ].join('\n')
/**
 * The date left out, 08:00 UTC, is 09:00 at +0100: the same date as the series names it, written
 * another way.
 */
const series = (time: string) =>
  `DTSTART;TZID=Customized Time Zone:20261023T${time}\nRRULE:FREQ=WEEKLY\nEXDATE:20261030T080000Z`
/**
 * Names its date by the day alone, so the hour has to come from the series.
 */
const moved = 'RECURRENCE-ID;VALUE=DATE:20261106\nDTSTART;TZID=Customized Time Zone:20261106T130000'
/**
 * Finds only the first value of a line, and passes over the zone's own start in 1601.
 */
const datesIn = (text: string) => text.match(/(?<=^(?:EXDATE|RECURRENCE-ID|DTSTART).*:)2026\w+/gm)

test('a moved date joins its series, whose zone of the same name may be another', () => {
  // The known calendar already has a zone of this name, so the mail's zone is not added. 13:00 at
  // +0300 is therefore written as 10:00 UTC.
  const stored = withOtherDates(calendar('+0300', moved), calendar('+0100', series('090000')))
  assert.deepEqual(datesIn(stored), [
    '20261023T090000',
    '20261030T080000Z',
    '20261106T090000',
    '20261106T100000Z',
  ])
})

test('a series that comes again keeps its dates, unless it was moved or leaves them out itself', () => {
  const stored = calendar('+0100', series('090000'), moved)
  const plain = series('090000').replace(/\nEXDATE.*/, '')
  assert.deepEqual(datesIn(withOtherDates(calendar('+0100', plain), stored)), [
    '20261023T090000',
    '20261030T090000',
    '20261106T090000',
    '20261106T130000',
  ])
  // The new text leaves out 6 November itself, which outweighs the stored move of that date; the
  // stored exception of 30 October is still added.
  const without = `${plain}\nEXDATE;TZID=Customized Time Zone:20261106T090000`
  assert.deepEqual(datesIn(withOtherDates(calendar('+0100', without), stored)), [
    '20261023T090000',
    '20261106T090000',
    '20261030T090000',
  ])
  // Another hour makes another schedule, so the text comes back exactly as it was given.
  const later = calendar('+0100', series('100000'))
  assert.equal(withOtherDates(later, stored), later)

  // Here a change waits without its series, and only its hour can tell whether it belongs: 09:00
  // does not fit a series at 10:00.
  const waiting = 'RECURRENCE-ID;TZID=Customized Time Zone:20261106T090000\nSUMMARY:Waits'
  assert.doesNotMatch(withOtherDates(later, calendar('+0100', waiting)), /Waits/)
  assert.match(withOtherDates(calendar('+0100', plain), calendar('+0100', waiting)), /Waits/)

  // Without a rule the text gives just the first date, yet the stored change stays: one start of
  // the series, one RECURRENCE-ID and one moved start make three.
  const firstAlone = plain.replace(/\nRRULE.*/, '')
  const again = withOtherDates(calendar('+0100', firstAlone), calendar('+0100', firstAlone, moved))
  assert.equal(datesIn(again)!.length, 3)
})

test('a series of which only the end changes keeps the dates before it', () => {
  const base = series('090000').replace(/\nEXDATE.*/, '')
  const later = 'RECURRENCE-ID;TZID=Customized Time Zone:20261120T090000\nSUMMARY:Later'
  const stored = calendar('+0100', `${base};COUNT=9`, moved, later)
  // The first date found is the start of the series, which is the same in each case and cut off.
  const datesWith = (end: string) => datesIn(withOtherDates(calendar('+0100', base + end), stored))!.slice(1)
  const kept = ['20261106T090000', '20261106T130000']
  // UNTIL includes its own moment: 08:00 UTC is exactly 09:00 at +0100. One second less, as tried
  // below, drops the date.
  assert.deepEqual(datesWith(';UNTIL=20261106T080000Z'), kept)
  assert.deepEqual(datesWith(';UNTIL=20261119'), kept)
  assert.deepEqual(datesWith(''), [...kept, '20261120T090000'])
  assert.deepEqual(datesWith(';UNTIL=20261106T075959Z'), [])
  assert.deepEqual(datesWith(';COUNT=3'), [], 'its last date is not known')
})

test('a series that is cancelled from one date on ends before it', () => {
  // Only the first semicolon is replaced, which puts the range among the parameters of
  // RECURRENCE-ID.
  const cancelled = `${moved.replace(';', ';RANGE=THISANDFUTURE;')}\nSTATUS:CANCELLED`
  const later = 'RECURRENCE-ID;TZID=Customized Time Zone:20261113T090000\nSUMMARY:Later'
  const stored = calendar('+0100', series('090000').replace('WEEKLY', 'WEEKLY;COUNT=9'), later)
  const text = withOtherDates(calendar('+0100', cancelled), stored)
  // The series ends one second before the cancelled date, 09:00 at +0100 or 08:00 UTC, and this
  // end takes the place of COUNT.
  assert.match(text, /RRULE:FREQ=WEEKLY;UNTIL=20261106T075959Z\r\n/)
  assert.doesNotMatch(text, /Later/)
})

test('a text that holds a series with its changes names their dates as the series does', () => {
  // Midnight is not an hour of this series, so the day decides and the date becomes 09:00.
  const atMidnight = 'RECURRENCE-ID;TZID=Customized Time Zone:20261106T000000\nSUMMARY:Moved'
  const whole = `${series('090000')}\nEXDATE;VALUE=DATE:20261113,20261120`
  const text = parseCalendar(calendar('+0100', whole, atMidnight))!
  nameDatesLikeSeries(text)
  assert.deepEqual(datesIn(writeCalendar(text)), [
    '20261023T090000',
    '20261030T090000',
    '20261113T090000',
    '20261120T090000',
    '20261106T090000',
  ])
})

test('a list of dates that a stranger has made endless holds nobody up', () => {
  // 60,000 characters exceed the 10,000 up to which a list is split into dates.
  const endless = calendar('+0100', `${series('090000')}\nEXDATE:${'x,'.repeat(30_000)}`)
  const start = performance.now()
  // The list is passed over, not dropped: a result without it would be far shorter than the input.
  assert.ok(withOtherDates(endless, endless).length > endless.length)
  assert.ok(performance.now() - start < 2_000)
})

test('nor do thousands of zones that he has made up', () => {
  const zones = Array.from({ length: 30_000 }, (_, n) => `BEGIN:VTIMEZONE\nTZID:Zone ${n}\nEND:VTIMEZONE`)
  const text = parseCalendar(
    calendar('+0100', series('090000')).replace('BEGIN:VEVENT', `${zones.join('\n')}\nBEGIN:VEVENT`),
  )!
  // The clock starts after parsing, so that only the tidying is measured.
  const start = performance.now()
  tidyCalendar(text)
  assert.ok(performance.now() - start < 500)
})

test('nor does a zone whose many rules each date of a long series asks for', () => {
  const rule =
    'BEGIN:STANDARD\nDTSTART:19700101T000000\nTZOFFSETTO:+0100\nRRULE:FREQ=YEARLY;BYDAY=MO\nEND:STANDARD'
  // One date in each year from 2000 to 2399, few enough to stay below the limit of 500 dates.
  const dates = Array.from({ length: 400 }, (_, n) => `RECURRENCE-ID:${2000 + n}1023T080000Z\nSUMMARY:${n}`)
  // The text $& puts the replaced line back, so the zone's first rule follows the 300 added ones.
  const text = calendar('+0100', series('090000'), ...dates).replace(
    'BEGIN:STANDARD',
    `${rule}\n`.repeat(300) + '$&',
  )
  const start = performance.now()
  withOtherDates(text, text)
  assert.ok(performance.now() - start < 4_000)
})

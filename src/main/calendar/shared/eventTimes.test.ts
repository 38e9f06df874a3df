/*
 * Feeds small calendar texts through the parsing, time and writing code and compares the results
 * with values worked out by hand. Most tests go through eventOf, which wraps the given lines in
 * one calendar behind a shared set of zone definitions; eventTimes then finds those zones again in
 * the raw text that the event carries. The remaining tests build their own text or bytes, because
 * folding, decoding or the number of events is what they check.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { tidyCalendar } from '../ics/tidyCalendar.ts'
import { eventTimes } from './eventTimes.ts'
import { countEvents, parseICS } from './IcsParser.ts'
import { parseCalendar, unescapeText, writeLines } from './icsLines.ts'

// Times without a zone are taken as local, so the expected values hold only in this zone: four
// hours behind UTC in summer, five in winter.
process.env.TZ = 'America/New_York'

/**
 * The onsets lie in 1601 and there is no TZOFFSETFROM, so the offset must come from the yearly
 * rules: +0100 on 28 March 2026, +0200 from 02:00 on the 29th.
 */
const WINDOWS_ZONE = `BEGIN:VTIMEZONE
TZID:W. Europe Standard Time
BEGIN:STANDARD
DTSTART:16010101T030000
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=10
END:STANDARD
BEGIN:DAYLIGHT
DTSTART:16010101T020000
TZOFFSETTO:+0200
RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3
END:DAYLIGHT
END:VTIMEZONE`
/** As calendars write zones that they did not take from Windows; the name is one that we know with other times. */
const OWN_ZONES = `BEGIN:VTIMEZONE
TZID:Range
BEGIN:DAYLIGHT
DTSTART:20070311T020000
TZOFFSETFROM:-0500
TZOFFSETTO:-0400
RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=SU;BYMONTHDAY=8,9,10,11,12,13,14
END:DAYLIGHT
BEGIN:STANDARD
DTSTART:20071104T020000
TZOFFSETFROM:-0400
TZOFFSETTO:-0500
RRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=SU;BYMONTHDAY=1,2,3,4,5,6,7
END:STANDARD
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:Asia/Tokyo
BEGIN:STANDARD
DTSTART:20251026T030000
TZOFFSETFROM:+0200
TZOFFSETTO:+0100
RDATE:20261025T030000,20271031T030000
END:STANDARD
BEGIN:DAYLIGHT
DTSTART:20260329T020000
TZOFFSETFROM:+0100
TZOFFSETTO:+0200
RDATE:20270328T020000
END:DAYLIGHT
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:"W. Europe"
BEGIN:STANDARD
DTSTART:19501029T020000
TZOFFSETFROM:+0200
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;BYMINUTE=0;BYHOUR=2;BYDAY=-1SU;BYMONTH=10
END:STANDARD
BEGIN:DAYLIGHT
DTSTART:19500326T020000
TZOFFSETFROM:+0100
TZOFFSETTO:+0200
RRULE:FREQ=YEARLY;BYMINUTE=0;BYHOUR=2;BYDAY=-1SU;BYMONTH=3
END:DAYLIGHT
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:Summer time given up
BEGIN:STANDARD
DTSTART:19860914T000000
TZOFFSETFROM:+0900
TZOFFSETTO:+0800
RRULE:FREQ=YEARLY;BYMONTH=9;BYDAY=SU;BYMONTHDAY=11,12,13,14,15,16,17;UNTIL=19910914T150000Z
END:STANDARD
BEGIN:DAYLIGHT
DTSTART:19870412T000000
TZOFFSETFROM:+0800
TZOFFSETTO:+0900
RRULE:FREQ=YEARLY;BYMONTH=4;BYDAY=2SU;UNTIL=19910413T160000Z
END:DAYLIGHT
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:Strange
BEGIN:STANDARD
DTSTART:20251026T030000
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;BYWEEKNO=43
END:STANDARD
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:Endless rule
BEGIN:STANDARD
DTSTART:20251026T030000
TZOFFSETTO:+0100
RRULE:FREQ=YEARLY;BYMONTH=${'1,'.repeat(5000)}1;BYDAY=${'SU,'.repeat(5000)}SU
END:STANDARD
END:VTIMEZONE
BEGIN:VTIMEZONE
TZID:Endless dates
BEGIN:STANDARD
DTSTART:20251026T030000
TZOFFSETTO:+0100
RDATE:${','.repeat(200_000)}
END:STANDARD
END:VTIMEZONE`
/**
 * The lines land inside an open VEVENT. A caller that wants a second event closes this one and
 * opens the next itself.
 */
const eventOf = (lines: string) =>
  parseICS(
    `BEGIN:VCALENDAR\n${WINDOWS_ZONE}\n${OWN_ZONES}\nBEGIN:VEVENT\n${lines}\nEND:VEVENT\nEND:VCALENDAR`,
  )!

test('an event is placed at its time in the local zone', () => {
  // Each row holds the event's lines, then the expected start and end in New York. Berlin's 02:30
  // on 25 October 2026 comes twice and takes the earlier offset, +0200, so it is 00:30 UTC and
  // 20:30 the evening before. The calendar's own Asia/Tokyo wins over the real one: 16:00 at +0200
  // is 14:00 UTC, thus 10:00. In August 2025, before its first onset, the TZOFFSETFROM of the
  // earliest period applies. The many guests stand before DTSTART, which must survive the limit on
  // lines shown.
  const cases = [
    ['DTSTART:20260815T140000Z\nDURATION:PT1H30M', '08-15 10:00', '08-15 11:30'],
    [
      'DTSTART;TZID=Europe/Berlin:20260815T160000\nDTEND;TZID=Asia/Kolkata:20260815T210000',
      '08-15 10:00',
      '08-15 11:30',
    ],
    ['DTSTART;TZID=Europe/Berlin:20261025T023000', '10-24 20:30', '10-24 20:30'],
    [
      'DTSTART;TZID="W. Europe Standard Time":20260328T160000\nDTEND;TZID=W. Europe Standard Time:20260329T160000',
      '03-28 11:00',
      '03-29 10:00',
    ],
    ['DTSTART;TZID=W. Europe Standard Time:20260115T160000', '01-15 10:00', '01-15 10:00'],
    ['DTSTART;TZID="W. Europe":20260815T160000', '08-15 10:00', '08-15 10:00'],
    ['DTSTART;TZID=Range:20260307T160000', '03-07 16:00', '03-07 16:00'],
    ['DTSTART;TZID=Range:20260308T160000', '03-08 16:00', '03-08 16:00'],
    ['DTSTART;TZID=Asia/Tokyo:20260815T160000', '08-15 10:00', '08-15 10:00'],
    ['DTSTART;TZID=Asia/Tokyo:20261115T160000', '11-15 10:00', '11-15 10:00'],
    ['DTSTART;TZID=Asia/Tokyo:20250815T160000', '08-15 10:00', '08-15 10:00'],
    ['DTSTART;TZID=Summer time given up:20260815T220000', '08-15 10:00', '08-15 10:00'],
    ['DTSTART;TZID=Summer time given up:19910815T220000', '08-15 09:00', '08-15 09:00'],
    [
      'DTSTART;TZID=Pacific Standard Time:20260815T070000\nDTEND;TZID=/example.org/2026_1/Europe/Paris:20260815T170000',
      '08-15 10:00',
      '08-15 11:00',
    ],
    [
      'DTSTART;TZID=/example.org/Tzfile/America/Argentina/Buenos_Aires:20260815T110000',
      '08-15 10:00',
      '08-15 10:00',
    ],
    ['DTSTART;TZID=Iran Standard Time:20260815T173000', '08-15 10:00', '08-15 10:00'],
    ['DTSTART:20260815T160000', '08-15 16:00', '08-15 16:00'],
    ['DTSTART;VALUE=DATE:20260815\nDTEND;VALUE=DATE:20260818', '08-15 00:00', '08-17 00:00'],
    ['DTSTART;VALUE=DATE:20260815', '08-15 00:00', '08-15 00:00'],
    [`${'ATTENDEE:mailto:a@b\n'.repeat(20_000)}DTSTART:20260815T140000Z`, '08-15 10:00', '08-15 10:00'],
  ] as const
  for (const [lines, ...expected] of cases) {
    const { start, end } = eventTimes(eventOf(lines))!
    // The Swedish format gives "2026-08-15 10:00:00", of which the slice keeps "08-15 10:00". The
    // lines serve as the message, to tell which case failed.
    assert.deepEqual(
      [start, end].map(date => date.toLocaleString('sv').slice(5, 16)),
      expected,
      lines,
    )
  }
  // Nowhere has no definition and BYWEEKNO is no readable part. The endless rule stays below the
  // limit for a whole zone but exceeds the one for a rule; the endless dates exceed the zone's.
  for (const zone of ['Nowhere', 'Strange', 'Endless rule', 'Endless dates'])
    assert.equal(eventTimes(eventOf(`DTSTART;TZID=${zone}:20260815T160000`))!.unknownZone, zone)
})

test('no text of a stranger holds the window or the app for long', () => {
  const long = (text: string) => text.repeat(500_000 / text.length)
  // Half a million characters each in the zone's name and in the rule. A pattern that backtracks
  // over them would need far longer than the limit below, which covers parsing, times and tidying
  // together.
  const event = `UID:a\nDTSTART;TZID=/x${long('/Africa/a')}!:20260815T160000\nRRULE:${long('a')}`
  const start = performance.now()
  const { raw } = eventOf(event)
  assert.ok(eventTimes(eventOf(event))!.unknownZone)
  tidyCalendar(parseCalendar(raw)!)
  assert.ok(performance.now() - start < 2_000)
})

test('neither an alarm nor a changed occurrence is taken for the series', () => {
  // The changed occurrence comes first and the alarm has a UID and description of its own, so
  // taking the first event or the last UID would give wrong values.
  const event = eventOf(`UID:moved\nRECURRENCE-ID:20260822T140000Z\nEND:VEVENT
BEGIN:VEVENT\nUID:series\nDESCRIPTION:Agen\n da\nATTENDEE;CN="Ann; A: B";rsvp=true:MAILTO:Ann@example.org
BEGIN:VALARM\nUID:alarm\nDESCRIPTION:Reminder\nEND:VALARM`)
  assert.deepEqual([event.uid, event.description, event.recurrenceId], ['series', 'Agenda', undefined])
  // The semicolon and colon in the quoted name must not end the parameter or start the value.
  assert.partialDeepStrictEqual(event.attendees, [{ cn: 'Ann; A: B', email: 'Ann@example.org', rsvp: true }])
})

test('a simple program may fold inside a character, and leave the lines of a description unfolded', () => {
  // The bar marks where the bytes are cut. "Meeting ID" contains a blank, so it is no property
  // name and the line is dropped.
  const text =
    'BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Grö|ße\nDESCRIPTION:Dial in\nMeeting ID: 7\nEND:VEVENT\nEND:VCALENDAR'
  const [before, after] = text.split('|').map(part => Buffer.from(part))
  // The fold falls between the two bytes of "ß", which form a character only if it is removed
  // before decoding.
  const folded = Buffer.concat([before!, after!.subarray(0, 1), Buffer.from('\r\n '), after!.subarray(1)])
  const calendar = parseCalendar(decodeAttachmentText(folded, 'utf-8'))!
  assert.deepEqual(
    calendar.children[0]!.properties.map(({ raw }) => raw),
    ['SUMMARY:Größe', 'DESCRIPTION:Dial in'],
  )
})

test('the texts of an old calendar are read as their program encoded them', () => {
  // Escapes are resolved before the encoded bytes, so "=5Cn" stays a backslash and an "n" instead
  // of becoming a line break.
  const event = eventOf(`DTSTART:20260815T140000Z
SUMMARY;ENCODING=QUOTED-PRINTABLE;CHARSET=UTF-8:Gr=C3=B6=C3=9Fe, M;=
 Co
LOCATION;CHARSET=ISO-8859-1;ENCODING=QUOTED-PRINTABLE:K=F6ln
DESCRIPTION;ENCODING=QUOTED-PRINTABLE:one=0D=0Atwo\\nthree\\, fo
 ur =5Cn`)
  const texts = [event.summary, event.location, event.description].map(unescapeText)
  assert.deepEqual(texts, ['Größe, M; Co', 'Köln', 'one\ntwo\nthree, four \\n'])

  // Decoding would turn "=81" into a byte. A "?id=" not followed by "3D" shows that the value is
  // not really encoded.
  const claimed = eventOf('DESCRIPTION;ENCODING=QUOTED-PRINTABLE:Join\\nhttps://meet.example/?id=8123')
  assert.equal(unescapeText(claimed.description), 'Join\nhttps://meet.example/?id=8123')
})

test('written lines are folded by octets, and no value starts a line', () => {
  // Characters of two and four octets do not fill 75 evenly: the first line ends at 72, since the
  // next character would make 76.
  const value = `${'ä😀'.repeat(40)}\r\nMETHOD:CANCEL`
  const text = writeLines(['BEGIN:VCALENDAR', `X-A:${value}`, 'END:VCALENDAR'])
  // A line cut inside a surrogate pair would not be well formed.
  assert.ok(text.split('\r\n').every(line => Buffer.byteLength(line) <= 75 && line.isWellFormed()))
  assert.deepEqual(
    parseCalendar(text)!.properties.map(property => property.value),
    [value.replace('\r\n', ' ')],
  )
})

test('the changed occurrence of a series is no event of its own', () => {
  const event = (uid: string, more = '') => `BEGIN:VEVENT\r\nUID:${uid}\r\n${more}END:VEVENT\r\n`
  const count = (...events: string[]) =>
    countEvents(parseICS(`BEGIN:VCALENDAR\r\n${events.join('')}END:VCALENDAR\r\n`)!)
  // Both share a UID, and the second only changes one date of the first.
  assert.equal(count(event('a'), event('a', 'RECURRENCE-ID:20260301T090000Z\r\n')), 1)
  assert.equal(count(event('out'), event('back')), 2)
})

/**
 * Invitations in the forms that other programs give them: a weekly meeting across a change of the clocks, of which one
 * date is moved and another cancelled.
 */

interface ProgramInvitation {
  /**
   * Just a label, which need not be a program's bare name: the whole-day form of Google is an
   * entry of its own.
   */
  program: string
  /** The properties of the calendar and its time zones. */
  calendar: string
  /**
   * Property lines of the repeating event alone, without BEGIN and END, UID or summary, so these
   * have to come from elsewhere. The order of the lines belongs to the form: Exchange puts RRULE
   * before DTSTART. So does the way the series ends: Apple counts dates, Google gives a UTC
   * instant, Thunderbird a bare date and Zoom a local time.
   */
  series: string
  /**
   * RECURRENCE-ID names the date as the series had it, DTSTART the new time. Exchange names
   * midnight of 30 October for a meeting at 16:00, so a search for the exact start would miss it
   * and the day has to decide.
   */
  moved: string
  /**
   * Just the Exchange form says STATUS:CANCELLED; in the others nothing within these lines tells a
   * cancellation from a move. The date may be in UTC, as in 20260924T200000Z for 08:00 on 25
   * September in Auckland, or a bare day: Outlook names 2 October, the local day, though that date
   * starts at 23:00 UTC on 1 October.
   */
  cancelled: string
  /** When the dates of the series begin, and when those that are left after the two changes do. */
  starts: string[]
  /**
   * In UTC, month and day first, with no time for whole days. The list is starts without the
   * cancelled date and with the moved one at its new time: Google loses 10-30 13:00, and 11-06
   * 14:00 becomes 11-06 16:00, since 11:00 in New York is then 16:00 UTC.
   */
  startsAfterwards: string[]
}

/**
 * The ATTENDEE line is folded: the break falls in the middle of a parameter and the leading space
 * marks the continuation, so that space must stay. {guest} lacks the dollar sign of a template
 * expression; it remains in the text and has to be replaced by an address before use.
 */
const PEOPLE = `ORGANIZER;CN=Bob:MAILTO:bob@example.org
ATTENDEE;CUTYPE=INDIVIDUAL;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=
 TRUE;CN=alice@example.org;X-NUM-GUESTS=0:mailto:{guest}`

/**
 * Takes the daylight rule before the standard one, but the winter offset before the summer one.
 * Each switch names the offset it leaves and the one it brings, so for New York the standard part
 * goes from -0400 to -0500. South of the equator winter still means the standard offset: +1000 for
 * Sydney, with +1100 in summer.
 */
function zone(id: string, daylight: string, standard: string, [winter, summer]: [string, string]): string {
  return `BEGIN:VTIMEZONE
TZID:${id}
BEGIN:STANDARD
${standard}
TZOFFSETFROM:${summer}
TZOFFSETTO:${winter}
END:STANDARD
BEGIN:DAYLIGHT
${daylight}
TZOFFSETFROM:${winter}
TZOFFSETTO:${summer}
END:DAYLIGHT
END:VTIMEZONE`
}

/**
 * Each timed series keeps its local hour across the change, so its UTC hour shifts: 16:00 in the
 * Exchange zone is 14:00 UTC up to 23 October and 15:00 from 30 October on. One entry uses the
 * Windows name Eastern Standard Time with no definition at all, yet expects 13:00 UTC for 09:00 in
 * October, which is daylight time. The commas in Outlook's zone name are escaped in the definition
 * but stand bare within quotes in the dates, and both mean the same zone.
 */
export const PROGRAM_INVITATIONS: ProgramInvitation[] = [
  {
    program: 'Google',
    calendar: `PRODID:-//Google Inc//Google Calendar 70.9054//EN
VERSION:2.0
CALSCALE:GREGORIAN
${zone(
  'America/New_York',
  'TZNAME:EDT\nDTSTART:19700308T020000\nRRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=2SU',
  'TZNAME:EST\nDTSTART:19701101T020000\nRRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=1SU',
  ['-0500', '-0400'],
)}`,
    series: `DTSTART;TZID=America/New_York:20261023T090000
DTEND;TZID=America/New_York:20261023T093000
RRULE:FREQ=WEEKLY;WKST=MO;UNTIL=20261121T045959Z;BYDAY=FR
EXDATE;TZID=America/New_York:20261120T090000
${PEOPLE}`,
    moved: `DTSTART;TZID=America/New_York:20261106T110000
DTEND;TZID=America/New_York:20261106T113000
RECURRENCE-ID;TZID=America/New_York:20261106T090000
${PEOPLE}`,
    cancelled: `DTSTART:20261030T130000Z
DTEND:20261030T133000Z
RECURRENCE-ID:20261030T130000Z
${PEOPLE}`,
    starts: ['10-23 13:00', '10-30 13:00', '11-06 14:00', '11-13 14:00'],
    startsAfterwards: ['10-23 13:00', '11-06 16:00', '11-13 14:00'],
  },
  {
    program: 'Google, whole days',
    calendar: 'PRODID:-//Google Inc//Google Calendar 70.9054//EN\nVERSION:2.0',
    series: `DTSTART;VALUE=DATE:20261023
DTEND;VALUE=DATE:20261024
RRULE:FREQ=WEEKLY;UNTIL=20261113
EXDATE;VALUE=DATE:20261113
${PEOPLE}`,
    moved: `DTSTART;VALUE=DATE:20261107
DTEND;VALUE=DATE:20261108
RECURRENCE-ID;VALUE=DATE:20261106
${PEOPLE}`,
    cancelled: `DTSTART;VALUE=DATE:20261030
RECURRENCE-ID;VALUE=DATE:20261030
${PEOPLE}`,
    starts: ['10-23', '10-30', '11-06'],
    startsAfterwards: ['10-23', '11-07'],
  },
  {
    program: 'Exchange',
    calendar: `PRODID:Microsoft Exchange Server 2010
VERSION:2.0
${zone(
  'W. Europe Standard Time',
  'DTSTART:16010101T020000\nRRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=-1SU;BYMONTH=3',
  'DTSTART:16010101T030000\nRRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=-1SU;BYMONTH=10',
  ['+0100', '+0200'],
)}`,
    series: `RRULE:FREQ=WEEKLY;UNTIL=20261106T150000Z;INTERVAL=1;BYDAY=FR;WKST=MO
DTSTART;TZID=W. Europe Standard Time:20261016T160000
DTEND;TZID=W. Europe Standard Time:20261016T170000
X-MICROSOFT-CDO-BUSYSTATUS:TENTATIVE
X-MICROSOFT-CDO-INSTTYPE:1
${PEOPLE}`,
    moved: `RECURRENCE-ID;TZID=W. Europe Standard Time:20261030T000000
DTSTART;TZID=W. Europe Standard Time:20261030T180000
DTEND;TZID=W. Europe Standard Time:20261030T190000
X-MICROSOFT-CDO-INSTTYPE:3
${PEOPLE}`,
    cancelled: `RECURRENCE-ID;TZID=W. Europe Standard Time:20261023T160000
DTSTART;TZID=W. Europe Standard Time:20261023T160000
DTEND;TZID=W. Europe Standard Time:20261023T170000
STATUS:CANCELLED
X-MICROSOFT-CDO-INSTTYPE:3
${PEOPLE}`,
    starts: ['10-16 14:00', '10-23 14:00', '10-30 15:00', '11-06 15:00'],
    startsAfterwards: ['10-16 14:00', '10-30 17:00', '11-06 15:00'],
  },
  {
    program: 'Outlook',
    calendar: `PRODID:-//Microsoft Corporation//Outlook 16.0 MIMEDIR//EN
VERSION:2.0
X-MS-OLK-FORCEINSPECTOROPEN:TRUE
${zone(
  '(UTC+10:00) Canberra\\, Melbourne\\, Sydney',
  'DTSTART:16011004T020000\nRRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=10',
  'DTSTART:16010401T030000\nRRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=4',
  ['+1000', '+1100'],
)}`,
    series: `DTSTART;TZID="(UTC+10:00) Canberra, Melbourne, Sydney":20260925T090000
DTEND;TZID="(UTC+10:00) Canberra, Melbourne, Sydney":20260925T100000
RRULE:FREQ=WEEKLY;UNTIL=20261016T090000;BYDAY=FR
X-ALT-DESC;FMTTYPE=text/html:<html><body>Hello: "you"</body></html>
${PEOPLE}`,
    moved: `DTSTART;TZID="(UTC+10:00) Canberra, Melbourne, Sydney":20261009T130000
DTEND;TZID="(UTC+10:00) Canberra, Melbourne, Sydney":20261009T140000
RECURRENCE-ID;TZID="(UTC+10:00) Canberra, Melbourne, Sydney":20261009T090000
${PEOPLE}`,
    cancelled: `DTSTART;VALUE=DATE:20261002
RECURRENCE-ID;VALUE=DATE:20261002
${PEOPLE}`,
    starts: ['09-24 23:00', '10-01 23:00', '10-08 22:00', '10-15 22:00'],
    startsAfterwards: ['09-24 23:00', '10-09 02:00', '10-15 22:00'],
  },
  {
    program: 'Apple',
    calendar: `CALSCALE:GREGORIAN
PRODID:-//Apple Inc.//macOS 14.5//EN
VERSION:2.0
${zone(
  'Europe/London',
  'RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU\nDTSTART:19810329T010000\nTZNAME:BST',
  'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU\nDTSTART:19961027T020000\nTZNAME:GMT',
  ['+0000', '+0100'],
)}`,
    series: `TRANSP:OPAQUE
DTSTART;TZID=Europe/London:20261016T100000
DURATION:PT1H
X-APPLE-TRAVEL-ADVISORY-BEHAVIOR:AUTOMATIC
RRULE:FREQ=WEEKLY;COUNT=4
${PEOPLE}`,
    moved: `DTSTART;TZID=Europe/London:20261031T100000
DURATION:PT1H
RECURRENCE-ID;TZID=Europe/London:20261030T100000
${PEOPLE}`,
    cancelled: `DTSTART;TZID=Europe/London:20261023T100000
RECURRENCE-ID;TZID=Europe/London:20261023T100000
${PEOPLE}`,
    starts: ['10-16 09:00', '10-23 09:00', '10-30 10:00', '11-06 10:00'],
    startsAfterwards: ['10-16 09:00', '10-31 10:00', '11-06 10:00'],
  },
  {
    program: 'Thunderbird',
    calendar: `PRODID:-//Mozilla.org/NONSGML Mozilla Calendar V1.1//EN
VERSION:2.0
${zone(
  'Pacific/Auckland',
  'TZNAME:NZDT\nDTSTART:19700927T020000\nRRULE:FREQ=YEARLY;BYMONTH=9;BYDAY=-1SU',
  'TZNAME:NZST\nDTSTART:19700405T030000\nRRULE:FREQ=YEARLY;BYMONTH=4;BYDAY=1SU',
  ['+1200', '+1300'],
)}`,
    series: `DTSTART;TZID=Pacific/Auckland:20260918T080000
DTEND;TZID=Pacific/Auckland:20260918T090000
RRULE:FREQ=WEEKLY;UNTIL=20261009
X-MOZ-GENERATION:2
${PEOPLE}`,
    moved: `RECURRENCE-ID;TZID=Pacific/Auckland:20261002T080000
DTSTART;TZID=Pacific/Auckland:20261002T100000
DTEND;TZID=Pacific/Auckland:20261002T110000
DURATION:PT0S
${PEOPLE}`,
    cancelled: `RECURRENCE-ID:20260924T200000Z
DTSTART:20260924T200000Z
${PEOPLE}`,
    starts: ['09-17 20:00', '09-24 20:00', '10-01 19:00', '10-08 19:00'],
    startsAfterwards: ['09-17 20:00', '10-01 21:00', '10-08 19:00'],
  },
  {
    program: 'Zoom',
    calendar: `PRODID:-//zoom.us//iCalendar Event//EN
VERSION:2.0
CALSCALE:GREGORIAN
${zone(
  'America/Los_Angeles',
  'TZNAME:PDT\nDTSTART:19700308T020000\nRRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=2SU',
  'TZNAME:PST\nDTSTART:19701101T020000\nRRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=1SU',
  ['-0800', '-0700'],
)}`,
    series: `DTSTART;TZID=America/Los_Angeles:20261023T090000
DTEND;TZID=America/Los_Angeles:20261023T100000
RRULE:FREQ=WEEKLY;WKST=SU;UNTIL=20261113T235959;INTERVAL=1;BYDAY=FR
TZID:America/Los_Angeles`,
    moved: `DTSTART;TZID=America/Los_Angeles:20261106T120000
DTEND;TZID=America/Los_Angeles:20261106T130000
RECURRENCE-ID;TZID=America/Los_Angeles:20261106T090000`,
    cancelled: `DTSTART;TZID=America/Los_Angeles:20261030T090000
RECURRENCE-ID;TZID=America/Los_Angeles:20261030T090000`,
    starts: ['10-23 16:00', '10-30 16:00', '11-06 17:00', '11-13 17:00'],
    startsAfterwards: ['10-23 16:00', '11-06 20:00', '11-13 17:00'],
  },
  {
    program: 'A booking service that defines no zone',
    calendar: 'PRODID:-//Bookings//EN\nVERSION:2.0',
    series: `DTSTART;TZID=Eastern Standard Time:20261023T090000
DTEND;TZID=Eastern Standard Time:20261023T100000
RRULE:FREQ=WEEKLY;COUNT=4
${PEOPLE}`,
    moved: `DTSTART;TZID=Eastern Standard Time:20261106T120000
DTEND;TZID=Eastern Standard Time:20261106T130000
RECURRENCE-ID;TZID=Eastern Standard Time:20261106T090000
${PEOPLE}`,
    cancelled: `DTSTART;TZID=Eastern Standard Time:20261030T090000
RECURRENCE-ID;TZID=Eastern Standard Time:20261030T090000
${PEOPLE}`,
    starts: ['10-23 13:00', '10-30 13:00', '11-06 14:00', '11-13 14:00'],
    startsAfterwards: ['10-23 13:00', '11-06 17:00', '11-13 14:00'],
  },
]

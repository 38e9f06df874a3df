/*
 * Writes calendar invitations, wraps them in mails and reads entries back from a CalDAV server. An
 * invitation's text becomes the calendar part of a mail; an entry is looked up under the file name
 * that its UID gives.
 */
import { testMail } from './syncedAccount.ts'

interface Invitation {
  uid: string
  attendee: string
  method?: string
  /**
   * Of two invitations with the same UID, the higher number is the later revision.
   */
  sequence?: number
  summary?: string
  /** Lines in place of the series' own times. */
  times?: string[]
}

/**
 * Six Fridays up to 18 September, all in summer time, so each starts at 14:00 UTC.
 */
const SERIES = [
  'DTSTART;TZID=Europe/Berlin:20260814T160000',
  'DTEND;TZID=Europe/Berlin:20260814T170000',
  'RRULE:FREQ=WEEKLY;BYDAY=FR;COUNT=6',
]

/** From Bob: weekly at 16:00 in Berlin, from 14 August 2026. */
export function invitationText({
  uid,
  attendee,
  method = 'REQUEST',
  sequence = 0,
  summary = 'Planning',
  times = SERIES,
}: Invitation): string {
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Test//EN',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    `UID:${uid}`,
    'DTSTAMP:20260101T000000Z',
    `SEQUENCE:${sequence}`,
    `SUMMARY:${summary}`,
    'LOCATION:Room 4',
    ...times,
    'ORGANIZER;CN="Bob":mailto:bob@example.org',
    `ATTENDEE;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:${attendee}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\r\n')
}

export function invitationMail(subject: string, ics: string, headers: Record<string, string> = {}): string {
  // Headers from the caller replace the defaults; another Content-Type must keep the boundary b,
  // which the body uses.
  return testMail({
    subject,
    headers: { 'MIME-Version': '1.0', 'Content-Type': 'multipart/alternative; boundary=b', ...headers },
    body: `--b\r\nContent-Type: text/plain\r\n\r\nPlease come.\r\n--b\r\nContent-Type: text/calendar; charset=utf-8\r\n\r\n${ics}\r\n--b--`,
  })
}

/** Makes Alice a calendar named Work on the server; returns how to read an entry, which is empty when there is none. */
export async function makeCalendar(serverUrl: string): Promise<(uid: string) => Promise<string>> {
  const headers = { Authorization: `Basic ${btoa('alice:calendar-secret')}` }
  const body = `<c:mkcalendar xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"><d:set><d:prop><d:displayname>Work</d:displayname></d:prop></d:set></c:mkcalendar>`
  // The server's address has to end in a slash, as the path is simply appended.
  await fetch(`${serverUrl}alice/work/`, { method: 'MKCALENDAR', headers, body })
  return async uid => {
    const answer = await fetch(`${serverUrl}alice/work/${uid}.ics`, { headers })
    // Long iCalendar lines are folded with a line break and a blank; joined again, they can be
    // searched whole.
    return answer.ok ? (await answer.text()).replace(/\r\n /g, '') : ''
  }
}

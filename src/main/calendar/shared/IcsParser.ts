/*
 * Turns iCalendar text into one flat IcsEvent and counts the events of such a text. parseICS picks
 * the main event, takes most values as they are written, and passes people and times to small
 * helpers. Times remain text with their zone beside them, so whoever needs real dates must convert
 * them.
 */
import { firstMailAddress } from '#main/foundation/addresses/firstMailAddress.ts'
import { childrenNamed, type IcsProperty, mainEventOf, parseShownCalendar, propertyOf } from './icsLines.ts'

export interface IcsPerson {
  cn?: string
  email?: string
  raw: string
}

interface IcsAttendee extends IcsPerson {
  role?: string
  partstat?: string
  rsvp: boolean
}

export interface IcsMoment {
  /** "20260815T140000Z", a local time without the Z, or a day. */
  value: string
  tzid?: string
  dateOnly: boolean
  range?: 'THISANDFUTURE'
}

/** The texts keep their escapes, because an answer repeats them as the organizer wrote them. */
export interface IcsEvent {
  method?: string
  uid?: string
  summary?: string
  description?: string
  location?: string
  status?: string
  sequence?: number
  rrule?: string
  organizer: IcsPerson | null
  attendees: IcsAttendee[]
  dtstart?: IcsMoment
  dtend?: IcsMoment
  recurrenceId?: IcsMoment
  /**
   * The whole calendar text, not just this event: countEvents and other readers parse it again for
   * what the fields leave out.
   */
  raw: string
}

/** Null for a text without an event. Of a series with changed occurrences it reads the series. */
export function parseICS(text: string): IcsEvent | null {
  const calendar = parseShownCalendar(text)
  const event = calendar && mainEventOf(calendar)
  if (!event) return null
  const textOf = (name: string) => propertyOf(event, name)?.value
  const organizer = propertyOf(event, 'ORGANIZER')
  // A missing or unreadable number becomes undefined, while a written "0" stays 0.
  const sequence = Number.parseInt(textOf('SEQUENCE') ?? '', 10)
  // A METHOD inside the event wins over that of the calendar. Method and status are put in
  // capitals, so that comparisons such as with 'REPLY' hold for any spelling.
  return {
    method: (propertyOf(event, 'METHOD') ?? propertyOf(calendar, 'METHOD'))?.value.toUpperCase(),
    uid: textOf('UID'),
    summary: textOf('SUMMARY'),
    description: textOf('DESCRIPTION'),
    location: textOf('LOCATION'),
    status: textOf('STATUS')?.toUpperCase(),
    sequence: Number.isNaN(sequence) ? undefined : sequence,
    rrule: textOf('RRULE'),
    organizer: organizer ? personOf(organizer) : null,
    attendees: event.properties.filter(({ name }) => name === 'ATTENDEE').map(attendeeOf),
    dtstart: momentOf(propertyOf(event, 'DTSTART')),
    dtend: momentOf(propertyOf(event, 'DTEND')),
    recurrenceId: momentOf(propertyOf(event, 'RECURRENCE-ID')),
    raw: text,
  }
}

/** A changed occurrence belongs to its series. */
export function countEvents({ raw }: IcsEvent): number {
  // Cannot be null for an event from parseICS, which has parsed the same text before.
  const events = childrenNamed(parseShownCalendar(raw)!, 'VEVENT')
  // An event without a UID stands for itself. Three events, two of them sharing a UID and one
  // without, count as 2.
  return new Set(events.map(event => propertyOf(event, 'UID')?.value ?? event)).size
}

function personOf({ params, value, raw }: IcsProperty): IcsPerson {
  // Reads up to a ";" or ">" after "mailto:" in any case; without that prefix, the first address
  // found in the value counts.
  const email = /mailto:([^;>]+)/i.exec(value)?.[1]?.trim() ?? firstMailAddress(value) ?? undefined
  return { cn: params.CN, email, raw }
}

function attendeeOf(property: IcsProperty): IcsAttendee {
  const { ROLE, PARTSTAT, RSVP } = property.params
  // PARTSTAT stays undefined when absent, but a missing RSVP reads as false.
  return {
    ...personOf(property),
    role: ROLE,
    partstat: PARTSTAT?.toUpperCase(),
    rsvp: RSVP?.toUpperCase() === 'TRUE',
  }
}

function momentOf(property: IcsProperty | undefined): IcsMoment | undefined {
  if (!property) return undefined
  const { TZID, VALUE, RANGE } = property.params
  // The VALUE parameter alone decides on dateOnly: "DTSTART;VALUE=DATE:20260815" gives true. A
  // RANGE other than THISANDFUTURE is left out.
  return {
    value: property.value,
    tzid: TZID,
    dateOnly: VALUE?.toUpperCase() === 'DATE',
    ...(RANGE?.toUpperCase() === 'THISANDFUTURE' && { range: 'THISANDFUTURE' }),
  }
}

import type { IcsEvent, IcsMoment } from '../shared/IcsParser.ts'
import { escapeParamText, utcStamp, writeLines } from '../shared/icsLines.ts'
import type { InvitationResponse } from '../shared/invitationKinds.ts'

type Answered = Pick<
  IcsEvent,
  'uid' | 'summary' | 'sequence' | 'dtstart' | 'dtend' | 'recurrenceId' | 'organizer'
>

/** The iTIP REPLY (RFC 5546). It names no other attendee, and nothing else of the invitation. */
export function buildIcsReply(
  { uid, summary, sequence, dtstart, dtend, recurrenceId, organizer }: Answered,
  attendee: { attendeeEmail: string; attendeeCn: string },
  response: InvitationResponse,
): string {
  const organizerName = organizer?.cn ? `;CN=${escapeParamText(organizer.cn)}` : ''
  const lines = [
    'BEGIN:VCALENDAR',
    'PRODID:-//Pendravell//Calendar Reply//EN',
    'VERSION:2.0',
    'METHOD:REPLY',
    'BEGIN:VEVENT',
    uid?.trim() && `UID:${uid.trim()}`,
    `DTSTAMP:${utcStamp(Date.now())}`,
    `SEQUENCE:${Number.isFinite(sequence) ? sequence : 0}`,
    momentLine('RECURRENCE-ID', recurrenceId),
    momentLine('DTSTART', dtstart),
    momentLine('DTEND', dtend),
    summary && `SUMMARY:${summary}`,
    organizer?.email && `ORGANIZER${organizerName}:mailto:${organizer.email.trim()}`,
    `ATTENDEE;CN=${escapeParamText(attendee.attendeeCn)};PARTSTAT=${response};RSVP=FALSE:mailto:${attendee.attendeeEmail}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ]
  return writeLines(lines.filter((line): line is string => Boolean(line)))
}

function momentLine(name: string, moment: IcsMoment | undefined): string | undefined {
  const value = moment?.value.trim()
  if (!moment || !value) return undefined
  const zone = moment.tzid?.replaceAll('"', '').trim()
  const parts = [name]
  if (moment.dateOnly) parts.push('VALUE=DATE')
  else if (zone && !/Z$/i.test(value)) parts.push(`TZID=${/[:;,]/.test(zone) ? `"${zone}"` : zone}`)
  if (name === 'RECURRENCE-ID' && moment.range === 'THISANDFUTURE') parts.push('RANGE=THISANDFUTURE')
  return `${parts.join(';')}:${value}`
}

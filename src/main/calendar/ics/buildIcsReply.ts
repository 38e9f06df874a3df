/*
 * Writes the answer to an invitation as calendar text. The lines come from the event's parsed
 * fields and are parsed again into a tree, because the zones that the times refer to are taken as
 * whole components from the raw invitation. They go in before the tree is tidied and its zone
 * names simplified, so that both passes see the zones together with the times that use them.
 */
import { definedZone } from '../shared/eventTimes.ts'
import type { IcsEvent, IcsMoment } from '../shared/IcsParser.ts'
import {
  escapeParamText,
  type IcsComponent,
  parseCalendar,
  parseShownCalendar,
  utcStamp,
  writeCalendar,
  writeLines,
} from '../shared/icsLines.ts'
import type { InvitationResponse } from '../shared/invitationKinds.ts'
import { tidyCalendar } from './tidyCalendar.ts'
import { simplifyZoneNames } from './zoneNames.ts'

type Answered = Pick<
  IcsEvent,
  'uid' | 'summary' | 'sequence' | 'dtstart' | 'dtend' | 'recurrenceId' | 'organizer' | 'raw'
>

/** The iTIP REPLY (RFC 5546). It names no other attendee, and nothing else of the invitation but the zones of its times. */
export function buildIcsReply(
  { uid, summary, sequence, dtstart, dtend, recurrenceId, organizer, raw }: Answered,
  attendee: { attendeeEmail: string; attendeeCn: string },
  response: InvitationResponse,
): string {
  const organizerName = organizer?.cn ? `;CN=${escapeParamText(organizer.cn)}` : ''
  // An entry that is empty or undefined is filtered out below, so a missing UID, title or time
  // leaves no blank line.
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
  const reply = parseCalendar(writeLines(lines.filter((line): line is string => Boolean(line))))!
  reply.children.unshift(...zonesOf([recurrenceId, dtstart, dtend], raw))
  tidyCalendar(reply)
  simplifyZoneNames(reply)
  return writeCalendar(reply)
}

/** A name such as "Customized Time Zone" says nothing without them, and some programs refuse a text that lacks them. */
function zonesOf(moments: (IcsMoment | undefined)[], invitation: string): IcsComponent[] {
  const calendar = parseShownCalendar(invitation)
  // A start and an end in one zone bring it in once.
  const names = new Set(moments.map(moment => moment && zoneNameOf(moment)))
  const zones = [...names].flatMap(name => (name && calendar && definedZone(calendar, name)) || [])
  // The passes over the reply change its tree in place; copies keep that away from the
  // invitation's tree.
  return structuredClone(zones)
}

/**
 * A whole day and a time in UTC need no zone, even where a TZID is given. Quotes are dropped for
 * the lookup, and momentLine sets them again where needed.
 */
function zoneNameOf({ value, tzid, dateOnly }: IcsMoment): string | undefined {
  return dateOnly || /Z\s*$/i.test(value) ? undefined : tzid?.replaceAll('"', '').trim()
}

function momentLine(name: string, moment: IcsMoment | undefined): string | undefined {
  const value = moment?.value.trim()
  if (!moment || !value) return undefined
  const zone = zoneNameOf(moment)
  const parts = [name]
  // A zone such as "UTC+01:00" needs quotes, or its colon would end the parameters and begin the
  // value.
  if (moment.dateOnly) parts.push('VALUE=DATE')
  else if (zone) parts.push(`TZID=${/[:;,]/.test(zone) ? `"${zone}"` : zone}`)
  if (name === 'RECURRENCE-ID' && moment.range === 'THISANDFUTURE') parts.push('RANGE=THISANDFUTURE')
  return `${parts.join(';')}:${value}`
}

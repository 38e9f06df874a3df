import { createHash } from 'node:crypto'
import { readSetting } from '#main/foundation/settings.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { calendarSettings } from '../settings.ts'
import { durationOf } from '../shared/eventTimes.ts'
import {
  addressIn,
  childrenNamed,
  type IcsComponent,
  icsProperty,
  mailtoAddress,
  parseCalendar,
  propertyOf,
  removeProperty,
  withParameter,
  writeCalendar,
} from '../shared/icsLines.ts'
import { CALENDAR_EVENT_METHODS } from '../shared/invitationKinds.ts'
import { ORIGIN_SENDER_PROPERTY } from './CalDAVEventAuthority.ts'
import { holdsOnlySingleDates, nameDatesLikeSeries, withDatesCancelled } from './singleDates.ts'
import { tidyCalendar } from './tidyCalendar.ts'
import { simplifyZoneNames } from './zoneNames.ts'

/** They change from one sending of an invitation to the next. */
const CHANGING_PROPERTIES = ['DTSTAMP', 'LAST-MODIFIED', 'CREATED', 'SEQUENCE', 'ATTENDEE']

/** In minutes. */
const DAY = 1440
const MORNING = 9 * 60

interface PreparedInvitation {
  uid: string
  uidSynthesised: boolean
  method: string
  intent: 'put' | 'delete' | 'ignore'
  ics: string
}

export const hexDigest = (text: string, digits: number): string =>
  createHash('sha256').update(text).digest('hex').slice(0, digits)

/** One UID always names the same resource, and none can lead out of the calendar. */
export function calDAVResourceName(uid: string): string {
  return /^[A-Za-z0-9][A-Za-z0-9._@-]{0,199}$/.test(uid) ? `${uid}.ics` : `zv-${hexDigest(uid, 40)}.ics`
}

/** Makes of an invitation what a calendar stores: without its method, with a UID, the user's answer and the reminders. */
export function prepareInvitationForCalDAV(
  raw: string,
  answer: { attendeeEmail?: string; partstat?: string } = {},
): PreparedInvitation | { reason: 'not-icalendar' | 'no-vevent' | 'multiple-uids' } {
  const calendar = parseCalendar(raw)
  if (!calendar) return { reason: 'not-icalendar' }
  const method = propertyOf(calendar, 'METHOD')?.value.trim().toUpperCase() ?? ''
  removeProperty(calendar, 'METHOD')
  removeProperty(calendar, ORIGIN_SENDER_PROPERTY)
  tidyCalendar(calendar)
  simplifyZoneNames(calendar)

  const events = childrenNamed(calendar, 'VEVENT')
  if (!events[0]) return { reason: 'no-vevent' }
  const uidLines = events.flatMap(({ properties }) => properties.filter(({ name }) => name === 'UID'))
  const [given, other] = new Set(uidLines.map(({ value }) => value.trim()).filter(Boolean))
  if (other) return { reason: 'multiple-uids' }
  const uid = given ?? synthesiseUid(events[0])

  const attendee = mailtoAddress(answer.attendeeEmail)
  const own = attendee ? getAllOwnAddresses() : new Set<string>()
  for (const event of events) {
    const rest = event.properties
      .filter(({ name }) => name !== 'UID')
      .map(property => {
        const address = property.name === 'ATTENDEE' ? addressIn(property) : ''
        if (!address || (address !== attendee && !own.has(address))) return property
        // What the organizer has heard from the user's other addresses may be out of date.
        const partstat = address === attendee ? answer.partstat : 'NEEDS-ACTION'
        return partstat ? withParameter(property, 'PARTSTAT', partstat) : property
      })
    event.properties = [icsProperty('UID', uid), ...rest]
    event.children = event.children.filter(child => !reachesOut(child))
    addReminders(event)
  }
  nameDatesLikeSeries(calendar)
  return {
    uid,
    uidSynthesised: !given,
    method,
    intent: method === 'CANCEL' ? 'delete' : CALENDAR_EVENT_METHODS.includes(method) ? 'put' : 'ignore',
    ics: writeCalendar(calendar),
  }
}

/** What happens to the stored entry. Where single dates go, the series stays. */
export function changeOfEntry(
  { ics }: PreparedInvitation,
  action: 'put' | 'delete',
): { ics: string; action: 'put' | 'delete' } {
  return action === 'delete' && holdsOnlySingleDates(ics)
    ? { ics: withDatesCancelled(ics), action: 'put' }
    : { ics, action }
}

function synthesiseUid({ properties }: IcsComponent): string {
  const lasting = properties.filter(({ name }) => !CHANGING_PROPERTIES.includes(name))
  return `zv-${hexDigest(lasting.map(({ raw }) => raw).join('\n'), 40)}@pendravell`
}

/** A stranger's reminder may make the calendar's server write to others, or a program fetch its sound. */
const reachesOut = (reminder: IcsComponent) =>
  Boolean(propertyOf(reminder, 'ATTENDEE') ?? propertyOf(reminder, 'ATTACH'))

function addReminders(event: IcsComponent): void {
  // Or the calendar would add a reminder of its own, also where the user wants none.
  event.properties.push(icsProperty('X-APPLE-DEFAULT-ALARM', 'FALSE'))
  const chosen = calendarSettings.reminders
    .filter(({ enabled }) => readSetting(enabled))
    .map(({ minutes }) => (readSetting(minutes) >= 0 ? Math.round(readSetting(minutes)) : minutes.byDefault))
  const isWholeDay = !/T/i.test(propertyOf(event, 'DTSTART')?.value ?? 'T')
  const wanted = new Set(isWholeDay ? chosen.map(morningBefore) : chosen)
  const others = event.children.filter(child => child.name !== 'VALARM' || !wanted.has(minutesBefore(child)))
  const reminders = [...wanted].map(minutes => {
    const properties = [
      icsProperty('ACTION', 'DISPLAY'),
      icsProperty('DESCRIPTION', 'Reminder'),
      icsProperty('TRIGGER', `-PT${minutes}M`),
    ]
    return { name: 'VALARM', properties, children: [] }
  })
  event.children = [...others, ...reminders]
}

/** A whole day begins at midnight: its reminder comes at nine, on as many days before as were chosen, at least one. */
const morningBefore = (minutes: number) => Math.max(1, Math.round(minutes / DAY)) * DAY - MORNING

function minutesBefore(reminder: IcsComponent): number {
  const trigger = propertyOf(reminder, 'TRIGGER')?.value.trim() ?? ''
  const minutes = durationOf(trigger.replace(/^-/, '')) / 60_000
  return trigger.startsWith('-') ? minutes : -minutes
}

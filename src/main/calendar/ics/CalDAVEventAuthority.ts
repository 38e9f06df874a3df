import { plainAddress } from '#main/foundation/addresses/calendarMailSender.ts'
import {
  addressIn,
  childrenNamed,
  icsProperty,
  mailtoAddress,
  mainEventOf,
  parseCalendar,
  propertyOf,
  removeProperty,
  writeCalendar,
} from '../shared/icsLines.ts'

/**
 * An entry is found by its UID alone, which anybody who was invited knows. Only its organizer, the
 * organizer's delegate and the sender that it first came from may change or remove it.
 */

/** Written into every entry that we store: the sender of the mail that it came from. */
export const ORIGIN_SENDER_PROPERTY = 'X-PENDRAVELL-SENDER'

interface EventFacts {
  organizer: string | null
  sentBy: string | null
  originSender: string | null
  sequence: number
  /** When the text was written, such as 20260302T090503Z. */
  stamp: string
  isSingleDate: boolean
}

export interface JudgedChange {
  action: 'put' | 'delete'
  incoming: EventFacts | null
  sender: string | null
  /** The user agreed to replace an entry of somebody else. */
  confirmed: boolean
  /** The user declined the event or took it out, which removes the entry even when it is newer. */
  ownDecision: boolean
  addOnly: boolean
}

export function calendarEventFacts(ics: string | null): EventFacts | null {
  const calendar = parseCalendar(ics ?? '')
  const event = calendar && mainEventOf(calendar)
  if (!event) return null
  const organizer = propertyOf(event, 'ORGANIZER')
  return {
    organizer: (organizer && addressIn(organizer)) || null,
    sentBy: mailtoAddress(organizer?.params['SENT-BY']) || null,
    originSender: plainAddress(propertyOf(event, ORIGIN_SENDER_PROPERTY)?.value),
    sequence: Math.max(Number.parseInt(propertyOf(event, 'SEQUENCE')?.value ?? '', 10) || 0, 0),
    stamp: propertyOf(event, 'DTSTAMP')?.value.trim() ?? '',
    isSingleDate: propertyOf(event, 'RECURRENCE-ID') !== undefined,
  }
}

/** `stored` is null when the calendar has no such entry; its facts are null when it cannot be read. */
export function judgeCalendarChange(
  stored: { facts: EventFacts | null } | null,
  { action, incoming, sender, confirmed, ownDecision, addOnly }: JudgedChange,
): 'write' | 'nothing' | 'refuse' {
  if (!stored) return action === 'put' ? 'write' : 'nothing'
  if (addOnly) return 'nothing'
  if (confirmed) return 'write'
  const { facts } = stored
  if (!facts || !incoming || !sender || facts.organizer !== incoming.organizer) return 'refuse'
  if (![facts.organizer, facts.sentBy, facts.originSender].includes(sender)) return 'refuse'
  return !ownDecision && isOlder(incoming, facts) ? 'nothing' : 'write'
}

/** Some programs count the changes of each date by itself, so that one of them may be newer than its series all the same. */
function isOlder(incoming: EventFacts, stored: EventFacts): boolean {
  const hasOwnCount = incoming.isSingleDate && !stored.isSingleDate && incoming.stamp >= stored.stamp
  return incoming.sequence < stored.sequence && !hasOwnCount
}

/** An entry keeps the sender that it first came from, until the user confirms a replacement. */
export function withOriginSender(ics: string, stored: EventFacts | null, change: JudgedChange): string {
  const calendar = parseCalendar(ics)
  if (!calendar) return ics
  const sender = (!change.confirmed && stored?.originSender) || change.sender
  removeProperty(calendar, ORIGIN_SENDER_PROPERTY)
  for (const event of childrenNamed(calendar, 'VEVENT')) {
    if (sender) event.properties.push(icsProperty(ORIGIN_SENDER_PROPERTY, sender))
  }
  return writeCalendar(calendar)
}

import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { calendarEventFacts } from '../ics/CalDAVEventAuthority.ts'
import { cancelsOnlyDates, datesByKey, seriesOf } from '../ics/singleDates.ts'
import {
  childrenNamed,
  type IcsComponent,
  type IcsProperty,
  mailtoAddress,
  parseCalendar,
  removeProperty,
  withParameter,
  writeCalendar,
} from '../shared/icsLines.ts'
import { isInvitationResponse } from '../shared/invitationKinds.ts'
import type { CalendarChange } from './pendingWrites.ts'

/**
 * Several of the user's addresses may be invited to one event, such as those of two people who share a calendar. An
 * answer under one of them changes none of the others', and leaves an event in place that another one wants.
 */

/** The lines of the user's addresses that have answered, by these. */
function answersIn(event: IcsComponent, own: Set<string>): Map<string, IcsProperty> {
  const answers = event.properties.filter(
    ({ name, params }) => name === 'ATTENDEE' && isInvitationResponse(params.PARTSTAT?.toUpperCase()),
  )
  const byAddress = answers.map(property => [mailtoAddress(property.value), property] as const)
  return new Map(byAddress.filter(([address]) => own.has(address)))
}

const answerFor = ({ name, value }: IcsProperty, answers: Map<string, IcsProperty>) =>
  name === 'ATTENDEE' ? answers.get(mailtoAddress(value)) : undefined

const isWanted = (calendar: IcsComponent, own: Set<string>) =>
  childrenNamed(calendar, 'VEVENT').some(event =>
    [...answersIn(event, own).values()].some(({ params }) => params.PARTSTAT?.toUpperCase() !== 'DECLINED'),
  )

/** Each event of a text beside what the other text says of the same date, or else of the series. */
function besideEach(text: IcsComponent, other: IcsComponent): [IcsComponent, IcsComponent][] {
  const [series, otherSeries] = [seriesOf(text), seriesOf(other)]
  const withSeries = series ? text : other
  const otherDates = datesByKey(other, withSeries)
  const dates = [...datesByKey(text, withSeries)].map(
    ([key, date]) => [date, otherDates.get(key) ?? otherSeries] as const,
  )
  return [[series, otherSeries] as const, ...dates].flatMap(([event, beside]) =>
    event && beside ? [[event, beside]] : [],
  )
}

/** The change with the answers that the calendar, or what waits for it, knows from the other addresses. */
export function withOtherAnswers<Change extends CalendarChange>(change: Change, known: string): Change {
  const [calendar, earlier] = [parseCalendar(change.ics), parseCalendar(known)]
  if (!calendar || !earlier || change.source === 'rule') return change
  const own = getAllOwnAddresses()
  for (const [event, before] of besideEach(calendar, earlier)) {
    const answered = answersIn(event, own)
    const others = new Map([...answersIn(before, own)].filter(([address]) => !answered.has(address)))
    event.properties = [
      ...event.properties.filter(property => !answerFor(property, others)),
      ...others.values(),
    ]
  }
  // A date that only one has declined takes place.
  if (change.source === 'invitation-reply' && cancelsOnlyDates(change.ics) && isWanted(calendar, own))
    removeProperty(calendar, 'STATUS')
  return { ...change, ics: writeCalendar(calendar) }
}

/** The text with the answer in it, and nothing else of the mail's. */
function withAnswer(known: string, ics: string, own: Set<string>): IcsComponent | null {
  const [calendar, answer] = [parseCalendar(known), parseCalendar(ics)]
  if (!calendar || !answer) return null
  for (const [event, answered] of besideEach(calendar, answer)) {
    const answers = answersIn(answered, own)
    event.properties = event.properties.map(property => {
      const partstat = answerFor(property, answers)?.params.PARTSTAT
      return partstat ? withParameter(property, 'PARTSTAT', partstat) : property
    })
  }
  return calendar
}

/** What is left of an event that one declines and another address wants; null for any other change. */
export function declinedByOne({ action, source, ics }: CalendarChange, known: string): string | null {
  if (action !== 'delete' || source !== 'invitation-reply') return null
  const own = getAllOwnAddresses()
  const text = withAnswer(known, ics, own)
  return text && isWanted(text, own) ? writeCalendar(text) : null
}

/** The text of an entry that takes nothing but the answer from a mail; null for one that the change replaces or deletes. */
export function entryLeftInPlace(change: CalendarChange, entry: string): string | null {
  const own = getAllOwnAddresses()
  const [stored, incoming] = [calendarEventFacts(entry), calendarEventFacts(change.ics)]
  if (!stored?.organizer || !incoming || !own.has(stored.organizer)) return declinedByOne(change, entry)
  // One of the user's addresses organizes the event, and here it does so unless a mail has brought the entry.
  const isOriginal = !stored.originSender && incoming.sequence <= stored.sequence
  if (change.source === 'rule') return isOriginal ? entry : null
  const text = isOriginal || change.action === 'delete' ? withAnswer(entry, change.ics, own) : null
  return text && writeCalendar(text)
}

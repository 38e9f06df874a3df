import { withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import { gmailLoginKey } from '#main/localCopy/accounts/GmailAccount.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { calendarEventFacts } from '../ics/CalDAVEventAuthority.ts'
import {
  besideEach,
  cancelsOnlyDates,
  dateOfSeries,
  isCancelled,
  isSingleDate,
  sequenceOf,
} from '../ics/singleDates.ts'
import {
  addressIn,
  childrenNamed,
  type IcsComponent,
  type IcsProperty,
  mainEventOf,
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

const isGuest = ({ name }: IcsProperty) => name === 'ATTENDEE'
const guestsOf = ({ properties }: IcsComponent) => properties.filter(isGuest)
const partstatOf = ({ params }: IcsProperty) => params.PARTSTAT?.toUpperCase()

/** The same for all spellings of a Gmail address: who invites may write another one than the user. */
const addressOf = (guest: IcsProperty) => gmailLoginKey(addressIn(guest))
const ownAddresses = () => new Set([...getAllOwnAddresses()].map(gmailLoginKey))

const isOwn = (address: string, own: Set<string>) => own.has(address) || own.has(withoutPlusTag(address))

/** The lines of the user's addresses that have answered, by these. */
function answersIn(event: IcsComponent, own: Set<string>): Map<string, IcsProperty> {
  const answers = guestsOf(event).filter(guest => isInvitationResponse(partstatOf(guest)))
  const byAddress = answers.map(property => [addressOf(property), property] as const)
  return new Map(byAddress.filter(([address]) => isOwn(address, own)))
}

const answerFor = (property: IcsProperty, answers: Map<string, IcsProperty>) =>
  isGuest(property) ? answers.get(addressOf(property)) : undefined

const isWanted = (calendar: IcsComponent, own: Set<string>) =>
  childrenNamed(calendar, 'VEVENT').some(event =>
    [...answersIn(event, own).values()].some(answer => partstatOf(answer) !== 'DECLINED'),
  )

/** A newer version, or a date of a series that was not changed before, waits for an answer of its own. */
const asksAnew = (event: IcsComponent, before: IcsComponent) =>
  sequenceOf(event) > sequenceOf(before) || isSingleDate(event) !== isSingleDate(before)

/**
 * The change with the answers that the calendar, or what waits for it, knows from the other addresses. A rule answers
 * nothing, and may act long after the user: it keeps his answer, too.
 */
export function withOtherAnswers<Change extends CalendarChange>(change: Change, known: string): Change {
  const [calendar, earlier] = [parseCalendar(change.ics), parseCalendar(known)]
  if (!calendar || !earlier) return change
  const own = ownAddresses()
  const isRule = change.source === 'rule'
  for (const [event, before] of besideEach(calendar, earlier)) {
    // A cancellation names the guests with the answers that they had given before.
    const isDeclined =
      !isRule && [...answersIn(event, own).values()].some(answer => partstatOf(answer) === 'DECLINED')
    if (isCancelled(event) && !isDeclined) cancelForNamed(event, before, calendar, earlier, own)
    if (isRule && asksAnew(event, before)) continue
    const answered = isRule ? new Map() : answersIn(event, own)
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

/** A date that a mail cancels for one of the user's addresses takes place for the others, until it is for them, too. */
function cancelForNamed(
  event: IcsComponent,
  before: IcsComponent,
  calendar: IcsComponent,
  earlier: IcsComponent,
  own: Set<string>,
): void {
  if (!isSingleDate(event)) return
  if (isCancelled(before)) {
    const named = [event, before].map(guestsOf)
    const all = named.every(guests => guests.length > 0) ? named.flat() : []
    event.properties = [...event.properties.filter(line => !isGuest(line)), ...all]
    return
  }
  const date = isSingleDate(before) ? before : dateOfSeries(event, calendar, earlier)
  const left = date && withoutNamed({ ...earlier, children: [date] }, event)
  if (left && isStillInvited(left, own)) Object.assign(event, date)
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

/** Takes off the guests that a cancellation names; null for one that names none, as it is for all. */
function withoutNamed(
  calendar: IcsComponent | null,
  cancellation: IcsComponent | null | undefined,
): IcsComponent | null {
  const named = new Set(cancellation && guestsOf(cancellation).map(addressOf))
  if (!calendar || named.size === 0) return null
  for (const event of childrenNamed(calendar, 'VEVENT'))
    event.properties = event.properties.filter(line => !(isGuest(line) && named.has(addressOf(line))))
  return calendar
}

const isStillInvited = (calendar: IcsComponent, own: Set<string>) =>
  childrenNamed(calendar, 'VEVENT').some(event =>
    guestsOf(event).some(guest => isOwn(addressOf(guest), own) && partstatOf(guest) !== 'DECLINED'),
  )

/** What is left of an event that one declines and another wants, or that one is taken off; null for any other change. */
export function leftForOthers({ action, source, ics }: CalendarChange, known: string): string | null {
  if (action !== 'delete') return null
  const own = ownAddresses()
  const cancelled = parseCalendar(ics)
  const [text, isLeft] =
    source === 'invitation-reply'
      ? [withAnswer(known, ics, own), isWanted]
      : [withoutNamed(parseCalendar(known), cancelled && mainEventOf(cancelled)), isStillInvited]
  return text && isLeft(text, own) ? writeCalendar(text) : null
}

/** The text of an entry that takes nothing but the answer from a mail; null for one that the change replaces or deletes. */
export function entryLeftInPlace(change: CalendarChange, entry: string): string | null {
  const own = ownAddresses()
  const [stored, incoming] = [calendarEventFacts(entry), calendarEventFacts(change.ics)]
  if (!stored?.organizer || !incoming || !own.has(gmailLoginKey(stored.organizer)))
    return leftForOthers(change, entry)
  // One of the user's addresses organizes the event, and here it does so unless a mail has brought the entry.
  const isOriginal = !stored.originSender && incoming.sequence <= stored.sequence
  if (change.source === 'rule') return isOriginal ? entry : null
  const text = isOriginal || change.action === 'delete' ? withAnswer(entry, change.ics, own) : null
  return text && writeCalendar(text)
}

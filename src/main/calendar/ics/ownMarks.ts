import { childrenNamed, parseCalendar, propertyOf, writeCalendar } from '../shared/icsLines.ts'
import { ORIGIN_SENDER_PROPERTY } from './CalDAVEventAuthority.ts'
import { besideEach } from './singleDates.ts'

const OWN_PROPERTIES = ['CATEGORIES', 'COLOR']

/**
 * The text with the reminders, categories and colour that the stored entry has: the user may have chosen them in another
 * program, and dismissed reminders would ring again. A date that is changed for the first time has those of its series.
 */
export function withOwnMarks(ics: string, stored: string): string {
  const [calendar, earlier] = [parseCalendar(ics), parseCalendar(stored)]
  if (!calendar || !earlier) return ics
  const isOwn = ({ name }: { name: string }) => OWN_PROPERTIES.includes(name)
  for (const [event, before] of besideEach(calendar, earlier)) {
    event.properties = [
      ...event.properties.filter(property => !isOwn(property)),
      ...before.properties.filter(isOwn),
    ]
    const reminders = childrenNamed(before, 'VALARM')
    // An entry that only another program has written gets its first reminders here.
    if (reminders.length > 0 || propertyOf(before, ORIGIN_SENDER_PROPERTY))
      event.children = [...event.children.filter(({ name }) => name !== 'VALARM'), ...reminders]
  }
  return writeCalendar(calendar)
}

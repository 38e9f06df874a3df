import { momentKey } from '../shared/eventTimes.ts'
import {
  childrenNamed,
  type IcsComponent,
  icsProperty,
  parseCalendar,
  propertyOf,
  removeProperty,
  writeCalendar,
} from '../shared/icsLines.ts'

/**
 * A mail that moves or cancels one date of a series carries that date alone, under the RECURRENCE-ID of the time that it
 * had. In the calendar it belongs into the entry of the series.
 */

const isSingleDate = (event: IcsComponent) => propertyOf(event, 'RECURRENCE-ID') !== undefined
const isCancelled = (event: IcsComponent) =>
  propertyOf(event, 'STATUS')?.value.trim().toUpperCase() === 'CANCELLED'

export function holdsOnlySingleDates(ics: string): boolean {
  const events = childrenNamed(parseCalendar(ics) ?? { name: '', properties: [], children: [] }, 'VEVENT')
  return events.length > 0 && events.every(isSingleDate)
}

/** The dates are left out of their series. */
export function withDatesCancelled(ics: string): string {
  const calendar = parseCalendar(ics)
  if (!calendar) return ics
  removeProperty(calendar, 'STATUS')
  for (const event of childrenNamed(calendar, 'VEVENT'))
    event.properties.push(icsProperty('STATUS', 'CANCELLED'))
  return writeCalendar(calendar)
}

/** `base` is the stored series, or an earlier change of other dates that still waits. */
export function withDatesChanged(base: string, change: string): string {
  const [calendar, changed] = [parseCalendar(base), parseCalendar(change)]
  if (!calendar || !changed) return base
  const series = childrenNamed(calendar, 'VEVENT').find(event => !isSingleDate(event))
  for (const date of childrenNamed(changed, 'VEVENT')) {
    const was = propertyOf(date, 'RECURRENCE-ID')!
    const key = momentKey(was, changed)
    calendar.children = calendar.children.filter(event => {
      const id = event.name === 'VEVENT' ? propertyOf(event, 'RECURRENCE-ID') : undefined
      return !id || momentKey(id, calendar) !== key
    })
    if (series && isCancelled(date)) {
      const exception = was.raw.replace(/^RECURRENCE-ID/i, 'EXDATE')
      series.properties.push({ ...was, name: 'EXDATE', raw: exception })
    } else calendar.children.push(date)
  }
  const zoneOf = (zone: IcsComponent) => propertyOf(zone, 'TZID')?.value
  const known = childrenNamed(calendar, 'VTIMEZONE').map(zoneOf)
  const missing = childrenNamed(changed, 'VTIMEZONE').filter(zone => !known.includes(zoneOf(zone)))
  calendar.children.unshift(...missing)
  return writeCalendar(calendar)
}

import { isKnownZone } from '../shared/eventTimes.ts'
import {
  childrenNamed,
  escapeParamText,
  type IcsComponent,
  type IcsProperty,
  icsProperty,
  propertyOf,
  rewritten,
  withParameter,
} from '../shared/icsLines.ts'

// Many programs write an event carelessly. Whoever shows it does not mind, but a server refuses the whole text.

/** An unknown time of writing is the earliest. */
const REQUIRED: Record<string, IcsProperty[] | undefined> = {
  VCALENDAR: [icsProperty('VERSION', '2.0'), icsProperty('PRODID', '-//Pendravell//CalDAV Integration//EN')],
  VEVENT: [icsProperty('DTSTAMP', '19700101T000000Z')],
}
const ONCE = new Set(
  `VERSION PRODID CALSCALE DTSTAMP DTSTART DTEND DURATION RECURRENCE-ID SEQUENCE SUMMARY DESCRIPTION LOCATION STATUS CLASS
  CREATED LAST-MODIFIED ORGANIZER PRIORITY TRANSP URL GEO`.split(/\s+/),
)
/** A series and its changed dates, each of which is compared with all others. No real text has so many. */
const MAX_EVENTS = 500
/** No event takes place in so many, and an unknown name takes long to look up. */
const MAX_ZONES = 100
const ZONE_PERIOD = ['DTSTART', 'TZOFFSETFROM', 'TZOFFSETTO']

export function tidyCalendar(calendar: IcsComponent): void {
  const events = childrenNamed(calendar, 'VEVENT').slice(0, MAX_EVENTS)
  const zones = childrenNamed(calendar, 'VTIMEZONE').slice(0, MAX_ZONES)
  // Tasks have entries of their own.
  calendar.children = [...zones.filter(zone => !isEmptyZone(zone)), ...events]
  for (const component of [calendar, ...events]) {
    const filled = component.properties.map(tidyProperty).filter(({ value }) => value.trim() !== '')
    const last = new Map(filled.map(property => [property.name, property]))
    // It only repeats the end.
    if (last.has('DTEND')) last.delete('DURATION')
    component.properties = [
      ...filled.filter(property => !ONCE.has(property.name) || last.get(property.name) === property),
      ...(REQUIRED[component.name] ?? []).filter(({ name }) => !last.has(name)),
    ]
    component.children = component.children.filter(child => child.name !== 'VALARM' || hasTrigger(child))
  }
}

function tidyProperty(property: IcsProperty): IcsProperty {
  const { name, value, params } = property
  const withValue = (text: string) => (text === value ? property : rewritten(property, name, text))
  if (params.CN?.includes('"')) return withParameter(property, 'CN', escapeParamText(params.CN))
  if (name === 'RRULE') {
    const parts = value.split(';').filter(part => /=./.test(part))
    return withValue(parts.join(';'))
  }
  if (name !== 'RDATE' && name !== 'EXDATE') return property
  // Of a date with an end of its own, most calendars know the start alone.
  const starts = value.split(',').map(date => date.split('/', 1)[0])
  const dates = withValue(starts.filter(Boolean).join(','))
  return params.VALUE?.toUpperCase() === 'PERIOD' ? withParameter(dates, 'VALUE', 'DATE-TIME') : dates
}

/** It says nothing of a zone that everybody knows by its name. */
const isEmptyZone = (zone: IcsComponent) =>
  isKnownZone(propertyOf(zone, 'TZID')?.value ?? '') &&
  !(zone.children.length > 0 && zone.children.every(isWholePeriod))

const isWholePeriod = (period: IcsComponent) =>
  ZONE_PERIOD.every(name => propertyOf(period, name)?.value.trim())

const hasTrigger = (reminder: IcsComponent) =>
  /^\s*([+-]?P|\d{8}T)/i.test(propertyOf(reminder, 'TRIGGER')?.value ?? '')

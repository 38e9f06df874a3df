import { dateInSeries, momentKey, ruleParts } from '../shared/eventTimes.ts'
import {
  childrenNamed,
  type IcsComponent,
  type IcsProperty,
  icsProperty,
  parseCalendar,
  propertyOf,
  removeProperty,
  rewritten,
  utcStamp,
  withParameter,
  writeCalendar,
} from '../shared/icsLines.ts'

/**
 * A mail that moves or cancels one date of a series carries that date alone, under the RECURRENCE-ID of the time that it
 * had. In the calendar it belongs into the entry of the series.
 */

export const isSingleDate = (event: IcsComponent) => propertyOf(event, 'RECURRENCE-ID') !== undefined
export const isCancelled = (event: IcsComponent) =>
  propertyOf(event, 'STATUS')?.value.trim().toUpperCase() === 'CANCELLED'

export function holdsOnlySingleDates(ics: string, isWanted = isSingleDate): boolean {
  const calendar = parseCalendar(ics)
  const events = calendar ? childrenNamed(calendar, 'VEVENT') : []
  return events.length > 0 && events.every(isWanted)
}

export const cancelsOnlyDates = (ics: string): boolean =>
  holdsOnlySingleDates(ics, event => isSingleDate(event) && isCancelled(event))

/** The dates are left out of their series. */
export function withDatesCancelled(ics: string): string {
  const calendar = parseCalendar(ics)
  if (!calendar) return ics
  removeProperty(calendar, 'STATUS')
  for (const event of childrenNamed(calendar, 'VEVENT'))
    event.properties.push(icsProperty('STATUS', 'CANCELLED'))
  return writeCalendar(calendar)
}

/** Each takes a while, and the text is a stranger's. The others stay as they are written. */
const MAX_DATES_NAMED = 500
const MAX_DATES_LENGTH = 20 * MAX_DATES_NAMED

/** The dates that the text changes or leaves out get the form of the series' start, as calendars look for them. */
export function nameDatesLikeSeries(calendar: IcsComponent): void {
  let count = 0
  const alike = (property: IcsProperty) => {
    if (++count > MAX_DATES_NAMED) return property
    const named = dateNamedBy(property, calendar, calendar)
    return named === property ? property : rewritten(named, property.name, named.value)
  }
  for (const event of childrenNamed(calendar, 'VEVENT')) {
    event.properties = event.properties.flatMap(property => {
      if (property.name === 'EXDATE' && property.value.length <= MAX_DATES_LENGTH)
        return eachDate(property).map(alike)
      return property.name === 'RECURRENCE-ID' ? [alike(property)] : [property]
    })
  }
}

/** A change of a series, or of single dates of it, together with what is known of the other dates. */
export const withOtherDates = (change: string, known: string): string =>
  holdsOnlySingleDates(change) ? withDatesChanged(known, change) : withDatesKept(change, known)

/** `base` is the stored series, or an earlier change of other dates that still waits. */
function withDatesChanged(base: string, change: string): string {
  const [calendar, changed] = [parseCalendar(base), parseCalendar(change)]
  if (!calendar || !changed) return base
  const zoneOf = (zone: IcsComponent) => propertyOf(zone, 'TZID')?.value
  const known = childrenNamed(calendar, 'VTIMEZONE').map(zoneOf)
  const missing = childrenNamed(changed, 'VTIMEZONE').filter(zone => !known.includes(zoneOf(zone)))
  calendar.children.unshift(...missing)

  const earlier = datesByKey(calendar, calendar)
  const newer = [...datesByKey(changed, calendar)].filter(
    ([key, date]) => isCancelled(date) || sequenceOf(date) >= sequenceOf(earlier.get(key)),
  )
  const replaced = new Set(newer.map(([key]) => earlier.get(key)))
  calendar.children = calendar.children.filter(child => !replaced.has(child))
  const series = seriesOf(calendar)
  if (series) leaveIn(series, new Set(newer.map(([key]) => key)), calendar)
  for (const [, date] of newer) {
    const named = dateNamedBy(propertyOf(date, 'RECURRENCE-ID')!, changed, calendar)
    if (series && isCancelled(date)) {
      if (isWithFuture(named)) endBefore(series, named, calendar)
      else series.properties.push(rewritten(named, 'EXDATE', named.value))
    } else {
      const properties = date.properties.map(property =>
        property.name === 'RECURRENCE-ID' ? named : inSameZone(property, changed, calendar),
      )
      calendar.children.push({ ...date, properties })
    }
  }
  return writeCalendar(calendar)
}

/** A series that comes again, with another answer or title, keeps its changed dates unless it takes place at other times. */
function withDatesKept(series: string, earlier: string): string {
  const [calendar, stored] = [parseCalendar(series), parseCalendar(earlier)]
  const [now, before] = [calendar && seriesOf(calendar), stored && seriesOf(stored)]
  if (!calendar || !stored || !now) return series
  // A winmail.dat gives only the first date of a series. Which dates are left of a mere list cannot be told here.
  if (!propertyOf(now, 'RRULE') && (!before || propertyOf(now, 'RDATE'))) return series
  if (before && scheduleOf(now, calendar) !== scheduleOf(before, stored)) return series
  const { COUNT, UNTIL } = ruleOf(now)
  // Which dates another count leaves cannot be told here.
  if (before && COUNT && COUNT !== ruleOf(before).COUNT) return series

  const leftOut = new Set(datesLeftOut(now).dates.map(date => keyOf(date, calendar, calendar)))
  const isNew = (date: IcsProperty) =>
    !leftOut.has(keyOf(date, stored, calendar)) &&
    !isAfter(UNTIL, dateNamedBy(date, stored, calendar), calendar)
  // Without the earlier series, only its hour tells that a date is of this one.
  const isOfSeries = (date: IcsProperty) => before || dateNamedBy(date, stored, calendar) !== date
  const changes = childrenNamed(stored, 'VEVENT')
    .filter(isSingleDate)
    .filter(event => {
      const date = propertyOf(event, 'RECURRENCE-ID')!
      return isNew(date) && isOfSeries(date)
    })
  for (const date of (before ? datesLeftOut(before).dates : []).filter(isNew)) {
    const named = dateNamedBy(date, stored, calendar)
    now.properties.push(rewritten(named, 'EXDATE', named.value))
  }
  const own = childrenNamed(calendar, 'VEVENT').filter(isSingleDate)
  const only = (text: IcsComponent, dates: IcsComponent[]) =>
    writeCalendar({ ...text, children: [...childrenNamed(text, 'VTIMEZONE'), ...dates] })
  return withDatesChanged(withDatesChanged(only(calendar, [now]), only(stored, changes)), only(calendar, own))
}

const seriesOf = ({ children }: IcsComponent) =>
  children.find(child => child.name === 'VEVENT' && !isSingleDate(child))
export const sequenceOf = (event: IcsComponent | undefined) =>
  Number.parseInt((event && propertyOf(event, 'SEQUENCE')?.value) ?? '', 10) || 0

const ruleOf = (series: IcsComponent) => ruleParts(propertyOf(series, 'RRULE')?.value ?? '')

/** Without its end: who changes "this and all following dates" ends the series there and begins another. */
function scheduleOf(series: IcsComponent, calendar: IcsComponent): string {
  const start = propertyOf(series, 'DTSTART')
  const { UNTIL: _until, COUNT: _count, ...rule } = ruleOf(series)
  return [start && momentKey(start, calendar), ...Object.entries(rule).sort()].join()
}

/** Whether a date of a series lies behind the end that its rule names, as a moment or as a day. */
function isAfter(until: string | undefined, date: IcsProperty, calendar: IcsComponent): boolean {
  if (!until) return false
  if (!until.includes('T') || !date.value.includes('T')) return date.value.slice(0, 8) > until.slice(0, 8)
  const end = until.endsWith('Z') ? icsProperty('UNTIL', until) : { ...date, value: until }
  return momentKey(date, calendar) > momentKey(end, calendar)
}

/** A date that `namedIn` names, in the form of the calendar's series where there is one. */
function dateNamedBy(named: IcsProperty, namedIn: IcsComponent, calendar: IcsComponent): IcsProperty {
  const series = seriesOf(calendar)
  const start = series && propertyOf(series, 'DTSTART')
  const value = start && dateInSeries(named, namedIn, start, calendar)
  if (!value) return named
  const date = rewritten(start, 'RECURRENCE-ID', value)
  return isWithFuture(named) ? withParameter(date, 'RANGE', 'THISANDFUTURE') : date
}

function momentOf(property: IcsProperty, calendar: IcsComponent): number {
  const key = momentKey(property, calendar)
  return key.endsWith('Z') ? Date.parse(key) : Number(key)
}

const isWithFuture = ({ params }: IcsProperty) => params.RANGE?.toUpperCase() === 'THISANDFUTURE'

/** Cancels a date and all that follow it. */
function endBefore(series: IcsComponent, named: IcsProperty, calendar: IcsComponent): void {
  const first = momentKey(named, calendar)
  const isKept = (event: IcsComponent) => {
    const date = propertyOf(event, 'RECURRENCE-ID')
    return !date || momentKey(date, calendar) < first
  }
  calendar.children = calendar.children.filter(isKept)
  const isInstant = first.endsWith('Z')
  const last = utcStamp(momentOf(named, calendar) - 1000)
  const until = named.value.includes('T') ? last.slice(0, isInstant ? 16 : 15) : last.slice(0, 8)
  series.properties = series.properties.map(property => {
    if (property.name !== 'RRULE') return property
    const parts = property.value.split(';').filter(part => !/^(UNTIL|COUNT)=/i.test(part))
    return rewritten(property, 'RRULE', [...parts, `UNTIL=${until}`].join(';'))
  })
}

const OF_ALL_DATES = ['DTSTART', 'DTEND', 'RRULE', 'RDATE', 'EXDATE', 'EXRULE']

/**
 * The date that an event of another text names, as an event of its own that takes place as the calendar's series says. Null
 * for one that the series does not have.
 */
export function dateOfSeries(
  event: IcsComponent,
  namedIn: IcsComponent,
  calendar: IcsComponent,
): IcsComponent | null {
  const series = seriesOf(calendar)
  const named = propertyOf(event, 'RECURRENCE-ID')
  const date = named && dateNamedBy(named, namedIn, calendar)
  if (!series || !date || date === named || isWithFuture(date)) return null
  if (datesLeftOut(series).dates.some(left => keyOf(left, calendar, calendar) === date.value)) return null
  const [start, end] = ['DTSTART', 'DTEND'].map(name => propertyOf(series, name))
  const times = [date, rewritten(date, 'DTSTART', date.value)]
  if (start && end) {
    const seconds = (momentOf(end, calendar) - momentOf(start, calendar)) / 1000
    times.push(icsProperty('DURATION', date.value.includes('T') ? `PT${seconds}S` : `P${seconds / 86_400}D`))
  }
  const others = series.properties.filter(({ name }) => !OF_ALL_DATES.includes(name))
  return { ...series, properties: [...times, ...others] }
}

/** The same for every way to name one date. */
function keyOf(named: IcsProperty, namedIn: IcsComponent, calendar: IcsComponent): string {
  const date = dateNamedBy(named, namedIn, calendar)
  return date === named ? momentKey(named, namedIn) : date.value
}

/** The single dates of a text, by a key that is the same however the calendar's series is named in it. */
function datesByKey(text: IcsComponent, calendar: IcsComponent): Map<string, IcsComponent> {
  const dates = childrenNamed(text, 'VEVENT').filter(isSingleDate)
  return new Map(dates.map(date => [keyOf(propertyOf(date, 'RECURRENCE-ID')!, text, calendar), date]))
}

/** Each event of a text beside what the other text says of the same date, or else of the series. */
export function besideEach(text: IcsComponent, other: IcsComponent): [IcsComponent, IcsComponent][] {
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

const eachDate = (property: IcsProperty) =>
  property.value.split(',').map(value => rewritten(property, property.name, value))
/** The first ones each by itself; the rest, which stay as they are written, are a stranger's or of no use to anybody. */
function datesLeftOut({ properties }: IcsComponent): { dates: IcsProperty[]; rest: IcsProperty[] } {
  const dates: IcsProperty[] = []
  const rest: IcsProperty[] = []
  for (const line of properties.filter(({ name }) => name === 'EXDATE')) {
    const isRead = dates.length < MAX_DATES_NAMED && line.value.length <= MAX_DATES_LENGTH
    if (isRead) dates.push(...eachDate(line))
    else rest.push(line)
  }
  return { dates, rest }
}

/** Dates that were left out of the series take place after all. */
function leaveIn(series: IcsComponent, keys: Set<string>, calendar: IcsComponent): void {
  const { dates, rest } = datesLeftOut(series)
  const left = dates.filter(date => !keys.has(keyOf(date, calendar, calendar)))
  series.properties = [...series.properties.filter(({ name }) => name !== 'EXDATE'), ...left, ...rest]
}

/** Two mails may mean different zones by one name, such as "Customized Time Zone"; a time in UTC needs none. */
function inSameZone(property: IcsProperty, from: IcsComponent, to: IcsComponent): IcsProperty {
  if (!property.params.TZID) return property
  const moment = momentKey(property, from)
  return moment === momentKey(property, to) || !moment.endsWith('Z')
    ? property
    : icsProperty(property.name, utcStamp(Date.parse(moment)))
}

import type { IcsEvent, IcsMoment } from './IcsParser.ts'
import {
  childrenNamed,
  type IcsComponent,
  type IcsProperty,
  mainEventOf,
  parseShownCalendar,
  propertyOf,
} from './icsLines.ts'
import { systemZone } from './systemZone.ts'

/**
 * When an event takes place. A "wall time" here is what a clock on the wall reads, held as the
 * epoch milliseconds at which a clock in UTC reads the same.
 */

const MINUTE = 60_000
const DAY = 1440 * MINUTE
export const WEEKDAYS: readonly string[] = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']

export interface EventTimes {
  start: Date
  /** For whole days the last day, not the one after it. */
  end: Date
  allDay: boolean
  /** A zone that is neither known nor defined: the times are that zone's, not converted. */
  unknownZone?: string
}

/** Null for an event without a start that can be read. */
export function eventTimes({ raw, dtstart, dtend }: IcsEvent): EventTimes | null {
  const calendar = parseShownCalendar(raw)
  const event = calendar && mainEventOf(calendar)
  const startWall = wallTimeOf(dtstart?.value)
  if (!event || !dtstart || startWall === null) return null
  const endWall = wallTimeOf(dtend?.value)
  const durationMs = durationOf(propertyOf(event, 'DURATION')?.value)

  if (dtstart.dateOnly || !/T/i.test(dtstart.value)) {
    const lastDay = Math.max(startWall, (endWall ?? startWall + durationMs) - DAY)
    return { start: localDate(startWall), end: localDate(lastDay), allDay: true }
  }
  const zonedStart = instantOf(startWall, dtstart, calendar)
  const start = zonedStart ?? localDate(startWall)
  const end =
    dtend && endWall !== null
      ? (instantOf(endWall, dtend, calendar) ?? localDate(endWall))
      : new Date(start.getTime() + durationMs)
  return {
    start,
    end: new Date(Math.max(start.getTime(), end.getTime())),
    allDay: false,
    unknownZone: zonedStart ? undefined : dtstart.tzid,
  }
}

/** The same for every way to write one moment. */
export function momentKey({ value, params }: IcsProperty, calendar: IcsComponent): string {
  const wall = wallTimeOf(value) ?? 0
  const instant = instantOf(wall, { value, tzid: params.TZID, dateOnly: false }, calendar)
  return instant ? instant.toISOString() : String(wall)
}

/**
 * The date of a series that another text names, as the series itself would write it: programs name it in another zone,
 * by its day alone, or at its midnight. Null when the series has no date at that time.
 */
export function dateInSeries(
  named: IcsProperty,
  namedIn: IcsComponent,
  start: IcsProperty,
  calendar: IcsComponent,
): string | null {
  const wall = wallTimeOf(named.value)
  if (wall === null) return null
  const dayOf = (moment: number) => new Date(moment).toISOString().slice(0, 10).replaceAll('-', '')
  const timeOfDay = /T.*/i.exec(start.value)?.[0]
  if (!timeOfDay) return dayOf(Math.round(wall / DAY) * DAY)
  if (named.params.TZID === start.params.TZID && named.value === dayOf(wall) + timeOfDay) return named.value

  const key = momentKey(named, namedIn)
  const [sameDay, ...nextDays] = [0, -DAY, DAY].map(days => dayOf(wall + days) + timeOfDay)
  const isDay = wall % DAY === 0 && !/Z\s*$/i.test(named.value)
  const date = [sameDay!, ...nextDays].find(value => momentKey({ ...start, value }, calendar) === key)
  return date ?? (isDay ? sameDay! : null)
}

/** The parts of a recurrence rule by their names. */
export function ruleParts(rule: string): Record<string, string | undefined> {
  return Object.fromEntries(
    rule
      .trim()
      .toUpperCase()
      .split(';')
      .map(part => part.split('=')),
  )
}

/** The last day of a series, as its UNTIL names it. */
export function untilDate(until: string | undefined): Date | null {
  const wall = wallTimeOf(until)
  if (wall === null) return null
  return until?.endsWith('Z') ? new Date(wall) : localDate(wall)
}

function wallTimeOf(value: string | undefined): number | null {
  const match = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)?)?/i.exec(value?.trim() ?? '')
  if (!match) return null
  const [year = 0, month = 1, ...rest] = match.slice(1).map(digits => Number(digits ?? 0))
  return Date.UTC(year, month - 1, ...rest)
}

const localDate = (wall: number) => new Date(new Date(wall).toISOString().slice(0, -1))

/** In milliseconds; 0 for what is none. */
export function durationOf(value: string | undefined): number {
  const match =
    /^\+?P(?:(\d{1,3})W)?(?:(\d{1,4})D)?(?:T(?:(\d{1,6})H)?(?:(\d{1,6})M)?(?:(\d{1,8})S)?)?$/i.exec(
      value?.trim() ?? '',
    )
  return [7 * DAY, DAY, 60 * MINUTE, MINUTE, 1000].reduce(
    (sum, unit, index) => sum + unit * Number(match?.[index + 1] ?? 0),
    0,
  )
}

/** Null for a time that belongs to no zone that we can follow. */
function instantOf(wall: number, { value, tzid }: IcsMoment, calendar: IcsComponent): Date | null {
  if (/Z\s*$/i.test(value)) return new Date(wall)
  const offset = tzid ? (definedOffset(calendar, tzid, wall) ?? knownOffset(tzid, wall)) : null
  return offset === null ? null : new Date(wall - offset)
}

/** "+0100", "-05:30" or "GMT+01:00". */
function offsetOf(text: string | undefined): number {
  const [, sign, hours, minutes] = /([+-])(\d\d):?(\d\d)/.exec(text ?? '') ?? []
  return sign ? Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes)) * MINUTE : 0
}

/** By zone, because making one takes longer than all that is asked of it. */
const offsetFormats = new Map<string, Intl.DateTimeFormat>()

function offsetFormat(timeZone: string): Intl.DateTimeFormat {
  const name = timeZone.toLowerCase()
  const format =
    offsetFormats.get(name) ?? new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' })
  offsetFormats.set(name, format)
  return format
}

export const isKnownZone = (name: string): boolean => knownOffset(name, 0) !== null

function knownOffset(timeZone: string, wall: number): number | null {
  try {
    const format = offsetFormat(systemZone(timeZone))
    const offsetAt = (instant: number) => offsetOf(format.format(instant))
    // A time that the change of clocks skips or repeats takes the offset from before the change.
    const [before, after] = [offsetAt(wall - DAY), offsetAt(wall + DAY)]
    return offsetAt(wall - before) !== before && offsetAt(wall - after) === after ? after : before
  } catch {
    return null
  }
}

export const definedZone = (calendar: IcsComponent, tzid: string): IcsComponent | undefined =>
  childrenNamed(calendar, 'VTIMEZONE').find(
    zone => propertyOf(zone, 'TZID')?.value.replace(/[\\"]/g, '').trim() === tzid,
  )

/** By what the text itself says of the zone. Null when it says nothing, or nothing that we can read. */
function definedOffset(calendar: IcsComponent, tzid: string, wall: number): number | null {
  const zone = definedZone(calendar, tzid)
  const periods = zone ? periodsOf(zone) : []
  const onsets = periods.map(period => latestOnset(period, wall))
  const latest = Math.max(...onsets)
  if (latest > Number.NEGATIVE_INFINITY) return periods[onsets.indexOf(latest)]!.offsetTo
  const [first] = periods.toSorted((a, b) => a.named[0]! - b.named[0]!)
  return first?.offsetFrom ?? null
}

/** All changes of clocks since there are zones take less. What a stranger makes longer would hold the window. */
const MAX_ZONE_LENGTH = 32 * 1024
/** Morocco moves its clocks with Ramadan, which takes two rules a year. */
const MAX_RULES = 60
const MAX_RULE_LENGTH = 150
const READABLE_PARTS = ['FREQ', 'INTERVAL', 'UNTIL', 'COUNT', 'WKST', 'BYMONTH', 'BYMONTHDAY', 'BYDAY']
/** Some programs repeat here the time of the first date. */
const TIME_PARTS = ['BYHOUR', 'BYMINUTE', 'BYSECOND']

/** Standard or daylight time, as a zone defines it. */
interface Period {
  first: number
  /** When it has begun, in order, without what its rule tells. */
  named: number[]
  rule: ReturnType<typeof ruleParts> | null
  /** The days on which the rule has it begin, by year. */
  daysByYear: Map<number, number[]>
  offsetFrom: number | null
  offsetTo: number | null
}

/** Each time of a long text asks for them. */
const readZones = new WeakMap<IcsComponent, Period[]>()

/** None for a zone that we cannot follow. */
function periodsOf(zone: IcsComponent): Period[] {
  const known = readZones.get(zone)
  if (known) return known
  const length = zone.children
    .flatMap(({ properties }) => properties)
    .reduce((sum, { raw }) => sum + raw.length, 0)
  const read = length > MAX_ZONE_LENGTH ? [] : zone.children.map(readPeriod)
  const periods = read.filter(period => period !== null)
  const isReadable = periods.length === read.length && periods.filter(({ rule }) => rule).length <= MAX_RULES
  readZones.set(zone, isReadable ? periods : [])
  return readZones.get(zone)!
}

function readPeriod(period: IcsComponent): Period | null {
  const first = wallTimeOf(propertyOf(period, 'DTSTART')?.value)
  if (first === null) return null
  const named = period.properties
    .filter(({ name }) => name === 'RDATE')
    .flatMap(({ value }) => value.split(',').map(date => wallTimeOf(date) ?? first))
  const rule = propertyOf(period, 'RRULE')?.value
  const parts = rule ? ruleParts(rule) : null
  // A change of clocks comes once a year.
  const isReadable =
    !parts ||
    (rule!.length <= MAX_RULE_LENGTH &&
      parts.FREQ === 'YEARLY' &&
      (parts.INTERVAL ?? '1') === '1' &&
      !parts.BYMONTH?.includes(',') &&
      Object.keys(parts).every(part => READABLE_PARTS.includes(part) || TIME_PARTS.includes(part)))
  const offset = (name: string) => {
    const property = propertyOf(period, name)
    return property ? offsetOf(property.value) : null
  }
  return isReadable
    ? {
        first,
        named: [first, ...named].sort((a, b) => a - b),
        rule: parts,
        daysByYear: new Map(),
        offsetFrom: offset('TZOFFSETFROM'),
        offsetTo: offset('TZOFFSETTO'),
      }
    : null
}

/** When a period last began before a wall time; minus infinity for never. */
function latestOnset({ first, named, rule, daysByYear }: Period, wall: number): number {
  const latestNamed = named.findLast(onset => onset <= wall) ?? Number.NEGATIVE_INFINITY
  if (!rule) return latestNamed
  const firstYear = new Date(first).getUTCFullYear()
  const lastYear = rule.COUNT ? firstYear + Number(rule.COUNT) - 1 : Number.POSITIVE_INFINITY
  const until = (wallTimeOf(rule.UNTIL) ?? Number.POSITIVE_INFINITY) + DAY
  // Of a rule that has ended, the last change still holds.
  const year = Math.min(new Date(Math.min(wall, until)).getUTCFullYear(), lastYear)
  const timeOfDay = ((first % DAY) + DAY) % DAY
  const daysIn = (year: number) => {
    const days = daysByYear.get(year) ?? daysOfRule(rule, year, new Date(first))
    daysByYear.set(year, days)
    return days
  }
  const recurring = [year - 1, year]
    .flatMap(daysIn)
    .map(day => day + timeOfDay)
    .filter(onset => onset > first && onset <= until)
  return Math.max(latestNamed, ...recurring.filter(onset => onset <= wall))
}

/** What the rule leaves open comes from the first date. */
function daysOfRule(parts: ReturnType<typeof ruleParts>, year: number, first: Date): number[] {
  const months = parts.BYMONTH?.split(',').map(Number) ?? [first.getUTCMonth() + 1]
  const weekdays = parts.BYDAY?.split(',')
  const monthDays = parts.BYMONTHDAY?.split(',').map(Number) ?? (weekdays ? null : [first.getUTCDate()])
  return months.flatMap(month => {
    const length = new Date(Date.UTC(year, month, 0)).getUTCDate()
    const days = Array.from({ length }, (_, index) => index + 1).filter(day => {
      const name = WEEKDAYS[new Date(Date.UTC(year, month - 1, day)).getUTCDay()]!
      const [nth, nthLast] = [Math.ceil(day / 7), -Math.ceil((length - day + 1) / 7)]
      const isWeekday = weekdays?.some(text => {
        const [, number, weekday] = /^([+-]?\d)?(\w\w)$/.exec(text) ?? []
        return weekday === name && (!number || Number(number) === nth || Number(number) === nthLast)
      })
      return (
        (isWeekday ?? true) &&
        (monthDays?.some(wanted => wanted === day || wanted === day - length - 1) ?? true)
      )
    })
    return days.map(day => Date.UTC(year, month - 1, day))
  })
}

import type { IcsEvent, IcsMoment } from './IcsParser.ts'
import { childrenNamed, type IcsComponent, mainEventOf, parseCalendar, propertyOf } from './icsLines.ts'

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
  const calendar = parseCalendar(raw)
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

function durationOf(value: string | undefined): number {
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
  const offset = tzid ? (knownOffset(tzid, wall) ?? definedOffset(calendar, tzid, wall)) : null
  return offset === null ? null : new Date(wall - offset)
}

/** "+0100", "-05:30" or "GMT+01:00". */
function offsetOf(text: string | undefined): number {
  const [, sign, hours, minutes] = /([+-])(\d\d):?(\d\d)/.exec(text ?? '') ?? []
  return sign ? Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes)) * MINUTE : 0
}

function knownOffset(timeZone: string, wall: number): number | null {
  try {
    const format = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' })
    const offsetAt = (instant: number) => offsetOf(format.format(instant))
    // A time that the change of clocks skips or repeats takes the offset from before the change.
    const [before, after] = [offsetAt(wall - DAY), offsetAt(wall + DAY)]
    return offsetAt(wall - before) !== before && offsetAt(wall - after) === after ? after : before
  } catch {
    return null
  }
}

/** For zones under names of their own, such as those of Windows: the text says when their clocks change. */
function definedOffset(calendar: IcsComponent, tzid: string, wall: number): number | null {
  const zone = childrenNamed(calendar, 'VTIMEZONE').find(
    candidate => propertyOf(candidate, 'TZID')?.value.replaceAll('\\', '').trim() === tzid,
  )
  const [current] = (zone?.children ?? [])
    .map(period => ({ period, since: lastOnset(period, wall) }))
    .sort((a, b) => b.since - a.since)
  return current ? offsetOf(propertyOf(current.period, 'TZOFFSETTO')?.value) : null
}

/** When standard or daylight time last began, at or before a wall time. */
function lastOnset(period: IcsComponent, wall: number): number {
  const first = wallTimeOf(propertyOf(period, 'DTSTART')?.value) ?? wall
  const { BYMONTH, BYDAY, UNTIL } = ruleParts(propertyOf(period, 'RRULE')?.value ?? '')
  const [, nth, weekday] = /^([+-]?\d)(\w\w)$/.exec(BYDAY ?? '') ?? []
  const onsets = [first]
  const latest = Math.min(wall, (wallTimeOf(UNTIL) ?? wall) + DAY)
  if (BYMONTH && weekday) {
    const year = new Date(latest).getUTCFullYear()
    const timeOfDay = ((first % DAY) + DAY) % DAY
    for (const inYear of [year - 1, year])
      onsets.push(nthWeekday(inYear, Number(BYMONTH), Number(nth), WEEKDAYS.indexOf(weekday)) + timeOfDay)
  }
  return Math.max(Number.MIN_SAFE_INTEGER, ...onsets.filter(onset => onset >= first && onset <= latest))
}

/** A negative `nth` counts from the month's end. */
function nthWeekday(year: number, month: number, nth: number, weekday: number): number {
  const weekStart = nth > 0 ? Date.UTC(year, month - 1, 7 * nth - 6) : Date.UTC(year, month, 7 * nth + 1)
  return weekStart + ((weekday - new Date(weekStart).getUTCDay() + 7) % 7) * DAY
}

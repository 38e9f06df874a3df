import type { Granularity, Series } from '../overview/channels.ts'

/** Days, weeks and months of the local calendar. Nothing here adds 24 hours: two days of the year differ. */

const DAY_MS = 86_400_000
const DAY_GRANULARITY_MAX_DAYS = 45
const WEEK_GRANULARITY_MAX_DAYS = 270
const MAX_BUCKETS = 4000
const CALENDAR_WEEKS_BEFORE = 52

export function dayKey(date: Date): string {
  const padded = (number: number, length = 2) => String(number).padStart(length, '0')
  return `${padded(date.getFullYear(), 4)}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`
}

/** The midnight with which a day, week or month begins. */
export function dateOfKey(key: string): Date {
  const [year = 0, month = 1, day = 1] = key.split('-').map(Number)
  return new Date(year, month - 1, day)
}

/** The midnight that many days later. */
export const daysLater = (date: Date, days: number): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days)

const mondayOf = (date: Date) => daysLater(date, -((date.getDay() + 6) % 7))

/** 53 weeks from a Monday on, the last of them unfinished. */
export function getCalendarWindow(endMs = Date.now()): { startMs: number; endMs: number } {
  return { startMs: daysLater(mondayOf(new Date(endMs)), -7 * CALENDAR_WEEKS_BEFORE).getTime(), endMs }
}

function bucketKey(date: Date, granularity: Granularity): string {
  const key = dayKey(granularity === 'week' ? mondayOf(date) : date)
  return granularity === 'month' ? key.slice(0, 7) : key
}

function nextBucketKey(key: string, granularity: Granularity): string {
  return bucketKey(daysLater(dateOfKey(key), { day: 1, week: 7, month: 31 }[granularity]), granularity)
}

/** Sums the days, which come in order, into buckets that suit the period, without gaps. A start of 0 means the first day. */
export function buildSeries<Figure extends string>(
  figures: Figure[],
  dayRows: ({ day: string } & Record<Figure, number>)[],
  { startMs, endMs }: { startMs: number; endMs: number },
): Series<Figure> {
  const start = startMs > 0 ? startMs : dayRows[0] ? dateOfKey(dayRows[0].day).getTime() : endMs
  const days = Math.round((endMs - start) / DAY_MS)
  const granularity =
    days <= DAY_GRANULARITY_MAX_DAYS ? 'day' : days <= WEEK_GRANULARITY_MAX_DAYS ? 'week' : 'month'
  const rowsByKey = Map.groupBy(dayRows, ({ day }) => bucketKey(dateOfKey(day), granularity))
  const lastKey = endMs < start ? '' : bucketKey(new Date(endMs), granularity)
  const buckets: Series<Figure>['buckets'] = []
  let key = bucketKey(new Date(start), granularity)
  while (key <= lastKey && buckets.length < MAX_BUCKETS) {
    const rows = rowsByKey.get(key) ?? []
    const sums = figures.map(figure => [figure, rows.reduce((sum, row) => sum + row[figure], 0)])
    buckets.push({ key, ...Object.fromEntries(sums) })
    key = nextBucketKey(key, granularity)
  }
  return { granularity, buckets }
}

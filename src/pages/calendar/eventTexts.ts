import { type EventTimes, ruleParts, untilDate, WEEKDAYS } from '#main/calendar/shared/eventTimes.ts'
import { CLOCK } from '#main/foundation/format/localeFormats.ts'
import { followedNow } from '#pages/composables/useToday.ts'
import { counted, formatDay, formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

const UNITS = new Map([
  ['DAILY', 'day'],
  ['WEEKLY', 'week'],
  ['MONTHLY', 'month'],
  ['YEARLY', 'year'],
] as const)
const A_SUNDAY = Date.UTC(2023, 0, 1)
const DAY_MS = 86_400_000

/** In the user's own zone; `withZone` names it, for a text that others will read. */
export function whenText({ start, end, allDay, unknownZone }: EventTimes, withZone = false): string {
  // In another time zone it is to be worked out again.
  followedNow()
  const format = new Intl.DateTimeFormat(formatLocale(), {
    weekday: 'short',
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    ...(!allDay && CLOCK),
    ...(withZone && { timeZoneName: 'short' }),
  })
  const range = format.formatRange(start, end)
  if (allDay) return `${range} · ${t('calendar.card.allDay')}`
  return unknownZone ? `${range} (${unknownZone})` : range
}

/**
 * A rule that takes more than a few words to tell is only called a series. It names the organizer's weekdays, which may
 * be others where the user is: `start` is the first date as the organizer wrote it, `localStart` as the user has it.
 */
export function recurrenceText(rule: string, start?: string, localStart?: Date): string {
  const { FREQ, INTERVAL, BYDAY, COUNT, UNTIL } = ruleParts(rule)
  const writtenDay = untilDate(start?.slice(0, 8))
  const daysLater = writtenDay && localStart ? localStart.getDay() - writtenDay.getDay() : 0
  const unit = UNITS.get(FREQ as 'DAILY')
  if (!unit) return t('calendar.repeats.other')
  const weekday = new Intl.DateTimeFormat(formatLocale(), { weekday: 'long', timeZone: 'UTC' })
  const days = (unit === 'week' || unit === 'day' ? (BYDAY?.split(',') ?? []) : [])
    .filter(day => WEEKDAYS.includes(day))
    .map(day => weekday.format(A_SUNDAY + (WEEKDAYS.indexOf(day) + daysLater) * DAY_MS))
  const lastDay = untilDate(UNTIL)
  return [
    counted(`calendar.repeats.${unit}`, Number(INTERVAL) || 1),
    new Intl.ListFormat(formatLocale()).format(days),
    Number(COUNT) > 0 && counted('calendar.repeats.times', Number(COUNT)),
    lastDay && t('calendar.repeats.until', { date: formatDay(lastDay) }),
  ]
    .filter(Boolean)
    .join(' · ')
}

export function lengthText(minutes: number): string {
  const [unit, size] =
    minutes % 1440 === 0 ? ['day', 1440] : minutes % 60 === 0 ? ['hour', 60] : ['minute', 1]
  return new Intl.NumberFormat(formatLocale(), { style: 'unit', unit, unitDisplay: 'long' }).format(
    minutes / size,
  )
}

/** Negative for no reminder. */
export function reminderText(minutes: number): string {
  if (minutes < 0) return t('integrations.places.none')
  return minutes === 0
    ? t('calendar.settings.atStart')
    : t('calendar.settings.before', { time: lengthText(minutes) })
}

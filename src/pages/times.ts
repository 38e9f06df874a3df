/*
 * Writes moments for the user in the current locale, either short, relative to today, or in full.
 */
import { CLOCK, formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { followedNow } from '#pages/composables/useToday.ts'
import { formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

type Moment = Date | number | string

const THIS_YEAR = { weekday: 'short', day: 'numeric', month: 'short', ...CLOCK } as const
const OTHER_YEAR = { year: 'numeric', day: 'numeric', month: 'short', ...CLOCK } as const
const FULL = { dateStyle: 'full', timeStyle: 'medium' } as const

/** "Today, 10:42" or "Tue 12 May, 16:20"; the year only when it is another one. */
export function shortTime(moment: Moment): string {
  const date = new Date(moment)
  const now = followedNow()
  const format = (options: Intl.DateTimeFormatOptions) => formatLocaleDateTime(date, formatLocale(), options)
  // Compares local calendar days, not elapsed hours: at 00:10, a mail from 23:50 is no longer from
  // today.
  if (date.toDateString() === now.toDateString()) return t('reading.today', { time: format(CLOCK) })
  // The calendar year counts here, so on 1 January a mail of the day before already shows its
  // year.
  return format(date.getFullYear() === now.getFullYear() ? THIS_YEAR : OTHER_YEAR)
}

export function fullTime(moment: Moment): string {
  return formatLocaleDateTime(moment, formatLocale(), FULL)
}

import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'

type Moment = Date | number | string

export const CLOCK = { hour: 'numeric', minute: '2-digit' } as const

/** "Today, 10:42" or "Tue 12 May, 16:20"; the year only when it is another one. */
export function shortTime(moment: Moment): string {
  const date = new Date(moment)
  const now = new Date()
  const format = (options: Intl.DateTimeFormatOptions) => formatLocaleDateTime(date, formatLocale(), options)
  if (date.toDateString() === now.toDateString()) return t('reading.today', { time: format(CLOCK) })
  const day: Intl.DateTimeFormatOptions =
    date.getFullYear() === now.getFullYear() ? { weekday: 'short' } : { year: 'numeric' }
  return format({ ...day, day: 'numeric', month: 'short', ...CLOCK })
}

export function fullTime(moment: Moment): string {
  return formatLocaleDateTime(moment, formatLocale(), { dateStyle: 'full', timeStyle: 'medium' })
}

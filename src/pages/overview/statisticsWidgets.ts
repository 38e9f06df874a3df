import { formatLocaleDateTime, getNumberFormat } from '#main/foundation/format/localeFormats.ts'
import type { Series, StatisticsPart, StatisticsParts, Summary } from '#main/search/overview/channels.ts'
import { dateOfKey, dayKey, daysLater, getCalendarWindow } from '#main/search/shared/statisticsRollup.ts'
import { formatCount, formatDay, formatLocale, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import type { Columns } from './charts/ColumnChart.vue'
import type { Figure } from './charts/Figures.vue'
import type { Heat } from './charts/HeatGrid.vue'
import type { Widget } from './WidgetGrid.vue'

const FIRST_PARTS: StatisticsPart[] = [
  'summary',
  'volume',
  'heatmap',
  'senders',
  'recipients',
  'accounts',
  'replyRate',
]
const A_MONDAY = new Date(2024, 0, 1)

const range = (length: number) => Array.from({ length }, (_, at) => at)
const dateText = (date: Date, options: Intl.DateTimeFormatOptions) =>
  formatLocaleDateTime(date, formatLocale(), options)
const percent = (share: number, signDisplay: 'auto' | 'exceptZero' = 'auto') =>
  getNumberFormat(formatLocale(), { style: 'percent', signDisplay }).format(share)

/**
 * The last `days` including today, or with 0 the whole history. Empty when there is no mail to count. The year and the
 * new senders take longer to count than all the rest, so `show` gets what stands above each of them.
 */
export async function loadStatistics(
  days: number,
  accountId: number,
  show: (widgets: Widget[]) => void,
): Promise<Widget[]> {
  const now = new Date()
  const year = getCalendarWindow(now.getTime())
  const startMs = days > 0 ? daysLater(now, 1 - days).getTime() : 0
  const ask = (parts: StatisticsPart[]) => {
    const request = { startMs, endMs: now.getTime(), accountId, parts, calendar: year }
    return window.channelAPI.invoke('statistics:overview', request) as Promise<StatisticsParts>
  }
  const [first, second, last] = [ask(FIRST_PARTS), ask(['calendar']), ask(['firstContacts'])]
  // Awaited only after the first, which may fail, too.
  for (const later of [second, last]) later.catch(() => {})
  const parts = await first
  const { summary, senders, recipients, replyRate } = parts
  const hasMail = summary.current.received + summary.current.sent > 0

  const [received, sent] = [t('statistics.received'), t('statistics.sent')]
  const leastAnswered = replyRate.senders.toSorted(
    (a, b) => a.answered / a.received - b.answered / b.received,
  )
  const widgets: Widget[] = [
    { title: t('statistics.totals'), isWide: true, figures: totalsOf(summary) },
    { title: t('statistics.volume'), isWide: true, chart: chartOf(parts.volume, { received, sent }) },
    {
      title: t('statistics.senders'),
      bars: senders.senders.map(row => ({ label: row.sender_email, value: row.count })),
    },
    {
      title: t('statistics.domains'),
      bars: senders.domains.map(row => ({ label: row.domain, value: row.count })),
    },
    {
      title: t('statistics.recipients'),
      bars: recipients.recipients.map(row => ({ label: row.recipient_email, value: row.count })),
    },
    { title: t('statistics.heatmap'), isWide: true, heat: weekOf(parts.heatmap) },
    {
      title: t('statistics.replyRate'),
      figures: [
        { label: t('statistics.answered'), value: percent(replyRate.answered / (replyRate.received || 1)) },
      ],
      fullBar: 1,
      bars: leastAnswered.map(row => ({
        label: row.sender_email,
        value: row.answered / row.received,
        text: t('statistics.answeredOf', {
          answered: formatCount(row.answered),
          received: formatCount(row.received),
        }),
      })),
    },
    {
      title: t('statistics.ownAddresses'),
      bars: recipients.ownAddresses.map(row => ({ label: row.address, value: row.count })),
    },
    {
      title: t('statistics.accounts'),
      bars: parts.accounts.map(row => ({
        label: row.name,
        value: row.received + row.sent,
        text: t('statistics.receivedAndSent', {
          received: formatCount(row.received),
          sent: formatCount(row.sent),
        }),
      })),
    },
  ]
  if (hasMail) show(widgets)
  const { calendar } = await second
  if (!hasMail && calendar.max === 0) return []
  const withYear = [...widgets, { title: t('statistics.year'), isWide: true, heat: yearOf(calendar, year) }]
  show(withYear)
  const { firstContacts } = await last
  return [
    ...withYear,
    {
      title: t('statistics.newSenders'),
      isWide: true,
      chart: chartOf(firstContacts, { count: t('statistics.newSenders') }),
    },
  ]
}

function totalsOf({ current, previous }: StatisticsParts['summary']): Figure[] {
  const labels = {
    received: 'received',
    sent: 'sent',
    unread_received: 'unread',
    with_attachments: 'withAttachments',
    total_size: 'size',
  } as const
  return (Object.keys(labels) as (keyof Summary)[]).map(name => ({
    label: t(`statistics.${labels[name]}`),
    value: (name === 'total_size' ? formatSize : formatCount)(current[name]),
    note: previous?.[name]
      ? t('statistics.change', { change: percent(current[name] / previous[name] - 1, 'exceptZero') })
      : undefined,
  }))
}

function chartOf<Name extends string>(
  { granularity, buckets }: Series<NoInfer<Name>>,
  labels: Record<Name, string>,
): Columns {
  const names = Object.keys(labels) as Name[]
  const options =
    granularity === 'month'
      ? ({ month: 'short', year: 'numeric' } as const)
      : ({ day: 'numeric', month: 'short' } as const)
  return {
    series: names.map(name => labels[name]),
    columns: buckets.map(bucket => ({
      label: dateText(dateOfKey(bucket.key), options),
      values: names.map(name => bucket[name]),
    })),
  }
}

function weekOf({ cells, max }: StatisticsParts['heatmap']): Heat {
  const hours = range(24).map(hour => dateText(new Date(2024, 0, 1, hour), { hour: 'numeric' }))
  return {
    max,
    columns: hours.map((label, hour) => (hour % 3 === 0 ? label : '')),
    rows: range(7).map(at => {
      const day = daysLater(A_MONDAY, at)
      const countAt = (hour: number) =>
        cells.find(cell => cell.weekday === day.getDay() && cell.hour === hour)?.count ?? 0
      return {
        label: dateText(day, { weekday: 'short' }),
        cells: hours.map((label, hour) => ({
          label: `${dateText(day, { weekday: 'long' })}, ${label}`,
          count: countAt(hour),
        })),
      }
    }),
  }
}

function yearOf(
  { days, max }: StatisticsParts['calendar'],
  { startMs, endMs }: { startMs: number; endMs: number },
): Heat {
  const counts = new Map(days.map(({ day, count }) => [day, count]))
  const mondays = range(53).map(week => daysLater(new Date(startMs), 7 * week))
  return {
    max,
    columns: mondays.map((monday, week) =>
      monday.getDate() <= 7 && week < 52 ? dateText(monday, { month: 'short' }) : '',
    ),
    rows: range(7).map(at => ({
      label: dateText(daysLater(A_MONDAY, at), { weekday: 'short' }),
      cells: mondays
        .map(monday => daysLater(monday, at))
        .filter(day => day.getTime() <= endMs)
        .map(day => ({ label: formatDay(day), count: counts.get(dayKey(day)) ?? 0 })),
    })),
  }
}

/*
 * Loads the statistics page in three stages and shapes the counts for its charts. Three requests
 * go out together; the quick one fills most widgets, then the year and the new senders are added
 * as their answers arrive. The grids for the week and the year are prepared from dates alone, and
 * the counts are later put into their cells by matching keys. The keys made here must therefore
 * have the same form as those made from the answers.
 */
import { formatLocaleDateTime, getNumberFormat } from '#main/foundation/format/localeFormats.ts'
import type { Series, StatisticsPart, StatisticsParts, Summary } from '#main/search/overview/channels.ts'
import { dateOfKey, dayKey, daysLater, getCalendarWindow } from '#main/search/shared/statisticsRollup.ts'
import { turn } from '#pages/composables/turns.ts'
import { formatCount, formatDay, formatLocale, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { accountName } from './accountName.ts'
import type { Columns } from './charts/ColumnChart.vue'
import type { Figure } from './charts/Figures.vue'
import type { Heat } from './charts/HeatGrid.vue'
import type { Widget } from './WidgetGrid.vue'

/**
 * What the first stage needs, asked for in one request. A widget of that stage that reads a
 * further part needs it listed here.
 */
const FIRST_PARTS: StatisticsPart[] = [
  'summary',
  'volume',
  'heatmap',
  'senders',
  'recipients',
  'accounts',
  'replyRate',
]
/**
 * Months count from 0, so this is 1 January 2024, which was a Monday. It serves only to derive the
 * names of weekdays and hours.
 */
const A_MONDAY = new Date(2024, 0, 1)

const range = (length: number) => Array.from({ length }, (_, at) => at)
const dateText = (date: Date, options: Intl.DateTimeFormatOptions) =>
  formatLocaleDateTime(date, formatLocale(), options)
/**
 * Takes a share, not a percentage: 0.25 becomes 25%. With 'exceptZero' a rise also gets its plus
 * sign, as a change needs it.
 */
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
  // Taken once, so that the three requests end at the same moment and their counts fit together.
  const now = new Date()
  const year = getCalendarWindow(now.getTime())
  // Today counts as one of the days: for 7 this goes back 6 days. With 0 the range starts at the
  // epoch.
  const startMs = days > 0 ? daysLater(now, 1 - days).getTime() : 0
  // The calendar window is sent along whatever range was chosen, so the year doesn't shrink with
  // it.
  const ask = (parts: StatisticsPart[]) => {
    const request = { startMs, endMs: now.getTime(), accountId, parts, calendar: year }
    return window.channelAPI.invoke('statistics:overview', request) as Promise<StatisticsParts>
  }
  // The requests start here, not where they are awaited, so the slow ones are already under way
  // while the first widgets are built.
  const answers = [ask(FIRST_PARTS), ask(['calendar']), ask(['firstContacts'])] as const
  // Each is awaited only after the one before, which may fail, too.
  for (const answer of answers) answer.catch(() => {})
  const [first, second, last] = answers
  // Hundreds of texts, made while the main process counts.
  await turn()
  const [hours, dates] = [hoursOfWeek(), datesOfYear(year)]
  const parts = await first
  const { summary, senders, recipients, replyRate } = parts
  const hasMail = summary.current.received + summary.current.sent > 0

  const [received, sent] = [t('statistics.received'), t('statistics.sent')]
  // The lowest share comes first: 1 of 10 answered stands before 1 of 2. toSorted makes a new
  // array and leaves the answer as it came.
  const leastAnswered = replyRate.senders.toSorted(
    (a, b) => a.answered / a.received - b.answered / b.received,
  )
  // With nothing received, the total reply rate is divided by 1 instead of 0 and shows 0%. The
  // bars of that widget hold shares from the same kind of division, hence the full bar of 1.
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
    { title: t('statistics.heatmap'), isWide: true, heat: weekOf(parts.heatmap, hours) },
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
        label: accountName(row),
        value: row.received + row.sent,
        text: t('statistics.receivedAndSent', {
          received: formatCount(row.received),
          sent: formatCount(row.sent),
        }),
      })),
    },
  ]
  // Without mail in the chosen range nothing is shown yet, since only the calendar can tell
  // whether the page is empty.
  if (hasMail) show(widgets)
  const { calendar } = await second
  // An empty range alone is not enough to give up: the last 7 days may have no mail while the year
  // has some. Then the widgets appear together with the year. If both are empty, show is never
  // called.
  if (!hasMail && calendar.max === 0) return []
  const withYear = [...widgets, { title: t('statistics.year'), isWide: true, heat: yearOf(calendar, dates) }]
  show(withYear)
  const { firstContacts } = await last
  // The complete list is only returned and not passed to show, so a caller has to use the result,
  // too.
  return [
    ...withYear,
    {
      title: t('statistics.newSenders'),
      isWide: true,
      chart: chartOf(firstContacts, { count: t('statistics.newSenders') }),
    },
  ]
}

/**
 * The order of the keys in labels is the order of the figures, and each key names both a count in
 * the summary and its text.
 */
function totalsOf({ current, previous }: StatisticsParts['summary']): Figure[] {
  const labels = {
    received: 'received',
    sent: 'sent',
    unread_received: 'unread',
    with_attachments: 'withAttachments',
    total_size: 'size',
  } as const
  // The change is relative to the period before: 150 after 120 gives 150 / 120 - 1 = 0.25, shown
  // as +25%. Without an earlier period, or with 0 in it, there is no note, as the division would
  // have no meaning.
  return (Object.keys(labels) as (keyof Summary)[]).map(name => ({
    label: t(`statistics.${labels[name]}`),
    value: (name === 'total_size' ? formatSize : formatCount)(current[name]),
    note: previous?.[name]
      ? t('statistics.change', { change: percent(current[name] / previous[name] - 1, 'exceptZero') })
      : undefined,
  }))
}

/**
 * NoInfer lets the names come from the labels alone, so the compiler reports a label for which the
 * series has no count.
 */
function chartOf<Name extends string>(
  { granularity, buckets }: Series<NoInfer<Name>>,
  labels: Record<Name, string>,
): Columns {
  // Series and values both follow this one list, which keeps each value under its own label.
  const names = Object.keys(labels) as Name[]
  // A monthly bucket needs its year, since a long history repeats the months. Finer buckets show
  // day and month.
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

/** The names of rows, columns and cells, and by what key each cell finds its count. */
interface Grid {
  /**
   * One entry for each column, even where no text is wanted: an empty string keeps the later
   * labels in place.
   */
  columns: string[]
  rows: { label: string; cells: { key: string; label: string }[] }[]
}

/**
 * Counts from Monday as 0, unlike getDay, where 0 is Sunday.
 */
const weekdayName = (at: number) => dateText(daysLater(A_MONDAY, at), { weekday: 'short' })

function hoursOfWeek(): Grid {
  const hours = range(24).map(hour => dateText(new Date(2024, 0, 1, hour), { hour: 'numeric' }))
  // Only hours divisible by 3 get a column label, so 0, 3, 6 and so on; the cells keep the full
  // name of their hour.
  return {
    columns: hours.map((label, hour) => (hour % 3 === 0 ? label : '')),
    rows: range(7).map(at => {
      const day = daysLater(A_MONDAY, at)
      const name = dateText(day, { weekday: 'long' })
      // The key uses getDay and not the row number: Monday at 13 is in row 0 but has the key "1
      // 13", and Sunday, the last row, starts with 0.
      return {
        label: weekdayName(at),
        cells: hours.map((label, hour) => ({ key: `${day.getDay()} ${hour}`, label: `${name}, ${label}` })),
      }
    }),
  }
}

/**
 * The start must be a Monday, because the rows take their weekday names from their position and
 * not from the dates.
 */
function datesOfYear({ startMs, endMs }: { startMs: number; endMs: number }): Grid {
  const mondays = range(53).map(week => daysLater(new Date(startMs), 7 * week))
  // A month is named above the week whose Monday falls on days 1 to 7, which happens once a month;
  // the last of the 53 columns stays unnamed. Days after the end are left out, so the rows of
  // later weekdays can be one cell shorter than the others.
  return {
    columns: mondays.map((monday, week) =>
      monday.getDate() <= 7 && week < 52 ? dateText(monday, { month: 'short' }) : '',
    ),
    rows: range(7).map(at => ({
      label: weekdayName(at),
      cells: mondays
        .map(monday => daysLater(monday, at))
        .filter(day => day.getTime() <= endMs)
        .map(day => ({ key: dayKey(day), label: formatDay(day) })),
    })),
  }
}

/**
 * Builds the keys in the form that hoursOfWeek gives its cells, weekday and hour with a space
 * between. A change to one needs the same change to the other.
 */
const weekOf = ({ cells, max }: StatisticsParts['heatmap'], hours: Grid): Heat =>
  heatOf(hours, max, new Map(cells.map(({ weekday, hour, count }) => [`${weekday} ${hour}`, count])))

/**
 * The days of the answer are used as keys unchanged, so they must have the form that dayKey makes.
 */
const yearOf = ({ days, max }: StatisticsParts['calendar'], dates: Grid): Heat =>
  heatOf(dates, max, new Map(days.map(({ day, count }) => [day, count])))

/**
 * The grid decides which cells exist: one without a count shows 0, and a count whose key has no
 * cell is dropped without notice. The maximum is passed on as it came and not computed from the
 * cells.
 */
function heatOf({ columns, rows }: Grid, max: number, counts: ReadonlyMap<string, number>): Heat {
  return {
    max,
    columns,
    rows: rows.map(({ label, cells }) => ({
      label,
      cells: cells.map(cell => ({ label: cell.label, count: counts.get(cell.key) ?? 0 })),
    })),
  }
}

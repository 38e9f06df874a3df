/*
 * Describes the dashboard as a list of widgets, each with a title key and a function that loads
 * its content. A widget asks one channel of the main process and turns the answer into bars,
 * lines, figures or a chart, so the view needs no knowledge of the single answers. The small
 * helpers at the top give subjects, times and counts the same look throughout. The order of the
 * list is the order of the widgets.
 */
import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import type { ActivityRow, OverviewRequests } from '#main/search/overview/channels.ts'
import { counted, formatCount, formatLocale, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { eventLine } from '#pages/reading/history/eventText.ts'
import { shortTime } from '#pages/times.ts'
import { textOfNote } from '#pages/triage/noteMarkup.ts'
import { accountName } from './accountName.ts'
import type { Widget } from './WidgetGrid.vue'

const DAY_MS = 86_400_000

/**
 * The fallback is chosen after cleaning, so a subject of which nothing remains gets it, too.
 */
const subjectOf = ({ subject }: { subject: string }) =>
  cleanDisplayText(subject) || t('outboxPanel.noSubject')
/**
 * The day is a count of whole days since 1 January 1970, so the product is midnight in UTC.
 * Formatting must use UTC as well: in a zone west of it, day 0 would show as Wednesday instead of
 * Thursday.
 */
const weekday = (day: number) =>
  formatLocaleDateTime(day * DAY_MS, formatLocale(), { weekday: 'short', timeZone: 'UTC' })
/**
 * Empty and missing parts are dropped before joining, so a mail without a sender address shows
 * just its time and no stray dot.
 */
const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')
const figure = (label: string, count: number) => ({ label, value: formatCount(count) })
const mailLine = (mail: { pid: number; subject: string; date: number; sender_email: string | null }) => ({
  text: subjectOf(mail),
  detail: joined(mail.sender_email, shortTime(mail.date)),
  pid: mail.pid,
})

/**
 * The title stays a key, because the list is built once when the module loads, while the texts
 * inside a widget are made at each load.
 */
interface DashboardWidget {
  title: MessageKey
  load: () => Promise<Omit<Widget, 'title'>>
}

/**
 * The channel name fixes the type of the answer, so the function that shows it is checked against
 * the right shape.
 */
function widget<C extends keyof OverviewRequests>(
  title: MessageKey,
  channel: C,
  show: (answer: ReturnType<OverviewRequests[C]>) => Omit<Widget, 'title'>,
): DashboardWidget {
  // The cast ties the general invoke to this one channel for the compiler; nothing checks the
  // answer at run time. As the list is built while the module loads, window.channelAPI must exist
  // by then.
  const invoke = window.channelAPI.invoke as unknown as (name: C) => Promise<ReturnType<OverviewRequests[C]>>
  // Nothing is requested until load is called, and each call asks anew. A failed request rejects
  // that widget's load alone.
  return { title, load: async () => show(await invoke(channel)) }
}

/** What asks for the user comes first. */
export const DASHBOARD: readonly DashboardWidget[] = [
  widget('dashboard.unread', 'dashboard:account-stats', accounts => ({
    bars: accounts.map(row => ({ label: accountName(row), value: row.unread_count })),
  })),
  widget('dashboard.volume', 'dashboard:email-volume-trend', trend => ({
    chart: {
      series: [t('statistics.received'), t('statistics.sent')],
      columns: trend.days.map(day => ({
        label: weekday(day.day_bucket),
        values: [day.received, day.sent],
      })),
    },
  })),
  widget('dashboard.priority', 'dashboard:priority-mails', mails => ({ lines: mails.map(mailLine) })),
  widget('dashboard.unanswered', 'dashboard:unanswered-mails', mails => ({ lines: mails.map(mailLine) })),
  widget('dashboard.snoozes', 'dashboard:upcoming-snoozes', snoozes => ({
    lines: snoozes.map(snooze => ({
      text: subjectOf(snooze),
      detail: joined(shortTime(snooze.wake_at), snooze.note),
      pid: snooze.mail_pid,
    })),
  })),
  widget('dashboard.activity', 'dashboard:recent-activity', activity => ({
    lines: activity.flatMap(activityLine),
  })),
  widget('outboxPanel.title', 'dashboard:outbox-overview', outbox => ({
    lines: outbox.map(mail => ({
      text: subjectOf(mail),
      detail: joined(t(`dashboard.outbox.${mail.status}`), shortTime(mail.created_at)),
    })),
  })),
  widget('dashboard.notes', 'dashboard:recent-notes', notes => ({
    lines: notes.map(mail => ({
      text: textOfNote(mail.note),
      detail: subjectOf(mail),
      pid: mail.mail_pid,
    })),
  })),
  widget('dashboard.contacts', 'dashboard:top-contacts', contacts => ({
    bars: contacts.map(({ name, email, total_count }) => ({
      label: cleanDisplayText(name || email),
      value: total_count,
    })),
  })),
  widget('attachmentManagement.title', 'dashboard:attachment-stats', files => ({
    figures: [
      figure(t('search.tabs.attachment'), files.total_count),
      { label: t('statistics.size'), value: formatSize(files.total_size) },
    ],
    bars: files.top_largest.map(({ filename, size }) => ({
      label: sanitizeDisplayFilename(filename),
      value: size,
      text: formatSize(size),
    })),
  })),
  widget('dashboard.authentication', 'dashboard:auth-stats', auth => ({
    bars: (['verified', 'partial', 'failed', 'unchecked'] as const).map(name => ({
      label: t(`dashboard.figures.${name}`),
      value: auth[name],
    })),
  })),
  widget('settings.items.openpgp', 'dashboard:pgp-stats', pgp => ({
    figures: (['encrypted', 'signed', 'total_keys'] as const).map(name =>
      figure(t(`dashboard.figures.${name}`), pgp[name]),
    ),
  })),
  widget('dashboard.bounces', 'dashboard:bounce-stats', bounces => ({
    figures: (['hard_bounces', 'soft_bounces', 'read_receipts'] as const).map(name =>
      figure(t(`dashboard.figures.${name}`), bounces[name]),
    ),
  })),
]

/**
 * Gives a list of one line or none, so that flatMap leaves out events for which there is no text.
 */
function activityLine(row: ActivityRow): NonNullable<Widget['lines']> {
  // Object() makes an empty object of null, so events without data can be spread. The count comes
  // last and therefore wins over a count within the data.
  const line = eventLine({
    event_type: row.event_type,
    data: { ...Object(row.data), count: row.group_count },
  })
  // A row can stand for a group of events. Over several threads one subject would mislead, so the
  // number of mails is shown; within a single thread the subject is.
  const about = row.thread_count > 1 ? counted('mailList.mails', row.group_count) : subjectOf(row)
  return line
    ? [{ text: line.text, detail: joined(about, shortTime(row.occurred_at)), pid: row.resolved_mail_pid }]
    : []
}

import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import type { ActivityRow } from '#main/search/overview/channels.ts'
import { counted, formatCount, formatLocale, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { eventLine } from '#pages/reading/history/eventText.ts'
import { shortTime } from '#pages/times.ts'
import { textOfNote } from '#pages/triage/noteMarkup.ts'
import { accountName } from './accountName.ts'
import type { Widget } from './WidgetGrid.vue'

const DAY_MS = 86_400_000

const subjectOf = ({ subject }: { subject: string }) =>
  cleanDisplayText(subject) || t('outboxPanel.noSubject')
const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')
const figure = (label: string, count: number) => ({ label, value: formatCount(count) })
const mailLine = (mail: { pid: number; subject: string; date: number; sender_email: string | null }) => ({
  text: subjectOf(mail),
  detail: joined(mail.sender_email, shortTime(mail.date)),
  pid: mail.pid,
})

/** What asks for the user comes first. */
export async function loadDashboard(): Promise<Widget[]> {
  const { invoke } = window.channelAPI
  const [
    accounts,
    trend,
    priority,
    unanswered,
    snoozes,
    outbox,
    activity,
    notes,
    contacts,
    files,
    auth,
    pgp,
    bounces,
  ] = await Promise.all([
    invoke('dashboard:account-stats'),
    invoke('dashboard:email-volume-trend'),
    invoke('dashboard:priority-mails'),
    invoke('dashboard:unanswered-mails'),
    invoke('dashboard:upcoming-snoozes'),
    invoke('dashboard:outbox-overview'),
    invoke('dashboard:recent-activity'),
    invoke('dashboard:recent-notes'),
    invoke('dashboard:top-contacts'),
    invoke('dashboard:attachment-stats'),
    invoke('dashboard:auth-stats'),
    invoke('dashboard:pgp-stats'),
    invoke('dashboard:bounce-stats'),
  ])
  const weekday = (day: number) =>
    formatLocaleDateTime(day * DAY_MS, formatLocale(), { weekday: 'short', timeZone: 'UTC' })
  return [
    {
      title: t('dashboard.unread'),
      bars: accounts.map(row => ({ label: accountName(row), value: row.unread_count })),
    },
    {
      title: t('dashboard.volume'),
      chart: {
        series: [t('statistics.received'), t('statistics.sent')],
        columns: trend.days.map(day => ({
          label: weekday(day.day_bucket),
          values: [day.received, day.sent],
        })),
      },
    },
    { title: t('dashboard.priority'), lines: priority.map(mailLine) },
    { title: t('dashboard.unanswered'), lines: unanswered.map(mailLine) },
    {
      title: t('dashboard.snoozes'),
      lines: snoozes.map(snooze => ({
        text: subjectOf(snooze),
        detail: joined(shortTime(snooze.wake_at), snooze.note),
        pid: snooze.mail_pid,
      })),
    },
    { title: t('dashboard.activity'), lines: activity.flatMap(activityLine) },
    {
      title: t('outboxPanel.title'),
      lines: outbox.map(mail => ({
        text: subjectOf(mail),
        detail: joined(t(`dashboard.outbox.${mail.status}`), shortTime(mail.created_at)),
      })),
    },
    {
      title: t('dashboard.notes'),
      lines: notes.map(mail => ({
        text: textOfNote(mail.note),
        detail: subjectOf(mail),
        pid: mail.mail_pid,
      })),
    },
    {
      title: t('dashboard.contacts'),
      bars: contacts.map(({ name, email, total_count }) => ({
        label: cleanDisplayText(name || email),
        value: total_count,
      })),
    },
    {
      title: t('attachmentManagement.title'),
      figures: [
        figure(t('search.tabs.attachment'), files.total_count),
        { label: t('statistics.size'), value: formatSize(files.total_size) },
      ],
      bars: files.top_largest.map(({ filename, size }) => ({
        label: sanitizeDisplayFilename(filename),
        value: size,
        text: formatSize(size),
      })),
    },
    {
      title: t('dashboard.authentication'),
      bars: (['verified', 'partial', 'failed', 'unchecked'] as const).map(name => ({
        label: t(`dashboard.figures.${name}`),
        value: auth[name],
      })),
    },
    {
      title: t('settings.items.openpgp'),
      figures: (['encrypted', 'signed', 'total_keys'] as const).map(name =>
        figure(t(`dashboard.figures.${name}`), pgp[name]),
      ),
    },
    {
      title: t('dashboard.bounces'),
      figures: (['hard_bounces', 'soft_bounces', 'read_receipts'] as const).map(name =>
        figure(t(`dashboard.figures.${name}`), bounces[name]),
      ),
    },
  ]
}

function activityLine(row: ActivityRow): NonNullable<Widget['lines']> {
  const line = eventLine({
    event_type: row.event_type,
    data: { ...Object(row.data), count: row.group_count },
  })
  const about = row.thread_count > 1 ? counted('mailList.mails', row.group_count) : subjectOf(row)
  return line
    ? [{ text: line.text, detail: joined(about, shortTime(row.occurred_at)), pid: row.resolved_mail_pid }]
    : []
}

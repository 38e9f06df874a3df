/*
 * Turns a group of mails into the texts, marks and tags that its row shows, and into one spoken
 * line made from the same values. The first mail of the group supplies the correspondent, subject,
 * preview and size, while the unread state, the tags and some marks take further mails into
 * account. Settings, due times and the shown query are read as reactive values, so a caller that
 * computes the row reactively follows their changes. The current time is passed in, and the
 * wording of dates depends on it.
 */
import {
  AlarmClock,
  BellRing,
  CheckCheck,
  Flag,
  Forward,
  type IconNode,
  Lock,
  MailWarning,
  NotebookPen,
  Paperclip,
  Pin,
  Reply,
} from 'lucide'
import { bounceSettings } from '#main/bodies/settings.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { cleanDisplayText, nameStandingAlone } from '#main/foundation/addresses/displayTexts.ts'
import { FLAG_COLOR_META, normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { CLOCK, formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { SENDER_GROUP_KEY_PREFIX, SINGLE_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import { listSettings } from '#main/search/settings.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { accountAmongOthers, findFolder, folderLabel } from '#pages/folders/folderTree.ts'
import { counted, formatLocale, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { searchOrder } from '#pages/search/searchState.ts'
import { shortTime } from '#pages/times.ts'
import { displayedMails } from './conversations.ts'
import { dueTimes } from './dueTimes.ts'
import type { MailGroup } from './grouping.ts'
import type { ListRow } from './ListRow.ts'
import { shownQuery } from './listState.ts'

interface RowMark {
  icon: IconNode
  label: string
  color?: string
}

const DAY_MS = 86_400_000
const ENCRYPTED = /encrypt|decrypt/

const showsTags = useSetting(tagSettings.enabled)
const showsNotes = useSetting(triageSettings.notesEnabled)
const showsFollowUps = useSetting(triageSettings.followUpEnabled)
const bounceBadges = useSetting(bounceSettings.badgeDisplay)
const showsPins = useSetting(listSettings.pinToTopEnabled)

/** What a row of the list shows. */
export function rowContent(group: MailGroup<ListRow>, now: Date) {
  // A group must hold at least one mail; its first one speaks for the row.
  const mail = group.mails[0]!
  const displayed = displayedMails(group)
  // A key with neither prefix belongs to a conversation.
  const isConversation = ![SENDER_GROUP_KEY_PREFIX, SINGLE_GROUP_KEY_PREFIX].some(prefix =>
    group.key.startsWith(prefix),
  )
  // This is the due time of the first mail in the group's order that has one, not the earliest of
  // them.
  const dueAt = group.mails.map(({ pid }) => dueTimes.value.get(pid)).find(time => time !== undefined)
  // Keyed by id, so a tag that sits on two mails of the group shows once.
  const tags = new Map(group.mails.flatMap(({ tags }) => tags.map(tag => [tag.id, tag])))
  // A due time takes the place of the mail's date. A conversation is counted by its thread, which
  // may have more mails than are loaded here; a thread count of 0 falls back to the displayed
  // mails.
  const content = {
    ...correspondentOf(mail),
    subject: [cleanDisplayText(mail.bouncedFrom), subjectOf(mail)].filter(Boolean).join(': '),
    preview: cleanDisplayText(mail.body_snippet || previewOf(mail).text),
    time: dueAt === undefined ? listTime(mail.date, now) : dueTime(new Date(dueAt), now),
    count: (isConversation && mail.thread.number_of_mails) || displayed.length,
    isUnread: displayed.some(one => !one.isSeen),
    tags: showsTags.value ? [...tags.values()] : [],
    marks: marksOf(group.mails, isConversation),
    /** The account and the folder, where the list does not say them. */
    account: parseMailboxId(shownQuery.value?.view.id)?.accountId
      ? undefined
      : accountAmongOthers(mail.mail_account_id),
    place: shownQuery.value?.view.folders ? '' : placeOf(mail),
    size: isSortedBySize() ? formatSize(mail.size) : '',
  }
  // Parts that are false, empty or undefined drop out below, so a read row with a single mail
  // starts with the name and mentions no count.
  const spoken = [
    content.isUnread && t('mailList.tabs.unread'),
    content.name,
    content.subject,
    content.time,
    content.account && accountDisplayName(content.account),
    content.place,
    content.size,
    content.count > 1 && counted('mailList.mails', content.count),
    [...content.marks.map(mark => mark.label), ...content.tags.map(tag => tag.name)].join(', '),
  ]
  return { ...content, spoken: spoken.filter(Boolean).join('. ') }
}

function isSortedBySize(): boolean {
  const query = shownQuery.value
  // A view with search criteria is sorted by the order of the search, any other by that of its
  // query. Without a query neither matches.
  return ['largest', 'smallest'].includes(query?.view.criteria ? searchOrder.value : (query?.order ?? ''))
}

function placeOf(mail: MailSummary): string {
  const folder = findFolder(mail.mailbox_id)
  return folder ? folderLabel(folder) : ''
}

/**
 * The subject from the preview wins over the stored one. If nothing is left after cleaning, the
 * placeholder text stands in.
 */
export const subjectOf = (mail: MailSummary): string =>
  cleanDisplayText(previewOf(mail).subject || mail.subject) || t('outboxPanel.noSubject')

/** A subject that came encrypted has a line of its own. */
function previewOf({ mail_preview }: MailSummary) {
  // "A\nB" gives the subject A and the text B; "B" alone gives only a text. The dot matches no
  // line break, so a preview with two of them does not match at all and both parts are empty.
  const [, subject = '', text = ''] = /^(?:(.*)\n)?(.*)$/.exec(mail_preview ?? '') ?? []
  return { subject, text }
}

/** The sender; of one's own mail, its recipients. */
export function correspondentOf(mail: ListRow): { name: string; firstName: string; address: string } {
  const isOwn = mail.mb_special_use === 'sent' || mail.mb_special_use === 'drafts'
  // Hidden recipients count as well for one's own mail. `slice` gives an empty list when there is
  // no sender, and the name then falls back to a placeholder.
  const people = isOwn ? [...mail.mail_to, ...mail.mail_cc, ...mail.mail_bcc] : mail.mail_from.slice(0, 1)
  const names = people.map(person => nameStandingAlone(person ?? {})).filter(Boolean)
  return {
    name: names.join(', ') || t(isOwn ? 'mailList.noRecipient' : 'mailList.noSender'),
    firstName: names[0] ?? '',
    address: people[0]?.address ?? '',
  }
}

function marksOf(mails: readonly ListRow[], isConversation: boolean): RowMark[] {
  const mail = mails[0]!
  const flagged = mails.find(one => one.isFlagged)
  // The first flagged mail decides the colour, and red stands in for one that is not recognised.
  // Without a flagged mail the value goes unused.
  const color = FLAG_COLOR_META[normalizeFlagColor(flagged?.flag_color) ?? 'red']
  const hasFiles =
    mails.some(one => one.amount_attachments > 0) || (isConversation && mail.thread_attachments_count)
  // With the setting on "hard", a soft bounce gets no mark; with "off", no bounce does.
  const showsBounce =
    mail.isBounce && bounceBadges.value !== 'off' && !(mail.isSoftBounce && bounceBadges.value === 'hard')
  const mark = (
    icon: IconNode,
    name:
      | 'answered'
      | 'forwarded'
      | 'attachment'
      | 'encrypted'
      | 'snoozed'
      | 'pinned'
      | 'note'
      | 'followUp'
      | 'receipt',
  ) => ({
    icon,
    label: t(`mailList.marks.${name}`),
  })
  // The order here is the order in the row and in the spoken line. Answered, forwarded, encrypted,
  // snoozed, bounce and receipt look at the first mail only; flag, pin, note and follow-up at all
  // mails of the group. The filter also removes a 0 or undefined that a condition leaves behind.
  return [
    mail.isAnswered && mark(Reply, 'answered'),
    mail.isForwarded && mark(Forward, 'forwarded'),
    hasFiles && mark(Paperclip, 'attachment'),
    ENCRYPTED.test(`${mail.pgp_status} ${mail.smime_status}`) && mark(Lock, 'encrypted'),
    flagged && {
      icon: Flag,
      color: color.hex,
      label: t('mailList.marks.flagged', { color: t(color.labelKey) }),
    },
    mail.mb_name?.toLowerCase() === 'snoozed' && mark(AlarmClock, 'snoozed'),
    showsPins.value && mails.some(one => one.isPinned) && mark(Pin, 'pinned'),
    showsNotes.value && mails.some(one => one.note) && mark(NotebookPen, 'note'),
    showsFollowUps.value && mails.some(one => one.hasFollowUp) && mark(BellRing, 'followUp'),
    showsBounce && {
      icon: MailWarning,
      label: t(mail.isSoftBounce ? 'reading.bounce.softLabel' : 'mailList.marks.bounce'),
    },
    mail.has_read_receipt && mark(CheckCheck, 'receipt'),
  ].filter(one => !!one)
}

/** The hour of another day would leave no room for the name. */
function dueTime(date: Date, now: Date): string {
  if (date.toDateString() === now.toDateString()) return shortTime(date)
  const isThisYear = date.getFullYear() === now.getFullYear()
  // The weekday helps within the current year; for another year the year itself is needed, and
  // takes its place.
  const more = isThisYear ? ({ weekday: 'short' } as const) : ({ year: 'numeric' } as const)
  return formatLocaleDateTime(date, formatLocale(), { ...more, day: 'numeric', month: 'short' })
}

/** The nearer the day, the finer. */
function listTime(date: Date, now: Date): string {
  // The local calendar date is counted as if it were a UTC date, where each day has the same
  // length. A change to summer time thus leaves no fraction, and 23:50 yesterday is one day before
  // 00:10 today.
  const dayOf = (time: Date) => Date.UTC(time.getFullYear(), time.getMonth(), time.getDate()) / DAY_MS
  const daysAgo = dayOf(now) - dayOf(date)
  const format = (options: Intl.DateTimeFormatOptions) => formatLocaleDateTime(date, formatLocale(), options)
  if (daysAgo === 0) return format(CLOCK)
  if (daysAgo === 1) return t('mailList.yesterday')
  // Stops at six days: seven days ago has the same weekday as today and would be mistaken for it.
  // Dates in the future give a negative number and get the full form below.
  if (daysAgo > 1 && daysAgo < 7) return format({ weekday: 'short' })
  return format({
    day: 'numeric',
    month: 'short',
    year: date.getFullYear() === now.getFullYear() ? undefined : 'numeric',
  })
}

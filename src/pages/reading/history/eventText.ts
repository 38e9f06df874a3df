import {
  AlarmClock,
  BellRing,
  CalendarCheck,
  Copy,
  Flag,
  FolderInput,
  type IconNode,
  NotebookPen,
  Tag,
} from 'lucide'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { parseRowJsonObject, type Row } from '#main/foundation/rowShaping.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { folderPathLabel } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { shortTime } from '#pages/times.ts'

interface EventLine {
  icon: IconNode
  text: string
  isDismissible: boolean
}

const tag = (data: Row) => ({ tag: String(data.tag_name) })

/** A reaction has no line: it shows at the message that it answers. */
const WORDINGS: Record<string, [IconNode, (data: Row) => string]> = {
  tag_added: [Tag, data => t('reading.history.tagAdded', tag(data))],
  tag_removed: [Tag, data => t('reading.history.tagRemoved', tag(data))],
  tag_renamed: [
    Tag,
    data => t('reading.history.tagRenamed', { from: String(data.old_name), to: String(data.new_name) }),
  ],
  tag_color_changed: [Tag, data => t('reading.history.tagRecolored', tag(data))],
  tag_deleted: [Tag, data => t('reading.history.tagDeleted', tag(data))],
  flag_color_set: [Flag, data => t(`reading.history.flagged.${normalizeFlagColor(data.color) ?? 'red'}`)],
  flag_color_removed: [Flag, () => t('reading.history.unflagged')],
  moved: [FolderInput, data => transferText('moved', data)],
  copied: [Copy, data => transferText('copied', data)],
  snoozed: [AlarmClock, data => t('reading.history.snoozed', { time: shortTime(Number(data.wake_at)) })],
  unsnoozed: [AlarmClock, wakeText],
  follow_up_set: [
    BellRing,
    data => t('reading.history.followUpSet', { time: shortTime(Number(data.remind_at)) }),
  ],
  follow_up_resolved: [BellRing, followUpEndText],
  note_added: [NotebookPen, () => t('reading.history.noteAdded')],
  note_changed: [NotebookPen, () => t('reading.history.noteChanged')],
  note_removed: [NotebookPen, () => t('reading.history.noteRemoved')],
  calendar_rsvp: [CalendarCheck, answerText],
}

export function isShownEvent({ event_type, data }: { event_type: string; data: unknown }): boolean {
  return event_type in WORDINGS && !parseRowJsonObject(data).dismissed
}

/** Null for an event that is not shown. */
export function eventLine(event: { event_type: string; data: unknown }): EventLine | null {
  const data = parseRowJsonObject(event.data)
  const wording = WORDINGS[event.event_type]
  if (!wording || !isShownEvent(event)) return null
  return { icon: wording[0], text: wording[1](data), isDismissible: event.event_type === 'unsnoozed' }
}

function transferText(kind: 'moved' | 'copied', data: Row): string {
  const count = Number(data.count ?? 1)
  const folder = folderLabel(data)
  const what =
    count > 1
      ? t(`reading.history.${kind}Many`, { count, folder })
      : t(`reading.history.${kind}One`, { folder })
  return data.rule_name ? t('reading.history.byRule', { what, rule: String(data.rule_name) }) : what
}

function folderLabel({ to, to_account, from_account }: Row): string {
  const account = useMailAccounts().accounts.value.find(({ id }) => id === to_account)
  const known = account?.mailboxes.find(({ path }) => path === to)
  const folder = to === 'INBOX' ? t('reading.history.inbox') : known ? folderPathLabel(known) : String(to)
  return account && to_account !== from_account ? `${folder} (${accountDisplayName(account)})` : folder
}

function wakeText({ reason, note }: Row): string {
  if (reason === 'canceled' || reason === 'undone') return t('reading.history.snoozeCanceled')
  return note ? t('reading.history.wokeWithNote', { note: String(note) }) : t('reading.history.woke')
}

function followUpEndText({ reason }: Row): string {
  return t(`reading.history.followUp.${reason === 'replied' || reason === 'reminded' ? reason : 'ended'}`)
}

function answerText({ response, summary, queued, failed }: Row): string {
  const given = String(response).toLowerCase()
  const answer = given.startsWith('accept')
    ? 'accepted'
    : given.startsWith('decline')
      ? 'declined'
      : 'tentative'
  const what = t(`reading.history.invitation.${answer}`, { summary: String(summary ?? '') })
  if (failed) return t('reading.history.invitation.failed', { what })
  return queued ? t('reading.history.invitation.queued', { what }) : what
}

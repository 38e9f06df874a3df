/*
 * Puts a queued change into words for the outbox: icon, title, detail line and what holds it up.
 * The action type picks icon and title from a table, and the noted error is matched against lists
 * of patterns in which the first hit wins, so narrower patterns must stand before wider ones, as
 * `uidvalidity:switch` does before `uidvalidity:`. What the patterns do not know is shown as it
 * was noted. Account state, such as silent servers and accounts with problems, is read at the time
 * of the call.
 */
import {
  AlarmClock,
  Archive,
  Flag,
  FlagOff,
  FolderInput,
  type IconNode,
  Mail,
  MailOpen,
  OctagonAlert,
  RefreshCw,
  Tag,
  Trash2,
} from 'lucide'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { QueueItem } from '#main/queue/channels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { findAccount } from '#pages/folders/folderTree.ts'
import { counted, formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { silentAccounts } from './waitingWork.ts'

/** By action type, where one for many mails is like that for a single mail. */
const KINDS: Record<string, [IconNode, MessageKey]> = {
  move_to_trash: [Trash2, 'outboxPanel.changes.trash'],
  move_to_archive: [Archive, 'messageContextMenu.moveToArchive'],
  move_to_junk: [OctagonAlert, 'messageContextMenu.moveToJunk'],
  move_to_mailbox: [FolderInput, 'outboxPanel.changes.move'],
  delete: [Trash2, 'outboxPanel.changes.delete'],
  set_seen: [MailOpen, 'messageContextMenu.markAsRead'],
  set_unseen: [Mail, 'messageContextMenu.markAsUnread'],
  mark_all_read: [MailOpen, 'mailList.markAllRead'],
  set_flag_color: [Flag, 'messageContextMenu.flag'],
  remove_flag_color: [FlagOff, 'messageContextMenu.removeFlag'],
  add_tag: [Tag, 'outboxPanel.changes.addTag'],
  remove_tag: [Tag, 'outboxPanel.changes.removeTag'],
  rename_label: [Tag, 'outboxPanel.changes.renameLabel'],
  delete_label: [Tag, 'outboxPanel.changes.deleteLabel'],
  snooze_reconciliation: [AlarmClock, 'outboxPanel.changes.snooze'],
}

/** By `last_error`: what the user can do about it, where the text itself does not say so. */
const ADVICE: [RegExp, MessageKey][] = [
  [/^backup:restored/, 'outboxPanel.changes.restored'],
  [/^reconciliation:/, 'outboxPanel.changes.snoozeUnsure'],
  [/\[OVERQUOTA\]/, 'outboxPanel.changes.full'],
  [/\[(NOPERM|READ-ONLY)\]|\(read-only folder\)/, 'outboxPanel.changes.readOnly'],
]

/** What the queue itself notes, in the user's language. The server's own words stay as they are. */
const REASONS: [RegExp, MessageKey][] = [
  [/^uidvalidity:switch|another mailbox$/, 'outboxPanel.changes.why.otherMailbox'],
  [/^uidvalidity:|renumbered/, 'outboxPanel.changes.why.renumbered'],
  [/^dependency: predecessor/, 'outboxPanel.changes.why.discardedBefore'],
  [/^dependency: (account removed|move target)/, 'outboxPanel.changes.why.accountGone'],
  [/^migration:/, 'outboxPanel.changes.why.incomplete'],
  [/^The mails are no longer in their folder/, 'outboxPanel.changes.why.notFound'],
  [/^replay timeout|^mailbox busy/, 'outboxPanel.changes.why.tooSlow'],
]

/** The end of a move between folders: its mails are in the target, and one copy of each is still in the source. */
export function isCleanUpOfMove({ action_type, payload }: QueueItem): boolean {
  // Only an empty list counts. A `delete` whose payload has no `mailPids` array keeps its usual
  // title.
  return action_type === 'delete' && Array.isArray(payload.mailPids) && payload.mailPids.length === 0
}

export function describeChange(change: QueueItem) {
  // The suffix is cut off before the lookup, so `set_seen_bulk` finds `set_seen`. A type that is
  // not in the table gets the general icon and title instead of failing.
  const [icon, usualTitle] = KINDS[change.action_type.replace(/_bulk$/, '')] ?? [
    RefreshCw,
    'outboxPanel.changes.other',
  ]
  const title = isCleanUpOfMove(change) ? 'outboxPanel.changes.cleanUp' : usualTitle
  const { mailPids, target_mailbox_path: folder = '', tag_name: tag = '' } = change.payload
  // Zero also stands for a payload without a list, and the detail line then leaves the count out.
  const count = Array.isArray(mailPids) ? mailPids.length : 0
  const detail = [
    count > 0 && counted('mailList.mails', count),
    accountDisplayName(findAccount(change.mail_account_id) ?? {}),
    formatLocaleDateTime(change.created_at, formatLocale(), { dateStyle: 'medium', timeStyle: 'short' }),
  ]
  // `title` drops one leading `$` from a tag name, so `$work` reads `work`. `reason` is for
  // changes still in the queue: a failed one no longer waits for a server, and `problem` alone
  // explains it.
  return {
    icon,
    title: t(title, { folder: String(folder), tag: String(tag).replace(/^\$/, '') }),
    detail: detail.filter(Boolean).join(' · '),
    reason: change.status === 'failed' ? undefined : silenceOf(accountsOf(change)),
    problem: problemOf(change),
  }
}

/**
 * The change's own account comes first, then the target of a move to another account. Without a
 * target the second entry is NaN, which the callers treat as no account.
 */
const accountsOf = ({ mail_account_id, payload }: QueueItem) => [
  mail_account_id,
  Number(payload.to_mail_account_id),
]

/** For what waits for the servers of these accounts. */
export function silenceOf(accountIds: readonly number[]): string | undefined {
  // The first silent account in the given order is named, even if several are silent.
  const silent = accountIds.find(id => silentAccounts.value.has(id))
  // While the app itself is offline, no single server is blamed.
  if (!silent || !useOnlineState().isOnline.value) return undefined
  return t('outboxPanel.changes.unreachable', { account: accountDisplayName(findAccount(silent) ?? {}) })
}

/**
 * The order of the checks decides what the user reads: an error that rules out another try comes
 * first, then an account with a problem, and only then the error itself. An account problem is
 * therefore told even when the change has noted no error.
 */
function problemOf(change: QueueItem): string | undefined {
  const { status, last_error: noted } = change
  const reason = REASONS.find(([pattern]) => pattern.test(noted ?? ''))?.[1]
  // From here on `error` may be translated, so `isNonRetryableError` gets the raw `noted` text
  // instead.
  const error = reason ? t(reason) : noted
  if (isNonRetryableError(noted)) return t('outboxPanel.changes.cannotRun', { error: String(error) })
  const { problems } = useMailAccounts()
  const signedOut = accountsOf(change).find(id => problems.value.has(id))
  if (signedOut)
    return t('outboxPanel.changes.signedOut', { account: accountDisplayName(findAccount(signedOut) ?? {}) })
  if (!error) return undefined
  if (status !== 'failed') return t('outboxPanel.changes.triesAgain', { error })
  // Advice is only for changes that have failed. One with `[OVERQUOTA]` in its error gets the text
  // for a full mailbox, while the same error on a change still being tried has returned above.
  return t(ADVICE.find(([pattern]) => pattern.test(error))?.[1] ?? 'outboxPanel.changes.failed', { error })
}

/*
 * Turns what a page sends about its selected mails into complete, typed items, and those into the
 * form that the move, copy and flag services take. `readSelection` comes first and accepts loose
 * input; `inOwnFolders` then compares the items with the stored rows, so that actions don't work
 * on a folder that a mail has left. Nothing here changes a mail.
 */
import { inOwnFolders as movesInOwnFolders } from '#main/actions/ownFolderGuard.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { type MessageKey, type MessageParams, t } from '#main/i18n/mainI18n.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { Page } from '#platform/types.ts'
import type { SelectionItem } from '../channels.ts'

/** What a page sent, with the folders filled in that it left out. An entry that names no mail is dropped. */
export function readSelection(raw: unknown): SelectionItem[] {
  // `Object` turns null and undefined into an empty object, so reading fields from a bad entry
  // cannot throw. What is not an array gives an empty selection.
  return Array.isArray(raw) ? raw.flatMap(entry => normalizeSelectionItem(Object(entry)) ?? []) : []
}

/** Also takes the names that a mail's row has. */
function normalizeSelectionItem(entry: Record<string, unknown>): SelectionItem | null {
  // The first string wins, even an empty one; values of other types are passed over.
  const text = (...values: unknown[]) => values.find(value => typeof value === 'string')
  const pid = Number(entry.pid)
  const mailAccountId = Number(entry.mailAccountId ?? entry.mail_account_id)
  // A missing pid or account id becomes NaN and drops the entry, while a numeric string such as
  // "12" passes as 12.
  if (!Number.isFinite(pid) || !Number.isFinite(mailAccountId)) return null
  const mailboxId = text(entry.mailboxId, entry.mailbox_id) ?? ''
  // The folder is looked up only when neither name holds a string; an empty role counts as given.
  const role = text(entry.mailboxSpecialUse, entry.mailbox_special_use) ?? findFolder(mailboxId)?.special_use
  const from: Record<string, unknown>[] = [entry.from, entry.mail_from].find(Array.isArray) ?? []
  // A uid of 0 means that none is known. The path uses `||` so that an empty one is derived from
  // the mailbox id too, where `??` would keep it empty.
  return {
    pid,
    uid: Number(entry.uid) || 0,
    messageId: text(entry.messageId, entry.message_id) ?? '',
    mailAccountId,
    mailboxId,
    mailboxPath: text(entry.mailboxPath, entry.mailbox_path) || (parseMailboxId(mailboxId)?.path ?? ''),
    mailboxSpecialUse: normalizeImapflowValue(role ?? ''),
    from: from.map(sender => ({
      address: text(sender?.address)?.trim() ?? '',
      name: text(sender?.name)?.trim() ?? '',
    })),
    flagColor: text(entry.flagColor, entry.flag_color) || null,
    pendingSnoozeId: Number(entry.pendingSnoozeId ?? entry.pending_snooze_id) || null,
  }
}

export const pidsOf = (items: readonly SelectionItem[]): number[] => items.map(item => item.pid)

/** The app's own mails lie in no folder. */
export const isMovable = (item: SelectionItem): boolean => item.mailboxPath !== '' && item.messageId !== ''

/** The mails that really lie where the page says, with the uids of their rows. */
export function inOwnFolders(label: string, selection: readonly SelectionItem[]): SelectionItem[] {
  // Items without a path are left out before the check, and so are missing from the result.
  const named = selection.filter(item => item.mailboxPath).map(moveItemOf)
  // Maps each confirmed pid to the uid of its row, or to 0 if the row has none.
  const uids = new Map(movesInOwnFolders(label, named).map(({ mailPid, mailUid }) => [mailPid, mailUid ?? 0]))
  // Keeps the order of the selection. It asks `has` instead of testing the uid, because 0 is a
  // valid entry that must not drop the mail.
  return selection.flatMap(item => (uids.has(item.pid) ? { ...item, uid: uids.get(item.pid)! } : []))
}

export function moveItemOf({ pid, uid, messageId, mailAccountId, mailboxPath }: SelectionItem): MoveItem {
  return {
    mailPid: pid,
    mailUid: uid,
    message_id: messageId,
    mail_account_id: mailAccountId,
    current_mailbox_path: mailboxPath,
  }
}

/** Only the page that asked hears how an action went. */
export function sendToast(
  page: Page,
  type: Toast['type'],
  title: MessageKey,
  message: MessageKey,
  params?: MessageParams,
): void {
  sendTo(page, 'show-toast', { type, title: t(title), message: t(message, params) })
}

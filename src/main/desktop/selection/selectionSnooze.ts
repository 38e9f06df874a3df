/*
 * Snoozes the selected mails until a given time, or ends the snoozes that they have. The request
 * is read and given defaults first, then the time and the mails are checked before anything is
 * scheduled. Each refusal past the empty-selection check goes through `refuse`, which shows a
 * toast and supplies the false answer.
 */
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { MIN_LEAD_MS, scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { unsnoozeMany } from '#main/triage/snooze/wakeUp.ts'
import type { Page } from '#platform/types.ts'
import type { SelectionItem } from '../channels.ts'
import { isMovable, pidsOf, readSelection, sendToast } from './selectionItems.ts'

export const selectionSnoozeRequests = {
  'message-context-apply-snooze': ({ page }, { selection, wakeAt, notify, note }) => {
    const items = readSelection(selection)
    // Only an explicit false turns the notification off. An empty note, or one that is no text,
    // counts as no note.
    const details = { notify: notify !== false, note: typeof note === 'string' && note ? note : undefined }
    return items.length > 0 && snoozeSelectionAt(items, Number(wakeAt), page, details)
  },
} satisfies Handlers

export async function removeSnoozeForSelection(selection: SelectionItem[], page: Page): Promise<void> {
  // Mails without a pending snooze add nothing, and an id that several rows share is used once.
  const ids = [...new Set(selection.flatMap(item => item.pendingSnoozeId ?? []))]
  if (ids.length === 0) return void refuse(page, 'mainProcess.toast.snoozeNoEntries')
  // Sent before the wait, whether or not ending the snoozes then succeeds.
  sendTo(page, 'message-context-no-way-back')
  if ((await unsnoozeMany(ids)).success === 0) refuse(page, 'mainProcess.toast.snoozeRemoveFailed')
}

/** True when at least one mail was snoozed. */
async function snoozeSelectionAt(
  selection: SelectionItem[],
  wakeAt: number,
  page: Page,
  details: { notify: boolean; note?: string },
): Promise<boolean> {
  // A time exactly at the minimum lead is refused too; a missing one has become NaN and ends here
  // as well.
  if (!Number.isFinite(wakeAt) || wakeAt <= Date.now() + MIN_LEAD_MS)
    return refuse(page, 'contextSnoozeModal.errorPastDate')
  const items = selection.filter(isMovable)
  if (items.length === 0) return refuse(page, 'mainProcess.toast.snoozeNoMessage')

  const result = await scheduleSnoozes({ mailPids: pidsOf(items), wake_at: wakeAt, ...details })
  const snoozed = result.snoozedPids.length
  const lacksFolder = result.refusal === 'mailbox-needs-connection'
  if (snoozed === 0)
    return refuse(page, `mainProcess.toast.snooze${lacksFolder ? 'FolderMissing' : 'ApplyFailed'}`)
  // If 3 of 5 mails were snoozed, the page gets an error toast but the answer is still true, so
  // the result of `refuse` is ignored here.
  if (snoozed < items.length)
    refuse(page, `mainProcess.toast.snoozePartial${lacksFolder ? 'FolderMissing' : 'Failed'}`)
  return true
}

/**
 * Always returns false, so that a caller can show the reason and answer in one statement.
 */
function refuse(page: Page, message: MessageKey): false {
  sendToast(page, 'error', 'messageContextMenu.snooze', message)
  return false
}

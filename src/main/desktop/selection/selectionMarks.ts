/*
 * Puts marks on selected mails or takes them off: flag colour, read state, tags, pins and notes.
 * Flag colour and read state first drop mails that no longer lie where the page says, while tags
 * and pins go by pid alone. Flag and pin actions tell the asking page only of trouble, deleting a
 * note reports either result, and read state and tags report nothing to it from here.
 */
import { setFlagColor } from '#main/actions/flags/flagColor.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { noteRead } from '#main/actions/move/readBeforeMove.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { handleSetNote } from '#main/intake/mailNotes.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { applyTagChanges } from '#main/tags/changes/applyTagChanges.ts'
import { readTagChanges } from '#main/tags/changes/tagTargets.ts'
import { ASKED_BY_USER } from '#main/tags/changes/userTagChanges.ts'
import { bulkSetPin } from '#main/triage/PinDAO.ts'
import { triageSettings } from '#main/triage/settings.ts'
import type { Page } from '#platform/types.ts'
import type { SelectionItem } from '../channels.ts'
import { confirm } from '../menus/contextMenu.ts'
import { inOwnFolders, moveItemOf, pidsOf, sendToast } from './selectionItems.ts'

// The services write locally first, announce the change, and reach the server or the queue by themselves.

/** Null takes the flag off. */
export async function applyFlagColorForSelection(
  color: FlagColor | null,
  selection: SelectionItem[],
  page: Page,
): Promise<void> {
  // Collects the pids whose write succeeded; every other pid of the selection is reported as
  // failed.
  const updated = new Set<number>()
  const kept = inOwnFolders('applyFlagColorForSelection', selection)
  // An account whose server hangs holds up no other one.
  const flagAll = async (items: SelectionItem[]) => {
    // A write that throws or returns something falsy leaves its whole group out of `updated`,
    // without stopping the other groups.
    const write = () => setFlagColor(items.map(moveItemOf), color)
    if (await guarded('applyFlagColorForSelection failed', write))
      for (const { pid } of items) updated.add(pid)
  }
  // One call per account: mails of accounts 1, 1 and 2 make two groups that run side by side. The
  // report below still waits for the slowest.
  await Promise.all(Array.from(Map.groupBy(kept, item => item.mailAccountId).values(), flagAll))
  // Starts from the original selection, so mails that `inOwnFolders` dropped count as failed too.
  // If 1 and 2 were written and 3 had left its folder, the page hears of 3 and gets the partial
  // message.
  const failed = pidsOf(selection).filter(pid => !updated.has(pid))
  if (failed.length === 0) return
  sendTo(page, 'mail-flags-update-failed', { pids: failed, flag_color: color })
  sendToast(
    page,
    'error',
    'mainProcess.toast.flagsTitle',
    `mainProcess.toast.flags${updated.size > 0 ? 'Partial' : 'Update'}Failed`,
  )
}

export async function applySeenState(state: 'seen' | 'unseen', selection: SelectionItem[]): Promise<void> {
  const kept = pidsOf(inOwnFolders('applySeenState', selection))
  if (kept.length === 0) return
  // Noted before the write is awaited, so the note already exists while the write is running.
  // Marking as unseen leaves no such note.
  if (state === 'seen') noteRead(kept)
  await writeReadState(kept, state === 'seen')
}

/** `conversationPids` stand for their whole conversations, in every folder of the account. */
export async function applyTagToSelection(
  tagId: number,
  add: boolean,
  selection: SelectionItem[],
  conversationPids: readonly number[],
): Promise<void> {
  const pids = pidsOf(selection)
  // Only conversations with a selected mail count, each once: [5, 5, 9] against the pids [5, 7]
  // gives [5].
  const anchors = [...new Set(conversationPids).intersection(new Set(pids))]
  // Passed on as a function, so the changes are read when `applyTagChanges` calls it and not
  // before.
  const read = () =>
    readTagChanges(add ? { add: pids, addThreadsOf: anchors } : { remove: pids, removeThreadsOf: anchors })
  await applyTagChanges(tagId, read, ASKED_BY_USER)
}

export function pinSelection(selection: SelectionItem[], pinned: boolean, page: Page): void {
  // Undefined means that the call threw, 0 that no mail was skipped, and a higher number how many
  // were skipped. That is why undefined is tested separately instead of by truthiness.
  const count = guarded('pinning the selection failed', () => bulkSetPin(pidsOf(selection), pinned).skipped)
  if (count === undefined)
    sendToast(page, 'error', 'mainProcess.toast.pinTitle', 'mainProcess.toast.pinFailed')
  else if (count > 0)
    sendToast(page, 'warning', 'mainProcess.toast.pinTitle', 'mainProcess.toast.pinNoMessageId', { count })
}

export async function deleteNoteForMail(pid: number, page: Page): Promise<void> {
  const isWanted = await confirm({
    askSetting: triageSettings.confirmDeleteNote,
    type: 'question',
    title: t('mainProcess.confirm.deleteNoteTitle'),
    message: t('mainProcess.confirm.deleteNoteMessage'),
  })
  if (!isWanted) return
  const { success: isGone } = await handleSetNote({ mailPid: pid, note: null })
  // Sent only once the note is really gone; after a failure the page gets just the error toast.
  if (isGone) sendTo(page, 'message-context-no-way-back')
  sendToast(
    page,
    isGone ? 'success' : 'error',
    'mainProcess.toast.noteTitle',
    `mainProcess.toast.noteDelete${isGone ? 'd' : 'Failed'}`,
  )
}

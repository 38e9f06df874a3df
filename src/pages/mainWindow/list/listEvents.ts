import { watch } from 'vue'
import type { EventName } from '#bridge/channels.ts'
import type { MailMove } from '#main/actions/channels.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { paced } from '#pages/composables/paced.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { findFolder } from '#pages/folders/folderTree.ts'
import { markLeaving, onMailsLeft, settleLeaving } from '#pages/mailCommands/leavingMails.ts'
import { forgetConversations } from './conversations.ts'
import type { ListRow } from './ListRow.ts'
import {
  deletedPids,
  editRows,
  groupingOptions,
  keepInTab,
  openedView,
  pendingFlagColors,
  refreshRows,
  tabStickyPids,
} from './listState.ts'

/** After these the rows are read again. */
const STALE_ON: readonly EventName[] = [
  'refresh-all-mail-data-from-db',
  'mail:folders-synced',
  'imap-sync-done',
  'sidebar-counts-changed',
  'clear-selected-mail',
  'thread-counts-updated',
  'pin-state-changed',
  'snooze-state-changed',
  'follow-up-state-changed',
  'mail-note-updated',
  'mail-tags-updated',
  'mail-attachments-changed',
  'mail-reactions-updated',
]
const REFRESH_GAP_MS = 150
/** A running sync shows what it has brought so far at this pace. */
const SYNC_REFRESH_GAP_MS = 1500
/** A move of another window that is queued may end without a word. */
const ANNOUNCED_MOVE_MS = 60_000

/** Keeps the list as the main process has it, for as long as the main window lives. */
export function followMailChanges(): void {
  const { loadAccounts, adoptCounters } = useMailAccounts()
  const refresh = paced(() => {
    refreshRows()
    void dropVanishedStickyRows()
  }, REFRESH_GAP_MS)
  const showSyncedMail = paced(() => {
    refresh()
    void loadAccounts()
  }, SYNC_REFRESH_GAP_MS)

  for (const event of STALE_ON) useEvent(event, refresh)
  useEvent('imap-sync-progress', ({ isOnDemand }) => isOnDemand || showSyncedMail())
  useEvent('imap-sync-done', showSyncedMail)
  watch(() => groupingOptions.value.pinOrder, refresh)

  useEvent('mailbox-counters-updated', ({ updates }) => {
    adoptCounters(updates)
    if (updates.some(({ mailboxId }) => showsFolder(mailboxId))) refresh()
  })
  useEvent('mail-seen-updated', updates => {
    const isSeen = new Map(updates.map(({ pid, is_seen }) => [pid, Boolean(is_seen)]))
    keepInTab(isSeen.keys())
    forgetConversations(isSeen)
    editRows(row => (isSeen.has(row.pid) ? row.with({ isSeen: isSeen.get(row.pid) }) : row))
  })
  followFlags(refresh)
  followMoves(refresh)
}

function showsFolder(mailboxId: string): boolean {
  return shownFolders()?.has(mailboxId) ?? true
}

/** Nothing for a view that may show any folder. To be read once for many mails, since a view looks through all folders. */
function shownFolders(): ReadonlySet<string> | undefined {
  const folders = openedView.value?.folders?.()
  return folders && new Set(folders.map(({ id }) => id))
}

function followFlags(refresh: () => void): void {
  const paint = (updates: { pid: number; flag_color: FlagColor | null }[]) => {
    const colors = new Map(updates.map(({ pid, flag_color }) => [pid, flag_color]))
    editRows(row => (colors.has(row.pid) ? row.withFlagColor(colors.get(row.pid) ?? null) : row))
  }
  /** A later write of another color may be on its way already. */
  const end = (pid: number, color: FlagColor | null) =>
    pendingFlagColors.get(pid) === color && pendingFlagColors.delete(pid)

  useEvent('mail-flags-pending', updates => {
    for (const { pid, flag_color } of updates) pendingFlagColors.set(pid, flag_color)
    paint(updates)
  })
  useEvent('mail-flags-updated', updates => {
    for (const { pid, flag_color } of updates) end(pid, flag_color)
    paint(updates.filter(({ pid }) => !pendingFlagColors.has(pid)))
  })
  useEvent('mail-flags-update-failed', ({ pids, flag_color }) => {
    for (const pid of pids) end(pid, flag_color)
    refresh()
  })
}

function followMoves(refresh: () => void): void {
  const { adoptCounters } = useMailAccounts()
  const announced = new Set<number>()
  const endAnnouncement = (pids: number[]) => {
    const ended = pids.filter(pid => announced.delete(pid))
    if (ended.length > 0) settleLeaving(ended, ended)
  }
  const announce = (pids: number[]) => {
    for (const pid of pids) announced.add(pid)
    markLeaving(pids)
    setTimeout(endAnnouncement, ANNOUNCED_MOVE_MS, pids)
  }
  const drop = (gone: ReadonlySet<number>) => {
    forgetConversations(gone)
    // After an undo, no page would hold a row that only its tab has kept.
    const withoutMail = (row: ListRow) => (tabStickyPids.has(row.pid) ? row.with({ hasLeft: true }) : null)
    if (gone.size > 0) editRows(row => (gone.has(row.pid) ? withoutMail(row) : row))
    refresh()
  }

  onMailsLeft(gone => {
    if (!openedView.value?.folders) deletedPids.value = deletedPids.value.union(gone)
    drop(gone)
  })
  useEvent('mail-moves-pending', ({ mails, target }) => {
    if (!showsFolder(`${target.accountId}-${target.path}`)) announce(mails.map(({ pid }) => pid))
  })
  useEvent('message-items-removing', ({ pids }) => openedView.value?.folders && announce(pids))
  useEvent('mail-move-failed', ({ pids, counters = [] }) => {
    adoptCounters(counters)
    endAnnouncement(pids)
  })
  /** A move of many mails comes in several events, and each would draw the whole list again. */
  const moved: MailMove[] = []
  const showMoves = paced(() => {
    const moves = moved.splice(0)
    const shown = shownFolders()
    const back = moves.filter(({ fromSpecialUse }) => fromSpecialUse === 'trash').map(move => move.mailPid)
    if (back.length > 0) deletedPids.value = deletedPids.value.difference(new Set(back))
    const { gone = [], kept = [] } = Object.groupBy(moves, ({ toMailboxId }) =>
      shown && !shown.has(toMailboxId) ? 'gone' : 'kept',
    )
    showNewPlaces(kept)
    drop(new Set(gone.map(({ mailPid }) => mailPid)))
    endAnnouncement(moves.map(move => move.mailPid))
  }, REFRESH_GAP_MS)
  useEvent('mail-moved', ({ moves }) => {
    moved.push(...moves)
    showMoves()
  })
  useEvent('mail-deleted', ({ mailPids }) => drop(new Set(mailPids)))
  useEvent('special-folders-emptied', ({ mailboxIds }) =>
    editRows(row => (mailboxIds.includes(row.mailbox_id) ? null : row)),
  )
  // A job over a whole view tells of no single mail, so rows that a tab keeps would outlive their move.
  useEvent('bulk-scope-action-progress', ({ state }) => {
    if (state === 'running') return
    tabStickyPids.clear()
    forgetConversations({ has: () => true })
    refresh()
  })
}

/** Rows out of sight are not read again, and one that still names the trash would stay hidden after an undo. */
function showNewPlaces(moves: readonly MailMove[]): void {
  const places = new Map(moves.map(move => [move.mailPid, move]))
  if (places.size === 0) return
  editRows(row => {
    const move = places.get(row.pid)
    if (!move) return row
    if (!row.hasLeft) tabStickyPids.delete(row.pid)
    return row.with({
      hasLeft: false,
      uid: move.mailUid || row.uid,
      mailbox_id: move.toMailboxId,
      mail_account_id: move.toAccountId,
      mb_name: findFolder(move.toMailboxId)?.name,
      mb_special_use: move.toSpecialUse ?? undefined,
    })
  })
}

async function dropVanishedStickyRows(): Promise<void> {
  if (tabStickyPids.size === 0) return
  const missing = new Set(await window.emailAPI.findMissingMailPids([...tabStickyPids]))
  for (const pid of missing) tabStickyPids.delete(pid)
  if (missing.size > 0) editRows(row => (missing.has(row.pid) ? null : row))
}

/*
 * Sets a flag colour on mails, or takes the flag off, on the server, in the rows and in the
 * windows. setFlagColor claims the mails in lastWriters and hands them to writeColor, which splits
 * them three ways: mails without a server uid get only their rows written, mails that are held or
 * offline go to the queue, and the rest are sent folder by folder through storeColor. writeRows
 * notes each pid in the call's `written` set, from which the closing broadcasts tell success from
 * failure. A later call for the same mail takes over its entry in lastWriters, and the earlier one
 * no longer answers for it.
 */
import type { ImapFlow } from 'imapflow'
import { uidsMissed } from '#main/connections/FreshMailboxView.ts'
import { mailboxTakesFlagColorBits } from '#main/connections/imapMailbox.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { flagBitKeywordsOf, MAIL_FLAG_BIT_KEYWORDS } from '#main/foundation/flags/flagColors.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { applyFlagColorChunkedOrThrow } from '#main/foundation/flags/imapFlagColors.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { storeFlagColorLive } from '#main/live/monitors/flagOperation.ts'
import { inFolder, remapIfRenumbered, withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import {
  byFolder,
  partition,
  pidsOf,
  placesOf,
  readPlaces,
  uidsOf,
} from '#main/localCopy/mails/mailPlaces.ts'
import { inFlightFlagPids, withdrawSupersededFlagActions } from '#main/localCopy/queue/overtaking.ts'
import { beginWithRows } from '#main/queue/WorkInProgress.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createEventsBatch } from '#main/threads/ThreadEventDAO.ts'
import type { UserFlagWrite } from './flagWrites.ts'
import {
  asUserFlagWrite,
  changesByAccount,
  claimedFlagChange,
  enqueueFlagChange,
  heldPids,
  missedPids,
} from './flagWrites.ts'
import { changeRowFlags } from './rowFlags.ts'

// Unlike the read state, a flag reaches the rows only once the server took it, or the queue.

interface ColorWrite {
  /** Null takes the flag off. */
  color: FlagColor | null
  /** Read before the server is asked: its report of the change may reach the rows before the STORE has ended. */
  before: Map<number, FlagState>
  /**
   * The pids whose rows hold the change. The Set is also the token of its call: lastWriters
   * compares it by identity, so it must be passed on as it is and not copied.
   */
  written: Set<number>
}

interface FlagState {
  pid: number
  thread_id: string | null
  flags: Set<string> | null
  flag_color: string | null
}

/**
 * `gone` holds uids, not pids. `isRefused` decides what follows a failure: a refused change is
 * dropped and reported as failed, any other goes to the queue.
 */
type StoreOutcome =
  { stored: true; keepsColor: boolean; gone: ReadonlySet<number> } | { stored: false; isRefused: boolean }

const LABEL = 'setFlagColor'
/** Whose word on each mail was the last, while requests run: the user may take a flag off before the server has it. */
const lastWriters = new Map<number, ColorWrite['written']>()

/**
 * Flags mails of any folders; null takes their flags off. Every window is told first, and then gets one answer for each
 * mail. True also when the change was queued.
 */
export async function setFlagColor(items: readonly MoveItem[], color: FlagColor | null): Promise<boolean> {
  const requested = [...new Set(items.map(item => item.mailPid))]
  const written = new Set<number>()
  // Done before the first await, so that of two overlapping calls the later one owns the mail. If
  // one call colours mails 1 and 2 red and a second then takes the flag off 2, the first answers
  // for 1 and the second for 2.
  for (const pid of requested) lastWriters.set(pid, written)
  if (requested.length > 0)
    broadcast(
      'mail-flags-pending',
      requested.map(pid => ({ pid, flag_color: color })),
    )
  let failed: number[] = []
  try {
    await asUserFlagWrite('flag', requested, userWrite => {
      const write: ColorWrite = { color, before: readFlagStates(requested), written }
      return writeColor(placesOf(items), write, userWrite)
    })
  } finally {
    // Runs after a throw too, so that no mail stays pending. A mail claimed by a later call is
    // left out and its entry kept, as that call still needs it. It does not count as failed here
    // either.
    const answered = requested.filter(pid => lastWriters.get(pid) === written)
    for (const pid of answered) lastWriters.delete(pid)
    const [updated, others] = partition(answered, pid => written.has(pid))
    failed = others
    if (updated.length > 0)
      broadcast(
        'mail-flags-updated',
        updated.map(pid => ({ pid, flag_color: color })),
      )
    if (failed.length > 0) broadcast('mail-flags-update-failed', { pids: failed, flag_color: color })
    broadcast('sidebar-counts-changed')
  }
  return failed.length === 0
}

async function writeColor(mails: MailPlace[], write: ColorWrite, userWrite: UserFlagWrite): Promise<void> {
  const actionType = write.color ? 'set_flag_color_bulk' : 'remove_flag_color_bulk'
  const queuedColor = write.color ?? 'none'
  // The claimed action goes along with the rows, then the ordinary action is queued, and only then
  // is the claim settled. Settling earlier would leave a moment in which the rows hold a change
  // that no action stands for.
  const writeAndQueue = async (queued: MailPlace[]) => {
    const settle = await writeRows(queued, write, true, claimedFlagChange(actionType, queued, queuedColor))
    enqueueFlagChange(actionType, queued, queuedColor)
    await settle()
  }
  const [synced, rowsOnly] = partition(mails, mail => mail.uid > 0)
  await writeRows(rowsOnly, write)
  const isMeant = (mail: MailPlace) => lastWriters.get(mail.pid) === write.written
  // The copy of a sent mail may have come meanwhile, and its server knows nothing of the flag.
  const arrived = readPlaces(pidsOf(rowsOnly)).filter(mail => mail.uid > 0 && isMeant(mail))
  enqueueFlagChange(actionType, arrived, queuedColor)

  // An opposite change that the queue is sending at this moment could reach the server after a
  // direct STORE and undo it, so its mails have to go through the queue as well.
  const inFlight = changesOf(synced, write).flatMap(({ accountId, change }) => [
    ...inFlightFlagPids(accountId, change),
  ])
  const held = heldPids(synced, inFlight, LABEL)
  const [queued, free] = partition(synced, mail => held.has(mail.pid) || !networkMonitor.isOnline)
  await writeAndQueue(queued.filter(isMeant))

  const writeFolder = async ({ folder, mails }: ReturnType<typeof byFolder<MailPlace>>[number]) => {
    const group = mails.filter(isMeant)
    if (group.length === 0) return
    // The server is told in several commands, and of many mails in several rounds.
    const settle = await beginWithRows(claimedFlagChange(actionType, group, queuedColor), [])
    let missed: number[] = []
    try {
      const outcome = await storeColor(folder, group, write.color)
      // Checked again, because the user may have chosen otherwise while the server was busy. Rows
      // of such mails are left to the later call.
      const current = group.filter(isMeant)
      if (outcome.stored) {
        await writeRows(current, write, outcome.keepsColor)
        missed = missedPids(userWrite, current, outcome.gone)
      } else if (!outcome.isRefused) {
        await writeAndQueue(current)
      }
    } finally {
      // In `finally`, so that the claim also ends when a step throws. The set names the mails that
      // the STORE did not reach; it stays empty after a refusal and after the change went to the
      // queue.
      await settle(new Set(missed))
    }
  }
  const accounts = Map.groupBy(byFolder(free), ({ folder }) => folder.accountId)
  // Accounts run in parallel, but the folders of one account wait for each other.
  await Promise.all(
    Array.from(accounts.values(), async folders => {
      for (const folder of folders) await writeFolder(folder)
    }),
  )
}

/**
 * Any colour counts as adding and only null as removing, so red and blue are the same kind of
 * change to the queue.
 */
function changesOf(mails: MailPlace[], { color }: ColorWrite) {
  return changesByAccount(mails, { family: 'flag', add: color !== null })
}

/** Over the live connection where that has the folder open, which saves opening another one. */
async function storeColor(
  folder: Folder,
  mails: MailPlace[],
  color: FlagColor | null,
): Promise<StoreOutcome> {
  const live = await storeFlagColorLive(folder, mails, color)
  // If the live connection did not take the job, the code below borrows an interactive client. If
  // it did, its answer is final, even when it failed.
  if (live.usedLiveSync) {
    return live.success
      ? { stored: true, keepsColor: live.folderTakesColorBits ?? true, gone: live.gone ?? new Set() }
      : { stored: false, isRefused: Boolean(live.permanent) }
  }
  const store = (client: ImapFlow) =>
    inFolder(client, folder.path, mails, async (): Promise<StoreOutcome> => {
      const uids = uidsOf(mails)
      await applyFlagColorChunkedOrThrow(client, uids, color ? 'add' : 'remove', color)
      // A UID STORE passes over uids that no longer exist without an error, so the missing ones
      // have to be asked for afterwards.
      const gone = await uidsMissed(client, uids)
      return { stored: true, keepsColor: mailboxTakesFlagColorBits(client), gone }
    })
  try {
    return await withInteractiveClient(
      folder.accountId,
      store,
      (): StoreOutcome => ({ stored: false, isRefused: false }),
    )
  } catch (error) {
    // Only a network error leaves the change fit for the queue. Everything else counts as a
    // refusal, also a renumbered folder, which is merely kept out of the log.
    const isRefused = !isNetworkError(error)
    if (isRefused && !remapIfRenumbered(error, folder))
      console.error(`${LABEL}: IMAP update failed for`, maskName(folder.path), error)
    return { stored: false, isRefused }
  }
}

/**
 * The pids travel as one JSON parameter, so their number does not run into SQLite's limit on bound
 * values. A pid without a row is absent from the map and later gets no history entry.
 */
function readFlagStates(pids: number[]): Map<number, FlagState> {
  const rows = db
    .prepare<[string], FlagState>(
      'SELECT pid, thread_id, flags, flag_color FROM mails WHERE pid IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify(pids))
  return new Map(rows.map(row => [row.pid, row]))
}

/** In a folder that keeps no keywords the colour lives in `flag_color` alone. */
async function writeRows(
  mails: MailPlace[],
  write: ColorWrite,
  folderKeepsColor = true,
  owed: readonly Statement[] = [],
): Promise<() => Promise<void>> {
  if (mails.length === 0) return async () => {}
  const { color } = write
  const pids = pidsOf(mails)
  const add = color ? ['flagged', ...(folderKeepsColor ? flagBitKeywordsOf(color) : [])] : []
  // All colour bits are named for removal, so none of the former colour survives: green followed
  // by blue leaves `$mailflagbit2 flagged`. "flagged" stands in both lists, which relies on `add`
  // winning over `remove`.
  const change = { add, remove: ['flagged', ...MAIL_FLAG_BIT_KEYWORDS], color }
  const settle = await changeRowFlags(pids, change, () => owed)
  // Noted only after the rows have changed; if that throws, the mails are reported as failed.
  for (const pid of pids) write.written.add(pid)
  for (const { accountId, change } of changesOf(mails, write))
    withdrawSupersededFlagActions(accountId, change)
  const entries = pids.flatMap(pid => historyEntry(write.before.get(pid), color))
  // A history that cannot be written is no reason to fail the flag change, which is already in the
  // rows.
  await guarded('thread_events (flag_color) could not be created:', () =>
    writeInPortions(entries, createEventsBatch),
  )
  return settle
}

function historyEntry(before: FlagState | undefined, color: FlagColor | null) {
  // Needs a thread and a real change: taking the flag off an unflagged mail gives no entry. A
  // removal records the colour that was lost, so red yields "red", and a mail flagged without a
  // colour yields "none".
  if (!before?.thread_id || !(color || before.flag_color || hasMailFlag(before.flags, 'flagged'))) return []
  return {
    thread_id: before.thread_id,
    mail_pid: before.pid,
    event_type: color ? ('flag_color_set' as const) : ('flag_color_removed' as const),
    actor: 'user' as const,
    data: { color: color ?? (before.flag_color || 'none') },
  }
}

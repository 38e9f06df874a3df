/*
 * Records what a queue transaction did to mail rows and tells the rest of the app once it is over.
 * Callers fill an empty record inside the transaction and hand it on after the commit, since
 * windows reload from the database on hearing of it. Remap requests and the snooze signal go out
 * first, then threads are settled, and folder counters come last.
 */
import { guarded } from '#main/foundation/failures.ts'
import type { MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { announceMailMoves, emitMailDeleted } from '#main/search/lists/mailEvents.ts'
import { settleAccountChange } from '#main/threads/ThreadAccountChange.ts'

/** What a transaction of the queue did to mail rows; the windows hear of it after the commit. */
export interface RowChanges {
  /** `uidReleased`: the row has no uid now, and waits for its folder to be mapped again. */
  moved: { pid: number; from: MailboxAddress; to: MailboxAddress; uid?: number; uidReleased?: boolean }[]
  deleted: { pid: number; from: MailboxAddress }[]
  /** Left in Local Folders as copies without a uid. */
  kept: number[]
  isSnoozeChanged: boolean
}

/**
 * New arrays on each call, because callers push into them; a shared constant would carry rows over
 * into the next transaction.
 */
export function noRowChanges(): RowChanges {
  return { moved: [], deleted: [], kept: [], isSnoozeChanged: false }
}

/** Never rejects. */
export async function announceRowChanges({
  moved,
  deleted,
  kept,
  isSnoozeChanged,
}: RowChanges): Promise<void> {
  // Keyed by mailbox id, so three released rows in one folder make one request.
  const toRemap = new Map(moved.filter(row => row.uidReleased).map(({ to }) => [mailboxIdOf(to), to]))
  for (const { accountId, path } of toRemap.values()) requestUidRemapSync(accountId, path, { notify: false })
  if (isSnoozeChanged) broadcast('snooze-state-changed')
  // A change to a snooze alone ends here, without a reload of mail data.
  if (moved.length + deleted.length + kept.length === 0) return

  settleAccountChange([
    ...moved.filter(({ from, to }) => from.accountId !== to.accountId).map(row => row.pid),
    ...kept,
  ])
  broadcast('refresh-all-mail-data-from-db')
  await guarded('[OfflineQueue] could not announce the mails that changed their place:', async () => {
    for (const [mailboxId, rows] of Map.groupBy(deleted, row => mailboxIdOf(row.from))) {
      // A group has at least one row, and its rows share a mailbox, so the first speaks for them.
      const { accountId, path } = rows[0]!.from
      emitMailDeleted({
        mailPids: rows.map(row => row.pid),
        mailboxId,
        mailboxPath: path,
        mailAccountId: accountId,
      })
    }
    const moves = moved.map(({ pid, uid, from, to }) => ({
      mailPid: pid,
      mailUid: uid,
      fromMailboxId: mailboxIdOf(from),
      toMailboxId: mailboxIdOf(to),
      fromAccountId: from.accountId,
      toAccountId: to.accountId,
      fromMailboxPath: from.path,
      toMailboxPath: to.path,
    }))
    await announceMailMoves(moves)
    // A move changes the counts at both ends.
    await refreshMailboxCounters(
      [...moved.flatMap(({ from, to }) => [from, to]), ...deleted.map(row => row.from)].map(mailboxIdOf),
    )
  })
}

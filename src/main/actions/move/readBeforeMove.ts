import type { ImapFlow } from 'imapflow'
import { storeFlagsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { inFolder, withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { byFolder, partition, pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import type { EndWork } from '#main/queue/WorkInProgress.ts'
import { MARKED_BY_MOVE_SQL } from '#main/threads/MoveHistory.ts'
import { claimedFlagChange } from '../flags/flagWrites.ts'
import { writeReadState } from '../flags/readState.ts'
import { changeRowFlags } from '../flags/rowFlags.ts'

/**
 * Marks mails read that are about to move, and returns those that were unread. The server is told of the `synced` ones
 * as far as it can be asked: a queued move marks its mails by itself.
 */
export async function markSeenBeforeMove(
  synced: readonly MailPlace[],
  rowsOnly: readonly MailPlace[],
): Promise<number[]> {
  const unread = [...synced, ...rowsOnly].filter(mail => mail.unseen)
  if (unread.length === 0) return []
  const toStore = networkMonitor.isOnline ? synced.filter(mail => mail.unseen) : []
  let settle: EndWork
  try {
    const owed = claimedFlagChange('set_seen_bulk', toStore)
    settle = await changeRowFlags(pidsOf(unread), { add: ['seen'] }, () => owed)
  } catch (error) {
    console.error(
      'markAsReadFirst: unread mails left out of counters and IMAP STORE after failed local write',
      error,
    )
    return []
  }
  await refreshMailboxCounters(unread.map(mail => mail.mailboxId))
  const missed = new Set<number>()
  for (const { folder, mails } of byFolder(toStore)) {
    const store = async (client: ImapFlow) => {
      await inFolder(client, folder.path, mails, () =>
        storeFlagsChunkedOrThrow(client, uidsOf(mails), ['\\Seen'], 'add'),
      )
      return true
    }
    const isTold = await guarded(
      'markAsReadFirst failed for a folder:',
      () => withInteractiveClient(folder.accountId, store, () => false),
      false,
    )
    if (!isTold) for (const { pid } of mails) missed.add(pid)
  }
  // The queue follows them to where they go.
  await settle(missed)
  return pidsOf(unread)
}

/** Mails on their way back are unread again if the move that took them away has marked them. */
export async function unmarkReturningMails(pids: readonly number[]): Promise<void> {
  const marked = db.prepare<[string], number>(`
    SELECT pid FROM mails m
    WHERE pid IN (SELECT value FROM json_each(?)) AND is_seen = 1 AND ${MARKED_BY_MOVE_SQL}`)
  const returning = marked.pluck().all(JSON.stringify(pids))
  if (returning.length > 0) await writeReadState(returning, false)
}

/** The user has read the mails: what a move has marked stays so when they come back. */
export function noteRead(pids: readonly number[]): void {
  db.prepare(`
    UPDATE thread_events SET data = json_remove(data, '$.marked_read')
    WHERE mail_pid IN (SELECT value FROM json_each(?)) AND +event_type = 'moved' AND data ->> 'marked_read'
  `).run(JSON.stringify(pids))
}

/** Makes the mails unread again that were marked on the way and then stayed. Returns those that are still read. */
export async function unmarkSeenOfFailedMove(
  markedPids: number[],
  stayedPids: ReadonlySet<number>,
  label: string,
): Promise<number[]> {
  const [stayed, others] = partition(markedPids, pid => stayedPids.has(pid))
  if (stayed.length === 0) return markedPids
  const failure = `${label}: could not mark the mails of a failed move unread again`
  return (await guarded(failure, () => writeReadState(stayed, false), false)) ? others : markedPids
}

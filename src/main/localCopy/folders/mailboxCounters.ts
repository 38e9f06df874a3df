import type { CounterUpdate } from '#main/actions/channels.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

// Counters always come from the rows, never from the server's STATUS, which counts emoji reactions as messages.

// Reactions are subtracted, not filtered: the totals then need the index of the folders alone, and the few
// reactions have one of their own.
const COUNT_FOLDERS = `
  WITH reactions AS MATERIALIZED (SELECT mailbox_id, is_seen FROM mails WHERE is_reaction = 1)
  SELECT id AS mailboxId, ifnull(path, '') AS mailboxPath, ifnull(mail_account_id, 0) AS mailAccountId,
    (SELECT count(*) FROM mails WHERE mailbox_id = folder.id)
      - (SELECT count(*) FROM reactions WHERE mailbox_id = folder.id) AS messages,
    (SELECT count(*) FROM mails WHERE mailbox_id = folder.id AND is_seen = 0)
      - (SELECT count(*) FROM reactions WHERE mailbox_id = folder.id AND is_seen = 0) AS unseen,
    nullif(special_use, '') AS specialUse
  FROM (SELECT value FROM json_each(?)) AS wanted CROSS JOIN mailboxes AS folder ON folder.id = wanted.value`

const STORE_COUNTS = 'UPDATE mailboxes SET amount_messages = ?, amount_unseen = ? WHERE id = ?'

/** Recounts take turns, so that an older count is never stored or sent after a newer one. */
let lastRecount: Promise<unknown> = Promise.resolve()

/** Counts the folders' rows and stores the counts; sends nothing. After a failure, which is logged, there are none. */
export function recalculateMailboxCountersFromDB(
  mailboxIds: Iterable<string | null | undefined>,
): Promise<CounterUpdate[]> {
  const ids = [...new Set(mailboxIds)].filter(Boolean)
  if (ids.length === 0) return Promise.resolve([])
  const recount = async () => {
    const updates = await dbAsync.all<CounterUpdate>(COUNT_FOLDERS, [JSON.stringify(ids)], { lane: 'ui' })
    const counts = updates.map(({ messages, unseen, mailboxId }) => [messages, unseen, mailboxId])
    if (counts.length > 0) await dbAsync.preparedBatch(STORE_COUNTS, counts)
    return updates
  }
  const done = lastRecount.then(() => guarded('recalculateMailboxCountersFromDB failed:', recount, []))
  lastRecount = done
  return done
}

export function emitMailboxCounterUpdates(updates: CounterUpdate[]): void {
  if (updates.length > 0) broadcast('mailbox-counters-updated', { updates })
}

/** Recounts the folders and tells the windows. Never rejects. */
export async function refreshMailboxCounters(mailboxIds: Iterable<string | null | undefined>): Promise<void> {
  emitMailboxCounterUpdates(await recalculateMailboxCountersFromDB(mailboxIds))
}

/** Reports that come in a stream share one recount. */
const COLLECT_MS = 400

const collected = new Set<string>()

/** For changes that may come by the thousand, one after the other. */
export function refreshMailboxCountersSoon(mailboxId: string): void {
  if (collected.size === 0)
    setTimeout(() => {
      const ids = [...collected]
      collected.clear()
      void refreshMailboxCounters(ids)
    }, COLLECT_MS).unref()
  collected.add(mailboxId)
}

/** For callers that do not wait. */
export function refreshMailboxCountersBackground(
  accountId: number,
  paths: readonly (string | null | undefined)[],
): void {
  void refreshMailboxCounters(paths.map(path => path && formatMailboxId(path, accountId)))
}

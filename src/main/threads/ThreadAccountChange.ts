import { markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  announceThreadCounts,
  readThreadCounts,
  settleThreads,
  threadIdsOfPids,
} from '#main/localCopy/mails/ThreadSettle.ts'
import type { ThreadCounts } from './channels.ts'
import { threadArrivingRow } from './QuickThreading.ts'
import { EVENTS_FOLLOW_THEIR_MAILS, mostFrequent } from './threadHandOver.ts'

// A thread belongs to one account. Rows that go into another without a new download must leave it.

interface Membership {
  pid: number
  threadId: string
}

const AMONG_PIDS = 'm.pid IN (SELECT value FROM json_each(?))'
const isForeign = (threadId: string) =>
  `NOT EXISTS (SELECT 1 FROM threads WHERE thread_id = ${threadId} AND mail_account_id = m.mail_account_id)`

/**
 * Takes rows out of the threads of the account that they left and gives each a thread in its new one. With
 * `thread: false` they wait for that account's next build instead. Never throws.
 */
export function settleAccountChange(pids: Iterable<number>, { thread = true } = {}): void {
  const all = [...pids]
  if (all.length === 0) return
  const release = guarded(
    '[threads] could not take moved mails out of the threads of the account they left:',
    () => ({
      ...db.transaction(releaseFromOtherAccountThreads)(all),
      rows: unthreadedRows(all),
    }),
  )
  if (!release) return

  const { counts, released, rows } = release
  // No sync runs for Local Folders, so a mark would never be taken.
  for (const { accountId, accountType } of rows)
    if (accountType !== 'local') markAccountHasNewMails(accountId)
  if (thread) {
    for (const { pid, accountId } of rows) {
      guarded(`[threads] could not thread pid ${pid} in account ${accountId}`, () =>
        threadArrivingRow(db, accountId, pid),
      )
    }
    guarded('[threads] could not carry the history of conversations left without mails:', () =>
      db.transaction(carryHistoryOfEmptiedThreads)(released),
    )
    guarded('[threads] could not read the threads of moved mails:', () =>
      Object.assign(
        counts,
        readThreadCounts(
          db,
          threadIdsOfPids(
            db,
            rows.map(row => row.pid),
          ),
        ),
      ),
    )
  }
  announceThreadCounts(counts)
}

/** The same for any number of rows, with the windows' turn in between. */
export async function settleAccountChanges(pids: readonly number[]): Promise<void> {
  const oldestFirst = () =>
    prepared<{ pid: number }>(
      db,
      `SELECT m.pid FROM mails AS m WHERE ${AMONG_PIDS} ORDER BY ifnull(m.date, 0), m.pid`,
    )
      .all(JSON.stringify(pids))
      .map(row => row.pid)
  await guarded('[threads] could not settle mails that changed their account:', () =>
    writeInPortions(oldestFirst(), portion => settleAccountChange(portion)),
  )
}

/** For rows that were stored without a thread, such as imported ones. */
export function threadNewRows(pids: Iterable<number>): void {
  settleAccountChange(pids)
}

/** Ask before the rows are deleted or moved, and hand the answer to `settleThreadsOf`. Never throws. */
export function threadsOfRows(pids: Iterable<number>): string[] {
  return guarded(
    '[threads] could not read the threads of mails about to go:',
    () => threadIdsOfPids(db, pids),
    [],
  )
}

/** Settles the threads and tells the windows. Never throws. */
export function settleThreadsOf(threadIds: readonly string[]): void {
  if (threadIds.length === 0) return
  guarded('[threads] settling the thread counts failed:', () =>
    announceThreadCounts(db.transaction(() => settleThreads(db, threadIds))()),
  )
}

function releaseFromOtherAccountThreads(pids: number[]): { counts: ThreadCounts; released: Membership[] } {
  const nodes = prepared<Membership>(
    db,
    `
    SELECT m.pid, node.thread_id AS threadId FROM mails AS m JOIN thread_messages AS node ON node.mail_pid = m.pid
    WHERE ${AMONG_PIDS} AND ${isForeign('node.thread_id')}
  `,
  ).all(JSON.stringify(pids))
  const released = prepared<Membership>(
    db,
    `
    SELECT m.pid, m.thread_id AS threadId FROM mails AS m
    WHERE ${AMONG_PIDS} AND +m.thread_id IS NOT NULL AND ${isForeign('m.thread_id')}
  `,
  ).all(JSON.stringify(pids))

  for (const { pid, threadId } of nodes)
    prepared(db, 'DELETE FROM thread_messages WHERE thread_id = ? AND mail_pid = ?').run(threadId, pid)
  for (const { pid } of released) prepared(db, 'UPDATE mails SET thread_id = NULL WHERE pid = ?').run(pid)
  return {
    released,
    counts: settleThreads(
      db,
      [...nodes, ...released].map(({ threadId }) => threadId),
    ),
  }
}

/** Oldest first, so that a reply finds the thread of a parent that moved with it. */
function unthreadedRows(pids: number[]) {
  return prepared<{ pid: number; accountId: number; accountType: string | null }>(
    db,
    `
    SELECT m.pid, m.mail_account_id AS accountId, account.account_type AS accountType
    FROM mails AS m LEFT JOIN mail_accounts AS account ON account.id = m.mail_account_id
    WHERE ${AMONG_PIDS} AND +m.thread_id IS NULL
    ORDER BY ifnull(m.date, 0), m.pid
  `,
  ).all(JSON.stringify(pids))
}

/** A conversation without mails is shown nowhere: its history goes where its mails went. */
function carryHistoryOfEmptiedThreads(released: Membership[]): void {
  const threadNow = prepared<{ id: string }>(
    db,
    'SELECT thread_id AS id FROM mails JOIN threads USING (thread_id) WHERE pid = ?',
  )
  for (const [threadId, rows] of Map.groupBy(released, row => row.threadId)) {
    if (prepared(db, 'SELECT 1 FROM mails WHERE thread_id = ?').get(threadId)) continue
    prepared(db, EVENTS_FOLLOW_THEIR_MAILS).run({ threadId })
    const heir = mostFrequent(rows.flatMap(({ pid }) => threadNow.get(pid)?.id ?? []))
    if (heir) prepared(db, 'UPDATE thread_events SET thread_id = ? WHERE thread_id = ?').run(heir, threadId)
  }
}

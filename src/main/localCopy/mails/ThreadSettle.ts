import type { Connection } from '#main/database/connection.ts'
import type { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { ThreadCounts } from '#main/threads/channels.ts'

// A node goes with its row. When that was one of several copies of a message, the message would drop out of its
// conversation. So whoever deletes rows reads their threads first and settles these afterwards.

const CHUNK_SIZE = 500

type Pool = Pick<typeof dbAsync, 'all' | 'batch'>
type CountRow = { id: string; count: number }

/** One node for each message that has none in its thread, on the lowest pid of its copies. */
const ADD_MISSING_NODES = `
  INSERT OR IGNORE INTO thread_messages (thread_id, mail_pid)
  SELECT m.thread_id, min(m.pid)
  FROM json_each(@threadIds) AS wanted
  JOIN threads ON threads.thread_id = wanted.value
  JOIN mails AS m ON m.thread_id = threads.thread_id
  WHERE NOT EXISTS (
      SELECT 1 FROM thread_messages AS node WHERE node.thread_id = m.thread_id AND node.mail_pid = m.pid
    )
    AND NOT (instr(ifnull(m.mail_identity, ''), '@') > 0 AND EXISTS (
      SELECT 1 FROM mails AS copy CROSS JOIN thread_messages AS node ON node.mail_pid = copy.pid
      WHERE node.thread_id = m.thread_id
        AND copy.mail_account_id = m.mail_account_id AND copy.mail_identity = m.mail_identity
    ))
  GROUP BY m.thread_id,
    CASE WHEN instr(m.mail_identity, '@') > 0 THEN m.mail_identity ELSE 'pid:' || m.pid END`

const CORRECT_COUNTS = `
  UPDATE threads SET number_of_mails = counted.nodes, updated_at = @now
  FROM (
    SELECT wanted.value AS thread_id,
      (SELECT count(*) FROM thread_messages AS node WHERE node.thread_id = wanted.value) AS nodes
    FROM json_each(@threadIds) AS wanted
  ) AS counted
  WHERE threads.thread_id = counted.thread_id AND threads.number_of_mails IS NOT counted.nodes`

const READ_COUNTS = `
  SELECT thread_id AS id, ifnull(number_of_mails, 0) AS count FROM threads
  WHERE thread_id IN (SELECT value FROM json_each(?))`

/** Takes the pids as a JSON list; to be asked before the rows are deleted. */
export const THREADS_OF_PIDS = `
  SELECT DISTINCT thread_id AS id FROM mails
  WHERE pid IN (SELECT value FROM json_each(?)) AND thread_id IS NOT NULL`

const watches = new Set<Set<string>>()

/**
 * Makes threads whole again after rows have left them: every message that is still there has a node, and
 * the counts are right. Throws on a database error; callers run it in the transaction of their own change.
 */
export function settleThreads(db: Connection, threadIds: Iterable<unknown>): ThreadCounts {
  const ids = beginSettle(threadIds)
  for (const { sql, params } of threadSettleQueries(ids, Date.now())) prepared(db, sql).run(...params)
  return readThreadCounts(db, ids)
}

/** The same in one transaction on the write worker. */
export async function settleThreadsAsync(pool: Pool, threadIds: Iterable<unknown>): Promise<ThreadCounts> {
  const ids = beginSettle(threadIds)
  if (ids.length === 0) return {}
  await pool.batch(threadSettleQueries(ids, Date.now()))
  return countsOf(await pool.all<CountRow>(READ_COUNTS, [JSON.stringify(ids)]))
}

export function readThreadCounts(db: Connection, threadIds: readonly string[]): ThreadCounts {
  return countsOf(prepared<CountRow>(db, READ_COUNTS).all(JSON.stringify(threadIds)))
}

/** Ask before the rows are deleted. */
export function threadIdsOfPids(db: Connection, pids: Iterable<number>): string[] {
  const rows = prepared<{ id: string }>(db, THREADS_OF_PIDS).all(JSON.stringify([...pids]))
  return rows.map(row => row.id)
}

/** Collects the threads that anybody settles until `stop`: a running build may write older counts over theirs. */
export function watchThreadSettles(): { stop(): string[] } {
  const settled = new Set<string>()
  watches.add(settled)
  return {
    stop() {
      watches.delete(settled)
      return [...settled]
    },
  }
}

/** For whoever writes the count of a thread without settling it. */
export function noteThreadsCounted(threadIds: readonly string[]): void {
  for (const watch of watches) for (const id of threadIds) watch.add(id)
}

export function announceThreadCounts(counts: ThreadCounts | null | undefined): void {
  if (counts && Object.keys(counts).length > 0) broadcast('thread-counts-updated', { counts })
}

function beginSettle(threadIds: Iterable<unknown>): string[] {
  const ids = [...new Set(threadIds)].filter((id): id is string => typeof id === 'string' && id !== '')
  noteThreadsCounted(ids)
  return ids
}

function threadSettleQueries(threadIds: readonly string[], now: number) {
  return chunkArray(threadIds, CHUNK_SIZE).flatMap(chunk => {
    const params = [{ threadIds: JSON.stringify(chunk), now }]
    return [
      { sql: ADD_MISSING_NODES, params },
      { sql: CORRECT_COUNTS, params },
    ]
  })
}

function countsOf(rows: readonly CountRow[]): ThreadCounts {
  return Object.fromEntries(rows.map(({ id, count }) => [id, count]))
}

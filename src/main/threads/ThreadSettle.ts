import type { Database } from 'better-sqlite3-multiple-ciphers'

const CHUNK_SIZE = 500

interface SettleQuery {
  sql: string
  params: { threadIds: string; now: number }
}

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
      SELECT 1 FROM thread_messages AS node JOIN mails AS copy ON copy.pid = node.mail_pid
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

/** The statements that settle the threads, to be run in this order, best in one transaction. */
export function threadSettleQueries(threadIds: readonly string[], now: number): SettleQuery[] {
  return chunksOf(threadIds).flatMap(chunk => {
    const params = { threadIds: JSON.stringify(chunk), now }
    return [
      { sql: ADD_MISSING_NODES, params },
      { sql: CORRECT_COUNTS, params },
    ]
  })
}

/**
 * Makes threads whole again after rows have left them: every message that is still there has a node, and
 * the counts are right. Returns the counts by thread id. Throws on a database error; callers run it in
 * the transaction of their own change.
 */
export function settleThreads(
  db: Database,
  threadIds: Iterable<unknown>,
  now = Date.now(),
): Record<string, number> {
  const ids = [...new Set(threadIds)].filter(id => typeof id === 'string' && id !== '') as string[]
  for (const { sql, params } of threadSettleQueries(ids, now)) db.prepare(sql).run(params)

  const read = db.prepare(`
    SELECT thread_id AS id, ifnull(number_of_mails, 0) AS count FROM threads
    WHERE thread_id IN (SELECT value FROM json_each(?))
  `)
  const rows = chunksOf(ids).flatMap(
    chunk => read.all(JSON.stringify(chunk)) as { id: string; count: number }[],
  )
  return Object.fromEntries(rows.map(({ id, count }) => [id, count]))
}

function chunksOf(ids: readonly string[]): string[][] {
  const chunks: string[][] = []
  for (let start = 0; start < ids.length; start += CHUNK_SIZE)
    chunks.push(ids.slice(start, start + CHUNK_SIZE))
  return chunks
}

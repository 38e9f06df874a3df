import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { QUEUED_MOVE_TYPES, sqlListOf } from './actionTypes.ts'
import { usablePids } from './payloads.ts'

// The mails that a queued move still names. Nothing here catches an error, so that a failure never reads as "none".

/** What can never run any more moves nothing; a snooze is reconciled whatever it stumbled over. */
const PIDS_OF_UNFINISHED_MOVES = `
  SELECT mail_pid FROM pending_action_mails AS named CROSS JOIN pending_actions ON id = action_id
  WHERE mail_pid > 0 AND (
    action_type = 'snooze_reconciliation'
    OR action_type IN (${sqlListOf(QUEUED_MOVE_TYPES)})
      AND ifnull(last_error, '') NOT LIKE 'dependency:%' AND ifnull(last_error, '') NOT LIKE 'uidvalidity:%'
  )`

export function allPidsWithUnfinishedMoves(db: Connection): Set<number> {
  return readPids(db, PIDS_OF_UNFINISHED_MOVES)
}

/** Those of the pids. Cheap, however long the queue is. */
export function pidsWithUnfinishedMoves(db: Connection, pids: Iterable<unknown>): Set<number> {
  const wanted = usablePids(pids)
  if (wanted.length === 0) return new Set()
  const sql = `${PIDS_OF_UNFINISHED_MOVES} AND mail_pid IN (SELECT value FROM json_each(?))`
  return readPids(db, sql, JSON.stringify(wanted))
}

export function hasUnfinishedMoveForPid(db: Connection, pid: unknown): boolean {
  return pidsWithUnfinishedMoves(db, [pid]).size > 0
}

function readPids(db: Connection, sql: string, ...params: unknown[]): Set<number> {
  return new Set(
    prepared<{ mail_pid: number }>(db, sql)
      .all(...params)
      .map(row => row.mail_pid),
  )
}

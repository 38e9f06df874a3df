import type { Connection } from '#main/database/connection.ts'
import { actionMailPids } from './PendingFlagActions.ts'

// The row of a queued move lies in the target folder already, but still under its uid in the source folder.

/** What can never run any more moves nothing; a snooze is reconciled whatever it stumbled over. */
const UNFINISHED_MOVES = `
  SELECT payload FROM pending_actions
  WHERE status IN ('pending', 'processing', 'failed') AND (
    action_type = 'snooze_reconciliation'
    OR action_type IN ('move_to_trash', 'move_to_archive', 'move_to_junk', 'move_to_mailbox')
      AND ifnull(last_error, '') NOT LIKE 'dependency:%' AND ifnull(last_error, '') NOT LIKE 'uidvalidity:%'
  )`

/** Every mail that a queued move still names. Throws, so that a failure never reads as "none". */
export function allPidsWithUnfinishedMoves(db: Connection): Set<number> {
  const payloads = db.prepare(UNFINISHED_MOVES).all() as { payload: unknown }[]
  return new Set(payloads.flatMap(({ payload }) => actionMailPids(payload)))
}

import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { FLAG_WRITING_ACTION_TYPES, sqlListOf } from './actionTypes.ts'
import { listIn, usablePids } from './payloads.ts'

// While a queued action still has to write a mail's flags, the local ones are newer than the server's, and no
// sync may write the server's view over them.

/** Failed actions count too: the user may still send them again. */
const PIDS_OF_FLAG_ACTIONS = `
  SELECT mail_pid FROM pending_actions CROSS JOIN pending_action_mails ON action_id = id
  WHERE mail_pid > 0 AND action_type IN (${sqlListOf(FLAG_WRITING_ACTION_TYPES)})
    AND (@accountId IS NULL OR mail_account_id = @accountId)`

/** The mails a queued action names, each once; a payload that cannot be read names none. */
export function actionMailPids(payload: unknown): number[] {
  const { mailPids, mail_pid } = parseRowJsonObject(payload)
  return usablePids([...listIn(mailPids), mail_pid])
}

/** The mails of one account whose flags the queue still owns. */
export function pidsWithPendingFlagActions(db: Connection, mailAccountId: unknown): Set<number> {
  const isAccountId = Number.isFinite(mailAccountId) && Number(mailAccountId) > 0
  return isAccountId ? readPids(db, Number(mailAccountId)) : new Set()
}

/** The same over every account, for callers that know only a pid. */
export function pidsWithPendingFlagActionsAllAccounts(db: Connection): Set<number> {
  return readPids(db, null)
}

function readPids(db: Connection, accountId: number | null): Set<number> {
  const rows = prepared<{ mail_pid: number }>(db, PIDS_OF_FLAG_ACTIONS).all({ accountId })
  return new Set(rows.map(row => row.mail_pid))
}

/** Takes the flags out of a row update for a mail whose flags the queue still owns. */
export function dropQueueOwnedFlagColumns(update: Record<string, unknown>): void {
  delete update.flags
  delete update.flag_color
}

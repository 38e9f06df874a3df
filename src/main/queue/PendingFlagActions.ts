import type { Connection } from '#main/database/connection.ts'

// While a queued action still has to write a mail's flags, the local ones are newer than the server's, and no
// sync may write the server's view over them.

const FLAG_WRITING_ACTION_TYPES = [
  'set_seen',
  'set_unseen',
  'set_seen_bulk',
  'set_unseen_bulk',
  'mark_all_read',
  'set_flag_color',
  'remove_flag_color',
  'set_flag_color_bulk',
  'remove_flag_color_bulk',
  'add_tag',
  'remove_tag',
]

/** Failed actions count too: the user may still send them again. */
const UNFINISHED_FLAG_ACTIONS = `
  SELECT payload FROM pending_actions
  WHERE status IN ('pending', 'processing', 'failed')
    AND action_type IN (${FLAG_WRITING_ACTION_TYPES.map(type => `'${type}'`).join(', ')})
    AND (@accountId IS NULL OR mail_account_id = @accountId)`

/** The mails a queued action names, each once; a payload that cannot be read names none. */
export function actionMailPids(payload: unknown): number[] {
  try {
    const { mailPids, mail_pid }: Record<string, unknown> =
      typeof payload === 'string' ? JSON.parse(payload) : payload
    const pids = [...(Array.isArray(mailPids) ? mailPids : []), mail_pid].map(Number)
    return [...new Set(pids.filter(pid => Number.isInteger(pid) && pid > 0))]
  } catch {
    return []
  }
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

/** A queue that cannot be read protects nothing: the sync goes on. */
function readPids(db: Connection, accountId: number | null): Set<number> {
  try {
    const rows = db.prepare(UNFINISHED_FLAG_ACTIONS).all({ accountId }) as { payload: unknown }[]
    return new Set(rows.flatMap(row => actionMailPids(row.payload)))
  } catch (error) {
    console.warn('[sync] Could not read queued flag actions:', error)
    return new Set()
  }
}

/** Takes the flags out of a row update for a mail whose flags the queue still owns. */
export function dropQueueOwnedFlagColumns(update: Record<string, unknown>): void {
  delete update.flags
  delete update.flag_color
}

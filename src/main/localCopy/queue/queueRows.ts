import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import type { QueuedAction } from './actionTypes.ts'
import { actionMailPids } from './PendingFlagActions.ts'

/**
 * The actions that meet an SQL condition, in the queue's order. A finished action is deleted, so every row is
 * unfinished; a failed one still stands for what the user wants. An unreadable payload reads as empty.
 */
export function readActions(db: Connection, condition = 'TRUE', ...params: unknown[]): QueuedAction[] {
  return prepared<QueuedAction>(
    db,
    `SELECT * FROM pending_actions WHERE ${condition} ORDER BY created_at, id`,
  )
    .all(...params)
    .map(row => ({ ...row, payload: parseRowJsonObject(row.payload) }))
}

export function readAction(db: Connection, id: number): QueuedAction | undefined {
  return readActions(db, 'id = ?', id)[0]
}

const NAMES_A_MAIL = `
  id IN (SELECT action_id FROM pending_action_mails WHERE mail_pid IN (SELECT value FROM json_each(@pids)))`

/**
 * Those that name one of the mails. Thousands of changes may wait, so the others are not looked at: `IS TRUE` keeps
 * the planner off the index that the condition would use.
 */
export function readActionsFor(db: Connection, pids: Iterable<number>, condition = 'TRUE'): QueuedAction[] {
  return readActions(db, `${NAMES_A_MAIL} AND (${condition}) IS TRUE`, { pids: JSON.stringify([...pids]) })
}

/** Those of them that stand behind the action. */
export function readActionsBehindFor(
  db: Connection,
  { created_at, id }: Pick<QueuedAction, 'created_at' | 'id'>,
  pids: readonly number[],
): QueuedAction[] {
  const condition = `(created_at, id) > (@created_at, @id) AND ${NAMES_A_MAIL}`
  return readActions(db, condition, { created_at, id, pids: JSON.stringify(pids) })
}

/** Those too that name a mail of one of those, and so on. */
export function readChainBehind(
  db: Connection,
  action: Pick<QueuedAction, 'created_at' | 'id'>,
  pids: readonly number[],
): QueuedAction[] {
  const chain = new Map<number, QueuedAction>()
  const seen = new Set<number>()
  for (let next = new Set(pids); next.size > 0; next = next.difference(seen)) {
    for (const pid of next) seen.add(pid)
    const found = readActionsBehindFor(db, action, [...next])
    for (const later of found) chain.set(later.id, later)
    next = new Set(found.flatMap(({ payload }) => actionMailPids(payload)))
  }
  return [...chain.values()].sort((a, b) => a.created_at - b.created_at || a.id - b.id)
}

/** Deletes the action together with the uids that were handed to it. */
export function deleteAction(db: Connection, id: number): void {
  prepared(db, 'DELETE FROM replay_uid_overrides WHERE action_id = ?').run(id)
  prepared(db, 'DELETE FROM pending_actions WHERE id = ?').run(id)
}

export function failAction(db: Connection, id: number, lastError: string): void {
  const sql = `UPDATE pending_actions SET status = 'failed', last_error = ?, processed_at = ? WHERE id = ?`
  prepared(db, sql).run(lastError, Date.now(), id)
}

/** Gives the action another content and a fresh start; with `lastError` it waits for the user. */
export function rewriteAction(
  db: Connection,
  { id, action_type, payload }: Pick<QueuedAction, 'id' | 'action_type' | 'payload'>,
  lastError?: string,
): void {
  prepared(
    db,
    `
    UPDATE pending_actions SET action_type = ?, payload = ?, status = 'pending', attempts = 0, last_error = NULL,
      processed_at = NULL, revision = revision + 1
    WHERE id = ?
  `,
  ).run(action_type, JSON.stringify(payload), id)
  if (lastError) failAction(db, id, lastError)
}

/** The id of the snooze that waits for this action to move its mail. */
export function findSnoozeLinkedToAction(db: Connection, actionId: number): number | null {
  return (
    prepared<{ id: number }>(db, 'SELECT id FROM snoozed_mails WHERE queued_move_action_id = ?').get(actionId)
      ?.id ?? null
  )
}

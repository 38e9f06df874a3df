import type { Connection } from '#main/database/connection.ts'
import { allPidsWithUnfinishedMoves } from './PendingMoveActions.ts'

export interface GhostRow {
  pid: number
  /** Where the row is expected to be; one that is elsewhere by now stays. */
  mailboxId: string
  uid: number
  /** The row that holds the same mail. */
  holderPid?: number
}

/**
 * Removes rows of `mails` whose message another row stands for, and returns those it removed. Snoozes and history
 * pass to that row. A row that a queued move names stays. Throws on a database error, so run it in a transaction.
 */
export function dropMovedGhostRows(
  db: Connection,
  accountId: number,
  ghosts: readonly GhostRow[],
): { pid: number; mailboxId: string }[] {
  const moving = allPidsWithUnfinishedMoves(db)
  const doomed = new Set(ghosts.map(ghost => ghost.pid))
  return ghosts
    .filter(ghost => !moving.has(ghost.pid) && dropGhost(db, accountId, ghost, doomed))
    .map(({ pid, mailboxId }) => ({ pid, mailboxId }))
}

function dropGhost(db: Connection, accountId: number, ghost: GhostRow, doomed: ReadonlySet<number>): boolean {
  const row = db
    .prepare(`
      SELECT mail_identity AS identity FROM mails
      WHERE pid = @pid AND mail_account_id = @accountId AND mailbox_id = @mailboxId AND uid = @uid
    `)
    .get({ pid: ghost.pid, accountId, mailboxId: ghost.mailboxId, uid: ghost.uid }) as
    | { identity: string | null }
    | undefined
  if (!row) return false

  const survivor = survivorOf(db, accountId, ghost, row.identity, doomed)
  if (survivor !== undefined) handOver(db, ghost.pid, survivor)
  for (const sql of [
    'DELETE FROM attachments WHERE mail_pid = ?',
    'DELETE FROM thread_messages WHERE mail_pid = ?',
    'DELETE FROM thread_events WHERE mail_pid = ?',
    'DELETE FROM snoozed_mails WHERE mail_pid = ? AND identity IS NULL',
    // With an identity the snooze lives on and finds its mail again.
    'UPDATE snoozed_mails SET mail_pid = NULL WHERE mail_pid = ?',
  ]) {
    db.prepare(sql).run(ghost.pid)
  }
  return db.prepare('DELETE FROM mails WHERE pid = ?').run(ghost.pid).changes > 0
}

function survivorOf(
  db: Connection,
  accountId: number,
  ghost: GhostRow,
  identity: string | null,
  doomed: ReadonlySet<number>,
): number | undefined {
  const isAlive = db.prepare('SELECT 1 FROM mails WHERE pid = ? AND mail_account_id = ?')
  const { holderPid } = ghost
  if (holderPid !== undefined && !doomed.has(holderPid) && isAlive.get(holderPid, accountId)) return holderPid
  // A made-up id may be shared by different mails.
  if (!identity?.includes('@')) return undefined
  const twins = db
    .prepare('SELECT pid FROM mails WHERE mail_account_id = ? AND mail_identity = ? ORDER BY pid')
    .pluck()
    .all(accountId, identity) as number[]
  return twins.find(pid => !doomed.has(pid))
}

function handOver(db: Connection, ghost: number, survivor: number): void {
  const pids = { ghost, survivor }
  db.prepare(`
    UPDATE snoozed_mails SET mail_pid = @survivor
    WHERE mail_pid = @ghost AND NOT EXISTS (SELECT 1 FROM snoozed_mails WHERE mail_pid = @survivor)
  `).run(pids)
  db.prepare(`
    UPDATE thread_events SET mail_pid = @survivor
    WHERE mail_pid = @ghost AND NOT (event_type = 'reaction' AND EXISTS (
      SELECT 1 FROM thread_events WHERE mail_pid = @survivor AND event_type = 'reaction'
    ))
  `).run(pids)
}

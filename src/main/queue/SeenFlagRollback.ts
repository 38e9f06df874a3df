import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { Mail } from '#main/foundation/Mail.ts'

// Takes back a change of the read state that the server's folder cannot store. `wasAddSeen` says what was
// written, not what to write. Both functions return the pids that they changed, and never throw.

export function rollbackSeenByUids(
  db: Connection,
  mailboxId: string,
  uids: Iterable<number>,
  wasAddSeen: boolean,
): number[] {
  const condition = 'mailbox_id = ? AND uid > 0 AND uid IN (SELECT value FROM json_each(?))'
  return rollBack(db, condition, [mailboxId, JSON.stringify([...uids])], wasAddSeen)
}

export function rollbackSeenByPids(db: Connection, pids: Iterable<number>, wasAddSeen: boolean): number[] {
  return rollBack(db, 'pid IN (SELECT value FROM json_each(?))', [JSON.stringify([...pids])], wasAddSeen)
}

function rollBack(db: Connection, condition: string, params: string[], wasAddSeen: boolean): number[] {
  const invert = () => {
    const sql = `SELECT pid, flags FROM mails WHERE ${condition} AND +is_seen = ?`
    const rows = prepared<{ pid: number; flags: unknown }>(db, sql).all(...params, Number(wasAddSeen))
    for (const { pid, flags } of rows) {
      const inverted = JSON.stringify([...Mail.withSeenFlag(flags, !wasAddSeen)])
      prepared(db, 'UPDATE mails SET flags = ? WHERE pid = ?').run(inverted, pid)
    }
    return rows.map(row => row.pid)
  }
  return guarded('[SeenRollback] rollback failed:', () => db.transaction(invert)(), [])
}

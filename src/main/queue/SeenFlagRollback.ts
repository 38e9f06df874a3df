import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { Mail } from '#main/foundation/records/Mail.ts'

/**
 * Takes back a change of the read state that the server's folder cannot store. `wasAddSeen` says what was
 * written, not what to write. Returns the pids that it changed, and never throws.
 */
export function rollbackSeenByPids(db: Connection, pids: Iterable<number>, wasAddSeen: boolean): number[] {
  const invert = () => {
    const sql = 'SELECT pid, flags FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND +is_seen = ?'
    const rows = prepared<{ pid: number; flags: unknown }>(db, sql).all(
      JSON.stringify([...pids]),
      Number(wasAddSeen),
    )
    for (const { pid, flags } of rows) {
      const inverted = JSON.stringify([...Mail.withSeenFlag(flags, !wasAddSeen)])
      prepared(db, 'UPDATE mails SET flags = ? WHERE pid = ?').run(inverted, pid)
    }
    return rows.map(row => row.pid)
  }
  return guarded('[SeenRollback] rollback failed:', () => db.transaction(invert)(), [])
}

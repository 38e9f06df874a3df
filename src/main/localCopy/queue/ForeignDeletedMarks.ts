import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { parseRowFlagsArray } from '#main/foundation/rowShaping.ts'

// MOVE and COPY take a mail's flags along. A \Deleted that another program left would travel into the target,
// where the next EXPUNGE by anybody removes the mail.

/** In the stored spelling or the server's. */
function isDeletedFlag(flag: unknown): boolean {
  return normalizeImapflowValue(flag) === 'deleted'
}

/** For an APPEND of flags as the server reported them: a keyword "Deleted" without a backslash stays. */
export function withoutDeletedFlag(flags: Iterable<string> | null | undefined): string[] {
  return [...(flags ?? [])].filter(flag => flag.toLowerCase() !== '\\deleted')
}

/** Takes flags as a list, a set or JSON text, like the next two. */
export function flagsHaveDeletedMark(flags: unknown): boolean {
  return parseRowFlagsArray(flags).some(isDeletedFlag)
}

function withoutDeletedMark(flags: unknown): string[] {
  return parseRowFlagsArray(flags).filter(flag => !isDeletedFlag(flag))
}

/** For a row that adopts the flags of another copy of its mail: the mark belongs to one copy. */
export function withOwnDeletedMark(flags: unknown, rowFlags: unknown): string[] {
  return [...withoutDeletedMark(flags), ...(flagsHaveDeletedMark(rowFlags) ? ['deleted'] : [])]
}

/** Throws when it cannot be read: a mail must not move with its mark. */
export function pidsWithDeletedMark(db: Connection, pids: Iterable<number>): Set<number> {
  return new Set(markedRows(db, pids).map(row => row.pid))
}

/** Returns how many rows changed. Never throws. */
export function dropDeletedMarkFromRows(db: Connection, pids: Iterable<number>): number {
  let changed = 0
  guarded('[deleted-mark] could not take \\Deleted off the rows:', () => {
    for (const { pid, flags } of markedRows(db, pids)) {
      const update = prepared(db, 'UPDATE mails SET flags = ? WHERE pid = ?')
      changed += update.run(JSON.stringify(withoutDeletedMark(flags)), pid).changes
    }
  })
  return changed
}

function markedRows(db: Connection, pids: Iterable<number>) {
  const sql =
    "SELECT pid, flags FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND flags LIKE '%deleted%'"
  return prepared<{ pid: number; flags: unknown }>(db, sql)
    .all(JSON.stringify([...pids]))
    .filter(row => flagsHaveDeletedMark(row.flags))
}

import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { beginWithRows } from '#main/queue/WorkInProgress.ts'

// Read and written in one statement, so that a sync which writes the same row cannot come in between.
export const CHANGE_ROW_FLAGS = `
  UPDATE mails SET flags = (
    SELECT json_group_array(value) FROM (
      SELECT value FROM json_each(iif(json_valid(mails.flags), mails.flags, '[]'))
      WHERE lower(ltrim(value, '\\')) NOT IN (SELECT value FROM json_each(?))
      UNION ALL SELECT value FROM json_each(?)
    )
  )
  WHERE pid IN (SELECT value FROM json_each(?))`

interface FlagChange {
  add?: readonly string[]
  remove?: readonly string[]
}

export function rowFlagParams(pids: readonly number[], { add = [], remove = [] }: FlagChange): string[] {
  return [normalizeFlagList([...add, ...remove]), normalizeFlagList(add), pids].map(list =>
    JSON.stringify(list),
  )
}

/**
 * Adds and removes flags, in any spelling, on the write worker; on the main thread only when that fails. `owed` is
 * what the server is owed for it meanwhile. Returns how to end that.
 */
export async function changeRowFlags(
  pids: readonly number[],
  change: FlagChange,
  owed: readonly Statement[] = [],
): Promise<() => Promise<void>> {
  const params = rowFlagParams(pids, change)
  try {
    return await beginWithRows(owed, { sql: CHANGE_ROW_FLAGS, params })
  } catch (error) {
    console.warn('A write of flags failed on the worker, trying on the main thread:', error)
    // What is owed is nobody's work then, so the queue takes it up.
    db.transaction(() => {
      db.prepare(CHANGE_ROW_FLAGS).run(...params)
      for (const { sql, params } of owed) db.prepare(sql).run(params)
    })()
    return async () => {}
  }
}

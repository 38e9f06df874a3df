import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { begunChange } from '#main/queue/begunChanges.ts'
import { beginWithRows, type EndWork } from '#main/queue/WorkInProgress.ts'

// Read and written in one statement, so that a sync which writes the same row cannot come in between.
const CHANGE_ROW_FLAGS = `
  UPDATE mails SET flags = (
    SELECT json_group_array(value) FROM (
      SELECT value FROM json_each(iif(json_valid(mails.flags), mails.flags, '[]'))
      WHERE lower(ltrim(value, '\\')) NOT IN (SELECT value FROM json_each(?))
      UNION ALL SELECT value FROM json_each(?)
    )
  )
  WHERE pid IN (SELECT value FROM json_each(?))`

const CHANGE_ROW_COLORS = 'UPDATE mails SET flag_color = ? WHERE pid IN (SELECT value FROM json_each(?))'

/** Every other write waits while these are written. */
const ROWS_AT_ONCE = 200

interface FlagChange {
  add?: readonly string[]
  remove?: readonly string[]
  /** Left out, the rows keep theirs. */
  color?: string | null
}

function statementsFor(pids: readonly number[], { add = [], remove = [], color }: FlagChange): Statement[] {
  const lists = [normalizeFlagList([...add, ...remove]), normalizeFlagList(add), pids]
  const flags = { sql: CHANGE_ROW_FLAGS, params: lists.map(list => JSON.stringify(list)) }
  return color === undefined
    ? [flags]
    : [flags, { sql: CHANGE_ROW_COLORS, params: [color, JSON.stringify(pids)] }]
}

let lastChange: Promise<unknown> = Promise.resolve()

/**
 * Adds and removes flags, in any spelling, on the write worker; on the main thread only when that fails. `owed` is
 * what the server is owed for it meanwhile, worked out when the change has its turn. Returns how to end that. Changes of many rows are written in portions, and
 * each after the one before, so that the last word stands.
 */
export function changeRowFlags(
  pids: readonly number[],
  change: FlagChange,
  owed: () => Promise<readonly Statement[]> | readonly Statement[] = () => [],
): Promise<EndWork> {
  const done = lastChange.then(async () => writeRowFlags(pids, change, await owed()))
  lastChange = done.catch(() => {})
  return done
}

async function writeRowFlags(
  pids: readonly number[],
  change: FlagChange,
  owed: readonly Statement[],
): Promise<EndWork> {
  if (pids.length === 0) return async () => {}
  const [first = [], ...others] = chunkArray(pids, ROWS_AT_ONCE).map(chunk => statementsFor(chunk, change))
  const { begin, end: endChange } = begunChange('flags', { pids, ...change })
  if (others.length > 0) first.push(...begin)
  others.at(-1)?.push(...endChange)
  let end: EndWork | undefined
  try {
    end = await beginWithRows(owed, first)
    for (const statements of others) await dbAsync.batch(statements)
    return end
  } catch (error) {
    console.warn('A write of flags failed on the worker, trying on the main thread:', error)
    // What is owed and not begun yet is nobody's work then, so the queue takes it up.
    db.transaction(() => {
      for (const { sql, params = [] } of [...statementsFor(pids, change), ...(end ? endChange : owed)])
        db.prepare(sql).run(params)
    })()
    return end ?? (async () => {})
  }
}

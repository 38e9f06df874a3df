import { parseRow } from '#main/foundation/rowShaping.ts'
import type { Connection } from './connection.ts'
import { isLockTimingEnabled, timedAutocommitRun } from './lockTiming.ts'

/**
 * From now on rows read through this connection come shaped: JSON columns parsed,
 * `flags` as a set. Rows of the worker lanes come raw; `parseRow` gives them the
 * same shape.
 */
export function shapeStatements(conn: Connection): void {
  const timing = isLockTimingEnabled()
  const prepare = conn.prepare.bind(conn)
  conn.prepare = ((sql: string) => {
    const statement = prepare(sql)
    const { get, all, iterate, run } = statement
    statement.get = (...params) => parseRow(get.apply(statement, params))
    statement.all = (...params) => all.apply(statement, params).map(parseRow)
    statement.iterate = function* (...params) {
      for (const row of iterate.apply(statement, params)) yield parseRow(row)
    }
    Object.defineProperty(statement, Symbol.iterator, { value: () => statement.iterate() })
    if (timing) statement.run = timedAutocommitRun(conn, sql, statement.reader, run.bind(statement))
    return statement
  }) as typeof conn.prepare
}

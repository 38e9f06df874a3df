import type { Statement } from 'better-sqlite3-multiple-ciphers'
import type { Connection } from './connection.ts'

const statementsOf = new WeakMap<Connection, Map<string, Statement>>()

/**
 * The statement for a fixed SQL text, compiled once for each connection: compiling a write of `mails` with its
 * indexes and triggers costs more than running it. Statements are shared, so don't `pluck` or `iterate` them.
 */
export function prepared<Row = unknown>(db: Connection, sql: string): Statement<unknown[], Row> {
  // What a quit has cut off ends after the database was closed.
  if (!db) throw new Error('The database is closed')
  let statements = statementsOf.get(db)
  if (!statements) {
    statements = new Map()
    statementsOf.set(db, statements)
  }
  let statement = statements.get(sql)
  if (!statement) {
    statement = db.prepare(sql)
    statements.set(sql, statement)
  }
  return statement as Statement<unknown[], Row>
}

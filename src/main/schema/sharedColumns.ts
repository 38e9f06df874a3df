import type { Connection } from '#main/database/connection.ts'
import { columnsOf } from '#main/database/schemaProbes.ts'

/** The columns that a rebuilt table takes over from the old one, as a list for SQL. */
export function sharedColumns(db: Connection, table: string, oldTable: string): string {
  const known = columnsOf(db, table)
  return [...columnsOf(db, oldTable)].filter(column => known.has(column)).join(', ')
}

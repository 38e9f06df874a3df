import type { Connection } from '#main/database/connection.ts'
import { columnsOf, createdNow } from '#main/database/schemaProbes.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'

export interface ColumnSpec {
  name: string
  /** Type, NOT NULL and DEFAULT, as they stand in a CREATE TABLE. */
  def: string
}

// Names and definitions go into the SQL text, so nothing but these forms may pass.
const SQL_IDENTIFIER = /^[a-z_][a-z0-9_]*$/i
const COLUMN_DEFINITION =
  /^(INTEGER|TEXT|REAL|BLOB|NUMERIC)( NOT NULL)?( DEFAULT (-?\d+(\.\d+)?|NULL|'[^']*'))?$/i

/** The columns as a CREATE TABLE lists them. */
export function columnsSql(columns: readonly ColumnSpec[]): string {
  return columns.map(({ name, def }) => `${name} ${def}`).join(',\n  ')
}

/** Creates a table that earlier versions lack, with its indexes. */
export function addTable(db: Connection, table: string, sql: string): void {
  if (createdNow(db, table, () => db.exec(sql))) migrationLog.info(`[Migration] Created ${table}`)
}

/** Adds the columns a table still lacks, and returns their names. Never throws: the columns behind a failed one come too. */
export function addColumnsIfMissing(db: Connection, table: string, columns: readonly ColumnSpec[]): string[] {
  const present = columnsOf(db, table)
  const added: string[] = []
  for (const { name, def } of columns) {
    tryStep(`Failed to add ${name} column to ${table}`, () => {
      if (![table, name].every(text => SQL_IDENTIFIER.test(text)) || !COLUMN_DEFINITION.test(def)) {
        throw new Error(`Invalid column spec for ${table}.${name}`)
      }
      if (present.has(name.toLowerCase())) return
      db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${def}`)
      added.push(name)
      migrationLog.info(`Added ${name} column to ${table} table`)
    })
  }
  return added
}

/**
 * Adds one column and fills it, in one transaction: a process that ends in between finds the column missing
 * at its next start and does both again. A fill that fails leaves the column there and is logged with `failure`.
 */
export function addFilledColumn(
  db: Connection,
  table: string,
  column: ColumnSpec,
  fill: () => void,
  failure: string,
): void {
  if (columnsOf(db, table).has(column.name)) return
  db.transaction(() => {
    if (addColumnsIfMissing(db, table, [column]).length > 0) tryStep(failure, db.transaction(fill))
  }).immediate()
}

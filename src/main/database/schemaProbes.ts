import type { Connection } from './connection.ts'

export function tableExists(db: Connection, name: string): boolean {
  return db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined
}

export function isEmpty(db: Connection, table: string): boolean {
  return db.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get() === undefined
}

/** The CREATE statement a table was made with, comments and spacing included; '' when there is no such table. */
export function storedSql(db: Connection, table: string): string {
  const row = db.prepare("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?").get(table)
  return (row as { sql: string } | undefined)?.sql ?? ''
}

/** The table's column names in lower case, generated columns included; empty for a table that does not exist. */
export function columnsOf(db: Connection, table: string): Set<string> {
  const rows = db.prepare('SELECT name FROM pragma_table_xinfo(?)').all(table) as { name: string }[]
  return new Set(rows.map(row => row.name.toLowerCase()))
}

/** Whether the table has a column of exactly this name, generated or stored. */
export function hasColumn(db: Connection, table: string, column: string): boolean {
  return db.prepare('SELECT 1 FROM pragma_table_xinfo(?) WHERE name = ?').get(table, column) !== undefined
}

/** Runs the creation of a table and tells whether the table is new. */
export function createdNow(db: Connection, table: string, create: () => void): boolean {
  const existed = tableExists(db, table)
  create()
  return !existed
}

/**
 * Makes the triggers what the given texts say (everything behind their name). One that is so already stays as
 * it is: a start that has nothing to change writes nothing.
 */
export function ensureTriggers(db: Connection, triggers: Readonly<Record<string, string>>): void {
  const stored = db.prepare("SELECT sql FROM sqlite_master WHERE type = 'trigger' AND name = ?").pluck()
  const outdated = Object.entries(triggers)
    .map(([name, body]) => ({ name, sql: `CREATE TRIGGER ${name} ${body}` }))
    .filter(({ name, sql }) => stored.get(name) !== sql)
  if (outdated.length === 0) return
  db.transaction(() => {
    for (const { name, sql } of outdated) db.exec(`DROP TRIGGER IF EXISTS ${name}; ${sql}`)
  })()
}

/**
 * Takes the triggers off tables whose rows are about to be copied and returns what makes them again: they would take
 * the copy for new rows.
 */
export function takeTriggers(db: Connection, tables: readonly string[]): string[] {
  const triggers = db
    .prepare(`
      SELECT name, sql FROM sqlite_master
      WHERE type = 'trigger' AND tbl_name IN (SELECT value FROM json_each(?)) ORDER BY rowid
    `)
    .all(JSON.stringify(tables)) as { name: string; sql: string }[]
  for (const { name } of triggers) db.exec(`DROP TRIGGER "${name}"`)
  return triggers.map(({ sql }) => sql)
}

/**
 * Runs the replacement of a table in one transaction, with foreign keys off so that dropping the old
 * table deletes nothing elsewhere. With `legacyAlterTable` a rename leaves the foreign keys and triggers
 * of other tables naming the table by its own name. A failure undoes the whole work and propagates.
 */
export function rebuildTable(
  db: Connection,
  work: () => void,
  options: { legacyAlterTable?: boolean } = {},
): void {
  db.exec('PRAGMA foreign_keys = OFF')
  if (options.legacyAlterTable) db.exec('PRAGMA legacy_alter_table = ON')
  try {
    db.transaction(work).immediate()
  } finally {
    if (options.legacyAlterTable) db.exec('PRAGMA legacy_alter_table = OFF')
    db.exec('PRAGMA foreign_keys = ON')
  }
}

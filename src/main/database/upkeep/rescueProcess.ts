import { codeOf, errorMessage, guarded } from '#main/foundation/failures.ts'
import { type Connection, openConnection, registerSqliteFunctions } from '../connection.ts'

/** Reads a damaged database in a process of its own; see `rescueDatabaseFile`. */
export interface RescueOrder {
  path: string
  copy: string
  key: string | null
}

export interface RescueFailure {
  code: string
  message: string
}

/** Long cells of the mails, which are stored again from their messages. No other row is of use without all of its cells. */
const STORED_AGAIN = ['"mail_body"', '"body_search_text"']
/** Sought in vain, one by one, where a page is gone that may have held any of them. */
const MAX_LOST_ROWS = 1_000_000
const CACHE_KIB = 256 * 1024

interface Entry {
  type: string
  name: string
  sql: string
}

/**
 * Copies what can be read into a new file: whole tables, else their rows. What the schema's set-up makes again is left to
 * it: the search indexes, the triggers and the views.
 */
function rescue({ path, copy, key }: RescueOrder): void {
  const conn = openConnection(copy, key)
  registerSqliteFunctions(conn)
  conn.pragma('journal_mode = MEMORY')
  conn.pragma('synchronous = OFF')
  conn.pragma('foreign_keys = OFF')
  // The user waits for it, and the app has yet to load.
  conn.pragma(`cache_size = -${CACHE_KIB}`)
  conn.prepare('ATTACH ? AS damaged KEY ?').run(path, key === null ? '' : `x'${key}'`)
  const entries = conn
    .prepare<[], Entry>("SELECT type, name, sql FROM damaged.sqlite_schema WHERE sql <> '' ORDER BY rowid")
    .all()
  const searchIndexes = entries.filter(({ sql }) => /^CREATE VIRTUAL/i.test(sql)).map(({ name }) => name)
  const isOfSearch = (name: string) =>
    searchIndexes.some(index => name === index || name.startsWith(`${index}_`))
  const tables = entries.filter(
    ({ type, name }) => type === 'table' && !name.startsWith('sqlite_') && !isOfSearch(name),
  )
  const indexes = entries.filter(({ type }) => type === 'index')
  const isUnique = ({ sql }: Entry) => /^CREATE UNIQUE/i.test(sql)
  for (const { sql } of tables) conn.exec(sql)
  // A damaged one may have let a row in twice, and with both in the table, the schema's set-up could never make it again.
  createIndexes(conn, indexes.filter(isUnique))
  for (const { name } of tables) copyTable(conn, name)
  if (entries.some(({ name }) => name === 'sqlite_sequence'))
    readable(() =>
      conn.exec(`INSERT INTO main.sqlite_sequence SELECT * FROM damaged.sqlite_sequence AS old
        WHERE NOT EXISTS (SELECT 1 FROM main.sqlite_sequence WHERE name = old.name);
        UPDATE main.sqlite_sequence AS new SET seq = max(seq, ifnull((
          SELECT seq FROM damaged.sqlite_sequence WHERE name = new.name), 0))`),
    )
  createIndexes(
    conn,
    indexes.filter(index => !isUnique(index)),
  )
  conn.close()
}

function createIndexes(conn: Connection, indexes: Entry[]): void {
  for (const { name, sql } of indexes)
    guarded(`[DB] The index ${name} is left to the schema's set-up:`, () => conn.exec(sql))
}

function copyTable(conn: Connection, table: string): void {
  const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`
  const from = `FROM damaged.${quoted(table)}`
  const columns = conn
    .prepare<[string], string>("SELECT name FROM pragma_table_xinfo(?, 'damaged') WHERE hidden = 0")
    .pluck()
    .all(table)
    .map(quoted)
  const copyOf = (names: string[], rows: string) =>
    conn.prepare(
      `INSERT OR IGNORE INTO main.${quoted(table)} (${names}) SELECT ${names} ${from} WHERE ${rows}`,
    )
  const copyRows = copyOf(columns, 'rowid BETWEEN ? AND ?')
  const findRow = conn.prepare(`SELECT rowid ${from} WHERE rowid = ?`)
  let lost = 0

  const copyRange = (first: number, last: number): void => {
    if (readable(() => copyRows.run(first, last)) || lost > MAX_LOST_ROWS) return
    if (first === last) return copyCells(first)
    const middle = Math.floor((first + last) / 2)
    copyRange(first, middle)
    copyRange(middle + 1, last)
  }
  const copyCells = (row: number): void => {
    const cellOf = (name: string) => conn.prepare(`SELECT ${name} ${from} WHERE rowid = ?`).get(row)
    // A disk may take seconds for each try at a bad block.
    const names = readable(() => findRow.get(row)) ? columns.filter(name => readable(() => cellOf(name))) : []
    const isOfUse = columns.every(
      name => names.includes(name) || (table === 'mails' && STORED_AGAIN.includes(name)),
    )
    // A range would read on behind the row.
    if (isOfUse) copyOf(names, 'rowid = ?').run(row)
    else lost++
  }

  const edge = (sql: string) => {
    let found: unknown
    readable(() => {
      found = conn.prepare(sql).pluck().get()
    })
    return typeof found === 'number' ? found : undefined
  }
  const lastReadable = () => {
    let row = 0
    readable(() => {
      for (row of conn.prepare<[], number>(`SELECT rowid ${from}`).pluck().iterate());
    })
    return row
  }
  const first = edge(`SELECT min(rowid) ${from}`) ?? 1
  const last =
    edge(`SELECT max(rowid) ${from}`) ??
    edge(`SELECT seq FROM damaged.sqlite_sequence WHERE name = '${table.replaceAll("'", "''")}'`) ??
    lastReadable()
  copyRange(first, Math.max(first, last))
}

/** False where the file is damaged; any other trouble, such as a full disk, ends the rescue with nothing changed. */
function readable(read: () => unknown): boolean {
  try {
    read()
    return true
  } catch (error) {
    if (/^SQLITE_(CORRUPT|NOTADB|IOERR_(SHORT_)?READ)/.test(codeOf(error))) return false
    throw error
  }
}

process.once('message', (order: RescueOrder) => {
  process.title = 'Pendravell Rescue'
  let failure: RescueFailure | null = null
  try {
    rescue(order)
  } catch (error) {
    failure = { code: codeOf(error), message: errorMessage(error) }
  }
  process.send?.(failure, () => process.exit(0))
})

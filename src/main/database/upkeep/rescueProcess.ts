import { codeOf, errorMessage, guarded } from '#main/foundation/failures.ts'
import { type Connection, openConnection, registerSqliteFunctions } from '../connection.ts'

/** Reads a damaged database in a process of its own; see `rescueDatabaseFile`. */
export interface RescueOrder {
  path: string
  copy: string
  key: string | null
}

export interface RescueAnswer {
  /** Surely no row is missing. */
  isWhole: boolean
  failure?: { code: string; message: string }
}

/** Sought in vain, one by one, where a page is gone that may have held any of them. */
const MAX_LOST_ROWS = 1_000_000
const CACHE_KIB = 256 * 1024
/** Of a table, at most. */
const PORTIONS = 1_000

interface Entry {
  type: string
  name: string
  sql: string
}

/**
 * Copies what can be read into a new file: whole tables, else their rows. What the schema's set-up makes again is left to
 * it: the search indexes, the triggers and the views.
 */
function rescue({ path, copy, key }: RescueOrder): boolean {
  const conn = openConnection(copy, key)
  registerSqliteFunctions(conn)
  conn.pragma('journal_mode = MEMORY')
  conn.pragma('synchronous = OFF')
  conn.pragma('foreign_keys = OFF')
  // Otherwise SQLite reads nothing of a file that has lost its end, or a part of its schema.
  conn.unsafeMode()
  conn.pragma('writable_schema = ON')
  // The user waits for it, and the app has yet to load.
  conn.pragma(`cache_size = -${CACHE_KIB}`)
  conn.prepare('ATTACH ? AS damaged KEY ?').run(path, key === null ? '' : `x'${key}'`)
  // Up to the damage, if there is any: SQLite knows no table behind it.
  const entries: Entry[] = []
  const isSchemaWhole = readable(() => {
    const sql = "SELECT type, name, sql FROM damaged.sqlite_schema WHERE sql <> '' ORDER BY rowid"
    for (const entry of conn.prepare<[], Entry>(sql).iterate()) entries.push(entry)
  })
  const searchIndexes = entries.filter(({ sql }) => /^CREATE VIRTUAL/i.test(sql)).map(({ name }) => name)
  const isOfSearch = (name: string) =>
    searchIndexes.some(index => name === index || name.startsWith(`${index}_`))
  const tables = entries.filter(
    ({ type, name, sql }) =>
      type === 'table' && !name.startsWith('sqlite_') && !isOfSearch(name) && createTable(conn, sql),
  )
  if (!tables.some(({ name }) => name === 'mails')) throw new Error('No table of mails can be read')
  const indexes = entries.filter(({ type }) => type === 'index')
  const isUnique = ({ sql }: Entry) => /^CREATE UNIQUE/i.test(sql)
  // A damaged one may have let a row in twice, and with both in the table, the schema's set-up could never make it again.
  createIndexes(conn, indexes.filter(isUnique))
  const areWhole = tables.map(({ name }) => copyTable(conn, name))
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
  // Only an encrypted page tells whether it is what was written.
  return key !== null && isSchemaWhole && !areWhole.includes(false)
}

function createIndexes(conn: Connection, indexes: Entry[]): void {
  for (const { name, sql } of indexes)
    guarded(`[DB] The index ${name} is left to the schema's set-up:`, () => conn.prepare(sql).run())
}

/** False where its text is damaged. A backup may come from anybody, so this runs no more than one statement. */
function createTable(conn: Connection, sql: string): boolean {
  try {
    conn.prepare(sql).run()
    return true
  } catch (error) {
    if (codeOf(error) === 'SQLITE_ERROR') return false
    throw error
  }
}

/** Returns whether all of its rows came. */
function copyTable(conn: Connection, table: string): boolean {
  const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`
  const from = `FROM damaged.${quoted(table)}`
  const columns = conn
    .prepare<[string], string>("SELECT name FROM pragma_table_xinfo(?, 'damaged') WHERE hidden = 0")
    .pluck()
    .all(table)
    .map(quoted)
  const copyRows = conn.prepare(
    `INSERT INTO main.${quoted(table)} (${columns}) SELECT ${columns} ${from} WHERE rowid BETWEEN ? AND ?`,
  )
  let lost = 0
  const copyRange = (first: number, last: number): boolean => {
    endWithApp()
    if (readable(() => copyRows.run(first, last))) return true
    if (first === last) lost++
    else if (lost < MAX_LOST_ROWS) {
      const middle = Math.floor((first + last) / 2)
      copyRange(first, middle)
      copyRange(middle + 1, last)
    }
    return false
  }

  /** Null in an empty table, undefined where it can't be read. */
  const edge = (sql: string) => {
    let found: number | null | undefined
    readable(() => {
      found = conn.prepare<[], number | null>(sql).pluck().get()
    })
    return found
  }
  const lastReadable = () => {
    let row = 0
    readable(() => {
      for (row of conn.prepare<[], number>(`SELECT rowid ${from}`).pluck().iterate());
    })
    return row
  }
  const first = edge(`SELECT min(rowid) ${from}`)
  if (first === null) return true
  const lastGiven = `SELECT seq FROM damaged.sqlite_sequence WHERE name = '${table.replaceAll("'", "''")}'`
  const last = edge(`SELECT max(rowid) ${from}`) ?? edge(lastGiven) ?? lastReadable()
  const rows = Math.ceil((last + 1) / PORTIONS)
  let isWhole = true
  for (let start = first ?? 1; start <= last; start += rows)
    isWhole = copyRange(start, Math.min(start + rows - 1, last)) && isWhole
  return isWhole
}

/** False where the file is damaged, or holds what it never should; any other trouble, such as a full disk, ends the rescue. */
function readable(read: () => unknown): boolean {
  try {
    read()
    return true
  } catch (error) {
    if (/^SQLITE_(CORRUPT|NOTADB|CONSTRAINT|IOERR_(SHORT_)?READ)/.test(codeOf(error))) return false
    throw error
  }
}

const app = process.ppid

/** Who has ended an app that took long starts it again, and the next rescue needs the disk, and the copy's name. */
function endWithApp(): void {
  try {
    // Windows goes on naming a parent that has ended.
    process.kill(app, 0)
    if (process.ppid === app) return
  } catch {
    // It has ended.
  }
  process.exit()
}

process.once('message', (order: RescueOrder) => {
  process.title = 'Pendravell Rescue'
  let answer: RescueAnswer
  try {
    answer = { isWhole: rescue(order) }
  } catch (error) {
    answer = { isWhole: false, failure: { code: codeOf(error), message: errorMessage(error) } }
  }
  process.send?.(answer, () => process.exit(0))
})

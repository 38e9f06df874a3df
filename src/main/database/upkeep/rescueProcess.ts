import { rmSync } from 'node:fs'
import { codeOf, errorMessage, guarded } from '#main/foundation/failures.ts'
import { type Connection, openConnection, registerSqliteFunctions } from '../connection.ts'
import { copyReadablePages, isReadToItsEnd } from './badBlocks.ts'

/** Reads a damaged database in a process of its own; see `rescueDatabaseFile`. */
export interface RescueOrder {
  path: string
  copy: string
  /** Takes the place of a file that the disk does not give whole. */
  readablePart: string
  key: string | null
}

export interface RescueAnswer {
  /** Surely no row is missing. */
  isWhole: boolean
  failure?: { code: string; message: string }
}

/** Long cells of the mails, which are stored again from their messages. No other row is of use without all of its cells. */
const STORED_AGAIN = ['"mail_body"', '"body_search_text"']
/** Sought in vain, one by one, where a page is gone that may have held any of them. */
const MAX_LOST_ROWS = 1_000_000
const CACHE_KIB = 256 * 1024
/** At the least, and at most so many portions of a table. */
const ROWS_OF_PORTION = 1_000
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
function rescue({ path, copy, readablePart, key }: RescueOrder): boolean {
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
  const attach = (file: string) =>
    conn.prepare('ATTACH ? AS damaged KEY ?').run(file, key === null ? '' : `x'${key}'`)
  attach(path)
  let areBadBlocksKnown = false
  const leaveOutBadBlocks = () => {
    if (areBadBlocksKnown || isReadToItsEnd(path)) return
    areBadBlocksKnown = true
    // Folds the log into the file.
    conn.exec('DETACH damaged')
    try {
      copyReadablePages(path, readablePart)
      attach(readablePart)
    } catch (error) {
      // Without room for it, an encrypted file still serves by itself.
      if (key === null || codeOf(error) !== 'ENOSPC') throw error
      rmSync(readablePart)
      attach(path)
    }
  }
  let entries: Entry[] = []
  /** Up to the damage, if there is any: SQLite knows no table behind it. */
  const readSchema = () => {
    entries = []
    const sql = "SELECT type, name, sql FROM damaged.sqlite_schema WHERE sql <> '' ORDER BY rowid"
    return readable(() => {
      for (const entry of conn.prepare<[], Entry>(sql).iterate()) entries.push(entry)
    })
  }
  let isSchemaWhole = readSchema()
  // Only an encrypted page tells whether it is what was written.
  if (key === null || !isSchemaWhole) {
    leaveOutBadBlocks()
    isSchemaWhole = readSchema()
  }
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
  const rest = tables.flatMap(({ name }) => copyTable(conn, name))
  if (rest.length > 0) leaveOutBadBlocks()
  const isWhole =
    rest.map(copyRest => copyRest()).every(cameWhole => cameWhole) && isSchemaWhole && key !== null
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
  return isWhole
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

/** Copies what reads at once. The rest, which it returns, may read later; each answers whether it then came whole. */
function copyTable(conn: Connection, table: string): (() => boolean)[] {
  const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`
  const from = `FROM damaged.${quoted(table)}`
  const columns = conn
    .prepare<[string], string>("SELECT name FROM pragma_table_xinfo(?, 'damaged') WHERE hidden = 0")
    .pluck()
    .all(table)
    .map(quoted)
  const copyOf = (names: string[], rows: string, insert = 'INSERT OR IGNORE') =>
    conn.prepare(`${insert} INTO main.${quoted(table)} (${names}) SELECT ${names} ${from} WHERE ${rows}`)
  const copyAllRows = copyOf(columns, 'rowid BETWEEN ? AND ?', 'INSERT')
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

  const copyRest = (first: number, last: number) => {
    endWithApp()
    if (readable(() => copyAllRows.run(first, last))) return true
    copyRange(first, last)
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
  const findFirst = () => edge(`SELECT min(rowid) ${from}`)
  const findLast = () => edge(`SELECT max(rowid) ${from}`)
  const [first, last] = [findFirst(), findLast()]
  if (first === null || last === null) return []
  if (first === undefined || last === undefined) {
    const lastGiven = () =>
      edge(`SELECT seq FROM damaged.sqlite_sequence WHERE name = '${table.replaceAll("'", "''")}'`)
    return [
      () => {
        const start = findFirst() ?? 1
        return copyRest(start, Math.max(start, findLast() ?? lastGiven() ?? lastReadable()))
      },
    ]
  }
  const rest: (() => boolean)[] = []
  const rows = Math.max(ROWS_OF_PORTION, Math.ceil((last - first + 1) / PORTIONS))
  for (let start = first; start <= last; start += rows) {
    endWithApp()
    const end = Math.min(start + rows - 1, last)
    if (!readable(() => copyAllRows.run(start, end))) rest.push(() => copyRest(start, end))
  }
  return rest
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

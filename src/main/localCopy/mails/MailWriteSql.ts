import { STORED_MAIL_COLUMNS } from '#main/schema/tables/mails.ts'

// Every write of `mails` whose columns are chosen at run time is built here. No unknown name reaches SQL text,
// and no body is written without its search text, so the index never holds the words of an older body.

/** Column name to value; lists are JSON text already. Undefined is stored as NULL. */
export type MailRow = Record<string, unknown>

export const MAIL_WRITABLE_COLUMNS: ReadonlySet<string> = new Set(STORED_MAIL_COLUMNS)

type Columns = readonly string[]

function assertWritableMailColumns(columns: Columns): void {
  const refused = columns.find(column => !MAIL_WRITABLE_COLUMNS.has(column))
  if (refused !== undefined) throw new Error(`Invalid column name: ${refused}`)
}

function assertMailConditionColumns(columns: Columns): void {
  assertWritableMailColumns(columns.filter(column => column !== 'pid'))
}

function assertBodyTextPaired(columns: Columns): void {
  if (columns.includes('mail_body') && !columns.includes('body_search_text')) {
    throw new Error('mail_body is written without body_search_text')
  }
}

function assertColumnsToWrite(columns: Columns): void {
  if (columns.length === 0) throw new Error('No mails columns to write')
  assertWritableMailColumns(columns)
  assertBodyTextPaired(columns)
}

/** A row that breaks a uniqueness rule is left out without an error. */
export function buildMailInsertSql(columns: Columns, rowCount = 1): string {
  assertColumnsToWrite(columns)
  const values = Array(rowCount).fill(`(${columns.map(() => '?').join(', ')})`)
  return `INSERT OR IGNORE INTO mails (${columns.join(', ')}) VALUES ${values.join(', ')}`
}

/** Takes the values, then the pid. The columns that are `kept` stay as they are, and have no value. */
export function buildMailUpdateByPidSql(columns: Columns, kept: Columns = []): string {
  return buildMailUpdateWhereSql(columns, ['pid'], kept)
}

/** Takes the pid and the values of each mail. */
export function buildMailsUpdateByPidSql(columns: Columns, rowCount: number): string {
  assertColumnsToWrite(columns)
  const equations = columns.map((column, index) => `${column} = given.column${index + 2}`)
  const values = Array(rowCount).fill(`(?, ${columns.map(() => '?').join(', ')})`)
  return `UPDATE mails SET ${equations.join(', ')} FROM (VALUES ${values.join(', ')}) AS given WHERE mails.pid = given.column1`
}

/** Takes one object with the columns and `pid`. */
export function buildMailUpdateByPidNamedSql(columns: Columns): string {
  assertColumnsToWrite(columns)
  return `UPDATE mails SET ${columns.map(column => `${column} = @${column}`).join(', ')} WHERE pid = @pid`
}

/** Takes the new values, then those of the conditions. */
export function buildMailUpdateWhereSql(columns: Columns, conditions: Columns, kept: Columns = []): string {
  assertColumnsToWrite(columns)
  if (conditions.length === 0) throw new Error('Conditions must be a non-empty object')
  assertMailConditionColumns(conditions)
  const equations = (names: Columns) =>
    names.map(name => (kept.includes(name) ? `${name} = ${name}` : `${name} = ?`))
  return `UPDATE mails SET ${equations(columns).join(', ')} WHERE ${equations(conditions).join(' AND ')}`
}

import { statSync } from 'node:fs'
import type { Connection } from '#main/database/connection.ts'
import { postponeBackgroundIntegrityCheck } from '#main/database/upkeep/integrityCheck.ts'
import { truncateWal } from '#main/database/upkeep/walCheckpoints.ts'
import { type MigrationLog, migrationLog } from '#main/schema/migrationLog.ts'
import { createFtsMeta } from '#main/schema/tables/ftsMeta.ts'
import { app } from '#platform/app.ts'

// SQLite stores the columns of a row in order, and whatever stands behind a long value is reached only through all
// its pages. So the two long texts of `mails` move to the end: lists and counts then never read a body.

const LONG_COLUMNS = ['body_search_text', 'mail_body']
/** Small columns that lists seldom read; they may stay behind the long ones. */
const LIGHT_COLUMNS = [
  'crypto_content_status',
  'is_newsletter',
  'mdn_requested',
  'mdn_response_sent',
  'forwarded_of',
  'original_account_id',
  'delivered_to',
]

const FAILURE_MARK = 'mail_body_layout_failed'
const SPARE_BYTES = 256 * 1024 * 1024
const POSTPONE_CHECK_MS = 10 * 60_000

interface LayoutPlan {
  /** The columns to move, in the order in which they are to stand. */
  move: string[]
  heavyBehind: string[]
}

function planMailBodyLayout(db: Connection): LayoutPlan {
  const columns = db.prepare("SELECT name FROM pragma_table_info('mails')").pluck().all() as string[]
  const searchText = columns.indexOf('body_search_text')
  const body = columns.indexOf('mail_body')
  if (body < 0) return { move: [], heavyBehind: [] }

  const isHeavy = (name: string) => !LONG_COLUMNS.includes(name) && !LIGHT_COLUMNS.includes(name)
  const behindSearchText = searchText < 0 ? [] : columns.slice(searchText + 1).filter(isHeavy)
  const behindBody = columns.slice(body + 1).filter(isHeavy)
  const movesSearchText = behindSearchText.length > 0
  const movesBody = movesSearchText || behindBody.length > 0 || searchText > body
  return {
    move: LONG_COLUMNS.filter(name => (name === 'mail_body' ? movesBody : movesSearchText)),
    heavyBehind: [...new Set([...behindSearchText, ...behindBody])],
  }
}

interface LayoutMove {
  moved: string[]
  heavyBehind: string[]
  durationMs: number
}

/**
 * Moves the long columns to the end of `mails` in one transaction, which blocks for as long as it takes to write
 * every mail again. Throws when anything is not as before in the end; then nothing has changed.
 */
function moveMailBodyToEnd(db: Connection, log: MigrationLog = {}): LayoutMove {
  const startedAt = performance.now()
  const { move, heavyBehind } = planMailBodyLayout(db)
  if (move.length === 0) return { moved: [], heavyBehind: [], durationMs: 0 }

  db.transaction(() => {
    const before = fingerprint(db, move)
    const dependents = dependentObjects(db, move)
    for (const { type, name } of dependents) db.exec(`DROP ${type} IF EXISTS ${quoted(name)}`)
    moveColumns(db, move)
    for (const { sql } of dependents) db.exec(sql)

    const after = fingerprint(db, move)
    if (after !== before) {
      throw new Error(`content changed while moving ${move.join(', ')}: ${before} -> ${after}`)
    }
    const left = planMailBodyLayout(db).move
    if (left.length > 0) throw new Error(`layout still needs ${left.join(', ')} moved`)
    createFtsMeta(db)
    db.prepare('DELETE FROM fts_meta WHERE key = ?').run(FAILURE_MARK)
  }).immediate()

  const durationMs = performance.now() - startedAt
  log.info?.(
    `Moved ${move.join(' and ')} to the end of mails in ${Math.round(durationMs)} ms (behind it were: ${shortList(heavyBehind)})`,
  )
  return { moved: move, heavyBehind, durationMs }
}

function moveColumns(db: Connection, names: string[]): void {
  const columns = db
    .prepare(`
      SELECT name, type, "notnull" AS isRequired, dflt_value AS fallback FROM pragma_table_info('mails')
      WHERE name IN (SELECT value FROM json_each(?))
    `)
    .all(JSON.stringify(names)) as {
    name: string
    type: string
    isRequired: 0 | 1
    fallback: string | null
  }[]
  const temporary = (name: string) => `${name}__moved`
  for (const name of names) {
    const { type, isRequired, fallback } = columns.find(column => column.name === name)!
    // A table with rows takes a required column only with a default.
    const rest = fallback === null ? '' : `DEFAULT ${fallback}${isRequired ? ' NOT NULL' : ''}`
    db.exec(`ALTER TABLE mails ADD COLUMN ${temporary(name)} ${type} ${rest}`)
  }
  db.exec(`UPDATE mails SET ${names.map(name => `${temporary(name)} = ${name}, ${name} = NULL`).join(', ')}`)
  for (const name of names) db.exec(`ALTER TABLE mails DROP COLUMN ${name}`)
  for (const name of names) db.exec(`ALTER TABLE mails RENAME COLUMN ${temporary(name)} TO ${name}`)
}

interface SchemaObject {
  type: 'view' | 'index' | 'trigger'
  name: string
  sql: string
}

/**
 * The triggers of `mails` and whatever names one of the columns, in the order in which they can be created again:
 * views, indexes, triggers. The indexes behind the table's keys have no SQL and need none.
 */
function dependentObjects(db: Connection, columns: readonly string[]): SchemaObject[] {
  const objects = db
    .prepare(`
      SELECT type, name, sql, type = 'trigger' AND tbl_name = 'mails' AS isTrigger FROM sqlite_master
      WHERE type IN ('view', 'index', 'trigger') AND sql IS NOT NULL
      ORDER BY type = 'trigger', type = 'index', rowid
    `)
    .all() as (SchemaObject & { isTrigger: 0 | 1 })[]
  const namesColumn = new RegExp(`\\b(${columns.join('|')})\\b`)
  return objects
    .filter(object => object.isTrigger || namesColumn.test(object.sql))
    .map(({ type, name, sql }) => ({ type, name, sql }))
}

/** Number of rows, and of values and their bytes in each column. Reads the sizes, not the texts. */
function fingerprint(db: Connection, columns: readonly string[]): string {
  const sums = columns.map(name => `COUNT(${name}), ifnull(SUM(octet_length(${name})), 0)`)
  return JSON.stringify(
    db
      .prepare(`SELECT COUNT(*), ${sums.join(', ')} FROM mails`)
      .raw()
      .get(),
  )
}

function quoted(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}

function shortList(names: readonly string[]): string {
  if (names.length === 0) return 'nothing heavy'
  if (names.length <= 6) return names.join(', ')
  return `${names.slice(0, 6).join(', ')}, … (${names.length} in all)`
}

/** Whether the columns are to move. Where a move failed, only the next version of the app tries again. */
export function needsMailBodyLayoutMove(db: Connection): boolean {
  try {
    if (planMailBodyLayout(db).move.length === 0) return false
    createFtsMeta(db)
    return db.prepare('SELECT value FROM fts_meta WHERE key = ?').pluck().get(FAILURE_MARK) !== app.version
  } catch (error) {
    console.error('[DB] mail body layout check failed:', error)
    return false
  }
}

/**
 * Moves the columns when there is room for it: the write-ahead log grows by about the size of the file. Null when
 * they stay where they are for now. Nothing else may use the database meanwhile.
 */
export function runMailBodyLayoutMove(db: Connection, freeDiskBytes: number): LayoutMove | null {
  if (!db) throw new Error('[DB] runMailBodyLayoutMove: database not initialized')
  const neededBytes = fileBytes(db) + SPARE_BYTES
  if (freeDiskBytes < neededBytes) {
    const megabytes = (bytes: number) => Math.round(bytes / (1024 * 1024))
    console.warn(
      `[DB] Moving mail_body to the end of mails postponed: ${megabytes(freeDiskBytes)} MB free, ${megabytes(neededBytes)} MB needed`,
    )
    return null
  }
  // A process that reads the file for long would hold up the checkpoints.
  postponeBackgroundIntegrityCheck(POSTPONE_CHECK_MS)
  truncateWal(db)
  try {
    const result = moveMailBodyToEnd(db, migrationLog)
    truncateWal(db)
    return result
  } catch (error) {
    console.error(
      '[DB] Moving mail_body to the end of mails failed (old layout kept, tried again with the next version):',
      error,
    )
    noteFailure(db)
    return null
  }
}

function fileBytes(db: Connection): number {
  try {
    return statSync(db.name).size
  } catch {
    return 0
  }
}

function noteFailure(db: Connection): void {
  try {
    createFtsMeta(db)
    db.prepare('INSERT OR REPLACE INTO fts_meta (key, value) VALUES (?, ?)').run(FAILURE_MARK, app.version)
  } catch (error) {
    console.error('[DB] noting the failed mail body move failed:', error)
  }
}

import type { Connection } from '#main/database/connection.ts'
import { integrityCheck } from '#main/database/upkeep/integrityCheck.ts'
import { truncateWal } from '#main/database/upkeep/walCheckpoints.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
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

/**
 * Moves the long columns to the end of `mails` in one transaction, which blocks for as long as it takes to write
 * every mail again. Throws when anything is not as before in the end; then nothing has changed.
 */
function moveMailBodyToEnd(db: Connection): void {
  const startedAt = performance.now()
  const { move, heavyBehind } = planMailBodyLayout(db)
  db.transaction(() => {
    const before = fingerprint(db, move)
    const dependents = dependentObjects(db, move)
    for (const { type, name } of dependents) db.exec(`DROP ${type} "${name}"`)
    moveColumns(db, move)
    for (const { sql } of dependents) db.exec(sql)

    const after = fingerprint(db, move)
    if (after !== before) {
      throw new Error(`content changed while moving ${move.join(', ')}: ${before} -> ${after}`)
    }
    const left = planMailBodyLayout(db).move
    if (left.length > 0) throw new Error(`layout still needs ${left.join(', ')} moved`)
    db.prepare('DELETE FROM fts_meta WHERE key = ?').run(FAILURE_MARK)
  }).immediate()

  const ms = Math.round(performance.now() - startedAt)
  migrationLog.info(
    `Moved ${move.join(' and ')} to the end of mails in ${ms} ms (behind it were: ${shortList(heavyBehind)})`,
  )
}

function moveColumns(db: Connection, names: string[]): void {
  const temporary = (name: string) => `${name}__moved`
  for (const name of names) db.exec(`ALTER TABLE mails ADD COLUMN ${temporary(name)} TEXT`)
  db.exec(`UPDATE mails SET ${names.map(name => `${temporary(name)} = ${name}, ${name} = NULL`).join(', ')}`)
  for (const name of names) db.exec(`ALTER TABLE mails DROP COLUMN ${name}`)
  for (const name of names) db.exec(`ALTER TABLE mails RENAME COLUMN ${temporary(name)} TO ${name}`)
}

interface SchemaObject {
  type: 'view' | 'index' | 'trigger'
  name: string
  tbl_name: string
  sql: string
}

/**
 * The triggers of `mails` and whatever names one of the columns, in the order in which they can be created again:
 * views, indexes, triggers. The indexes behind the table's keys have no SQL and need none.
 */
function dependentObjects(db: Connection, columns: readonly string[]): SchemaObject[] {
  const namesColumn = new RegExp(`\\b(${columns.join('|')})\\b`)
  return db
    .prepare<[], SchemaObject>(`
      SELECT type, name, tbl_name, sql FROM sqlite_master
      WHERE type IN ('view', 'index', 'trigger') AND sql IS NOT NULL
      ORDER BY type = 'trigger', type = 'index', rowid
    `)
    .all()
    .filter(
      ({ type, tbl_name, sql }) => (type === 'trigger' && tbl_name === 'mails') || namesColumn.test(sql),
    )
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

function shortList(names: readonly string[]): string {
  if (names.length === 0) return 'nothing heavy'
  if (names.length <= 6) return names.join(', ')
  return `${names.slice(0, 6).join(', ')}, … (${names.length} in all)`
}

/** Whether the columns are to move. Where a move failed, only the next version of the app tries again. */
export function needsMailBodyLayoutMove(db: Connection): boolean {
  try {
    if (planMailBodyLayout(db).move.length === 0) return false
    return db.prepare('SELECT value FROM fts_meta WHERE key = ?').pluck().get(FAILURE_MARK) !== app.version
  } catch (error) {
    console.error('[DB] mail body layout check failed:', error)
    return false
  }
}

/**
 * Moves the columns when there is room for it: the write-ahead log grows by about the size of the file. Nothing else may
 * use the database meanwhile.
 */
export function runMailBodyLayoutMove(db: Connection, freeDiskBytes: number): void {
  const fileBytes = 'SELECT page_count * page_size FROM pragma_page_count, pragma_page_size'
  const neededBytes = (db.prepare(fileBytes).pluck().get() as number) + SPARE_BYTES
  if (freeDiskBytes < neededBytes) {
    const megabytes = (bytes: number) => Math.round(bytes / (1024 * 1024))
    console.warn(
      `[DB] Moving mail_body to the end of mails postponed: ${megabytes(freeDiskBytes)} MB free, ${megabytes(neededBytes)} MB needed`,
    )
    return
  }
  // A process that reads the file for long would hold up the checkpoints.
  integrityCheck.postpone(POSTPONE_CHECK_MS)
  truncateWal(db)
  try {
    moveMailBodyToEnd(db)
    truncateWal(db)
  } catch (error) {
    console.error(
      '[DB] Moving mail_body to the end of mails failed (old layout kept, tried again with the next version):',
      error,
    )
    db.prepare('INSERT OR REPLACE INTO fts_meta (key, value) VALUES (?, ?)').run(FAILURE_MARK, app.version)
  }
}

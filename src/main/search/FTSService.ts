import type { Connection } from '#main/database/connection.ts'
import { ensureTriggers, storedSql } from '#main/database/schemaProbes.ts'
import {
  attachmentsFTSConfig,
  contactsFTSConfig,
  contactTrigramsConfig,
  FTS_TOKENIZER,
  type FTSConfig,
  indexedValues,
  mailsFTSConfig,
} from './ftsIndexes.ts'

// The indexes hold only words; SQLite reads the text of a hit back from the source. Triggers keep them in step for
// every writer, and compute the same values as the rebuilds do.

/** The words that the mails hold, and where. They read the index itself and store nothing. */
const WORD_TABLES = `
  CREATE VIRTUAL TABLE IF NOT EXISTS mail_words USING fts5vocab(${mailsFTSConfig.ftsTableName}, row);
  CREATE VIRTUAL TABLE IF NOT EXISTS mail_word_places USING fts5vocab(${mailsFTSConfig.ftsTableName}, instance)`

/**
 * Creates the indexes with their triggers and fills those that lack rows. Never throws. True when the one of the mails
 * still has to be filled, which takes long, and gets its triggers then.
 */
export function initializeAllIndexes(db: Connection): boolean {
  let areMailsMissing = false
  for (const config of [mailsFTSConfig, contactsFTSConfig, contactTrigramsConfig, attachmentsFTSConfig]) {
    try {
      createIndex(db, config)
      if (config === mailsFTSConfig) db.exec(WORD_TABLES)
      if (needsRebuild(db, config)) {
        dropTriggers(db, config)
        if (config === mailsFTSConfig) {
          areMailsMissing = true
          continue
        }
        rebuildIndex(db, config)
      }
      createTriggers(db, config)
    } catch (error) {
      console.error(`[FTS] Failed to initialize ${config.ftsTableName}:`, error)
    }
  }
  return areMailsMissing
}

/** An index of another definition is created again, and empty then. */
export function createIndex(db: Connection, config: FTSConfig): void {
  const { ftsTableName, rowIdColumn, columns, tokenizer = FTS_TOKENIZER } = config
  const sql = `CREATE VIRTUAL TABLE ${ftsTableName} USING fts5(${columns.map(column => column.name).join(', ')},
    content='${contentTarget(config)}', content_rowid='${rowIdColumn}', tokenize='${tokenizer}')`
  const stored = storedSql(db, ftsTableName)
  if (stored !== '' && stored !== sql) dropFtsTableCompletely(db, config)
  ensureContentView(db, config)
  if (stored !== sql) db.exec(sql)
}

/** Where the index reads texts from: with computed columns a view that has them under their names. */
function contentTarget({ sourceTable, columns }: FTSConfig): string {
  return columns.some(column => column.computed) ? `${sourceTable}_search_content` : sourceTable
}

function ensureContentView(db: Connection, config: FTSConfig): void {
  const view = contentTarget(config)
  if (view === config.sourceTable) return
  const values = indexedValues(config).map((value, index) => `${value} AS ${config.columns[index]!.name}`)
  const sql = `CREATE VIEW ${view} AS SELECT ${config.rowIdColumn}, ${values.join(', ')} FROM ${config.sourceTable}`
  const stored = db
    .prepare("SELECT sql FROM sqlite_master WHERE type = 'view' AND name = ?")
    .pluck()
    .get(view)
  if (stored !== sql) db.exec(`DROP VIEW IF EXISTS ${view}; ${sql}`)
}

export function createTriggers(db: Connection, config: FTSConfig): void {
  const { ftsTableName: index, sourceTable, rowIdColumn, columns } = config
  const names = columns.map(column => column.name).join(', ')
  const add = `INSERT INTO ${index} (rowid, ${names})
    VALUES (new.${rowIdColumn}, ${indexedValues(config, 'new').join(', ')});`
  const remove = `INSERT INTO ${index} (${index}, rowid, ${names})
    VALUES ('delete', old.${rowIdColumn}, ${indexedValues(config, 'old').join(', ')});`
  const watched = columns.map(column => column.computed?.from ?? column.name)
  const hasChanged = watched.map(column => `old.${column} IS NOT new.${column}`).join(' OR ')
  ensureTriggers(db, {
    [`${index}_insert`]: `AFTER INSERT ON ${sourceTable} BEGIN ${add} END`,
    [`${index}_delete`]: `AFTER DELETE ON ${sourceTable} BEGIN ${remove} END`,
    [`${index}_update`]: `AFTER UPDATE OF ${watched.join(', ')} ON ${sourceTable}
      WHEN ${hasChanged} BEGIN ${remove} ${add} END`,
  })
}

/**
 * An index that lacks rows must not hear of changes: told to forget what it never held, it fails the change with
 * "database disk image is malformed".
 */
export function dropTriggers(db: Connection, { ftsTableName }: FTSConfig): void {
  const names = db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'trigger' AND name GLOB ? || '_*'")
    .pluck()
    .all(ftsTableName) as string[]
  for (const name of names) db.exec(`DROP TRIGGER "${name}"`)
}

export function dropFtsTableCompletely(db: Connection, config: FTSConfig): void {
  const view = contentTarget(config)
  dropTriggers(db, config)
  db.exec(`DROP TABLE IF EXISTS ${config.ftsTableName}`)
  if (view !== config.sourceTable) db.exec(`DROP VIEW IF EXISTS ${view}`)
}

/** Fills the index again in one go. */
export function rebuildIndex(db: Connection, config: FTSConfig): void {
  db.transaction(() => {
    clearIndex(db, config)
    db.exec(fillSql(config))
  })()
  reportIfStillNeedsRebuild(db, config)
}

export function clearIndex(db: Connection, { ftsTableName }: FTSConfig): void {
  db.exec(`INSERT INTO ${ftsTableName} (${ftsTableName}) VALUES ('delete-all')`)
}

export function fillSql(config: FTSConfig): string {
  const names = config.columns.map(column => column.name).join(', ')
  return `INSERT INTO ${config.ftsTableName} (rowid, ${names})
    SELECT ${config.rowIdColumn}, ${indexedValues(config).join(', ')} FROM ${config.sourceTable}`
}

/**
 * Whether the index lacks the first or the last row of its source, as after a rebuild that was interrupted, since
 * these work upwards. Looks up four keys and reads no text.
 */
export function needsRebuild(db: Connection, { ftsTableName, sourceTable, rowIdColumn }: FTSConfig): boolean {
  const missing = db.prepare(`
    SELECT 1 FROM (
      SELECT (SELECT MIN(${rowIdColumn}) FROM ${sourceTable}) AS key
      UNION ALL SELECT (SELECT MAX(${rowIdColumn}) FROM ${sourceTable})
    ) WHERE key IS NOT NULL AND NOT EXISTS (SELECT 1 FROM ${ftsTableName}_docsize WHERE id = key)
  `)
  return missing.get() !== undefined
}

export function reportIfStillNeedsRebuild(db: Connection, config: FTSConfig): void {
  if (!needsRebuild(db, config)) return
  console.error(
    `[FTS] ${config.ftsTableName} still needs a rebuild right after rebuilding it; the next start would rebuild it again`,
  )
}

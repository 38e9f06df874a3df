import type { Connection } from '#main/database/connection.ts'
import { tableExists, takeTriggers } from '#main/database/schemaProbes.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'
import { compact, nextTurn, type OnProgress } from '#main/schema/migrations/progress.ts'
import { setupAttachmentInlineRule } from '#main/schema/tables/attachments.ts'
import { ALL_MAIL_INDEXES, createMailIndex } from '#main/schema/tables/mailIndexes.ts'
import { createMails, FLAGS_AS_STORED_NOW, HAS_SERVER_FLAGS } from '#main/schema/tables/mails.ts'
import { requestMailsFtsRebuild } from '#main/search/mailsIndexRebuild.ts'

// Older databases let a Message-ID stand once in an account, so a message could not lie in two folders. SQLite
// cannot change such a key: the table is moved aside as `mails_old`, created again and filled in batches. As long as
// `mails_old` exists the work is unfinished, and every start goes on with it.

const BATCH_SIZE = 5000

export function needsMailsConstraintMigration(db: Connection): boolean {
  const accountWideKey = `
    SELECT 1 FROM pragma_index_list('mails') key
    WHERE key.origin = 'u'
      AND (SELECT group_concat(name) FROM pragma_index_info(key.name)) = 'message_id,mail_account_id'`
  return tableExists(db, 'mails_old') || db.prepare(accountWideKey).get() !== undefined
}

/**
 * Rebuilds `mails` with its present keys; every row keeps its pid. Nothing else may use the database meanwhile.
 * Rejects when rows are missing in the end; `mails_old` then stays for the next start.
 */
export async function runMailsConstraintMigration(db: Connection, onProgress: OnProgress): Promise<void> {
  const isResumed = tableExists(db, 'mails_old')
  migrationLog.info(
    isResumed
      ? 'Resuming interrupted mails UNIQUE constraint migration…'
      : 'Migrating mails UNIQUE constraint…',
  )
  // A start in between has indexed the half-filled table, and the index does not hear of the copy.
  if (isResumed) requestMailsFtsRebuild(db)
  else await compact(db, onProgress)
  onProgress(0, 0, 'preparingMigration')

  db.exec('PRAGMA foreign_keys = OFF; PRAGMA legacy_alter_table = ON')
  let triggers: string[] = []
  try {
    triggers = db.transaction(() => replaceTable(db))()
    await fillNewTable(db, onProgress)
    await removeOldTable(db, onProgress)
    await createIndexes(db, onProgress)
  } finally {
    db.exec('PRAGMA legacy_alter_table = OFF; PRAGMA foreign_keys = ON')
    for (const sql of triggers) tryStep('Failed to restore a trigger of mails', () => db.exec(sql))
    setupAttachmentInlineRule(db)
  }
}

/**
 * Puts a new, empty `mails` beside `mails_old`, unless an interrupted run did. Returns the triggers of the table,
 * which must neither see the copy nor the removal of the old rows.
 */
function replaceTable(db: Connection): string[] {
  const triggers = takeTriggers(db, ['mails', 'mails_old'])
  if (!tableExists(db, 'mails_old')) db.exec('ALTER TABLE mails RENAME TO mails_old')
  // Their names are needed for the new table's, and they would only slow the removal down.
  const indexes = db
    .prepare(
      "SELECT name FROM sqlite_master WHERE type = 'index' AND tbl_name = 'mails_old' AND sql IS NOT NULL",
    )
    .pluck()
    .all() as string[]
  for (const name of indexes) db.exec(`DROP INDEX "${name}"`)
  createMails(db)
  carryOverColumns(db)
  carryOverSequence(db)
  return triggers.map(sql => sql.replaceAll('"mails_old"', 'mails'))
}

function carryOverColumns(db: Connection): void {
  const columns = db
    .prepare(`
      SELECT name, type, dflt_value AS fallback FROM pragma_table_info('mails_old')
      WHERE name NOT IN (SELECT name FROM pragma_table_xinfo('mails'))
    `)
    .all() as { name: string; type: string; fallback: string | null }[]
  for (const { name, type, fallback } of columns) {
    db.exec(
      `ALTER TABLE mails ADD COLUMN "${name}" ${type} ${fallback === null ? '' : `DEFAULT ${fallback}`}`,
    )
    migrationLog.info(`Carried over later-added column ${name} to the new mails table`)
  }
}

/** A pid is never used twice, not even that of the last mail deleted before. */
function carryOverSequence(db: Connection): void {
  db.exec(`
    INSERT INTO sqlite_sequence (name, seq)
      SELECT 'mails', 0 WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = 'mails');
    UPDATE sqlite_sequence
      SET seq = max(seq, ifnull((SELECT seq FROM sqlite_sequence WHERE name = 'mails_old'), 0))
      WHERE name = 'mails';
  `)
}

async function fillNewTable(db: Connection, onProgress: OnProgress): Promise<void> {
  const oldRows = countRows(db, 'mails_old')
  const newRows = countRows(db, 'mails')
  migrationLog.info(`Copying ${oldRows} mails (${newRows} already present)…`)
  if (newRows > 0 && hasRowsOfItsOwn(db)) {
    await merge(db, oldRows, newRows, onProgress)
  } else {
    await copy(db, oldRows, newRows, onProgress)
  }
}

/** Rows that don't come from the copy: an app that did not know of the interrupted run stored them since. */
function hasRowsOfItsOwn(db: Connection): boolean {
  const own = db.prepare(`
    SELECT 1 FROM mails WHERE NOT EXISTS (
      SELECT 1 FROM mails_old old WHERE old.pid = mails.pid AND old.uid IS mails.uid
        AND old.message_id IS mails.message_id AND old.mailbox_id IS mails.mailbox_id
        AND old.mail_account_id IS mails.mail_account_id
    ) LIMIT 1
  `)
  return own.get() !== undefined
}

async function copy(db: Connection, oldRows: number, newRows: number, onProgress: OnProgress): Promise<void> {
  const columns = sharedColumns(db)
  const total = Math.max(0, oldRows - newRows)
  await insertInWindows(
    db,
    `INSERT OR IGNORE INTO mails (${columns}) SELECT ${valuesOf(columns)} FROM mails_old old WHERE`,
    copied => onProgress(Math.min(copied, total), total, 'copyingEmails'),
  )
  onProgress(total, total, 'copyingEmails')
  if (countRows(db, 'mails') < oldRows) copyClashingRows(db, columns)
  const rows = countRows(db, 'mails')
  if (rows !== oldRows) {
    throw new Error(
      `mails constraint migration verification failed: mails has ${rows} rows, mails_old has ${oldRows} — keeping mails_old for retry`,
    )
  }
}

/** Some tables let two mails have one id and uid in a folder. Both stay; the next sync knows which is still there. */
function copyClashingRows(db: Connection, columns: string[]): void {
  const values = valuesOf(columns).map(value => (value === '"id"' ? `id || '-' || pid` : value))
  db.exec(`
    INSERT OR IGNORE INTO mails (${columns}) SELECT ${values} FROM mails_old old
    WHERE NOT EXISTS (SELECT 1 FROM mails WHERE mails.pid = old.pid)
  `)
}

async function merge(
  db: Connection,
  oldRows: number,
  newRows: number,
  onProgress: OnProgress,
): Promise<void> {
  migrationLog.warn(
    'mails table contains rows that are not from the interrupted copy (pre-fix crash + sync). Merging mails_old on natural keys…',
  )
  // Whatever gets another pid is unknown to the search index. A run that is killed on the way must not forget it.
  requestMailsFtsRebuild(db)
  const columns = sharedColumns(db).filter(column => column !== '"pid"')
  const inSameFolder = 'new.mail_account_id IS old.mail_account_id AND new.mailbox_id IS old.mailbox_id'
  // What hangs off a row names its pid, so it gets another one only where the pid is taken.
  const merged = await insertInWindows(
    db,
    `INSERT OR IGNORE INTO mails (pid, ${columns})
     SELECT CASE WHEN EXISTS (SELECT 1 FROM mails WHERE mails.pid = old.pid) THEN NULL ELSE old.pid END, ${valuesOf(columns)}
     FROM mails_old old
     WHERE NOT EXISTS (SELECT 1 FROM mails new WHERE new.message_id = old.message_id AND ${inSameFolder})
       AND NOT (old.message_id IS NULL
         AND EXISTS (SELECT 1 FROM mails new WHERE new.uid IS old.uid AND ${inSameFolder}))
       AND`,
    count => onProgress(Math.min(count, oldRows), oldRows, 'recoveringEmails'),
  )
  onProgress(oldRows, oldRows, 'recoveringEmails')
  const rows = countRows(db, 'mails')
  migrationLog.info(
    `Merge recovery: ${merged} mails recovered from mails_old, ${oldRows - merged} already present, mails now has ${rows} rows`,
  )
  if (rows < newRows + merged) {
    throw new Error(
      `mails constraint merge recovery lost rows: expected at least ${newRows + merged}, mails has ${rows} — keeping mails_old for retry`,
    )
  }
}

/** Runs an INSERT … SELECT over windows of pids, each in a transaction of its own; returns the rows inserted. */
async function insertInWindows(
  db: Connection,
  insert: string,
  onWindow: (inserted: number) => void,
): Promise<number> {
  const highest = db.prepare('SELECT ifnull(MAX(pid), 0) FROM mails_old').pluck().get() as number
  const statement = db.prepare(`${insert} old.pid > ? AND old.pid <= ?`)
  let inserted = 0
  for (let low = 0; low < highest; low += BATCH_SIZE) {
    inserted += statement.run(low, low + BATCH_SIZE).changes
    onWindow(inserted)
    await nextTurn()
  }
  return inserted
}

async function removeOldTable(db: Connection, onProgress: OnProgress): Promise<void> {
  const total = countRows(db, 'mails_old')
  const remove = db.prepare(
    `DELETE FROM mails_old WHERE pid IN (SELECT pid FROM mails_old LIMIT ${BATCH_SIZE})`,
  )
  for (let removed = 0; removed < total; ) {
    onProgress(removed, total, 'cleaningUp')
    removed += remove.run().changes
    await nextTurn()
  }
  onProgress(total, total, 'cleaningUp')
  db.exec('DROP TABLE mails_old')
}

async function createIndexes(db: Connection, onProgress: OnProgress): Promise<void> {
  const indexes = Object.entries(ALL_MAIL_INDEXES)
  for (const [position, [name, definition]] of indexes.entries()) {
    createMailIndex(db, name, definition)
    onProgress(position + 1, indexes.length, 'creatingIndexes')
    await nextTurn()
  }
}

function countRows(db: Connection, table: 'mails' | 'mails_old'): number {
  return db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get() as number
}

/** The stored columns that both tables have, quoted. */
function sharedColumns(db: Connection): string[] {
  return db
    .prepare(`
      SELECT '"' || name || '"' FROM pragma_table_info('mails_old')
      WHERE name IN (SELECT name FROM pragma_table_info('mails'))
    `)
    .pluck()
    .all() as string[]
}

/** The new table has its read state from the start, which says that the flags are in their present form. */
function valuesOf(columns: readonly string[]): string[] {
  const flags = `CASE WHEN ${HAS_SERVER_FLAGS} THEN ${FLAGS_AS_STORED_NOW} ELSE flags END`
  return columns.map(column => (column === '"flags"' ? flags : column))
}

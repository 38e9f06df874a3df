import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql, tableExists } from '#main/database/schemaProbes.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import {
  addColumnsIfMissing,
  addTable,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'
import { type Clause, namesTag, withHeirOfTag } from '#main/search/shared/tagClauses.ts'

// A tag is assigned to a message of an account, not to a stored row, so every folder copy carries it and a
// move made elsewhere does not lose it. On the server it travels as an IMAP keyword and, on Gmail, as a label.

const LABEL_SEEN: ColumnSpec = { name: 'label_seen', def: 'INTEGER NOT NULL DEFAULT 0' }

export function createTags(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS tags (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL UNIQUE COLLATE NOCASE,
      color_hex TEXT NOT NULL DEFAULT '000000'
    )
  `)
}

/** The assignments. `label_seen` is 1 once the tag's Gmail label was on the message on the server. */
export function createTagMetadata(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS mail_tag_metadata (
      tag_id INTEGER NOT NULL REFERENCES tags (id) ON DELETE CASCADE,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      identity TEXT NOT NULL,
      identity_kind TEXT NOT NULL DEFAULT 'message-id',
      ${columnsSql([LABEL_SEEN])},
      PRIMARY KEY (tag_id, mail_account_id, identity)
    )
  `)
  addColumnsIfMissing(db, 'mail_tag_metadata', [LABEL_SEEN])
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_mail_tag_metadata_identity ON mail_tag_metadata (mail_account_id, identity)
  `)
}

/** An interrupted rebuild of an earlier version left the tags, or a copy of them, under this name. */
export function removeOldTags(db: Connection): void {
  if (!tableExists(db, 'tags_old')) return
  console.info('[DB Migration] Dropping orphaned tags_old table')
  rebuildTable(db, () =>
    db.exec(`
      INSERT OR IGNORE INTO tags (id, name, color_hex)
        SELECT id, name, color_hex FROM tags_old WHERE NOT EXISTS (SELECT 1 FROM tags);
      DROP TABLE tags_old;
    `),
  )
}

/**
 * Two names that differ only in case are one tag. Older tables let them be two: the one with the lowest id takes
 * over the mails of the others.
 */
export function makeTagNamesCaseInsensitive(db: Connection): void {
  if (storedSql(db, 'tags').includes('COLLATE NOCASE')) return
  mergeTagsOfOneName(db)
  const replace = () => {
    db.exec('ALTER TABLE tags RENAME TO tags_old')
    createTags(db)
    db.exec(`
      INSERT INTO tags (id, name, color_hex) SELECT id, name, color_hex FROM tags_old;
      DROP TABLE tags_old;
    `)
  }
  rebuildTable(db, replace, { legacyAlterTable: true })
  console.info('[DB Migration] tags.name now uses COLLATE NOCASE')
}

/** Where rules and smart folders name tags. */
const TAG_CLAUSES = [
  ['automation_rules', 'conditions_json', '$'],
  ['automation_rules', 'actions_json', '$'],
  ['saved_searches', 'criteria_json', '$.conditions'],
]

function mergeTagsOfOneName(db: Connection): void {
  const duplicates = db
    .prepare(`
      SELECT tag.id, MIN(other.id) AS keptId FROM tags tag
      JOIN tags other ON lower(other.name) = lower(tag.name) AND other.id < tag.id
      GROUP BY tag.id
    `)
    .all() as { id: number; keptId: number }[]
  if (duplicates.length === 0) return
  console.info(`[DB Migration] Found ${duplicates.length} duplicate tags (case-insensitive), merging...`)
  const move = db.prepare('UPDATE OR IGNORE mail_tag_metadata SET tag_id = @keptId WHERE tag_id = @id')
  const remove = db.prepare('DELETE FROM tags WHERE id = ?')
  db.transaction(() => {
    for (const duplicate of duplicates) {
      move.run(duplicate)
      followInRules(db, duplicate)
      remove.run(duplicate.id)
    }
  })()
}

/** A rule that spares the mails with a tag would take every mail once that is gone. */
function followInRules(db: Connection, { id, keptId }: { id: number; keptId: number }): void {
  for (const [table, column, path] of TAG_CLAUSES) {
    const stored = db
      .prepare(
        `SELECT rowid AS row, ${column} -> '${path}' AS list FROM ${table} WHERE json_valid(${column})`,
      )
      .all() as { row: number; list: string | null }[]
    const write = db.prepare(
      `UPDATE ${table} SET ${column} = json_set(${column}, '${path}', json(@list)) WHERE rowid = @row`,
    )
    for (const { row, list } of stored) {
      const clauses = parseRowJsonArray<Clause>(list)
      if (!clauses.some(clause => namesTag(clause, id))) continue
      const followed = clauses.map(clause => withHeirOfTag(clause, id, keptId))
      write.run({ row, list: JSON.stringify(followed) })
    }
  }
}

const HIDDEN_TAG_COLUMNS: readonly ColumnSpec[] = [
  { name: 'hidden_group', def: 'TEXT' }, // one hiding of one tag: "{tag id}:{epoch ms}"
  { name: 'tag_name', def: 'TEXT' },
  { name: 'tag_color', def: 'TEXT' },
  { name: 'is_primary', def: 'INTEGER NOT NULL DEFAULT 0' },
]

/**
 * What stands for the tags on the servers: `tag_keywords` names each tag's keywords and labels (`kind`), of which
 * the primary one is written and the others are only read; `ignored_tag_keywords` those the user hid, with the
 * assignments they had.
 */
export function setupTagKeywordTables(db: Connection): void {
  addTable(
    db,
    'tag_keywords',
    `
      CREATE TABLE IF NOT EXISTS tag_keywords (
        kind TEXT NOT NULL,
        value TEXT NOT NULL COLLATE NOCASE,
        tag_id INTEGER NOT NULL REFERENCES tags (id) ON DELETE CASCADE,
        is_primary INTEGER NOT NULL DEFAULT 0,
        origin TEXT NOT NULL,
        PRIMARY KEY (kind, value)
      )
    `,
  )
  db.exec(`
    CREATE TABLE IF NOT EXISTS ignored_tag_keywords (
      kind TEXT NOT NULL,
      value TEXT NOT NULL COLLATE NOCASE,
      hidden_at INTEGER,
      ${columnsSql(HIDDEN_TAG_COLUMNS)},
      PRIMARY KEY (kind, value)
    );
    CREATE TABLE IF NOT EXISTS hidden_tag_assignments (
      hidden_group TEXT NOT NULL,
      mail_account_id INTEGER NOT NULL,
      identity TEXT NOT NULL,
      identity_kind TEXT NOT NULL DEFAULT 'message-id',
      PRIMARY KEY (hidden_group, mail_account_id, identity)
    );
    CREATE TABLE IF NOT EXISTS gmail_label_folders (
      mail_account_id INTEGER NOT NULL,
      path TEXT NOT NULL,
      PRIMARY KEY (mail_account_id, path)
    );
    CREATE TABLE IF NOT EXISTS tag_keyword_meta (key TEXT PRIMARY KEY, value TEXT);
  `)
  addColumnsIfMissing(db, 'ignored_tag_keywords', HIDDEN_TAG_COLUMNS)
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tag_keywords_tag ON tag_keywords (tag_id);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_tag_keywords_one_primary
      ON tag_keywords (tag_id) WHERE kind = 'keyword' AND is_primary = 1;
    CREATE UNIQUE INDEX IF NOT EXISTS idx_tag_keywords_one_primary_label
      ON tag_keywords (tag_id) WHERE kind = 'label' AND is_primary = 1;
    CREATE INDEX IF NOT EXISTS idx_hidden_tag_assignments_identity
      ON hidden_tag_assignments (mail_account_id, identity);
  `)
}

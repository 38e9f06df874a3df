import type { Connection } from '#main/database/connection.ts'
import { tableExists } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { tagNameKey } from '../tagNameRules.ts'

/** The three small tag tables in memory: the sync asks about every keyword of every message. */

export type MappingKind = 'keyword' | 'label'
export type TagOrigin = 'app' | 'legacy' | 'rename' | 'server' | 'thunderbird-import' | 'gmail-label'

/** A keyword or Gmail label that stands for a tag. */
export interface Mapping {
  kind: MappingKind
  value: string
  tagId: number
  isPrimary: boolean
  origin: TagOrigin
}

interface TagSnapshot {
  names: Map<number, string>
  idsByName: Map<string, number>
  /** By `mappingKey`. */
  owners: Map<string, Mapping>
  /** By tag: the primary ones first, then by value. */
  mappings: Map<number, Mapping[]>
  /** By `mappingKey`. */
  hidden: Set<string>
}

let snapshots = new WeakMap<Connection, TagSnapshot>()

export function mappingKey(kind: MappingKind, value: string): string {
  return `${kind}\n${value.trim().toLowerCase()}`
}

/** Whoever writes `tags`, `tag_keywords` or `ignored_tag_keywords` calls this before the next read. */
export function invalidateTagKeywords(): void {
  snapshots = new WeakMap()
}

/** A transaction over the tag tables: whatever its outcome, the snapshot keeps nothing that it rolled back. */
export function inTagTransaction<T>(body: () => T): T {
  try {
    return db.transaction(body)()
  } catch (error) {
    invalidateTagKeywords()
    throw error
  }
}

export function tagSnapshot(): TagSnapshot {
  let snapshot = snapshots.get(db)
  if (!snapshot) {
    snapshot = load()
    snapshots.set(db, snapshot)
  }
  return snapshot
}

// Values are read as `keyword`: under that column name a label such as "[2024]" is not taken for JSON.
const MAPPINGS = `
  SELECT kind, value AS keyword, tag_id, is_primary, origin FROM tag_keywords ORDER BY is_primary DESC, value`
const HIDDEN = 'SELECT kind, value AS keyword FROM ignored_tag_keywords'

interface MappingRow {
  kind: MappingKind
  keyword: string
  tag_id: number
  is_primary: number
  origin: TagOrigin
}

function load(): TagSnapshot {
  const rowsOf = (table: string, sql: string) =>
    // A migration that failed leaves none; tags then work with derived keywords.
    tableExists(db, table) ? db.prepare<[], MappingRow>(sql).all() : []
  const tags = db.prepare<[], { id: number; name: string }>('SELECT id, name FROM tags ORDER BY id').all()
  const names = new Map(tags.map(tag => [tag.id, tag.name]))
  const mappings = rowsOf('tag_keywords', MAPPINGS)
    .filter(row => names.has(row.tag_id))
    .map(({ kind, keyword, tag_id, is_primary, origin }): Mapping => {
      return { kind, value: keyword, tagId: tag_id, isPrimary: is_primary === 1, origin }
    })
  return {
    names,
    // Among tags with one name key the oldest stands for it.
    idsByName: new Map(tags.toReversed().map(tag => [tagNameKey(tag.name), tag.id])),
    owners: new Map(mappings.map(mapping => [mappingKey(mapping.kind, mapping.value), mapping])),
    mappings: Map.groupBy(mappings, mapping => mapping.tagId),
    hidden: new Set(rowsOf('ignored_tag_keywords', HIDDEN).map(row => mappingKey(row.kind, row.keyword))),
  }
}

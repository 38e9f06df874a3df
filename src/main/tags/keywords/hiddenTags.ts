import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import type { HiddenTag } from '../channels.ts'
import { canonicalTagName } from '../TagKeywordCodec.ts'
import { DEFAULT_TAG_COLOR } from '../tagNameRules.ts'
import {
  dropOrphanedHiddenAssignments,
  keepHiddenAssignments,
  restoreHiddenAssignments,
} from './HiddenTagAssignments.ts'
import {
  insertMapping,
  keywordsOf,
  labelsOf,
  primaryLabel,
  tagIdForName,
  tagNameOf,
} from './TagKeywordStore.ts'
import { insertTag, nameForServerKeyword } from './tagAdoption.ts'
import { invalidateTagKeywords, type Mapping, type MappingKind, mappingKey } from './tagSnapshot.ts'

/**
 * A hidden tag is gone from this device while the server and other programs keep its keywords and labels.
 * They are remembered as one group, so that no sync adopts them and the tag can come back as it was.
 */

interface RestoredTag {
  tagId: number
  keywords: string[]
  labels: string[]
  /** The id that rules and smart folders still name, where another tag has taken over. */
  formerId: number | null
  restoredAssignments: number
}

interface HiddenRow {
  kind: MappingKind
  keyword: string
  hidden_at: number | null
  hidden_group: string | null
  tag_name: string | null
  tag_color: string | null
  is_primary: number
}

const HIDE = `
  INSERT OR REPLACE INTO ignored_tag_keywords (kind, value, hidden_at, hidden_group, tag_name, tag_color, is_primary)
  SELECT @kind, @value, @now, @group, name, color_hex, @isPrimary FROM tags WHERE id = @tagId`

const HIDDEN_ROWS = `
  SELECT kind, value AS keyword, hidden_at, hidden_group, tag_name, tag_color, is_primary
  FROM ignored_tag_keywords ORDER BY is_primary DESC, value`

/** The caller then deletes the tag. */
export function hideTagServerKeywords(tagId: number): void {
  const now = Date.now()
  const group = `${tagId}:${now}`
  const hide = (kind: MappingKind, values: string[], primary: string | null | undefined) => {
    for (const value of values) {
      db.prepare(HIDE).run({ kind, value, now, group, tagId, isPrimary: Number(value === primary) })
    }
  }
  const keywords = keywordsOf(tagId)
  hide('keyword', keywords, keywords[0])
  hide('label', labelsOf(tagId), primaryLabel(tagId))
  invalidateTagKeywords()
  keepHiddenAssignments(tagId, group)
  dropOrphanedHiddenAssignments(db)
}

export function listHiddenTags(): HiddenTag[] {
  const rows = db.prepare<[], HiddenRow>(HIDDEN_ROWS).all()
  // What was hidden before groups existed stands alone.
  const groups = Map.groupBy(rows, row => row.hidden_group ?? mappingKey(row.kind, row.keyword))
  const entries = Array.from(groups, ([group, members]) => entryOf(group, members))
  return sortByText(entries, entry => entry.name, getLocale())
}

/**
 * Null when nothing is hidden under the group. A tag of that name made meanwhile takes the keywords and labels
 * over. Mails on Gmail, and those that got a keyword meanwhile, are found again by what their server says.
 */
export function restoreHiddenTag(group: string): RestoredTag | null {
  const entry = listHiddenTags().find(candidate => candidate.group === group)
  if (!entry) return null
  const { keywords, labels } = entry
  for (const keyword of keywords) unhideServerKeyword('keyword', keyword)
  for (const label of labels) unhideServerKeyword('label', label)

  const freeId = freeIdOfHiddenTag(group)
  const definition = { name: canonicalTagName(entry.name), color: entry.color }
  const tagId = tagIdForName(entry.name) ?? insertTag(definition, freeId)
  // A tag that has a primary one already keeps it.
  const restore = (mapping: Mapping) =>
    insertMapping(mapping) || insertMapping({ ...mapping, isPrimary: false })
  for (const value of keywords) {
    restore({ kind: 'keyword', value, tagId, isPrimary: value === keywords[0], origin: 'server' })
  }
  for (const value of labels) {
    restore({ kind: 'label', value, tagId, isPrimary: value === entry.primaryLabel, origin: 'gmail-label' })
  }
  const restoredAssignments = restoreHiddenAssignments(group, tagId)
  const formerId = tagId === freeId ? null : freeId
  return { tagId, keywords, labels, formerId, restoredAssignments }
}

/** What rules and smart folders still know the tag by; null when another tag has it. */
export function freeIdOfHiddenTag(group: string): number | null {
  const id = Number.parseInt(group, 10)
  return id && tagNameOf(id) === null ? id : null
}

export function hiddenGroupOf(keyword: string): string | null {
  const sql = `SELECT hidden_group FROM ignored_tag_keywords WHERE kind = 'keyword' AND value = ?`
  return db.prepare<[string], string | null>(sql).pluck().get(keyword) ?? null
}

export function unhideServerKeyword(kind: MappingKind, value: string): void {
  invalidateTagKeywords()
  db.prepare('DELETE FROM ignored_tag_keywords WHERE kind = ? AND value = ?').run(kind, value)
}

function entryOf(group: string, rows: HiddenRow[]): HiddenTag {
  const first = rows[0]!
  const decodedName = first.kind === 'keyword' && nameForServerKeyword(first.keyword)?.name
  const labels = rows.filter(row => row.kind === 'label')
  const primary = labels.find(row => row.is_primary === 1)
  return {
    group,
    name: first.tag_name || decodedName || first.keyword,
    color: first.tag_color || DEFAULT_TAG_COLOR,
    keywords: rows.filter(row => row.kind === 'keyword').map(row => row.keyword),
    labels: labels.map(row => row.keyword),
    hiddenAt: first.hidden_at ?? 0,
    ...(primary && { primaryLabel: primary.keyword }),
  }
}

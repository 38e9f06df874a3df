import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isWritableGmailLabel } from '#main/localCopy/accounts/GmailAccount.ts'
import { encodeTagKeyword, keywordsForExistingTag } from '../TagKeywordCodec.ts'
import { normalizeLabel, tagNameKey } from '../tagNameRules.ts'
import {
  invalidateTagKeywords,
  type Mapping,
  type MappingKind,
  mappingKey,
  type TagOrigin,
  tagSnapshot,
} from './tagSnapshot.ts'

/**
 * Which IMAP keywords and Gmail labels stand for which tag. Each stands for one tag at most, and the first owner
 * keeps it. A tag is written under its primary keyword, which never follows a rename; its label does.
 */

export function tagNameOf(tagId: number): string | null {
  return tagSnapshot().names.get(tagId) ?? null
}

export function tagIdForName(name: string): number | null {
  return tagSnapshot().idsByName.get(tagNameKey(name)) ?? null
}

export function tagIdForKeyword(keyword: string): number | null {
  return mappingOf('keyword', keyword)?.tagId ?? null
}

export function tagIdForLabel(label: string): number | null {
  return mappingOf('label', label)?.tagId ?? null
}

export function mappingOf(kind: MappingKind, value: string): Mapping | undefined {
  return tagSnapshot().owners.get(mappingKey(kind, value))
}

export function isHiddenServerKeyword(kind: MappingKind, value: string): boolean {
  return tagSnapshot().hidden.has(mappingKey(kind, value))
}

/** The keyword that the tag is set with; null when there is no such tag. */
export function primaryKeyword(tagId: number): string | null {
  return keywordsOf(tagId)[0] ?? null
}

/** The primary one first, derived from the name where none is stored; empty when there is no such tag. */
export function keywordsOf(tagId: number): string[] {
  const stored = mappingsOf(tagId, 'keyword')
  const values = stored.map(mapping => mapping.value)
  const name = tagNameOf(tagId)
  if (stored[0]?.isPrimary || name === null) return values
  const { primary } = keywordsForExistingTag(name, keyTaken(tagId))
  return [primary, ...values.filter(value => value.toLowerCase() !== primary.toLowerCase())]
}

export function keywordOriginOf(tagId: number): TagOrigin {
  return primaryMapping(tagId, 'keyword')?.origin ?? 'app'
}

/** The primary one first. */
export function labelsOf(tagId: number): string[] {
  return mappingsOf(tagId, 'label').map(mapping => mapping.value)
}

export function primaryLabel(tagId: number): string | null {
  return primaryMapping(tagId, 'label')?.value ?? null
}

/** A merge leaves a tag the labels of others; it goes on writing its own. Null without any label. */
export function labelToWrite(tagId: number): string | null {
  const labels = labelsOf(tagId)
  const nameKey = tagNameKey(tagNameOf(tagId) ?? '')
  return primaryLabel(tagId) ?? labels.find(label => tagNameKey(label) === nameKey) ?? labels[0] ?? null
}

/** Not under another tag's label, nor for a deleted tag, which its label would bring back. */
export function mayWriteLabel(tagId: number, label: string): boolean {
  if (!isWritableGmailLabel(label) || tagNameOf(tagId) === null) return false
  const owner = tagIdForLabel(label)
  return owner === null ? !isHiddenServerKeyword('label', label) : owner === tagId
}

/** False when the value has an owner, or when it would be a second primary one. Never throws. */
export function insertMapping({ kind, value, tagId, isPrimary, origin }: Mapping): boolean {
  try {
    const { changes } = db
      .prepare(
        'INSERT OR IGNORE INTO tag_keywords (kind, value, tag_id, is_primary, origin) VALUES (?, ?, ?, ?, ?)',
      )
      .run(kind, value, tagId, Number(isPrimary), origin)
    return changes > 0
  } catch (error) {
    console.error(`[tag-keywords] could not store ${kind} for tag ${tagId}:`, error)
    return false
  } finally {
    invalidateTagKeywords()
  }
}

/** Gives a tag that was just made its primary keyword. */
export function registerNewTag(tagId: number, name: string, origin: TagOrigin = 'app'): void {
  const value = encodeTagKeyword(name, keyTaken(tagId))
  insertMapping({ kind: 'keyword', value, tagId, isPrimary: true, origin })
}

/** For a tag that was just made for a Gmail label: all versions of the app write "$Name" for it. */
export function registerLabelTag(tagId: number, name: string): void {
  const { primary, aliases } = keywordsForExistingTag(name, keyTaken(tagId))
  insertMapping({ kind: 'keyword', value: primary, tagId, isPrimary: true, origin: 'gmail-label' })
  for (const alias of aliases) addTagAlias(tagId, 'keyword', alias, 'legacy')
}

export function addTagAlias(tagId: number, kind: MappingKind, value: string, origin: TagOrigin): void {
  if (!mappingOf(kind, value)) insertMapping({ kind, value, tagId, isPrimary: false, origin })
}

/** Not when another tag owns the keyword. The former primary one stays as an alias. */
export function setPrimaryKeyword(tagId: number, keyword: string, origin: TagOrigin): void {
  const owned = mappingOf('keyword', keyword)
  if ((owned?.tagId ?? tagId) === tagId)
    makePrimary({ kind: 'keyword', value: owned?.value ?? keyword, tagId, origin })
}

/** Lets the label stand for the tag, as its primary one when it has none, unless another tag owns it. */
export function registerTagLabel(tagId: number, label: string, origin: TagOrigin): void {
  const value = label.trim()
  const owned = mappingOf('label', value)
  const isPrimary = primaryLabel(tagId) === null
  if (!owned) insertMapping({ kind: 'label', value, tagId, isPrimary, origin })
  else if (isPrimary && owned.tagId === tagId)
    guarded(`[tag-keywords] could not make a label primary for tag ${tagId}:`, () => makePrimary(owned))
}

/** The path of `label` after `from` became `to`, which takes the nested labels along; null when it is not concerned. */
function renamedPath(label: string, from: string, to: string): string | null {
  const isConcerned = `${label}/`.toLowerCase().startsWith(`${from}/`.toLowerCase())
  return isConcerned ? to + label.slice(from.length) : null
}

/** Every stored label that a rename concerns, with its new path. */
export function labelsMovedBy(from: string, to: string): { label: Mapping; path: string }[] {
  return [...tagSnapshot().mappings.values()].flat().flatMap(label => {
    const path = label.kind === 'label' ? renamedPath(label.value, from, to) : null
    return path === null ? [] : [{ label, path }]
  })
}

/** Returns the old forms that stay as aliases: an account that has not seen the rename yet still carries them. */
export function renameLabelsInStore(from: string, to: string, origin: TagOrigin = 'rename'): string[] {
  return labelsMovedBy(from, to).flatMap(({ label, path }) => {
    const failure = `[tag-keywords] could not rename the label of tag ${label.tagId}:`
    return guarded(failure, () => moveLabel(label, path, origin)) ? label.value : []
  })
}

/** Primary labels stay. */
export function dropLabelAliases(values: readonly string[]): void {
  const drop = `DELETE FROM tag_keywords WHERE kind = 'label' AND value = ? AND is_primary = 0`
  for (const value of values)
    guarded('[tag-keywords] could not drop a label alias:', () => write(drop, value.trim()))
}

export function forgetLabel(value: string): void {
  guarded('[tag-keywords] could not forget a label:', () =>
    write(`DELETE FROM tag_keywords WHERE kind = 'label' AND value = ?`, value.trim()),
  )
}

/** Whether the old form stays behind as an alias. */
function moveLabel(label: Mapping, path: string, origin: TagOrigin): boolean {
  if (normalizeLabel(path) === normalizeLabel(label.value)) {
    write(`UPDATE tag_keywords SET value = ? WHERE kind = 'label' AND value = ?`, path, label.value)
    return false
  }
  const owned = mappingOf('label', path)
  if (owned && owned.tagId !== label.tagId) return false
  if (label.isPrimary) makePrimary(owned ?? { ...label, value: path, origin })
  else addTagAlias(label.tagId, 'label', path, origin)
  return true
}

function makePrimary({ kind, value, tagId, origin }: Omit<Mapping, 'isPrimary'>): void {
  write('UPDATE tag_keywords SET is_primary = 0 WHERE kind = ? AND tag_id = ?', kind, tagId)
  write(
    `INSERT INTO tag_keywords (kind, value, tag_id, is_primary, origin) VALUES (?, ?, ?, 1, ?)
     ON CONFLICT (kind, value) DO UPDATE SET is_primary = 1, origin = excluded.origin`,
    ...[kind, value, tagId, origin],
  )
}

function write(sql: string, ...params: (string | number)[]): void {
  invalidateTagKeywords()
  db.prepare(sql).run(...params)
}

function mappingsOf(tagId: number, kind: MappingKind): Mapping[] {
  return (tagSnapshot().mappings.get(tagId) ?? []).filter(mapping => mapping.kind === kind)
}

function primaryMapping(tagId: number, kind: MappingKind): Mapping | undefined {
  return mappingsOf(tagId, kind).find(mapping => mapping.isPrimary)
}

/** A tag may not be given another tag's keyword, nor one that the user hid. */
function keyTaken(tagId: number): (key: string) => boolean {
  return key => (tagIdForKeyword(key) ?? tagId) !== tagId || isHiddenServerKeyword('keyword', key)
}

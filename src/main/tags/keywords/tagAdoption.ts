import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { isSnoozedFolderLabel } from '#main/localCopy/accounts/GmailAccount.ts'
import { mainTagNamer } from '../MainTagNamer.ts'
import {
  canonicalTagName,
  classifyServerKeyword,
  decodeTagKeyword,
  legacyTagKeyword,
} from '../TagKeywordCodec.ts'
import {
  DEFAULT_TAG_COLOR,
  isReservedTagName,
  LABEL_TAG_COLOR,
  normalizeLabel,
  tagColorOf,
} from '../tagNameRules.ts'
import {
  addTagAlias,
  insertMapping,
  isHiddenServerKeyword,
  registerLabelTag,
  registerTagLabel,
  tagIdForKeyword,
  tagIdForLabel,
  tagIdForName,
  tagNameOf,
} from './TagKeywordStore.ts'
import { invalidateTagKeywords } from './tagSnapshot.ts'

/** Keywords and labels found on a server become tags here. */

interface AdoptedTag {
  tagId: number
  created: boolean
}

export interface TagDefinition {
  name: string
  color: string
}

const QUEUED_LABEL_DELETIONS = `
  SELECT payload FROM pending_actions
  WHERE action_type = 'delete_label' AND status IN ('pending', 'processing', 'failed')`

/**
 * The tag that a keyword stands for; null for a system keyword, a hidden one and one whose name no tag may have.
 * `defined` is what the program that wrote the keyword calls its tag, which tells more than the keyword does.
 */
export function resolveOrAdoptKeyword(
  serverKeyword: string,
  defined?: { name?: string | null; color?: string | null } | null,
): AdoptedTag | null {
  const keyword = serverKeyword.trim()
  // First, so that an old alias that is a system keyword by now still finds its tag.
  const owner = tagIdForKeyword(keyword)
  if (owner !== null) return { tagId: owner, created: false }
  if (classifyServerKeyword(keyword) === 'system' || isHiddenServerKeyword('keyword', keyword)) return null

  const given = usableDefinition(defined?.name, tagColorOf(defined?.color)?.toLowerCase())
  const definition = given ?? nameForServerKeyword(keyword)
  if (!definition) return null
  const origin = given ? 'thunderbird-import' : 'server'

  const namesake = tagIdForName(definition.name)
  if (namesake !== null) {
    const isLegacy = legacyTagKeyword(tagNameOf(namesake))?.toLowerCase() === keyword.toLowerCase()
    addTagAlias(namesake, 'keyword', keyword, isLegacy ? 'legacy' : origin)
    return { tagId: namesake, created: false }
  }
  // Setting the tag here then writes the very keyword that the other program reads.
  const tagId = insertTag(definition)
  insertMapping({ kind: 'keyword', value: keyword, tagId, isPrimary: true, origin })
  return { tagId, created: true }
}

/** The tag that a Gmail label stands for; null for a label that must not become one. */
export function resolveOrAdoptLabel(gmailLabel: string): AdoptedTag | null {
  const label = gmailLabel.trim()
  // Even when a tag stands for it: renaming that tag would take the snooze folder away with the mails in it.
  if (label === '' || isSnoozedFolderLabel(label)) return null
  const owner = tagIdForLabel(label)
  if (owner !== null) return { tagId: owner, created: false }
  if (isHiddenServerKeyword('label', label) || isLabelDeletionQueued(label)) return null
  const definition = usableDefinition(label, LABEL_TAG_COLOR)
  if (!definition) return null

  const namesake = tagIdForName(label)
  const tagId = namesake ?? insertTag(definition)
  registerTagLabel(tagId, label, 'gmail-label')
  if (namesake === null) registerLabelTag(tagId, definition.name)
  return { tagId, created: namesake === null }
}

export function nameForServerKeyword(keyword: string): TagDefinition | null {
  const decoded = decodeTagKeyword(keyword)
  switch (decoded.kind) {
    case 'thunderbird-default':
      return usableDefinition(mainTagNamer.thunderbirdDefault(decoded.index), decoded.color)
    case 'opaque':
      return usableDefinition(mainTagNamer.unreadable(decoded.hint))
    case 'name':
      return usableDefinition(decoded.name)
  }
}

/** For a name that no tag has. With the `id` that it had before, if any: rules and smart folders know it by that. */
export function insertTag({ name, color }: TagDefinition, id: number | null = null): number {
  invalidateTagKeywords()
  return Number(
    db.prepare('INSERT INTO tags (id, name, color_hex) VALUES (?, ?, ?)').run(id, name, color)
      .lastInsertRowid,
  )
}

/** Until Gmail has lost the label of a deleted tag, the label must not bring the tag back. */
function isLabelDeletionQueued(label: string): boolean {
  const wanted = normalizeLabel(label)
  try {
    const rows = db.prepare<[], { payload: unknown }>(QUEUED_LABEL_DELETIONS).all()
    return wanted !== '' && rows.some(row => normalizeLabel(parseRowJsonObject(row.payload).label) === wanted)
  } catch {
    return false
  }
}

function usableDefinition(
  rawName: string | null | undefined,
  color = DEFAULT_TAG_COLOR,
): TagDefinition | null {
  const name = canonicalTagName(rawName)
  return name === '' || isReservedTagName(name) ? null : { name, color }
}

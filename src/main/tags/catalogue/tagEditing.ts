/*
 * Creates tags and changes their names and colors. Names and colors from outside first become a
 * checked definition or a refusal, which goes back to the caller as the error. Edits then reach
 * the row through one shared write that also keeps saved searches in step, and history entries and
 * broadcasts follow it.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { renameInSearches } from '#main/search/saved/savedSearches.ts'
import type { CreateTagResult, EditTagResult, SetTagsColorResult, TagRefusal, TagRow } from '../channels.ts'
import { renameTagLabels } from '../gmail/GmailLabelSync.ts'
import { registerNewTag, tagIdForKeyword, tagIdForName } from '../keywords/TagKeywordStore.ts'
import { insertTag, type TagDefinition } from '../keywords/tagAdoption.ts'
import { inTagTransaction, invalidateTagKeywords } from '../keywords/tagSnapshot.ts'
import { readTag } from '../MailTagDAO.ts'
import { decodeTagKeyword, encodeTagKeyword } from '../TagKeywordCodec.ts'
import { writeTagColorChangeEvents, writeTagRenameEvents } from '../tagHistory.ts'
import { cleanTagName, isReservedTagName, tagColorOf } from '../tagNameRules.ts'
import { announceCatalogueChange, showTagToast } from './catalogueNews.ts'

/** Nothing goes to a server until the tag is first assigned. */
export function createTag(rawName: string, rawColor: string): CreateTagResult {
  try {
    const definition = checkedDefinition(rawName, rawColor, null)
    if (typeof definition === 'string') return { success: false, error: definition }
    // Row and registration share one transaction, so a failure in the second leaves no half-made
    // tag.
    const id = inTagTransaction(() => {
      const tagId = insertTag(definition)
      registerNewTag(tagId, definition.name)
      return tagId
    })
    // No mail carries the new tag yet, so the mail lists need no refresh.
    broadcast('mail-tags-updated')
    return { success: true, tag: { id, name: definition.name, color_hex: definition.color } }
  } catch (error) {
    console.error('Error creating tag:', error)
    return { success: false, error: 'unknown' }
  }
}

/** What another device wrote under a keyword that holds no name may be here already, with a made-up one. */
export async function createOrNameTag(rawName: string, rawColor: string): Promise<CreateTagResult> {
  const id = namelessTagFor(cleanTagName(rawName))
  if (id === null) return createTag(rawName, rawColor)
  // Editing keeps the id, and with it the mails that already carry the tag.
  const edited = await editTag(id, rawName, rawColor)
  return edited.success ? { success: true, tag: readTag(id)! } : edited
}

/**
 * Finds a tag only while its name still contains the hint decoded from the keyword. Once it has
 * been renamed to something else, the answer is null and the caller creates a new tag.
 */
function namelessTagFor(name: string): number | null {
  const keyword = encodeTagKeyword(name)
  const decoded = decodeTagKeyword(keyword)
  const id = tagIdForKeyword(keyword)
  const isNameless = id !== null && decoded.kind === 'opaque' && readTag(id)?.name.includes(decoded.hint)
  return isNameless ? id : null
}

/** A renamed tag keeps its keywords, so no mail is touched; only its Gmail label follows. */
export async function editTag(id: number, rawName: string, rawColor: string): Promise<EditTagResult> {
  try {
    const definition = checkedDefinition(rawName, rawColor, id)
    if (typeof definition === 'string') return { success: false, error: definition }
    // Must be read before writeTag replaces the values. Without a row, the new values stand in for
    // the old, and no change is found below.
    const old = readTag(id) ?? { name: definition.name, color_hex: definition.color }
    const tag = { id, name: definition.name, color_hex: definition.color }
    writeTag(tag)
    if (old.name !== tag.name) {
      // The new name is already saved here, so trouble with the label must not stop the history
      // entry and the broadcasts.
      await guarded('editTag: could not rename the Gmail label', () => renameLabelOfTag(tag))
      writeTagRenameEvents(tag, old.name, 'user')
    }
    if (old.color_hex !== tag.color_hex) writeTagColorChangeEvents(tag, old.color_hex)
    if (old.name !== tag.name || old.color_hex !== tag.color_hex) announceCatalogueChange()
    else broadcast('mail-tags-updated')
    return { success: true }
  } catch (error) {
    console.error('Error editing tag:', error)
    return { success: false, error: 'unknown' }
  }
}

/** A tag's color stays on this device. */
export function setTagsColor(tagIds: unknown, rawColor: unknown): SetTagsColorResult {
  const color_hex = tagColorOf(rawColor)
  if (!color_hex) return { success: false, error: 'invalid_color', updated: 0 }
  try {
    // Unknown ids and tags that already have the color drop out: of three ids, one unknown and one
    // already in that color, `updated` is 1.
    const changed = positiveIds(tagIds)
      .flatMap(id => readTag(id) ?? [])
      .filter(tag => tag.color_hex !== color_hex)
    inTagTransaction(() => {
      for (const tag of changed) writeTag({ ...tag, color_hex })
    })
    // These rows were read before the write, so `tag.color_hex` is still the old color.
    for (const tag of changed) writeTagColorChangeEvents({ ...tag, color_hex }, tag.color_hex)
    if (changed.length > 0) announceCatalogueChange()
    return { success: true, updated: changed.length }
  } catch (error) {
    console.error('setTagsColor failed:', error)
    return { success: false, error: 'unknown', updated: 0 }
  }
}

/**
 * Checks nothing itself, so callers pass a cleaned, unique name. The old name has to be read
 * before the update, or the searches could not be renamed.
 */
export function writeTag(tag: TagRow): void {
  const oldName = readTag(tag.id)?.name
  if (oldName && oldName !== tag.name) renameInSearches('tagName', oldName, tag.name)
  db.prepare('UPDATE tags SET name = @name, color_hex = @color_hex WHERE id = @id').run(tag)
  invalidateTagKeywords()
}

function checkedDefinition(
  rawName: string,
  rawColor: string,
  ownId: number | null,
): TagDefinition | TagRefusal {
  const name = cleanTagName(rawName)
  const color = tagColorOf(rawColor)
  if (name === '') return 'empty'
  if (isReservedTagName(name)) return 'reserved'
  if (!color) return 'invalid_color'
  // When tag 7 is edited, a free name gives null ?? 7 and passes, as does its own name; one held
  // by tag 9 is a duplicate. For a new tag `ownId` is null, so any holder refuses it.
  return (tagIdForName(name) ?? ownId) === ownId ? { name, color } : 'duplicate'
}

/**
 * Shows one toast at most: a kept label outranks failures, and these outrank queued changes.
 */
async function renameLabelOfTag({ id, name }: TagRow): Promise<void> {
  const { keptLabel, failed, queued } = await renameTagLabels(id, name)
  if (keptLabel)
    showTagToast('warning', 'tagSyncTitle', 'tagRenameLabelKept', { tag: name, label: keptLabel })
  else if (failed > 0) showTagToast('error', 'tagSyncTitle', 'tagRenameLabelFailed', { tag: name })
  else if (queued > 0) showTagToast('info', 'tagSyncTitle', 'tagRenameLabelQueued', { tag: name })
}

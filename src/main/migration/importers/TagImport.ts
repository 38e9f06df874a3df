/*
 * Brings one tag of the other program into the catalogue and ties it to its keyword. importTag
 * checks the name, then storeTag finds or creates the tag, and only afterwards are the flags of
 * stored mails searched for the keyword, since the tag must exist by then. Anything thrown on the
 * way becomes a refused result.
 */
import { followTag } from '#main/automation/store/tagReferences.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { writeTag } from '#main/tags/catalogue/tagEditing.ts'
import { restoreHiddenAssignments } from '#main/tags/keywords/HiddenTagAssignments.ts'
import { freeIdOfHiddenTag, hiddenGroupOf, unhideServerKeyword } from '#main/tags/keywords/hiddenTags.ts'
import { adoptTagsFromStoredFlags } from '#main/tags/keywords/storedFlagsAdoption.ts'
import {
  registerNewTag,
  setPrimaryKeyword,
  tagIdForKeyword,
  tagIdForName,
} from '#main/tags/keywords/TagKeywordStore.ts'
import { insertTag } from '#main/tags/keywords/tagAdoption.ts'
import { invalidateTagKeywords } from '#main/tags/keywords/tagSnapshot.ts'
import { readTag } from '#main/tags/MailTagDAO.ts'
import { canonicalTagName } from '#main/tags/TagKeywordCodec.ts'
import { announceTagsUpdated } from '#main/tags/TagsUpdatedBroadcast.ts'
import { isReservedTagName } from '#main/tags/tagNameRules.ts'
import type { ParsedTag } from '../importModel.ts'
import type { TagImportResult } from '../importResults.ts'
import { usableKeywordOf, validColorOf } from '../thunderbird/ThunderbirdTagList.ts'

const ORIGIN = 'thunderbird-import'

export async function importTag(sourceTag: ParsedTag): Promise<TagImportResult> {
  const refused = (error: string) => ({ success: false, sourceTag, alreadyExists: false, errors: [error] })
  const name = canonicalTagName(sourceTag.name)
  // Two cases are told apart: a name of which nothing is left in its canonical form, and no name
  // at all.
  if (!name) return refused(sourceTag.name ? 'empty' : 'Tag has no name')
  if (isReservedTagName(name)) return refused('reserved')
  const keyword = usableKeywordOf(sourceTag)
  try {
    const stored = storeTag(sourceTag, name, keyword)
    // The sync assigns a tag only when a mail's keywords change.
    if (keyword) await adoptTagsFromStoredFlags([keyword])
    announceTagsUpdated()
    return { success: true, sourceTag, ...stored, errors: [] }
  } catch (error) {
    console.error('[Migration] Failed to create tag:', error)
    return refused(errorMessage(error))
  }
}

/** The tag that has the keyword, else the one that has the name, else a new one. */
function storeTag(source: ParsedTag, name: string, keyword: string | undefined) {
  const color = validColorOf(source)
  const byKeyword = keyword ? tagIdForKeyword(keyword) : null
  const byName = tagIdForName(name)
  // The keyword outweighs the name. If the keyword belongs to tag 4 and the name to tag 9, tag 4
  // is used.
  const existing = byKeyword ?? byName
  // Looked up before the keyword is unhidden further down, because the new tag can take the freed
  // id and the group is needed again to restore its assignments.
  const hiddenGroup = keyword ? hiddenGroupOf(keyword) : null
  const formerId = hiddenGroup ? freeIdOfHiddenTag(hiddenGroup) : null
  const tagId = existing ?? insertTag({ name, color }, formerId)
  const stored = readTag(tagId)!
  // The imported name is taken only by a tag found through its keyword, and only if no other tag
  // bears that name. In the case of tags 4 and 9, tag 4 keeps its stored name, so no two tags
  // share one. A color the source did not know leaves the stored color in place.
  writeTag({
    id: tagId,
    name: byKeyword && (!byName || byName === byKeyword) ? name : stored.name,
    color_hex: source.rawData?.colorUnknown ? stored.color_hex : color,
  })
  // If the hidden tag had id 7 and the keyword now goes to existing tag 3, references move from 7
  // to 3. A new tag that received id 7 needs no such step.
  if (formerId && formerId !== tagId) followTag(formerId, tagId)
  if (keyword) {
    unhideServerKeyword('keyword', keyword)
    setPrimaryKeyword(tagId, keyword, ORIGIN)
    if (hiddenGroup) restoreHiddenAssignments(hiddenGroup, tagId)
  } else if (!existing) registerNewTag(tagId, name, ORIGIN)
  // Comes after all the keyword changes above, so that the next reader does not work with the
  // state before them.
  invalidateTagKeywords()
  return { createdTagId: tagId, alreadyExists: existing !== null }
}

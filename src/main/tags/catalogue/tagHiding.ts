import { followTag } from '#main/automation/store/tagReferences.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { labelTagAccountIds } from '#main/localCopy/accounts/GmailAccount.ts'
import { rewindAllMailPoll } from '#main/localCopy/folders/AllMailPollCursor.ts'
import { forgetModseqs } from '#main/localCopy/folders/MailboxState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { hideTagServerKeywords, restoreHiddenTag } from '../keywords/hiddenTags.ts'
import { adoptTagsFromStoredFlags } from '../keywords/storedFlagsAdoption.ts'
import { inTagTransaction } from '../keywords/tagSnapshot.ts'
import { readTag } from '../MailTagDAO.ts'
import { announceTagsUpdated } from '../TagsUpdatedBroadcast.ts'
import { announceCatalogueChange, showTagToast } from './catalogueNews.ts'
import { deleteTagRow } from './tagDeletion.ts'

/** A deletion that stays on this device: the keywords remain on the mails, here and on the server. */
export function hideTags(tagIds: unknown): { hidden: number } {
  const tags = positiveIds(tagIds).flatMap(id => readTag(id) ?? [])
  if (tags.length === 0) return { hidden: 0 }
  inTagTransaction(() => {
    for (const { id } of tags) {
      hideTagServerKeywords(id)
      deleteTagRow(id)
    }
  })
  const params = { tag: tags[0]!.name, count: tags.length }
  showTagToast('success', 'tagHiddenTitle', tags.length === 1 ? 'tagHidden' : 'tagsHidden', params)
  announceCatalogueChange()
  return { hidden: tags.length }
}

/**
 * The stored mails find the tag again by its keywords at once. Labels are stored nowhere here, so the next sync reads
 * those of all mails.
 */
export async function showHiddenTag(group: string): Promise<boolean> {
  const restored = inTagTransaction(() => restoreHiddenTag(group))
  if (!restored) return false
  if (restored.formerId) followTag(restored.formerId, restored.tagId)
  if (restored.labels.length > 0) {
    for (const accountId of labelTagAccountIds(db)) {
      forgetModseqs(accountId)
      rewindAllMailPoll(accountId)
      requestAccountSync(accountId)
    }
  }
  if (restored.restoredAssignments > 0) announceTagsUpdated()
  if (restored.keywords.length > 0) await adoptTagsFromStoredFlags(restored.keywords)
  broadcast('mail-tags-updated')
  return true
}

/*
 * Connects the request names of the tag feature to the functions that carry them out. The handlers
 * hold no logic of their own: they drop the event, pass the arguments on, convert a few of them
 * and return what the called function returns. Adding and removing share one function per scope,
 * told apart by a boolean. Besides answering requests, the subsystem registers itself as a user of
 * the database when it joins.
 */
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { deleteTag, deleteTags, mergeTags } from './catalogue/tagDeletion.ts'
import { createOrNameTag, editTag, setTagsColor } from './catalogue/tagEditing.ts'
import { hideTags, showHiddenTag } from './catalogue/tagHiding.ts'
import { applyTagsToMails, setTagOnMail, setTagOnThread } from './changes/userTagChanges.ts'
import type { TagRequests } from './channels.ts'
import { readTagsOfConversations } from './conversationTags.ts'
import { forgetAllHeldBack } from './keywords/HeldBackTagChanges.ts'
import { listHiddenTags } from './keywords/hiddenTags.ts'
import { getAllTags, getMailsForTag, getTagUsageCounts, searchTags } from './MailTagDAO.ts'

/**
 * Some arguments are converted here, such as the target of a merge with Number or the pids of
 * conversations with positiveIds; the others reach their function as they came, so checking those
 * is up to that function.
 */
export const tagsSubsystem: Subsystem<TagRequests> = {
  requests: {
    'add-tag-to-mail': (_event, pid, tagId, suppressEvent) => setTagOnMail(pid, tagId, true, suppressEvent),
    'remove-tag-from-mail': (_event, pid, tagId, suppressEvent) =>
      setTagOnMail(pid, tagId, false, suppressEvent),
    'add-tag-to-thread': (_event, pid, tagId) => setTagOnThread(pid, tagId, true),
    'remove-tag-from-thread': (_event, pid, tagId) => setTagOnThread(pid, tagId, false),
    'apply-tags-to-mails': (_event, tagId, add, remove, conversations) =>
      applyTagsToMails(tagId, add, remove, conversations),
    'get-tags-of-conversations': (_event, pids) => readTagsOfConversations(positiveIds(pids)),
    'create-tag': (_event, name, color) => createOrNameTag(name, color),
    'edit-tag': (_event, tagId, name, color) => editTag(Number(tagId), name, color),
    'delete-tag': (_event, tagId) => deleteTag(tagId),
    'delete-tags': (_event, tagIds) => deleteTags(tagIds),
    'merge-tags': (_event, sourceIds, targetId) => mergeTags(sourceIds, Number(targetId)),
    'set-tags-color': (_event, tagIds, color) => setTagsColor(tagIds, color),
    'hide-tags': (_event, tagIds) => hideTags(tagIds),
    'show-hidden-tag': (_event, group) => showHiddenTag(String(group ?? '')),
    'get-hidden-tags': () => listHiddenTags(),
    'get-tag-usage-counts': () => getTagUsageCounts(),
    'get-all-mailtags': () => getAllTags(),
    'search-tags': (_event, term, limit) => searchTags(term, limit),
    'get-mails-for-tag': (_event, tagName) => getMailsForTag(tagName),
  },
  // Registration waits until join is called, so importing this module alone registers nothing.
  join: () => registerDatabaseUser({ forget: forgetAllHeldBack }),
}

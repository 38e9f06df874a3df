/*
 * Gives the page its calls for putting tags on mails and threads and for managing the tags
 * themselves. Adding or removing a tag on one mail, and searching for tags, settle their optional
 * argument first; the other methods pass their arguments straight on. Listeners report changed
 * tags and two Gmail label events.
 */
import type { Calls } from '../../calls.ts'

export function tagsBridge({ request, subscription, allow }: Calls) {
  const addTagToMail = request('add-tag-to-mail')
  const removeTagFromMail = request('remove-tag-from-mail')
  const searchTags = request('search-tags')
  allow('get-mails-for-tag')

  return {
    mailtagAPI: {
      // Any value is accepted for `suppressEvent` and sent as a boolean: leaving it out gives
      // false, and 1 gives true.
      addTagToMail: (mailPid: number, tagId: number, suppressEvent?: unknown) =>
        addTagToMail(mailPid, tagId, Boolean(suppressEvent)),
      // Treats the flag just as `addTagToMail` does, so a page can pass the same value to both.
      removeTagFromMail: (mailPid: number, tagId: number, suppressEvent?: unknown) =>
        removeTagFromMail(mailPid, tagId, Boolean(suppressEvent)),
      addTagToThread: request('add-tag-to-thread'),
      removeTagFromThread: request('remove-tag-from-thread'),
      applyTagsToMails: request('apply-tags-to-mails'),
      getTagsOfConversations: request('get-tags-of-conversations'),
      getAllMailTags: request('get-all-mailtags'),
      createTag: request('create-tag'),
      editTag: request('edit-tag'),
      deleteTag: request('delete-tag'),
      deleteTags: request('delete-tags'),
      mergeTags: request('merge-tags'),
      setTagsColor: request('set-tags-color'),
      hideTags: request('hide-tags'),
      showHiddenTag: request('show-hidden-tag'),
      getHiddenTags: request('get-hidden-tags'),
      getTagUsageCounts: request('get-tag-usage-counts'),
      onTagsUpdated: subscription('mail-tags-updated'),
    },
    emailAPI: {
      // Ten results are asked for when the page names no limit; a null is not replaced.
      searchTags: (term: string, limit = 10) => searchTags(term, limit),
      onGmailLabelBackfillFinished: subscription('gmail-label-backfill-finished'),
      onGmailLabelFoldersRetired: subscription('gmail-label-folders-retired'),
    },
  }
}

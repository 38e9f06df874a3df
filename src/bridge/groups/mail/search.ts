/*
 * Gives the page its calls for loading mail lists, counting, searching, and keeping saved searches
 * and smart folders. List methods fill in the order, tab, limit or offset that a page leaves out,
 * so those defaults live here and not in each page. The other methods are bound directly to their
 * channels. Statistics, dashboard and search history channels are only named to `allow` and have
 * no method in the returned groups.
 */
import type { ListOrder, ListTab } from '#main/search/channels.ts'
import type { Calls } from '../../calls.ts'

export function searchBridge({ request, allow }: Calls) {
  // A page that uses one of these goes by the channel name, so renaming an entry here must go
  // together with a change at its users.
  allow(
    'sender-search:take-request',
    'sender-search-requested',
    'saved-searches:changed',
    'search-history',
    'search-history:clear',
    'statistics:overview',
    'dashboard:upcoming-snoozes',
    'dashboard:account-stats',
    'dashboard:attachment-stats',
    'dashboard:recent-notes',
    'dashboard:top-contacts',
    'dashboard:recent-activity',
    'dashboard:bounce-stats',
    'dashboard:auth-stats',
    'dashboard:pgp-stats',
    'dashboard:unanswered-mails',
    'dashboard:outbox-overview',
    'dashboard:email-volume-trend',
    'dashboard:priority-mails',
  )
  // Makes a list loader for one of two channels, so that both kinds of view share the same
  // argument order and the same defaults. Adding a third channel means widening the union type as
  // well.
  const paged = (channel: 'get-mails-for-mailboxid-paged' | 'get-mails-for-virtual-mailbox-paged') => {
    // The channel is bound once, when the bridge is built; the returned function reuses `load` for
    // each page of the list. Calling it with `('5', 50, 25)` sends '5', 50, 25, 'newest' and
    // 'all'. `offset` and `limit` have no default here and go out as undefined when left out.
    const load = request(channel)
    return (
      view: string,
      offset?: number,
      limit?: number,
      orderBy: ListOrder = 'newest',
      filterTab: ListTab = 'all',
    ) => load(view, offset, limit, orderBy, filterTab)
  }
  const countInView = request('count-mails-for-virtual-mailbox')
  const mailsOfSender = request('get-all-mails-for-sender-email')
  return {
    emailAPI: {
      getMailsByMailboxIdPaged: paged('get-mails-for-mailboxid-paged'),
      getMailsForVirtualMailboxPaged: paged('get-mails-for-virtual-mailbox-paged'),
      // The tab falls back to 'all', the same as in the paged lists, so a count and a list asked
      // for without a tab use the same filter.
      countMailsForVirtualMailbox: (view: string, filterTab: ListTab = 'all') => countInView(view, filterTab),
      getAllSidebarCounts: request('get-all-sidebar-counts'),
      getMailForMailPid: request('get-mail-for-mailpid'),
      getMailsForPids: request('get-mails-for-mailpids'),
      getListMails: request('get-list-mails'),
      isFromSharedAlias: request('mail:is-from-shared-alias'),
      findMissingMailPids: request('mails:missing-pids'),
      // Null and undefined both fall back, to 100 mails from offset 0, whereas a limit of 0 is
      // kept as 0. So `(address, null, 200)` sends 100 and 200.
      getAllMailsForSenderEmail: (address: string, limit?: number | null, offset?: number | null) =>
        mailsOfSender(address, limit ?? 100, offset ?? 0),
      getSenderConversation: request('get-sender-conversation'),
      getGroupMembers: request('group-selection:members'),
      searchMailsPaged: request('search-mails-paged'),
      countSearchMails: request('count-search-mails'),
      searchMailsFirstPage: request('search-mails-first-page'),
      searchGlobal: request('search-global'),
    },
    savedSearchAPI: {
      list: request('saved-searches:list'),
      get: request('saved-searches:get'),
      create: request('saved-searches:create'),
      update: request('saved-searches:update'),
      delete: request('saved-searches:delete'),
      reorder: request('saved-searches:reorder'),
      updateCachedCount: request('saved-searches:update-cached-count'),
      deleteAll: request('saved-searches:delete-all'),
    },
    smartFolderAPI: {
      list: request('smart-folders:list'),
      get: request('smart-folders:get'),
      create: request('smart-folders:create'),
      update: request('smart-folders:update'),
      delete: request('smart-folders:delete'),
      reorder: request('smart-folders:reorder'),
      getMails: request('smart-folders:get-mails'),
      count: request('smart-folders:count'),
      countUnread: request('smart-folders:count-unread'),
      refreshCounts: request('smart-folders:refresh-counts'),
      previewCount: request('smart-folders:preview-count'),
      previewMails: request('smart-folders:preview-mails'),
      deleteAll: request('smart-folders:delete-all'),
    },
    windowAPI: { requestSenderSearch: request('sender-search:request') },
  }
}

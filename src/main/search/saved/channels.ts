import type { ListMail, ListOrder, ListTab } from '../channels.ts'
import type { SearchCriteria } from '../query/channels.ts'
import type { MatchMode, RuleCondition } from '../shared/ruleTypes.ts'

/** What saved searches and smart folders have in common; they share a table. */
export interface SavedView {
  id: string
  name: string
  icon?: string
  color_hex?: string
  order_number: number
  /** Without it, all accounts. */
  mail_account_id?: number
  criteria: object
  cached_count?: number
  created_at: number
  updated_at: number
}

export interface SavedSearch extends SavedView {
  criteria: SearchCriteria
}

/** Without conditions it matches nothing. */
export interface SmartFolderCriteria {
  matchMode: MatchMode
  conditions: RuleCondition[]
  /** Whatever the match mode is. */
  withoutTrashAndJunk?: boolean
}

export interface SmartFolder extends SavedView {
  folder_type: 'smart_folder'
  criteria: SmartFolderCriteria
  show_in_sidebar: boolean
  /** These two are for the pages, which ask for new counts. */
  auto_refresh: boolean
  refresh_interval_seconds: number
  cached_unread_count?: number
  last_refreshed_at?: number
}

export interface SmartFolderCounts {
  count: number
  unreadCount: number
}

/** An update takes the whole record: what it leaves out falls back to its default. */
export interface SavedRequests {
  'saved-searches:list': () => SavedSearch[]
  'saved-searches:get': (id: string) => SavedSearch | null
  'saved-searches:create': (search: Partial<SavedSearch>) => SavedSearch
  'saved-searches:update': (search: SavedSearch) => SavedSearch
  'saved-searches:delete': (id: string) => boolean
  'saved-searches:reorder': (ids: string[]) => boolean
  'saved-searches:update-cached-count': (id: string, count: number) => boolean
  'saved-searches:delete-all': () => { deleted: number }

  /** What the user has searched for last, the newest first and with what is new. */
  'search-history': (searched?: string) => string[]
  'search-history:clear': () => void

  'smart-folders:list': () => SmartFolder[]
  'smart-folders:get': (id: string) => SmartFolder | null
  /** These two reject a condition that nothing can answer. */
  'smart-folders:create': (folder: Partial<SmartFolder>) => SmartFolder
  'smart-folders:update': (folder: SmartFolder) => SmartFolder
  'smart-folders:delete': (id: string) => boolean
  'smart-folders:reorder': (ids: string[]) => boolean
  'smart-folders:delete-all': () => { deleted: number }
  'smart-folders:get-mails': (
    id: string,
    offset?: number,
    limit?: number,
    orderBy?: ListOrder,
    filterTab?: ListTab,
  ) => ListMail[]
  'smart-folders:count': (id: string) => number
  'smart-folders:count-unread': (id: string) => number
  /** Also stores the counts in the folder's record. */
  'smart-folders:refresh-counts': (id: string) => SmartFolderCounts
  'smart-folders:preview-count': (criteria: SmartFolderCriteria, accountId?: number) => number
  'smart-folders:preview-mails': (
    criteria: SmartFolderCriteria,
    accountId?: number,
    offset?: number,
    limit?: number,
  ) => ListMail[]
}

import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { StoredConversation } from '#main/threads/channels.ts'
import type { OverviewRequests } from './overview/channels.ts'
import type { QueryRequests } from './query/channels.ts'
import type { SavedRequests } from './saved/channels.ts'

export type ListOrder = 'newest' | 'oldest' | 'largest' | 'smallest'
/** Of what a search has found: the best match first, or as in any list. */
export type SearchOrder = 'best' | ListOrder
export type ListTab = 'all' | 'read' | 'unread' | 'has-attachments'

/**
 * What a list shows of a mail and its commands need; `new Mail(row)` adds the rest. Of many recipients it has the first.
 * A list is read again for each change of a mail, so every column here costs the page and the main process time.
 */
export type ListMail = Pick<
  Mail,
  | 'pid'
  | 'uid'
  | 'message_id'
  | 'mailbox_id'
  | 'mail_account_id'
  | 'thread_id'
  | 'date'
  | 'size'
  | 'subject'
  | 'mail_from'
  | 'mail_to'
  | 'mail_cc'
  | 'mail_bcc'
  | 'mail_preview'
  | 'body_snippet'
  | 'listBodyState'
  | 'note'
  | 'tags'
  | 'flags'
  | 'flag_color'
  | 'pinned_at'
  | 'follow_up_status'
  | 'amount_attachments'
  | 'thread_attachments_count'
  | 'pgp_status'
  | 'smime_status'
  | 'is_bounce'
  | 'bounce_type'
  | 'original_recipient'
  | 'is_reaction'
  | 'has_read_receipt'
  | 'mb_special_use'
> & { thread: { number_of_mails: number }; mb_name?: string }

/** Flags, tags and notes count copies in folders, as their views list them. */
export interface SidebarCounts {
  flaggedTotal: number
  flaggedByColor: Record<FlagColor, number>
  tagsTotal: number
  tagCountsById: Record<number, number>
  tagUnreadById: Record<number, number>
  snoozedCount: number
  followUpCount: number
  notesCount: number
}

export interface SenderPage {
  mails: Mail[]
  total: number
  hasMore: boolean
}

/** What a mail list shows; `specialUse` is the name of a combined view, such as "inbox" or "flagged:red". */
export type ListView =
  | { kind: 'mailbox'; mailboxId: string }
  | { kind: 'virtual'; specialUse: string }
  | { kind: 'smartFolder'; folderId: string }

export interface GroupMembersRequest {
  view: ListView
  mode: 'thread' | 'hybrid' | 'sender'
  keys: string[]
  /** The senders that the mode "hybrid" groups. */
  senderEmails?: string[]
  /** Mails that the page holds already. */
  excludePids?: number[]
  limit?: number
}

/** Columns as they are stored, JSON as text; `new Mail(row)` reads them. */
export type GroupMemberRow = { pid: number; gkey: string } & Record<string, unknown>

export interface GroupMembers {
  rows: GroupMemberRow[]
  /** The groups have more members than the limit. */
  truncated: boolean
}

type Paging = [offset?: number, limit?: number, orderBy?: ListOrder, filterTab?: ListTab]

export interface SearchEvents {
  /** To the main window alone, which then takes the request. */
  'sender-search-requested': () => void
  /** A saved search or a smart folder was added, changed, moved or deleted. Not for new counts. */
  'saved-searches:changed': () => void
}

export interface SearchRequests extends QueryRequests, SavedRequests, OverviewRequests {
  /** Pinned mails lead the view. An answer shorter than the limit ends it. */
  'get-mails-for-mailboxid-paged': (mailboxId: string, ...paging: Paging) => ListMail[]
  'get-mails-for-virtual-mailbox-paged': (viewName: string, ...paging: Paging) => ListMail[]
  'count-mails-for-virtual-mailbox': (viewName: string, filterTab?: ListTab) => number
  'get-all-sidebar-counts': (tagIds?: number[] | null, options?: { tagUnread?: boolean }) => SidebarCounts
  'get-mail-for-mailpid': (pid: number) => Mail | undefined
  /** In no particular order; a mail that is gone is left out. */
  'get-mails-for-mailpids': (pids: number[]) => Mail[]
  /** As their rows in a list, wherever they lie; one that is gone is left out. */
  'get-list-mails': (pids: number[]) => ListMail[]
  /** Somebody else wrote it, from an address that is also the user's. */
  'mail:is-from-shared-alias': (pid: number) => boolean
  'mails:missing-pids': (pids: number[]) => number[]
  'get-all-mails-for-sender-email': (address: string, limit?: number, offset?: number) => SenderPage
  'get-sender-conversation': (pid: number, address: string, knownDigests?: string[]) => StoredConversation
  'group-selection:members': (request: GroupMembersRequest) => GroupMembers
}

import type { Attachment } from '#main/foundation/records/Attachment.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import type { ListMail, SearchOrder } from '../channels.ts'
import type { SearchExclusion } from '../shared/searchExclusions.ts'

/** What a mail search looks for. A field that is absent, empty or false sets no filter. */
export interface SearchCriteria {
  /** Words are found by their beginning, phrases in double quotes as they stand. */
  text?: string
  subjectOnly?: boolean
  /** Words are also found in the middle of others. */
  exactMatch?: boolean
  /** Longer words are also found without their last letters. */
  otherEndings?: boolean
  /** Forces or forbids the full-text index. */
  useFTS?: boolean
  /** A whole address, on the side that `direction` names. */
  contactEmail?: string
  direction?: 'from' | 'to' | 'any'
  /** A whole address, or a piece of a name or address. */
  fromEmail?: string
  /** Looks at To, Cc and Bcc. */
  toEmail?: string
  ccEmail?: string
  subject?: string
  /** Local days as "YYYY-MM-DD", both included. */
  dateFrom?: string
  dateTo?: string
  hasAttachments?: boolean
  attachmentType?: 'pdf' | 'image'
  tagName?: string
  isUnread?: boolean
  isRead?: boolean
  isFlagged?: boolean
  isPinned?: boolean
  isSnoozed?: boolean
  hasNote?: boolean
  /** As typed, such as "5mb". */
  largerThan?: string
  smallerThan?: string
  accountName?: string
  /** A folder's name, path or role. */
  folderName?: string
  mailAccountId?: number
  excludeReactions?: boolean
  /** Also searches the folders that the settings leave out. */
  skipExclusions?: boolean
  exclude?: SearchExclusion[]
}

export type FoundMail = ListMail & {
  relevance_score?: number
  /** Some of the words stand only in an earlier mail that this one quotes. */
  only_quotes?: boolean
}

export interface FirstPage {
  mails: FoundMail[]
  total: number
  /** So few had the words as typed that those with other endings were looked for, too. */
  otherEndings?: boolean
  /** All mails are among those with other endings. */
  noneAsTyped?: boolean
  /** The folder or tag that was asked for and does not exist. */
  unknown?: { folder?: string; tag?: string }
}

export interface GlobalSearchCriteria {
  query: string
  /** Mails have their own search and are ignored here. */
  entities: ('mail' | 'contact' | 'attachment')[]
  limit?: number
  offset?: number
  includeSnippets?: boolean
  skipExclusions?: boolean
}

export interface SearchHit<Entity> {
  entity: Entity
  /** The lower the better; null for a hit that the index could not find. */
  score: number | null
  /** U+0002 and U+0003 stand around what was found. */
  snippet?: string
}

export type FoundFile = Attachment & {
  subject: string | null
  mail_from: MailAddress[]
  mail_date: number | null
}

/** A kind that could not be searched is missing. */
export interface GlobalSearchResult {
  totalCount: number
  counts: { mail: number; contact?: number; attachment?: number }
  contacts?: SearchHit<Contact>[]
  attachments?: SearchHit<FoundFile>[]
}

export interface SenderSearchRequest {
  address: string
  name: string
}

export interface QueryRequests {
  /** The best match comes first where there is a text to compare, otherwise the newest mail. */
  'search-mails-paged': (
    criteria: SearchCriteria,
    offset?: number,
    limit?: number,
    order?: SearchOrder,
  ) => FoundMail[]
  'count-search-mails': (criteria: SearchCriteria) => number
  'search-mails-first-page': (criteria: SearchCriteria, limit?: number, order?: SearchOrder) => FirstPage
  'search-global': (criteria: GlobalSearchCriteria) => GlobalSearchResult
  /** False when the main window cannot take the request now. */
  'sender-search:request': (request: { address: string; name?: string | null }) => boolean
  'sender-search:take-request': () => SenderSearchRequest | null
}

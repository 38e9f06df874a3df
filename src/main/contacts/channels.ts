import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import type { Contact, ContactEmail } from '#main/foundation/records/Contact.ts'
import type { SuggestionPurpose } from '#main/foundation/suggestionRanking.ts'
import type { ImportEvents, ImportRequests } from './import/channels.ts'

export interface SuggestedRecipient extends AddressEntry {
  /** Those of a contact group, which has a name and no address. */
  members?: AddressEntry[]
}

export type EmailType = ContactEmail['type']

export interface TypedEmail {
  email: string
  type: EmailType
}

/** In an update, an absent field leaves the stored value alone and null clears it. */
export interface ContactForm {
  /** For an existing contact, any of its addresses. */
  email: string
  name?: string | null
  background_color_hex?: string | null
  font_color_hex?: string | null
  profile_image?: string | null
  /** Null means none, whatever name stands beside it. Without a known id the name is looked up or added. */
  company_id?: number | null
  company?: string | null
  contact_group_id?: number | null
  contact_group?: string | null
  links?: ContactLink[]
  phone_business?: string | null
  phone_mobile?: string | null
  phone_private?: string | null
  is_blocked?: boolean
  is_deleted?: boolean
  additional_emails?: TypedEmail[]
}

export type CreateContactResult =
  | { ok: true; contact: Contact }
  | { ok: false; reason: 'invalid-email' | 'exists' | 'failed'; existing?: Contact }

export type FilterOperator =
  'equals' | 'not_equals' | 'contains' | 'not_contains' | 'is_empty' | 'is_not_empty'

export interface ContactFilter {
  field: string
  op?: FilterOperator
  value?: string | number | null
}

/** What the table, its count and the exports select by. Moments are epoch milliseconds. */
export interface ContactListQuery {
  q?: string
  createdAfter?: number
  activeSince?: number
  filters?: ContactFilter[]
}

export interface ContactPageRequest extends ContactListQuery {
  offset?: number
  limit?: number
  sortBy?: string
  sortDir?: string
}

export interface ContactExportRequest extends ContactListQuery {
  fields?: string[]
}

export interface ContactSearchOptions {
  purpose?: SuggestionPurpose
  locale?: string
}

export interface NamedEntry {
  id: number
  name: string
  created_at: string
  updated_at: string
  /** The contacts that belong to it. */
  usage_count: number
}

export interface Company extends NamedEntry {
  website: string | null
  notes: string | null
}

export interface ContactGroup extends NamedEntry {
  description: string | null
}

export interface BlockRule {
  pattern: string
  /** One of `BLOCK_MATCH_TYPES`; any other matches nothing. */
  match_type: string
}

export interface BlockedPattern extends BlockRule {
  id: number
  description: string | null
  created_at: string
}

export type NewBlockedPattern = Partial<Omit<BlockedPattern, 'id' | 'created_at'>>

export interface ContactRequests extends ImportRequests {
  'contacts:get-by-ids': (ids: number[]) => Contact[]
  /** By the address in lower case. */
  'contacts:get-by-emails': (emails: string[]) => Record<string, Contact | null>
  'search-contacts': (term: string, limit?: number, options?: ContactSearchOptions) => Contact[]
  /** JSON text: every contact with its addresses. */
  'contacts:recipient-directory': () => string
  /** The addresses that fit best to what is typed, without those that are taken. */
  'contacts:suggest-recipients': (query: string, taken: string[]) => SuggestedRecipient[]
  'contacts:list-paged': (request?: ContactPageRequest) => Contact[]
  'contacts:count': (query?: ContactListQuery) => number
  'contacts:count-active': (request: { since?: number }) => number
  'contacts:read-picked-image': (path: string) => { bytes: Uint8Array; type: string } | null
  /** The photo is kept until it is released or a saved contact names it. */
  'contacts:store-profile-image': (photo: { bytes: Uint8Array; name?: string }) => string | null
  'contacts:release-profile-images': (paths: string[]) => boolean
  'contacts:image-dataurl': (path: string) => string | null
  'contacts:create': (form: ContactForm) => CreateContactResult
  'contacts:update': (form: ContactForm) => Contact | null
  'contacts:set-blocked': (request: { email: string; blocked: boolean; name?: string }) => Contact | null
  'contacts:add-email': (request: {
    lookup_email: string
    new_email: string
    type?: EmailType
  }) => Contact | null
  'contacts:remove-email': (request: { lookup_email: string; remove_email: string }) => Contact | null
  'contacts:set-primary-email': (request: { lookup_email: string; new_primary: string }) => Contact | null
  'contacts:delete-many': (emails: string[]) => number
  'contacts:delete-all-hard': () => { deleted: number }
  /** The path of the file; null when the user chose no folder. */
  'contacts:export-csv': (request: ContactExportRequest) => string | null
  'contacts:export-vcf': (request: ContactExportRequest) => string | null
  'companies:list': () => Company[]
  /** The existing one when the name is taken. */
  'companies:create': (company: Partial<Company>) => Company | null
  'companies:update': (company: Partial<Company>) => Company | null
  'companies:delete': (company: { id: number }) => boolean
  'contact-groups:list': () => ContactGroup[]
  'contact-groups:create': (group: Partial<ContactGroup>) => ContactGroup | null
  'contact-groups:update': (group: Partial<ContactGroup>) => ContactGroup | null
  'contact-groups:delete': (group: { id: number }) => boolean
  'blocked-patterns:get-all': () => BlockedPattern[]
  'blocked-contacts:get-all': () => Contact[]
  'blocked-patterns:add': (rule: NewBlockedPattern) => BlockedPattern | null
  /** How many stored mails the pattern would move. */
  'blocked-patterns:count-matches': (rule: NewBlockedPattern) => number
  /** The user's own address that the rule would block, for which it is refused. */
  'blocked-patterns:own-address': (rule: NewBlockedPattern) => string | null
  'blocked-patterns:remove': (id: number) => boolean
  'blocked-contact:unblock': (email: string) => Contact | null
  'contact:is-email-blocked': (email: string) => boolean
  'blocked-data:get-for-cache': () => { blockedEmails: string[]; patterns: BlockRule[] }
  'contact:set-preference': (request: { email: string; key: string; value: unknown }) => Contact | null
  'contacts:with-group-by-sender': () => string[]
  'contacts:update-email-counts': () => { success: true }
}

export interface ContactEvents extends ImportEvents {
  'contact-blocked-status-changed': (
    change: { emails: string[]; blocked: boolean } | { fullRefresh: true },
  ) => void
  'contact:list-refresh': (changed?: { emails: string[] }) => void
  'contact-group-by-sender-changed': () => void
}

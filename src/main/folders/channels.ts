import type { SubmittedCredentials } from '#main/accounts/channels.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'

/** The roles that the user can give to a folder by hand. */
export type MappableFolderRole = 'sent' | 'drafts' | 'trash' | 'junk' | 'archive'

/** A row of `mailboxes` as the main connection shapes it. */
export interface MailboxRow {
  id: string
  path: string
  name: string
  delimiter: string
  flags: Set<string>
  permanent_flags: string[]
  special_use: string | null
  special_use_override: number
  is_exists: number
  mail_account_id: number
  amount_messages: number
  amount_unseen: number
  parent_path: string
  parents: string[]
  order_number: number
  custom_order: number | null
  uid_validity: number | null
  notifications_enabled: number
  server_confirmed: number
  is_of_others: number
}

export type FolderOpRefusal =
  | 'empty-name'
  | 'invalid-name'
  | 'name-contains-delimiter'
  | 'same-name'
  | 'reserved-name'
  | 'not-found'
  | 'protected'
  | 'contains-protected'
  | 'labels-are-tags'
  | 'offline'
  | 'sign-in-paused'
  | 'queued-actions'
  | 'sync-busy'
  | 'already-exists'
  | 'no-connection'
  | 'server-refused'
  /** The server renamed the folder; its rows did not follow. */
  | 'local-failed'
  /** Some folders were deleted before a command failed. */
  | 'partial'
  | 'failed'

/** `detail` holds the server's own words. */
export type FolderOpResult =
  { ok: true; path: string } | { ok: false; code: FolderOpRefusal; detail?: string }

export interface NewFolder {
  mail_account_id?: number
  /** In Local Folders, which need not exist yet. */
  local?: boolean
  parent_path?: string
  delimiter?: string
  name: string
}

/** Removed folders that something still named. */
export interface OrphanedReferences {
  accountId: number
  accountName: string
  /** Paths. */
  folders: string[]
  /** Names of the rules that are paused now. */
  rules: string[]
  smartFolders: string[]
  badge: boolean
  searchExclusion: boolean
}

export interface FolderRequests {
  'create-or-update-mailbox': (mailbox: Mailbox, accountId: number) => Mailbox
  'load-mailboxes-from-db': () => Mailbox[]
  'get-mailbox-by-id': (mailboxId: string) => MailboxRow | undefined
  'get-mailbox-by-special-use': (accountId: number, role: string) => MailboxRow | undefined
  'get-mailboxes-for-account': (accountId: number) => Mailbox[]
  'get-all-mailboxes-for-credentials': (credentials: SubmittedCredentials) => Mailbox[]
  'mailbox:set-notifications-enabled': (mailboxId: string, enabled: boolean) => boolean
  /** Null leaves the role without a folder until the next listing. */
  'update-special-use-mapping': (
    accountId: number,
    role: MappableFolderRole,
    mailboxId: string | null,
  ) => boolean
  'reset-special-use-mapping': (accountId: number, role: MappableFolderRole) => boolean
  /** The folders of one account's top level, in their new order. */
  'reorder-mailboxes': (mailboxIds: string[]) => boolean
  'reset-mailbox-order': (accountId: number) => boolean
  'create-new-mailbox': (folder: NewFolder) => FolderOpResult
  'rename-mailbox': (request: { mailboxId: string; name: string }) => FolderOpResult
}

export interface FolderEvents {
  'mailbox-folders-changed': (change: {
    accountId: number
    renamed: { from: string; to: string }[]
    removed: string[]
  }) => void
  'mailbox-references-orphaned': (report: OrphanedReferences) => void
}

/*
 * Turns mailboxes into the rows of a sidebar, each with a translated or given name, an icon, an
 * unread count and a depth. One set of rows is fixed and spans the accounts, the other follows an
 * account's own mailboxes. Both take their icons from one table, keyed by role.
 */
import {
  AlarmClock,
  Archive,
  BellRing,
  CircleAlert,
  FilePen,
  Folder,
  type IconNode,
  Inbox,
  NotebookPen,
  Send,
  Trash2,
} from 'lucide'
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { t } from '#pages/i18n.ts'

export interface SidebarFolder {
  /** The mailbox id. */
  id: string
  label: string
  icon: IconNode
  unread: number
  /** Folders below another one are indented. */
  depth: number
}

const ICONS: Record<string, IconNode> = {
  inbox: Inbox,
  drafts: FilePen,
  sent: Send,
  snoozed: AlarmClock,
  'follow-ups': BellRing,
  notes: NotebookPen,
  archive: Archive,
  junk: CircleAlert,
  spam: CircleAlert,
  trash: Trash2,
}

/** The folders that gather the mail of all accounts, by what they hold. They belong to account 0. */
const COMBINED = {
  inbox: 'all-inboxes',
  drafts: 'all-drafts',
  sent: 'all-sent',
  snoozed: 'all-snoozed',
  'follow-ups': 'all-follow-ups',
  notes: 'all-notes',
  archive: 'all-archive',
  junk: 'all-junk',
  trash: 'all-trash',
} as const

const COMBINED_LABELS = {
  inbox: 'sidebar.allInboxes',
  drafts: 'sidebar.allDrafts',
  sent: 'sidebar.allSent',
  snoozed: 'sidebar.allSnoozed',
  'follow-ups': 'sidebar.followUps',
  notes: 'sidebar.withNotes',
  archive: 'sidebar.allArchives',
  junk: 'sidebar.allJunk',
  trash: 'sidebar.allTrash',
} as const

export const ALL_INBOXES = formatMailboxId(COMBINED.inbox, 0)

export function combinedFolders(): SidebarFolder[] {
  // Every role here needs an entry in ICONS too, since the exclamation mark hides a missing one
  // from the type checker. The unread count stays 0, as nothing is summed here.
  return Object.entries(COMBINED).map(([role, path]) => ({
    id: formatMailboxId(path, 0),
    label: t(COMBINED_LABELS[role as keyof typeof COMBINED]),
    icon: ICONS[role]!,
    unread: 0,
    depth: 0,
  }))
}

export function foldersOf(account: AccountRecord): SidebarFolder[] {
  return account.mailboxes.map(folder => ({
    id: folder.id,
    label: isInbox(folder) ? t('sidebar.inbox') : folder.name,
    icon: ICONS[roleOf(folder)] ?? Folder,
    unread: folder.amountUnseen,
    depth: folder.parents.length,
  }))
}

export function unreadInInbox({ mailboxes }: AccountRecord): number {
  // An account without an inbox counts as 0.
  return mailboxes.find(isInbox)?.amountUnseen ?? 0
}

/**
 * Compares the whole path, so "INBOX" matches but "INBOX/Work" does not.
 */
const isInbox = ({ path }: FolderRecord) => path.toLowerCase() === 'inbox'

/**
 * "\Sent" becomes "sent". Without a special use, only the inbox gets a role; the empty string
 * leads foldersOf to the plain folder icon.
 */
function roleOf(folder: FolderRecord): string {
  return folder.specialUse?.toLowerCase().replace('\\', '') || (isInbox(folder) ? 'inbox' : '')
}

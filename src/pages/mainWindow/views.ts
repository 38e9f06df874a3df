import { BellRing, Flag, type IconNode, NotebookPen, Tag } from 'lucide'
import type { FolderRecord } from '#main/accounts/channels.ts'
import { FLAG_COLOR_META, type FlagColor } from '#main/foundation/flags/flagColors.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import type { MailTag } from '#main/foundation/records/MailTag.ts'
import type { ListMail, ListOrder, ListTab, ListView } from '#main/search/channels.ts'
import type { SearchCriteria } from '#main/search/query/channels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { findFolder, folderIcon, folderLabel, folderRole, ROLE_ICONS } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'

/** Whatever the mail list can show; `openView` takes it. */
export interface MailView {
  /** The mailbox id; the app's own views belong to account 0. */
  id: string
  icon: IconNode
  label(): string
  /** Set for a folder and for all folders of one role; the empty text for an ordinary folder. */
  role?: string
  /** The folders that make up the view. Without them it shows a mail wherever it lies. */
  folders?(): FolderRecord[]
  /** How the main process knows the view, if it is no search. */
  scope?: ListView
  criteria?: SearchCriteria
  /** The best match comes first. */
  readonly isRanked?: boolean
  /** Marks what was searched for. */
  highlight?: RegExp | null
  /** The tags whose mails it leaves out. Without one of them it would show these, and so shows nothing. */
  sparedTagIds?: number[]
  /** It holds only read or only unread mail, as two of the tabs do. */
  filtersByReadState?: boolean
  loadPage(offset: number, limit: number, order: ListOrder, tab: ListTab): Promise<ListMail[]>
}

const COMBINED = {
  inbox: { path: 'all-inboxes', label: 'sidebar.allInboxes', icon: ROLE_ICONS.inbox },
  drafts: { path: 'all-drafts', label: 'sidebar.allDrafts', icon: ROLE_ICONS.drafts },
  sent: { path: 'all-sent', label: 'sidebar.allSent', icon: ROLE_ICONS.sent },
  snoozed: { path: 'all-snoozed', label: 'sidebar.allSnoozed', icon: ROLE_ICONS.snoozed },
  'follow-ups': { path: 'all-follow-ups', label: 'sidebar.followUps', icon: BellRing },
  notes: { path: 'all-notes', label: 'sidebar.withNotes', icon: NotebookPen },
  archive: { path: 'all-archive', label: 'sidebar.allArchives', icon: ROLE_ICONS.archive },
  junk: { path: 'all-junk', label: 'sidebar.allJunk', icon: ROLE_ICONS.junk },
  trash: { path: 'all-trash', label: 'sidebar.allTrash', icon: ROLE_ICONS.trash },
} as const

export type CombinedName = keyof typeof COMBINED
export const COMBINED_NAMES = Object.keys(COMBINED) as CombinedName[]

export function folderView(folder: FolderRecord): MailView {
  const now = () => findFolder(folder.id) ?? folder
  return {
    id: folder.id,
    icon: folderIcon(folder),
    label: () => folderLabel(now()),
    role: folderRole(folder),
    folders: () => [now()],
    scope: { kind: 'mailbox', mailboxId: folder.id },
    loadPage: (...paging) => window.emailAPI.getMailsByMailboxIdPaged(folder.id, ...paging),
  }
}

export function combinedView(name: CombinedName): MailView {
  const { path, label, icon } = COMBINED[name]
  const view = virtualView(name, path, icon, () => t(label))
  if (name === 'snoozed' || name === 'follow-ups' || name === 'notes') return view
  const folders = () =>
    useMailAccounts()
      .accounts.value.filter(account => !account.exclude_from_grouped_mailboxes)
      .flatMap(account => account.mailboxes.filter(folder => folder.specialUse === name))
  return { ...view, role: name, folders }
}

export function flaggedView(color?: FlagColor): MailView {
  const name = color ? `flagged:${color}` : 'flagged'
  return virtualView(name, name, Flag, () => t(color ? FLAG_COLOR_META[color].labelKey : 'sidebar.flagged'))
}

export function tagView(tag?: MailTag): MailView {
  const name = tag ? `tag-id:${tag.id}` : 'tags'
  return virtualView(name, name, Tag, () => tag?.name ?? t('sidebar.tags'))
}

function virtualView(name: string, path: string, icon: IconNode, label: () => string): MailView {
  return {
    id: formatMailboxId(path, 0),
    icon,
    label,
    scope: { kind: 'virtual', specialUse: name },
    loadPage: (...paging) => window.emailAPI.getMailsForVirtualMailboxPaged(name, ...paging),
  }
}

/** A folder or one of the combined views. */
export function findView(id: string): MailView | undefined {
  const folder = findFolder(id)
  return folder ? folderView(folder) : COMBINED_NAMES.map(combinedView).find(view => view.id === id)
}

export function countIn(view: MailView, counter: 'amountUnseen' | 'amountMessages'): number {
  return (view.folders?.() ?? []).reduce((sum, folder) => sum + (folder[counter] ?? 0), 0)
}

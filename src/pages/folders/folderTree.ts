import {
  AlarmClock,
  Archive,
  FilePen,
  Folder,
  type IconNode,
  Inbox,
  OctagonAlert,
  Send,
  Trash2,
} from 'lucide'
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import { folderNameKey, isGmailsOwn } from '#main/folders/shared/folderNameKey.ts'
import { isSnoozedFolder } from '#main/folders/shared/isSnoozedFolder.ts'
import { hasMailFlag, normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { t } from '#pages/i18n.ts'

export interface FolderNode {
  folder: FolderRecord
  /** The ids of the folders above it, outermost first. */
  ancestors: string[]
  hasChildren: boolean
}

export const ROLE_ICONS = {
  inbox: Inbox,
  drafts: FilePen,
  sent: Send,
  snoozed: AlarmClock,
  archive: Archive,
  junk: OctagonAlert,
  trash: Trash2,
} satisfies Record<string, IconNode>

const isInbox = ({ path }: FolderRecord) => path.toLowerCase() === 'inbox'

/** Such as "trash"; the empty text for an ordinary folder. */
export function folderRole(folder: FolderRecord): string {
  // No server announces these two roles: they go by the name.
  const byName = isInbox(folder) ? 'inbox' : isSnoozedFolder(folder) ? 'snoozed' : ''
  return normalizeImapflowValue(folder.specialUse) || byName
}

/** As the user sees it everywhere. No row stands for what only holds other folders, so these carry its name. */
export function folderLabel(folder: FolderRecord): string {
  const above = folderRole(folder) ? [] : namesAbove(folder)
  const { mail_account_id: accountId, delimiter } = folder
  const isListed = (_: string, at: number) =>
    findFolder(formatMailboxId(above.slice(0, at + 1).join(delimiter), accountId)) !== undefined
  return [...above.slice(above.findLastIndex(isListed) + 1), ownLabel(folder)].join(' / ')
}

/** With the folders above it, for lists that do not show the tree. */
export function folderPathLabel(folder: FolderRecord): string {
  return [...namesAbove(folder), ownLabel(folder)].join(' / ')
}

/** Without any folder above it, which is how a search knows it. */
export function ownLabel(folder: FolderRecord): string {
  const key = folderNameKey(folder, folderRole(folder))
  return key ? t(key) : folder.name
}

function namesAbove({ path, delimiter }: FolderRecord): string[] {
  return delimiter && !isGmailsOwn({ path }) ? path.split(delimiter).slice(0, -1) : []
}

export function folderIcon(folder: FolderRecord): IconNode {
  return ROLE_ICONS[folderRole(folder) as keyof typeof ROLE_ICONS] ?? Folder
}

/** Some folders of a server only hold other folders. */
export function holdsMail({ flags }: FolderRecord): boolean {
  return !hasMailFlag(flags, 'noselect') && !hasMailFlag(flags, 'nonexistent')
}

/** The server has it, and no sync has looked into it yet. */
export function isNotLoaded(folder: FolderRecord): boolean {
  return folder.server_confirmed === 1 && !folder.uid_validity
}

export function findFolder(mailboxId: string): FolderRecord | undefined {
  return useMailAccounts().foldersById.value.get(mailboxId)
}

export function findAccount(accountId: number): AccountRecord | undefined {
  return useMailAccounts().accounts.value.find(({ id }) => id === accountId)
}

/** For who names the account of a mail: the only one needs no name. */
export function accountAmongOthers(accountId: number): AccountRecord | undefined {
  const onServers = useMailAccounts().serverAccounts.value
  return onServers.length > 1 ? findAccount(accountId) : undefined
}

/** Each folder is followed by its subfolders. One whose parent is not listed stands below its nearest ancestor. */
export function folderTree({ mailboxes }: AccountRecord): FolderNode[] {
  const byPath = new Map(mailboxes.map(folder => [folder.path, folder]))
  const children = Map.groupBy(mailboxes, ({ path, delimiter }) => {
    const names = delimiter ? path.split(delimiter) : [path]
    while (names.pop() !== undefined && names.length > 0) {
      const parent = byPath.get(names.join(delimiter))
      if (parent) return parent
    }
    return null
  })
  const below = (parent: FolderRecord | null, ancestors: string[]): FolderNode[] =>
    (children.get(parent) ?? []).flatMap(folder => [
      { folder, ancestors, hasChildren: children.has(folder) },
      ...below(folder, [...ancestors, folder.id]),
    ])
  return below(null, [])
}

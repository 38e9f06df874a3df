const NAMED_ROLES = ['sent', 'drafts', 'archive', 'junk', 'trash'] as const

/** Whether Gmail made the folder itself, in whatever language. */
export const isGmailsOwn = ({ path }: { path: string }): boolean => /^\[(Gmail|Google Mail)\]\//.test(path)

/**
 * The text for a folder that is plainly called by its role, as most servers do in English: users see that in their own
 * language. Null for one with a name of its own.
 */
export function folderNameKey({ path, name }: { path: string; name: string | null }, role?: string | null) {
  if (path.toLowerCase() === 'inbox') return 'sidebar.inbox'
  const named = NAMED_ROLES.find(named => named === role && named === name?.toLowerCase())
  if (named) return `settings.folderRoles.${named}` as const
  // Gmail's All Mail, of which only the archived mails are here.
  if (role === 'archive' && isGmailsOwn({ path })) return 'settings.folderRoles.archive'
  return role === 'snoozed' ? 'mailList.marks.snoozed' : null
}

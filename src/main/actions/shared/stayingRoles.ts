/**
 * One's own answers and drafts, what was deleted, and what lies in a folder of other users, stay there when their
 * conversation moves, unless its row in the list shows a mail from such a folder.
 */
export const STAYING_ROLES: ReadonlySet<string> = new Set(['sent', 'drafts', 'trash', 'others'])

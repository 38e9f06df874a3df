/**
 * One's own answers and drafts, and what was deleted, stay in their folders when their conversation moves, unless its
 * row in the list shows a mail from there.
 */
export const STAYING_ROLES: ReadonlySet<string> = new Set(['sent', 'drafts', 'trash'])

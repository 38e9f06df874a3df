import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { findFolder, orFalse } from './MailboxDAO.ts'

// Two orders: `order_number`, which every listing writes again, and `custom_order`, which only the user does.

interface ListedFolder {
  path: string
  name?: string
  specialUse?: string | null
}

/** By role or name. A role that the server marked comes just before the bare name. */
const PRIORITY = new Map([
  ['inbox', 0],
  ['\\inbox', 0],
  ['\\sent', 10],
  ['sent', 11],
  ['\\drafts', 12],
  ['drafts', 13],
  ['\\flagged', 20],
  ['important', 21],
  ['\\archive', 30],
  ['archive', 31],
  ['\\junk', 40],
  ['junk', 41],
  ['\\trash', 50],
  ['trash', 51],
])
const ORDINARY_PRIORITY = 100

function priorityOf({ specialUse, name, path }: ListedFolder): number {
  const byRole = PRIORITY.get((specialUse ?? '').toLowerCase())
  return byRole ?? PRIORITY.get((name || path || '').toLowerCase()) ?? ORDINARY_PRIORITY
}

export function sortListedMailboxes<Folder extends ListedFolder>(folders: readonly Folder[]): Folder[] {
  return folders.toSorted(
    (a, b) => priorityOf(a) - priorityOf(b) || (a.path ?? '').localeCompare(b.path ?? ''),
  )
}

/** For a listing outside the sync, so that a new folder takes its place at once. */
export function applyListedMailboxOrder(accountId: number, listing: readonly ListedFolder[]): void {
  const place = db.prepare(
    'UPDATE mailboxes SET order_number = @index WHERE id = @id AND order_number IS NOT @index',
  )
  db.transaction(() => {
    for (const [index, { path }] of sortListedMailboxes(listing).entries()) {
      place.run({ index, id: formatMailboxId(path, accountId) })
    }
  })()
}

/** Writes nothing unless the ids name different folders of one account. */
export function reorderMailboxes(mailboxIds: readonly string[]): boolean {
  if (!Array.isArray(mailboxIds) || new Set(mailboxIds).size !== mailboxIds.length) return false
  const reorder = db.transaction(() => {
    const accounts = new Set(
      mailboxIds.map(id => (typeof id === 'string' ? findFolder(id)?.mail_account_id : undefined)),
    )
    if (accounts.size !== 1 || accounts.has(undefined)) return false
    const place = db.prepare('UPDATE mailboxes SET custom_order = ? WHERE id = ?')
    for (const [index, id] of mailboxIds.entries()) place.run(index, id)
    return true
  })
  return orFalse('reorderMailboxes tx error:', reorder)
}

const DRAGGED = 'mail_account_id = ? AND custom_order IS NOT NULL'

export function resetMailboxOrder(accountId: number): boolean {
  if (!Number.isInteger(accountId) || accountId <= 0) return false
  return orFalse('resetMailboxOrder failed:', () => {
    db.prepare(`UPDATE mailboxes SET custom_order = NULL WHERE ${DRAGGED}`).run(accountId)
    return true
  })
}

export function hasCustomMailboxOrder(accountId: number): boolean {
  return orFalse('hasCustomMailboxOrder failed:', () =>
    Boolean(db.prepare(`SELECT 1 FROM mailboxes WHERE ${DRAGGED}`).get(accountId)),
  )
}

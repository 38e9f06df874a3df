/*
 * Undoes the user's choice of a folder for a role. The reset asks the server for its folder list,
 * then plans and writes the row changes inside one transaction. The planning is a pure function of
 * rows, role and listing, so it can be tested without a server or database. A missing listing is
 * passed through as null and makes the plan only lift the pin.
 */
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { folderRoleOf, MAPPABLE_FOLDER_ROLES } from '#main/localCopy/folders/MailboxDAO.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { listMailboxesForAccount } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { MailboxRow, MappableFolderRole } from './channels.ts'

type RoleRow = Pick<MailboxRow, 'id' | 'path' | 'special_use' | 'special_use_override'>
type Listing = readonly { path: string; specialUse?: string }[]

interface RoleWrite {
  id: string
  special_use: string
  unpin: boolean
}

const LISTING_TIMEOUT_MS = 8_000

/**
 * Hands a role that the user gave by hand back to detection. With an answer of the server the detected folder takes it
 * at once; without one the next sync decides.
 */
export async function resetFolderRoleToDetection(
  accountId: number,
  role: MappableFolderRole,
): Promise<boolean> {
  // A bad account id or a role that cannot be mapped gives false instead of throwing, as does a
  // failure further down.
  if (!Number.isInteger(accountId) || accountId <= 0 || !MAPPABLE_FOLDER_ROLES.includes(role)) return false
  try {
    // With no folder pinned to the role there is nothing to undo, which counts as success and
    // spares the server a question.
    if (!roleRows(accountId).some(row => isPinnedTo(row, role))) return true
    // Awaited before the transaction, whose callback is synchronous and cannot wait for the
    // network.
    const listing = await listFolderRoles(accountId)
    // Clearing the pin on each planned row is harmless to other roles: the plan never contains a
    // folder that is pinned to a different one.
    const write = db.prepare('UPDATE mailboxes SET special_use = ?, special_use_override = 0 WHERE id = ?')
    db.transaction(() => {
      // Read again: the user may have chosen another folder while the server was asked.
      for (const { id, special_use } of planFolderRoleReset(roleRows(accountId), role, listing))
        write.run(special_use, id)
    })()
    if (!listing) invalidateMailboxListCache(accountId)
    return true
  } catch (error) {
    console.error('resetFolderRoleToDetection error:', error)
    return false
  }
}

function roleRows(accountId: number): RoleRow[] {
  return db
    .prepare<[number], RoleRow>(
      'SELECT id, path, special_use, special_use_override FROM mailboxes WHERE mail_account_id = ?',
    )
    .all(accountId)
}

/**
 * Null stands for no answer, whether the app is offline or the time limit ran out; an empty array
 * would instead mean that the server lists no folder.
 */
async function listFolderRoles(accountId: number): Promise<Listing | null> {
  if (!networkMonitor.isOnline) return null
  return withTimeout(listMailboxesForAccount(accountId), LISTING_TIMEOUT_MS, () => null)
}

function isPinned(row: RoleRow): boolean {
  return row.special_use_override === 1
}

function isPinnedTo(row: RoleRow, role: string): boolean {
  return isPinned(row) && folderRoleOf(row.special_use) === role
}

export function planFolderRoleReset(
  rows: readonly RoleRow[],
  role: string,
  listing: Listing | null,
): RoleWrite[] {
  const released = rows.filter(row => isPinnedTo(row, role))
  // Without a listing the released folder keeps its role as an ordinary, unpinned one, which a
  // later listing may change.
  if (released.length === 0 || !listing)
    return released.map(({ id }) => ({ id, special_use: role, unpin: true }))

  // Keyed by path; a folder that the server did not list counts as one without a role.
  const listed = new Map(listing.map(entry => [entry.path, folderRoleOf(entry.specialUse)]))
  const listedRoleOf = (row: RoleRow) => listed.get(row.path) ?? ''
  const stillPinned = rows.filter(row => isPinned(row) && !released.includes(row))
  const taken = new Set(stillPinned.map(row => folderRoleOf(row.special_use)))

  // A released folder falls back to its own listed role, unless another folder is pinned to that
  // role; then it gets none, so that the role does not end up on two folders.
  const next = new Map(released.map(row => [row, taken.has(listedRoleOf(row)) ? '' : listedRoleOf(row)]))
  // The folder that the server names for the role takes it, unless the user pinned that folder to
  // something else.
  const holder = rows.find(row => listedRoleOf(row) === role)
  if (holder && !stillPinned.includes(holder)) next.set(holder, role)

  const handedOut = new Set(next.values())
  // Unpinned folders give up a role that was just handed out if the server does not list them with
  // it; otherwise the old holder would keep it beside the new one.
  for (const row of rows) {
    const held = folderRoleOf(row.special_use)
    if (!next.has(row) && !isPinned(row) && handedOut.has(held) && listedRoleOf(row) !== held)
      next.set(row, '')
  }
  // A pinned row is written even when its role stays the same, because its pin has to go; other
  // rows are written only if their role changes.
  return rows
    .filter(row => next.has(row) && (isPinned(row) || next.get(row) !== row.special_use))
    .map(row => ({ id: row.id, special_use: next.get(row)!, unpin: isPinned(row) }))
}

/**
 * Folders that vanished from a server's list in such numbers that only a later list may remove
 * them, each with the moment it was first missed. Other server settings restart the wait.
 */

const heldBack = new Map<number, { revision: number; since: Map<string, number> }>()

export function getPendingMassRemoval(accountId: number, revision: number): Map<string, number> {
  const entry = heldBack.get(accountId)
  return entry?.revision === revision ? entry.since : new Map()
}

export function setPendingMassRemoval(
  accountId: number,
  revision: number,
  since: ReadonlyMap<string, number>,
): void {
  if (since.size === 0) heldBack.delete(accountId)
  else heldBack.set(accountId, { revision, since: new Map(since) })
}

export function clearPendingMassRemoval(accountId: number): void {
  heldBack.delete(accountId)
}

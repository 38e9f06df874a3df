import { isEmailSyncActive } from './SyncState.ts'

/** By account, how many hold its syncs off. */
const holds = new Map<number, number>()

/**
 * Holds the account's syncs off while one of its folders is renamed or deleted. False while a sync or another folder
 * operation of the account runs. After `endFolderOperation` call `noteSyncCycleEnded`, so that a waiting sync starts.
 */
export function beginFolderOperation(accountId: number): boolean {
  if (holds.has(accountId) || isEmailSyncActive(accountId)) return false
  joinFolderOperation(accountId)
  return true
}

/** For what outlasts the operation, and ends it by itself. */
export function joinFolderOperation(accountId: number): void {
  holds.set(accountId, (holds.get(accountId) ?? 0) + 1)
}

export function endFolderOperation(accountId: number): void {
  const others = (holds.get(accountId) ?? 0) - 1
  if (others > 0) holds.set(accountId, others)
  else holds.delete(accountId)
}

export function isFolderOperationRunning(accountId: number): boolean {
  return holds.has(accountId)
}

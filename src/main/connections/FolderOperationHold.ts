import { isEmailSyncActive } from './SyncState.ts'

const heldAccounts = new Set<number>()

/**
 * Holds the account's syncs off while one of its folders is renamed or deleted. False while a sync or another folder
 * operation of the account runs. After `endFolderOperation` call `noteSyncCycleEnded`, so that a waiting sync starts.
 */
export function beginFolderOperation(accountId: number): boolean {
  if (heldAccounts.has(accountId) || isEmailSyncActive(accountId)) return false
  heldAccounts.add(accountId)
  return true
}

export function endFolderOperation(accountId: number): void {
  heldAccounts.delete(accountId)
}

export function isFolderOperationRunning(accountId: number): boolean {
  return heldAccounts.has(accountId)
}

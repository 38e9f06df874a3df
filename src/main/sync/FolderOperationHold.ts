import { isEmailSyncActive } from './SyncState.ts'

let held = false

/**
 * Holds every sync off while a folder is renamed or deleted. False while a sync or another folder
 * operation runs. After `endFolderOperation` call `noteSyncCycleEnded`, so that waiting syncs start.
 */
export function beginFolderOperation(): boolean {
  if (held || isEmailSyncActive()) return false
  held = true
  return true
}

export function endFolderOperation(): void {
  held = false
}

export function isFolderOperationRunning(): boolean {
  return held
}
